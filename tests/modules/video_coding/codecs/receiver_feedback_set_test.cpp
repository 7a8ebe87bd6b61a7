#include "modules/video_coding/codecs/receiver_feedback_set.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "tests/modules/video_coding/codecs/receivers.h"

namespace OrvanRTC {
namespace {

std::string Text(const ReceiverFeedbackSet::Reports& reports) {
  std::string text = std::to_string(reports.good) + "/" + std::to_string(reports.pictures) + ":";
  for (const uint32_t number : reports.GoodNumbers()) text += " " + std::to_string(number);
  return text;
}

TEST(ReceiverFeedbackSet, PicturesAreGoodWhenEverybodyGotThem) {
  struct Report {
    uint32_t first;
    const char* pictures;
  };
  const struct {
    const char* name;
    std::vector<Report> reports;
    std::string outcome;
    int32_t bad_frames;
  } cases[] = {
      {"nobody", {}, "0/0:", 0},
      {"one", {{10, "1101"}}, "3/4: 10 11 13", 0},
      {"one that lost the last ones", {{10, "1100"}}, "2/4: 10 11", 2},
      {"one of two is silent", {{10, "1111"}, {0, nullptr}}, "0/0:", 0},
      {"two overlap", {{10, "11111"}, {12, "10111"}}, "2/3: 12 14", 0},
      {"two have nothing in common", {{10, "11"}, {12, "11"}}, "0/0:", 0},
      {"three overlap", {{10, "1111111"}, {12, "110111"}, {11, "1111011"}}, "3/5: 12 13 16", 0},
      {"three, each with a hole", {{5, "011"}, {5, "101"}, {5, "110"}}, "0/3:", 3},
  };
  for (const auto& one : cases) {
    ReceiverFeedbackSet set;
    uint32_t uid = 100;
    for (const Report& report : one.reports) {
      const Receiver receiver;
      if (report.pictures) receiver.Report(report.first, report.pictures);
      set.AddStream(uid--, receiver.manager);
    }
    EXPECT_EQ(Text(set.TakeReports()), one.outcome) << one.name;
    EXPECT_EQ(set.MaxBadFrameCount(), one.bad_frames) << one.name;
    EXPECT_EQ(set.TakeReports().pictures, 0u) << one.name << ": taken already";
  }
}

TEST(ReceiverFeedbackSet, TheNewestNumberTakesTheLastPlace) {
  const Receiver receiver;
  ReceiverFeedbackSet set;
  set.AddStream(1, receiver.manager);
  receiver.Report(100, std::string(40, '1'));
  const ReceiverFeedbackSet::Reports reports = set.TakeReports();
  EXPECT_EQ(reports.good, 40u);
  ASSERT_EQ(reports.GoodNumbers().size(), 32u);
  EXPECT_EQ(reports.GoodNumbers()[30], 130u);
  EXPECT_EQ(reports.GoodNumbers()[31], 139u);
}

TEST(ReceiverFeedbackSet, ReportsWaitForThoseOfSlowerReceivers) {
  const Receiver near, far;
  ReceiverFeedbackSet set;
  set.AddStream(1, near.manager);
  set.AddStream(2, far.manager);
  constexpr uint32_t kDelay = 3;
  uint32_t good = 0;
  for (uint32_t number = 10; number < 110; ++number) {
    near.Report(number, "1");
    if (number >= 10 + kDelay) far.Report(number - kDelay, "1");
    good += set.TakeReports().good;
  }
  EXPECT_EQ(good, 100 - kDelay);

  // Numbers that one of them will never report don't hold up the rest.
  const Receiver late;
  set.AddStream(3, late.manager);
  late.Report(112, "1");
  near.Report(110, "111");
  far.Report(107, "11111");
  EXPECT_EQ(Text(set.TakeReports()), "0/0:");
  far.Report(112, "1");
  EXPECT_EQ(Text(set.TakeReports()), "1/1: 112");
}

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
  set.RequestIntra(1);
  EXPECT_EQ(first.manager->GetIntraRequest(), 1);
}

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
  EXPECT_EQ(result.encoder_kbps, lossy.manager->GetBitrate());

  // The best link's rate, the protection of those that need some.
  set.AddStream(2, clean.manager);
  result = set.CheckBandwidth(kPixels);
  const auto largest =
      static_cast<uint32_t>(std::max(lossy.manager->GetTotalRate(), clean.manager->GetTotalRate()));
  EXPECT_EQ(result.fec_level, 2);
  EXPECT_EQ(result.encoder_kbps, largest * 2 / 3);
  EXPECT_EQ(set.MaxTotalRate(), static_cast<int32_t>(largest));

  set.AddStream(1, clean.manager);  // in the place of the lossy one
  result = set.CheckBandwidth(kPixels);
  EXPECT_EQ(result.fec_level, 0);
  EXPECT_EQ(result.encoder_kbps, static_cast<uint32_t>(clean.manager->GetTotalRate()));

  set.SetFecMode(1, 300);
  const uint32_t whole = set.CheckBandwidth(kPixels).encoder_kbps;
  EXPECT_EQ(whole, static_cast<uint32_t>(static_cast<float>(set.MaxTotalRate()) * 0.87f));
  set.SetFecMode(0, 1000);

  set.ClearNetworkStatistics();
  EXPECT_FALSE(set.AnyNetworkStatistics());
}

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
      for (uint32_t number = 0; !done; number = random() % 8 ? number + 20 : random() % 3000) {
        receiver->Report(number, std::string(20, random() % 2 ? '1' : '0'));
      }
    });
  }
  for (int i = 0; i < 20000; ++i) {
    const ReceiverFeedbackSet::Reports reports = set.TakeReports();
    ASSERT_LE(reports.pictures, 1024u);
  }
  done = true;
  for (std::thread& thread : network) thread.join();
}

}  // namespace
}  // namespace OrvanRTC
