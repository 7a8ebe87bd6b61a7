// The whole jitter buffer: packets in, sound out.
#include "modules/audio_coding/jitter_buffer/jitter_buffer.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <set>
#include <thread>

#include "modules/audio_coding/codecs/g722/g722.h"
#include "tests/modules/audio_coding/jitter_buffer/talker.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr uint8_t kRed = 127;
constexpr uint8_t kNoise = 98;
// Has no codec of its own; a test that sends this type registers the one it needs.
constexpr uint8_t kOther = 110;

RTPHeader Header(uint8_t payload_type, int sequence_number, uint32_t timestamp) {
  RTPHeader header;
  header.payloadType = payload_type;
  // The cast lets callers count on past 65535, or pass -1 for the number before 0.
  header.sequenceNumber = static_cast<uint16_t>(sequence_number);
  header.timestamp = timestamp;
  return header;
}

// Whether so many samples in a row were heard as they were spoken, only shifted by up to 200 ms of
// 16 kHz.
bool HeardUnchanged(const std::vector<int16_t>& heard, const std::vector<int16_t>& spoken,
                    int length) {
  constexpr int kMaxShift = 3200;
  for (int shift = -kMaxShift; shift <= kMaxShift; ++shift) {
    // A positive shift means that the sound is heard later than spoken. Both bounds keep i - shift
    // inside the spoken samples while i stays inside the heard ones.
    const int begin = std::max(0, shift);
    const int end = std::min<int>(heard.size(), spoken.size() + shift);
    const auto equal = [&](int i) { return heard[i] == spoken[i - shift]; };
    // Every stretch of that length covers one of these positions.
    for (int position = begin + length - 1; position < end; position += length) {
      // The search goes out from one position in both directions. Stepping by the whole length
      // instead of testing each start keeps the many shifts affordable.
      int first = position;
      while (first >= begin && equal(first)) --first;
      int last = position;
      while (last < end && equal(last)) ++last;
      // Both ends stand just outside the equal samples: if 10 to 14 are equal, first is 9 and last
      // is 15, which gives 5. If the position itself differs, the result is -1 and cannot reach
      // the length.
      if (last - first - 1 >= length) return true;
    }
  }
  return false;
}

int LongestSilence(const std::vector<int16_t>& samples) {
  int longest = 0;
  int length = 0;
  for (const int16_t sample : samples) {
    // Only exact zeros count, so the faintest noise ends a silence.
    length = sample == 0 ? length + 1 : 0;
    longest = std::max(longest, length);
  }
  return longest;
}

int64_t Energy(const std::vector<int16_t>& samples) {
  int64_t energy = 0;
  // The loop variable is 64 bits wide on purpose. The square of a 16-bit sample can reach 2^30, so
  // two of them could already overflow an int.
  for (const int64_t sample : samples) energy += sample * sample;
  return energy;
}

TEST(JitterBufferTest, RegularPacketsAreHeardUnchanged) {
  Talker talker(RecordedSpeech("en", 10));
  // A frame is 20 ms and each Play gives 10 ms, so two of them keep the buffer level steady. The
  // other tests with this talker keep the same balance.
  for (int frame = 0; frame < 500; ++frame) {
    EXPECT_EQ(talker.Send(frame), 0);
    EXPECT_EQ(talker.Play(), 0);
    EXPECT_EQ(talker.Play(), 0);
  }
  // Two seconds without a single changed sample leave no room for stretching, shortening or
  // concealment in that stretch.
  EXPECT_TRUE(HeardUnchanged(talker.heard(), talker.speech(), 2 * 16000));
  RtcpStatistics report;
  talker.buffer->GetRtcpStatistics(&report);
  EXPECT_EQ(report.cumulative_lost, 0u);  // although timestamps have wrapped
}

TEST(JitterBufferTest, EveryTenthPacketIsConcealedAndReported) {
  Talker talker(RecordedSpeech("en", 60));
  int burst = 0;  // concealed blocks in a row
  int longest_burst = 0;
  int bursts_of_30_ms = 0;
  // 6000 frames are 120 s, twice the recording. The loudness check at the end therefore compares
  // with double its energy.
  for (int frame = 0; frame < 6000; ++frame) {
    // Frames 9, 19, 29 and so on are never sent, one gap of 20 ms in every 200 ms.
    if (frame % 10 != 9) talker.Send(frame);
    for (int block = 0; block < 2; ++block) {
      EXPECT_EQ(talker.Play(), 0);
      const bool is_concealed = talker.output_type == kOutputPLC;
      burst = is_concealed ? burst + 1 : 0;
      longest_burst = std::max(longest_burst, burst);
      // Counts a burst once, at its third block; a longer one passes the value 3 no second time.
      bursts_of_30_ms += burst == 3;
    }
    // Reports are taken at frames 95, 195 and so on, half way between two gaps, so that no burst
    // is cut in two by a report.
    if (frame % 100 != 95) continue;
    JitterBufferNetworkStatistics report;
    talker.buffer->NetworkStatistics(&report);
    EXPECT_GE(report.lost_frames, 5);
    EXPECT_LE(report.lost_frames, 12);
    // The report tells what was heard, in frames of 20 ms.
    EXPECT_EQ(report.longest_loss_burst, (longest_burst + 1) / 2);
    EXPECT_LE(longest_burst, 3);
    // The report covers the time since the one before, so the count it is compared with has to
    // start over too.
    longest_burst = 0;
  }
  // Concealment is made of whole pitch periods. Two of more than 10 ms can take the place of three
  // blocks; that is rare among the 600 gaps.
  EXPECT_LE(bursts_of_30_ms, 12);
  // Silence may last as long as in the recording itself, or 30 ms, which is 480 samples at 16 kHz.
  // More would mean that a gap was left empty.
  EXPECT_LE(LongestSilence(talker.heard()), std::max(LongestSilence(talker.speech()), 30 * 16));
  // Concealment is as loud as speech.
  const double loudness =
      static_cast<double>(Energy(talker.heard())) / (2 * Energy(talker.speech()));
  // The bounds are on energy, not amplitude. They leave room for stretched and concealed speech
  // but not for gaps that fade out or swell.
  EXPECT_GT(loudness, 0.8);
  EXPECT_LT(loudness, 1.2);
}

TEST(JitterBufferTest, BurstsAndReorderingCostDelayAndNoSpeech) {
  Talker talker(RecordedSpeech("en", 20));
  // Packets come in bunches of four, and not in their order.
  for (int frame = 3; frame < 1000; ++frame) {
    if (frame % 4 == 3) {
      // At frame 3 this sends 0, 1, 3, 2: a bunch every 80 ms, with its last two packets swapped.
      for (const int back : {3, 2, 0, 1}) talker.Send(frame - back);
    }
    talker.Play();
    talker.Play();
  }
  JitterBufferNetworkStatistics report;
  talker.buffer->NetworkStatistics(&report);
  // The first packet of a bunch arrives three frames after it was spoken, so a delay below 60 ms
  // would leave gaps.
  EXPECT_GE(report.preferred_buffer_size_ms, 60);
  EXPECT_TRUE(HeardUnchanged(talker.heard(), talker.speech(), 2 * 16000));
}

// Two lines in turn, or neighbours that changed places.
TEST(JitterBufferTest, DelayGrowsWhenEverySecondPacketIsLate) {
  for (const int late_ms : {20, 30, 40, 60, 80}) {
    // Either the even or the odd frames are late, so the very first packet is a late one in one
    // run and a punctual one in the other.
    for (const int which : {0, 1}) {
      Talker talker(RecordedSpeech("en", 5));
      std::multimap<int, int> under_way;
      for (int frame = 0; frame < 260; ++frame) {
        // The key is the time of arrival, so the map hands out packets in the order in which they
        // come. Equal times keep the order of insertion: at 20 ms a late frame still precedes its
        // successor, at 30 ms it comes after it.
        under_way.emplace(20 * frame + (frame % 2 == which ? late_ms : 0), frame);
      }
      int concealed = 0;  // blocks of 10 ms
      for (int time = 0; time < 5000; time += 10) {
        // The map never runs empty here, which begin() could not stand: 260 frames reach to 5180
        // ms, and the clock stops before 5000.
        for (; under_way.begin()->first <= time; under_way.erase(under_way.begin())) {
          talker.Send(under_way.begin()->second);
        }
        talker.Play();
        concealed += talker.output_type == kOutputPLC;
      }
      // 20 blocks are 200 ms out of 5 s, the time the buffer may take to learn the delay.
      EXPECT_LE(concealed, 20) << late_ms << " ms";
    }
  }
}

// As a sender makes them who fills packets as they come, or whose codec chooses.
TEST(JitterBufferTest, PacketsOfChangingLengthCostNeitherDelayNorSpeech) {
  // Room for the longest packet, 40 ms of 16-bit samples at 16 kHz. Shorter packets use the
  // beginning of it.
  const std::vector<uint8_t> speech(2 * 16 * 40, 10);
  for (const auto& lengths_ms : {std::array{10, 20}, {20, 30}, {20, 40}}) {
    for (const int late_ms : {0, 60}) {  // every fourth
      SCOPED_TRACE(testing::Message() << lengths_ms[0] << "/" << lengths_ms[1] << " " << late_ms);
      const auto buffer = JitterBuffer::Create({});
      buffer->RegisterPayloadType(kDecoderPCM16Bwb, kOther);
      std::multimap<int, std::array<int, 3>> under_way;  // number, begin and length in ms
      for (int number = 0, begin = 0; begin < 15000; ++number) {
        const int length = lengths_ms[number % 2];
        // A packet can leave only when its last sample has been spoken, hence begin plus length.
        // The last one arrives at 15000 ms or later, so the loop below does not empty the map.
        under_way.emplace(begin + length + (number % 4 == 3 ? late_ms : 0),
                          std::array{number, begin, length});
        begin += length;
      }
      int concealed = 0;  // blocks of 10 ms
      for (int time = 0; time < 15000; time += 10) {
        for (; under_way.begin()->first <= time; under_way.erase(under_way.begin())) {
          const auto [number, begin, length] = under_way.begin()->second;
          // At 16 kHz a millisecond is 16 ticks of the timestamp and 32 bytes of payload.
          buffer->InsertPacket(Header(kOther, number, 16 * begin), speech.data(), 32 * length, 0);
        }
        int16_t output[3840];
        int samples, channels;
        JitterBufferOutputType type;
        ASSERT_EQ(buffer->GetAudio(3840, output, &samples, &channels, &type), 0);
        concealed += type == kOutputPLC;
      }
      uint32_t played = 0;
      buffer->GetPlayoutTimestamp(&played);
      // 15000 ms have been spoken by now. What the playout timestamp lacks of that is the delay,
      // with the length of the packets included.
      EXPECT_LE(15000 - static_cast<int>(played / 16), 200);
      EXPECT_LE(concealed, 40);
    }
  }
}

TEST(JitterBufferTest, ASenderThatStartsAgainIsHeardSoon) {
  struct Case {
    int sent_before, leap;  // frames
  };
  for (const int packet_frames : {1, 3}) {
    // Negative leaps send the sender back to its first frame, as after a restart. 300 frames are 6
    // s forward and 180000 are an hour.
    for (const auto [sent_before, leap] :
         {Case{30, -30}, {102, -102}, {504, -504}, {504, 300}, {504, 180000}}) {
      Talker talker(std::vector<int16_t>(16000, 1000));
      int last_unheard = 0;
      for (int frame = 0; frame < sent_before + 500; ++frame) {
        // 30, 102 and 504 are multiples of 3, so the leap falls on the start of a packet with
        // three frames too.
        if (frame % packet_frames == 0) {
          talker.Send(frame < sent_before ? frame : frame + leap, packet_frames);
        }
        for (int block = 0; block < 2; ++block) {
          talker.Play();
          if (talker.output_type != kOutputNormal) last_unheard = frame;
        }
      }
      // 25 frames allow half a second from the leap to the last block that was concealed or
      // otherwise not normal speech.
      EXPECT_LE(last_unheard, sent_before + 25) << packet_frames << " " << leap;
    }
  }
}

TEST(JitterBufferTest, PacketsOfAnEarlierCallBeforeTheFirstOnesAreNoDelay) {
  for (const bool first : {false, true}) {
    // The foreign packets lie this far from the real ones. The 2000 frames added to both keep the
    // frame numbers positive, even 20 s, or 1000 frames, earlier.
    for (const int seconds : {-20, -4, 6, 20, 3600}) {
      Talker talker(std::vector<int16_t>(16000, 1000));
      int last_unheard = 0, longest_span = 0;
      for (int frame = 0; frame < 300; ++frame) {
        // The first five frames bring both streams, the foreign packet either just before or just
        // after the real one, since the buffer cannot know which stream will go on.
        if (frame < 5 && first) talker.Send(frame + 50 * seconds + 2000);
        talker.Send(frame + 2000);
        if (frame < 5 && !first) talker.Send(frame + 50 * seconds + 2000);
        for (int block = 0; block < 2; ++block) {
          talker.Play();
          if (talker.output_type != kOutputNormal) last_unheard = frame;
          int span = 0;
          talker.buffer->GetBufferedSpan(&span);
          longest_span = std::max(longest_span, span);
        }
      }
      // 32 frames are 640 ms. Were the foreign timestamps counted into the span, it would be
      // seconds or an hour long.
      EXPECT_LE(longest_span, 32 * Talker::kFrame) << seconds << first;
      EXPECT_LE(last_unheard, 60) << seconds << first;
    }
  }
}

// Left over from an earlier call, or with a damaged timestamp.
TEST(JitterBufferTest, StrayPacketsAreNeitherHeardNorCountedAsDelay) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 12);
  // Strays are sent at frame 20 and then once per interval. An interval of 1000 is longer than the
  // run and gives a single event; 30 gives one at frames 20, 50, 80 and so on.
  const auto run = [&speech](int frames_ahead, int every, int in_a_row) {
    Talker talker(speech);
    int longest_span = 0;
    for (int frame = 0; frame < 600; ++frame) {
      if (frame < 300 || frame >= 310) talker.Send(frame);  // a gap, into which one might jump
      for (int i = 0; frame % every == 20 && i < in_a_row; ++i) {
        talker.Send(frame + frames_ahead + i);
      }
      talker.Play();
      talker.Play();
      int span = 0;
      talker.buffer->GetBufferedSpan(&span);
      longest_span = std::max(longest_span, span);
    }
    EXPECT_LE(longest_span, 2 * Talker::kFrame) << frames_ahead;
    return talker.heard();
  };
  // No strays are sent in this run. It has the same gap at frames 300 to 309, so its concealment
  // is part of what the others must reproduce.
  const std::vector<int16_t> undisturbed = run(0, 1000, 0);
  // 60000 s are 960 million ticks, less than half of the 32-bit range, so even these timestamps
  // lie ahead and not behind.
  for (const int seconds : {3, 6, 3600, 60000}) {
    // The whole output is compared sample by sample; a stray that changed the delay even for a
    // moment would shift all that follows.
    EXPECT_TRUE(run(50 * seconds, 1000, 1) == undisturbed) << seconds;
    EXPECT_TRUE(run(50 * seconds, 30, 30) == undisturbed) << seconds;
  }
}

TEST(JitterBufferTest, SoundRisesEvenlyAfterAStall) {
  std::vector<int16_t> hum(160);  // fills a packet with two periods
  // A sawtooth from -4000 to 3900 with a period of 80 samples. Every packet begins at the same
  // phase, so packets join without a step and any drop in loudness comes from the buffer.
  for (int i = 0; i < 160; ++i) hum[i] = static_cast<int16_t>(i % 80 * 100 - 4000);
  uint8_t payload[320];
  Pcm16b_Encode(hum.data(), 160, payload);
  int clicks = 0;
  // Every length from 100 to 690 ms is tried, because where the fading and the merge fall depends
  // on when the packets return.
  for (int stall = 10; stall < 70; ++stall) {  // blocks of 10 ms
    const auto buffer = JitterBuffer::Create({});
    buffer->RegisterPayloadType(kDecoderPCM16Bwb, kOther);
    int sent = 0;
    int64_t loudest = 0;
    bool falls = false;
    for (int time = 0; time < 400; ++time) {
      const bool stalled = time >= 200 && time < 200 + stall;
      // Once the stall is over, this loop sends all the packets held back within one block.
      for (; !stalled && sent <= time; ++sent) {
        buffer->InsertPacket(Header(kOther, sent, 160 * sent), payload, 320, 0);
      }
      // The vector starts as zeros, so the energy of the whole of it is that of the samples
      // written.
      std::vector<int16_t> output(3840);
      int samples, channels;
      ASSERT_EQ(buffer->GetAudio(3840, output.data(), &samples, &channels, nullptr), 0);
      if (time < 200 + stall) continue;
      // A block with less than half the energy of the loudest one since the stall means that the
      // sound rose and then broke down again.
      falls |= 2 * Energy(output) < loudest;
      loudest = std::max(loudest, Energy(output));
    }
    clicks += falls;
  }
  EXPECT_EQ(clicks, 0);
}

// Nobody asks for sound meanwhile, and the packets keep coming in bunches of four.
TEST(JitterBufferTest, AfterAPauseTheDelayIsAsBefore) {
  for (const int pause : {30, 100, 6000}) {  // blocks of 10 ms
    Talker talker(RecordedSpeech("en", 10));
    int before = 0, after = 0, concealed = 0;
    for (int time = 0; time < 1100 + pause; ++time) {
      // At time 7 this sends frames 0 to 3, at time 15 frames 4 to 7.
      for (int frame = time / 2 - 3; time % 8 == 7 && frame <= time / 2; ++frame) {
        talker.Send(frame);
      }
      // Packets still come in above, while Play is left out and the clock is moved by hand.
      if (time >= 1000 && time < 1000 + pause) {
        talker.clock.AdvanceMs(10);
        continue;
      }
      talker.Play();
      uint32_t played = 0;
      talker.buffer->GetPlayoutTimestamp(&played);
      // The time now less the time of what is being played, in ms. The subtraction is unsigned, so
      // a wrapped timestamp does no harm.
      const int delay_ms = 10 * time - static_cast<int>(played - talker.first_timestamp) / 16;
      if (time >= 900 && time < 1000) before += delay_ms;
      // The blocks of the pause never get here, so both sums hold 100 blocks, and dividing by 100
      // gives the mean delay.
      if (time >= 1000) after += delay_ms;
      concealed += time >= 1000 && talker.output_type == kOutputPLC;
    }
    EXPECT_NEAR(after / 100, before / 100, 30) << pause;
    EXPECT_LE(concealed, 3) << pause;
  }
}

// Nothing comes and nobody asks for sound: what is said afterwards is no stray packet.
TEST(JitterBufferTest, AfterALongSilenceOnBothSidesWordsAreHeardAtOnce) {
  Talker talker(std::vector<int16_t>(16000, 1000));
  int last_unheard = 0;
  for (int frame = 0; frame < 600; ++frame) {
    if (frame >= 200 && frame < 400) {
      talker.clock.AdvanceMs(20);
      continue;
    }
    // Playout returns at frame 400, two frames before the first packet, so the buffer is asked for
    // sound while it still has nothing new.
    if (frame < 200 || frame >= 402) talker.Send(frame);
    for (int block = 0; block < 2; ++block) {
      talker.Play();
      if (talker.output_type != kOutputNormal) last_unheard = frame;
    }
  }
  // Frame 402 brings the first words, so about five frames, or 100 ms, are allowed until they are
  // heard.
  EXPECT_LE(last_unheard, 407);
}

// Whoever listens to a stream wants no gaps and does not mind the delay.
TEST(JitterBufferTest, StreamingRemembersALongDelay) {
  const auto delay_after_a_stall = [](JitterBufferPlayoutMode mode) {
    Talker talker(std::vector<int16_t>(16000, 100));
    talker.buffer->SetPlayoutMode(mode);
    int sent = 0;
    for (int frame = 0; frame < 4000; ++frame) {
      // Frames 500 to 509 wait, and frame 510 sends eleven packets at once. Over a minute of
      // regular packets follows, in which the normal mode has time to forget the stall.
      const bool stalled = frame >= 500 && frame < 510;
      while (!stalled && sent <= frame) talker.Send(sent++);
      talker.Play();
      talker.Play();
    }
    JitterBufferNetworkStatistics report;
    talker.buffer->NetworkStatistics(&report);
    return report.preferred_buffer_size_ms;
  };
  EXPECT_LE(delay_after_a_stall(kPlayoutOn), 60);
  EXPECT_GE(delay_after_a_stall(kPlayoutStreaming), 160);
}

// A decoder that the test provides: the first bytes of its payloads tell the frame.
class NumberedFrames : public AudioDecoder {
 public:
  // The number of samples is fixed per instance and written whatever the payload holds, so a test
  // can choose frames as large as it likes.
  NumberedFrames(int codec_type, int samples) : AudioDecoder(codec_type), samples_(samples) {}
  int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded, SpeechType* type) override {
    *type = kSpeech;
    // An empty payload gives no samples and is no error; a single byte cannot hold a number and is
    // one.
    if (encoded_len < 2) return encoded_len == 0 ? 0 : -1;
    // High byte first: 1 and 44 make frame 300. A set counts a frame once even if it is decoded
    // again.
    frames.insert(encoded[0] << 8 | encoded[1]);
    std::fill_n(decoded, samples_, 3000);
    return samples_;
  }
  int Init() override { return 0; }

  std::set<int> frames;  // decoded so far

 private:
  const int samples_;
};

// Three frames under each number; in pauses an empty payload repeats the last number, or nothing
// comes at all.
TEST(JitterBufferTest, AfterPausesNoSpokenFrameIsDropped) {
  for (const bool keep_alive : {false, true}) {
    SCOPED_TRACE(keep_alive ? "with empty payloads" : "silent pauses");
    // Declared before the buffer, which decodes through it, so that it outlives the buffer.
    NumberedFrames decoder(kDecoderZELK, 320);
    const auto buffer = JitterBuffer::Create({});
    buffer->RegisterExternalDecoder(&decoder, kDecoderZELK, 83);
    buffer->RegisterPayloadType(kDecoderCNGwb, kNoise);
    buffer->EnableVad();
    // 960 samples are the three frames of 320 that share a number, 60 ms in all.
    buffer->SetPacketTiming(960, 3, 0);
    buffer->SetDtxMode(2);

    const auto play_60_ms = [&buffer](JitterBufferOutputType* type) {
      for (int i = 0; i < 6; ++i) {
        int16_t output[3840];
        int samples;
        int channels;
        EXPECT_EQ(buffer->GetAudio(3840, output, &samples, &channels, type), 0);
      }
    };
    int frame = 0;
    // The number wraps in the second spurt and the timestamp in the third, so pauses are met on
    // both sides of a wrap.
    uint16_t number = 65500;
    uint32_t timestamp = 0xFFFF0000;
    JitterBufferOutputType type;
    for (int spurt = 0; spurt < 20; ++spurt) {
      for (int packet = 0; packet < 20; ++packet, ++number) {
        // The timestamp moves on with each frame but the number only with each packet, so the
        // timestamp alone tells the three frames apart.
        for (int i = 0; i < 3; ++i, ++frame, timestamp += 320) {
          const uint8_t payload[] = {static_cast<uint8_t>(frame >> 8), static_cast<uint8_t>(frame)};
          EXPECT_EQ(buffer->InsertPacket(Header(83, number, timestamp), payload, 2, 0), 0);
        }
        play_60_ms(&type);
        EXPECT_NE(type, kOutputCNG);
      }
      // The number stands still during the pause while the timestamp runs on by 600 ms.
      for (int silence = 0; silence < 10; ++silence, timestamp += 960) {
        const uint8_t nothing = 0;
        // Steps 1 and 6 of a pause bring an empty payload. It carries the last number used, for
        // the spurt has already counted one further.
        if (keep_alive && silence % 5 == 1) {
          buffer->InsertPacket(Header(83, number - 1, timestamp), &nothing, 0, 0);
        }
        play_60_ms(&type);
      }
      // Only the empty payloads tell the buffer that this is a pause. Without them the end of a
      // spurt looks like a loss and does not end in comfort noise.
      EXPECT_EQ(type == kOutputCNG, keep_alive);
    }
    // 20 spurts of 20 packets make 1200 different frames, and a single one dropped as old or as a
    // duplicate would be missing here.
    EXPECT_EQ(static_cast<int>(decoder.frames.size()), frame);
  }
}

TEST(JitterBufferTest, RepeatedNumbersSwitchToPauseModeAlsoAfterTheWrap) {
  Talker talker(RecordedSpeech("en", 2));
  talker.buffer->RegisterPayloadType(kDecoderCNGwb, kNoise);
  // The numbers have wrapped once and lie below the highest one seen.
  for (int frame = 0; frame < 1000; ++frame) {
    talker.Send(frame);
    talker.Play();
    talker.Play();
  }
  // The sum is cut to 16 bits and is the number of the last packet sent, which all the empty
  // payloads below repeat.
  const uint16_t number = talker.first_number + 999;
  const uint8_t nothing = 0;
  // Plays half a second and returns the type of its last block, by which time a change of mode has
  // had its effect.
  const auto noise_after_blocks = [&] {
    for (int block = 0; block < 50; ++block) talker.Play();
    return talker.output_type;
  };
  // The timestamp goes on by one frame per repeat under an unchanged number; together they mark a
  // pause rather than a duplicate.
  for (int repeat = 1; repeat <= 32; ++repeat) {
    talker.buffer->InsertPacket(
        Header(Talker::kPayloadType, number, talker.first_timestamp + (999 + repeat) * 320),
        &nothing, 0, 0);
    talker.Play();
    talker.Play();
  }
  EXPECT_EQ(noise_after_blocks(), kOutputCNG);
  // In this mode the playout timestamp goes on during noise.
  uint32_t before = 0;
  uint32_t after = 0;
  talker.buffer->GetPlayoutTimestamp(&before);
  noise_after_blocks();
  talker.buffer->GetPlayoutTimestamp(&after);
  // 50 blocks of 160 samples. The difference is unsigned and holds across a wrap of the timestamp.
  EXPECT_EQ(after - before, 50u * 160);
}

TEST(JitterBufferTest, G722KeepsItsOwnClock) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 10);
  G722Instance* instance;
  ASSERT_EQ(G722_Create(&instance), 0);
  const G722Handle encoder(instance);
  G722_Init(instance);
  const auto buffer = JitterBuffer::Create({});
  buffer->RegisterPayloadType(kDecoderG722, 9);
  int16_t output[3840];
  int samples;
  int channels;
  for (int frame = 0; frame < 500; ++frame) {
    uint8_t payload[160];
    // 320 samples at 16 kHz become 160 bytes, two samples to a byte.
    G722_Encode(instance, &speech[320 * frame], 320, payload);
    // 160 ticks of the 8 kHz clock
    EXPECT_EQ(buffer->InsertPacket(Header(9, frame, 0xFFFFF000 + 160 * frame), payload, 160, 0), 0);
    EXPECT_EQ(buffer->GetAudio(3840, output, &samples, &channels, nullptr), 0);
    EXPECT_EQ(buffer->GetAudio(3840, output, &samples, &channels, nullptr), 0);
  }
  // A block of 10 ms has 160 samples, so the output runs at 16 kHz although the timestamps count
  // at 8 kHz.
  EXPECT_EQ(samples, 160);
  JitterBufferNetworkStatistics report;
  buffer->NetworkStatistics(&report);
  EXPECT_EQ(report.not_late_percent, 100);
  EXPECT_EQ(report.preferred_buffer_size_ms, 20);
  uint32_t timestamp;
  ASSERT_TRUE(buffer->GetPlayoutTimestamp(&timestamp));
  // 320 ticks of the slower clock are 40 ms. Counting a tick per sample would put the timestamp
  // 80000 too far by the end.
  EXPECT_NEAR(static_cast<int32_t>(timestamp - (0xFFFFF000 + 160 * 500)), 0, 320);
}

TEST(JitterBufferTest, ACopyAtALowBitRateTakesThePlaceOfAMissingPacket) {
  Talker talker(std::vector<int16_t>(16000, 100));
  NumberedFrames decoder(kDecoderSILK, 160);
  for (const uint8_t payload_type : {kRed, kOther}) {
    // Copies of types that can't be decoded are dropped.
    talker.buffer->RegisterPayloadType(kDecoderRED, payload_type);
  }
  const auto send_copy = [&talker](int frame, uint8_t payload_type) {
    int16_t samples[320];
    // A value the speech of 100 never takes, so samples from a copy can be counted in the output.
    std::fill_n(samples, 320, static_cast<int16_t>(20000));
    uint8_t payload[640];
    Pcm16b_Encode(samples, 320, payload);
    // The top bit of the payload type marks the packet as a copy; the lower seven bits still name
    // the codec.
    return talker.buffer->InsertPacket(Header(0x80 | payload_type, talker.first_number + frame,
                                              talker.first_timestamp + 320 * frame),
                                       payload, 640, 0);
  };
  EXPECT_GE(send_copy(0, Talker::kPayloadType), 0);  // before the first packet: nothing happens
  for (int frame = 0; frame < 50; ++frame) {
    // The copy goes in before the packet itself, which must then take its place. For frame 30 no
    // packet follows and the copy remains.
    send_copy(frame, Talker::kPayloadType);
    EXPECT_GE(send_copy(frame, kRed), 0);
    if (frame != 30) talker.Send(frame);
    talker.Play();
    talker.Play();
  }
  // Only the copy of the missing frame is heard.
  const auto& heard = talker.heard();
  // Exactly one frame of 320 samples: a second copy heard would add to the count, and stretching
  // or fading the one would change it.
  EXPECT_EQ(std::count(heard.begin(), heard.end(), 20000), 320);
}

TEST(JitterBufferTest, APlaceholderGivesWayToThePacketItself) {
  Talker talker(RecordedSpeech("en", 4));
  for (int frame = 0; frame < 200; ++frame) {
    // The placeholder has the number and timestamp of the real packet that follows at once. If
    // that were dropped as a duplicate, every tenth frame would be lost.
    if (frame % 10 == 5) {
      EXPECT_EQ(
          talker.buffer->InsertSyncPacket(Header(Talker::kPayloadType, talker.first_number + frame,
                                                 talker.first_timestamp + 320 * frame),
                                          0),
          0);
    }
    talker.Send(frame);
    talker.Play();
    talker.Play();
  }
  EXPECT_TRUE(HeardUnchanged(talker.heard(), talker.speech(), 2 * 16000));
}

TEST(JitterBufferTest, AnUrgentJitterReportHoldsTheDelayForFourMore) {
  Talker talker(std::vector<int16_t>(16000, 100));
  int frame = 0;
  const auto delay_after_report = [&](int delay_ms, bool urgent) {
    EXPECT_TRUE(talker.buffer->SetExternalJitterInfo(delay_ms, urgent));
    // The frame counter is shared by all calls, so the stream goes on without a gap from one
    // report to the next.
    for (const int end = frame + 5; frame < end; ++frame) {
      talker.Send(frame);
      talker.Play();
      talker.Play();
    }
    JitterBufferNetworkStatistics report;
    talker.buffer->NetworkStatistics(&report);
    return report.preferred_buffer_size_ms;
  };
  EXPECT_EQ(delay_after_report(50, false), 100);
  // 1000 ms are cut to 500, the most that such a report can ask for here.
  EXPECT_EQ(delay_after_report(1000, true), 500);
  // Whole packets of 477, 446, 418 and 392 ms; then it falls faster, down to the host's minimum.
  for (const int expected : {460, 440, 400, 380, 320, 280}) {
    EXPECT_EQ(delay_after_report(100, false), expected);
  }
  EXPECT_TRUE(talker.buffer->SetMinimumDelay(200));
  // Ten more reports are enough for the fall to reach its end, so the value after them is the
  // minimum and not a step on the way.
  for (int report = 0; report < 10; ++report) delay_after_report(100, false);
  EXPECT_EQ(delay_after_report(100, false), 200);
  EXPECT_TRUE(talker.buffer->SetMinimumDelay(0));
  EXPECT_EQ(delay_after_report(100, false), 100);
  EXPECT_FALSE(talker.buffer->SetExternalJitterInfo(-1, false));
}

TEST(JitterBufferTest, ATelephoneKeyIsHeardForItsTime) {
  Talker talker(std::vector<int16_t>(16000, 0));
  talker.buffer->RegisterPayloadType(kDecoderAVT, 106);
  for (int frame = 0; frame < 100; ++frame) {
    talker.Send(frame);
    if (frame == 50) {
      const uint8_t key[] = {5, 0x80 | 10, 3200 >> 8, 3200 & 0xFF};  // 200 ms, and it has ended
      // The key begins five frames, or 100 ms, after the audio being sent, so it has to wait for
      // its turn.
      const uint32_t timestamp = talker.first_timestamp + 320 * (frame + 5);
      EXPECT_EQ(talker.buffer->InsertPacket(Header(106, 1, timestamp), key, 4, 0), 0);
    }
    EXPECT_EQ(talker.Play(), 0);
    EXPECT_EQ(talker.Play(), 0);
  }
  const auto& heard = talker.heard();
  // The talker sends nothing but zeros, so whatever is loud belongs to the tone.
  const auto loud = std::count_if(heard.begin(), heard.end(), [](int s) { return s > 1000; });
  // A tone swings through zero and stays above 1000 only part of the time. The count must
  // therefore lie between a fifth of its 3200 samples and all of them.
  EXPECT_GT(loud, 3200 / 5);
  EXPECT_LT(loud, 3200);
  // The last 400 ms are fully silent, so the tone has stopped and nothing of it lingers.
  EXPECT_EQ(Energy({heard.end() - 320 * 20, heard.end()}), 0);
}

TEST(JitterBufferTest, AReplayLeavesNoTraceInTheLiveSound) {
  const std::vector<int16_t> speech = RecordedSpeech("en", 14);
  constexpr int kStart = 300;  // frames
  constexpr int kStop = 500;
  // Both runs get the same packets and losses and differ only in the replay, so any difference in
  // the output comes from it.
  const auto run = [&speech](bool replay) {
    Talker talker(speech);
    talker.buffer->EnableRecap();
    for (int frame = 0; frame < 700; ++frame) {
      if (replay && frame == kStart) {
        EXPECT_EQ(talker.buffer->StartRecap(), 0);
      }
      if (replay && frame == kStop) {
        EXPECT_EQ(talker.buffer->StopRecap(), 0);
      }
      // Every eleventh packet is missing, also during the replay, so the state of the concealment
      // has to go on behind it as well.
      if (frame % 11 != 3) talker.Send(frame);
      talker.Play();
      talker.Play();
    }
    return talker.heard();
  };
  const std::vector<int16_t> live = run(false);
  const std::vector<int16_t> with_replay = run(true);
  int differing_blocks = 0;
  // The 200 frames of replay hold 400 blocks. More than 300 must differ, which shows that
  // something else was really played.
  for (int sample = kStart * 320; sample < kStop * 320; sample += 160) {
    const auto block = live.begin() + sample;
    differing_blocks += !std::equal(block, block + 160, with_replay.begin() + sample);
  }
  EXPECT_GT(differing_blocks, 300);
  // Before the start and after the stop the samples must be equal one by one; a delay or a decoder
  // state changed by the replay would show in the second comparison.
  EXPECT_TRUE(std::equal(live.begin(), live.begin() + kStart * 320, with_replay.begin()));
  EXPECT_TRUE(
      std::equal(live.begin() + kStop * 320, live.end(), with_replay.begin() + kStop * 320));
}

// As after a restart, and after G.722 with its slower clock.
TEST(JitterBufferTest, AReplayKnowsWhatWasSaidSinceTheTimestampsWentBack) {
  for (const bool was_g722 : {false, true}) {
    Talker talker(std::vector<int16_t>(16000, 1000));
    talker.buffer->EnableRecap();
    talker.buffer->RegisterPayloadType(kDecoderG722, 9);
    const std::vector<uint8_t> payload(160);
    for (int frame = 0; frame < 1300; ++frame) {
      if (frame >= 1000) {
        // From frame 1000 on the talker's own frames begin at 0. In one run they were all sent
        // before, so the timestamps go back by 20 s.
        talker.Send(frame - 1000);
      } else if (was_g722) {
        // These timestamps end 160 ticks before the talker's first one, so G.722 leads straight
        // into it, but with half as many ticks per frame.
        talker.buffer->InsertPacket(Header(9, frame, talker.first_timestamp - 160 * (1000 - frame)),
                                    payload.data(), 160, 0);
      } else {
        talker.Send(frame);
      }
      talker.Play();
      talker.Play();
      if (frame == 1200) {
        EXPECT_EQ(talker.buffer->StartRecap(), 0);
      }
    }
    const auto& heard = talker.heard();
    // Live speech is the constant 1000. Of the last 98 frames at least 8 must hold something else,
    // which they do only if the replay found something to play.
    const auto live = std::count(heard.end() - 98 * 320, heard.end(), 1000);
    EXPECT_LT(live, 90 * 320) << was_g722 << ", the replay begins with a chime";
  }
}

struct Format {
  DecoderType codec;
  int rate_hz;
  int channels;
};

class JitterBufferFormatTest : public testing::TestWithParam<Format> {};

TEST_P(JitterBufferFormatTest, TakesTheShapeOfTheStream) {
  const Format format = GetParam();
  const auto buffer = JitterBuffer::Create({});
  buffer->RegisterPayloadType(format.codec, kOther);
  // 20 ms in samples per channel, which is also the step of the timestamp whatever the number of
  // channels.
  const int frame = format.rate_hz / 50;
  std::vector<int16_t> spoken;
  std::vector<int16_t> heard;
  for (int i = 0; i < 150; ++i) {
    std::vector<int16_t> samples(frame * format.channels);
    for (size_t k = 0; k < samples.size(); ++k) {
      // A voice of 125 Hz, quieter on the right, with something that never repeats.
      const int time = (i * frame + static_cast<int>(k) / format.channels) * 8000 / format.rate_hz;
      // The ramp repeats every 64 steps at 8 kHz, which is 125 Hz, and i raises it by one per
      // packet so that no two packets are alike. The right channel is halved, so swapped channels
      // would be noticed. The largest value, 12749, fits into 16 bits.
      samples[k] = static_cast<int16_t>((time % 64 * 200 + i) >> (k % format.channels));
    }
    std::vector<uint8_t> payload(2 * samples.size());
    Pcm16b_Encode(samples.data(), static_cast<int>(samples.size()), payload.data());
    buffer->InsertPacket(Header(kOther, i, i * frame), payload.data(),
                         static_cast<int>(payload.size()), 0);
    spoken.insert(spoken.end(), samples.begin(), samples.end());
    for (int block = 0; block < 2; ++block) {
      int16_t output[3840];
      int samples_per_channel;
      int channels;
      ASSERT_EQ(buffer->GetAudio(3840, output, &samples_per_channel, &channels, nullptr), 0);
      ASSERT_EQ(samples_per_channel, format.rate_hz / 100);
      ASSERT_EQ(channels, format.channels);
      heard.insert(heard.end(), output, output + samples_per_channel * channels);
    }
  }
  // One second, counted in interleaved samples. The largest shift is counted so too and is only 33
  // ms for 48 kHz stereo.
  EXPECT_TRUE(HeardUnchanged(heard, spoken, format.rate_hz * format.channels));
}

INSTANTIATE_TEST_SUITE_P(AllRates, JitterBufferFormatTest,
                         testing::Values(Format{kDecoderPCM16B, 8000, 1},
                                         Format{kDecoderPCM16Bwb_2ch, 16000, 2},
                                         Format{kDecoderPCM16Bswb32kHz, 32000, 1},
                                         Format{kDecoderPCM16Bswb48kHz_2ch, 48000, 2}));

TEST(JitterBufferTest, ComfortNoiseOfAnotherRateLeavesTheSpeechAsItIs) {
  Talker talker(RecordedSpeech("en", 8));
  talker.buffer->RegisterPayloadType(kDecoderCNGwb, kNoise);
  talker.buffer->RegisterPayloadType(kDecoderCNGnb, 13);
  const auto talk = [&talker](int first, int last) {
    for (int frame = first; frame < last; ++frame) {
      talker.Send(frame);
      talker.Play();
      talker.Play();
    }
  };
  // One noise packet and then 40 blocks of playout, as long as 20 frames. Talk goes on 20 frames
  // after the start of the pause, so timestamps and playout stay together.
  const auto pause = [&talker](int frame, uint8_t noise_type) {
    const uint8_t noise[] = {50, 127, 127};
    talker.buffer->InsertPacket(
        Header(noise_type, talker.first_number + frame, talker.first_timestamp + 320 * frame),
        noise, 3, 0);
    for (int block = 0; block < 40; ++block) talker.Play();
    EXPECT_EQ(talker.output_type, kOutputCNG);
  };
  talk(0, 50);
  pause(50, kNoise);
  talk(70, 100);
  pause(100, 13);  // the other noise type starts the buffer over at 8 kHz
  // Only what is heard after the second pause is compared, with the speech from frame 120 on.
  const size_t before = talker.heard().size();
  talk(120, 400);
  const std::vector<int16_t> heard(talker.heard().begin() + before, talker.heard().end());
  const std::vector<int16_t> spoken(talker.speech().begin() + 120 * 320, talker.speech().end());
  EXPECT_TRUE(HeardUnchanged(heard, spoken, 16000));
}

// A speaker that stood still for a second, while noise packets filled a pause.
TEST(JitterBufferTest, WordsAfterAPauseDoNotComeLate) {
  Talker talker(RecordedSpeech("en", 8));
  talker.buffer->RegisterPayloadType(kDecoderCNGwb, kNoise);
  int frame = 0;
  // Without playout the packets go on filling the buffer, which is how the speaker stands still.
  const auto send = [&talker, &frame](int frames, bool speaks, bool plays) {
    const uint8_t noise[] = {50, 127, 127};
    for (const int last = frame + frames; frame < last; ++frame) {
      if (speaks) {
        talker.Send(frame);
      } else {
        talker.buffer->InsertPacket(
            Header(kNoise, talker.first_number + frame, talker.first_timestamp + 320 * frame),
            noise, 3, 0);
      }
      for (int block = 0; block < 2 && plays; ++block) talker.Play();
    }
  };
  send(100, true, true);
  send(50, false, true);
  // These 50 frames are the second nobody plays. If the buffer kept them as delay, the words below
  // would come a second late.
  send(50, false, false);
  send(100, false, true);
  EXPECT_EQ(talker.output_type, kOutputCNG);
  int frames_late = 0;
  // Counts the frames of speech sent until noise is no longer played. The limit of 100 ends the
  // loop if it never stops.
  for (; talker.output_type == kOutputCNG && frames_late < 100; ++frames_late) send(1, true, true);
  EXPECT_LE(frames_late, 10);
}

// Three threads work on one buffer: one inserts, one asks and flushes, and this one plays. What is
// heard cannot be foretold, so the test asks only that they all come to an end and that there was
// sound.
TEST(JitterBufferTest, PacketsPlayoutAndQuestionsShareTheBuffer) {
  Talker talker(RecordedSpeech("en", 4));
  talker.buffer->EnableRecap();
  std::atomic<bool> over = false;
  std::thread packets([&] {
    for (int frame = 0; frame < 2000; ++frame) talker.Send(frame);
    over = true;
  });
  std::thread questions([&] {
    while (!over) {
      int number;
      uint32_t newest;
      uint32_t oldest;
      uint8_t slots[400];
      talker.buffer->GetRecapAvailability(slots);
      // The same variable takes all four answers, as their values do not matter here.
      talker.buffer->GetBufferInfo(&number, &number, &number, &number);
      talker.buffer->GetBufferTimestampSpan(&newest, &oldest);
      talker.buffer->FlushBuffers();
    }
  });
  // The test plays at least once, even if the other thread has sent all its packets before the
  // loop begins.
  do {
    talker.Play();
  } while (!over);
  packets.join();
  questions.join();
  EXPECT_FALSE(talker.heard().empty());
}

struct Refusal {
  const char* name;
  std::function<int(JitterBuffer*)> call;
  int error;
};

TEST(JitterBufferTest, RefusalsNameTheirReason) {
  const uint8_t payload[] = {1, 2, 3, 4};
  // The calls run in this order on one talker whose first packet has been accepted. The telephone
  // event and kOther are registered before, so these cases are refused for their content and not
  // for an unknown type.
  const Refusal refusals[] = {
      {"null payload", [](auto* b) { return b->InsertPacket(Header(107, 2, 320), nullptr, 0, 0); },
       kInvalidPointer},
      {"unknown payload type",
       [&](auto* b) { return b->InsertPacket(Header(111, 2, 320), payload, 4, 0); },
       kUnknownRtpPayloadType},
      {"telephone event of 3 bytes",
       [&](auto* b) { return b->InsertPacket(Header(106, 2, 640), payload, 3, 0); },
       kDtmfParsingError},
      {"telephone event 16",
       [&](auto* b) {
         // Events 0 to 15 are the telephone keys, so 16 is the first value beyond them.
         const uint8_t event[] = {16, 0, 0, 1};
         return b->InsertPacket(Header(106, 2, 960), event, 4, 0);
       },
       kDtmfInsertError},
      {"placeholder of another codec",
       [](auto* b) { return b->InsertSyncPacket(Header(kOther, 2, 320), 0); },
       kSyncPacketNotAccepted},
      {"payload type above 127",
       [](auto* b) { return b->RegisterPayloadType(kDecoderPCM16B, 128); }, kInvalidRtpPayloadType},
      {"codec that does not exist", [](auto* b) { return b->RegisterPayloadType(5, 120); },
       kCodecNotSupported},
      {"payload type in use", [](auto* b) { return b->RegisterPayloadType(kDecoderPCM16B, 107); },
       kDecoderExists},
      {"nothing to remove", [](auto* b) { return b->RemovePayloadType(120); }, kDecoderNotFound},
  };
  Talker talker(std::vector<int16_t>(16000, 100));
  talker.buffer->RegisterPayloadType(kDecoderAVT, 106);
  talker.buffer->RegisterPayloadType(kDecoderPCM16B, kOther);
  EXPECT_EQ(talker.buffer->InsertSyncPacket(Header(107, 1, 0), 0), -1);  // before any packet
  talker.Send(0);
  for (const Refusal& refusal : refusals) {
    SCOPED_TRACE(refusal.name);
    EXPECT_EQ(refusal.call(talker.buffer.get()), -1);
    // Read right after the refused call, so that the reason belongs to it and not to a later one.
    EXPECT_EQ(talker.buffer->LastError(), refusal.error);
  }
  EXPECT_FALSE(talker.buffer->SetMinimumDelay(10000));
  EXPECT_FALSE(talker.buffer->SetPacketTiming(0, 1, 0));
  // The replay was never enabled for this buffer, so it does not start; the answer is 1 and not
  // the -1 of the refusals above.
  EXPECT_EQ(talker.buffer->StartRecap(), 1);
}

// What a peer may send to break things. Each case gets a talker in the middle of a sentence.
struct Attack {
  const char* name;
  std::function<void(Talker*)> run;
};

void SendBytes(Talker* talker, uint8_t payload_type, uint32_t timestamp,
               const std::vector<uint8_t>& payload) {
  // Runs on through all cases and has nothing to do with the talker's own numbers, so the packets
  // also leap in number.
  static int number = 0;
  talker->buffer->InsertPacket(Header(payload_type, ++number, timestamp), payload.data(),
                               static_cast<int>(payload.size()), 0);
}

TEST(JitterBufferTest, GoesOnAfterHostilePackets) {
  // Type 36 has no packet duration, so that nobody knows in advance what it will write.
  NumberedFrames silk(kDecoderSILK, 5760);
  const auto red = [](std::vector<uint8_t> payload) {
    // The inner function keeps its own copy of the bytes, since it is called long after the
    // parameter is gone.
    return [payload](Talker* talker) {
      SendBytes(talker, kRed, talker->first_timestamp + 1000, payload);
      EXPECT_EQ(talker->buffer->LastError(), kRedundancySplitError);
    };
  };
  // In a RED header the top bit says that another block follows. 0xD3 sets it, so one byte is cut
  // off in a header of four, and four bytes lack the primary block. 0x7F is a last block of type
  // 127, which is RED itself.
  const Attack attacks[] = {
      {"half a RED header", red({0xD3})},
      {"RED without a primary block", red({0xD3, 0, 0, 0})},
      {"RED in RED", red({0x7F})},
      {"empty payload between stereo packets",
       [](Talker* talker) {
         const uint8_t nothing = 0;
         uint32_t timestamp = 1000;
         for (int i = 0; i < 20; ++i, timestamp += 160) {
           SendBytes(talker, 9, timestamp, std::vector<uint8_t>(320, 0x35));
           talker->Play();
           talker->Play();
           if (i % 3 == 1) {
             // Leaves a hole of one packet in the timestamps, into which the empty payload falls.
             timestamp += 160;
             EXPECT_GE(talker->buffer->InsertPacket(Header(9, 5, timestamp), &nothing, 0, 0), 0);
           }
           talker->Play();
         }
       }},
      {"stereo payload longer than a frame can be",
       [](Talker* talker) {
         // G.722 makes two samples of each byte, 11600 in all for both channels. The decoder must
         // be stopped with an error before it writes past its buffer.
         SendBytes(talker, 9, 1000, std::vector<uint8_t>(5800, 0x35));
         EXPECT_EQ(talker->Play(), -1);
         EXPECT_EQ(talker->buffer->LastError(), kDecodedTooMuch);
       }},
      {"a one-sample frame before a row of large ones",
       [&silk](Talker* talker) {
         talker->buffer->RegisterExternalDecoder(&silk, kDecoderSILK, 36);
         // Two bytes are a single sample, so the buffer first learns a very short frame and then
         // meets frames of 5760 samples one tick apart.
         SendBytes(talker, kOther, 1000, {0, 1});
         talker->Play();
         for (uint32_t i = 0; i < 100; ++i) SendBytes(talker, 36, 1001 + i, {1, 1});
         for (int block = 0; block < 200; ++block) talker->Play();
       }},
      {"a flood of audio before a merge",
       [](Talker* talker) {
         uint32_t timestamp = 1000;
         for (int i = 0; i < 100; ++i) {
           // Next to nothing, then a lot, then a gap.
           SendBytes(talker, kOther, timestamp, {0, 1});
           // 1270 bytes are 635 samples. The next payload begins one tick later and so overlaps
           // this one almost entirely.
           SendBytes(talker, kOther, timestamp + 1, std::vector<uint8_t>(1270, 0x11));
           SendBytes(talker, kOther, timestamp + 2, std::vector<uint8_t>(1270, 0x22));
           talker->Play();
           // The audio ends 637 ticks after the start of a round and the next begins 700 or more
           // after it. The gap grows from 63 ticks by 13 each time, so the merge meets many
           // lengths.
           timestamp += 700 + 13 * i;
         }
       }},
      {"long payloads during a replay",
       [](Talker* talker) {
         talker->buffer->EnableRecap();
         uint32_t timestamp = 1000;
         for (int i = 0; i < 150; ++i) {
           // The stream changes from 16 kHz mono to 48 kHz stereo half way. One replay starts
           // before the change and one after it, so recorded sound of both shapes is met.
           SendBytes(talker, i < 75 ? kOther : 48, timestamp, std::vector<uint8_t>(4000, 0x11));
           if (i == 50 || i == 120) talker->buffer->StartRecap();
           for (int block = 0; block < 12; ++block) talker->Play();
           timestamp += 2000;
         }
       }},
      {"the codec in use is removed before comfort noise",
       [](Talker* talker) {
         talker->buffer->RemovePayloadType(Talker::kPayloadType);
         SendBytes(talker, kNoise, talker->first_timestamp + 32000, {40, 100, 100});
         talker->Play();
         // Registered again, because the talker has to be understood when it goes on after the
         // case.
         talker->buffer->RegisterPayloadType(kDecoderPCM16Bwb, Talker::kPayloadType);
       }},
  };
  const std::vector<int16_t> speech = RecordedSpeech("en", 3);
  for (const Attack& attack : attacks) {
    SCOPED_TRACE(attack.name);
    // Each case gets a fresh talker and buffer, so what one leaves behind cannot help or hide
    // another.
    Talker talker(speech);
    talker.buffer->RegisterPayloadType(kDecoderRED, kRed);
    talker.buffer->RegisterPayloadType(kDecoderG722_2ch, 9);
    talker.buffer->RegisterPayloadType(kDecoderPCM16Bwb, kOther);
    talker.buffer->RegisterPayloadType(kDecoderPCM16Bswb48kHz_2ch, 48);
    talker.buffer->RegisterPayloadType(kDecoderCNGwb, kNoise);
    for (int frame = 0; frame < 50; ++frame) {
      talker.Send(frame);
      talker.Play();
      talker.Play();
    }
    attack.run(&talker);
    // Called for all cases, as a replay still running would cover the speech that is checked next.
    talker.buffer->StopRecap();

    const size_t before = talker.heard().size();
    for (int frame = 50; frame < 100; ++frame) {
      talker.Send(frame);
      talker.Play();
      talker.Play();
    }
    const std::vector<int16_t> heard(talker.heard().begin() + before, talker.heard().end());
    // Of the second of speech sent after the case, 4000 samples, or 250 ms, must come out
    // unchanged in one piece. The rest is left for the buffer to find its way back.
    EXPECT_TRUE(
        HeardUnchanged(heard, {speech.begin() + 50 * 320, speech.begin() + 100 * 320}, 4000));
  }
}

}  // namespace
}  // namespace OrvanRTC
