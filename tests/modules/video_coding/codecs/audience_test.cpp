// Reports go in on a clock of their own, and out comes who counts.
#include "modules/video_coding/codecs/audience.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace OrvanRTC {
namespace {

// A letter for each half second of a user. What he reports of the pictures: + all came, 0 none did,
// k only the key pictures that he got for himself, s all, which only the small stream has, ? some
// that were never sent, . nothing at all.
// Expected: + he counts, - he doesn't, k and gets a key picture that the others don't need.
struct Case {
  const char* name;
  std::vector<std::string> reports, expected;
  size_t numbers_begin_anew = 0;  // with this half second; 0: never
};

const Case kCases[] = {
    {"alone, whatever he reports", {"++00000000++"}, {"++++++++++++"}},
    {"confirms nothing",
     {"++++++++++++++++", "0000000000000000"},
     {"++++++++++++++++", "--k-k---k-------"}},
    {"confirms only his key pictures: they say little",
     {"++++++++++++++++", "kkkkkkkkkkkkkkkk"},
     {"++++++++++++++++", "--k-k---k-------"}},
    {"falls silent and comes back",
     {"++++++++++++++++++++", "++++..........++++++"},
     {"++++++++++++++++++++", "++++++k-k---k-k+++++"}},
    {"falls behind, and follows from his key picture on",
     {"++++++++++++++++++++", "++++000000000kkk++++"},
     {"++++++++++++++++++++", "++++++++k-k---k-++++"}},
    {"followed for long after a long silence, and falls behind",
     {"+++++++++++++++++++++++++++++++++++++++++++++++++++++++++++++++++",
      "++..................................+++++++++++++++++000000000000"},
     {"+++++++++++++++++++++++++++++++++++++++++++++++++++++++++++++++++",
      "++++k-k---k-------k---------------k-k++++++++++++++++++++k-k---k-"}},
    {"reports on pictures that were never sent",
     {"++++++++++++", "++????++++++"},
     {"++++++++++++", "++++k-k+++++"}},
    {"confirmed pictures of a former count",
     {"++++++++++++++++++", "......++++++++++++"},
     {"++++++++++++++++++", "--k-k-++++++++++++"},
     4},
    {"gets nothing while others have the small stream",
     {"++++++ssssss++++++", "++++++......++++++"},
     {"++++++++++++++++++", "++++++++++++++++++"}},
    {"all are silent for a while",
     {"++++....++++", "++++....++++"},
     {"++++++++++++", "++++++++++++"}},
};

std::vector<std::string> Play(const Case& one) {
  constexpr int64_t kPictureMs = 100;
  const auto users = static_cast<uint32_t>(one.reports.size());
  Audience audience;
  int64_t now_ms = 100000;
  for (uint32_t uid = 0; uid < users; ++uid) {
    audience.Join(uid, now_ms);
    audience.SetShare(uid, Audience::Share::kAll);
  }
  std::vector<std::string> outcome(users);
  std::vector<bool> has_key(users);
  uint32_t number = 1000;
  for (size_t i = 0; i < one.reports[0].size(); ++i) {
    if (i > 0 && i == one.numbers_begin_anew) number = 0;
    std::vector<bool> got_key(users);
    for (int picture = 0; picture < 5; ++picture, ++number, now_ms += kPictureMs) {
      audience.OnSent(number, now_ms, one.reports[0][i] != 's');
      for (uint32_t uid = 0; uid < users; ++uid) {
        const char letter = one.reports[uid][i];
        const uint8_t good = letter != '0' && (letter != 'k' || has_key[uid]);
        const uint32_t reported = letter == '?' ? number + 5 : number;
        if (letter != '.') {
          EXPECT_EQ(audience.OnReport(uid, reported, {&good, 1}, now_ms), letter != '?');
        }
        has_key[uid] = false;
      }
      audience.ChooseWhoCounts(now_ms);
      for (uint32_t uid = 0; uid < users; ++uid) {
        if (!audience.AnybodyCounts() || audience.Counts(uid)) continue;
        has_key[uid] = audience.TakeKeyPicture(uid, now_ms);
        got_key[uid] = got_key[uid] || has_key[uid];
      }
    }
    for (uint32_t uid = 0; uid < users; ++uid) {
      outcome[uid] += got_key[uid] ? 'k' : audience.Counts(uid) ? '+' : '-';
    }
  }
  return outcome;
}

TEST(Audience, WhoCounts) {
  for (const Case& one : kCases) EXPECT_EQ(Play(one), one.expected) << one.name;
}

TEST(Audience, WhoeverWantsAnotherStreamAllTheTimeIsNotTakenForSilent) {
  Audience audience;
  audience.Join(7, 0);
  std::vector<int64_t> key_pictures_ms;
  for (int64_t now_ms = 1000; now_ms <= 20000; now_ms += 100) {
    audience.OnOtherStream(7, now_ms);
    if (audience.TakeKeyPicture(7, now_ms)) key_pictures_ms.push_back(now_ms);
  }
  EXPECT_EQ(key_pictures_ms, (std::vector<int64_t>{1000, 2000, 4000, 8000, 12000, 16000, 20000}));
}

}  // namespace
}  // namespace OrvanRTC
