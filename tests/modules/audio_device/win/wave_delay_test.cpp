// The wave device's measurements, with a sound card and a clock that the tests turn by hand.
#include <gtest/gtest.h>

#include "modules/audio_device/win/wave_playout_pacer.h"
#include "modules/audio_device/win/wave_recording_delay.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kBlock = 480;

// A card that plays what is written, with a counter of some width and a speed of its own.
struct Card {
  explicit Card(int bits = 32, uint32_t start = 0)
      : mask((uint64_t{1} << bits) - 1), played(start) {}

  void Write() {
    pacer.AddWritten(kBlock);
    written += kBlock;
  }
  void Pass(uint32_t ms, double speed = 1) {
    now_ms += ms;
    played = std::min(played + ms * 48 * speed, written);
  }
  uint32_t queued_blocks() const {
    return static_cast<uint32_t>((written - played + kBlock - 1) / kBlock);
  }
  uint32_t Measure() {
    const auto position = static_cast<uint32_t>(static_cast<uint64_t>(played) & mask);
    return pacer.MeasureDelay(position, queued_blocks(), now_ms);
  }

  const uint64_t mask;
  WavePlayoutPacer pacer{Tracer{kModuleAudioDevice}};
  double played;
  double written = played;
  uint32_t now_ms = 1000;
};

TEST(WavePlayoutPacer, DelayStaysContinuousWhenTheCounterWraps) {
  for (const int bits : {16, 20, 24, 31}) {
    Card card(bits);
    card.pacer.Reset();
    card.pacer.Start();
    // Up to two seconds before the wrap.
    const double start =
        static_cast<double>((uint64_t{1} << bits) - std::min(96000, 1 << (bits - 1)));
    card.pacer.AddWritten(static_cast<uint32_t>(start));
    card.written = card.played = start;
    for (int i = 0; i < 8; ++i) card.Write();
    for (int i = 0; i < 600; ++i) {
      card.Pass(10);
      ASSERT_EQ(70u, card.Measure()) << bits << " bits, look " << i;
      card.Write();
    }
    EXPECT_FALSE(card.pacer.warning()) << "the jump is not the card's clock";
  }
}

TEST(WavePlayoutPacer, SlowCardIsMeasuredByItsHeaders) {
  Card card;
  card.pacer.Reset();
  card.pacer.Start();
  for (int i = 0; i < 10; ++i) card.Write();
  const auto run = [&card](int looks, double speed) {
    for (int i = 0; i < looks; ++i) {
      card.Pass(10, speed);
      card.Measure();
      while (card.written - card.played < 10 * kBlock) card.Write();
    }
  };
  run(3000, 1);
  EXPECT_FALSE(card.pacer.distrusts_position() || card.pacer.warning());
  run(3000, 0.97);
  EXPECT_TRUE(card.pacer.distrusts_position() && card.pacer.warning());
  EXPECT_GE(card.pacer.min_threshold_ms(), 80);
  EXPECT_EQ(10 * card.queued_blocks(), card.Measure());
}

TEST(WavePlayoutPacer, ACardThatStoodStillIsOnTimeAgain) {
  for (const uint32_t still_ms : {100u, 300u, 450u}) {
    Card card;
    card.pacer.Reset();
    card.pacer.Start();
    for (int i = 0; i < 3; ++i) card.Write();
    // The mean of the last 5 s.
    const auto delay_after = [&card](int seconds) {
      double sum_ms = 0;
      for (int look = 0; look < 200 * seconds; ++look) {
        card.Pass(5);
        if (card.pacer.NeedsBlock(card.Measure(), 0)) card.Write();
        card.pacer.Adapt();
        if (look >= 200 * (seconds - 5)) sum_ms += (card.written - card.played) / 48;
      }
      return sum_ms / 1000;
    };
    const double before_ms = delay_after(60);
    for (uint32_t ms = 0; ms < still_ms; ms += 5) {
      card.Pass(5, 0);
      if (card.pacer.NeedsBlock(card.Measure(), 0)) card.Write();
      card.pacer.Adapt();
    }
    const double after_ms = delay_after(30);
    EXPECT_LT(after_ms, before_ms + 5) << still_ms;
  }
}

// Repeated underruns raise both thresholds in a cycle of three, within their limits.
TEST(WavePlayoutPacer, UnderrunsRaiseTheThresholds) {
  WavePlayoutPacer pacer(Tracer{kModuleAudioDevice});
  pacer.Reset();
  const struct {
    int looks_before;  // that change nothing
    uint16_t min_ms;
    uint16_t threshold_ms;
  } kSteps[] = {{0, 35, 95}, {0, 55, 110}, {0, 65, 140}, {30, 65, 150}};
  for (const auto& step : kSteps) {
    for (int i = 0; i < step.looks_before; ++i) {
      EXPECT_TRUE(pacer.NeedsBlock(0, 0));
      pacer.Adapt();
    }
    EXPECT_TRUE(pacer.NeedsBlock(0, 0));
    pacer.Adapt();
    EXPECT_EQ(step.min_ms, pacer.min_threshold_ms());
    EXPECT_EQ(step.threshold_ms, pacer.threshold_ms());
  }
}

TEST(WavePlayoutPacer, AsksForBlocksBelowItsThreshold) {
  WavePlayoutPacer pacer(Tracer{kModuleAudioDevice});
  pacer.Reset();  // 80 ms
  const struct {
    uint32_t delay_ms;
    uint16_t fixed_ms;
    bool needs;
    uint16_t interval_ms;
  } kCases[] = {{88, 0, true, 10}, {70, 0, true, 5},   {90, 0, false, 2},
                {89, 0, false, 2}, {90, 200, true, 5}, {40, 30, false, 2}};
  for (const auto& look : kCases) {
    EXPECT_EQ(look.needs, pacer.NeedsBlock(look.delay_ms, look.fixed_ms)) << look.delay_ms;
    EXPECT_EQ(look.interval_ms, pacer.check_interval_ms()) << look.delay_ms;
  }
}

TEST(WaveRecordingDelay, StaysContinuousWhenTheCounterWraps) {
  for (const int bits : {16, 24, 32}) {
    const uint64_t mask = (uint64_t{1} << bits) - 1;
    uint64_t recorded = mask + 1 - 48000;
    WaveRecordingDelay delay(Tracer{kModuleAudioDevice});
    delay.Start(static_cast<uint32_t>(recorded));
    recorded += 2 * kBlock;
    for (int i = 0; i < 1000; ++i) {
      recorded += kBlock;
      delay.AddCollected(kBlock);
      ASSERT_EQ(20u, delay.GetRecordingBufferDelay([&] {
        return static_cast<uint32_t>(recorded & mask);
      })) << bits
          << " bits, look " << i;
    }
  }
}

TEST(WaveRecordingDelay, StartsAnewAfterAnImpossibleDelay) {
  WaveRecordingDelay delay(Tracer{kModuleAudioDevice});
  delay.Start(0);
  EXPECT_EQ(20u, delay.GetRecordingBufferDelay([] { return 200000u; }));
  EXPECT_EQ(10u, delay.GetRecordingBufferDelay([] { return 200480u; }));
}

TEST(WaveClockDrift, CountsAcrossWraps) {
  WaveClockDrift drift;
  drift.GetClockDrift(65000, 0xFFFFFF00);  // counters of 16 and 32 bits
  EXPECT_EQ(10, drift.GetClockDrift(65000 + 490, 0xFFFFFF00u + 480u));  // the second one wraps
  EXPECT_EQ(-20, drift.GetClockDrift(65490 + 460 - 65536, 0xFFFFFF00u + 960u));  // the first one
}

}  // namespace
}  // namespace OrvanRTC
