// The module through its interface: formats, the way of a block, dumps, injection and levels.
#include "modules/audio_processing/audio_processing.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "engine_profile/engine_profile.h"
#include "frames.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

class AudioProcessingTest : public testing::Test {
 protected:
  ~AudioProcessingTest() override { SetChatEngineProfile("{}"); }
  std::unique_ptr<AudioProcessing> apm_{AudioProcessing::Create(1)};
};

TEST_F(AudioProcessingTest, ChecksFormatsOnBothPaths) {
  ASSERT_TRUE(apm_);
  EXPECT_EQ(apm_->set_sample_rate_hz(44100), kApmBadParameterError);
  EXPECT_EQ(apm_->set_num_channels(1, 2), kApmBadParameterError);
  EXPECT_EQ(apm_->set_num_channels(3, 1), kApmBadParameterError);
  EXPECT_EQ(apm_->set_num_channels(2, 0), kApmBadParameterError);
  EXPECT_EQ(apm_->set_num_reverse_channels(3), kApmBadParameterError);
  EXPECT_EQ(apm_->ProcessStream(nullptr), kApmNullPointerError);

  const auto check = [this](AudioFrame frame, int32_t expected) {
    const std::vector<int16_t> before = SamplesOf(frame);
    EXPECT_EQ(apm_->ProcessStream(&frame), expected);
    EXPECT_EQ(apm_->AnalyzeReverseStream(&frame), expected);
    EXPECT_EQ(SamplesOf(frame), before);
  };
  check(MakeFrame(16000), 0);
  check(MakeFrame(48000), kApmBadSampleRateError);
  check(MakeFrame(16000, 2), kApmBadNumberChannelsError);
  AudioFrame long_frame = MakeFrame(16000);
  long_frame.samples_per_channel_ = 480;
  check(long_frame, kApmBadDataLengthError);
}

TEST_F(AudioProcessingTest, PassesHighestRateThroughAndComesBack) {
  EXPECT_EQ(apm_->high_pass_filter()->Enable(true), 0);
  EXPECT_EQ(apm_->set_sample_rate_hz(48000), 0);
  EXPECT_EQ(apm_->sample_rate_hz(), 48000);
  AudioFrame frame = ToneFrame(48000, 50, 20000, 0);
  const std::vector<int16_t> before = SamplesOf(frame);
  EXPECT_EQ(apm_->ProcessStream(&frame), 0);
  EXPECT_EQ(SamplesOf(frame), before);
  AudioFrame peer_stereo = MakeFrame(48000, 2, 1);
  EXPECT_EQ(apm_->AnalyzeReverseStream(&peer_stereo), 0);

  // What is switched on or changed meanwhile works afterwards.
  EXPECT_EQ(apm_->voice_detection()->Enable(true), 0);
  EXPECT_EQ(apm_->echo_cancellation()->Enable(true), 0);
  EXPECT_EQ(apm_->noise_suppression()->Enable(true), 0);
  EXPECT_EQ(apm_->set_num_channels(2, 2), 0);
  EXPECT_EQ(apm_->set_num_channels(1, 1), 0);
  for (int32_t rate : {32000, 8000}) {
    EXPECT_EQ(apm_->set_sample_rate_hz(rate), 0);
    for (int i = 0; i < 5; ++i) {
      AudioFrame played = MakeFrame(rate);
      EXPECT_EQ(apm_->AnalyzeReverseStream(&played), 0);
      AudioFrame captured = MakeFrame(rate, 1, 1000);
      apm_->set_stream_delay_ms(50);
      EXPECT_EQ(apm_->ProcessStream(&captured), 0);
      EXPECT_LT(captured.data_[rate / 100 - 1], 1000);
    }
  }
}

TEST_F(AudioProcessingTest, MixesTwoMicrophonesDown) {
  ASSERT_EQ(apm_->set_num_channels(2, 1), 0);
  for (int32_t rate : {16000, 32000}) {
    ASSERT_EQ(apm_->set_sample_rate_hz(rate), 0);
    AudioFrame frame = MakeFrame(rate, 2);
    for (int32_t i = 0; i < rate / 100; ++i) {
      frame.data_[2 * i] = 1000;
      frame.data_[2 * i + 1] = 3000;
    }
    EXPECT_EQ(apm_->ProcessStream(&frame), 0);
    EXPECT_EQ(frame.num_channels_, 1);
    EXPECT_EQ(SamplesOf(frame), std::vector<int16_t>(rate / 100, 2000));
  }
}

// One component without a setting for the new rate must not hold the others in the old one.
TEST_F(AudioProcessingTest, InitialisesAllComponentsPastAnError) {
  ASSERT_EQ(apm_->music_detection()->Enable(true), 0);
  ASSERT_EQ(apm_->high_pass_filter()->Enable(true), 0);
  EXPECT_EQ(apm_->set_sample_rate_hz(8000), kApmUnspecifiedError);
  EXPECT_EQ(apm_->set_sample_rate_hz(8000), 0);
  AudioFrame frame = MakeFrame(8000, 1, 1000);
  EXPECT_EQ(apm_->ProcessStream(&frame), 0);
  EXPECT_EQ(frame.data_[0], (1000 * 3798 + 2048) >> 12) << "the filter for 8000 Hz";
}

TEST_F(AudioProcessingTest, KeepsTheDelayInItsRange) {
  const struct {
    int32_t delay, offset, result, stored;
  } cases[] = {{500, 0, 0, 500},
               {-20, 0, kApmBadStreamParameterWarning, 0},
               {450, 100, kApmBadStreamParameterWarning, 500},
               {INT32_MAX, 100, kApmBadStreamParameterWarning, 500},
               {120, -20, 0, 100}};
  for (const auto& [delay, offset, result, stored] : cases) {
    EXPECT_EQ(apm_->set_delay_offset_ms(offset), 0);
    EXPECT_EQ(apm_->set_stream_delay_ms(delay), result) << delay;
    EXPECT_EQ(apm_->stream_delay_ms(), stored);
  }
}

// Also at 48000 Hz, where nothing else is done to a captured block.
class InjectionTest : public AudioProcessingTest, public testing::WithParamInterface<int32_t> {};
INSTANTIATE_TEST_SUITE_P(Rates, InjectionTest, testing::Values(32000, 48000));

TEST_P(InjectionTest, StartsAfterTwentyBlocksAndDropsTheOldest) {
  const int32_t rate = GetParam(), samples = rate / 100;
  ASSERT_EQ(apm_->set_num_channels(2, 2), 0);
  ASSERT_EQ(apm_->set_sample_rate_hz(rate), 0);
  const auto capture = [&] {
    AudioFrame frame = MakeFrame(rate, 2, 30000);
    EXPECT_EQ(apm_->ProcessStream(&frame), 0);
    EXPECT_EQ(frame.data_[0], frame.data_[2 * samples - 1]);
    return frame.data_[0];
  };
  const auto inject = [&](int16_t value, int32_t mode) {
    const std::vector<int16_t> block(static_cast<size_t>(samples), value);
    return apm_->InjectCaptureAudio(block.data(), samples, rate, mode);
  };
  for (int16_t i = 0; i < 19; ++i) EXPECT_EQ(inject(i, 0), 0);
  EXPECT_EQ(capture(), 30000);
  inject(19, 0);
  for (int16_t i = 0; i < 20; ++i) EXPECT_EQ(capture(), i);
  EXPECT_EQ(capture(), 30000);
  inject(1, 0);
  EXPECT_EQ(capture(), 30000) << "it fills up again before it starts again";

  // The capture stands still while a file plays.
  for (int16_t i = 0; i < 200; ++i) inject(i, 1);
  EXPECT_EQ(capture(), 30150);
  for (int16_t i = 0; i < 49; ++i) capture();
  EXPECT_EQ(capture(), 30000);
  // It is another call that begins half a second later.
  for (int16_t i = 0; i < 30; ++i) inject(5000, 0);
  EXPECT_EQ(capture(), 5000);
  static int64_t now_ms = 0;
  now_ms = TickTime::NowMs() + 600;
  TickTime::SetSource([] { return now_ms; });
  for (int16_t i = 0; i < 30; ++i) EXPECT_EQ(capture(), 30000) << i;
  TickTime::SetSource(nullptr);
  EXPECT_EQ(apm_->InjectCaptureAudio(nullptr, 320, 32000, 0), kApmNullPointerError);
  const std::vector<int16_t> block(5000);
  EXPECT_EQ(apm_->InjectCaptureAudio(block.data(), 5000, 32000, 0), kApmBadDataLengthError);
}

TEST_F(AudioProcessingTest, MeasuresLoudness) {
  for (int32_t index : {-1, 0, 1, 2, 3, 4}) EXPECT_EQ(apm_->loudness(index), 0);
  apm_->set_use_adaptive_gain(false);
  for (int16_t value : {int16_t{32767}, int16_t{500}}) {  // the second one is below the gate
    AudioFrame frame = MakeFrame(16000, 1, value);
    apm_->FeedRenderLoudness(&frame);
    EXPECT_EQ(apm_->ProcessStream(&frame), 0);
    for (int32_t index : {1, 2, 3}) {
      EXPECT_EQ(apm_->loudness(index), value == 32767 ? 127 : 0) << index;
      EXPECT_EQ(apm_->loudness(index), 0) << "measures anew";
    }
  }
}

TEST_F(AudioProcessingTest, ScalesThePlayoutOfKnownDevices) {
  SetChatEngineProfile(R"({"audioEngine": {"applicationMode": 0}})");
  const struct {
    int32_t magic_id, routing, channels;
    int16_t in, out;
  } cases[] = {{990, 4, 1, 1001, 500}, {990, 4, 2, 1001, 1001}, {6, 1, 1, 1000, 500},
               {6, 3, 1, 1000, 100},   {6, 4, 1, 1000, 1000},   {48, 3, 1, -32768, -30000},
               {179, 3, 1, 1000, 300}, {1, 3, 1, 1000, 1000},   {12, 40, 1, 1000, 1000}};
  const auto play = [this](int32_t channels, int16_t value) {
    AudioFrame frame = MakeFrame(48000, channels, value);
    EXPECT_EQ(apm_->ApplyRenderGain(&frame), 0);
    EXPECT_EQ(frame.data_[0], frame.data_[479]);
    return frame.data_[479];
  };
  for (const auto& [magic_id, routing, channels, in, out] : cases) {
    apm_->set_magic_id_and_routing(magic_id, routing);
    EXPECT_EQ(play(channels, in), out) << magic_id << " on " << routing;
  }
  apm_->set_magic_id_and_routing(179, 3);
  SetChatEngineProfile(R"({"audioEngine": {"applicationMode": 2}})");
  EXPECT_EQ(play(1, 1000), 1000);
}

// Clicks and the noise between words are taken out of a speakerphone's capture alone.
TEST_F(AudioProcessingTest, RunsLaterStagesOnASpeakerphone) {
  const struct {
    const char* profile;
    int32_t routing;
    bool is_on, acts;
  } cases[] = {{R"({"audioEngine": {"applicationMode": 0}})", 3, true, true},
               {R"({"audioEngine": {"applicationMode": 0}})", 3, false, false},
               {R"({"audioEngine": {"applicationMode": 0}})", 1, true, false},
               {R"({"audioEngine": {"applicationMode": 1}})", 3, true, false},
               {R"({"audioEngine": {"zuapp": true}})", 3, true, false}};
  for (const auto& [profile, routing, is_on, acts] : cases) {
    SetChatEngineProfile(profile);
    std::unique_ptr<AudioProcessing> apm(AudioProcessing::Create(1));
    apm->set_magic_id_and_routing(0, routing);
    ASSERT_EQ(apm->echo_cancellation()->Enable(true), 0);
    EXPECT_EQ(apm->set_transient_suppression(is_on), 0);
    ASSERT_EQ(apm->set_sample_rate_hz(8000), 0);  // the switch outlives a change of format
    apm->set_stream_delay_ms(50);
    AudioFrame frame = MakeFrame(8000, 1, 10000);
    ASSERT_EQ(apm->ProcessStream(&frame), 0);
    EXPECT_EQ(frame.data_[0] < 5000, acts) << profile << " on " << routing << ", " << is_on;
  }
}

TEST_F(AudioProcessingTest, CountsPlayoutAgainstCapture) {
  AudioFrame frame = MakeFrame(16000);
  for (int i = 0; i < 3; ++i) apm_->AnalyzeReverseStream(&frame);
  apm_->ProcessStream(&frame);
  EXPECT_EQ(apm_->render_capture_balance(), 2);
  apm_->set_render_capture_balance(0);
  EXPECT_EQ(apm_->render_capture_balance(), 0);
}

// The host changes settings while both devices run: a frame is processed or refused, never mixed
// up.
TEST_F(AudioProcessingTest, TakesSettingsWhileItRuns) {
  std::atomic<bool> done = false;
  const auto run = [&](int32_t (AudioProcessing::*process)(AudioFrame*)) {
    while (!done) {
      const int32_t rate = apm_->sample_rate_hz();
      AudioFrame frame = MakeFrame(rate, 1, 1000);
      const int32_t result = (apm_.get()->*process)(&frame);
      EXPECT_TRUE(result == 0 || result == kApmBadSampleRateError) << result;
    }
  };
  std::thread capture(run, &AudioProcessing::ProcessStream);
  std::thread playout(run, &AudioProcessing::AnalyzeReverseStream);
  for (int i = 0; i < 200; ++i) {
    for (int32_t rate : {8000, 32000, 48000, 16000}) apm_->set_sample_rate_hz(rate);
    apm_->high_pass_filter()->Enable(i % 2 == 0);
    apm_->voice_detection()->Enable(i % 3 == 0);
    apm_->level_estimator()->Enable(true);
    apm_->level_estimator()->RMS();
    apm_->loudness(3);
    apm_->set_magic_id_and_routing(990, i % 5);
  }
  done = true;
  capture.join();
  playout.join();
}

class DebugDumpTest : public AudioProcessingTest {
 protected:
  DebugDumpTest() : home_(std::filesystem::current_path()) {
    std::filesystem::remove_all(Folder());
    std::filesystem::create_directory(Folder());
    std::filesystem::current_path(Folder());
  }
  ~DebugDumpTest() override {
    std::filesystem::current_path(home_);
    std::filesystem::remove_all(Folder());
  }
  static std::filesystem::path Folder() {
    return std::filesystem::temp_directory_path() /
           ("audio_processing_dumps_" + std::to_string(getpid()));
  }
  static void Run(AudioProcessing* apm, int32_t blocks) {
    for (int32_t i = 0; i < blocks; ++i) {
      AudioFrame played = MakeFrame(16000, 1, 1);
      EXPECT_EQ(apm->AnalyzeReverseStream(&played), 0);
      AudioFrame captured = MakeFrame(16000, 1, 2);
      EXPECT_EQ(apm->ProcessStream(&captured), 0);
    }
  }

  const std::filesystem::path home_;
};

TEST_F(DebugDumpTest, HoldsWhatWasHeardAndMadeOfIt) {
  EXPECT_EQ(apm_->StartDebugRecording(nullptr), kApmNullPointerError);
  ASSERT_EQ(apm_->StartDebugRecording("any name"), 0);
  Run(apm_.get(), 10);
  // A second module leaves the files open; when it stops, they close for both.
  std::unique_ptr<AudioProcessing> other(AudioProcessing::Create(2));
  Run(apm_.get(), 10);
  EXPECT_EQ(other->StopDebugRecording(), 0);
  Run(apm_.get(), 10);
  for (const char* name : {"far_in.pcm", "near_in.pcm", "near_out.pcm"}) {
    EXPECT_EQ(std::filesystem::file_size(name), 20 * 320) << name;
  }

  std::filesystem::remove("near_out.pcm");
  std::filesystem::create_directory("near_out.pcm");
  EXPECT_EQ(apm_->StartDebugRecording(""), -1);

  // A disk that is full
  std::filesystem::remove("near_out.pcm");
  std::filesystem::create_symlink("/dev/full", "near_out.pcm");
  for (const int32_t blocks : {1, 100}) {  // noticed at the end, or on the way
    ASSERT_EQ(apm_->StartDebugRecording(""), 0);
    Run(apm_.get(), blocks);
    EXPECT_EQ(apm_->StopDebugRecording(), -1);
    EXPECT_EQ(apm_->StopDebugRecording(), 0);
  }
}

// A captured block may take long, here since nobody reads its dump. What is played meanwhile is
// analysed afterwards, whole and in its order.
TEST_F(DebugDumpTest, PlayoutNeverWaitsForTheCapture) {
  ASSERT_EQ(mkfifo("near_in.pcm", 0600), 0);
  const int reader = open("near_in.pcm", O_RDONLY | O_NONBLOCK);
  ASSERT_EQ(apm_->StartDebugRecording(""), 0);
  std::atomic<int> captured = 0;
  const std::future<void> capture = std::async(std::launch::async, [&] {
    for (; captured < 300; ++captured) {  // more than a pipe holds
      AudioFrame frame = MakeFrame(16000);
      apm_->ProcessStream(&frame);
    }
  });
  for (int before = -1; captured != before;) {
    before = captured;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  ASSERT_LT(captured, 300);

  const std::future<void> playout = std::async(std::launch::async, [&] {
    for (int16_t i = 0; i < 10; ++i) {
      AudioFrame frame = MakeFrame(16000, 1, i);
      EXPECT_EQ(apm_->AnalyzeReverseStream(&frame), 0);
      apm_->FeedRenderLoudness(&frame);
    }
  });
  EXPECT_EQ(playout.wait_for(std::chrono::seconds(10)), std::future_status::ready);
  const std::future<void> end = std::async(std::launch::async, [&] {
    capture.wait();
    playout.wait();
    apm_->StopDebugRecording();  // writes what is left, for which the pipe may have no room yet
  });
  char bytes[4096];
  while (end.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
    if (read(reader, bytes, sizeof(bytes)) <= 0) std::this_thread::yield();
  }
  close(reader);

  std::ifstream file("far_in.pcm", std::ios::binary);
  std::vector<int16_t> heard(1601);
  file.read(reinterpret_cast<char*>(heard.data()), 3202);
  ASSERT_EQ(file.gcount(), 3200);
  for (int16_t i = 0; i < 10; ++i) EXPECT_EQ(heard[160 * i + 159], i);
}

}  // namespace
}  // namespace OrvanRTC
