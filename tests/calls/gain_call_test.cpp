// A call in which the gain control moves the slider of the simulated microphone, and somebody else
// does so, too. One engine records, the other one plays what it is sent.
#include <chat_engine/chat_engine.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <iterator>
#include <mutex>
#include <string>
#include <vector>

#include "direct_host.h"
#include "platform/sim_audio.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

constexpr int kRate = 16000;
constexpr char kMicrophone[] = "microphone", kSilentMicrophone[] = "silent", kSpeaker[] = "speaker";

// Keeps what the gain control says.
class GainTrace final : public HostTraceReceiver {
 public:
  // Keeps the message from its tag on, without what the trace puts before it. The lock is there
  // because the test may read the lines while engines still write.
  void Print(int32_t, const char* text, int32_t) override {
    const char* message = strstr(text, "[agc] ");
    if (!message) return;
    std::lock_guard guard(lock_);
    lines_ += std::string(message) + '\n';
  }
  std::string Lines() {
    std::lock_guard guard(lock_);
    return lines_;
  }

 private:
  std::mutex lock_;
  std::string lines_;
};

double LevelDbfs(const int16_t* samples, size_t count) {
  // Starting at 1 keeps the logarithm finite for silence. The count must not be 0.
  double sum = 1;
  for (size_t i = 0; i < count; ++i) sum += static_cast<double>(samples[i]) * samples[i];
  return 10 * std::log10(sum / static_cast<double>(count) / 32768 / 32768);
}

// The gain control knows levels of 0 to 255; the slider covers 64 dB.
double SliderLevel() { return 255 * (1 + SimAudio_Volume(kMicrophone) / 64); }
void MoveSlider(int level) {
  SimAudio_SetVolume(kMicrophone, 64 * (static_cast<float>(level) / 255 - 1), 0);
}

class GainCallTest : public ::testing::Test {
 protected:
  void SetUp() override {
    // The devices and their defaults are set before the engines are initialised. Both engines thus
    // begin with the same microphone, until the second is given the silent one.
    SimAudio_Add(kMicrophone, "Microphone", 1, kRate, 1);
    SimAudio_Add(kSilentMicrophone, "Silent microphone", 1, kRate, 1);
    SimAudio_Add(kSpeaker, "Speaker", 0, kRate, 1);
    for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
      SimAudio_SetDefault(1, role, kMicrophone);
      SimAudio_SetDefault(0, role, kSpeaker);
    }
    trace_->StartTrace(&gain_trace_, 0xFFFF);
    for (size_t i = 0; i < std::size(engines_); ++i) {
      engines_[i] =
          createChatEngine(R"({"audioEngine": {"applicationMode": 1, "codec": "L16"}})", nullptr);
      ASSERT_EQ(engines_[i]->InitAudio(&hosts_[i]), 0);
    }
    // Packets flow one way only: the second host has no receiver and drops what its engine sends.
    // What is heard from the speaker therefore comes from the first engine's microphone by way of
    // the second.
    hosts_[0].receiver = engines_[1]->GetAudioFacade();
    ASSERT_EQ(engines_[1]->GetAudioFacade()->setRecordingDevice(kSilentMicrophone), 0);
  }

  void TearDown() override {
    // The engines are destroyed while the hosts and the trace that they call still exist.
    for (ChatEngine* engine : engines_) {
      engine->StopCall();
      destroyChatEngine(engine);
    }
    trace_->Release();
    SimAudio_Reset();
  }

  void StartCall() {
    for (size_t i = 0; i < std::size(engines_); ++i) {
      AudioFacade* audio = engines_[i]->GetAudioFacade();
      audio->setTransport(&hosts_[i]);
      ASSERT_EQ(audio->setCodec(1), 0);
      ASSERT_EQ(engines_[i]->StartCall(), 0);
    }
  }

  // Returns what the other side hears meanwhile.
  std::vector<int16_t> Talk(double level_dbfs, double seconds) {
    const std::vector<int16_t> speech = RecordedSpeech("it", seconds);
    // Scales the whole recording to the level asked for: speech at -20 dBFS that is to have -40
    // gets a gain of 0.1.
    const double gain = std::pow(10, (level_dbfs - LevelDbfs(speech.data(), speech.size())) / 20);
    std::vector<int16_t> said, heard;
    for (int16_t sample : speech) said.push_back(static_cast<int16_t>(gain * sample));
    const auto begin = std::chrono::steady_clock::now();
    size_t spoken = 0;
    // Speaks and listens in turns, in real time, until as much was heard as was said. If sound
    // stays away, it gives up 5 s after the speech should have ended and returns what there is, so
    // callers must check the length.
    while (heard.size() < said.size()) {
      const std::chrono::duration<double> now = std::chrono::steady_clock::now() - begin;
      if (now.count() > seconds + 5) break;
      // The microphone's queue stays 0.2 s ahead.
      const size_t due = std::min(said.size(), static_cast<size_t>((now.count() + 0.2) * kRate));
      if (due > spoken) {
        const int count = static_cast<int>(due - spoken);
        // What the microphone did not take stays due and is offered again in the next round.
        spoken += std::max(0, SimAudio_WriteMic(kMicrophone, &said[spoken], count));
      }
      int16_t samples[kRate / 10];
      const int read = SimAudio_ReadSpeaker(kSpeaker, samples, kRate / 10, 20);
      if (read > 0) heard.insert(heard.end(), samples, samples + read);
    }
    return heard;
  }

  TraceService* const trace_ = createTraceService();
  GainTrace gain_trace_;
  DirectHost hosts_[2];
  ChatEngine* engines_[2] = {};
};

TEST_F(GainCallTest, RaisesAQuietTalkerAndFollowsTheHandOnTheSlider) {
  MoveSlider(180);
  StartCall();
  const std::vector<int16_t> heard = Talk(-40, 12);
  // Also makes sure that the last three seconds, measured below, exist.
  ASSERT_GE(heard.size(), 11u * kRate);
  // Between 240 and 256, which is nearly the top of the slider, from 180 at the start.
  EXPECT_NEAR(SliderLevel(), 248, 8) << "raised as soon as the call began";
  // The voice was said at -40, so it must have gained at least 10 dB by the end.
  EXPECT_GT(LevelDbfs(&heard[heard.size() - 3 * kRate], 3 * kRate), -30);
  // Stops at the first clipped sample instead of reporting thousands of them.
  for (int16_t sample : heard) ASSERT_LT(std::abs(sample), 32767);
  EXPECT_NE(gain_trace_.Lines().find("[agc] rms_error="), std::string::npos);

  // Three seconds at the new loudness before the slider is touched, so the move comes in the
  // middle of a running adjustment.
  Talk(-15, 3);
  // This is about -36 dB. The gain control may raise it again afterwards, but within 6 s must stay
  // below 200, about -14 dB.
  MoveSlider(110);  // more than the compressor makes up for
  Talk(-15, 6);
  EXPECT_LT(SliderLevel(), 200) << "not back to where it was";
  EXPECT_NE(gain_trace_.Lines().find("[agc] Mic volume was manually adjusted."), std::string::npos)
      << gain_trace_.Lines();
}

}  // namespace
}  // namespace OrvanRTC
