// What the host is told of a call whose packets the test has counted.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "chat_engine/video/users/participant_manager.h"
#include "chat_engine/video/views/render_manager.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {
namespace {

// Compares what the engine reports to the host with the packets that the test itself counted on
// their way out. ReportedLoop sits in the transport: it counts each packet, passes it on to come
// back as another user's, and stores every report until the test takes it. A report covers the
// time since the one before, so the order of checkRemoteUsers, reportStatistics and TakeReports
// decides what each one holds. The status texts are compared as whole strings or by parts, with
// counts of their own.
struct Report {
  VideoSendStats sent;
  std::vector<VideoReceiverStats> received;
  bool had_list;
};

class ReportedLoop final : public VideoLoop {
 public:
  ReportedLoop() { engine->init(); }
  // Ends the engine while the lock, the counts and the reports still exist, as its calls come into
  // the overrides below.
  ~ReportedLoop() { EndEngine(); }

  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    {
      // The lock covers only the counting and is free again before the packet goes on, so a report
      // that comes meanwhile does not have to wait for the loop.
      std::lock_guard<std::mutex> guard(counts_lock_);
      ++packets_;
      bytes_ += packet->length;
    }
    return VideoLoop::SendVideoPacket(packet);
  }
  void OnStatistics(const VideoSendStats* sent, const VideoReceiverStats* received,
                    int32_t count) override {
    std::lock_guard<std::mutex> guard(counts_lock_);
    // The records are copied out of the call's arrays. A null list and an empty one would both
    // give an empty vector, so had_list keeps the difference.
    reports_.push_back({*sent, {received, received + count}, received != nullptr});
  }

  std::vector<Report> TakeReports() {
    std::lock_guard<std::mutex> guard(counts_lock_);
    // Leaves an empty list behind, so each call returns only what came since the last.
    return std::exchange(reports_, {});
  }
  int Packets() {
    std::lock_guard<std::mutex> guard(counts_lock_);
    return packets_;
  }
  int Bytes() {
    std::lock_guard<std::mutex> guard(counts_lock_);
    return bytes_;
  }

 private:
  std::mutex counts_lock_;
  int packets_ = 0;
  int bytes_ = 0;
  std::vector<Report> reports_;
};

TEST(VideoStatistics, RecordsHoldTheCallAndStartAnew) {
  constexpr int kPictures = 10;
  ReportedLoop loop;
  loop.engine->setCodecResolution(64, 48);
  loop.engine->checkRemoteUsers();
  EXPECT_TRUE(loop.TakeReports().empty()) << "the first one only begins to count";
  loop.engine->checkRemoteUsers();
  std::vector<Report> reports = loop.TakeReports();
  ASSERT_EQ(reports.size(), 1u);
  // Without any user the host gets null and not a list of none.
  EXPECT_FALSE(reports[0].had_list);

  loop.Begin();
  for (int i = 0; i < kPictures; ++i) {
    loop.PushInTime(64, 48, 50);
    // Waits for each picture before pushing the next, so that none is skipped and all ten counts
    // below can be exact.
    EXPECT_TRUE(loop.WaitFor([&](const SeenPictures& seen) { return seen.count == i + 1; }));
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(500));  // packets behind the picture
  // Somebody whose packets are of the other kind is no receiver's concern.
  const uint8_t rtp[30] = {0x80, 100};
  const VideoPacketInfo refused = {rtp, sizeof(rtp), 0, 1, 0, 1, 0, 0, 1, 1};
  EXPECT_EQ(loop.engine->receiveNetPacket(99, &refused), -1);
  loop.engine->checkRemoteUsers();
  reports = loop.TakeReports();
  ASSERT_EQ(reports.size(), 1u);
  // A copy, because reports is filled anew further down while these values are still compared.
  const VideoSendStats sent = reports[0].sent;
  EXPECT_EQ(sent.main_stream.width, 64);
  EXPECT_EQ(sent.main_stream.height, 48);
  // The second stream has half the width: 32 for 64.
  EXPECT_EQ(sent.second_stream.width, 32);
  EXPECT_EQ(sent.main_stream.frames, kPictures);
  EXPECT_EQ(sent.delivered_frames, kPictures);
  // Every packet handed to the transport counts here, and none is left over for another count.
  EXPECT_EQ(sent.main_stream.packets, loop.Packets());
  EXPECT_EQ(sent.main_stream.bytes, loop.Bytes());
  // A loose bound: the sleep above alone has taken 500 ms.
  EXPECT_GE(sent.report_interval_ms, 50);
  // Only the looped user is listed; the refused packet has not made 99 a receiver.
  ASSERT_EQ(reports[0].received.size(), 1u);
  const VideoReceiverStats user = reports[0].received[0];
  EXPECT_EQ(user.uid, static_cast<int32_t>(VideoLoop::kFirstUser));
  // Each packet sent comes back once, so the receiver's counts equal the sender's.
  EXPECT_EQ(user.packets, loop.Packets());
  EXPECT_EQ(user.bytes, loop.Bytes());
  EXPECT_EQ(user.decoded_frames, kPictures);
  EXPECT_EQ(user.decode_failures, 0);
  EXPECT_NE(user.last_render_time_ms, 0);

  loop.engine->reportStatistics();
  reports = loop.TakeReports();
  ASSERT_EQ(reports.size(), 1u);
  const VideoSendStats& next = reports[0].sent;
  EXPECT_EQ(next.main_stream.width, 64);
  EXPECT_EQ(next.main_stream.last_frame_number, sent.main_stream.last_frame_number);
  // One sum for five counts, as none of them goes below zero. The size and the last frame number
  // above stay; only what is counted per report starts at 0.
  EXPECT_EQ(next.main_stream.frames + next.main_stream.packets + next.main_stream.bytes +
                next.delivered_frames + next.report_interval_ms,
            0);
  EXPECT_EQ(reports[0].received[0].packets + reports[0].received[0].decoded_frames, 0);
  EXPECT_EQ(reports[0].received[0].last_render_time_ms, user.last_render_time_ms);
}

// The host's question does not take away what the adaptation of large groups counts.
TEST(VideoStatistics, StatusTextsCountSeparately) {
  ReportedLoop loop;
  const uint32_t uid = VideoLoop::kFirstUser;
  // An unknown user gets a text too, with zeros, and not null.
  EXPECT_STREQ(loop.engine->getUserVideoStatus(uid),
               " size 0 x 0 rendered 0 high 0 vedio 0 x 0 uid 7 connected 0 ");
  ParticipantManager::Instance().AddParticipant(uid);
  for (int i = 0; i < 3; ++i) {
    // Tells of rendered pictures directly, so no packet or decoder is needed.
    RenderEventReceiver().Tell([&](auto& engine) { engine.OnFrameRendered(uid, 640, 360); });
  }
  EXPECT_STREQ(loop.engine->getUserVideoStatus(uid),
               " size 0 x 0 rendered 3 high 1 vedio 640 x 360 uid 7 connected 0 ");
  // The question before took the 3 with it; the size and the high mark stay.
  EXPECT_STREQ(loop.engine->getUserVideoStatus(uid),
               " size 0 x 0 rendered 0 high 1 vedio 640 x 360 uid 7 connected 0 ");
  // Still 3 here: this text has a count that getUserVideoStatus does not empty.
  EXPECT_EQ(std::string(loop.engine->getStatusText()),
            " users: 1\n"
            " size 0 x 0 rendered 3 high 1 vedio 640 x 360 uid 7 connected 0 \n"
            " bpscfg 0 fpscfg 15 sizecfg 640 x 360 \n");
}

TEST(VideoStatistics, StatusTextsTellOfThoseWhoAreThereAndOfWhatIsSent) {
  ReportedLoop loop;
  constexpr uint32_t kPresent = 200;
  for (uint32_t uid = 100; uid < kPresent; ++uid) {
    ParticipantManager::Instance().AddParticipant(uid);
  }
  // The only one with a sign of activity, and the last of the 101 to be added.
  ParticipantManager::Instance().AddParticipant(kPresent)->last_activity_ms = 1;
  const auto tells = [&](const std::string& part) {
    return std::string(loop.engine->getStatusText()).find(part) != std::string::npos;
  };
  // The text stops at 60 users. User 200 is among them, so the list can't simply be the first 60
  // that were added.
  EXPECT_TRUE(tells(" users: 60\n"));
  EXPECT_TRUE(tells(" uid 200 "));
  EXPECT_TRUE(tells(" fpscfg 15 sizecfg 640 x 360 "));
  SetExternalVideoSource(nullptr);
  // Without an external source and before a camera runs there is no rate or size to tell.
  EXPECT_TRUE(tells(" fpscfg 0 sizecfg 0 x 0 ")) << "a camera would begin with what is set";
  loop.engine->setCaptureDevice(1024);
  EXPECT_EQ(loop.engine->startCapture(nullptr), 0);
  EXPECT_TRUE(tells(" fpscfg 15 sizecfg 640 x 360 "));
  EXPECT_EQ(loop.engine->startScreenCapture(false), 0);
  EXPECT_TRUE(tells(" bpscfg 0 fpscfg 0 sizecfg 0 x 0 ")) << "a page has to be readable";
}

}  // namespace
}  // namespace OrvanRTC
