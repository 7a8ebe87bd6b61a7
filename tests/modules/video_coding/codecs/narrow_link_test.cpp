// What the users of a video call see and hear over the table of ways. SHOW_WAYS=rows prints the
// figures, SHOW_WAYS=seconds what each one got in each second, WAY=... gives everybody another way
// (see ReadWay), and SEED=1, 2, ... draws other jitter and losses.
#include <gtest/gtest.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "tests/modules/video_coding/codecs/random_ways.h"
#include "tests/modules/video_coding/codecs/way_cases.h"

namespace OrvanRTC {
namespace {

// Such as WAY=1000,20,0,0;20:50;40:1000 (from s: kbit/s, delay ms, jitter ms, loss percent).
std::vector<Stretch> ReadWay(const char* text) {
  std::vector<Stretch> way;
  std::istringstream list(text);
  for (std::string item; std::getline(list, item, ';');) {
    // What an item leaves out stays at the defaults of Stretch, not at the values of the stretch
    // before it: "20:50" begins at 20 s with 50 kbit/s, and again has 20 ms of delay, no jitter
    // and no loss.
    Stretch& stretch = way.emplace_back();
    const size_t colon = item.find(':');
    // stod stops at the colon, so it reads just the time. An item without a colon begins at 0 s.
    if (colon != std::string::npos) stretch.from_s = std::stod(item);
    sscanf(item.c_str() + (colon == std::string::npos ? 0 : colon + 1), "%lf,%lf,%lf,%lf",
           &stretch.kbps, &stretch.delay_ms, &stretch.jitter_ms, &stretch.loss_percent);
  }
  return way;
}

// The same fields, filled with what was reached by the pair that has it worst.
Figures Measure(CallOnWays& call, const Figures& wanted, VideoCodecType codec) {
  const double length_s = wanted.to_s - wanted.from_s;
  // Each figure starts at its best value, so that the min and max below can only make it worse,
  // pair by pair. Where no pair counts, these values remain.
  Figures got = {.pictures = 100,
                 .large_pictures = 100,
                 .still_s = 0,
                 .first_s = 0,
                 .again_s = 0,
                 .window = 100,
                 .kbps = 100000,
                 .voice_lost = 0,
                 .voice_late_ms = 0,
                 .sent_kbps = 0};
  for (const auto& [viewer, unused] : call.members) {
    for (const auto& [of, sender] : call.members) {
      // A viewer or sender of 0 in the row means everybody. Pairs whose sender has made no key
      // picture are left out, or somebody without a camera would pull all figures to their worst.
      if (viewer == of || (wanted.viewer != 0 && viewer != wanted.viewer) ||
          (wanted.of != 0 && of != wanted.of) || sender->key_pictures_ms.empty()) {
        continue;
      }
      const Seen& seen = call.What(viewer, of);
      const Seen::Second sum = seen.Sum(wanted.from_s, wanted.to_s);
      // The search needs the times in ascending order. With from_s = 10 and a picture shown at
      // 10400 ms, first_s is 0.4; if none follows, the whole length counts.
      const auto first = std::ranges::lower_bound(seen.shown_ms, 1000 * wanted.from_s);
      const double first_s =
          first == seen.shown_ms.end() ? length_s : *first / 1000 - wanted.from_s;
      got.pictures = std::min(got.pictures, sum.shown / length_s);
      got.large_pictures = std::min(got.large_pictures, sum.large / length_s);
      got.still_s = std::max(got.still_s, seen.LongestStillS(wanted.from_s, wanted.to_s));
      got.first_s = std::max(got.first_s, first_s);
      got.again_s = std::max(got.again_s, seen.AgainAfterS(wanted.from_s, wanted.to_s,
                                                           codec == kVideoCodecVP8 ? 12 : 13));
      // Here and below, the max with 1 keeps an empty stretch of time from dividing by zero.
      got.window = std::min(got.window, sum.sharp / std::max(sum.looks, 1));
      got.kbps = std::min(got.kbps, static_cast<double>(8 * sum.bytes) / 1000 / length_s);
      got.voice_lost = std::max(got.voice_lost, 100.0 * sum.voice_lost / std::max(sum.voice, 1));
      // Lateness is averaged over the voice that came, as what was lost has no arrival: of 50 with
      // 10 lost, the sum is divided by 40.
      got.voice_late_ms =
          std::max(got.voice_late_ms, sum.voice_late_ms / std::max(sum.voice - sum.voice_lost, 1));
    }
  }
  // What is sent is counted for member 1 alone, whichever pair the row asks for. The keys are
  // seconds of the clock, so the start of the call is taken off before they are compared; to_s
  // itself no longer belongs to the span.
  for (const auto& [clock_s, bytes] : call.members.at(1)->sent_bytes) {
    const auto s = static_cast<double>(clock_s - CallOnWays::kStartMs / 1000);
    if (s < wanted.from_s || s >= wanted.to_s) continue;
    got.sent_kbps += static_cast<double>(8 * bytes) / 1000 / length_s;
  }
  // Within one run both are the same. They part in the test, which averages pictures over the runs
  // but keeps the lowest worst_pictures.
  got.worst_pictures = got.pictures;
  return got;
}

// One figure that the row has a limit for.
struct Limit {
  const char* name;
  // A pointer to the member lets the same loop add up, check and print whichever figure it is.
  double Figures::*field;
  // True if the figure must reach the limit, false if it must not exceed it.
  bool is_least;
  int digits;
};
// The test also adds up the runs by this table: a measured field that is missing here would keep
// the value of the first run and never be checked.
constexpr Limit kLimits[] = {
    {"pictures", &Figures::pictures, true, 1},
    {"worst", &Figures::worst_pictures, true, 1},
    {"large", &Figures::large_pictures, true, 1},
    {"still s", &Figures::still_s, false, 1},
    {"first s", &Figures::first_s, false, 2},
    {"again s", &Figures::again_s, false, 1},
    {"window dB", &Figures::window, true, 1},
    {"kbit/s", &Figures::kbps, true, 0},
    {"share", &Figures::share, true, 2},
    {"voice lost %", &Figures::voice_lost, false, 1},
    {"voice late ms", &Figures::voice_late_ms, false, 0},
    {"sent kbit/s", &Figures::sent_kbps, false, 0},
};

class NarrowLink : public testing::TestWithParam<std::tuple<VideoCodecType, WayCase>> {};

// Plays the row's call as often as it has runs, adds up what Measure finds for each span of time,
// and compares the averages with the limits only after the last run.
TEST_P(NarrowLink, PicturesComeThrough) {
  const auto& [codec, row] = GetParam();
  const char* const shown = getenv("SHOW_WAYS");
  std::vector<Figures> reached(row.figures.size());
  for (unsigned run = 0; run < row.runs; ++run) {
    const int width = row.page_s ? row.page_width : 640;
    CallOnWays call(codec, width, width * 9 / 16);
    call.page_s = row.page_s;
    // Keeps the seeds of different SEEDs apart: with three runs, SEED=1 uses 3, 4 and 5, and
    // SEED=2 goes on with 6.
    call.seed = Seed() * row.runs + run;
    const char* const tried_way = getenv("WAY");
    // Users count from 1, because 0 stands for everybody in the figures and Measure looks for
    // member 1.
    for (uint32_t uid = 1; uid <= row.ways.size(); ++uid) {
      call.scenes[uid] = row.scene;
      call.Join(uid, tried_way ? ReadWay(tried_way) : row.ways[uid - 1], uid <= row.cameras);
    }
    for (const WayCase::Event& event : row.events) {
      call.RunUntil(event.at_s);
      event.happens(call);
    }
    // The last figures of a row set how long the call lasts, so they should be the ones that end
    // latest, and a row needs at least one.
    call.RunUntil(row.figures.back().to_s);
    if (shown && std::string(shown) == "seconds") ShowSeconds(call);

    for (size_t i = 0; i < reached.size(); ++i) {
      const Figures got = Measure(call, row.figures[i], codec);
      Figures& sum = reached[i];
      // The first run is copied and not added, because the defaults of Figures mean "not asked"
      // and have no place in a sum.
      if (run == 0) {
        sum = got;
        continue;
      }
      // Taken before the loop, which adds up this field like the others and would spoil it. Runs
      // with 12 and 9 pictures give a sum of 21, thus 10.5 on average, and a worst of 9.
      const double worst = std::min(sum.worst_pictures, got.worst_pictures);
      for (const Limit& limit : kLimits) sum.*limit.field += got.*limit.field;
      sum.worst_pictures = worst;
    }
    if (codec == kVideoCodecVP8) {
      // Checked in each run by itself, not on average.
      EXPECT_LE(call.members[1]->key_pictures_ms.size(), row.vp8_key_pictures);
    }
  }
  for (size_t i = 0; i < reached.size(); ++i) {
    Figures wanted = row.figures[i];
    if (codec == kVideoCodecVP8) {
      // VP8 may show fewer pictures: a limit of 14 falls to 10 if vp8_pictures is 10, while one of
      // 8 stays.
      for (double* const pictures :
           {&wanted.pictures, &wanted.worst_pictures, &wanted.large_pictures}) {
        *pictures = std::min(*pictures, wanted.vp8_pictures);
      }
    }
    for (const Limit& limit : kLimits) {
      const double asked = wanted.*limit.field;
      // A field still at its default was not asked for. A row therefore cannot ask for exactly the
      // default value.
      if (asked == Figures().*limit.field) continue;
      double got = reached[i].*limit.field;
      if (limit.field != &Figures::worst_pictures) got /= row.runs;
      // The share is the rate relative to the row's first figures, which thus serve as the measure
      // for the others. Both rates are sums over the same runs, so their number cancels out.
      if (limit.field == &Figures::share) got = reached[i].kbps / reached[0].kbps;
      const bool good = limit.is_least ? got >= asked : got <= asked;
      EXPECT_TRUE(good) << limit.name << " from " << wanted.from_s << " to " << wanted.to_s
                        << " s: " << got << ", asked " << asked;
      if (!shown) continue;
      // An exclamation mark after the figure shows that it missed its limit.
      printf("way|%s|%s|%g-%g s|%s|%.*f%s|%s%.*f\n", codec == kVideoCodecVP8 ? "VP8" : "H264",
             row.name, wanted.from_s, wanted.to_s, limit.name, limit.digits, got, good ? "" : "!",
             limit.is_least ? ">=" : "<=", limit.digits, asked);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Codecs, NarrowLink,
                         testing::Combine(testing::Values(kVideoCodecH264, kVideoCodecVP8),
                                          testing::ValuesIn(kWayCases)),
                         [](const auto& one) {
                           // The codec and the row's name make up the test's name, so names of
                           // rows must differ and consist of what GoogleTest accepts in a name.
                           const char* codec =
                               std::get<0>(one.param) == kVideoCodecVP8 ? "VP8" : "H264";
                           return std::string(codec) + std::get<1>(one.param).name;
                         });

// A call of a minute over one of the random ways. Whoever has it worse gets at least, and at most,
// so much: only a fault reaches these limits. How good calls are, "./run ways" tells.
struct RandomCall {
  uint32_t way;
  VideoCodecType codec;
  WayFigures limits;
};
// GoogleTest finds this by the namespace of RandomCall, and prints the number of the way instead
// of the bytes of the struct.
void PrintTo(const RandomCall& call, std::ostream* out) { *out << "way " << call.way; }

class RandomWays : public testing::TestWithParam<RandomCall> {};

TEST_P(RandomWays, HaveNoLastingTrouble) {
  constexpr double kLengthS = 60;
  const auto& [way, codec, limits] = GetParam();
  CallOnRandomWay(way, codec, 2, kLengthS, [&](CallOnWays& call) {
    for (const uint32_t viewer : {1, 2}) {
      SCOPED_TRACE(RandomWayDrawer(way, viewer).Draw(kLengthS).text);
      // With users 1 and 2, 3 - viewer is the other one, so each direction is held to the same
      // limits.
      const WayFigures got = FiguresOf(call.What(viewer, 3 - viewer), kLengthS);
      EXPECT_GE(got.pictures, limits.pictures);
      EXPECT_GE(got.window, limits.window);
      EXPECT_LE(got.still_s, limits.still_s);
      EXPECT_LE(got.voice_lost, limits.voice_lost);
    }
  });
}

// Pictures and window are lower limits, still_s and voice_lost upper ones. Each way is tried with
// one codec, even numbers with H264 and odd ones with VP8.
constexpr RandomCall kRandomCalls[] = {
    {0, kVideoCodecH264, {.pictures = 5.5, .window = 32, .still_s = 5, .voice_lost = 9}},
    {1, kVideoCodecVP8, {.pictures = 5.5, .window = 20, .still_s = 6, .voice_lost = 20}},
    {2, kVideoCodecH264, {.pictures = 9, .window = 25, .still_s = 4, .voice_lost = 9}},
    {3, kVideoCodecVP8, {.pictures = 7, .window = 27, .still_s = 5, .voice_lost = 14}},
    {4, kVideoCodecH264, {.pictures = 6, .window = 21.5, .still_s = 4, .voice_lost = 6}},
    {5, kVideoCodecVP8, {.pictures = 9, .window = 21, .still_s = 7, .voice_lost = 11}},
    {6, kVideoCodecH264, {.pictures = 4, .window = 31, .still_s = 15, .voice_lost = 19}},
    {7, kVideoCodecVP8, {.pictures = 6.5, .window = 19, .still_s = 5, .voice_lost = 7}},
    {8, kVideoCodecH264, {.pictures = 9, .window = 20, .still_s = 5, .voice_lost = 18}},
    {9, kVideoCodecVP8, {.pictures = 8, .window = 34, .still_s = 8, .voice_lost = 15}},
    {10, kVideoCodecH264, {.pictures = 6.5, .window = 21.5, .still_s = 5, .voice_lost = 8}},
    {11, kVideoCodecVP8, {.pictures = 2, .window = 15.5, .still_s = 9, .voice_lost = 18}},
};
// The name is the number of the way alone, so a way can stand in the table only once.
INSTANTIATE_TEST_SUITE_P(Dozen, RandomWays, testing::ValuesIn(kRandomCalls),
                         [](const auto& one) { return std::to_string(one.param.way); });

}  // namespace
}  // namespace OrvanRTC
