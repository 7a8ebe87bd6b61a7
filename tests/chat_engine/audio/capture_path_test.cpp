// Recorded blocks on their way to the transport.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "chat_engine/engine_parts.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tick_time.h"
#include "whole_engine.h"

namespace OrvanRTC {
namespace {

// Atomic, since the engine may ask for the time from threads of its own.
std::atomic<int64_t> now_ms = 0;

// Plays every part around the engine: transport, observer of the frames, and listener for levels
// and errors.
class CapturePathTest : public ::testing::Test,
                        public ChETransport,
                        public AudioFrameObserver,
                        public JitterStatisticsCallback,
                        public AudioEngineObserver {
 protected:
  void SetUp() override {
    // The profile outlives a test, and one of them leaves the external device switched on.
    SetChatEngineProfile("{}");
    TickTime::SetSource([] { return now_ms.load(); });
    engine_->network->RegisterChETransport(this);
    engine_->base->registerJitterStatisticsCallBack(this);
    engine_->base->RegisterAudioEngineObserver(this);
    ASSERT_EQ(engine_->base->Init(), 0);
  }
  void TearDown() override {
    SetAudioFrameObserver(nullptr);
    // The engine goes while the fixture that it calls back is still whole, and before the clock is
    // taken away.
    engine_.reset();
    TickTime::SetSource(nullptr);
  }
  void SendL16() {
    CodecInst codec;
    ASSERT_EQ(engine_->codec->GetCodec(1, &codec), 0);
    ASSERT_EQ(engine_->codec->SetSendCodec(codec), 0);
  }

  // The bytes of the packet that a block of a tone leads to; 0 for none.
  size_t Record(uint32_t rate, uint8_t channels, uint32_t samples_per_channel,
                int16_t peak = 9000) {
    // Cleared first, so that 0 means no packet from this block. That relies on SendPacket being
    // called before OnRecordedData returns.
    sent_.clear();
    std::vector<int16_t> samples(size_t{samples_per_channel} * channels);
    // A square wave of 40 samples a period, 20 up and 20 down, equal in all channels. At 16 kHz
    // that is 400 Hz.
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = i / channels % 40 < 20 ? peak : -peak;
    uint32_t mic_level = 0;
    engine_->impl->OnRecordedData(samples.data(), samples_per_channel,
                                  static_cast<uint8_t>(2 * channels), channels, rate, 0, 0, 100,
                                  false, mic_level);
    EXPECT_LE(mic_level, 255u);
    return sent_.size();
  }

  int32_t SendPacket(const uint8_t* data, uint32_t length, uint8_t, int32_t,
                     uint32_t timestamp) override {
    sent_.assign(data, data + length);
    timestamp_ = timestamp;
    return 0;
  }
  // False refuses the recorded frame.
  bool OnRecordedFrame(AudioFrameInfo&) override { return false; }
  bool OnPlayoutFrame(AudioFrameInfo&) override { return true; }
  bool OnUserFrame(uint32_t, AudioFrameInfo&) override { return true; }
  int32_t OnReceptionReport(uint32_t, const ReceptionReport&) override { return 0; }
  int32_t OnPull(uint32_t, int64_t, int32_t) override { return 0; }
  int32_t OnRecapAvailability(const uint8_t*, int32_t) override { return 0; }
  int32_t OnVolumes(const UserVolume* volumes, int32_t count, int32_t total) override {
    // The only speaker reported is uid 0, so his volume has to be the total.
    EXPECT_TRUE(count == 1 && volumes[0].uid == 0 && volumes[0].volume == total);
    return ++level_reports_;
  }
  void OnDeviceEvent(int32_t) override {}
  // The codes are strung together, so that one comparison shows both which came and how often.
  void OnError(int32_t code) override { errors_ += std::to_string(code) + " "; }
  void OnWarning(int32_t) override {}
  void OnDeviceChange(const char*, int32_t, int32_t) override {}
  void OnCallInterrupted(bool) override {}
  void OnEvent(int32_t, int32_t) override {}
  void OnRouteChange(int32_t) override {}

  // Optional, so that TearDown can choose the moment of its end.
  std::optional<WholeEngine> engine_{std::in_place};
  std::vector<uint8_t> sent_;
  uint32_t timestamp_ = 0;  // of that packet
  int level_reports_ = 0;
  std::string errors_;
};

TEST_F(CapturePathTest, SendsWhatItCanConvert) {
  EXPECT_EQ(Record(48000, 1, 480), 0u) << "no codec has been chosen";
  SendL16();
  // Three bytes in front, then 160 samples of two bytes: 323. The 480 samples at 48 kHz and the
  // 441 at 44.1 kHz both become these 160.
  constexpr size_t kPacket = 3 + 2 * 160;
  EXPECT_EQ(Record(48000, 1, 480), kPacket);
  EXPECT_EQ(Record(48000, 2, 480), kPacket) << "mixed down";
  // 10 ms would be 960 samples; one more is refused.
  EXPECT_EQ(Record(96000, 1, 961), 0u) << "too long a block";
  EXPECT_EQ(Record(44100, 1, 441), kPacket);
  SetAudioFrameObserver(this);
  const uint32_t before = timestamp_;
  EXPECT_EQ(Record(48000, 1, 480), 0u) << "the host has refused it";
  SetAudioFrameObserver(nullptr);
  EXPECT_EQ(Record(48000, 1, 480), kPacket);
  // The refused block sent nothing but still took its 160 ticks, so the next packet is 320 after
  // the last one.
  EXPECT_EQ(timestamp_ - before, 2 * 160u) << "a pause, and no delay";

  // The external device only gives the time: without an observer nobody speaks.
  SetChatEngineProfile(R"({"audioEngine":{"useAudioExternalDevice":true}})");
  ASSERT_EQ(Record(16000, 1, 160), kPacket);
  // The tone that was recorded is replaced by zeros, while packets keep their pace.
  EXPECT_EQ(std::vector<uint8_t>(sent_.begin() + 3, sent_.end()), std::vector<uint8_t>(320));
}

// As with each change of the route.
TEST_F(CapturePathTest, TheGainGoesOnWhenItIsSwitchedOnOnceMore) {
  SendL16();
  // Records quiet blocks and returns the loudest sample of the last packet, so it shows the gain
  // at the end of the run.
  const auto peak_after = [this](int blocks) {
    for (int block = 0; block < blocks; ++block) Record(16000, 1, 160, 200);
    int peak = 0;
    for (size_t i = 3; i + 1 < sent_.size(); i += 2) {
      // L16 has the high byte first: 0x01 and 0x2C make 300. The cast brings back the sign.
      peak = std::max<int>(peak, static_cast<int16_t>(sent_[i] << 8 | sent_[i + 1]));
    }
    return peak;
  };
  // 1000 blocks are 10 s, time for the gain to settle.
  peak_after(1000);
  ASSERT_EQ(engine_->processing->SetAgcStatus(true, 1), 0);
  // Half a second after the second switching-on the peak must already be where ten more seconds
  // leave it. A gain that began again would still be on its way.
  const int soon = peak_after(50);
  EXPECT_NEAR(soon, peak_after(1000), 10);
}

TEST_F(CapturePathTest, ReportsLevelsAndADeviceThatRunsWild) {
  SendL16();
  engine_->base->SetVolumeReportEnable(200, 3);
  // 100 blocks are 1 s, which at one report per 200 ms makes 5. The clock stands still here, so
  // the reports go by blocks and not by time.
  for (int block = 0; block < 100; ++block) Record(16000, 1, 160);
  EXPECT_EQ(level_reports_, 5);
  engine_->base->SuppressCaptureLevelReport(true);
  // 5 s at the right pace, one block per 10 ms: suppressed levels stay away and no error comes.
  for (int block = 100; block < 600; ++block) {
    now_ms += 10;
    Record(16000, 1, 160);
  }
  EXPECT_EQ(level_reports_, 5);
  EXPECT_EQ(errors_, "");
  // Now a block of 10 ms arrives every millisecond, ten times too fast. The 4300 ms hold one look
  // at the pace, so the error comes exactly once.
  for (int block = 0; block < 4300; ++block) {
    ++now_ms;
    Record(16000, 1, 160);
  }
  EXPECT_EQ(errors_, "1021 ") << "looked at after 4 s";
}

}  // namespace
}  // namespace OrvanRTC
