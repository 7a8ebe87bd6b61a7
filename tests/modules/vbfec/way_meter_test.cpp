// What the way to a remote user carries, and the three things that it is made of.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <optional>
#include <vector>

#include "modules/vbfec/decisions/way_meter.h"

namespace OrvanRTC {
namespace {

// Small and large pictures, fifteen a second. What explains the reports is found within a step.
TEST(WidthTrials, FindTheWidthThatExplainsTheReports) {
  const struct {
    const char* name;
    double kbps;  // of the way
    double jitter_ms;
    double found;  // 0: none
  } cases[] = {{"narrow", 60, 0, 60},
               {"wider", 300, 0, 300},
               {"with some jitter", 150, 15, 150},
               {"free", 100000, 0, 0},
               {"jitter alone", 100000, 80, 0}};
  for (const auto& one : cases) {
    WidthTrials trials;
    double free_ms = 0;
    for (uint32_t number = 0; number < 40; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      const double fills = number % 5 == 0 ? 2.5 : 0.5;  // of the way, until the next one
      const auto bytes = static_cast<size_t>(fills * std::min(one.kbps, 1000.0) * 66 / 8);
      trials.OnPicture({number, bytes, bytes, now_ms, now_ms});
      free_ms = std::max(free_ms, static_cast<double>(now_ms)) +
                8 * static_cast<double>(bytes) / one.kbps;
      const double jitter_ms = one.jitter_ms * (number * 7 % 10) / 10;
      trials.OnReport(static_cast<int64_t>(free_ms + jitter_ms) + 40 - now_ms);
      if (number % 5 != 0 || number == 0) continue;  // then it waits for certain
      const auto width = trials.Explanation();
      ASSERT_EQ(width.has_value(), one.found > 0) << one.name << " " << number;
      EXPECT_NEAR(width ? width->kbps : 0, one.found, 0.25 * one.found) << one.name;
    }
  }
}

// From the twentieth report on they take 100 ms longer.
TEST(WayLength, FindsOutWhyReportsTakeLonger) {
  using Finding = WayLength::Finding;
  const struct {
    const char* name;
    int64_t changes_ms;   // from one report to the next
    int64_t after_pause;  // takes a report
    double loss;          // of the packets, as a report says each second
    Finding found;
    int64_t least_ms;  // in the end
    bool may_fill_way = false;
  } cases[] = {{"a longer way", 0, 140, 0.01, Finding::kIsLonger, 140},
               {"a longer way with jitter", 30, 140, 0.01, Finding::kPauseShowsLonger, 140},
               {"a queue", 30, 45, 0, Finding::kIsQueue, 40},
               {"a full queue", 0, 140, 0.2, Finding::kIsQueue, 40},
               {"a queue of single packets", 0, 45, 0, Finding::kIsQueue, 40, true},
               {"a longer narrow way", 0, 140, 0, Finding::kPauseShowsLonger, 140, true}};
  for (const auto& one : cases) {
    WayLength way;
    Finding last = Finding::kNone;
    int64_t asked_ms = 0;
    for (uint32_t number = 0; number < 200; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      int64_t took_ms = number < 20 ? 40 : 140 + one.changes_ms * (number % 3);
      if (asked_ms > 0) took_ms = one.after_pause;
      if (number % 15 == 0) way.OnLoss(number > 20 ? one.loss : 0);
      const Finding found =
          way.OnReport({now_ms - took_ms, took_ms, 0, false, one.may_fill_way}, now_ms);
      if (found != Finding::kNone) last = found;
      if (asked_ms > 0 || found == Finding::kIsQueue) break;
      if (way.SeemsLonger()) way.AskAfterPause(asked_ms = now_ms - 200);
      if (found == Finding::kMayBeLonger) way.Ask(took_ms, asked_ms = now_ms - 200);
    }
    EXPECT_EQ(last, one.found) << one.name;
    EXPECT_EQ(way.LeastMs(), one.least_ms) << one.name;
  }
}

// Ten reports a second, while much less leaves than before.
TEST(WayLength, WondersWhyReportsStayLate) {
  const struct {
    const char* name;
    int64_t late_ms;     // at first
    int64_t changes_ms;  // each second
    bool stays;
  } cases[] = {{"jitter or a longer way", 100, 0, true},
               {"a queue that goes", 300, -150, false},
               {"one that grows", 100, 150, false},
               {"an empty way", 10, 0, false}};
  for (const auto& one : cases) {
    WayLength way;
    way.OnReport({.start_ms = 900, .took_ms = 40}, 1000);
    std::optional<int64_t> stays_ms;
    for (int64_t ms = 0; ms < 2000 && !stays_ms; ms += 100) {
      const int64_t jitter_ms = ms / 100 % 3 * 20;
      stays_ms =
          way.StaysLonger(40 + one.late_ms + one.changes_ms * ms / 1000 + jitter_ms, 1000 + ms);
    }
    EXPECT_EQ(stays_ms.has_value(), one.stays) << one.name;
    EXPECT_EQ(stays_ms.value_or(140), 140) << one.name;
  }
}

// Ten reports a second, from a free way on.
TEST(WayLimit, FallsAtOnceAndRisesSlowly) {
  const struct {
    const char* name;
    void (*happens)(WayLimit& limit, int64_t now_ms);
    int least, most;  // kbit/s, at once
    double free_after_s;
  } cases[] = {
      {"full", [](WayLimit& limit, int64_t now_ms) { limit.OnFull(300, now_ms); }, 270, 270, 3.6},
      {"full, though more may leave",
       [](WayLimit& limit, int64_t now_ms) {
         limit.OnFull(200, now_ms);
         limit.OnFull(900, now_ms);
       },
       180, 180, 4.2},
      {"twice full at about 140, and probably again",
       [](WayLimit& limit, int64_t now_ms) {
         for (const double kbps : {130.0, 140.0}) {
           limit.Begin(kbps);
           limit.OnFull(100, now_ms);
         }
       },
       90, 90, 10.5},
      {"too full", [](WayLimit& limit, int64_t now_ms) { limit.OnOverflow(now_ms); }, 75, 75, 5.5},
      {"was longer",
       [](WayLimit& limit, int64_t now_ms) {
         limit.OnFull(100, now_ms);
         limit.Resume(false);
       },
       1000, 1000, 0.2},
      {"was longer, as a pause shows, though a report came early",
       [](WayLimit& limit, int64_t now_ms) {
         limit.OnFull(100, now_ms);
         limit.OnCalm({.seconds = 0.1}, now_ms);
         limit.OnOverflow(now_ms);
         limit.Resume(true);
       },
       1000, 1000, 0.2},
      {"was no longer: pictures got lost",
       [](WayLimit& limit, int64_t now_ms) {
         limit.OnFull(100, now_ms);
         limit.OnLost();
         limit.Resume(false);
       },
       90, 90, 5.3},
      {"says nothing", [](WayLimit& limit, int64_t now_ms) { limit.OnFull(0, now_ms); }, 20, 20, 7},
  };
  for (const auto& one : cases) {
    WayLimit limit;
    one.happens(limit, 1000);
    EXPECT_GE(limit.Kbps(), one.least) << one.name;
    EXPECT_LE(limit.Kbps(), one.most) << one.name;
    int64_t now_ms = 1000;
    while (limit.Kbps() > 0 && now_ms < 60000) {
      now_ms += 100;
      limit.OnCalm({.seconds = 0.1}, now_ms);
    }
    EXPECT_NEAR(static_cast<double>(now_ms - 1000) / 1000, one.free_after_s, 1) << one.name;
  }
}

// Who sits still needs little. When he moves, his pictures must still fit.
TEST(WayLimit, StaysWhereSmallPicturesShowNothing) {
  for (const double kbps : {80.0, 300.0}) {
    for (const bool passes_at_once : {false, true}) {
      WayLimit limit;
      limit.OnFull(kbps, 1000);
      const double before = limit.Kbps();
      for (int64_t now_ms = 1100; now_ms < 9000; now_ms += 100) {
        limit.OnCalm({.seconds = 0.1, .used = 0.15, .passes_at_once = passes_at_once}, now_ms);
      }
      EXPECT_EQ(limit.Kbps(), before);
      limit.OnCalm({.seconds = 0.1, .used = 0.7, .passes_at_once = passes_at_once}, 9000);
      EXPECT_GT(limit.Kbps(), before);
    }
  }
}

// Pictures of half of what the meter allows, ten a second, over a way with a queue.
struct MeteredWay {
  const char* name;
  double kbps;
  int64_t delay_ms;     // there and back
  int64_t jitter_ms;    // of every third report
  int lost_every;       // report; 0: none
  int32_t least, most;  // that the meter allows after ten seconds; 0: no limit
};

TEST(WayMeter, AllowsWhatTheWayCarries) {
  const MeteredWay cases[] = {
      {"free", 10000, 40, 0, 0, 0, 0},         {"long", 10000, 600, 0, 0, 0, 0},
      {"with jitter", 10000, 40, 90, 0, 0, 0}, {"loses reports", 10000, 40, 0, 2, 0, 0},
      {"narrow", 60, 40, 0, 0, 25, 110},
  };
  for (const MeteredWay& one : cases) {
    WayMeter way;
    double free_ms = 0;
    int32_t limit = 100;
    std::multimap<int64_t, uint32_t> reports;
    int64_t left_ms = 0;
    uint32_t number = 0;
    for (int64_t now_ms = 1000; now_ms < 11000; ++now_ms) {
      for (; !reports.empty() && reports.begin()->first <= now_ms; reports.erase(reports.begin())) {
        way.OnReported(
            reports.begin()->second + 1, [](uint32_t) { return true; }, now_ms);
        limit = way.State(now_ms).limit_kbps;
      }
      if (now_ms % 100 != 0 || now_ms < std::max(left_ms, way.State(now_ms).drained_ms)) continue;
      const int32_t pace = limit == 0 ? 2000 : limit;
      const auto bytes = static_cast<size_t>(std::min(pace, 500) * 50 / 8);
      left_ms = now_ms + static_cast<int64_t>(8 * bytes) / pace;
      way.OnSent({number, bytes, bytes, now_ms, left_ms});
      free_ms = std::max(free_ms, static_cast<double>(now_ms)) +
                8.0 * static_cast<double>(bytes) / one.kbps;
      const int64_t late_ms = number % 3 == 1 ? one.jitter_ms : 0;
      const int64_t arrives_ms =
          std::max(left_ms, static_cast<int64_t>(free_ms)) + one.delay_ms + late_ms;
      if (one.lost_every == 0 || number % one.lost_every == 0) reports.emplace(arrives_ms, number);
      ++number;
    }
    EXPECT_GE(limit, one.least) << one.name;
    EXPECT_LE(limit, one.most) << one.name;
  }
}

// Reports get later and sooner again behind somebody's upload, while the receiver sees no queue or,
// for comparison, tells nothing.
TEST(WayMeter, ReportsThatWaitOnTheWayBackAreNoQueue) {
  for (const bool sees_none : {false, true}) {
    WayMeter way;
    int32_t least_limit = 1000;
    for (uint32_t number = 0; number < 300; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      const int64_t waits_ms = std::abs(now_ms % 3000 - 1500) / 5;
      way.OnSent({number, 1000, 1000, now_ms - 40, now_ms});
      if (sees_none && number % 15 == 0) way.OnQueue(0, now_ms);
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, now_ms + 40 + waits_ms);
      const int32_t limit = way.State(now_ms).limit_kbps;
      if (number > 60 && limit > 0) least_limit = std::min(least_limit, limit);
    }
    EXPECT_EQ(least_limit < 150, !sees_none) << least_limit;
  }
}

// Both take 200 ms more from the third second on; only a queue is shorter after a pause.
TEST(WayMeter, TellsALongerWayFromAQueueThatStays) {
  for (const bool is_queue : {false, true}) {
    WayMeter way;
    bool was_limited = false;
    int64_t sent_ms = 0, longest_pause_ms = 0;
    for (uint32_t number = 0; number < 400; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      if (now_ms < way.State(now_ms).drained_ms) continue;
      const bool after_pause = now_ms - sent_ms > 300;
      if (number > 0) longest_pause_ms = std::max(longest_pause_ms, now_ms - sent_ms);
      sent_ms = now_ms;
      const bool late = now_ms > 3000 && !(is_queue && after_pause);
      way.OnSent({number, 1000, 1000, now_ms, now_ms});
      const int64_t changes_ms = is_queue ? 30 * (number % 3) : 0;
      const int64_t reported_ms = now_ms + (late ? 240 + changes_ms : 40);
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, reported_ms);
      was_limited |= way.State(reported_ms).limit_kbps > 0;
    }
    EXPECT_EQ(was_limited, is_queue);
    EXPECT_EQ(longest_pause_ms > 600, is_queue) << "what stays the same is no queue";
    EXPECT_LT(longest_pause_ms, 800);
  }
}

// The second one is small, and left late: how fast it came tells nothing.
TEST(WayMeter, TakesTheWidthFromAFirstPictureThatHasWaited) {
  WayMeter way;
  way.OnSent({0, 3500, 3500, 1000, 1140});
  way.OnReported(
      1, [](uint32_t) { return true; }, 1420);
  way.OnSent({1, 800, 800, 1480, 1500});
  way.OnReported(
      2, [](uint32_t) { return true; }, 1750);
  EXPECT_EQ(way.State(1750).limit_kbps, 80) << "0.9 of what passed in 170 ms";
}

// The first picture was complete with its last packet of parity: it took long to leave, not to
// pass.
TEST(WayMeter, TakesWhatParityMadeUpForForNoQueue) {
  WayMeter way;
  way.OnSent({0, 4000, 2000, 1000, 1300});
  way.OnReported(
      1, [](uint32_t) { return true; }, 1640);
  EXPECT_EQ(way.State(1640).limit_kbps, 106) << "as fast as it left";
  EXPECT_EQ(way.State(1640).drained_ms, 0);
}

// Of a quiet scene. What sharpens it would fill a narrow way before the next report.
TEST(WayMeter, ASmallFirstPictureDoesNotShowThatTheWayIsFree) {
  WayMeter way;
  way.OnSent({0, 1000, 700, 1000, 1015});
  way.OnReported(
      1, [](uint32_t) { return true; }, 1150);
  EXPECT_EQ(way.State(1150).limit_kbps, 100);
}

// The reports before the first one may have been lost.
TEST(WayMeter, BeginsWithTheNewestPictureThatAReportTellsOf) {
  WayMeter way;
  way.OnSent({0, 2000, 2000, 1000, 1100});
  way.OnSent({1, 2000, 2000, 3000, 3100});
  way.OnReported(
      2, [](uint32_t) { return true; }, 3140);
  EXPECT_EQ(way.State(3140).limit_kbps, 160) << "as fast as it left";
  EXPECT_EQ(way.State(3140).drained_ms, 0);
}

// Without a queue the next picture takes as long.
TEST(WayMeter, ALateFirstReportIsJudgedByTheNextPicture) {
  const struct {
    int64_t took_ms;  // the second picture
    int32_t limit;
  } cases[] = {{600, 200}, {250, 24}};
  for (const auto& one : cases) {
    WayMeter way;
    const auto all_good = [](uint32_t) { return true; };
    way.OnSent({0, 2500, 2500, 1000, 1100});
    way.OnReported(1, all_good, 1700);
    EXPECT_EQ(way.State(1700).limit_kbps, 28);
    EXPECT_LE(way.State(1700).drained_ms, 1700);
    way.OnSent({1, 500, 500, 1700, 1700});
    way.OnReported(2, all_good, 1700 + one.took_ms);
    EXPECT_EQ(way.State(2300).limit_kbps, one.limit) << one.took_ms;
  }
}

// One got lost, and the next one's other packets didn't fit into a queue that is still full when
// more pictures leave.
TEST(WayMeter, AFirstPictureThatNeedsItsLastParityShowsHowLittleComesThrough) {
  WayMeter way;
  way.OnSent({0, 21000, 10500, 0, 840});
  way.OnSent({1, 21000, 10500, 2000, 2840});
  way.OnReported(
      2, [](uint32_t number) { return number == 1; }, 3730);
  for (uint32_t number = 2; number < 11; ++number) {
    const int64_t left_ms = 3740 + 67 * number;
    way.OnSent({number, 400, 400, left_ms, left_ms});
    way.OnReported(
        number + 1, [](uint32_t) { return true; }, left_ms + 350);
    EXPECT_LT(way.State(left_ms + 350).limit_kbps, 70) << number;
  }
}

// The same, complete before its last parity had left.
TEST(WayMeter, AFirstPictureAfterALostOneBeginsWithWhatCameThrough) {
  for (const bool lost : {false, true}) {
    WayMeter way;
    way.OnSent({0, 21000, 10500, 0, 840});
    way.OnSent({1, 21000, 10500, 2000, 2840});
    way.OnReported(
        2, [lost](uint32_t number) { return number == 1 || !lost; }, 3600);
    EXPECT_EQ(way.State(3600).limit_kbps, lost ? 52 : 200);
  }
}

// The last one answers a later question, and took exactly as long as the first picture.
TEST(WayMeter, LateReportsOnWhatFollowedTheFirstPictureLeaveALimit) {
  const auto all_good = [](uint32_t) { return true; };
  WayMeter way;
  way.OnSent({0, 19110, 19110, 1000, 1180});
  for (uint32_t number = 1; number < 6; ++number) way.OnSent({number, 300, 300, 1180, 1180});
  uint32_t end = 1;
  for (const int64_t now_ms : {2080, 2160, 2530, 3310, 3430, 4090}) {
    way.OnReported(end++, all_good, now_ms);
  }
  way.OnSent({6, 19110, 19110, 4620, 4620});
  way.OnReported(7, all_good, 5700);
  EXPECT_GT(way.State(5700).limit_kbps, 0);
}

// Pictures come with their parity, but what doesn't fit gets lost.
TEST(WayMeter, WhatIsLateAndLosesPacketsIsFull) {
  const struct {
    const char* name;
    int64_t late_ms, grows_ms, jitter_ms;
    double loss;
    int32_t limit;
  } cases[] = {
      {"full", 100, 0, 0, 0.3, 270},   {"fills up", 100, 150, 0, 0.3, 270},
      {"only loses", 0, 0, 0, 0.3, 0}, {"only longer", 100, 0, 0, 0.01, 0},
      {"jitter", 100, 0, 120, 0.3, 0}, {"scatters, too, but loses most", 100, 0, 120, 0.6, 270}};
  for (const auto& one : cases) {
    WayMeter way;
    for (uint32_t number = 0; number < 20; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      way.OnSent({number, 100, 100, now_ms, now_ms});
      const int64_t late_ms = (number > 14 ? one.late_ms + one.grows_ms * (number - 15) : 0) +
                              one.jitter_ms * (number % 2);
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, now_ms + 40 + late_ms);
    }
    way.OnLoss(one.loss, 300, 2300);
    EXPECT_EQ(way.State(2300).limit_kbps, one.limit) << one.name;
  }
}

// Its queue is short, or was never seen empty. What was lost from the beginning is chance.
TEST(WayMeter, AWayThatLosesMuchAndIsNeverLateIsTriedWithLess) {
  const struct {
    const char* name;
    double lost_at_first, lost, lost_of_less;
    int64_t jitter_ms;
    int32_t tried, limit;
    size_t bytes = 2200;  // a picture: 270 kbit/s
  } cases[] = {{"full", 0, 0.45, 0.1, 0, 270, 270},
               {"loses by chance", 0, 0.45, 0.4, 0, 270, 0},
               {"a page, of which hardly anything leaves now", 0, 0.45, 0, 0, 270, 0, 100},
               {"as much leaves, for others", 0, 0.45, 0.1, 0, 270, 0, 4400},
               {"always did", 0.45, 0.45, 0.4, 0, 0, 0},
               {"loses some", 0, 0.2, 0.2, 0, 0, 0},
               {"jitter", 0, 0.45, 0.4, 200, 0, 0}};
  for (const auto& one : cases) {
    WayMeter way;
    int32_t tried = 0;
    for (uint32_t number = 0; number < 150; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      way.OnSent({number, one.bytes, one.bytes, now_ms, now_ms});
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, now_ms + 40 + one.jitter_ms * (number % 2));
      if (number % 15 != 14) continue;
      const bool is_less = way.State(now_ms).limit_kbps > 0;
      const double lost = number < 30 ? one.lost_at_first : one.lost;
      way.OnLoss(is_less ? one.lost_of_less : lost, 300, now_ms + 50);
      tried = std::max(tried, way.State(now_ms).limit_kbps);
      if (is_less) break;
    }
    EXPECT_EQ(tried, one.tried) << one.name;
    EXPECT_EQ(way.State(11000).limit_kbps, one.limit) << one.name;
  }
}

// What the standstill has held up is reported at once. If that passed for jitter, the way would
// stay full.
TEST(WayMeter, ANarrowWayShowsThatItIsFullAlsoAfterAStandstill) {
  for (const int64_t stood_still_ms : {0, 2000}) {
    WayMeter way;
    way.OnSent({0, 2000, 2000, 1000, 1150});
    way.OnReported(
        1, [](uint32_t) { return true; }, 1190);
    for (uint32_t number = 1; number < 16; ++number) {
      const int64_t now_ms = 1200 + 250 * int64_t{number};
      way.OnSent({number, 100, 100, now_ms, now_ms});
      const int64_t late_ms = number > 10 ? 100 : 0;
      way.OnReported(
          number + 1, [](uint32_t) { return true; },
          std::max(now_ms + 40 + late_ms, 1450 + stood_still_ms));
    }
    way.OnLoss(0.3, 50, 5150);
    EXPECT_EQ(way.State(5150).limit_kbps, 45) << stood_still_ms;
  }
}

// A longer way and one that stood still make reports late, too, but not later and later.
TEST(WayMeter, PicturesWaitWhileAQueueGrows) {
  for (const int64_t grows_ms : {0, 80}) {
    WayMeter way;
    int64_t reported_ms = 0;
    for (uint32_t number = 0; number < 15; ++number) {
      const int64_t now_ms = 1000 + 100 * int64_t{number};
      const int64_t late_ms = number < 12 ? 0 : 150 + grows_ms * (number - 12);
      way.OnSent({number, 1000, 1000, now_ms, now_ms});
      reported_ms = now_ms + 40 + late_ms;
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, reported_ms);
    }
    EXPECT_EQ(way.State(reported_ms).drained_ms > reported_ms, grows_ms > 0);
  }
}

// Slower pictures alone would leave it full for seconds.
TEST(WayMeter, PicturesWaitForAQueueThatIsNearlyFullOnANarrowWay) {
  for (const int64_t late_ms : {120, 300}) {
    WayMeter way;
    way.OnSent({0, 2000, 2000, 1000, 1150});
    int64_t now_ms = 1190;
    for (uint32_t number = 1; number < 8; ++number) {
      way.OnReported(
          number, [](uint32_t) { return true; }, now_ms);
      way.OnSent({number, 300, 300, now_ms, now_ms});
      now_ms += 40 + late_ms;
    }
    way.OnReported(
        8, [](uint32_t) { return true; }, now_ms);
    EXPECT_EQ(way.State(now_ms).drained_ms > now_ms, late_ms == 300);
  }
}

// What it tells of the width holds at once; pictures then wait until the queue has passed. Where
// much gets lost little comes, too, and only a long queue is one. A page that stands still makes
// none: the way has become longer.
TEST(WayMeter, FollowsAReceiverWhoSeesAQueueGrow) {
  const struct {
    int32_t kbps;
    int64_t grown_ms;
    uint32_t lost_every;  // picture
    int32_t limit;
    size_t bytes = 4500;  // of each picture
  } cases[] = {{300, 60, 100, 270}, {300, 10, 100, 0}, {5000, 200, 100, 0}, {0, 200, 100, 20},
               {100, 60, 100, 90},  {100, 60, 3, 0},   {100, 250, 3, 90},   {10, 200, 100, 0, 90}};
  for (const auto& one : cases) {
    WayMeter way;
    for (uint32_t number = 0; number < 12; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      way.OnSent({number, one.bytes, one.bytes, now_ms, now_ms});
      if (number >= 9) continue;
      way.OnReported(
          number + 1, [&](uint32_t picture) { return picture % one.lost_every != 1; }, now_ms + 40);
    }
    way.OnGrowingQueue(one.kbps, one.grown_ms, 1800);
    EXPECT_EQ(way.State(1800).limit_kbps, one.limit) << one.kbps << ", " << one.grown_ms;
    EXPECT_EQ(way.State(1800).drained_ms > 1900, one.limit > 0) << one.kbps << ", " << one.grown_ms;
  }
}

// Each report comes while it is still leaving, and later than the one before.
TEST(WayMeter, ALargePictureThatLeavesSlowlyIsNoQueue) {
  for (const int32_t kbps : {200, 120}) {  // as much as leaves, and less
    WayMeter way;
    for (uint32_t number = 0; number < 9; ++number) {
      const int64_t now_ms = 1000 + 66 * int64_t{number};
      way.OnSent({number, 4500, 4500, now_ms, now_ms});
      way.OnReported(
          number + 1, [](uint32_t) { return true; }, now_ms + 40);
    }
    way.OnSent({9, 80000, 80000, 1600, 4800});
    way.OnGrowingQueue(kbps, 1000, 3000);
    EXPECT_EQ(way.State(3000).limit_kbps, kbps == 200 ? 0 : 108);
  }
}

// Pages of text, each as fast as the ones before allow. One that left slower shows nothing new.
TEST(WayWidth, LargePicturesFindIt) {
  for (const double way_kbps : {300, 1000, 3000}) {
    WayWidth width;
    const auto pass = [&](double kbps) {
      constexpr size_t kBytes = 80000;
      const auto leaving_ms = static_cast<int64_t>(8 * kBytes / kbps);
      width.OnPassed({1, kBytes, kBytes, 0, leaving_ms}, 8 * kBytes / std::min(kbps, way_kbps));
    };
    pass(100);
    for (int i = 0; i < 12; ++i) pass(0.9 * width.Kbps());
    EXPECT_GT(width.Kbps(), 0.9 * way_kbps);
    EXPECT_LT(width.Kbps(), 1.6 * way_kbps);
    const int32_t found = width.Kbps();
    pass(40);
    EXPECT_EQ(width.Kbps(), found);
  }
}

}  // namespace
}  // namespace OrvanRTC
