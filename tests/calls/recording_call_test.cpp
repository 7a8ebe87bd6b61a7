// What a call leaves in files: a recording with both voices, and the dumps of the cleaned capture.
#include <chat_engine/chat_engine.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <numbers>
#include <string>
#include <vector>

#include "chat_engine/file/audio_file.h"
#include "direct_host.h"
#include "platform/sim_audio.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Sound = std::vector<int16_t>;

constexpr char kMicrophone[] = "microphone", kSpeaker[] = "speaker";
constexpr char kFarMicrophone[] = "far-microphone", kFarSpeaker[] = "far-speaker";

// Two engines, each with its own microphone and speaker, are joined through their hosts. engine_
// is the one whose files are examined; the far one supplies the other voice. Tests call
// AddDevices, then StartCall, then Talk, since each relies on what the one before has set up.
class RecordingCallTest : public testing::Test {
 protected:
  void SetUp() override {
    std::filesystem::create_directory(folder_);
    // The tests and the engine name files without a folder, so they all land here.
    std::filesystem::current_path(folder_);
  }

  void AddDevices(int rate) {
    rate_ = rate;
    SimAudio_Add(kMicrophone, "Microphone", 1, rate, 1);
    SimAudio_Add(kSpeaker, "Speaker", 0, rate, 1);
    SimAudio_Add(kFarMicrophone, "Far microphone", 1, rate, 1);
    SimAudio_Add(kFarSpeaker, "Far speaker", 0, rate, 1);
    // The near devices become the default for both roles, which is how engine_ gets them;
    // StartCall gives the far engine its devices by name.
    for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
      SimAudio_SetDefault(1, role, kMicrophone);
      SimAudio_SetDefault(0, role, kSpeaker);
    }
  }

  void TearDown() override {
    // Both calls stop before either engine is destroyed, because far_host_ still points to the
    // audio facade of engine_.
    for (ChatEngine* engine : {engine_, far_engine_}) {
      if (engine) engine->StopCall();
    }
    for (ChatEngine* engine : {engine_, far_engine_}) destroyChatEngine(engine);
    SimSystem_SetVersion(6, 1, 1);
    SimAudio_Reset();
    // Leaves the folder before it is removed.
    std::filesystem::current_path(folder_.parent_path());
    std::filesystem::remove_all(folder_);
  }

  // Only the engine whose files are looked at runs on the given system.
  void StartCall(const std::string& codec, const std::string& stages, int system_version) {
    // `others` must hold at least one member, as a comma precedes it: L16 with "aecOn": false
    // gives {"audioEngine": {"applicationMode": 1, "codec": "L16", "aecOn": false}}.
    const auto profile = [&codec](const std::string& others) {
      return R"({"audioEngine": {"applicationMode": 1, "codec": ")" + codec + "\", " + others +
             "}}";
    };
    far_engine_ = createChatEngine(
        profile(R"("aecOn": false, "nsOn": false, "agcOn": false)").c_str(), nullptr);
    ASSERT_EQ(far_engine_->InitAudio(&far_host_), 0);
    AudioFacade* far_audio = far_engine_->GetAudioFacade();
    ASSERT_EQ(far_audio->setRecordingDevice(kFarMicrophone), 0);
    ASSERT_EQ(far_audio->setPlayoutDevice(kFarSpeaker), 0);

    // Has to stand between the creation of the two engines, so that the far one is already made
    // when the version changes.
    SimSystem_SetVersion(system_version, 1, 1);
    engine_ = createChatEngine(profile(stages).c_str(), nullptr);
    ASSERT_EQ(engine_->InitAudio(&host_), 0);
    // Set before either call starts, so the far host knows its receiver when the first packet
    // comes.
    far_host_.receiver = engine_->GetAudioFacade();
    far_audio->setTransport(&far_host_);
    engine_->GetAudioFacade()->setTransport(&host_);
    for (ChatEngine* engine : {engine_, far_engine_}) {
      ASSERT_EQ(engine->setStringParameter("che.audio.codec.name", codec.c_str()), 0);
      ASSERT_EQ(engine->StartCall(), 0);
    }
  }

  // Both speak; the next words follow the last ones.
  void Talk(const Sound& near, const Sound& far, double seconds) {
    const auto begin = std::chrono::steady_clock::now();
    // Time is counted from here, so a slow round is made up for by a larger piece in the next.
    const size_t start = spoken_;
    for (double now = 0; now < seconds;) {
      now = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
      // The microphones' queues stay 0.2 s ahead.
      const size_t due = std::min(start + static_cast<size_t>((now + 0.2) * rate_), near.size());
      // Each Talk uses up its seconds and a little over 0.2 more: 1 s and then 10 s take about
      // 11.4 s of sound. When `near` ends, nothing more is written. `far` must be at least as
      // long, as its own length is not checked.
      if (due > spoken_) {
        const int count = static_cast<int>(due - spoken_);
        SimAudio_WriteMic(kMicrophone, &near[spoken_], count);
        SimAudio_WriteMic(kFarMicrophone, &far[spoken_], count);
        spoken_ = due;
      }
      // Room for 100 ms at 48000 Hz, the highest rate used here. The sound is taken from the
      // speaker and dropped.
      int16_t heard[4800];
      SimAudio_ReadSpeaker(kSpeaker, heard, rate_ / 10, 20);
    }
  }

  // The process number keeps test programs that run at the same time apart.
  const std::filesystem::path folder_ =
      std::filesystem::temp_directory_path() / ("recording-call-" + std::to_string(getpid()));
  DirectHost host_, far_host_;
  ChatEngine* engine_ = nullptr;
  ChatEngine* far_engine_ = nullptr;
  int rate_ = 0;
  size_t spoken_ = 0;
};

Sound Tone(double hz, int rate, int seconds) {
  Sound tone(static_cast<size_t>(seconds) * rate);
  for (size_t i = 0; i < tone.size(); ++i) {
    const double phase = 2 * std::numbers::pi * hz * static_cast<double>(i) / rate;
    // Two such tones together reach at most 8000, far from the limits of 16 bits, so mixing does
    // not clip them.
    tone[i] = static_cast<int16_t>(4000 * std::sin(phase));
  }
  return tone;
}

// The amplitude of one frequency.
double Amplitude(const int16_t* sound, size_t count, double hz, double rate) {
  // Compares the sound with a cosine and a sine; hypot joins both, so the phase does not matter. A
  // tone of 4000 gives about 4000 when the window holds whole periods. `count` must not be 0.
  double re = 0, im = 0;
  for (size_t i = 0; i < count; ++i) {
    const double phase = 2 * std::numbers::pi * hz * static_cast<double>(i) / rate;
    re += sound[i] * std::cos(phase);
    im += sound[i] * std::sin(phase);
  }
  return 2 * std::hypot(re, im) / static_cast<double>(count);
}

std::vector<char> ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  // A file that is missing gives an empty vector, so callers see it by the size.
  return {std::istreambuf_iterator<char>(file), {}};
}

Sound SamplesOf(const std::vector<char>& bytes, size_t header = 0) {
  // Checks the length first, because the unsigned subtraction would wrap. An odd last byte is
  // dropped: 47 bytes with a header of 44 give one sample.
  Sound samples(bytes.size() < header ? 0 : (bytes.size() - header) / 2);
  // With no samples, &bytes[header] could lie outside the vector.
  if (!samples.empty()) memcpy(samples.data(), &bytes[header], samples.size() * 2);
  return samples;
}

// At 48000 Hz, which OPUSFB asks for, the capture is not cleaned, but recorded all the same.
class CodecRecordingTest : public RecordingCallTest,
                           public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(Codecs, CodecRecordingTest, testing::Values("L16", "OPUSFB"));

TEST_P(CodecRecordingTest, HoldsBothVoices) {
  constexpr double kSeconds = 4;
  constexpr size_t kHeader = 44;
  AddDevices(48000);
  StartCall(GetParam(), R"("aecOn": false, "nsOn": false, "agcOn": false)", 5);
  const Sound near = Tone(500, rate_, 8), far = Tone(1700, rate_, 8);
  // Lets the call run for a second, so that both voices are flowing when the recording starts.
  Talk(near, far, 1);
  ASSERT_EQ(engine_->setStringParameter("che.audio.start_recording", "x.aac"), 0);
  Talk(near, far, kSeconds);
  ASSERT_EQ(engine_->setBoolParameter("che.audio.stop_recording", true), 0);

  const std::vector<char> file = ReadFile("x.wav");  // the old system writes no AAC
  ASSERT_GT(file.size(), kHeader);
  int16_t channels;
  int32_t rate;
  // In a plain WAV header the channels are at byte 22 and the sample rate at byte 24, low byte
  // first, so the copies need a machine with the same byte order.
  memcpy(&channels, &file[22], sizeof(channels));
  memcpy(&rate, &file[24], sizeof(rate));
  EXPECT_EQ(channels, 1);
  EXPECT_EQ(rate, 32000);
  const Sound recorded = SamplesOf(file, kHeader);
  EXPECT_NEAR(static_cast<double>(recorded.size()) / 32000, kSeconds, 0.2);
  for (double hz : {500, 1700}) {
    int present = 0, blocks = 0;
    // Leaves out the first 0.1 s. Each block holds 50 periods of 500 Hz or 170 of 1700 Hz, so one
    // tone does not count for the other.
    for (size_t at = 3200; at + 3200 <= recorded.size(); at += 3200) {
      ++blocks;
      if (Amplitude(&recorded[at], 3200, hz, 32000) > 1000) ++present;
    }
    // A full 4 s give 39 blocks, of which 37 must hold the voice; two may fall into a gap.
    EXPECT_GE(present, blocks - 2) << hz << " Hz";
  }
}

TEST_F(RecordingCallTest, IsAnAacFileThatOthersCanPlay) {
  constexpr double kSeconds = 3;
  constexpr int kFileRate = 44100;
  AddDevices(16000);
  StartCall("L16", R"("aecOn": false, "nsOn": false, "agcOn": false)", 6);
  const Sound near = Tone(500, rate_, 8), far = Tone(1700, rate_, 8);
  Talk(near, far, 1);
  ASSERT_EQ(engine_->setStringParameter("che.audio.start_recording", "call.aac"), 0);
  Talk(near, far, kSeconds);
  ASSERT_EQ(engine_->setBoolParameter("che.audio.stop_recording", true), 0);

  const auto reader = CreateMediaFileReader();
  ASSERT_TRUE(reader->Open("call.aac"));
  EXPECT_EQ(reader->SampleRate(), kFileRate);
  EXPECT_EQ(reader->Channels(), 1);
  Sound recorded;
  // Each read gives 441 samples at 44100 Hz, which is all that is copied from the larger block.
  for (int16_t block[960]; reader->Read10Ms(block);) {
    recorded.insert(recorded.end(), block, block + kFileRate / 100);
  }
  EXPECT_NEAR(static_cast<double>(recorded.size()) / kFileRate, kSeconds, 0.2);
  // The check below reads from 1 s to 1.5 s, so the recording has to reach beyond that.
  ASSERT_GT(recorded.size(), 2u * kFileRate);
  for (double hz : {500, 1700}) {
    EXPECT_GT(Amplitude(&recorded[kFileRate], kFileRate / 2, hz, kFileRate), 500) << hz << " Hz";
  }
}

TEST_F(RecordingCallTest, DumpsShowTheEchoAndItsEnd) {
  constexpr double kSeconds = 10;
  AddDevices(16000);
  StartCall("L16", R"("aecOn": true, "nsOn": true, "agcOn": false)", 6);
  ASSERT_EQ(engine_->GetAudioFacade()->setCodec(1), 0);
  SimAudio_SetEcho(kMicrophone, kSpeaker, 60, 0.5f);
  // `near` is as long as `far`, as Talk needs, and silent, so what the microphone picks up is the
  // echo of the far voice.
  const Sound far = RecordedSpeech("it", kSeconds + 2), near(far.size());
  Talk(near, far, 1);
  EXPECT_EQ(engine_->setStringParameter("che.audio.start_debug_recording", "any"), 0);
  Talk(near, far, kSeconds);
  EXPECT_EQ(engine_->setBoolParameter("che.audio.stop_debug_recording", true), 0);
  // The median of half a second: the canceller may lose its way for a moment.
  double level_db[3];
  const char* const names[] = {"far_in.pcm", "near_in.pcm", "near_out.pcm"};
  for (int i = 0; i < 3; ++i) {
    // Read after the dump was stopped; the three names do not follow the "any" given at the start.
    const Sound dump = SamplesOf(ReadFile(names[i]));
    EXPECT_NEAR(static_cast<double>(dump.size()) / rate_, kSeconds, 0.1) << names[i];
    // One entry from the beginning, so that there is a middle element even if the dump is empty.
    std::vector<double> levels = {0};
    const size_t part = static_cast<size_t>(rate_ / 2);
    for (size_t at = 0; at + part <= dump.size(); at += part) {
      // Starts at 1 because the logarithm of 0 is minus infinity; against real speech it makes no
      // difference.
      double sum = 1;
      for (size_t k = at; k < at + part; ++k) sum += static_cast<double>(dump[k]) * dump[k];
      levels.push_back(10 * std::log10(sum / static_cast<double>(part)));
    }
    std::sort(levels.begin(), levels.end());
    // 10 s give 20 parts and, with the first entry, 21 levels; the eleventh is the median.
    level_db[i] = levels[levels.size() / 2];
  }
  EXPECT_GT(level_db[0], 50);
  // The echo must really be in the capture, at most 20 dB below the far voice, or the next check
  // would prove nothing. That one then asks for 15 dB less after the cleaning.
  EXPECT_GT(level_db[1], level_db[0] - 20);
  EXPECT_LT(level_db[2], level_db[1] - 15);
}

}  // namespace
}  // namespace OrvanRTC
