// Remote users who fall silent, pause, or stop to report, on a clock that the test moves.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <span>
#include <thread>
#include <vector>

#include "chat_engine/video/users/participant_manager.h"
#include "chat_engine/video/views/render_manager.h"
#include "system_wrappers/tick_time.h"
#include "tests/chat_engine/video/recording_loop.h"
#include "tests/modules/vbfec/receiving_end.h"

namespace OrvanRTC {
namespace {

// Replays the recorded packets of one key frame under chosen uids, moves a clock by hand and
// checks what the engine makes of users who fall silent, pause, change codec or turn the camera
// off. A test feeds packets and reports through the fixture, sets now_ms, mostly calls
// checkRemoteUsers, and then reads the loop's record or the process-wide ParticipantManager.
// Pictures and requests come without a call from the test, so some tests also poll in real time,
// and the clock is atomic.
std::atomic<int64_t> now_ms;

class HousekeepingTest : public testing::Test {
 protected:
  // The clock is in place before the loop is built, so the engine starts at 1'000'000 and later
  // times can be given relative to it.
  HousekeepingTest() {
    now_ms = 1'000'000;
    TickTime::SetSource([] { return now_ms.load(); });
    loop_ = std::make_unique<RecordingLoop>();
    packets_ = loop_->Record(64, 48, 100);
    loop_->engine->checkRemoteUsers();
  }

  // The loop goes first, so that its engine no longer runs when the clock source is taken away.
  // The source belongs to the whole process and must not outlast the test.
  ~HousekeepingTest() override {
    loop_.reset();
    TickTime::SetSource(nullptr);
  }

  void ReceiveVideo(uint32_t uid) {
    for (const LoopedPacket& packet : packets_) loop_->Receive(uid, packet);
  }

  // The report of one good picture.
  void ReceiveReport(uint32_t uid) {
    static constexpr uint8_t kReport[] = {0xAA, 0xAA, 8, 6, 0, 1, 0, 0, 0, 1, 0x80};
    EXPECT_EQ(loop_->engine->receiveNetMessage(uid, kReport, sizeof(kReport)), 1);
  }

  static bool IsPresent(uint32_t uid) {
    const std::vector<uint32_t> present = ParticipantManager::Instance().ListPresentParticipants();
    return std::find(present.begin(), present.end(), uid) != present.end();
  }

  std::unique_ptr<RecordingLoop> loop_;
  std::vector<LoopedPacket> packets_;  // of one key frame
};

TEST_F(HousekeepingTest, SilentUsersGoAndPausedOnesAreReported) {
  ASSERT_FALSE(packets_.empty());
  // The limit is 4000 ms, itself included. Silence in video and messages alike removes the user;
  // messages alone keep him, and the pause of his video is then reported. An idle_ms of 0 means no
  // report.
  const struct {
    const char* name;
    int64_t video_ms;    // ago
    int64_t message_ms;  // ago; -1: none came
    bool present;
    int32_t idle_ms;
  } cases[] = {
      {"just heard", 0, -1, true, 0},
      {"silent for 4 s", 4000, -1, true, 0},
      {"silent for longer", 4001, -1, false, 0},
      {"messages, video within 4 s", 4000, 100, true, 0},
      {"messages, no video", 4001, 100, true, 4001},
      {"messages stopped, too", 9000, 4001, false, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    // A uid for each case, 7 to 12, keeps what one user leaves behind out of the next case.
    const uint32_t uid = 7 + static_cast<uint32_t>(&test - cases);
    ReceiveVideo(uid);
    const int64_t begin_ms = now_ms;
    if (test.message_ms >= 0) {
      // Video comes at begin_ms and the check at begin_ms + video_ms, so the report has to fall
      // message_ms before the check. For 4001 and 100 it comes at 3901: at the check the video is
      // 4001 ms old and the message 100 ms.
      now_ms = begin_ms + test.video_ms - test.message_ms;
      ReceiveReport(uid);
    }
    now_ms = begin_ms + test.video_ms;
    loop_->engine->checkRemoteUsers();
    EXPECT_EQ(IsPresent(uid), test.present);
    EXPECT_EQ(loop_->TakeIdleMs(uid), test.idle_ms);
    loop_->engine->stopRemoteVideo(uid);
    EXPECT_FALSE(IsPresent(uid));
  }
}

// Each pause is reported again and again, and its end with a first picture.
TEST_F(HousekeepingTest, AResumedVideoBeginsWithAFirstPicture) {
  const auto wait_for_first = [&](int count) {
    // Decoding ends some time after the packets are handed in, hence up to 500 waits of 10 ms. The
    // count that was reached is returned, so a failure shows it.
    for (int i = 0; i < 500 && loop_->FirstPictures(7) < count; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      now_ms += 10;  // frames may wait a moment for missing ones
    }
    return loop_->FirstPictures(7);
  };
  ReceiveVideo(7);
  EXPECT_EQ(wait_for_first(1), 1);
  for (const int32_t idle_ms : {5000, 7000, 9000}) {
    // Set from the start and not added to, because wait_for_first has moved the clock by an
    // unknown amount. The pause counts from the arrival of the video at 1'000'000.
    now_ms = 1'000'000 + idle_ms;
    // Without a fresh report the user would be silent for more than 4 s and be removed instead of
    // reported as paused.
    ReceiveReport(7);
    loop_->engine->checkRemoteUsers();
    EXPECT_EQ(loop_->TakeIdleMs(7), idle_ms);
  }
  packets_ = loop_->Record(64, 48, 50);
  ReceiveVideo(7);
  EXPECT_EQ(wait_for_first(2), 2);
}

// Around a change packets of both codecs come, in any order. Each change costs the user's decoder.
TEST_F(HousekeepingTest, LatePacketsDoNotBringTheFormerCodecBack) {
  // The values are compared with codec_class, so their order matters.
  enum Codec : int32_t { kVp8, kH264 };
  const struct {
    const char* name;
    int64_t after_ms;
    Codec codec;
    bool key_frame;
    Codec codec_afterwards;
  } steps[] = {{"the first one", 0, kH264, true, kH264},
               {"behind a lost key frame", 20, kVp8, false, kH264},
               {"a key frame", 20, kVp8, true, kVp8},
               {"late", 20, kH264, false, kVp8},
               {"a late key frame", 20, kH264, true, kVp8},
               {"the next picture", 20, kVp8, false, kVp8},
               {"nothing else came for long", 300, kH264, false, kH264}};
  // One user goes through all steps, so each result rests on those before. The VP8 key frame
  // switches; an H.264 key frame 40 ms later doesn't switch back; yet 300 ms after the last VP8
  // packet an H.264 packet that begins no key frame is enough.
  for (const auto& step : steps) {
    SCOPED_TRACE(step.name);
    now_ms += step.after_ms;
    LoopedPacket packet = packets_.at(0);
    // A copy of the recorded packet is relabelled and its payload stays the same. That will do, as
    // the test looks at the chosen codec and not at a picture.
    packet.data[1] = step.codec == kVp8 ? 36 : 40;
    packet.info.frame_kind = step.key_frame ? 0 : 1;
    loop_->Receive(7, packet);
    EXPECT_EQ(ParticipantManager::Instance().GetParticipant(7)->codec_class, step.codec_afterwards);
  }
}

// Of one who joins without microphone and camera the others hear nothing else.
TEST_F(HousekeepingTest, WhoseWindowIsEmptyIsAskedForAPicture) {
  constexpr uint32_t kSilent = 7, kSeen = 8, kNotWanted = 9;
  // Indexed by uid, so 9 needs ten places; at() throws for a uid beyond them.
  std::array<std::atomic<int>, 10> requests{};
  const MessageOutlet outlet([&](int32_t uid, std::span<const uint8_t> message) {
    if (message[2] == kMessageIntraRequest) ++requests.at(static_cast<size_t>(uid));
  });
  for (const uint32_t uid : {kSilent, kSeen, kNotWanted}) {
    // The uid doubles as a window handle: distinct for each user and not null, which would mean no
    // window.
    void* const window = reinterpret_cast<void*>(intptr_t{uid});
    PendingUserView(window, uid);
    BindUserView(uid, window, 2, 0);
  }
  ReceiveVideo(kSeen);
  loop_->engine->EnableRemoteVideo(kNotWanted, false);

  const int64_t begin_ms = now_ms;
  // Times count from begin_ms and requests are running totals. None is due at 200 ms, the first
  // has come by 300 and the second between 500 and 600; later ones are further apart.
  const struct {
    int64_t after_ms;
    int requests;
  } steps[] = {{200, 0}, {300, 1}, {500, 1}, {600, 2}, {1000, 2}, {1200, 3}, {2300, 4}};
  const auto expect = [&](int count) {
    for (int i = 0; i < 1000 && requests[kSilent] < count; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(150));  // for one too many
    EXPECT_EQ(requests[kSilent], count);
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(step.after_ms);
    now_ms = begin_ms + step.after_ms;
    expect(step.requests);
  }
  // The start of a call begins the asking anew: 300 ms later a request is due, as in the step of
  // 300 above.
  loop_->engine->onCallStart();
  now_ms += 300;
  expect(5);
  EXPECT_EQ(requests[kSeen], 0);
  EXPECT_EQ(requests[kNotWanted], 0);
  ClearUserViews();
}

// In a group small windows get small pictures.
TEST_F(HousekeepingTest, WhoStaysAloneIsAskedForTheLargeStream) {
  for (const bool host_tells : {false, true}) {
    SCOPED_TRACE(host_tells);
    ReceiveVideo(7);
    ReceiveVideo(8);
    EXPECT_EQ(loop_->engine->setRemoteVideoStream(7, 1), 0);
    // Drops the wishes sent so far, so that the map below holds just what the other's leaving
    // brings about.
    loop_->TakeStreams();
    if (host_tells) {
      loop_->engine->stopRemoteVideo(8);
    } else {
      // User 8 was last heard 5000 ms ago and is removed by the check; 7 sends once more after the
      // jump and stays.
      now_ms += 5000;
      ReceiveVideo(7);
      loop_->engine->checkRemoteUsers();
    }
    EXPECT_EQ(loop_->TakeStreams(), (std::map<uint32_t, int32_t>{{7, 0}}));
  }
}

// He still reports on the others' pictures, and may show his own again.
TEST_F(HousekeepingTest, WhoTurnsHisCameraOffLeavesTheOthersLarge) {
  constexpr int64_t kPictureMs = 100;
  std::map<uint32_t, int32_t> wanted;
  // Goes on in steps of 100 ms, in which both users report but only those filming send video.
  // Wishes are merged into a map that outlives the pass, so a stream that isn't asked for again
  // keeps its last value.
  const auto pass = [&](int64_t ms, std::vector<uint32_t> filming) {
    for (const int64_t end_ms = now_ms + ms; now_ms < end_ms; now_ms += kPictureMs) {
      for (const uint32_t uid : {7, 8}) ReceiveReport(uid);
      for (const uint32_t uid : filming) ReceiveVideo(uid);
    }
    for (const auto& [uid, stream] : loop_->TakeStreams()) wanted[uid] = stream;
    return wanted;
  };
  pass(1000, {7, 8});
  RenderEventReceiver().Tell([](VideoRenderObserver& engine) {
    for (const uint32_t uid : {7, 8}) engine.OnViewSizeChanged(uid, 320, 180);
  });
  const std::map<uint32_t, int32_t> both_small = {{7, 1}, {8, 1}};
  EXPECT_EQ(pass(1000, {7, 8}), both_small);
  loop_->engine->stopRemoteVideo(8);
  ReceiveVideo(8);
  EXPECT_EQ(pass(500, {7, 8}), both_small) << "who is stopped goes on sending";
  // Three seconds without pictures from 8 change nothing yet. Within the next four, 7 is asked for
  // stream 0 again, though 8 still reports.
  EXPECT_EQ(pass(3000, {7}), both_small) << "some small streams have few pictures";
  EXPECT_EQ(pass(4000, {7})[7], 0);
  EXPECT_EQ(pass(1000, {7, 8}), both_small);
}

// Views that are cleared in mid-call take the decoders along; the video goes on all the same.
TEST_F(HousekeepingTest, ClearedViewsLeaveNobodyBehind) {
  ReceiveVideo(7);
  ReceiveVideo(8);
  ParticipantManager::Instance().ClearUserViews();
  // Packets after the clearing bring 8 back, while 7 sends nothing more and stays away. A key
  // frame request then gives -2 for 7 and 0 for 8.
  ReceiveVideo(8);
  loop_->engine->checkRemoteUsers();
  EXPECT_FALSE(IsPresent(7));
  EXPECT_TRUE(IsPresent(8));
  EXPECT_EQ(loop_->engine->requestRemoteKeyFrame(7), -2);
  EXPECT_EQ(loop_->engine->requestRemoteKeyFrame(8), 0);
}

}  // namespace
}  // namespace OrvanRTC
