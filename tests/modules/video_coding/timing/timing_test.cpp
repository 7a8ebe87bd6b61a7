// When frames are shown, and the estimators behind it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <utility>

#include "common_audio/signal_processing/signal_processing.h"
#include "modules/video_coding/main/timing/inter_frame_delay.h"
#include "modules/video_coding/main/timing/jitter_estimator.h"
#include "modules/video_coding/main/timing/rtt_filter.h"
#include "modules/video_coding/main/timing/timing.h"

namespace OrvanRTC {
namespace {

// Feeds made-up frame arrivals to the timing code and checks the estimates and render times that
// come back. Video timestamps tick at 90 kHz, so a step of 6000 is 66.7 ms, written 200 * i / 3 to
// stay in integers. In the two long simulations each arrival goes through the inter-frame delay
// into the jitter estimator, and the film adds VCMTiming, which turns the jitter into a render
// time. Time moves only when a test sets it and the random numbers start from a fixed seed, so the
// runs repeat.
constexpr int64_t kStartMs = 1'000'000;

// A network with a queue, key frames and chance, for long enough that every memory matters.
TEST(VideoTiming, EstimatorsFollowATrace) {
  SettableClock clock(kStartMs);
  VCMInterFrameDelay inter_frame_delay;
  VCMJitterEstimator jitter(0, 1);
  VCMTimestampExtrapolator extrapolator(&clock, 0, 1);
  const struct {
    uint32_t frames;
    uint32_t jitter_ms;
    int64_t local_ms;
  } kExpected[] = {{30, 140, 66}, {100, 157, 61}, {300, 148, 63}, {1000, 156, 60}, {3000, 158, 61}};

  uint32_t seed = 1;
  int64_t arrival_ms = 0;
  uint32_t frame = 0;
  for (const auto& expected : kExpected) {
    // The frame number lives outside both loops, so the checkpoints are stations of one trace and
    // the estimators keep their memory between them.
    for (; frame < expected.frames; ++frame) {
      // Separate statements fix which number goes to the size and which to the delay; in one
      // expression the order of the calls would be unspecified.
      const int a = SplRandUniform(&seed);
      const int b = SplRandUniform(&seed);
      const uint32_t size = (frame % 12 ? 1500 : 12000) + (a & 511);
      // A large frame takes 120 to 125 ms and a small one 15 to 20, plus chance of up to 63. The
      // frame after a large one could thus overtake it, and the maximum makes it queue instead.
      arrival_ms = std::max<int64_t>(arrival_ms,
                                     kStartMs + 200 * int64_t{frame} / 3 + size / 100 + (b & 63));
      clock.SetMs(arrival_ms);
      int64_t delay_ms;
      ASSERT_TRUE(inter_frame_delay.CalculateDelay(6000 * frame, &delay_ms, arrival_ms));
      jitter.UpdateEstimate(delay_ms, size, false);
      extrapolator.Update(arrival_ms, 6000 * frame, false);
    }
    EXPECT_NEAR(jitter.GetJitterEstimate(0), expected.jitter_ms, 1) << frame;
    // The loop has left frame at the number of the next one, so this asks for a time not yet seen.
    // What remains after subtracting the ideal sending time is the delay the extrapolator has
    // settled on.
    EXPECT_NEAR(extrapolator.ExtrapolateLocalTime(6000 * frame) - kStartMs - 200 * frame / 3,
                expected.local_ms, 1)
        << frame;
  }
}

struct Shown {
  int64_t delay_ms;  // on average, from the camera on
  int jerks;         // pictures that came half an interval too soon or late after the last one
};

// A film over 500 kbit/s with a key picture every 4 s, from its 30th second to its 40th. A page may
// come first, and after 12 s the way may stand still or become longer.
Shown ShowFilm(uint32_t key_bytes, int page_pictures, int64_t standstill_ms, int64_t longer_ms) {
  constexpr int kFirst = 450, kEnd = 600;
  SettableClock clock(kStartMs);
  VCMInterFrameDelay inter_frame_delay;
  VCMJitterEstimator jitter(0, 1);
  VCMTiming timing(&clock, 0, 1);
  uint32_t seed = 1;
  int64_t free_ms = 0, arrival_ms = 0, last_shown_ms = 0;
  Shown shown = {};
  for (int i = 0; i < kEnd; ++i) {
    // The random part belongs to the film's branch only. A page picture draws one random number
    // and a film picture two, so the film after a page sees other chances than the calm run.
    const uint32_t size = i < page_pictures
                              ? (i % 75 ? 80 : 40000)
                              : (i % 60 ? 1500 : key_bytes) + (SplRandUniform(&seed) & 1023);
    const int64_t filmed_ms = kStartMs + 200 * i / 3;
    // The link sends one picture at a time, 62 bytes a millisecond: a key picture of 10000 bytes
    // holds it for at least 161 ms, and what is filmed meanwhile waits for free_ms.
    free_ms = std::max(free_ms, filmed_ms) + size / 62;
    const int64_t chance_ms = SplRandUniform(&seed) & 63;
    arrival_ms = std::max(arrival_ms, free_ms + chance_ms);
    const int64_t stopped_ms = kStartMs + 12000;
    // With longer_ms or standstill_ms at 0 these two lines change nothing, since the arrival is
    // already at least that late.
    if (filmed_ms > stopped_ms) arrival_ms = std::max(arrival_ms, free_ms + chance_ms + longer_ms);
    // The link's queue runs on during a standstill, so about 45 pictures held back by one of 3000
    // ms all arrive in the same millisecond.
    if (arrival_ms > stopped_ms) arrival_ms = std::max(arrival_ms, stopped_ms + standstill_ms);
    clock.SetMs(arrival_ms);
    const uint32_t timestamp = 6000 * static_cast<uint32_t>(i);
    int64_t delay_ms;
    if (inter_frame_delay.CalculateDelay(timestamp, &delay_ms, arrival_ms)) {
      jitter.UpdateEstimate(delay_ms, size, false);
    }
    // The order matters: the arrival first teaches the sender's clock, then the jitter sets the
    // target, and the current delay moves towards it before the render time is read. The second
    // UpdateCurrentDelay needs that render time to see whether the picture came too late for it.
    timing.IncomingTimestamp(timestamp, arrival_ms);
    timing.SetJitterDelay(jitter.GetJitterEstimate(0));
    timing.UpdateCurrentDelay(timestamp);
    const int64_t due_ms = timing.RenderTimeMs(timestamp, arrival_ms);
    timing.UpdateCurrentDelay(due_ms, arrival_ms);
    const int64_t shown_ms = std::max(due_ms, arrival_ms);
    // Kept up to date before the early pictures are skipped, so that the first one measured has a
    // real predecessor.
    const int64_t interval_ms = shown_ms - std::exchange(last_shown_ms, shown_ms);
    if (i < kFirst) continue;
    shown.delay_ms += shown_ms - filmed_ms;
    // 200 / 3 is 66 here, so intervals from 33 to 99 ms pass and 32 or 100 count as jerks.
    shown.jerks += std::abs(interval_ms - 200 / 3) > 33;
  }
  shown.delay_ms /= kEnd - kFirst;
  return shown;
}

TEST(VideoTiming, SoonNothingIsLeftOfWhatHeldPicturesUp) {
  const struct {
    const char* name;
    uint32_t key_bytes;
    int page_pictures;
    int64_t standstill_ms, longer_ms;
  } kCases[] = {{"page", 10000, 180, 0, 0},
                {"standstill", 10000, 0, 3000, 0},
                {"long standstill", 10000, 0, 6000, 0},
                {"long standstill, small pictures", 1500, 0, 5000, 0},
                {"longer way, small pictures", 1500, 0, 0, 1200}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    // The calm run has the same key pictures but no trouble. Trouble ends by the 18th second at
    // the latest and measuring begins at the 30th, which leaves 12 s to recover; only the longer
    // way lasts, so its 1200 ms are added to what is allowed.
    const Shown calm = ShowFilm(test.key_bytes, 0, 0, 0);
    const Shown shown =
        ShowFilm(test.key_bytes, test.page_pictures, test.standstill_ms, test.longer_ms);
    EXPECT_NEAR(shown.delay_ms, calm.delay_ms + test.longer_ms, 80);
    EXPECT_LE(shown.jerks, calm.jerks + 5);
  }
}

TEST(VideoTiming, DelayOfAFrameAfterTheOneBefore) {
  // The delay is the arrival gap less the timestamp gap: 0x384 is 900 ticks or 10 ms, so 25 ms
  // between arrivals gives 15. A refused frame does not become the one before: the fourth row is
  // 35 ms after the second in both measures. The timestamp wraps in the fifth row, and the leap of
  // 4369 ms in the last must give 0 rather than a large negative delay.
  const struct {
    uint32_t timestamp;
    int64_t arrival_ms;
    bool in_order;
    int64_t delay_ms;
  } kCases[] = {{0xFFFFF000, 1000, true, 0},  {0xFFFFF384, 1025, true, 15},
                {0xFFFFF000, 1030, false, 0}, {0xFFFFFFF0, 1060, true, 0},
                {0x00000010, 1070, true, 10}, {0xFFFFFFF0, 1071, false, 0},
                {0x00000394, 1080, true, 0},  {0x00060394, 1110, true, 0}};
  VCMInterFrameDelay inter_frame_delay;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.arrival_ms);
    // Starts at -1 to show that a refused frame gets 0 written as well.
    int64_t delay_ms = -1;
    EXPECT_EQ(inter_frame_delay.CalculateDelay(test.timestamp, &delay_ms, test.arrival_ms),
              test.in_order);
    EXPECT_EQ(delay_ms, test.delay_ms);
  }
}

TEST(VideoTiming, ResendingTakesARoundTrip) {
  VCMJitterEstimator jitter(0, 1);
  jitter.UpdateEstimate(100, 0, false);
  const uint32_t without = jitter.GetJitterEstimate(1);
  EXPECT_GE(without, 11u);
  jitter.UpdateRtt(100);
  // The round trip is added from the third resent frame on, and only as far as the argument asks:
  // all 100 ms for 1, nothing for 0.
  for (const uint32_t added : {0, 0, 100, 100}) {
    jitter.FrameNacked();
    EXPECT_EQ(jitter.GetJitterEstimate(1), without + added);
    EXPECT_EQ(jitter.GetJitterEstimate(0), without);
  }
  jitter.ResetNackCount();
  EXPECT_EQ(jitter.GetJitterEstimate(1), without);
}

TEST(VideoTiming, RoundTripsJumpAndDrift) {
  constexpr Tracer kTrace{kModuleVideoCoding, 1};
  VCMRttFilter filter;
  filter.Update(0, kTrace);
  EXPECT_EQ(filter.RttMs(), 0u);
  for (int i = 0; i < 40; ++i) filter.Update(100 + i % 3, kTrace);
  // The answer is the largest of the recent values, 102, not their mean of 101.
  EXPECT_EQ(filter.RttMs(), 102u);
  for (const uint32_t rtt_ms : {500, 510, 520, 530}) filter.Update(rtt_ms, kTrace);
  for (int i = 0; i < 40; ++i) filter.Update(100 + i % 3, kTrace);
  EXPECT_EQ(filter.RttMs(), 102u) << "the maximum drifts back from four outliers";
  filter.Update(5000, kTrace);
  EXPECT_EQ(filter.RttMs(), 3000u);
  // After the cap of 3000, five low values replace the old level; the result is again their
  // maximum, not their mean of 32.
  for (const uint32_t rtt_ms : {40, 30, 20, 30, 40}) filter.Update(rtt_ms, kTrace);
  EXPECT_EQ(filter.RttMs(), 40u) << "five in a row are a jump";
}

class Timing : public ::testing::Test {
 protected:
  int32_t CurrentDelay() { return timing_.GetTimings().current_delay; }
  // Declared before timing_, which keeps a pointer to it: members are built in this order and
  // destroyed in reverse.
  SettableClock clock_{kStartMs};
  VCMTiming timing_{&clock_, 0, 1};
};

TEST_F(Timing, DelayMovesSlowlyTowardsItsTarget) {
  timing_.SetJitterDelay(90);
  EXPECT_EQ(CurrentDelay(), 90);
  // The target is 100, the jitter's 90 and 10 for rendering.
  timing_.UpdateCurrentDelay(0xFFFFE000u);  // from 0, so far that all is allowed
  EXPECT_EQ(CurrentDelay(), 100);
  timing_.set_min_playout_delay(200);
  // The delay may change by 100 ms a second, or 1 ms per 900 ticks. A step too short to change
  // anything is not lost: 899 ticks give 0, and the 1 after them completes the 900.
  const struct {
    uint32_t ticks;
    int32_t change;
  } kCases[] = {{3000, 3}, {900, 1}, {899, 0}, {1, 1}, {3000, 3}, {3000, 3}};
  uint32_t timestamp = 0xFFFFE000u;
  int32_t delay = 100;
  for (const auto& test : kCases) {
    timestamp += test.ticks;  // passes the end
    timing_.UpdateCurrentDelay(timestamp);
    EXPECT_EQ(CurrentDelay(), delay += test.change) << test.ticks;
  }
  timing_.UpdateCurrentDelay(kStartMs, kStartMs);  // late by the render delay
  EXPECT_EQ(CurrentDelay(), delay + 10);
  timing_.UpdateCurrentDelay(kStartMs, kStartMs + 1000);
  EXPECT_EQ(CurrentDelay(), 200) << "never beyond the target";
  timing_.Reset();
  // The minimum playout delay of 200 survives the reset, and without a timestamp the render time
  // is simply now plus that delay.
  EXPECT_EQ(timing_.TargetVideoDelay(), 200u);
  EXPECT_EQ(timing_.RenderTimeMs(1234, 5000), 5200) << "nothing has come yet";
}

TEST_F(Timing, LeavesTimeForDecodingAndDrawing) {
  for (const int32_t duration_ms : {90, 90, 90, 90, 90, 5, 30, 12, -7}) {
    timing_.StopDecodeTimer(0, kStartMs, kStartMs + duration_ms);
  }
  EXPECT_EQ(timing_.GetTimings().max_decode, 30) << "the first five do not count";
  // The negative duration is passed over, so 12 remains the last one.
  EXPECT_EQ(timing_.GetTimings().last_decode, 12);
  // The wait leaves room for 30 ms of decoding and 10 of rendering: 45 - 40 is 5, and 35 - 40 is
  // held at 0.
  EXPECT_EQ(timing_.MaxWaitingTime(kStartMs + 45, kStartMs), 5u);
  EXPECT_EQ(timing_.MaxWaitingTime(kStartMs + 35, kStartMs), 0u);
  for (const int64_t later_ms : {20000, 40000}) {
    timing_.StopDecodeTimer(0, kStartMs + later_ms, kStartMs + later_ms + 2);
  }
  EXPECT_EQ(timing_.GetTimings().max_decode, 2) << "what is old is forgotten";
}

TEST_F(Timing, SecondTimingKnowsTheSendersClock) {
  // The new timing takes the sender's clock from timing_ and is never given a timestamp itself.
  // Passing 0 as the current time below shows that its answers come from that shared clock.
  VCMTiming dual(&clock_, 0, 2, &timing_);
  for (uint32_t i = 0; i < 100; ++i) {
    clock_.AdvanceMs(40);
    timing_.IncomingTimestamp(0xFFFFF000u + 3600 * i, clock_.NowMs());
  }
  const uint32_t next = 0xFFFFF000u + 3600 * 100;
  EXPECT_NEAR(dual.RenderTimeMs(next, 0) - clock_.NowMs(), 40, 1);
  // This repeats the timestamp of the last frame but one, 500 ms late, and must not shift the
  // estimate.
  timing_.IncomingTimestamp(next - 7200, clock_.NowMs() + 500);
  EXPECT_NEAR(dual.RenderTimeMs(next, 0) - clock_.NowMs(), 40, 1) << "a late one says nothing";
  clock_.AdvanceMs(11000);
  timing_.IncomingTimestamp(500, clock_.NowMs());
  EXPECT_EQ(dual.RenderTimeMs(500 + 9000, 0), clock_.NowMs() + 100) << "begun anew";
  uint32_t timestamp = 500;
  // The sender's clock leaps 4 s either way while 40 ms pass. Even the backward leap must start
  // the estimate anew instead of being ignored like a late frame; the cast makes adding a negative
  // number wrap into a subtraction.
  for (const int32_t jump_ms : {4000, -4000}) {
    timestamp += static_cast<uint32_t>(90 * jump_ms);
    clock_.AdvanceMs(40);
    timing_.IncomingTimestamp(timestamp, clock_.NowMs());
    EXPECT_EQ(timing_.RenderTimeMs(timestamp + 9000, 0), clock_.NowMs() + 100) << jump_ms;
  }
}

}  // namespace
}  // namespace OrvanRTC
