// A sending and a receiving module, joined by a program that carries the payloads.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "system_wrappers/clock.h"
#include "tests/modules/audio_coding/sound_measures.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;

// One call of SendData. The bytes are a copy, so they remain after the callback has returned.
struct SentPayload {
  int frame_type;
  int payload_type;
  uint32_t timestamp;
  std::vector<uint8_t> bytes;
};

// Runs both ends on one thread: Talk feeds the sender, which calls SendData, which hands the
// payload straight to the receiver before Talk asks that for sound. The clock starts 3000 ms
// before its time, at 16 samples per ms, exceeds 32 bits. It is declared first because both
// modules keep being given its address, and members are destroyed in reverse order.
class Call : public AudioPacketizationCallback {
  // The time in samples wraps around on the way.
  SettableClock clock_{0xFFFFFFFF / 16 - 3000};

 public:
  // With packet_samples at 0 the codec keeps its own packet size. The receiver exists already,
  // since its initialiser runs before this body.
  explicit Call(int codec_id, int packet_samples = 0) {
    AudioCodingModule::Codec(codec_id, &codec_);
    if (packet_samples > 0) codec_.pacsize = packet_samples;
    StartSender();
    EXPECT_EQ(0, receiver->RegisterReceiveCodec(codec_));
  }

  // A sender as after a restart: its timestamps begin at 0.
  void StartSender() {
    // The receiver stays and sequence_number_ runs on, so the receiver sees timestamps jump back
    // while the packet numbers continue.
    timestamp_ = 0;
    sender.reset(AudioCodingModule::Create(1, &clock_));
    EXPECT_EQ(0, sender->RegisterSendCodec(codec_));
    EXPECT_EQ(0, sender->RegisterTransportCallback(this));
  }

  int32_t SendData(int32_t frame_type, uint8_t payload_type, uint32_t timestamp,
                   const uint8_t* payload, uint16_t length, const FragmentationHeader*) override {
    // Recorded before anything is held back or cut, so sent shows what the sender produced and not
    // what arrived.
    sent.push_back({frame_type, payload_type, timestamp, {payload, payload + length}});
    // Pauses are not sent, as little as a host would.
    if (length == 0 && frame_type != kDtxKeepAliveFrame) return 0;
    // The payload was just added, so the first one sees a size of 1 and the default of 0 damages
    // none. A damaged payload keeps its first 3 bytes.
    if (sent.size() == damaged_packet) length = 3;
    // The number advances just for payloads that are delivered. A pause held back above leaves no
    // gap that would look like a lost packet.
    return receiver->IncomingPayload(payload, length, payload_type, timestamp, sequence_number_++);
  }

  // Talks into it at 16 kHz and returns what is heard meanwhile.
  Samples Talk(const Samples& speech) {
    // Gets as many samples as were said, less a rest shorter than 160, so positions in both can be
    // compared apart from the delay.
    Samples heard;
    AudioFrame in;
    AudioFrame out;
    in.sample_rate_hz_ = 16000;
    in.samples_per_channel_ = 160;
    for (size_t at = 0; at + 160 <= speech.size(); at += 160) {
      // Counts captured samples at 16 kHz, whatever the codec, and goes on from one Talk to the
      // next until the sender is restarted.
      in.timestamp_ = timestamp_;
      timestamp_ += 160;
      std::copy_n(&speech[at], 160, in.data_);
      EXPECT_EQ(0, sender->Add10MsData(in));
      EXPECT_LE(0, sender->Process());
      EXPECT_EQ(0, receiver->PlayoutData10Ms(16000, &out));
      EXPECT_EQ(160, out.samples_per_channel_);
      // A stereo frame is heard with the left ear.
      for (int i = 0; i < 160; ++i) heard.push_back(out.data_[i * out.num_channels_]);
      // Moves on by the same 10 ms as the block, so the clock and the timestamps keep the same
      // pace.
      clock_.AdvanceMs(10);
    }
    return heard;
  }

  std::unique_ptr<AudioCodingModule> sender;
  std::unique_ptr<AudioCodingModule> receiver{AudioCodingModule::Create(2, &clock_)};
  std::vector<SentPayload> sent;
  size_t damaged_packet = 0;  // counts from 1

 private:
  CodecInst codec_;
  uint32_t timestamp_ = 0;
  uint16_t sequence_number_ = 0;
};

// The mean absolute value from `from` up to, but without, `to`, which has to be the greater.
double Loudness(const Samples& samples, size_t from, size_t to) {
  double sum = 0;
  for (size_t i = from; i < to; ++i) sum += std::abs(samples[i]);
  return sum / static_cast<double>(to - from);
}

// The best correlation of a stretch with the same sound heard up to 150 ms later; 1 is identical.
double Likeness(const Samples& said, const Samples& heard, size_t from, size_t to) {
  // Starting at 0 makes a sound that is merely inverted count as unlike.
  double best = 0;
  // 2400 samples are 150 ms at 16 kHz. The heard sound must reach at least 2399 samples beyond
  // `to`, as the index isn't checked.
  for (size_t lag = 0; lag < 2400; ++lag) {
    double both = 0;
    // Starting at 1 keeps the division below defined for silence, which then gives 0. The result
    // doesn't depend on the volume, so tests that care about it check Loudness too.
    double squares = 1;
    double heard_squares = 1;
    for (size_t i = from; i < to; i += 5) {
      const double a = said[i];
      const double b = heard[i + lag];
      both += a * b;
      squares += a * a;
      heard_squares += b * b;
    }
    best = std::max(best, both / std::sqrt(squares * heard_squares));
  }
  return best;
}

TEST(CallsTest, SoundTravelsWithEveryCodec) {
  struct Case {
    const char* name;
    int codec_id;
    int min_bytes, max_bytes;
    uint32_t timestamp_step;
    double likeness;
  };
  // Sizes and steps belong to one packet. L16 at 8 kHz sends 80 samples of 2 bytes, so 160 bytes.
  // G.722.1C has 640 samples at 32 kHz, or 20 ms, in which 80 bytes make 32 kbit/s and 60 make 24.
  const Case cases[] = {
      {"L16 at 8 kHz", 0, 160, 160, 80, 0.99},
      {"L16", 1, 320, 320, 160, 0.999},
      {"L16 at 32 kHz", 2, 640, 640, 320, 0.99},
      {"G.722", 3, 160, 160, 160, 0.99},
      {"G.722 stereo", 4, 320, 320, 160, 0.99},
      {"G.722.1C", 5, 120, 120, 640, 0.99},
      {"G.722.1C at 32 kbit/s", 6, 80, 80, 640, 0.99},
      {"G.722.1C at 24 kbit/s", 7, 60, 60, 640, 0.99},
      {"Opus", 8, 10, 90, 320, 0.9},
      {"Opus at 32 kHz", 9, 50, 70, 640, 0.7},
      {"Opus at 48 kHz", 10, 130, 170, 960, 0.7},
      {"SILK", 15, 14, 26, 160, 0.8},
      {"SILK wide", 16, 27, 50, 320, 0.8},
      {"ZELK", 17, 16, 31, 320, 0.8},
      {"DRIM", 18, 30, 57, 640, 0.8},
      // These describe the voice and keep nothing of its waveform.
      {"TALV", 19, 5, 5, 160, 0},
      {"TALV at 4 kbit/s", 20, 10, 10, 160, 0},
  };
  const Samples speech = RecordedSpeech("en", 8);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Call call(c.codec_id);
    const Samples heard = call.Talk(speech);
    double bytes = 0;
    // The first payload has no predecessor to measure a step from. It is left out of the average
    // as well, hence the division by one less.
    for (size_t i = 1; i < call.sent.size(); ++i) {
      ASSERT_EQ(c.timestamp_step, call.sent[i].timestamp - call.sent[i - 1].timestamp);
      bytes += static_cast<double>(call.sent[i].bytes.size());
    }
    bytes /= static_cast<double>(call.sent.size() - 1);
    EXPECT_GE(bytes, c.min_bytes);
    EXPECT_LE(bytes, c.max_bytes);
    // Looks at the sixth second, long after the start. A limit of 0 asks for no more than a trace
    // of likeness, so for those codecs the loudness below is the real check.
    EXPECT_GT(Likeness(speech, heard, 80000, 96000), c.likeness);
    EXPECT_NEAR(Loudness(heard, 32000, 120000) / Loudness(speech, 32000, 120000), 1, 0.25);
  }
}

TEST(CallsTest, PausesCarryComfortNoise) {
  Call call(1, 320);
  ASSERT_EQ(0, call.sender->SetVAD(true, true, 0));
  call.Talk(RecordedSpeech("en", 3));
  call.Talk(Samples(16000));
  // The second of silence before this gives the sender time to notice the pause. The next one is
  // counted from its first packet: 16000 samples in packets of 320 are 50 payloads, of which every
  // fifth on average describes the noise.
  call.sent.clear();
  call.Talk(Samples(16000));

  const std::vector<uint8_t> silence = {0x5E, 0x7F, 0x7F, 0x7F, 0x7F, 0x7F, 0x7F, 0x7F, 0x7F};
  ASSERT_EQ(50u, call.sent.size());
  int descriptions = 0;
  for (const SentPayload& payload : call.sent) {
    EXPECT_EQ(98, payload.payload_type);
    if (payload.bytes.empty()) continue;
    ++descriptions;
    EXPECT_EQ(silence, payload.bytes);
  }
  EXPECT_EQ(10, descriptions);
}

// A codec that sends nothing in pauses never shows one.
TEST(CallsTest, FirstPauseSoundsLikeLaterOnes) {
  Call call(17);
  ASSERT_EQ(0, call.sender->SetVAD(true, false, 0));
  Samples said = RecordedSpeech("en", 3);
  // Three seconds of speech are followed by nine of zeros, and the noise is then laid over both.
  // Scaling by 0.9 leaves about 3276 at full scale for the noise, far more than its deviation of
  // 60, so the cast doesn't overflow.
  said.resize(16000 * 12);
  std::minstd_rand random(1);
  std::normal_distribution<double> noise(0, 60);
  for (int16_t& sample : said) sample = static_cast<int16_t>(0.9 * sample + noise(random));
  const Samples heard = call.Talk(said);
  const double later = Loudness(heard, 16000 * 10, 16000 * 12);
  // Noise of deviation 60 has a mean absolute value near 48. This also keeps the ratio below from
  // being taken over silence.
  EXPECT_GT(later, 10);
  EXPECT_NEAR(1.0, Loudness(heard, 16000 * 4, 16000 * 5) / later, 0.4);
}

TEST(CallsTest, PausesCanBeMarkedInstead) {
  Call call(1, 320);
  ASSERT_EQ(0, call.sender->SetVAD(true, true, 0));
  ASSERT_EQ(0, call.sender->SetDtxMode(2));
  call.Talk(RecordedSpeech("en", 3));
  call.Talk(Samples(32000));

  // The search runs backwards to the last payload with bytes, and base() turns that into the
  // position after it, the first of the empty ones at the end.
  const auto pause = std::find_if(call.sent.rbegin(), call.sent.rend(), [](const SentPayload& p) {
                       return !p.bytes.empty();
                     }).base();
  // Two seconds make 100 packets of 20 ms, so up to 29 may pass before the pause is noticed.
  ASSERT_GT(call.sent.end() - pause, 70);
  for (auto frame = pause; frame != call.sent.end(); ++frame) {
    // Counts from 1, so within the first 70 frames the keep-alives are numbers 1, 2, 21, 42 and
    // 63.
    const auto number = frame - pause + 1;
    EXPECT_EQ(98, frame->payload_type);
    EXPECT_EQ(number <= 2 || number % 21 == 0 ? kDtxKeepAliveFrame : kDtxPauseFrame,
              frame->frame_type)
        << number;
  }
}

TEST(CallsTest, RestartedSenderIsHeardSoon) {
  const Samples speech = RecordedSpeech("en", 30);
  Call call(1);
  call.Talk(speech);
  // After 30 seconds the timestamps stand near 480000 and fall back to 0. The new speech has to be
  // heard from 0.6 s on, instead of being dropped as too late.
  call.StartSender();
  const Samples heard = call.Talk(speech);
  EXPECT_GT(Likeness(speech, heard, 9600, 25600), 0.9);
}

// The new codec's timestamps go over numbers that the old one has used: G.722 counts half as fast,
// and a codec of half the rate follows the caller's time again.
TEST(CallsTest, AnotherCodecIsHeardSoon) {
  const Samples speech = RecordedSpeech("en", 5);
  struct Case {
    int from, to;
  };
  for (const Case& c : {Case{1, 3}, Case{2, 1}, Case{3, 1}}) {
    SCOPED_TRACE(c.from);
    Call call(c.from);
    call.Talk(speech);
    CodecInst codec;
    AudioCodingModule::Codec(c.to, &codec);
    // The receiver learns the codec before the sender uses it, or the first new payloads would be
    // of an unknown type.
    ASSERT_EQ(0, call.receiver->RegisterReceiveCodec(codec));
    ASSERT_EQ(0, call.sender->RegisterSendCodec(codec));
    const Samples heard = call.Talk(speech);
    EXPECT_GT(Likeness(speech, heard, 4800, 20800), 0.9);
  }
}

TEST(CallsTest, NarrowSpeechCanBeWidened) {
  const Samples speech = RecordedSpeech("en", 20);
  for (const int codec_id : {0, 15}) {
    SCOPED_TRACE(codec_id);
    Call plain(codec_id);
    Call widened(codec_id);
    EXPECT_EQ(0, widened.receiver->EnableBandwidthExtension(true));
    // Both calls get the same speech and differ in the extension alone. Comparing them with each
    // other, not with the original, keeps the codec's own losses out of the result.
    const Samples narrow = plain.Talk(speech);
    const Samples wide = widened.Talk(speech);
    EXPECT_LT(BandLevelDb(narrow, 16000, 4500, 8000), -40);
    EXPECT_GT(BandLevelDb(wide, 16000, 4500, 8000), -34);
    EXPECT_NEAR(BandEnergy(wide, 16000, 0, 3500) / BandEnergy(narrow, 16000, 0, 3500), 1, 0.05);
    EXPECT_GT(Likeness(narrow, wide, 160000, 176000), 0.99);
  }
}

TEST(CallsTest, BadPayloadsLeaveTheCallAlone) {
  struct Case {
    const char* name;
    int payload_type;
    std::vector<uint8_t> bytes;
    int result;  // 2: any
  };
  const Case cases[] = {
      {"empty redundant payload", 127, {}, -1},
      {"redundancy within redundancy", 127, {0x7F}, -1},
      {"redundant payload of an unknown codec", 127, {0x10, 1, 2}, -1},
      {"unknown codec", 16, {1, 2}, -1},
      {"short G.722.1C", 89, {1, 2, 3}, 2},
      {"long ZELK", 82, std::vector<uint8_t>(3000, 0x55), 2},
  };
  const Samples speech = RecordedSpeech("en", 4);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Call call(1);
    // Codecs 5 and 17 are the G.722.1C and ZELK of the last two cases. Once registered, their
    // malformed payloads are not refused merely for an unknown type.
    for (int id : {5, 17}) {
      CodecInst codec;
      AudioCodingModule::Codec(id, &codec);
      ASSERT_EQ(0, call.receiver->RegisterReceiveCodec(codec));
    }
    call.Talk(Samples(speech.begin(), speech.begin() + 16000));
    // One second in packets of 10 ms has used the numbers 0 to 99. The bad payloads take 100 to
    // 104, which the call's own packets then use again and must still be heard.
    for (uint16_t i = 0; i < 5; ++i) {
      const int32_t result = call.receiver->IncomingPayload(
          c.bytes.data(), static_cast<int32_t>(c.bytes.size()),
          static_cast<uint8_t>(c.payload_type), 16000 + 320 * i, static_cast<uint16_t>(100 + i));
      if (c.result != 2) {
        EXPECT_EQ(c.result, result);
      }
    }
    const Samples heard = call.Talk(speech);
    EXPECT_GT(Loudness(heard, 16000, 60000), 0.7 * Loudness(speech, 16000, 60000));
  }
}

TEST(CallsTest, ADamagedPayloadIsConcealed) {
  Call call(5);  // has payloads of 120 bytes
  call.damaged_packet = 75;
  Samples hum(32000);
  // A sawtooth of 200 Hz from -4000 to 3900, whose mean absolute value is 2000. Payload 75, at 20
  // ms each, falls about 1.5 s into it, inside the stretch where no block of 10 ms may drop to a
  // quarter of that.
  for (size_t i = 0; i < hum.size(); ++i) hum[i] = static_cast<int16_t>(i % 80 * 100 - 4000);
  const Samples heard = call.Talk(hum);
  for (size_t at = 16000; at < heard.size(); at += 160) {
    EXPECT_GT(Loudness(heard, at, at + 160), 500) << at;
  }
}

TEST(CallsTest, InitialDelayMayComeDuringACall) {
  const Samples speech = RecordedSpeech("en", 6);
  struct Case {
    int codec_id;  // G.722 is the one whose timestamps don't count its samples
    bool redundant;
  };
  for (const Case& c : {Case{1, false}, Case{1, true}, Case{3, false}}) {
    SCOPED_TRACE(c.codec_id);
    Call call(c.codec_id);
    call.Talk(speech);
    ASSERT_EQ(0, call.receiver->SetInitialPlayoutDelay(500));
    if (c.redundant) {
      const std::vector<uint8_t> payload = {108, 1, 2, 3, 4};
      // Six seconds in packets of 10 ms end at timestamp 96000 and number 600, so this payload
      // comes where the call's next one would.
      call.receiver->IncomingPayload(payload.data(), 5, 127, 6 * 16000, 600);
    }
    const Samples heard = call.Talk(speech);
    // Checks 400 of the 500 ms of delay. The next line compares 9600 to 16000 with speech from
    // 8000 samples earlier, which is that delay.
    EXPECT_LT(Loudness(heard, 0, 6400), 10);
    EXPECT_GT(Loudness(heard, 9600, 16000), 0.5 * Loudness(speech, 1600, 8000));
    EXPECT_GT(Loudness(heard, 32000, 90000), 0.7 * Loudness(speech, 32000, 90000));
  }
}

// Counting makes a callback write to the object, so one that came after its end would touch memory
// that is gone.
class DeafObserver : public AcmPcmObserver {
 public:
  void OnPlayoutPcm(uint32_t, int32_t, const int16_t*, int32_t) override { ++calls_; }
  void OnSendPcm(uint32_t, int32_t, const int16_t*, int32_t) override { ++calls_; }

 private:
  int calls_ = 0;
};

// Capture, network, playout and settings each have a thread, as in an engine.
TEST(CallsTest, FourThreadsGetAlong) {
  // Results inside the threads are not checked, as the settings change under them; the test is
  // that nothing crashes or hangs. The blocks are 6 seconds of sound, passed without waiting.
  constexpr int kBlocks = 600;
  const std::unique_ptr<AudioCodingModule> module(AudioCodingModule::Create(1));
  CodecInst codecs[2];
  AudioCodingModule::Codec(1, &codecs[0]);
  AudioCodingModule::Codec(3, &codecs[1]);
  ASSERT_EQ(0, module->RegisterSendCodec(codecs[0]));
  for (const CodecInst& codec : codecs) ASSERT_EQ(0, module->RegisterReceiveCodec(codec));

  std::thread capture([&] {
    AudioFrame frame;
    frame.sample_rate_hz_ = 48000;
    frame.samples_per_channel_ = 480;
    for (int i = 0; i < kBlocks; ++i) {
      module->Add10MsData(frame);
      module->Process();
      frame.timestamp_ += 480;
    }
  });
  std::thread network([&] {
    const std::vector<uint8_t> payload(320, 1);
    for (uint16_t i = 0; i < kBlocks; ++i) {
      // The type changes after every 50 packets, while the settings below take type 9 away and
      // register it again.
      module->IncomingPayload(payload.data(), 320, i % 100 < 50 ? 108 : 9, 160 * i, i);
    }
  });
  std::thread playout([&] {
    AudioFrame frame;
    for (int i = 0; i < kBlocks; ++i) module->PlayoutData10Ms(48000, &frame);
  });
  // The different divisors let the settings meet in changing combinations over the 150 rounds.
  for (int i = 0; i < kBlocks / 4; ++i) {
    DeafObserver observer;
    CodecInst codec;
    AcmNetworkStatistics statistics;
    module->RegisterPcmObserver(&observer);
    module->RegisterSendCodec(codecs[i % 2]);
    module->SetVAD(i % 3 == 0, true, i % 4);
    module->SetREDStatus(i % 5 == 0);
    module->SendCodec(&codec);
    module->SetZelkBitRate(8000 + i);
    module->EnableBandwidthExtension(i % 2 == 0);
    module->UnregisterReceiveCodec(9);
    module->RegisterReceiveCodec(codecs[1]);
    module->ReceiveCodec(&codec);
    module->NetworkStatistics(&statistics);
    module->SetInitialPlayoutDelay(i % 7 * 20);
    // Both branches of the operator need one type, so the result of EnableNack is cast to void.
    i % 2 ? module->DisableNack() : static_cast<void>(module->EnableNack(100));
    module->GetNackList(50);
    module->RegisterPcmObserver(nullptr);  // from here on it may go
  }
  // The threads use module and kBlocks from this function, so they must end before it returns.
  capture.join();
  network.join();
  playout.join();
}

}  // namespace
}  // namespace OrvanRTC
