// What is played: users on their places, a file beside or instead of them, and reports.
#include "chat_engine/audio/output_mixer.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <string_view>

#include "chat_engine/audio/payload_reader.h"
#include "chat_engine/file/audio_file.h"
#include "common_audio/audio_frame.h"
#include "engine_profile/engine_profile.h"
#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"
#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/trace.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// A block is 10 ms, which makes 160 samples at 16 kHz.
constexpr int kRate = 16000, kBlock = kRate / 100;
constexpr uint8_t kL16 = 108;
// The clock that SetUp gives to the engine. Nothing resets it, so it runs on from test to test and
// never goes back.
int64_t now_ms = 0;

// Root mean square of count samples that lie step apart. With step 2 it takes one channel of a
// stereo block: the left from played_, the right from played_ + 1.
double Level(const int16_t* samples, size_t count, size_t step = 1) {
  double energy = 0;
  for (size_t i = 0; i < count; ++i) energy += std::pow(samples[i * step], 2);
  return std::sqrt(energy / static_cast<double>(count));
}

class ReportCounter final : public JitterStatisticsCallback {
 public:
  int32_t OnReceptionReport(uint32_t, const ReceptionReport&) override { return 0; }
  int32_t OnPull(uint32_t, int64_t, int32_t) override { return 0; }
  int32_t OnRecapAvailability(const uint8_t*, int32_t) override { return ++recaps; }
  int32_t OnVolumes(const UserVolume*, int32_t, int32_t) override { return ++volumes; }
  int recaps = 0, volumes = 0;
};

// Plays the parts of the peers, the sound device and the observer around one mixer. Time moves
// only when a test moves it, by 10 ms in each Play.
class OutputMixerTest : public ::testing::Test, public AudioFrameObserver {
 protected:
  void SetUp() override {
    // Drops what an earlier test has set, such as the sample rate of the external device.
    SetChatEngineProfile("{}");
    TickTime::SetSource([] { return now_ms; });
    processing_->set_sample_rate_hz(kRate);
  }
  void TearDown() override {
    // Some tests make the fixture itself the observer, which must not be called once it is gone.
    GetAudioFrameObserver().Set(nullptr);
    TickTime::SetSource(nullptr);
    std::filesystem::remove(file_);
  }

  // Sends the user's next 10 ms, silence if not aloud. The counter in said_ gives both sequence
  // number and timestamp, so block 3 carries 480. It also picks the speech, which starts again
  // after 500 blocks or 5 s. The first call enters the user into said_.
  void Say(uint32_t uid, bool aloud) {
    uint8_t payload[2 * kBlock] = {};
    uint16_t& block = said_[uid];
    if (aloud) Pcm16b_Encode(&speech_[kBlock * (block % 500)], kBlock, payload);
    mixer_->PushPacket(uid, payload, sizeof(payload), kL16, block * uint32_t{kBlock}, block, 0);
    ++block;
  }

  // 10 ms in stereo.
  const int16_t* Play(uint32_t rate = kRate) {
    now_ms += 10;
    uint32_t count = 0;
    // Four bytes hold one sample of both channels. The result lies in played_ until the next Play
    // overwrites it.
    EXPECT_EQ(mixer_->MixPlayout(rate / 100, 4, 2, rate, played_, count), 0);
    EXPECT_EQ(count, rate / 100);
    return played_;
  }

  // How much louder the left ear hears this user, who alone speaks for a second.
  double Leftness(uint32_t uid) {
    // The user must have an entry in said_, or nobody would speak. All others there go on sending
    // silence, so that they keep their places. The sums start at 1 to keep the division defined.
    double left = 1, right = 1;
    for (int i = 0; i < 100; ++i) {
      for (const auto& [other, block] : said_) Say(other, other == uid);
      Play();
      // The first half second is left out, as it may still hold the speaker before and the change
      // of places.
      if (i < 50) continue;
      left += Level(played_, kBlock, 2);
      right += Level(played_ + 1, kBlock, 2);
    }
    // Without sound both sums would stay at 1 and look like a place in the middle. Over 50 blocks,
    // 5000 means an average level of 100 for both ears together.
    EXPECT_GT(left + right, 5000);
    return left / right;
  }

  // A constant, so that every sample tells where it comes from.
  const std::string& MakeFile(int blocks) {
    const auto writer = CreateWavFileWriter();
    EXPECT_TRUE(writer->Open(file_.c_str(), kRate, 1));
    const std::vector<int16_t> samples(kBlock, 1000);
    for (int i = 0; i < blocks; ++i) writer->Write(samples.data());
    writer->Close();
    return file_;
  }

  bool OnRecordedFrame(AudioFrameInfo&) override { return true; }
  // Keeps the level until the next frame comes, so a test that expects 0 after sound also proves
  // that a frame was offered.
  bool OnPlayoutFrame(AudioFrameInfo& frame) override {
    mix_level_ = Level(frame.samples, static_cast<size_t>(frame.samples_per_channel));
    return true;
  }
  // An entry appears only for a user whose frame is offered. Tests clear the maps and then see by
  // the entries who is still there.
  bool OnUserFrame(uint32_t uid, AudioFrameInfo& frame) override {
    levels_[uid] = Level(frame.samples, static_cast<size_t>(frame.samples_per_channel));
    peaks_[uid] = *std::max_element(frame.samples, frame.samples + frame.samples_per_channel);
    return true;
  }

  // The process number keeps test programs that run side by side from sharing the file.
  const std::string file_ = std::filesystem::temp_directory_path() /
                            ("output_mixer_" + std::to_string(getpid()) + ".wav");
  const std::vector<int16_t> speech_ = RecordedSpeech("en", 6);
  const std::unique_ptr<AudioProcessing> processing_{
      AudioProcessing::Create(1, [](RecordingFormat) { return CreateWavFileWriter(); })};
  HostObject<JitterStatisticsCallback> statistics_;
  // Declared after processing_ and statistics_, whose addresses it gets, and therefore destroyed
  // before them.
  const std::unique_ptr<OutputMixer> mixer_ =
      OutputMixer::Create(1, processing_.get(), &statistics_);
  std::map<uint32_t, uint16_t> said_;
  std::map<uint32_t, double> levels_;
  std::map<uint32_t, int> peaks_;
  double mix_level_ = 0;
  // Room for 10 ms in stereo at 48 kHz, the highest rate that a test asks of Play.
  int16_t played_[2 * 480];
};

TEST_F(OutputMixerTest, PlacesUsersBetweenTheEars) {
  mixer_->EnableStereoPlayout(true);
  Say(9, false);
  EXPECT_NEAR(Leftness(9), 1, 0.05) << "alone in the middle";
  Say(4, false);
  EXPECT_NEAR(Leftness(4), 10, 1) << "the lower id on the left";
  EXPECT_NEAR(Leftness(9), 0.1, 0.01);
  Say(7, false);
  EXPECT_NEAR(Leftness(7), 1, 0.05);
  // More come, and those with the lowest ids happen to share a place.
  for (uint32_t uid : {3, 20, 21, 2}) Say(uid, false);
  // Seven users are there now. Though 2 and 3 are below 4, neither takes the left: both are heard
  // in the middle.
  EXPECT_NEAR(Leftness(2), 1, 0.05);
  EXPECT_NEAR(Leftness(3), 1, 0.05);
  // The choice goes by how long each has been there; the second time that is the same for all.
  for (int i = 0; i < 2000; ++i) {
    for (const auto& [uid, block] : said_) Say(uid, false);
    Play();
  }
  // After 20 s in which all have sent, three different places are heard among the lowest ids: 4 on
  // the left, 2 in the middle and 3 on the right.
  EXPECT_NEAR(Leftness(2), 1, 0.05);
  EXPECT_NEAR(Leftness(3), 0.1, 0.01) << "4 has the left";
  EXPECT_NEAR(Leftness(4), 10, 1);
}

TEST_F(OutputMixerTest, PlaysAFileInLoops) {
  EXPECT_EQ(mixer_->StartRenderFarendAudioFile("nowhere.wav", 1, false, false), -1);
  mixer_->PauseRenderFarendAudioFile(false);
  EXPECT_EQ(Level(Play(), 2 * kBlock), 0) << "there is nothing to resume";

  const auto blocks_played = [this](int blocks) {
    int played = 0;
    // The file has level 1000 and silence has 0, so 300 parts them. It also lies below the 500
    // that remain at half volume, which the count after the pause relies on.
    for (int i = 0; i < blocks; ++i) played += Level(Play(), 2 * kBlock) > 300;
    return played;
  };
  // The answer is the length of one round in milliseconds: 10 blocks of 10 ms. Two rounds fill 20
  // of the next 40 blocks.
  EXPECT_EQ(mixer_->StartRenderFarendAudioFile(MakeFile(10).c_str(), 2, false, false), 100);
  EXPECT_NEAR(blocks_played(40), 20, 1);
  // With -1 the file has no last round: 10 blocks of sound fill all 100.
  EXPECT_EQ(mixer_->StartRenderFarendAudioFile(file_.c_str(), -1, false, false), 100);
  EXPECT_NEAR(blocks_played(100), 100, 1);
  // A start that fails must leave the file that is playing alone.
  EXPECT_EQ(mixer_->StartRenderFarendAudioFile("nowhere.wav", 1, false, false), -1);
  EXPECT_NEAR(Play()[40], 1000, 2) << "it goes on";
  mixer_->SetRenderFarendAudioFileVolume(50);
  // One block passes before the new volume is measured.
  Play();
  EXPECT_NEAR(Play()[40], 500, 2);
  mixer_->PauseRenderFarendAudioFile(true);
  EXPECT_EQ(blocks_played(5), 0);
  mixer_->PauseRenderFarendAudioFile(false);
  EXPECT_EQ(blocks_played(5), 5);
  mixer_->StopRenderFarendAudioFile();
  EXPECT_EQ(blocks_played(5), 0);
}

// With the external device the observer is the only ear.
TEST_F(OutputMixerTest, OffersTheFileToTheObserver) {
  GetAudioFrameObserver().Set(this);
  mixer_->StartRenderFarendAudioFile(MakeFile(10).c_str(), -1, false, false);
  for (const bool users : {false, true}) {
    if (users) Say(1, false);
    for (int i = 0; i < 5; ++i) Play();
    EXPECT_NEAR(mix_level_, 1000, 20) << users;
  }
  // More than 15 s without a packet removes user 1. With the file stopped as well nothing is left
  // to play, yet the observer must get a silent frame, or mix_level_ would stay near 1000.
  now_ms += 15001;
  mixer_->StopRenderFarendAudioFile();
  Play();
  EXPECT_EQ(mix_level_, 0);
}

TEST_F(OutputMixerTest, LetsTheOthersHearTheFile) {
  AudioFrame captured;
  // Passes a microphone block of constant 200 through the processing and gives back a sample from
  // its middle. The file adds its 1000 to that or takes its place, hence 1200 or 1000.
  const auto capture = [&] {
    captured.sample_rate_hz_ = kRate;
    captured.samples_per_channel_ = kBlock;
    std::fill_n(captured.data_, kBlock, int16_t{200});
    EXPECT_EQ(processing_->ProcessStream(&captured), 0);
    return captured.data_[80];
  };
  for (const bool users : {false, true}) {
    for (const bool replace : {false, true}) {
      if (users) Say(1, false);
      mixer_->StartRenderFarendAudioFile(MakeFile(10).c_str(), -1, true, replace);
      for (int i = 0; i < 60; ++i) {
        Play();
        if (i > 20) capture();  // a stock has to build up
      }
      EXPECT_NEAR(capture(), replace ? 1000 : 1200, 5) << users;
      mixer_->StopRenderFarendAudioFile();
      // Play ran about 20 times more often than capture, so at most that many blocks of the file
      // are in stock. 60 captures use them up, and the microphone is alone again.
      for (int i = 0; i < 60; ++i) capture();
      EXPECT_EQ(capture(), 200);
    }
  }
}

TEST_F(OutputMixerTest, GivesNobodyTheSoundOfAnother) {
  GetAudioFrameObserver().Set(this);
  for (int i = 0; i < 50; ++i) {
    Say(1, true);
    const uint8_t payload[20] = {};
    EXPECT_EQ(mixer_->PushPacket(2, payload, sizeof(payload), 77, 0, 0, 0), -1) << "no such codec";
    Play();
  }
  EXPECT_GT(levels_[1], 100);
  // This would also be 0 if user 2 had no entry; the count of two entries below shows that he is
  // offered, in silence.
  EXPECT_EQ(levels_[2], 0);

  // The last packets came 10 ms before the clock's present time. With these 14980 ms and the 10 ms
  // of Play they are exactly 15000 ms old, and both users remain. The next Play makes it 15010,
  // and both are gone.
  now_ms += 14980;
  levels_.clear();
  Play();
  EXPECT_EQ(levels_.size(), 2u);
  levels_.clear();
  Play();
  EXPECT_EQ(levels_.size(), 0u) << "nothing has come for more than 15 s";
}

TEST_F(OutputMixerTest, TakesAPeerThatSendsInStereo) {
  constexpr uint8_t kStereoG722 = 119;
  for (const bool stereo : {false, true}) {
    mixer_->EnableStereoPlayout(stereo);
    double level = 0;
    for (uint16_t packet = 0; packet < 50; ++packet) {
      // 20 ms of G.722 in stereo, 160 bytes for each channel, so two blocks are played for each
      // packet. The bytes are no coded speech, as the test asks only for some sound.
      uint8_t payload[320];
      for (uint8_t& byte : payload)
        byte = static_cast<uint8_t>(speech_[packet + (&byte - payload)]);
      // Each setting gets a user of its own, 5 and then 6, since the packet numbers start again at
      // 0.
      EXPECT_GE(mixer_->PushPacket(5 + stereo, payload, sizeof(payload), kStereoG722, packet * 320u,
                                   packet, 0),
                0);
      for (int i = 0; i < 2; ++i) level = std::max(level, Level(Play(), 2 * kBlock));
    }
    EXPECT_GT(level, 100);
  }
}

TEST_F(OutputMixerTest, MixesAtAnyRateOfTheExternalDevice) {
  for (const char* rate : {"0", "8000", "22050", "32000", "44100"}) {
    SCOPED_TRACE(rate);
    const std::string profile =
        R"({"audioEngine":{"useAudioExternalDevice":true,"audioSampleRate":)" + std::string(rate) +
        "}}";
    SetChatEngineProfile(profile.c_str());
    double level = 0;
    for (int i = 0; i < 100; ++i) {
      Say(1, true);
      // The device takes 480 samples per channel whatever rate the profile names. The loudest
      // block counts, because speech has pauses.
      level = std::max(level, Level(Play(48000), 480, 2));
    }
    EXPECT_GT(level, 1000);
  }
}

TEST_F(OutputMixerTest, ReportsAfterOneMoreBlockThanTheInterval) {
  ReportCounter counter;
  statistics_.Set(&counter);
  mixer_->SetVolumeReportEnable(200, 3);
  mixer_->SetRecapFunctionEnable(5);
  for (int i = 0; i < 210; ++i) {
    Say(1, true);
    Play();
  }
  // A recap comes with every second block: 210 / 2. Volumes come after 200 ms and one more block,
  // which makes 21 blocks, so 210 blocks give 10 reports.
  EXPECT_EQ(counter.recaps, 105);
  EXPECT_NEAR(counter.volumes, 10, 2) << "only voices are reported";

  counter.volumes = 0;
  // Playing in stereo must not change how often volumes are reported.
  mixer_->EnableStereoPlayout(true);
  for (int i = 0; i < 210; ++i) {
    Say(1, true);
    Play();
  }
  EXPECT_NEAR(counter.volumes, 10, 2);
}

// What the speaker plays comes back through the microphone, whoever made it.
TEST_F(OutputMixerTest, EchoControlKnowsAFileThatPlaysForNobodyElse) {
  const auto writer = CreateWavFileWriter();
  ASSERT_TRUE(writer->Open(file_.c_str(), kRate, 1));
  for (size_t i = 0; i + kBlock <= speech_.size(); i += kBlock) writer->Write(&speech_[i]);
  writer->Close();
  ASSERT_GT(mixer_->StartRenderFarendAudioFile(file_.c_str(), 1, false, false), 0);
  ASSERT_EQ(processing_->set_num_channels(1, 1), 0);
  ASSERT_EQ(processing_->echo_cancellation()->Enable(true), 0);

  // The way from speaker to microphone. Each block is put in at the back at half strength, and the
  // front is taken out, so block 5 records what block 0 played.
  std::deque<AudioFrame> room(5);  // 50 ms
  double echo = 0, left = 0;
  for (int block = 0; block < 550; ++block) {
    const int16_t* played = Play();
    AudioFrame& newest = room.emplace_back();
    newest.sample_rate_hz_ = kRate;
    newest.samples_per_channel_ = kBlock;
    for (int i = 0; i < kBlock; ++i) newest.data_[i] = static_cast<int16_t>(played[2 * i] / 2);
    AudioFrame recorded = room.front();
    // The first five frames in the room were never filled in, so rate and length are set here for
    // them.
    recorded.sample_rate_hz_ = kRate;
    recorded.samples_per_channel_ = kBlock;
    room.pop_front();
    const double before = Level(recorded.data_, kBlock);
    // Must agree with the five blocks in the room, and is told anew before each block.
    processing_->set_stream_delay_ms(50);
    ASSERT_EQ(processing_->ProcessStream(&recorded), 0);
    // The echo control has 3 s to learn the room before anything is measured.
    if (block < 300) continue;
    echo += before;
    left += Level(recorded.data_, kBlock);
  }
  // 250 blocks are measured. Their average level must be above 100, or there would be no echo to
  // remove. At most a tenth of it may be left, which is 20 dB less.
  EXPECT_GT(echo, 250 * 100);
  EXPECT_LT(left, echo / 10);
}

TEST_F(OutputMixerTest, WhoIsAloneFindsHisMusicInTheRecording) {
  // 60 blocks outlast the 50 that are recorded, so the last sample still belongs to the file.
  ASSERT_GT(mixer_->StartRenderFarendAudioFile(MakeFile(60).c_str(), 1, false, false), 0);
  const std::string recording = file_ + ".aac";
  ASSERT_EQ(processing_->StartFarEndRecording(recording.c_str()), 0);
  for (int i = 0; i < 50; ++i) Play();
  EXPECT_EQ(processing_->StopFarEndRecording(), 0);
  std::ifstream file(recording, std::ios::binary);
  const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
  std::filesystem::remove(recording);
  // Despite its name the recording is a WAV file, since the fixture hands out only WAV writers: a
  // header of 44 bytes and 640 bytes for each block, 32044 in all.
  constexpr size_t kHeader = 44, kRecordedBlock = 640;
  ASSERT_EQ(bytes.size(), kHeader + 50 * kRecordedBlock);
  int16_t last = 0;
  memcpy(&last, &bytes.back() - 1, sizeof(last));
  EXPECT_NEAR(last, 1000, 10);
}

class WarningCounter final : public TraceCallback {
 public:
  void Print(uint32_t, const char* text, int) override {
    count += std::string_view(text).find("payload type 50") != std::string_view::npos;
  }
  std::atomic<int> count = 0;
};

// Whoever wonders why somebody hears nothing finds it there, and the rest of the trace as well.
TEST_F(OutputMixerTest, TellsOnceOfAVoiceThatNoCodecKnows) {
  WarningCounter warnings;
  Trace::Acquire();
  Trace::SetTraceCallback(&warnings);
  PayloadReader reader(mixer_.get(), processing_.get());
  const uint8_t payload[] = {0, 0, 0x10, 1, 2, 3, 4};
  for (uint16_t i = 0; i < 100; ++i) {
    // Two users send by turns and every packet is refused, yet the trace gets one warning for the
    // type, not one for each user or packet.
    EXPECT_EQ(reader.Read(3 + i % 2, payload, sizeof(payload), 50, i * uint32_t{160}, i), -1);
  }
  Trace::Flush();
  Trace::SetTraceCallback(nullptr);
  Trace::Release();
  EXPECT_EQ(warnings.count, 1);
}

// A setting made before the user came, for whom alone the mix would run at 8 kHz.
TEST_F(OutputMixerTest, ExtendsTheBandOfATelephoneVoice) {
  constexpr uint8_t kNarrowL16 = 107;
  // The share of high tones in what is played. The second difference of neighbouring samples grows
  // with the frequency, so its energy is set against that of the samples themselves.
  const auto sharpness = [this](uint32_t uid) {
    double sharp = 0, all = 0;
    for (uint16_t block = 0; block < 200; ++block) {
      int16_t narrow[kBlock / 2];
      for (int i = 0; i < kBlock / 2; ++i) {
        const int16_t* sample = &speech_[kBlock * block + 2 * i];
        // The mean of two neighbours halves the rate to 8 kHz, which leaves 80 samples for 10 ms.
        narrow[i] = static_cast<int16_t>((sample[0] + sample[1]) / 2);
      }
      uint8_t payload[kBlock];
      Pcm16b_Encode(narrow, kBlock / 2, payload);
      mixer_->PushPacket(uid, payload, sizeof(payload), kNarrowL16, block * uint32_t{kBlock / 2},
                         block, 0);
      const int16_t* played = Play();
      // Every second sample is the left channel. The start at 4 keeps i - 4 inside the block, as
      // the one before is overwritten.
      for (int i = 4; i < 2 * kBlock; i += 2) {
        sharp += std::pow(played[i] - 2 * played[i - 2] + played[i - 4], 2);
        all += std::pow(played[i], 2);
      }
    }
    now_ms += 20000;  // the user has gone
    Play();
    return sharp / all;
  };
  const double narrow = sharpness(1);
  mixer_->SetBweEnable(true);
  // User 2 comes after the setting, and user 1 has left by then, so each is measured alone.
  EXPECT_GT(sharpness(2), 1.5 * narrow);
}

// The speaker is gone for a while, or others speak before it begins.
TEST_F(OutputMixerTest, AfterAPauseOneHearsWhatIsSaidThen) {
  constexpr int kSilent = 1000;
  GetAudioFrameObserver().Set(this);
  // A hum whose strength tells when it was made.
  const auto hum = [this](uint32_t uid, int block) {
    int16_t samples[kBlock];
    for (int i = 0; i < kBlock; ++i) {
      // A square wave whose height is 1000 + 4 * block: block 380 has 2520, from which heard gets
      // (2520 - 1000) / 4 = 380. The last block of the longest case has 8676 and still fits.
      samples[i] = static_cast<int16_t>((i / 40 % 2 ? 1 : -1) * (kSilent + 4 * block));
    }
    uint8_t payload[2 * kBlock];
    Pcm16b_Encode(samples, kBlock, payload);
    mixer_->PushPacket(uid, payload, sizeof(payload), kL16, block * uint32_t{kBlock},
                       static_cast<uint16_t>(block), 0);
  };
  struct Case {
    int begin, end;  // of the pause, in blocks
  };
  // With begin 0 packets arrive before anything is played; the others stop playing in the middle
  // of a call.
  for (const auto& [begin, end] :
       {Case{0, 15}, {0, 100}, {0, 1000}, {300, 330}, {300, 400}, {300, 800}, {300, 1700}}) {
    SCOPED_TRACE(testing::Message() << begin << " to " << end);
    enum { kTalksOn = 1, kJoins, kReturns, kFallsSilent };
    // kReturns sends nothing from 60 blocks before the end of the pause to 5 after it.
    // kFallsSilent stops for good 25 blocks before the end, and kJoins begins halfway through the
    // pause.
    const int returns = end + 5;
    int first_heard = -1, most_late = 0, old_words = 0;
    for (int block = 0; block < end + 220; ++block) {
      hum(kTalksOn, block);
      if (block >= (begin + end) / 2) hum(kJoins, block);
      if (block < end - 60 || block >= returns) hum(kReturns, block);
      if (block < end - 25) hum(kFallsSilent, block);
      if (block >= begin && block < end) {
        // In the pause packets still arrive and time goes on, but nobody asks for sound.
        now_ms += 10;
        continue;
      }
      // A user who is not offered now reads as peak 0, hence as block -250, and counts as far too
      // late.
      peaks_.clear();
      Play();
      const auto heard = [this](uint32_t uid) { return (peaks_[uid] - kSilent) / 4; };
      if (block == end) first_heard = heard(kTalksOn);
      if (block < end + 15) continue;  // sound rises
      for (const uint32_t uid : {kTalksOn, kJoins, kReturns}) {
        most_late = std::max(most_late, block - heard(uid));
      }
      old_words += peaks_[kFallsSilent] >= kSilent;
    }
    // Nobody may be more than 20 blocks, or 200 ms, behind what is being sent, however long the
    // pause was.
    EXPECT_LE(most_late, 20);
    EXPECT_EQ(old_words, 0);
    if (end == 15) {
      EXPECT_EQ(first_heard, 0) << "a call begins with the first word";
    }
    int32_t delay_ms = 0;  // by which pictures wait for the voice
    EXPECT_EQ(mixer_->GetAverageDelay(kTalksOn, &delay_ms), 0);
    EXPECT_LE(delay_ms, 100);
    // Beyond the 15 s after which users are dropped, so the next case can begin with the same ids
    // at block 0.
    now_ms += 20000;  // all leave
    Play();
  }
}

}  // namespace
}  // namespace OrvanRTC
