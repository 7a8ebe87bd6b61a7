// What the receivers of a video call see and hear over ways that are narrow, that change, or that
// one of several users has. SHOW_WAYS=rows prints the figures, SHOW_WAYS=seconds what each receiver
// got in each second, WAY=... gives the first one another way (see ReadWay), and SEED=1, 2, ...
// draws other jitter and losses.
#include <gtest/gtest.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <ostream>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "tests/modules/video_coding/codecs/call_on_ways.h"

namespace OrvanRTC {
namespace {

// What a receiver gets between two moments of the call, in s.
struct Figures {
  double from_s = 0;
  double to_s = 0;
  double pictures = 0;          // a second, at least
  double still_s = 100;         // at most
  double kbps = 0;              // of the pictures, at least
  double voice_lost = 100;      // percent, at most
  double voice_late_ms = 1000;  // on average, at most
  double sent_kbps = 100000;    // of both streams, at most
  uint32_t receiver = 1;
};

struct Case {
  const char* name;
  std::vector<std::vector<Stretch>> ways;  // of receivers 1, 2, ...
  std::vector<Figures> figures;            // the call ends with the last of them
  struct Event {
    double at_s;
    std::function<void(CallOnWays&)> happens;
  };
  std::vector<Event> events = {};
  size_t vp8_key_pictures = 1000;  // at most
  int page_s = 0;                  // 1280x720 pages of text, for so long each
};

void PrintTo(const Case& row, std::ostream* out) { *out << row.name; }

const std::vector<Stretch> kFree = {{}};

// Somebody's reports, ten a second, say anything.
std::vector<Case::Event> Lies(uint32_t uid, double end_s) {
  std::vector<Case::Event> events;
  for (int i = 0; i < 10 * end_s; ++i) {
    events.push_back({i / 10.0, [uid, i](CallOnWays& call) {
                        std::minstd_rand random(static_cast<unsigned>(i + 1));
                        Bytes message = {0xAA, 0xAA, kMessageGoodBadPictures, 9, 0, 16, 0, 0};
                        if (i % 5 == 0) message = {0xAA, 0xAA, kMessageIntraRequest, 0, 0};
                        if (i % 5 == 1) message = {0xAA, 0xAA, kMessageNetworkStatistics, 18, 0};
                        while (message.size() < 23) message.push_back(random() >> 8 & 0xFF);
                        call.receivers[uid]->manager->OnReceivedBackChannelData(message);
                      }});
  }
  return events;
}

const Case kCases[] = {
    {"BeginsAt60",
     {{{.kbps = 60}}},
     {{.to_s = 2, .pictures = 1, .voice_lost = 15},
      {.from_s = 5, .to_s = 30, .pictures = 4, .voice_lost = 15, .voice_late_ms = 250},
      {.from_s = 20, .to_s = 30, .voice_lost = 3, .voice_late_ms = 250}}},
    {"BeginsAt100",
     {{{.kbps = 100}}},
     {{.to_s = 2, .pictures = 0.5},
      {.from_s = 5, .to_s = 30, .pictures = 5.2, .voice_lost = 3, .voice_late_ms = 250}},
     {},
     4},
    {"PagesOfText",
     {{{.kbps = 400}}},
     {{.to_s = 4, .pictures = 0.25, .voice_lost = 3},
      {.from_s = 12, .to_s = 36, .pictures = 4, .still_s = 5, .voice_lost = 3}},
     {},
     1000,
     12},
    {"NarrowForAWhile",
     {{{.kbps = 1000}, {.from_s = 10, .kbps = 50}, {.from_s = 25, .kbps = 1000}}},
     {{.from_s = 6, .to_s = 10, .kbps = 250},
      {.from_s = 10, .to_s = 25, .still_s = 3},
      {.from_s = 37, .to_s = 40, .kbps = 320}}},
    {"LongerRoundTrip",
     {{{}, {.from_s = 8, .delay_ms = 220}}},
     {{.from_s = 18, .to_s = 25, .pictures = 14, .kbps = 270}}},
    {"OnePause",
     {{{}, {.from_s = 10, .stands_still = true}, {.from_s = 10.6}}},
     {{.from_s = 6, .to_s = 10, .kbps = 250}, {.from_s = 14, .to_s = 16, .kbps = 270}}},
    {"LongerThanAtFirst",
     {{{},
       {.from_s = 5, .delay_ms = 70},
       {.from_s = 10, .kbps = 300, .delay_ms = 70},
       {.from_s = 25, .delay_ms = 70}}},
     {{.from_s = 47, .to_s = 50, .kbps = 400}}},
    {"Jitter100", {{{.jitter_ms = 100}}}, {{.from_s = 5, .to_s = 20, .pictures = 14, .kbps = 300}}},
    {"Jitter300", {{{.jitter_ms = 300}}}, {{.from_s = 5, .to_s = 30, .pictures = 9}}},
    {"Jitter400", {{{.jitter_ms = 400}}}, {{.from_s = 5, .to_s = 30, .pictures = 7}}},
    {"Loss20",
     {{{.loss_percent = 20}}},
     {{.from_s = 5, .to_s = 30, .pictures = 11.5, .still_s = 1.5}}},
    {"OneOfThreeGetsNothing",
     {kFree, kFree, kFree},
     {{.from_s = 3, .to_s = 15, .pictures = 14},
      {.from_s = 3, .to_s = 15, .pictures = 14, .receiver = 2}},
     {{0, [](CallOnWays& call) { call.receivers[3]->gets_nothing = true; }}}},
    {"OneOfThreeReportsNothing",
     {kFree, kFree, kFree},
     {{.from_s = 3, .to_s = 15, .pictures = 14},
      {.from_s = 3, .to_s = 15, .pictures = 14, .receiver = 2}},
     {{0, [](CallOnWays& call) { call.receivers[3]->reports_nothing = true; }}}},
    {"OneOfThreeHas100",
     {kFree, kFree, {{.kbps = 100}}},
     {{.from_s = 5, .to_s = 30, .pictures = 14},
      {.from_s = 5, .to_s = 30, .pictures = 14, .receiver = 2}}},
    {"OneOfThreeLies",
     {kFree, kFree, kFree},
     {{.from_s = 3, .to_s = 15, .pictures = 14},
      {.from_s = 3, .to_s = 15, .pictures = 14, .receiver = 2}},
     Lies(3, 15)},
    {"SomebodyRecords",
     {kFree, kFree},
     {{.from_s = 5, .to_s = 20, .pictures = 14, .kbps = 350}},
     {{0, [](CallOnWays& call) { call.receivers[2]->Record(); }},
      {10, [](CallOnWays& call) { call.receivers[2]->AskForKeyFrame(); }}}},
    {"BackUnderANewId",
     {kFree, kFree},
     {{.from_s = 8, .to_s = 20, .pictures = 14, .still_s = 0.5}},
     {{10, [](CallOnWays& call) { call.receivers[2]->gets_nothing = true; }},
      {11, [](CallOnWays& call) { call.Join(3, kFree); }},
      {14, [](CallOnWays& call) { call.Leave(2); }}}},
    {"NewSize",
     {kFree},
     {{.from_s = 11, .to_s = 14, .pictures = 14}},
     {{10, [](CallOnWays& call) { call.StartEncoder(); }}}},
    {"OneTakesTheSmallStream",
     {kFree, kFree},
     {{.from_s = 11, .to_s = 14, .pictures = 14}},
     {{10, [](CallOnWays& call) { call.AskForStream(2, 1); }}}},
    {"SmallStreamLoses5",
     {{{.loss_percent = 5}}},
     {{.from_s = 5, .to_s = 40, .still_s = 1}},
     {{0, [](CallOnWays& call) { call.AskForStream(1, 1); }}}},
    {"AllTakeTheSmallStream",
     {kFree, kFree},
     {{.from_s = 12, .to_s = 32, .pictures = 6, .sent_kbps = 62}},
     {{10, [](CallOnWays& call) { call.AskForStream(1, 1); }},
      {10, [](CallOnWays& call) { call.AskForStream(2, 1); }}}},
    {"OneReturnsToTheLargeStream",
     {kFree, kFree},
     {{.from_s = 16, .to_s = 20, .pictures = 14}},
     {{5, [](CallOnWays& call) { call.AskForStream(1, 1); }},
      {5, [](CallOnWays& call) { call.AskForStream(2, 1); }},
      {15, [](CallOnWays& call) { call.AskForStream(1, 0); }}}},
};

// Of receiver 1, such as WAY=1000,20,0,0;20:50;40:1000 (from s: kbit/s, delay ms, jitter ms, loss
// percent).
std::vector<Stretch> ReadWay(const char* text) {
  std::vector<Stretch> way;
  std::istringstream list(text);
  for (std::string item; std::getline(list, item, ';');) {
    Stretch& stretch = way.emplace_back();
    const size_t colon = item.find(':');
    if (colon != std::string::npos) stretch.from_s = std::stod(item);
    sscanf(item.c_str() + (colon == std::string::npos ? 0 : colon + 1), "%lf,%lf,%lf,%lf",
           &stretch.kbps, &stretch.delay_ms, &stretch.jitter_ms, &stretch.loss_percent);
  }
  return way;
}

void Show(const CallOnWays& call) {
  for (const auto& [uid, receiver] : call.receivers) {
    printf("receiver %u\n   s pictures   dB kbit/s  sent  key  voice lost %%, late ms\n", uid);
    for (size_t s = 0; s < receiver->seconds.size(); ++s) {
      const CallOnWays::Second& second = receiver->seconds[s];
      const auto keys = std::ranges::count_if(
          call.key_pictures_s, [s](double at_s) { return static_cast<size_t>(at_s) == s; });
      printf("%4zu %8d %4.0f %6zu %5zu %4td %7d %7.0f\n", s, second.shown,
             second.psnr / std::max(second.shown, 1), second.bytes * 8 / 1000,
             s < call.sent_bytes.size() ? call.sent_bytes[s] * 8 / 1000 : 0, keys,
             100 * second.voice_lost / std::max(second.voice, 1),
             second.voice_late_ms / std::max(second.voice - second.voice_lost, 1));
    }
  }
}

class NarrowLink : public testing::TestWithParam<std::tuple<VideoCodecType, Case>> {};

TEST_P(NarrowLink, PicturesComeThrough) {
  const auto& [codec, row] = GetParam();
  CallOnWays call(codec, row.page_s ? 1280 : 640, row.page_s ? 720 : 360);
  call.page_s = row.page_s;
  if (const char* const seed = getenv("SEED")) call.seed = static_cast<unsigned>(atoi(seed));
  const char* const tried_way = getenv("WAY");
  for (uint32_t i = 0; i < row.ways.size(); ++i) {
    call.Join(i + 1, tried_way && i == 0 ? ReadWay(tried_way) : row.ways[i]);
  }
  for (const Case::Event& event : row.events) {
    call.RunUntil(event.at_s);
    event.happens(call);
  }
  call.RunUntil(row.figures.back().to_s);
  const char* const shown = getenv("SHOW_WAYS");
  if (shown && std::string(shown) == "seconds") Show(call);

  for (const Figures& wanted : row.figures) {
    const CallOnWays::Receiver& receiver = *call.receivers[wanted.receiver];
    const double length_s = wanted.to_s - wanted.from_s;
    const CallOnWays::Second sum = receiver.Sum(wanted.from_s, wanted.to_s);
    const Figures got = {
        .pictures = sum.shown / length_s,
        .still_s = receiver.LongestStillS(wanted.from_s, wanted.to_s),
        .kbps = static_cast<double>(8 * sum.bytes) / 1000 / length_s,
        .voice_lost = 100.0 * sum.voice_lost / sum.voice,
        .voice_late_ms = sum.voice_late_ms / std::max(sum.voice - sum.voice_lost, 1)};
    // VP8's own control of the rate gives no more than 13.
    const double pictures = std::min(wanted.pictures, codec == kVideoCodecVP8 ? 13.0 : 15.0);
    if (getenv("SHOW_WAYS")) {
      printf(
          "%-5s%-26s%u %4.0f to%3.0f s: %4.1f a second (%4.1f), still %4.1f s (%3.0f), %3.0f "
          "kbit/s (%3.0f), %2.0f dB, voice -%2.0f %% (%3.0f) %3.0f ms (%4.0f), %zu keys\n",
          codec == kVideoCodecVP8 ? "VP8" : "H264", row.name, wanted.receiver, wanted.from_s,
          wanted.to_s, got.pictures, pictures, got.still_s, wanted.still_s, got.kbps, wanted.kbps,
          sum.psnr / std::max(sum.shown, 1), got.voice_lost, wanted.voice_lost, got.voice_late_ms,
          wanted.voice_late_ms, call.key_pictures_s.size());
    }
    SCOPED_TRACE(testing::Message() << "receiver " << wanted.receiver << " from " << wanted.from_s
                                    << " to " << wanted.to_s << " s");
    EXPECT_GE(got.pictures, pictures);
    EXPECT_LE(got.still_s, wanted.still_s);
    EXPECT_GE(got.kbps, wanted.kbps);
    size_t sent_bytes = 0;
    for (auto s = static_cast<size_t>(wanted.from_s); s < call.sent_bytes.size(); ++s) {
      sent_bytes += s < wanted.to_s ? call.sent_bytes[s] : 0;
    }
    EXPECT_LE(static_cast<double>(8 * sent_bytes) / 1000 / length_s, wanted.sent_kbps);
    EXPECT_LE(got.voice_lost, wanted.voice_lost);
    EXPECT_LE(got.voice_late_ms, wanted.voice_late_ms);
  }
  if (codec == kVideoCodecVP8) {
    EXPECT_LE(call.key_pictures_s.size(), row.vp8_key_pictures);
  }
}

INSTANTIATE_TEST_SUITE_P(Codecs, NarrowLink,
                         testing::Combine(testing::Values(kVideoCodecH264, kVideoCodecVP8),
                                          testing::ValuesIn(kCases)),
                         [](const auto& one) {
                           const char* codec =
                               std::get<0>(one.param) == kVideoCodecVP8 ? "VP8" : "H264";
                           return std::string(codec) + std::get<1>(one.param).name;
                         });

}  // namespace
}  // namespace OrvanRTC
