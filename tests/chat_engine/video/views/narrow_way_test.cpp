#include "chat_engine/video/views/narrow_way.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "chat_engine/video/views/packet_arrival.h"

namespace OrvanRTC {
namespace {

// Looked at once a second: '-' little is lost, 'x' much, 'X' most of the packets, 'o' there is no
// large stream. The outcome has a '1' where small streams are asked for.
TEST(NarrowWay, TakesSmallStreamsForAWhile) {
  const auto times = [](const char* part, int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += part;
    return text;
  };
  const struct {
    const char* name;
    std::string losses, outcome;
  } cases[] = {
      {"wide", "--x--x-ox--", "00000000000"},
      {"narrow", "--xx" + times("o", 60) + "----", "0001" + times("1", 59) + "00000"},
      {"far too narrow", "--X" + times("o", 60) + "--", "001" + times("1", 59) + "000"},
      {"still narrow: twice as long", "xx" + times("o", 60) + "xx" + times("o", 120) + "--",
       "01" + times("1", 59) + "001" + times("1", 119) + "000"},
      {"narrow again much later",
       "xx" + times("o", 60) + times("-", 70) + "xx" + times("o", 60) + "--",
       "01" + times("1", 59) + "0" + times("0", 70) + "01" + times("1", 59) + "000"},
  };
  for (const auto& one : cases) {
    NarrowWay way;
    std::string outcome;
    for (size_t i = 0; i < one.losses.size(); ++i) {
      const char loss = one.losses[i];
      way.Update({.count = loss == 'o' ? 0 : 2,
                  .lost_percent = loss == 'x' ? 30 : 10,
                  .missing_percent = loss == 'X' ? 60 : 20,
                  .queued_ms = 0,
                  .senders = 2,
                  .received_kbps = 200},
                 static_cast<int64_t>(1000 * i));
      outcome += way.IsNarrow() ? '1' : '0';
    }
    EXPECT_EQ(outcome, one.outcome) << one.name;
  }
}

// Two others talk and send pictures over a way whose queue holds 300 ms.
TEST(NarrowWay, AsksForAsManyPicturesAsFitBesideTheVoice) {
  constexpr double kVoiceKbps = 45, kQueueMs = 300;
  constexpr int kMinute = 120;  // half seconds
  const struct {
    int kbps, later_kbps;  // from the third minute on
    int least, most;       // pictures a second at the end; 6: all, 15: those of the large streams
  } cases[] = {{60, 60, 0, 0}, {100, 100, 2, 3}, {130, 130, 3, 6}, {100, 1000, 15, 15}};
  for (const auto& one : cases) {
    NarrowWay way;
    double queued_ms = 0;
    int full = 0, pictures = 15;
    for (int i = 0; i < 4 * kMinute; ++i) {
      const double width = i < 2 * kMinute ? one.kbps : one.later_kbps;
      pictures = way.IsNarrow() ? way.FrameRate().value_or(6) : 15;
      const double offered = kVoiceKbps + (pictures == 15 ? 500 : 2 * 10 * pictures);
      const double lost = std::max(1 - width / offered, 0.0);
      queued_ms = std::clamp(queued_ms + 500 * (offered / width - 1), 0.0, kQueueMs);
      const bool is_full = lost > 0 && queued_ms == kQueueMs;
      if (i > 10) full += is_full;
      way.Update({.count = 2,
                  .lost_percent = is_full ? static_cast<int32_t>(60 * lost) : 0,
                  .missing_percent = is_full ? static_cast<int32_t>(100 * lost) : 0,
                  .queued_ms = static_cast<int64_t>(queued_ms),
                  .senders = 2,
                  .received_kbps = static_cast<int32_t>((offered - kVoiceKbps) * (1 - lost))},
                 500 * i);
    }
    EXPECT_GE(pictures, one.least) << one.kbps;
    EXPECT_LE(pictures, one.most) << one.kbps;
    EXPECT_LE(full, 4 * kMinute / 20) << one.kbps;
  }
}

// Pictures of four packets, 50 ms apart.
TEST(PacketArrival, TellsAFullWayFromJitterAndSingleLosses) {
  const struct {
    const char* name;
    int lost_of_four, jitter_ms, queue_ms;  // the queue from the third second on
    int every;                              // other pictures are lost as a whole
    int missing;
  } cases[] = {{"calm", 0, 0, 0, 1, 0},
               {"jitter", 0, 300, 0, 1, 0},
               {"a queue", 0, 100, 250, 1, 0},
               {"full", 3, 0, 250, 1, 75},
               {"full, by pictures", 0, 0, 250, 5, 80}};
  for (const auto& one : cases) {
    PacketArrival arrival;
    PacketArrival::Figures figures;
    int most_missing = 0;
    // The sender's clock wraps on the way.
    const uint32_t clock = 0xFFFFFFFF - 90 * 3000;
    for (int now = 0; now < 6000; ++now) {
      for (int picture = std::max(0, (now - 600) / 50); 50 * picture <= now; ++picture) {
        for (int index = 0; picture % one.every == 0 && index < 4 - one.lost_of_four; ++index) {
          const int late = one.jitter_ms == 0 ? 0 : (picture * 7 + index) * 37 % one.jitter_ms;
          if (50 * picture + late + (picture >= 60 ? one.queue_ms : 0) != now) continue;
          arrival.OnPacket({static_cast<uint32_t>(picture), index, 4,
                            clock + static_cast<uint32_t>(90 * 50 * picture)},
                           now);
        }
      }
      if (now % 1000 != 999) continue;
      figures = arrival.Take(now);
      most_missing = std::max(most_missing, figures.missing_percent);
    }
    EXPECT_EQ(most_missing, one.missing) << one.name;
    EXPECT_NEAR(static_cast<double>(figures.queued_ms.value_or(-1)), one.queue_ms, 20) << one.name;
  }
}

}  // namespace
}  // namespace OrvanRTC
