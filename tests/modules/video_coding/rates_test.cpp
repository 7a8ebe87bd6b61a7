// Frame dropper, protection, choice of quality, and media optimisation, which joins them.
#include <gtest/gtest.h>

#include <vector>

#include "modules/video_coding/main/rates/frame_dropper.h"
#include "modules/video_coding/main/rates/loss_protection.h"
#include "modules/video_coding/main/rates/media_optimization.h"
#include "modules/video_coding/main/rates/protection_tables.h"
#include "modules/video_coding/main/rates/qm_resolution.h"

namespace OrvanRTC {
namespace {

// Drives the parts of the rate control one by one and then together: the frame dropper, the
// protection tables and logic, the quality selection with ten updates before each choice, and the
// media optimisation with a clock set by hand. Network stands in for the layer that media
// optimisation calls back: it reports the sent rates a test has set and keeps what it was asked
// for. Where a table runs over one object, as in the suspension and step-by-step tests, the order
// of its rows is part of the test.
TEST(FrameDropper, KeepsToTheRateInARegularPattern) {
  // At 300 kbit/s and 30 frames a second each frame may take 10 kbit, or 1250 bytes, so the first
  // row keeps all 900. At 20 kbit a frame, the 9000 kbit of the run and a bucket of 150 give 9150
  // / 20, about 458, and at 40 kbit they give 9150 / 40, about 229.
  const struct {
    size_t bytes;
    int kept;
  } kCases[] = {{1250, 900}, {2500, 458}, {5000, 229}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.bytes);
    FrameDropper dropper;
    dropper.SetRates(300, 30);
    int kept = 0, dropped_in_a_row = 0;
    for (int i = 0; i < 900; ++i) {
      dropper.Leak(30);
      if (dropper.DropFrame()) {
        ASSERT_LE(++dropped_in_a_row, 10);
        continue;
      }
      dropper.Fill(test.bytes, true);
      dropped_in_a_row = 0;
      ++kept;
    }
    EXPECT_NEAR(kept, test.kept, test.kept == 900 ? 0 : 2);
  }
}

TEST(FrameDropper, KeyFramesArePaidOffSlowly) {
  for (const bool key_frame : {true, false}) {
    SCOPED_TRACE(key_frame);
    FrameDropper dropper;
    dropper.SetRates(300, 30);
    // The second argument is true for a delta frame, so the big frame is a key frame when
    // key_frame is set.
    dropper.Fill(20'000, !key_frame);  // 160 kbit in a bucket of 150
    dropper.Fill(1250, true);
    dropper.Leak(30);
    // As a delta frame the 160 kbit count at once, and 160 + 10 - 10 still exceeds the bucket of
    // 150, so the next frame is dropped. As a key frame they are spread over later leaks, and
    // nothing is dropped yet.
    EXPECT_EQ(dropper.DropFrame(), !key_frame);
    dropper.Enable(false);
    EXPECT_FALSE(dropper.DropFrame());
  }
}

TEST(ProtectionTables, HoldTheirValues) {
  uint32_t sum = 0, digest = 0;
  for (int rate = 0; rate < kProtectionRates; ++rate) {
    for (int loss = 0; loss <= kMaxProtectionLoss; ++loss) {
      const auto value = static_cast<uint32_t>(ProtectionFactor(rate, loss));
      sum += value;
      // The sum would not notice two swapped values, but this digest depends on the order too. It
      // wraps around at 32 bits, which unsigned arithmetic allows.
      digest = digest * 31 + value;
    }
  }
  EXPECT_EQ(sum, 576210u);
  EXPECT_EQ(digest, 2894219722u);
  EXPECT_EQ(AverageRecovery(1, 1, 128), 63);
  EXPECT_EQ(AverageRecovery(1, 1, 1), 0);
  // A loss of 51 out of 255 is 0.2. One packet of a group of three comes back if it is lost while
  // the other two and the protection packet arrive, 0.2 * 0.8 * 0.8 * 0.8 = 512 / 5000, and one of
  // a group of two with 0.2 * 0.8 * 0.8 = 640 / 5000. Weighted over the five packets and scaled by
  // 255, that is 28 in whole numbers.
  EXPECT_EQ(AverageRecovery(2, 5, 51), 255 * (3 * 512 + 2 * 640) / 5 / 5000);  // groups of 3 and 2
}

TEST(LossProtection, FollowsSizeRateAndDelay) {
  const struct {
    const char* name;
    ProtectionMethodType method;
    uint16_t width, height;
    float kbps, frame_rate;
    uint8_t loss;
    uint32_t round_trip_ms;
    // The delta factor must match exactly. The key factor has only a lower bound, except that a
    // bound of 0 requires exactly 0.
    int32_t delta, least_key;
  } kCases[] = {
      {"no loss", kFecMethod, 640, 480, 500, 30, 0, 50, 0, 0},
      {"table 23, raised to 51", kFecMethod, 640, 480, 500, 30, 25, 50, 64, 102},
      {"lost packets are soon back", kNackFecMethod, 640, 480, 500, 15, 25, 10, 0, 102},
      {"small frames", kNackFecMethod, 320, 240, 45, 15, 25, 100, 0, 0},
      {"larger frames", kNackFecMethod, 320, 240, 90, 15, 25, 100, 64, 102},
      {"resending only", kNackMethod, 640, 480, 500, 30, 25, 50, 0, 0},
      {"no size", kFecMethod, 0, 0, 500, 30, 25, 50, 0, 0},
      {"no frame rate", kNackFecMethod, 640, 480, 500, 0, 25, 50, 0, 0},
      {"all lost", kFecMethod, 1920, 1080, 100'000, 30, 255, 50, 253, 255},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    VCMLossProtectionLogic logic(0);
    EXPECT_TRUE(logic.SetMethod(test.method));
    EXPECT_FALSE(logic.SetMethod(test.method));
    logic.UpdateFrameSize(test.width, test.height);
    logic.UpdateBitRate(test.kbps);
    logic.UpdateFrameRate(test.frame_rate);
    logic.UpdateRtt(test.round_trip_ms);
    logic.UpdateFilteredLossPr(test.loss);
    logic.UpdateMethod();
    EXPECT_EQ(logic.SelectedMethod()->DeltaFactor(), test.delta);
    EXPECT_GE(logic.SelectedMethod()->KeyFactor(), test.least_key);
    EXPECT_EQ(logic.SelectedMethod()->KeyFactor() == 0, test.least_key == 0);
  }
}

TEST(LossProtection, RemembersTheWorstOfTenSeconds) {
  constexpr auto kMaximum = VCMLossProtectionLogic::kMaximumFilter;
  VCMLossProtectionLogic logic(0);
  // The 30 of 100 ms still counts at 10000, when it is 9.9 seconds old, but not at 10200. The 20
  // of 800 ms is then the worst one left, and at 12801 even the 5 of 2800 ms is over ten seconds
  // old, which leaves 0.
  const struct {
    int64_t now_ms;
    uint8_t loss, filtered;
  } kCases[] = {{100, 30, 30},  {400, 10, 30},  {800, 20, 30}, {2800, 5, 30},
                {10000, 0, 30}, {10200, 0, 20}, {12801, 0, 0}};
  for (const auto& test : kCases) {
    EXPECT_EQ(logic.FilteredLoss(test.now_ms, kMaximum, test.loss), test.filtered) << test.now_ms;
  }
}

// Ten seconds of one rate, then the choice.
VCMResolutionScale Select(VCMQmResolution* selection, float kbps, float frame_rate) {
  VCMResolutionScale scale;
  selection->UpdateRates(kbps, kbps, frame_rate, 0);
  selection->ResetRates();
  for (int i = 0; i < 10; ++i) selection->UpdateRates(kbps, kbps, frame_rate, 0);
  EXPECT_EQ(selection->SelectResolution(&scale), 0);
  // Tells the selection what it chose, so that the next call starts from the reduced picture.
  // GoesBackStepByStep depends on this.
  selection->UpdateCodecParameters(scale.frame_rate, scale.codec_width, scale.codec_height);
  return scale;
}

TEST(QualitySelection, ReducesWhatTheContentCanSpare) {
  constexpr VideoContentMetrics kHighMotion{0.1f, 0.01f, 0.01f, 0.01f};
  constexpr VideoContentMetrics kHighBoth{0.1f, 0.1f, 0.1f, 0.1f};
  constexpr VideoContentMetrics kMedium{0.05f, 0.03f, 0.03f, 0.03f};
  const struct {
    const char* name;
    VideoContentMetrics content;
    // In the row with 640 by 362, half the height would be 181, an odd number, so the size stays
    // and the frame rate falls instead.
    uint16_t width, height;
    float kbps, frame_rate;
    int32_t layers;
    uint16_t to_width;
    float to_rate;  // 0: unchanged
  } kCases[] = {
      {"smooth and fast", kHighMotion, 640, 480, 100, 30, 1, 320, 0},
      {"rich and fast", kHighBoth, 640, 480, 100, 30, 1, 640, 20.5f},
      {"rich and fast, few pictures", kHighBoth, 640, 480, 30, 8, 1, 640, 0},
      {"rich, with layers", kHighBoth, 640, 480, 60, 30, 3, 480, 0},
      {"smallest size", kHighMotion, 176, 144, 1, 30, 1, 176, 0},
      {"enough", kHighMotion, 640, 480, 300, 30, 1, 640, 0},
      {"half as high would be odd", kHighMotion, 640, 362, 60, 30, 1, 640, 20.5f},
      {"medium texture", kMedium, 1280, 720, 100, 12, 1, 960, 0},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    VCMQmResolution selection;
    VCMResolutionScale scale;
    EXPECT_EQ(selection.SelectResolution(&scale), kVcmUninitialized);
    ASSERT_EQ(
        selection.Initialize(test.kbps, test.frame_rate, test.width, test.height, test.layers), 0);
    selection.UpdateContent(test.content);
    scale = Select(&selection, test.kbps, test.frame_rate);
    EXPECT_EQ(scale.codec_width, test.to_width);
    EXPECT_EQ(scale.codec_height, test.to_width * test.height / test.width);
    EXPECT_EQ(scale.change_temporal, test.to_rate != 0);
    EXPECT_NEAR(scale.frame_rate, test.to_rate != 0 ? test.to_rate : test.frame_rate, 0.01);
  }
  VCMQmResolution selection;
  EXPECT_EQ(selection.Initialize(100, 0, 640, 480, 1), kVcmParameterError);
}

TEST(QualitySelection, GoesBackStepByStep) {
  // One selection serves all rows, because going back undoes the reductions made so far: 320 by
  // 240 returns to full size through 480 by 360.
  VCMQmResolution selection;
  ASSERT_EQ(selection.Initialize(100, 30, 640, 480, 1), 0);
  selection.UpdateContent(VideoContentMetrics{0.1f, 0.01f, 0.01f, 0.01f});
  const struct {
    float kbps;
    uint16_t width, height;
  } kCases[] = {{100, 320, 240},
                {100, 320, 240},
                {2000, 480, 360},
                {2000, 640, 480},
                {2000, 640, 480},
                // Three quarters twice become one half, which again is undone in two steps.
                {200, 480, 360},
                {120, 320, 240},
                {2000, 480, 360},
                {2000, 640, 480}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.kbps);
    const VCMResolutionScale scale = Select(&selection, test.kbps, 30);
    EXPECT_EQ(scale.codec_width, test.width);
    EXPECT_EQ(scale.codec_height, test.height);
  }
}

class Network final : public VCMProtectionCallback, public VCMQMSettingsCallback {
 public:
  int32_t ProtectionRequest(const FecProtectionParams* delta, const FecProtectionParams* key,
                            uint32_t* video_bps, uint32_t* nack_bps, uint32_t* fec_bps) override {
    delta_rate = delta->fec_rate;
    key_rate = key->fec_rate;
    *video_bps = sent_video;
    *nack_bps = sent_nack;
    *fec_bps = sent_fec;
    return 0;
  }
  int32_t SetVideoQMSettings(uint32_t frame_rate, uint16_t width, uint16_t height) override {
    quality = {frame_rate, width, height};
    return 0;
  }
  // -1 marks that no request has come yet, since 0 is a factor that can be asked for.
  int32_t delta_rate = -1, key_rate = -1;
  uint32_t sent_video = 0, sent_nack = 0, sent_fec = 0;
  std::vector<uint32_t> quality;
};

class Optimization : public ::testing::Test {
 protected:
  void SetData(int32_t max_bps = 0) {
    optimization_.SetEncodingData({.codec_type = kVideoCodecVP8,
                                   .max_bps = max_bps,
                                   .frame_rate = 30,
                                   .target_bps = 500'000,
                                   .width = 640,
                                   .height = 480,
                                   .layers = 1});
  }
  SettableClock clock_{100'000};
  MediaOptimization optimization_{0, &clock_};
  Network network_;
};

TEST_F(Optimization, MeasuresWhatComesAndGoes) {
  SetData();
  for (uint32_t i = 0; i < 60; ++i) {
    clock_.AdvanceMs(33);
    optimization_.UpdateIncomingFrameRate();
    // The timestamps run at 90 ticks a millisecond. Both calls of a round carry the same one and
    // thus count as one frame in the rate, though the frame count takes each of them.
    optimization_.UpdateWithEncodedData(1000, 90 * 33 * i, i ? kVideoFrameDelta : kVideoFrameKey);
    optimization_.UpdateWithEncodedData(1000, 90 * 33 * i, kVideoFrameDelta);
  }
  EXPECT_EQ(optimization_.InputFrameRate(), 30u);
  EXPECT_EQ(optimization_.SentFrameRate(), 30u);
  // 31 frames lie in the measured second, with 30 gaps of 33 ms between them, so 31 * 2000 * 8
  // bits are divided by 0.99 seconds, which gives about 501,010.
  EXPECT_NEAR(optimization_.SentBitRate(), 31 * 2000 * 8 / 0.99, 1);
  EXPECT_EQ(optimization_.SentFrameCount().key_frames, 1u);
  EXPECT_EQ(optimization_.SentFrameCount().delta_frames, 119u);
  clock_.AdvanceMs(3000);
  EXPECT_EQ(optimization_.InputFrameRate(), 30u) << "nothing to measure";
  EXPECT_EQ(optimization_.SentFrameRate(), 0u);
  EXPECT_EQ(optimization_.SentBitRate(), 0u);
}

TEST_F(Optimization, SharesTheRateWithTheProtection) {
  SetData(500'000);
  EXPECT_EQ(optimization_.SetTargetRates(600'000, 0, 50), 500'000u) << "capped";
  optimization_.EnableProtectionMethod(true, kFecMethod);
  optimization_.RegisterProtectionCallback(&network_);
  network_.sent_video = 300'000;
  network_.sent_fec = 100'000;
  // A quarter of the 400,000 bits sent was protection, so a quarter of the target is held back.
  EXPECT_EQ(optimization_.SetTargetRates(400'000, 25, 50), 300'000u);
  EXPECT_GT(network_.delta_rate, 0);
  EXPECT_GT(network_.key_rate, network_.delta_rate);
  // Overhead now makes up two thirds of what is sent, which would leave the video only 133,333 if
  // there were no limit.
  network_.sent_nack = network_.sent_fec = network_.sent_video;
  EXPECT_EQ(optimization_.SetTargetRates(400'000, 25, 50), 200'000u) << "never more than half";

  // No settings at all must not break the next ones.
  optimization_.SetEncodingData({});
  optimization_.Reset();
  EXPECT_EQ(optimization_.SetTargetRates(400'000, 25, 50), 200'000u);
  // Empty settings have no picture size, and without one the protection asks for nothing.
  EXPECT_EQ(network_.delta_rate, 0);
  SetData();
  optimization_.SetTargetRates(400'000, 25, 50);
  EXPECT_GT(network_.delta_rate, 0);
}

TEST_F(Optimization, SuspendsAndResumes) {
  SetData();
  // Otherwise DropFrame could answer true because of a full bucket, not only because of the
  // suspension.
  optimization_.EnableFrameDropper(false);
  optimization_.SuspendBelowMinBitrate(100'000, 20'000);
  // Between 100,000 and 120,000 the state depends on what came before: 99,999 suspends, 120,000
  // does not yet resume, and 120,001 does. The gap of 20,000 keeps a rate near the limit from
  // switching the video on and off.
  const struct {
    uint32_t bps;
    bool suspended;
  } kCases[] = {{100'000, false}, {99'999, true}, {120'000, true}, {120'001, false}, {1000, true}};
  for (const auto& test : kCases) {
    optimization_.SetTargetRates(test.bps, 0, 50);
    EXPECT_EQ(optimization_.IsVideoSuspended(), test.suspended) << test.bps;
    EXPECT_EQ(optimization_.DropFrame(), test.suspended) << test.bps;
  }
  optimization_.DisableSuspendBelowMinBitrate();
  EXPECT_FALSE(optimization_.IsVideoSuspended());
}

TEST_F(Optimization, AsksForAnotherSizeAfterTenSeconds) {
  SetData();
  optimization_.RegisterVideoQMCallback(&network_);
  constexpr VideoContentMetrics kHighMotion{0.2f, 0.01f, 0.01f, 0.01f};
  for (int i = 1; i <= 300; ++i) {
    clock_.AdvanceMs(33);
    optimization_.UpdateIncomingFrameRate();
    optimization_.UpdateContentData(&kHighMotion);
    // 300 frames of 33 ms make 9900 ms, just short of the ten seconds, and the 200 ms added after
    // the loop pass them.
    if (i % 30 == 0) optimization_.SetTargetRates(50'000, 0, 50);
  }
  EXPECT_TRUE(network_.quality.empty());
  clock_.AdvanceMs(200);
  optimization_.SetTargetRates(50'000, 0, 50);
  ASSERT_EQ(network_.quality.size(), 3u);
  EXPECT_EQ(network_.quality[1], 320u);
  EXPECT_EQ(network_.quality[2], 240u);
}

}  // namespace
}  // namespace OrvanRTC
