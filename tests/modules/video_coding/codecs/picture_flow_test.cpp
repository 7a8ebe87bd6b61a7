#include "modules/video_coding/codecs/picture_flow.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>

#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

// Or it would fill the queue again, and the voice get lost. Where the receiver tells nothing, or
// more came, strong parity makes up for chance.
TEST(PictureFlow, AfterALostFirstKeyPictureTheNextOneFitsTheWay) {
  const struct {
    int32_t came_kbps;
    int32_t pace_kbps, fec_level;
  } cases[] = {{0, 100, 1}, {150, 100, 1}, {90, 72, 4}, {1, 25, 4}};
  for (const auto& one : cases) {
    ReceiverFeedbackSet receivers;
    receivers.AddStream(1, std::make_shared<BcManager>());
    PictureFlow flow;
    flow.OnPicture(0, true, 10000, 1000, &receivers);
    ReceiverFeedbackSet::Reports lost;
    lost.pictures = 1;
    flow.OnReports(lost);
    flow.Update({.first_kbps = one.came_kbps});
    EXPECT_EQ(flow.KeyFecLevel(0), one.fec_level) << one.came_kbps;
    EXPECT_EQ(flow.OnPicture(1, true, 10000, 3000, &receivers).pace_kbps, one.pace_kbps);
    EXPECT_EQ(flow.KeyFecLevel(0), 1) << "should that one get lost, too";
    flow.OnReports(lost);  // again, late
    EXPECT_FALSE(flow.IsNextKeyDue(3000, 320, 3100));
  }
}

// A page that is scrolled takes a narrow way seconds.
TEST(PictureFlow, LargePicturesLeaveRoomForTheVoice) {
  const struct {
    int32_t limit_kbps;
    size_t bytes;
    int32_t pace_kbps;
  } cases[] = {{100, 17000, 85}, {100, 4000, 100}, {75, 17000, 70}, {50, 17000, 50}};
  for (const auto& one : cases) {
    ReceiverFeedbackSet receivers;
    receivers.AddStream(1, std::make_shared<BcManager>());
    PictureFlow flow;
    flow.Update({.limit_kbps = one.limit_kbps});
    EXPECT_EQ(flow.OnPicture(0, false, one.bytes, 1000, &receivers).pace_kbps, one.pace_kbps);
  }
}

// A page's takes a narrow way seconds. Others before it is there would go on for good.
TEST(PictureFlow, AKeyPictureOfTheSmallStreamLeavesBeforeTheNextOne) {
  ReceiverFeedbackSet receivers;
  receivers.AddStream(1, std::make_shared<BcManager>());
  PictureFlow flow;
  ReceiverFeedbackSet::Reports good;
  good.pictures = good.good = 1;
  flow.OnReports(good);
  const PacketPlan packets = flow.OnPicture(0, true, 1000, 1000, &receivers);
  EXPECT_TRUE(flow.IsNextKeyDue(1000, 640, 1800));
  PacketPlan slow = packets;
  slow.data_packets = 28;
  slow.pace_kbps = 50;
  flow.OnSmallKey(slow, 1000);
  EXPECT_FALSE(flow.IsNextKeyDue(1000, 640, 3500));
  EXPECT_TRUE(flow.IsNextKeyDue(1000, 640, 9000));
}

// Nobody reports on the key pictures of those who watch without a word, while all others take the
// small stream. Whoever comes back to the large one has them neither lost nor to wait for.
TEST(PictureFlow, KeyPicturesForOnlookersHoldUpNobody) {
  BcManager::SetDualStreamMode(true);
  for (const bool small_stream_reports : {false, true}) {
    SCOPED_TRACE(small_stream_reports);
    const auto manager = std::make_shared<BcManager>();
    manager->SetLowStreamRequest(1);
    ReceiverFeedbackSet receivers(small_stream_reports);
    receivers.AddStream(1, manager);
    PictureFlow flow;
    flow.Update({.limit_kbps = 100});
    for (uint32_t number = 0; number < 3; ++number) {
      EXPECT_GE(flow.OnPicture(number, true, 30000, 1000 * number, &receivers).pace_kbps, 2000);
      EXPECT_FALSE(flow.MustWait(1000 * number + 100));
    }
    if (small_stream_reports) continue;  // he can confirm them
    manager->SetLowStreamRequest(0);
    receivers.TakeReports();
    EXPECT_EQ(flow.OnPicture(3, true, 4000, 10000, &receivers).pace_kbps, 100);
  }
  BcManager::SetDualStreamMode(false);
}

}  // namespace
}  // namespace OrvanRTC
