// The table of ways: calls over ways that are narrow, that change or that one of several users has,
// and what their users have to see and hear.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_WAY_CASES_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_WAY_CASES_H_

#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <ostream>
#include <random>
#include <vector>

#include "tests/modules/video_coding/codecs/call_on_ways.h"

namespace OrvanRTC {

// Of what users see and hear of each other between two moments of the call, in s.
struct Figures {
  double from_s = 0;
  double to_s = 0;
  double pictures = 0;          // a second, at least
  double vp8_pictures = 13;     // the same where VP8 gives less; its control of the rate ends here
  double worst_pictures = 0;    // in each single run
  double large_pictures = 0;    // of the main stream
  double still_s = 100;         // at most
  double first_s = 100;         // until the first picture, at most
  double again_s = 100;         // until there are 13 within a second, at most
  double window = 0;            // dB: what stands on the screen against what is filmed, at least
  double kbps = 0;              // of the pictures, at least
  double share = 0;             // of the first figures' kbit/s, at least
  double voice_lost = 100;      // percent, at most
  double voice_late_ms = 1000;  // on average, at most
  double sent_kbps = 100000;    // by user 1, both streams, at most
  uint32_t viewer = 0;          // 0: whoever has it worst
  uint32_t of = 0;
};

struct WayCase {
  const char* name;
  std::vector<std::vector<Stretch>> ways;  // to users 1, 2, ...
  std::vector<Figures> figures;            // the call ends with the last of them
  struct Event {
    double at_s;
    std::function<void(CallOnWays&)> happens;
  };
  std::vector<Event> events = {};
  uint32_t cameras = 100;          // only the first users have one
  size_t vp8_key_pictures = 1000;  // of user 1, at most
  int page_s = 0;                  // pages of text, for so long each
  unsigned runs = 1;               // with other jitter and losses; the figures are averages
  Scene scene = Scene::kFilm;
  int page_width = 1280;
};

inline void PrintTo(const WayCase& row, std::ostream* out) { *out << row.name; }

inline unsigned Seed() {
  const char* const seed = getenv("SEED");
  return seed ? static_cast<unsigned>(atoi(seed)) : 0;
}

inline const std::vector<Stretch> kFree = {{}};

// Both directions of a call between two.
inline std::vector<std::vector<Stretch>> Both(const std::vector<Stretch>& way) {
  return {way, way};
}

inline std::vector<Stretch> ChangingWidths(double end_s) {
  std::minstd_rand random(Seed() + 1);
  std::uniform_real_distribution<> draw(0, 1);
  std::vector<Stretch> way;
  for (double s = 0; s < end_s; s += 1 + 2 * draw(random)) {
    way.push_back({.from_s = s, .kbps = 150 * std::pow(1000.0 / 150, draw(random))});
  }
  return way;
}

// Somebody's reports, ten a second, say anything.
inline std::vector<WayCase::Event> Lies(uint32_t uid, double end_s) {
  std::vector<WayCase::Event> events;
  for (int i = 0; i < 10 * end_s; ++i) {
    events.push_back({i / 10.0, [uid, i](CallOnWays& call) {
                        std::minstd_rand random(static_cast<unsigned>(i + 1));
                        Bytes message = {0xAA, 0xAA, kMessageGoodBadPictures, 9, 0, 16, 0, 0};
                        if (i % 5 == 0) message = {0xAA, 0xAA, kMessageIntraRequest, 0, 0};
                        if (i % 5 == 1) message = {0xAA, 0xAA, kMessageNetworkStatistics, 18, 0};
                        while (message.size() < 23) message.push_back(random() >> 8 & 0xFF);
                        call.As(uid, [&](CallMember& liar) { liar.SendMessage(1, message); });
                      }});
  }
  return events;
}

inline WayCase::Event AskForStream(double at_s, uint32_t uid, int32_t stream) {
  return {at_s, [=](CallOnWays& call) {
            call.As(uid, [=](CallMember& member) { member.AskForStream(1, stream); });
          }};
}
// Ten times a second, at last for the large one.
inline std::vector<WayCase::Event> Wavers(double from_s, double to_s, uint32_t uid) {
  std::vector<WayCase::Event> events;
  const int count = static_cast<int>(10 * (to_s - from_s));
  for (int i = 0; i <= count; ++i) {
    events.push_back(AskForStream(from_s + i / 10.0, uid, (count - i) % 2));
  }
  return events;
}
inline WayCase::Event ShowWindow(double at_s, uint32_t uid, uint32_t of, int height) {
  return {at_s, [=](CallOnWays& call) {
            call.As(uid, [=](CallMember& member) { member.ShowWindow(of, height); });
          }};
}
// Everybody sees user 1 in a large window, user 1 the second one, and the others in small ones.
inline std::vector<WayCase::Event> OneLargeWindow(uint32_t users) {
  std::vector<WayCase::Event> events;
  for (uint32_t uid = 1; uid <= users; ++uid) {
    for (uint32_t of = 2; of <= users; ++of) {
      if (uid != of && (uid > 1 || of > 2)) events.push_back(ShowWindow(0, uid, of, 180));
    }
  }
  return events;
}
// Everybody sees all others in small ones.
inline std::vector<WayCase::Event> SmallWindows(uint32_t users) {
  std::vector<WayCase::Event> events = OneLargeWindow(users);
  for (uint32_t uid = 1; uid <= users; ++uid) {
    events.push_back(ShowWindow(0, uid, uid == 1 ? 2 : 1, 180));
  }
  return events;
}
inline WayCase::Event ShowScene(double at_s, uint32_t users, Scene scene) {
  return {at_s, [=](CallOnWays& call) {
            for (uint32_t uid = 1; uid <= users; ++uid) call.scenes[uid] = scene;
          }};
}
// User 1 a page that he types on, in a large window; the others' cameras stand in small ones.
inline std::vector<WayCase::Event> OneSharesAPage(uint32_t users) {
  std::vector<WayCase::Event> events = OneLargeWindow(users);
  events.push_back(ShowScene(0, users, Scene::kPerson));
  events.push_back(ShowScene(0, 1, Scene::kPage));
  return events;
}
inline WayCase::Event Leaves(double at_s, uint32_t uid) {
  return {at_s, [=](CallOnWays& call) { call.Leave(uid); }};
}
inline WayCase::Event Joins(double at_s, uint32_t uid, bool films = true, bool speaks = true) {
  return {at_s, [=](CallOnWays& call) { call.Join(uid, kFree, films).is_muted = !speaks; }};
}
inline WayCase::Event JoinsWithoutAWindow(double at_s, uint32_t uid) {
  return {at_s, [=](CallOnWays& call) { call.Join(uid, kFree, false).reports_nothing = true; }};
}
// His window for user 1 is still empty.
inline WayCase::Event AsksForPicture(double at_s, uint32_t uid) {
  return {at_s, [=](CallOnWays& call) {
            call.As(uid, [](CallMember& member) {
              member.SendMessage(1, Bytes{0xAA, 0xAA, kMessageIntraRequest, 0, 0});
            });
          }};
}
// The same engines have another call.
inline WayCase::Event HangUp(double at_s) {
  return {at_s, [](CallOnWays& call) { call.End(); }};
}
inline WayCase::Event CallAgain(double at_s) {
  return {at_s, [](CallOnWays& call) { call.BeginAgain(); }};
}

inline const WayCase kWayCases[] = {
    // --- Narrow from the beginning ---
    {"BeginsAt50", Both({{.kbps = 50}}), {{.to_s = 40, .voice_lost = 6.5}}, {}, 100, 1000, 0, 4},
    {"BeginsAt60",
     Both({{.kbps = 60}}),
     {{.to_s = 2, .pictures = 1, .voice_lost = 15},
      {.to_s = 5, .voice_lost = 6},
      {.from_s = 5, .to_s = 30, .pictures = 4, .voice_lost = 15, .voice_late_ms = 250},
      {.from_s = 20, .to_s = 30, .voice_lost = 3, .voice_late_ms = 250}}},
    {"BeginsAt100",
     Both({{.kbps = 100}}),
     {{.to_s = 2, .pictures = 0.5},
      {.from_s = 5, .to_s = 30, .pictures = 5.2, .voice_lost = 3, .voice_late_ms = 250}},
     {},
     100,
     4},
    {"PagesOfText",
     Both({{.kbps = 400}}),
     {{.to_s = 4, .pictures = 0.25, .voice_lost = 3},
      {.from_s = 12, .to_s = 36, .pictures = 4, .still_s = 5, .voice_lost = 3}},
     {},
     1,
     1000,
     12},
    {"PageAt60",
     Both({{.kbps = 60}}),
     {{.from_s = 10, .to_s = 18, .window = 15, .voice_lost = 20}},
     {},
     100,
     1000,
     0,
     1,
     Scene::kPage},
    {"PageAt90",
     Both({{.kbps = 90}}),
     {{.to_s = 10, .voice_lost = 13}, {.from_s = 4.5, .to_s = 10, .pictures = 8, .vp8_pictures = 8}},
     {},
     100,
     1000,
     0,
     2,
     Scene::kPage},
    // Where a coarser picture adds nothing the way would never seem to have room for a finer one.
    {"PageBegunAt75",
     Both({{.kbps = 75}, {.from_s = 6}}),
     {{.from_s = 15, .to_s = 20, .window = 38}},
     {},
     100,
     1000,
     0,
     1,
     Scene::kPage},
    {"SomebodyTypesAt300",
     Both({{.kbps = 300}}),
     {{.from_s = 5, .to_s = 15, .pictures = 11, .vp8_pictures = 11, .window = 38, .voice_lost = 0.5}},
     {},
     100,
     1000,
     0,
     1,
     Scene::kPage},
    {"SecondCallAt60",
     Both({{}, {.from_s = 5, .kbps = 60}}),
     {{.from_s = 7, .to_s = 12, .pictures = 1, .voice_lost = 6},
      {.from_s = 12, .to_s = 22, .pictures = 4, .voice_lost = 15, .voice_late_ms = 250}},
     {HangUp(5), CallAgain(7)}},
    {"SecondCallAt100",
     Both({{}, {.from_s = 5, .kbps = 100}}),
     {{.from_s = 7, .to_s = 12, .pictures = 1, .voice_lost = 3},
      {.from_s = 12, .to_s = 22, .pictures = 5.2, .voice_lost = 3, .voice_late_ms = 250}},
     {HangUp(5), CallAgain(7)}},

    // --- Narrower and wider ---
    {"NarrowForAWhile",
     Both({{.kbps = 1000}, {.from_s = 10, .kbps = 50}, {.from_s = 25, .kbps = 1000}}),
     {{.from_s = 6, .to_s = 10, .kbps = 250},
      {.from_s = 10, .to_s = 15, .voice_lost = 10},
      {.from_s = 15, .to_s = 25, .voice_lost = 5},
      {.from_s = 10, .to_s = 25, .still_s = 3},
      {.from_s = 37, .to_s = 40, .kbps = 320}}},
    {"40ForAWhile",
     Both({{.kbps = 1000}, {.from_s = 5, .kbps = 40}, {.from_s = 15, .kbps = 1000}}),
     {{.from_s = 25, .to_s = 40, .pictures = 14, .vp8_pictures = 14}}},
    {"27ForAWhile",
     Both({{.kbps = 1000}, {.from_s = 5, .kbps = 27}, {.from_s = 15, .kbps = 1000}}),
     {{.from_s = 25, .to_s = 35, .pictures = 13, .vp8_pictures = 13}}},
    {"40For13s",
     Both({{.kbps = 1000}, {.from_s = 15, .kbps = 40}, {.from_s = 28, .kbps = 1000}}),
     {{.from_s = 38, .to_s = 48, .large_pictures = 14}},
     {},
     100,
     1000,
     0,
     2},
    {"600To300",
     Both({{.kbps = 600}, {.from_s = 10, .kbps = 300}}),
     {{.from_s = 10, .to_s = 15, .pictures = 13, .vp8_pictures = 13, .voice_lost = 0.5}}},
    {"FreeTo300",
     Both({{}, {.from_s = 10, .kbps = 300}}),
     {{.from_s = 10, .to_s = 15, .pictures = 12, .vp8_pictures = 12, .voice_lost = 0.5}}},
    {"300To80",
     Both({{.kbps = 300}, {.from_s = 10, .kbps = 80}}),
     {{.from_s = 10, .to_s = 15, .voice_lost = 10}},
     {},
     100,
     1000,
     0,
     4},
    // From one network to another.
    {"LongerAfterADip",
     Both({{.kbps = 1000}, {.from_s = 10, .kbps = 150}, {.from_s = 13, .kbps = 1000, .delay_ms = 80}}),
     {{.from_s = 13, .to_s = 23, .pictures = 10, .vp8_pictures = 10}},
     {},
     100,
     1000,
     0,
     2},
    // Its queue is full from then on, and reports come sooner than ever.
    {"ShorterAndNarrower",
     Both({{.kbps = 3000, .delay_ms = 200},
           {.from_s = 10, .kbps = 300, .delay_ms = 10, .queue_ms = 60}}),
     {{.from_s = 20, .to_s = 30, .voice_lost = 7}},
     {},
     100,
     1000,
     0,
     4},
    {"ChangingWidths",
     Both(ChangingWidths(40)),
     {{.from_s = 3, .to_s = 40, .pictures = 12, .voice_lost = 0.5, .voice_late_ms = 150}}},
    {"OthersTake500",
     Both({{.kbps = 1000}, {.from_s = 5, .kbps = 1000, .others_kbps = 500}}),
     {{.from_s = 5, .to_s = 20, .pictures = 14, .voice_lost = 0.5, .voice_late_ms = 120}}},
    // The reports of user 2 wait behind it, pictures for him don't.
    {"OneUploads",
     {{{.kbps = 2000, .has_download = true}}, {{.kbps = 300}}},
     {{.from_s = 5,
       .to_s = 30,
       .pictures = 11,
       .vp8_pictures = 11,
       .voice_lost = 0.5,
       .viewer = 2,
       .of = 1}}},
    {"60For5s",
     Both({{.kbps = 1000}, {.from_s = 10, .kbps = 60}, {.from_s = 15, .kbps = 1000}}),
     {{.from_s = 15, .to_s = 40, .again_s = 5}}},
    {"SteadyFlow",
     Both({{.kbps = 400},
           {.from_s = 40, .kbps = 1000},
           {.from_s = 60, .kbps = 240},
           {.from_s = 80, .kbps = 400}}),
     {{.from_s = 60, .to_s = 80, .pictures = 11, .vp8_pictures = 10},
      {.to_s = 100, .voice_lost = 0.5, .voice_late_ms = 100}}},

    // --- Long, with jitter, losses and pauses ---
    {"RoundTrip300", Both({{.delay_ms = 150}}), {{.to_s = 10, .pictures = 13}}},
    {"RoundTrip600", Both({{.delay_ms = 300}}), {{.to_s = 10, .pictures = 11.4}}},
    {"LongerRoundTrip",
     Both({{}, {.from_s = 8, .delay_ms = 220}}),
     {{.from_s = 18, .to_s = 25, .pictures = 14, .kbps = 270}}},
    {.name = "LongerBeforeTheNextPage",
     .ways = {kFree, {{}, {.from_s = 15.4, .delay_ms = 220}}},
     .figures = {{.from_s = 26, .to_s = 40, .pictures = 10, .vp8_pictures = 10}},
     .page_s = 8},
    {.name = "StandstillBeforeTheNextPage",
     .ways = {kFree,
              {{.kbps = 1000},
               {.from_s = 15.4, .kbps = 1000, .stands_still = true},
               {.from_s = 18.4, .kbps = 1000}}},
     .figures = {{.from_s = 32, .to_s = 48, .pictures = 7, .vp8_pictures = 7}},
     .page_s = 8},
    {.name = "OutageBeforeTheNextPage",
     .ways = {kFree,
              {{.kbps = 1000},
               {.from_s = 15.4, .kbps = 1000, .loss_percent = 100},
               {.from_s = 19.4, .kbps = 1000}}},
     .figures = {{.from_s = 40, .to_s = 56, .pictures = 7, .vp8_pictures = 7}},
     .page_s = 8},
    {.name = "PagesOfOneWhoGetsLittle",  // his own way is free
     .ways = {kFree, {{.kbps = 200}}},
     .figures = {{.from_s = 32,
                  .to_s = 48,
                  .pictures = 7,
                  .vp8_pictures = 7,
                  .viewer = 1,
                  .of = 2}},
     .page_s = 8},
    {"LongerThanAtFirst",
     Both({{},
           {.from_s = 5, .delay_ms = 70},
           {.from_s = 10, .kbps = 300, .delay_ms = 70},
           {.from_s = 25, .delay_ms = 70}}),
     {{.from_s = 47, .to_s = 50, .kbps = 400}}},
    {"Jitter100",
     Both({{.jitter_ms = 100}}),
     {{.from_s = 5, .to_s = 20, .pictures = 14, .kbps = 300}}},
    {"Jitter300", Both({{.jitter_ms = 300}}), {{.from_s = 5, .to_s = 30, .pictures = 9}}},
    {"Jitter400", Both({{.jitter_ms = 400}}), {{.from_s = 5, .to_s = 30, .pictures = 6.5}}},
    {"JitterInOrder",  // looks like a queue, but doesn't go when less leaves
     Both({{}, {.from_s = 5, .delay_ms = 20, .jitter_ms = 160, .keeps_order = true}}),
     {{.from_s = 10, .to_s = 20, .pictures = 9.7, .vp8_pictures = 9.7, .kbps = 100}},
     {},
     100,
     1000,
     0,
     8},
    {"LateReports",
     Both({{.late_reports_ms = 100}}),
     {{.from_s = 1, .to_s = 8, .worst_pictures = 14}},
     {},
     100,
     1000,
     0,
     8},
    {"Loss20",
     Both({{.loss_percent = 20}}),
     {{.to_s = 5, .first_s = 0.7},
      {.from_s = 5, .to_s = 20, .pictures = 12, .worst_pictures = 10, .still_s = 1.5}},
     {},
     100,
     1000,
     0,
     6},
    {"Loss30",
     Both({{.loss_percent = 30}}),
     {{.from_s = 5, .to_s = 20, .pictures = 12.5, .vp8_pictures = 12.5, .worst_pictures = 12.4}},
     {},
     100,
     1000,
     0,
     6},
    {"Loss40For3s",
     Both({{}, {.from_s = 8, .loss_percent = 40}, {.from_s = 11}}),
     {{.from_s = 11, .to_s = 20, .again_s = 2}},
     {},
     100,
     1000,
     0,
     3},
    {"OnePause",
     Both({{}, {.from_s = 10, .stands_still = true}, {.from_s = 10.6}}),
     {{.from_s = 6, .to_s = 10, .kbps = 250},
      {.from_s = 13, .to_s = 15, .share = 0.9},
      {.from_s = 14, .to_s = 16, .kbps = 270}}},
    {"NothingFor10s",
     Both({{}, {.from_s = 5, .loss_percent = 100}, {.from_s = 15}}),
     {{.from_s = 15, .to_s = 20, .first_s = 0.8}}},

    // --- Users come and go ---
    {"SomebodyWaits",
     {kFree},
     {{.from_s = 5, .to_s = 9, .pictures = 13, .first_s = 0.3}},
     {Joins(5, 2)}},
    {"BackUnderANewId",
     {kFree, kFree, kFree},
     {{.from_s = 8, .to_s = 20, .pictures = 14, .still_s = 0.5, .viewer = 2, .of = 1}},
     {{10,
       [](CallOnWays& call) {
         call.gets_nothing[3] = call.members[3]->reports_nothing = true;
         call.members[3]->StopCamera();
       }},
      Joins(11, 4),
      Leaves(14, 3)}},
    {"NewSize",
     Both(kFree),
     {{.from_s = 11, .to_s = 14, .pictures = 14, .viewer = 2, .of = 1}},
     {{10,
       [](CallOnWays& call) {
         call.As(1, [](CallMember& member) { member.StartEncoder(); });
       }}}},
    {"GroupBecomesTwo",
     {{{}, {.from_s = 3, .kbps = 150}, {.from_s = 13}}, kFree, kFree},
     {{.from_s = 16, .to_s = 22, .large_pictures = 14, .viewer = 1, .of = 2}},
     {Leaves(15, 3)}},
    {"NextCallAfterNarrowGroup",
     {{{}, {.from_s = 3, .kbps = 150}, {.from_s = 13}}, kFree, kFree},
     {{.from_s = 16, .to_s = 22, .large_pictures = 14, .viewer = 1, .of = 2}},
     {HangUp(13), CallAgain(15)}},

    // --- One of several has a bad way ---
    {"OneOfThreeGetsNothing",
     {kFree, kFree, kFree, kFree},
     {{.from_s = 3, .to_s = 15, .pictures = 14, .viewer = 2, .of = 1},
      {.from_s = 3, .to_s = 15, .pictures = 14, .viewer = 3, .of = 1}},
     {{0, [](CallOnWays& call) { call.gets_nothing[4] = true; }}}},
    {"OneOfThreeReportsNothing",
     {kFree, kFree, kFree, kFree},
     {{.from_s = 3, .to_s = 15, .pictures = 14, .viewer = 2, .of = 1},
      {.from_s = 3, .to_s = 15, .pictures = 14, .viewer = 3, .of = 1}},
     {{0, [](CallOnWays& call) { call.members[4]->reports_nothing = true; }}}},
    {"OneOfThreeHas100",
     {kFree, kFree, kFree, {{.kbps = 100}}},
     {{.from_s = 5, .to_s = 20, .pictures = 14, .viewer = 2, .of = 1},
      {.from_s = 5, .to_s = 20, .pictures = 14, .viewer = 3, .of = 1}},
     {},
     1},
    {"OneOfThreeHas200",
     {kFree, kFree, {{.kbps = 200}}},
     {{.to_s = 5, .voice_lost = 8, .viewer = 3},
      {.to_s = 5, .vp8_pictures = 14, .large_pictures = 14, .first_s = 0.2, .viewer = 1, .of = 2},
      {.from_s = 5, .to_s = 20, .pictures = 4.5, .voice_lost = 3, .viewer = 3},
      {.from_s = 5, .to_s = 20, .vp8_pictures = 14, .large_pictures = 14, .viewer = 1}}},
    // Beside the voices there is room for a picture of each now and then.
    {"OnlyOneTakesSmallStreams",
     {kFree, kFree, kFree, {{.kbps = 100}}},
     {{.from_s = 5, .to_s = 30, .still_s = 10, .voice_lost = 5, .viewer = 4}}},
    // There is hardly room for the voices, and others want small streams, too.
    {"OneOfFourHas100",
     {kFree, kFree, kFree, {{.kbps = 100}}},
     {{.from_s = 5, .to_s = 20, .voice_lost = 13, .viewer = 4},
      {.from_s = 5, .to_s = 20, .pictures = 4, .still_s = 3.5, .viewer = 4, .of = 2},
      {.from_s = 5, .to_s = 20, .pictures = 4.5, .viewer = 2}},
     OneLargeWindow(4)},
    // Others take all pictures of the small streams that he takes.
    {"OneOfFourHas150",
     {kFree, kFree, kFree, {{.kbps = 150}}},
     {{.from_s = 5, .to_s = 25, .pictures = 0.5, .still_s = 6, .voice_lost = 6, .viewer = 4},
      {.from_s = 5, .to_s = 25, .pictures = 5, .viewer = 1}},
     OneLargeWindow(4)},
    {"OneOfFourHas200",
     {kFree, kFree, kFree, {{.kbps = 200}}},
     {{.to_s = 5, .voice_lost = 27, .viewer = 4},
      {.from_s = 5, .to_s = 20, .pictures = 2, .still_s = 1.5, .voice_lost = 2, .viewer = 4},
      {.from_s = 5, .to_s = 20, .vp8_pictures = 14, .large_pictures = 14, .viewer = 2, .of = 1},
      {.from_s = 5, .to_s = 20, .pictures = 3, .viewer = 1}},
     OneLargeWindow(4)},
    // Hardly too narrow for a large stream and two small ones.
    {"OneOfFourHas600",
     {kFree, kFree, kFree, {{.kbps = 600}}},
     {{.from_s = 5, .to_s = 25, .pictures = 4, .still_s = 6, .voice_lost = 5, .viewer = 4}},
     OneLargeWindow(4)},
    // Its queue is too short to look full.
    {"OneOfThreeHas1000AndAShortQueue",
     {kFree, kFree, {{.kbps = 1000, .queue_ms = 100}}},
     {{.from_s = 5, .to_s = 30, .pictures = 6.5, .voice_lost = 4, .viewer = 3}}},
    // Always as full, it seems to be a longer way that loses by chance.
    {"OneOfThreeHas1000AndHardlyAQueue",
     {kFree, kFree, {{.kbps = 1000, .queue_ms = 60}}},
     {{.from_s = 10, .to_s = 50, .pictures = 9, .voice_lost = 10, .viewer = 3}},
     {},
     100,
     1000,
     0,
     4},
    // That looks like a full way.
    {"OneOfThreeHasJitterThenALongerWay",
     {kFree,
      kFree,
      {{}, {.from_s = 8, .jitter_ms = 500}, {.from_s = 16, .delay_ms = 320}}},
     {{.from_s = 26, .to_s = 36, .pictures = 4, .viewer = 3},
      {.from_s = 41, .to_s = 47, .large_pictures = 13, .viewer = 3}}},
    {"OneOfThreePausesAtFirst",
     {kFree, kFree, {{}, {.from_s = 0.2, .stands_still = true}, {.from_s = 0.8}}},
     {{.from_s = 3, .to_s = 7, .large_pictures = 14, .viewer = 3}}},
    // Small streams carry as little as a narrow way.
    {"OneOfFourIsLateFor1s",
     {kFree, kFree, kFree, {{}, {.from_s = 0.5, .delay_ms = 320}, {.from_s = 1.5}}},
     {{.from_s = 4, .to_s = 8, .large_pictures = 13, .viewer = 4, .of = 1}},
     OneLargeWindow(4)},
    // What gets lost by chance must not pass for a full way once that is over.
    {"OneOfThreeLoses7AndHas100For5s",
     {kFree,
      kFree,
      {{.kbps = 3000, .loss_percent = 7},
       {.from_s = 10, .kbps = 100, .loss_percent = 7},
       {.from_s = 15, .kbps = 3000, .loss_percent = 7}}},
     {{.from_s = 25, .to_s = 45, .pictures = 10, .vp8_pictures = 10, .worst_pictures = 6, .viewer = 3}},
     {},
     100,
     1000,
     0,
     4},
    // Nor may what gets lost on a full way pass for chance when the way becomes narrower again.
    {"OneOfThreeHas400Then110",
     {kFree, kFree, {{.kbps = 3000}, {.from_s = 10, .kbps = 400}, {.from_s = 25, .kbps = 110}}},
     {{.from_s = 30, .to_s = 50, .pictures = 2, .vp8_pictures = 2, .voice_lost = 6, .viewer = 3}},
     {},
     100,
     1000,
     0,
     3},
    {"OneOfTwoViewersHas200",
     {kFree, kFree, {{.kbps = 200}}},
     {{.from_s = 8, .to_s = 20, .pictures = 6, .voice_lost = 3, .viewer = 3, .of = 1},
      {.from_s = 5, .to_s = 20, .large_pictures = 14, .viewer = 2, .of = 1}},
     {},
     1},
    // Its key pictures are too large for his queue.
    {"OneOfTwoViewersHas300",
     {kFree, kFree, {{.kbps = 300}}},
     {{.from_s = 20, .to_s = 40, .pictures = 5, .vp8_pictures = 5, .viewer = 3, .of = 1},
      {.from_s = 20, .to_s = 40, .pictures = 12, .vp8_pictures = 10, .viewer = 2, .of = 1}},
     {},
     1,
     1000,
     0,
     1,
     Scene::kPage},
    // He tries the large stream again, of which nothing comes through.
    {"OneOfTwoViewersHas100",
     {kFree, kFree, {{.kbps = 100}}},
     {{.from_s = 30, .to_s = 55, .pictures = 2.5, .vp8_pictures = 2.5, .voice_lost = 6, .viewer = 3, .of = 1}},
     {},
     1,
     1000,
     0,
     1,
     Scene::kPage},
    // All small pictures are too much as well, which shows only with their key pictures.
    {"OneOfThreeHas100OnAPage",
     {kFree, kFree, {{.kbps = 100, .queue_ms = 1000}}},
     {{.from_s = 25, .to_s = 60, .pictures = 0.9, .vp8_pictures = 1.5, .voice_lost = 2, .viewer = 3}},
     {},
     100,
     1000,
     0,
     2,
     Scene::kPage},
    {"OneOfTwoViewersOfAPageHas200",
     {kFree, kFree, {{.kbps = 200}}},
     {{.from_s = 20, .to_s = 40, .pictures = 3, .vp8_pictures = 0, .viewer = 3, .of = 1},
      {.from_s = 20, .to_s = 40, .pictures = 12, .vp8_pictures = 10, .viewer = 2, .of = 1}},
     {},
     1,
     1000,
     0,
     1,
     Scene::kPage},
    // It would need more packets than a picture has.
    {.name = "AVeryLargePage",
     .ways = {kFree, kFree},
     .figures = {{.from_s = 0, .to_s = 16, .still_s = 1.5, .first_s = 1.3, .viewer = 2},
                 {.from_s = 15, .to_s = 16, .window = 24, .viewer = 2},
                 {.from_s = 17, .to_s = 19, .window = 11.5, .viewer = 2}},
     .cameras = 1,
     .page_s = 16,
     .page_width = 3840},
    // Its first picture takes seconds to leave. Whoever reports on it last needs no other one.
    {"OneOfTwoViewersOfALargePageHas300",
     {kFree, kFree, {{.kbps = 300}}},
     {{.from_s = 4, .to_s = 18, .pictures = 6, .vp8_pictures = 6, .viewer = 2, .of = 1}},
     {},
     1,
     1000,
     20},
    // There is room between the large pictures, each of which gets lost. The key pictures of small
    // streams that begin at once would meet again and again.
    {"OneOfThreeHas300AndAShortQueue",
     {kFree, kFree, {{.kbps = 300, .queue_ms = 120}}},
     {{.from_s = 25, .to_s = 55, .pictures = 3, .vp8_pictures = 2, .viewer = 3}},
     {},
     100,
     1000,
     0,
     1,
     Scene::kPage},
    // So little waits there that what gets lost looks like chance.
    {"OneOfFourHas300AndAShortQueue",
     {kFree, kFree, kFree, {{.kbps = 300, .queue_ms = 60}}},
     {{.from_s = 15, .to_s = 45, .pictures = 3, .vp8_pictures = 3, .voice_lost = 10, .viewer = 4}},
     SmallWindows(4),
     100,
     1000,
     0,
     1,
     Scene::kPage},
    // Key pictures overflow it, and are asked for again and again.
    {"OneOfThreeInSmallWindowsHas150AndAShortQueue",
     {{{.kbps = 150, .queue_ms = 60}}, kFree, kFree},
     {{.from_s = 15, .to_s = 45, .pictures = 3, .vp8_pictures = 3, .voice_lost = 12, .viewer = 1}},
     SmallWindows(3),
     100,
     1000,
     0,
     3,
     Scene::kPage},
    // What waits behind a key picture at its sender isn't a queue on the way, which is free again.
    {"OneOfThreeHas250For8s",
     {kFree, {{.kbps = 1000}, {.from_s = 15, .kbps = 250}, {.from_s = 23, .kbps = 1000}}, kFree},
     {{.from_s = 45, .to_s = 65, .large_pictures = 11, .viewer = 2}},
     {},
     100,
     1000,
     0,
     4,
     Scene::kPage},
    // A film is too much, and the way has room for pages again. Both key pictures at once are, too.
    {"OneOfThreeHas1000AndSeesFilmsFor8s",
     {kFree, {{.kbps = 1000}}, kFree},
     {{.from_s = 45, .to_s = 65, .large_pictures = 9, .viewer = 2}},
     {ShowScene(15, 3, Scene::kFilm), ShowScene(23, 3, Scene::kPage)},
     100,
     1000,
     0,
     4,
     Scene::kPage},
    // It can be read only in the large stream, whose first picture has to fit into his queue.
    {"OneOfFourHas600AndSeesAPage",
     {kFree, kFree, kFree, {{.kbps = 600}}},
     {{.from_s = 45, .to_s = 69, .window = 27, .voice_lost = 3, .viewer = 4, .of = 1},
      {.from_s = 45, .to_s = 69, .window = 40, .viewer = 2, .of = 1}},
     OneSharesAPage(4),
     100,
     1000,
     0,
     2},
    {"OneOfThreeLies",
     {kFree, kFree, kFree, kFree},
     {{.from_s = 3, .to_s = 15, .pictures = 14, .viewer = 2, .of = 1},
      {.from_s = 3, .to_s = 15, .pictures = 14, .viewer = 3, .of = 1}},
     Lies(4, 15),
     1},
    // The first key pictures of a page are seconds apart.
    {"OneOfThreeReportsAllAsLost",
     {kFree, kFree, kFree},
     {{.from_s = 10, .to_s = 25, .pictures = 12.5, .viewer = 2, .of = 1}},
     {{0, [](CallOnWays& call) { call.members[3]->reports_all_lost = true; }}},
     100,
     1000,
     0,
     1,
     Scene::kPage},
    {"OneOfThreeLoses30",
     {kFree, kFree, {{.loss_percent = 30}}},
     {{.from_s = 5, .to_s = 25, .large_pictures = 12, .viewer = 3},
      {.from_s = 5, .to_s = 25, .pictures = 12, .viewer = 1}}},
    {"OneOfThreeLoses25OfAPage",
     {kFree, kFree, {{.loss_percent = 25}}},
     {{.from_s = 5, .to_s = 35, .large_pictures = 13, .viewer = 3}},
     {},
     100,
     1000,
     0,
     3,
     Scene::kPage},
    {"OneOfThreeLost40For3s",
     {kFree, kFree, {{}, {.from_s = 8, .loss_percent = 40}, {.from_s = 11}}},
     {{.from_s = 11, .to_s = 20, .again_s = 3, .viewer = 3},
      {.from_s = 14, .to_s = 20, .large_pictures = 13, .viewer = 3}}},
    {"SomebodyRecords",
     {kFree, kFree, kFree},
     {{.from_s = 5, .to_s = 20, .pictures = 14, .kbps = 350, .viewer = 2, .of = 1}},
     {{1,
       [](CallOnWays& call) {
         call.As(3, [](CallMember& member) { member.others.at(1)->Record(); });
       }},
      {10,
       [](CallOnWays& call) {
         call.As(3, [](CallMember& member) { member.others.at(1)->packets->send_intra_request(); });
       }}},
     1},

    // --- Two streams ---
    {"OneTakesTheSmallStream",
     {kFree, kFree, kFree},
     {{.from_s = 11, .to_s = 14, .pictures = 14, .viewer = 2, .of = 1}},
     {AskForStream(10, 3, 1)},
     1},
    {"SmallStreamLoses5",
     Both({{.loss_percent = 5}}),
     {{.from_s = 5, .to_s = 40, .still_s = 1, .viewer = 2, .of = 1}},
     {AskForStream(1, 2, 1)},
     1},
    {"AllTakeTheSmallStream",
     {kFree, kFree, kFree},
     {{.from_s = 12, .to_s = 32, .pictures = 6, .sent_kbps = 62, .viewer = 2, .of = 1}},
     {AskForStream(10, 2, 1), AskForStream(10, 3, 1)},
     1},
    {"OneReturnsToTheLargeStream",
     {kFree, kFree, kFree},
     {{.from_s = 16, .to_s = 20, .pictures = 14, .viewer = 2, .of = 1}},
     {AskForStream(5, 2, 1), AskForStream(5, 3, 1), AskForStream(15, 2, 0)},
     1},
    {"OneWavers",
     {kFree, kFree, kFree},
     {{.from_s = 5, .to_s = 15, .large_pictures = 14, .viewer = 2, .of = 1},
      {.from_s = 19, .to_s = 24, .large_pictures = 14, .viewer = 3, .of = 1}},
     Wavers(5, 15, 3)},
    {"JoinsWithoutACamera",
     {kFree, kFree, kFree},
     {{.from_s = 13, .to_s = 18, .first_s = 0.5, .viewer = 4, .of = 1}},
     {AskForStream(1, 2, 1), AskForStream(1, 3, 1), Joins(13, 4, false)},
     1,
     1000,
     0,
     8},
    // The second one has no window yet, and so reports nothing.
    {"TwoJoinWithoutACamera",
     {kFree, kFree, kFree},
     {{.from_s = 14.2, .to_s = 24.2, .first_s = 2, .viewer = 5, .of = 1}},
     {AskForStream(1, 2, 1), AskForStream(1, 3, 1), Joins(13, 4, false), AskForStream(13.5, 4, 1),
      JoinsWithoutAWindow(14.2, 5)},
     1,
     1000,
     0,
     8},
    {"JoinsSilently",
     {kFree, kFree, kFree},
     {{.from_s = 13, .to_s = 23, .first_s = 0.7, .viewer = 4, .of = 1}},
     {AskForStream(1, 2, 1), AskForStream(1, 3, 1), Joins(13, 4, false, false),
      AsksForPicture(13.25, 4)},
     1,
     1000,
     0,
     4},
    {"OneHas300AndOneASmallWindow",
     {kFree, {{.kbps = 300}}, kFree},
     {{.from_s = 5, .to_s = 30, .large_pictures = 12, .viewer = 2, .of = 1}},
     {AskForStream(1, 3, 1)},
     1},
    // What follows a key picture gets lost behind it, so that later ones have to build on it, too.
    {"OneSharesAPageAndOneHas150AndAShortQueue",
     {kFree, {{.kbps = 150, .queue_ms = 60}}, kFree},
     {{.from_s = 20, .to_s = 60, .worst_pictures = 2, .viewer = 2, .of = 1}},
     OneSharesAPage(3),
     100,
     1000,
     0,
     2},
    // Its key pictures never fit into his queue, in which hardly anything waits otherwise.
    {"OneSharesAPageAndOneHas100AndAShortQueue",
     {kFree, {{.kbps = 100, .queue_ms = 60}}, kFree},
     {{.from_s = 20, .to_s = 60, .pictures = 1.5, .viewer = 2, .of = 1}},
     {},
     1,
     1000,
     0,
     4,
     Scene::kPage},
    {"OnlyLargeWindowAt60",
     {kFree, {{}, {.from_s = 10, .kbps = 60}}, kFree, kFree},
     {{.from_s = 10, .to_s = 30, .pictures = 5, .viewer = 3, .of = 1}},
     {AskForStream(1, 3, 1), AskForStream(1, 4, 1)},
     1},
    {"TwoEnlargeAWindow",
     {kFree, kFree, kFree, kFree},
     {{.from_s = 11, .to_s = 16, .large_pictures = 14, .viewer = 1, .of = 3},
      {.from_s = 11, .to_s = 16, .large_pictures = 14, .viewer = 2, .of = 3}},
     {ShowWindow(0, 1, 3, 180), ShowWindow(0, 1, 4, 180), ShowWindow(0, 2, 3, 180),
      ShowWindow(0, 2, 4, 180), ShowWindow(0, 4, 2, 180), ShowWindow(0, 4, 3, 180),
      ShowWindow(6, 1, 3, 360), ShowWindow(9, 2, 3, 360)},
     100,
     1000,
     0,
     3},
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_WAY_CASES_H_
