/*
 * Checks how a ReceiverFeedbackSet merges what several receivers report into one answer for the
 * encoder: which pictures count as good, whether a key picture is due, how fast to send and how
 * much to protect. A test builds Receivers, gives their managers to the set with AddStream and
 * then feeds reports in as back channel bytes. TakeReports hands out merged pictures once, and a
 * key picture request is read with IntraRequestState before RequestIntra(0) clears it. Where time
 * matters, a SettableClock stands in for the system's. Dual stream mode and the time source
 * outlast a test, so a test that changes them sets them back at its end.
 */
#include "modules/video_coding/codecs/receiver_feedback_set.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/codecs/receivers.h"

namespace OrvanRTC {
namespace {

// Puts counts and numbers into one string, so that a single comparison covers all three: three
// good ones of four become "3/4: 10 11 13", and no pictures at all "0/0:".
std::string Text(const ReceiverFeedbackSet::Reports& reports) {
  std::string text = std::to_string(reports.good) + "/" + std::to_string(reports.pictures) + ":";
  for (const uint32_t number : reports.GoodNumbers()) text += " " + std::to_string(number);
  return text;
}

// A picture enters the result when all receivers that reported anything cover its number, and is
// good when all of them got it. In "two overlap" the first covers 10 to 14 and the second 12 to
// 16, so 12 to 14 remain; the second lacks 13, which leaves 12 and 14, or "2/3".
TEST(ReceiverFeedbackSet, PicturesAreGoodWhenEverybodyGotThem) {
  struct Report {
    uint32_t first;
    const char* pictures;
  };
  const struct {
    const char* name;
    std::vector<Report> reports;
    std::string outcome;
    // The run of bad pictures at the end of the merged result, not of any one receiver: "1101"
    // gives 0 and "1100" gives 2. In the last case the receivers' own runs are 0, 0 and 1, but
    // merged all three pictures are bad, hence 3.
    int32_t bad_frames;
  } cases[] = {
      {"nobody", {}, "0/0:", 0},
      {"one", {{10, "1101"}}, "3/4: 10 11 13", 0},
      {"one that lost the last ones", {{10, "1100"}}, "2/4: 10 11", 2},
      {"one of two is silent", {{10, "1111"}, {0, nullptr}}, "4/4: 10 11 12 13", 0},
      {"two overlap", {{10, "11111"}, {12, "10111"}}, "2/3: 12 14", 0},
      {"two have nothing in common", {{10, "11"}, {12, "11"}}, "0/0:", 0},
      {"three overlap", {{10, "1111111"}, {12, "110111"}, {11, "1111011"}}, "3/5: 12 13 16", 0},
      {"three, each with a hole", {{5, "011"}, {5, "101"}, {5, "110"}}, "0/3:", 3},
  };
  for (const auto& one : cases) {
    ReceiverFeedbackSet set;
    // 20 is above the highest number reported in the cases, 17, so no report speaks of a picture
    // still to be encoded.
    set.ReportEncoded(20, 30);
    uint32_t uid = 100;
    for (const Report& report : one.reports) {
      // The receiver ends with this turn of the loop, before the reports are taken, so what the
      // set needs of its manager has to outlive it.
      const Receiver receiver;
      if (report.pictures) receiver.Report(report.first, report.pictures);
      // The ids fall from 100 while the reports go on in the order of the case, so the result must
      // not depend on streams being added in the order of their ids.
      set.AddStream(uid--, receiver.manager);
    }
    EXPECT_EQ(Text(set.TakeReports()), one.outcome) << one.name;
    EXPECT_EQ(set.MaxBadFrameCount(), one.bad_frames) << one.name;
    EXPECT_EQ(set.TakeReports().pictures, 0u) << one.name << ": taken already";
  }
}

// The count of good pictures covers the whole report, while the list of their numbers stops at the
// newest 32. Of the 40 pictures from 100 to 139 only 101 is bad, which makes 39 good ones, and the
// list runs from 108 to 139.
TEST(ReceiverFeedbackSet, KnowsAllGoodOnesAndNamesTheNewest) {
  const Receiver receiver;
  ReceiverFeedbackSet set;
  set.AddStream(1, receiver.manager);
  set.ReportEncoded(139, 30);
  receiver.Report(100, "10" + std::string(38, '1'));
  const ReceiverFeedbackSet::Reports reports = set.TakeReports();
  EXPECT_EQ(reports.good, 39u);
  ASSERT_EQ(reports.GoodNumbers().size(), 32u);
  EXPECT_EQ(reports.GoodNumbers().front(), 108u);
  EXPECT_EQ(reports.GoodNumbers().back(), 139u);
  // 100 is too old for the list but was confirmed, so absence from GoodNumbers must not be read as
  // a loss; IsLost tells the two apart.
  EXPECT_FALSE(reports.IsLost(100));
  EXPECT_TRUE(reports.IsLost(101));
}

// Pictures are handed out only as far as the slowest receiver has come, and none is dropped or
// counted twice on the way.
TEST(ReceiverFeedbackSet, ReportsWaitForThoseOfSlowerReceivers) {
  const Receiver near, far;
  ReceiverFeedbackSet set;
  set.AddStream(1, near.manager);
  set.AddStream(2, far.manager);
  constexpr uint32_t kDelay = 3;
  uint32_t good = 0;
  for (uint32_t number = 10; number < 110; ++number) {
    set.ReportEncoded(number, 30);
    near.Report(number, "1");
    // The first three turns have nothing from the far one, whose first report is then for 10,
    // where the near one began too. From there each turn completes one picture.
    if (number >= 10 + kDelay) far.Report(number - kDelay, "1");
    good += set.TakeReports().good;
  }
  // The far one ends at 106, so 10 to 106 are complete, 97 pictures; 107 to 109 still wait for it.
  EXPECT_EQ(good, 100 - kDelay);

  // Numbers that one of them will never report don't hold up the rest.
  const Receiver late;
  set.AddStream(3, late.manager);
  for (uint32_t number = 110; number < 114; ++number) set.ReportEncoded(number, 30);
  // The late one starts at 112 and so says nothing of 107 to 111. These are given out as soon as
  // the two others have them, while 112, which the far one has yet to report, stays back for the
  // next TakeReports.
  late.Report(112, "1");
  near.Report(110, "1111");
  far.Report(107, "11111");
  EXPECT_EQ(Text(set.TakeReports()), "5/5: 107 108 109 110 111");
  late.Report(113, "1");
  far.Report(112, "11");
  EXPECT_EQ(Text(set.TakeReports()), "2/2: 112 113");
}

// The small stream's pictures have the same numbers, but not the same size.
TEST(ReceiverFeedbackSet, PicturesOfTheOtherStreamDontMeasureAWay) {
  BcManager::SetDualStreamMode(true);
  for (const bool takes_small : {false, true}) {
    const Receiver receiver;
    receiver.manager->SetLowStreamRequest(takes_small ? 1 : 0);
    ReceiverFeedbackSet set;
    set.AddStream(1, receiver.manager);
    const int64_t now_ms = TickTime::NowMs();
    // For a receiver of the large stream, this picture of 4500 bytes and its confirmation reveal a
    // limit. One that takes the small stream confirms a different picture under number 1, so the
    // bytes noted here say nothing of its way and limit_kbps stays 0.
    set.ReportSent({1, 4500, 4500, now_ms - 700, now_ms - 600});
    receiver.Report(1, "1");
    EXPECT_EQ(receiver.manager->GetWay().limit_kbps == 0, takes_small);
  }
  BcManager::SetDualStreamMode(false);
}

// Three states: 0 is no request, 2 a receiver's message, 1 a request by flag. While both kinds are
// present, 1 wins, whichever came first, and RequestIntra(0) clears those of all receivers at
// once.
TEST(ReceiverFeedbackSet, KeyFrameRequests) {
  const Receiver first, second, third;
  ReceiverFeedbackSet set;
  EXPECT_EQ(set.IntraRequestState(), 0);
  set.AddStream(1, first.manager);
  set.AddStream(2, second.manager);
  set.AddStream(3, third.manager);
  EXPECT_EQ(set.IntraRequestState(), 0);
  second.AskForKeyFrame();
  EXPECT_EQ(set.IntraRequestState(), 2);
  third.manager->SetIntraRequestFlag(1);
  EXPECT_EQ(set.IntraRequestState(), 1);
  set.RequestIntra(0);
  EXPECT_EQ(set.IntraRequestState(), 0);
  // The other order: a receiver's message that comes after the stronger request must not lower it
  // to 2.
  set.RequestIntra(1);
  first.AskForKeyFrame();
  EXPECT_EQ(set.IntraRequestState(), 1);
}

// A letter a second, with ten pictures in each, says what a receiver does: 'g' confirms all, 'b'
// gets none, 'k' confirms key pictures alone, 's' says nothing, 'f' confirms what was never sent,
// 'a' confirms all and asks for a key picture each time, 'w' changes the stream each time.
TEST(ReceiverFeedbackSet, NobodyHoldsUpTheOthersForLong) {
  // Static, because the time source below is a lambda without captures and can only reach a
  // variable of static storage. The clock isn't set back between the cases; each goes on from the
  // time the last one ended.
  static SettableClock clock(100000);
  TickTime::SetSource([] { return clock.NowMs(); });
  BcManager::SetDualStreamMode(true);
  const struct {
    const char* name;
    const char* scripts[2];
    // Twelve letters make 120 pictures, of which one may be missing. Where both are silent for
    // four of the twelve seconds, 80 remain and 79 are asked for.
    uint32_t good;        // pictures in all, at least
    int key_pictures[2];  // that were asked for: at least and at most
  } cases[] = {
      {"says nothing", {"gggggggggggg", "ssssssssssss"}, 119, {3, 4}},
      {"gets nothing", {"gggggggggggg", "bbbbbbbbbbbb"}, 119, {3, 4}},
      {"records without reports", {"gggggggggggg", "kkkkkkkkkkkk"}, 119, {3, 4}},
      {"confirms what was never sent", {"gggggggggggg", "ffffffffffff"}, 119, {3, 4}},
      {"always asks", {"gggggggggggg", "gaaaaaaaaaaa"}, 119, {3, 4}},
      {"wants another stream all the time", {"gggggggggggg", "gwwwwwwwwwww"}, 119, {3, 4}},
      {"leaves", {"gggggggggggg", "ggggggssssss"}, 119, {1, 3}},
      {"is back soon", {"gggggggggggg", "ggsssggggggg"}, 119, {1, 3}},
      {"both leave for a while", {"ggggssssgggg", "ggggssssgggg"}, 79, {0, 0}},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    const Receiver receivers[] = {Receiver(&clock), Receiver(&clock)};
    ReceiverFeedbackSet set;
    set.AddStream(1, receivers[0].manager);
    set.AddStream(2, receivers[1].manager);
    uint32_t number = 0, good = 0;
    int key_pictures = 0;
    // The encoder's first picture is a key picture without anybody asking, so a 'k' receiver
    // confirms it.
    bool is_key_picture = true;
    // The end of the first script ends the case, so the second script has to be just as long.
    for (size_t second = 0; one.scripts[0][second]; ++second) {
      // 100 ms pass after each picture, which makes ten of them the second that a letter stands
      // for.
      for (int i = 0; i < 10; ++i, ++number, clock.AdvanceMs(100)) {
        set.ReportEncoded(number, 30);
        for (const int user : {0, 1}) {
          const char does = one.scripts[user][second];
          if (does == 'a') receivers[user].AskForKeyFrame();
          // Even pictures ask for stream 0 and odd ones for 1, so the wish changes with each
          // picture.
          if (does == 'w') receivers[user].manager->SetLowStreamRequest(i % 2);
          // Silence differs from 'b', which does send a report, that the picture is bad.
          // is_key_picture comes from the turn before: a request seen there makes the present
          // picture the key picture.
          if (does == 's' || (does == 'k' && !is_key_picture)) continue;
          receivers[user].Report(does == 'f' ? number + 1000 : number, does == 'b' ? "0" : "1");
        }
        good += set.TakeReports().good;
        // Read after this turn's reports and before RequestIntra clears it. In the other order
        // requests would be lost, and without the clearing one request would count again in each
        // later turn.
        is_key_picture = set.IntraRequestState() != 0;
        key_pictures += is_key_picture;
        set.RequestIntra(0);
      }
    }
    EXPECT_GE(good, one.good);
    EXPECT_GE(key_pictures, one.key_pictures[0]);
    EXPECT_LE(key_pictures, one.key_pictures[1]);
  }
  BcManager::SetDualStreamMode(false);
  TickTime::SetSource(nullptr);
}

// Where most have enough room, key pictures leave at once, and overflow a weak member's queue.
TEST(ReceiverFeedbackSet, AfterSomeLostKeyPicturesTheNextOneLeavesSlowly) {
  static SettableClock clock(100000);
  TickTime::SetSource([] { return clock.NowMs(); });
  const struct {
    const char* name;
    bool has_limit;
    // How many key pictures are asked for in vain before the slow one, in a first and a second
    // spell of losses. With a known limit the second spell goes to the slow one at once (0);
    // without one it takes three again.
    int lost, lost_next_time;   // -1: not looked at
    bool seems_narrow = false;  // while he can't decode what comes
  } cases[] = {{"200 kbit/s", true, 3, 0},
               {"no limit has shown", false, 3, 3},
               {"200 kbit/s, and less behind a lost key picture", true, 3, -1, true}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    const Receiver good(&clock), weak(&clock);
    ReceiverFeedbackSet set;
    set.AddStream(1, good.manager);
    set.AddStream(2, weak.manager);
    uint32_t number = 1;
    const int64_t now_ms = clock.NowMs();
    if (one.has_limit) {  // 36 kbit, reported after 180 ms
      // 4500 bytes are 36 kbit, and 36 kbit in the 180 ms between the two times make the 200
      // kbit/s of the case's name. The weak one's first report confirms this number and so
      // completes the measurement.
      weak.manager->OnPictureSent({number, 4500, 4500, now_ms - 280, now_ms - 100});
    }
    // Answers whether a key picture is to follow.
    const auto report = [&](const char* to_weak) {
      set.ReportEncoded(number, 30);
      good.Report(number, "1");
      // The number moves on here, once the set and both receivers have used it.
      weak.Report(number++, to_weak);
      set.TakeReports();
      clock.AdvanceMs(100);
      // Kept before the next line clears it; the caller counts the requests by this answer.
      const bool is_asked = set.IntraRequestState() != 0;
      set.RequestIntra(0);
      return is_asked;
    };
    for (const int lost : {one.lost, one.lost_next_time}) {
      if (lost < 0) break;
      // Five seconds in which the weak one gets all pictures separate the two spells of losses.
      for (int i = 0; i < 50; ++i) report("1");
      int keys = 0;
      // Ends with the turn in which a pace for lost key pictures shows up, or after 200 pictures,
      // 20 seconds, so that a pace that never comes fails the test instead of hanging it.
      for (int i = 0; i < 200 && set.PaceOfLostKeys() == 0; ++i) {
        // At i = 29, 59 and so on one picture does arrive, 36 kbit in 300 ms or 120 kbit/s. This
        // looks narrower than the 200 known before, yet must not change the count of three.
        const bool comes_late = one.seems_narrow && i % 30 == 29;
        if (comes_late) {
          const int64_t sent_ms = clock.NowMs();
          weak.manager->OnPictureSent({number, 4500, 4500, sent_ms - 1000, sent_ms - 700});
        }
        keys += report(comes_late ? "1" : "0");
      }
      // The last request counted is the one that the slow key picture answers, so it is taken off.
      EXPECT_EQ(keys - 1, lost) << "before the slow one";
    }
  }
  TickTime::SetSource(nullptr);
}

// Everybody stands still for each slow one.
TEST(ReceiverFeedbackSet, WhoeverNeverGetsAKeyPictureHasFewSlowOnes) {
  static SettableClock clock(100000);
  TickTime::SetSource([] { return clock.NowMs(); });
  const Receiver good(&clock), bad(&clock);
  ReceiverFeedbackSet set;
  set.AddStream(1, good.manager);
  set.AddStream(2, bad.manager);
  int slow = 0;  // in the second minute
  for (uint32_t number = 0; number < 1200; ++number, clock.AdvanceMs(100)) {
    set.ReportEncoded(number, 30);
    good.Report(number, "1");
    bad.Report(number, "0");
    set.TakeReports();
    const bool is_key_picture = set.IntraRequestState() != 0;
    set.RequestIntra(0);
    // 1200 pictures 100 ms apart are two minutes, and the second starts at 600. A slow key picture
    // counts in the turn that asks for it, not in the turns that follow while the pace stands.
    slow += number >= 600 && is_key_picture && set.PaceOfLostKeys() > 0;
  }
  EXPECT_GE(slow, 1);
  EXPECT_LE(slow, 2);
  TickTime::SetSource(nullptr);
}

// H.264 has a second stream with numbers of its own.
TEST(ReceiverFeedbackSet, WhoTakesTheSmallStreamMayNotBelongToIt) {
  for (const bool small_stream_reports : {false, true}) {
    // Tells whether reports on the small stream count for this set. If they don't, a receiver that
    // takes the small stream leaves the set empty although it was added.
    ReceiverFeedbackSet set(small_stream_reports);
    const Receiver receiver;
    set.AddStream(1, receiver.manager);
    BcManager::SetDualStreamMode(true);
    receiver.manager->SetLowStreamRequest(1);
    receiver.manager->Reset();  // as after each change of size
    set.TakeReports();
    EXPECT_EQ(set.IsEmpty(), !small_stream_reports);
    // Clears what was asked for so far, so that the 2 expected below can only come from the return
    // to the large stream.
    set.RequestIntra(0);
    receiver.manager->SetLowStreamRequest(0);
    set.TakeReports();
    EXPECT_FALSE(set.IsEmpty());
    EXPECT_EQ(set.IntraRequestState(), 2) << "back to a stream of which it knows no picture";
  }
  BcManager::SetDualStreamMode(false);
}

// One bad line costs nobody else his pictures, a few at most.
TEST(ReceiverFeedbackSet, TheBestWayPacesTheSmallStream) {
  // Declared before the receivers, which hold its address, and so destroyed after them. The time
  // source of TickTime stays as it is; only the receivers' managers run on this clock.
  SettableClock clock(1000000);
  const Receiver weak(&clock), weaker(&clock), good(&clock), large(&clock);
  ReceiverFeedbackSet set;
  BcManager::SetDualStreamMode(true);
  for (uint32_t uid = 1; const Receiver* receiver : {&weak, &weaker, &large}) {
    // The large one stays on the other stream and asks for no rate, so the intervals below come
    // from the others.
    if (receiver != &large) receiver->manager->SetLowStreamRequest(1);
    set.AddStream(uid++, receiver->manager);
  }
  weaker.AskForFrameRate(0);
  EXPECT_EQ(set.SmallStreamIntervalMs(), 200) << "the other one would take all";
  // Now both on the small stream have asked, and the higher rate decides: two pictures a second
  // are one each 500 ms, though the weaker one still asks for 0.
  weak.AskForFrameRate(2);
  EXPECT_EQ(set.SmallStreamIntervalMs(), 500);
  set.RemoveStream(1);
  // The weaker one is alone on the small stream now. Its rate of 0 gives no interval by division,
  // so a long one is expected, not an endless one.
  EXPECT_GE(set.SmallStreamIntervalMs(), 2000);
  good.manager->SetLowStreamRequest(1);
  set.AddStream(4, good.manager);
  weaker.AskForFrameRate(3);
  EXPECT_EQ(set.SmallStreamIntervalMs(), 0);
  set.RemoveStream(4);
  // The only rate left is the 3 asked for before these ten seconds, and by now it has lapsed.
  clock.AdvanceMs(10000);
  EXPECT_EQ(set.SmallStreamIntervalMs(), 0) << "not asked for any more";
  BcManager::SetDualStreamMode(false);
}

// Follows the rates from an empty set over one receiver to two, then to a replaced one. An empty
// set gives the encoder no rate at all, so the caller has to expect 0.
TEST(ReceiverFeedbackSet, RatesAndProtection) {
  constexpr int32_t kPixels = 640 * 360;
  ReceiverFeedbackSet set;
  ReceiverFeedbackSet::Bandwidth result = set.CheckBandwidth(kPixels);
  EXPECT_EQ(result.encoder_kbps, 0u);
  EXPECT_EQ(result.fec_level, 0);
  EXPECT_EQ(result.adaptive_length, 5);
  EXPECT_EQ(result.loss_percent, 0);

  const Receiver lossy, clean;
  lossy.manager->SetFecLevel(2);
  lossy.ReportNetwork(500, 0.1);
  clean.ReportNetwork(500, 0);
  set.AddStream(1, lossy.manager);
  EXPECT_TRUE(set.AnyNetworkStatistics());
  result = set.CheckBandwidth(kPixels);
  EXPECT_EQ(result.fec_level, 2);
  EXPECT_GT(result.encoder_kbps, 0u);
  // With a single receiver the set adds nothing of its own: the encoder gets just what that
  // manager computes.
  EXPECT_EQ(result.encoder_kbps, lossy.manager->GetBitrate());

  // The best link's rate, the protection of those that need some.
  set.AddStream(2, clean.manager);
  result = set.CheckBandwidth(kPixels);
  const auto largest =
      static_cast<uint32_t>(std::max(lossy.manager->GetTotalRate(), clean.manager->GetTotalRate()));
  EXPECT_EQ(result.fec_level, 2);
  // Protection takes its part of the total rate. At this level two thirds are left for the
  // encoder, in whole numbers: a total of 500 would leave 333.
  EXPECT_EQ(result.encoder_kbps, largest * 2 / 3);
  EXPECT_EQ(set.MaxTotalRate(), static_cast<int32_t>(largest));

  // An id that is in use already gets the new manager instead of a second entry. The lossy
  // receiver is gone with it, so the level falls to 0 and the encoder has the total rate to
  // itself.
  set.AddStream(1, clean.manager);  // in the place of the lossy one
  result = set.CheckBandwidth(kPixels);
  EXPECT_EQ(result.fec_level, 0);
  EXPECT_EQ(result.encoder_kbps, static_cast<uint32_t>(clean.manager->GetTotalRate()));

  set.SetFecMode(1, 300);
  const uint32_t whole = set.CheckBandwidth(kPixels).encoder_kbps;
  // The cast cuts off the fraction, so a total of 333 would give 289, not 290. The expectation
  // uses float as well, since double could round to another whole number.
  EXPECT_EQ(whole, static_cast<uint32_t>(static_cast<float>(set.MaxTotalRate()) * 0.87f));
  set.SetFecMode(0, 1000);

  set.ClearNetworkStatistics();
  EXPECT_FALSE(set.AnyNetworkStatistics());
}

// Checks only that the level in use stays within 0 to 10, whatever is set; which level a value
// outside ends at is left open. 10 itself is still allowed, 11 is the first above it.
TEST(ReceiverFeedbackSet, LevelsFromOutsideAreLimited) {
  const Receiver receiver;
  ReceiverFeedbackSet set;
  set.AddStream(1, receiver.manager);
  receiver.ReportNetwork(500, 0.1);
  for (const int32_t level : {-1, INT32_MIN, 10, 11, INT32_MAX}) {
    set.SetSendFecLevel(level);
    const ReceiverFeedbackSet::Bandwidth result = set.CheckBandwidth(640 * 360);
    EXPECT_GE(result.fec_level, 0) << level;
    EXPECT_LE(result.fec_level, 10) << level;
  }
  set.SetSendFecLevel(0);
}

// A receiver that starts anew moves its numbers while the encoder reads them.
TEST(ReceiverFeedbackSet, ReceiversReportFromOtherThreads) {
  const Receiver first, second;
  ReceiverFeedbackSet set;
  set.AddStream(1, first.manager);
  set.AddStream(2, second.manager);
  std::atomic<bool> done = false;
  std::vector<std::thread> network;
  for (const Receiver* receiver : {&first, &second}) {
    network.emplace_back([&done, receiver] {
      std::minstd_rand random(3);
      // Seven times out of eight the next report joins the last one, 20 numbers further; otherwise
      // it jumps to some number below 3000, mostly back, as after a new start. Both threads have
      // the same seed, so they send the same reports, each at its own speed.
      for (uint32_t number = 0; !done; number = random() % 8 ? number + 20 : random() % 3000) {
        receiver->Report(number, std::string(20, random() % 2 ? '1' : '0'));
      }
    });
  }
  for (int i = 0; i < 20000; ++i) {
    const ReceiverFeedbackSet::Reports reports = set.TakeReports();
    // However far apart the two receivers' numbers are, one call hands out at most 1024 pictures.
    ASSERT_LE(reports.pictures, 1024u);
  }
  // Has to come before the joins, as the threads run until they see it. They use this flag and the
  // receivers by address, so they must end before the function does.
  done = true;
  for (std::thread& thread : network) thread.join();
}

}  // namespace
}  // namespace OrvanRTC
