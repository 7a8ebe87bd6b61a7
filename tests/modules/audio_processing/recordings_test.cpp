#include "modules/audio_processing/recordings.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <map>
#include <string>
#include <thread>

#include "frames.h"
#include "platform/sim_audio.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kBlock = 320;

struct Recorded {
  RecordingFormat format;
  std::vector<int16_t> samples;
  bool is_closed = false;
};
using Files = std::map<std::string, Recorded>;

class MemoryWriter : public AudioFileWriter {
 public:
  MemoryWriter(Files* files, RecordingFormat format) : files_(files), format_(format) {}
  bool Open(const char* path, int32_t rate, int32_t channels) override {
    if (std::string(path).starts_with("missing/")) return false;
    EXPECT_EQ(rate, 32000);
    EXPECT_EQ(channels, 1);
    file_ = &(*files_)[path];
    file_->format = format_;
    return true;
  }
  int32_t Write(const int16_t* block) override {
    file_->samples.insert(file_->samples.end(), block, block + kBlock);
    return 0;
  }
  bool Close() override { return file_->is_closed = true; }
  void SetChannels(int32_t) override {}
  void SetSampleRate(int32_t) override {}
  void SetSamplesPer10Ms(int32_t) override {}
  void SetBitRate(int32_t) override {}
  const uint8_t* EncodedData() const override { return nullptr; }
  int32_t EncodedLength() const override { return 0; }

 private:
  Files* const files_;
  const RecordingFormat format_;
  Recorded* file_ = nullptr;
};

class RecordingsTest : public testing::Test {
 protected:
  ~RecordingsTest() override { SimSystem_SetVersion(6, 1, 1); }

  AudioFileWriterFactory Factory() {
    return
        [this](RecordingFormat format) { return std::make_unique<MemoryWriter>(&files_, format); };
  }
  void Push(Recordings::Side side, int16_t value, int32_t count = kBlock) {
    const std::vector<int16_t> block(count, value);
    EXPECT_EQ(recordings_.Push(side, block.data(), count), kBlock);
  }
  size_t Blocks(const std::string& name) { return files_[name].samples.size() / kBlock; }

  Files files_;
  Recordings recordings_{Factory()};
};

TEST_F(RecordingsTest, NamesChooseTheFormat) {
  const struct {
    int version;
    const char* name;
    int32_t result;
    const char* file;
    RecordingFormat format;
  } cases[] = {
      {6, "a.aac", 0, "a.aac", RecordingFormat::kAac},
      {6, "B.AAC", 0, "B.aac", RecordingFormat::kAac},
      {5, "C.AAC", 0, "C.wav", RecordingFormat::kWav},
      {6, "d.mp3", -1, nullptr, {}},
      {6, "ac", -1, nullptr, {}},
      {6, "", -1, nullptr, {}},
      {6, nullptr, kApmNullPointerError, nullptr, {}},
      {6, "missing/e.aac", -1, nullptr, {}},
  };
  for (const auto& [version, name, result, file, format] : cases) {
    SimSystem_SetVersion(version, 1, 0);
    files_.clear();
    Recordings recordings(Factory());
    EXPECT_EQ(recordings.Start(Recordings::kCall, name), result) << (name ? name : "null");
    EXPECT_EQ(recordings.IsRunning(Recordings::kCall), result == 0);
    ASSERT_EQ(files_.size(), file ? 1 : 0);
    if (!file) continue;
    EXPECT_EQ(files_.begin()->first, file);
    EXPECT_EQ(files_.begin()->second.format, format);
    EXPECT_EQ(recordings.Start(Recordings::kCall, "other.aac"), 0) << "runs already";
    EXPECT_EQ(files_.size(), 1);
    recordings.Stop(Recordings::kCall);
    EXPECT_TRUE(files_.begin()->second.is_closed);
  }
  EXPECT_EQ(Recordings(nullptr).Start(Recordings::kCall, "a.aac"), -1);
}

TEST_F(RecordingsTest, ACallHoldsBothSidesAlsoAfterANearEndRecording) {
  ASSERT_EQ(recordings_.Start(Recordings::kNearEnd, "near.aac"), 0);
  for (int i = 0; i < 100; ++i) {
    Push(Recordings::kNear, 1);
    recordings_.Write();
  }
  EXPECT_EQ(Blocks("near.aac"), 100);

  ASSERT_EQ(recordings_.Start(Recordings::kCall, "call.aac"), 0);
  ASSERT_EQ(recordings_.Start(Recordings::kFarEnd, "far.aac"), 0);
  for (int i = 0; i < 50; ++i) {
    Push(Recordings::kNear, 20000);
    if (i % 2 == 1) {  // two blocks at once, as some devices ask for them
      Push(Recordings::kFar, 100);
      Push(Recordings::kFar, 20000);
    }
    recordings_.Write();
  }
  EXPECT_EQ(Blocks("near.aac"), 150);
  EXPECT_EQ(Blocks("far.aac"), 50);
  ASSERT_EQ(Blocks("call.aac"), 50);
  EXPECT_EQ(files_["call.aac"].samples[0], 20100);
  EXPECT_EQ(files_["call.aac"].samples[kBlock], 32767);
}

TEST_F(RecordingsTest, ATalkerWithoutListenersIsRecorded) {
  ASSERT_EQ(recordings_.Start(Recordings::kCall, "call.aac"), 0);
  for (int i = 0; i < 100; ++i) {
    Push(Recordings::kNear, 100);
    recordings_.Write();
  }
  EXPECT_EQ(Blocks("call.aac"), 100);
  // Somebody joins: from then on both are heard at their time.
  for (int i = 0; i < 100; ++i) {
    Push(Recordings::kFar, 10);
    Push(Recordings::kNear, 100);
    recordings_.Write();
  }
  ASSERT_EQ(Blocks("call.aac"), 200);
  EXPECT_EQ(files_["call.aac"].samples[99 * kBlock], 100);
  EXPECT_EQ(files_["call.aac"].samples[100 * kBlock], 110);
}

// A side that pauses, such as the microphone of somebody who listens for a while, is silent in its
// file for so long: what is at the same place in both files was heard together.
TEST_F(RecordingsTest, FilesOfBothSidesStayTogether) {
  ASSERT_EQ(recordings_.Start(Recordings::kNearEnd, "near.aac"), 0);
  ASSERT_EQ(recordings_.Start(Recordings::kFarEnd, "far.aac"), 0);
  int16_t now = 0;
  for (const auto& [near, far] : {std::pair(true, true),
                                  {false, true},
                                  {true, true},
                                  {true, false},
                                  {true, true},
                                  {false, true},
                                  {true, true}}) {
    for (int i = 0; i < 100; ++i) {
      ++now;
      if (far) Push(Recordings::kFar, now);
      if (near) Push(Recordings::kNear, now);
      if (near || recordings_.IsCaptureStill()) recordings_.Write();
    }
  }
  ASSERT_EQ(Blocks("near.aac"), now);
  ASSERT_EQ(Blocks("far.aac"), now);
  for (const char* name : {"near.aac", "far.aac"}) {
    for (int16_t i = 0; i < now; ++i) {
      const int16_t value = files_[name].samples[i * kBlock];
      EXPECT_TRUE(value == i + 1 || value == 0) << name << " " << i << " " << value;
    }
  }
}

TEST_F(RecordingsTest, KeepsTheNewestOfAFullRing) {
  ASSERT_EQ(recordings_.Start(Recordings::kFarEnd, "far.aac"), 0);
  for (int16_t i = 0; i < 25; ++i) Push(Recordings::kFar, i);
  recordings_.Write();
  ASSERT_EQ(Blocks("far.aac"), 20);
  for (int16_t i = 0; i < 20; ++i) EXPECT_EQ(files_["far.aac"].samples[i * kBlock], i + 5);
}

TEST_F(RecordingsTest, TakesEveryRateAndSkipsBadBlocks) {
  ASSERT_EQ(recordings_.Start(Recordings::kNearEnd, "near.aac"), 0);
  for (int32_t count : {80, 160, 320, 480}) Push(Recordings::kNear, 1000, count);
  const std::vector<int16_t> block(2000);
  for (int32_t count : {-1, 0, 7, 2000}) {
    EXPECT_LT(recordings_.Push(Recordings::kNear, block.data(), count), 0) << count;
  }
  EXPECT_LT(recordings_.Push(Recordings::kNear, nullptr, 160), 0);
  recordings_.Write();
  EXPECT_EQ(Blocks("near.aac"), 4);
}

// Opens and closes for as long as the capture needs to write a block.
class SlowWriter final : public MemoryWriter {
 public:
  SlowWriter(Files* files, Recordings* recordings)
      : MemoryWriter(files, RecordingFormat::kAac), recordings_(recordings) {}
  ~SlowWriter() override {
    for (std::thread& capture : captures_) capture.join();
  }
  bool Open(const char* path, int32_t rate, int32_t channels) override {
    AwaitCapture();
    return MemoryWriter::Open(path, rate, channels);
  }
  bool Close() override {
    AwaitCapture();
    return MemoryWriter::Close();
  }

 private:
  void AwaitCapture() {
    std::promise<void> written;
    std::future<void> result = written.get_future();
    captures_.emplace_back([this, written = std::move(written)]() mutable {
      recordings_->Write();
      written.set_value();
    });
    EXPECT_EQ(result.wait_for(std::chrono::seconds(5)), std::future_status::ready);
  }

  Recordings* const recordings_;
  std::vector<std::thread> captures_;
};

TEST_F(RecordingsTest, ASlowDiskDoesNotHoldTheCapture) {
  Recordings* running = nullptr;
  Recordings recordings(
      [&](RecordingFormat) { return std::make_unique<SlowWriter>(&files_, running); });
  running = &recordings;
  EXPECT_EQ(recordings.Start(Recordings::kCall, "call.aac"), 0);
  EXPECT_EQ(recordings.Start(Recordings::kNearEnd, "near.aac"), 0);
  EXPECT_EQ(recordings.Stop(Recordings::kCall), 0);
}

// Through the module, whose capture at 48000 Hz is recorded without being processed.
TEST_F(RecordingsTest, TheModuleRecordsAtEveryRate) {
  std::unique_ptr<AudioProcessing> apm(AudioProcessing::Create(1, Factory()));
  ASSERT_EQ(apm->StartCallRecording("call.aac"), 0);
  EXPECT_TRUE(apm->is_call_recording());
  EXPECT_FALSE(apm->is_far_end_recording());
  int32_t blocks = 0;
  for (int32_t rate : {16000, 48000, 32000}) {
    ASSERT_EQ(apm->set_sample_rate_hz(rate), 0);
    for (int i = 0; i < 10; ++i) {
      const AudioFrame played = MakeFrame(rate, 1, 100);
      EXPECT_EQ(apm->PushFarEndTap(played.data_, played.samples_per_channel_), kBlock);
      AudioFrame captured = MakeFrame(rate, 1, 1000);
      EXPECT_EQ(apm->ProcessStream(&captured), 0);
      ++blocks;
    }
    EXPECT_EQ(Blocks("call.aac"), blocks);
    EXPECT_NEAR(files_["call.aac"].samples.back(), 1100, 10) << rate;
  }
  EXPECT_EQ(apm->StopCallRecording(), 0);
  EXPECT_FALSE(apm->is_call_recording());
  EXPECT_TRUE(files_["call.aac"].is_closed);
}

TEST_F(RecordingsTest, WhoeverOnlyListensRecordsTheOthers) {
  std::unique_ptr<AudioProcessing> apm(AudioProcessing::Create(1, Factory()));
  ASSERT_EQ(apm->StartCallRecording("call.aac"), 0);
  const AudioFrame played = MakeFrame(16000, 1, 100);
  for (int i = 0; i < 100; ++i) apm->PushFarEndTap(played.data_, played.samples_per_channel_);
  EXPECT_EQ(Blocks("call.aac"), 100);
  // The microphone opens: from then on both are heard.
  for (int i = 0; i < 10; ++i) {
    apm->PushFarEndTap(played.data_, played.samples_per_channel_);
    AudioFrame captured = MakeFrame(16000, 1, 1000);
    EXPECT_EQ(apm->ProcessStream(&captured), 0);
  }
  ASSERT_EQ(Blocks("call.aac"), 110);
  EXPECT_NEAR(files_["call.aac"].samples.back(), 1100, 10);
}

}  // namespace
}  // namespace OrvanRTC
