// Remote users in the host's windows: bound, swapped and unbound while their pictures come in.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <thread>
#include <vector>

#include "chat_engine/video/users/participant_manager.h"
#include "chat_engine/video/views/render_manager.h"
#include "common/byte_order.h"
#include "tests/chat_engine/video/recording_loop.h"
#include "tests/chat_engine/video/views/noted_rendering.h"

namespace OrvanRTC {
namespace {

// The users' views and the rendering record are global and outlive a test, so the fixture clears
// the views before and after each one and checks that no module is left behind.
class ViewsTest : public testing::Test {
 protected:
  ViewsTest() {
    ResetRendering();
    ParticipantManager::Instance().ClearUserViews();
  }
  ~ViewsTest() override {
    // The engine has to go first, since modules that it still holds would be counted as left.
    loop_.reset();
    ParticipantManager::Instance().ClearUserViews();
    EXPECT_EQ(RenderModulesLeft(), 0u) << "a render module is left";
  }

  // The window is a small number cast to a pointer. The noted modules use it as a key and don't
  // look behind it, so any distinct number will do.
  static void Bind(uint32_t uid, intptr_t window, int32_t mode = 2) {
    PendingUserView(reinterpret_cast<void*>(window), uid);
    BindUserView(uid, reinterpret_cast<void*>(window), mode, 0);
  }

  // Feeds in all packets of one 64x48 picture as if uid had sent them. Drawing may come later, so
  // tests wait for it with Happens.
  void ReceivePicture(uint32_t uid, uint8_t luma) {
    for (const LoopedPacket& packet : loop_->Record(64, 48, luma)) loop_->Receive(uid, packet);
  }

  // Within 5 s.
  template <typename Condition>
  static bool Happens(Condition condition) {
    // 500 rounds of 10 ms make the 5 s.
    for (int i = 0; i < 500 && !condition(); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    // The condition is asked once more after it has held, so it must go on holding and must bear
    // another call, also where it sends packets itself.
    return condition();
  }

  // A pointer, so that a test can replace the whole engine while it runs.
  std::unique_ptr<RecordingLoop> loop_ = std::make_unique<RecordingLoop>();
};

// Each row has a user and a window of its own, so what one row leaves behind can't help or hinder
// the next.
TEST_F(ViewsTest, EachRefusalHasItsEventAndLeavesNoStream) {
  const struct {
    uint32_t uid;
    intptr_t window;
    bool enabled;
    RenderFailure failure;
    int32_t event;  // 0: none
  } cases[] = {
      {7, 0, true, RenderFailure::kNone, 0x100000F},  // never heard of
      {8, 1, false, RenderFailure::kNone, 0x1000010},
      {9, 2, true, RenderFailure::kNoModule, 0x1000012},
      {10, 3, true, RenderFailure::kNoStream, 0x1000012},
      {11, 4, true, RenderFailure::kNoStart, 0x1000013},
      {12, 5, true, RenderFailure::kNone, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.uid);
    // A failure holds until the next call, so each row sets its own, also when it is kNone.
    FailRendering(test.failure);
    if (test.window != 0) Bind(test.uid, test.window);
    ParticipantManager::Instance().SetEnabled(test.uid, test.enabled);
    // Throws away what binding and switching may have raised, so that the events below come from
    // the start alone.
    loop_->TakeEvents();
    loop_->engine->startRemoteRender(test.uid);
    const std::vector<int32_t> events = loop_->TakeEvents();
    EXPECT_EQ(events, test.event ? std::vector<int32_t>{test.event} : std::vector<int32_t>{});
    // The noted module sets started even when it refuses to start, so false in the kNoStart row
    // shows that the engine destroyed it. Window 0 has no entry and reads false too.
    EXPECT_EQ(WindowState(test.window).started, test.event == 0);
    // What failed once works as soon as the reason is gone.
    if (test.window == 0 || test.event == 0) continue;
    FailRendering(RenderFailure::kNone);
    // This is the reason that goes away for user 8; the others were switched on already and needed
    // a renderer that works.
    ParticipantManager::Instance().SetEnabled(test.uid, true);
    loop_->engine->startRemoteRender(test.uid);
    EXPECT_TRUE(WindowState(test.window).started);
  }
}

TEST_F(ViewsTest, PicturesGoToTheBoundWindowAndStayWhenItChanges) {
  Bind(7, 1);
  Bind(8, 2, 1);
  ReceivePicture(7, 70);  // starts the drawing by itself
  ReceivePicture(8, 80);
  EXPECT_TRUE(Happens([] { return WindowState(1).last_luma == 70; }));
  EXPECT_TRUE(Happens([] { return WindowState(2).last_luma == 80; }));
  EXPECT_GT(ParticipantManager::Instance().GetParticipant(7)->decoded_ms, 0)
      << "his small stream will be asked for";
  EXPECT_EQ(WindowState(2).mode, 1);
  EXPECT_FALSE(WindowState(1).mirrored);

  // The swap has to bring each user's last picture along: 80 becomes the start image of window 1
  // and 70 that of window 2, before another packet arrives.
  EXPECT_EQ(loop_->engine->SwitchViewByUid(7, 8), 0);
  EXPECT_EQ(WindowState(1).stream_id, 8u);
  EXPECT_EQ(WindowState(1).start_image_luma, 80);
  EXPECT_EQ(WindowState(2).start_image_luma, 70);
  // A new luma, as 70 could not tell a fresh picture from an old one.
  ReceivePicture(7, 71);
  EXPECT_TRUE(Happens([] { return WindowState(2).last_luma == 71; }));

  // A user who is bound elsewhere moves with the next start, one without window vanishes.
  Bind(7, 3);
  // A null window unbinds the user.
  BindUserView(8, nullptr, 0, 0);
  loop_->engine->startRemoteRender(7);
  // The start image is the newest picture, 71, and not the 70 from before the swap.
  EXPECT_EQ(WindowState(3).start_image_luma, 71);
  // A picture that is just being drawn keeps its window's stream for a moment.
  EXPECT_TRUE(Happens([] { return WindowState(1).stream_id + WindowState(2).stream_id == 0; }));

  // Swapping a user with himself, or with 99, who has no view, is refused.
  EXPECT_EQ(loop_->engine->SwitchViewByUid(7, 7), -22);
  EXPECT_EQ(loop_->engine->SwitchViewByUid(7, 99), -22);
  loop_->engine->stopRemoteRender();
  EXPECT_TRUE(Happens([] { return WindowState(3).stream_id == 0; }));
}

TEST_F(ViewsTest, AWindowThatTheHostTookAwayIsNotDrawnAgain) {
  Bind(7, 1);
  ReceivePicture(7, 70);
  EXPECT_TRUE(Happens([] { return WindowState(1).last_luma == 70; }));
  // Stands for the host, who says that the window is gone while user 7 is still drawn there.
  RenderObserver().OnWindowReleased(reinterpret_cast<void*>(1));
  // Neither the explicit start nor the picture after it may make a module for the released window,
  // so the count has to stay.
  const int before = RenderModulesMade();
  loop_->engine->stopRemoteRender();
  loop_->engine->startRemoteRender(7);
  ReceivePicture(7, 71);
  EXPECT_EQ(RenderModulesMade(), before);
  // A new window may have the same address, also while the old stream still runs.
  for (const uint8_t luma : {72, 73}) {
    Bind(7, 1);
    loop_->engine->startRemoteRender(7);
    ReceivePicture(7, luma);
    EXPECT_TRUE(Happens([&] { return WindowState(1).last_luma == luma; }));
    // In the first round the old stream was stopped before the window came back. This release
    // leaves the stream of that round running, so the second round covers the other case.
    RenderObserver().OnWindowReleased(reinterpret_cast<void*>(1));
  }
  // One new module for each of the two rounds.
  EXPECT_EQ(RenderModulesMade(), before + 2);
}

// Each case starts with user 8 drawn in window 1 and then gives the window away in another manner.
// If his stream stayed, window 1 would count one stream more than expected.
TEST_F(ViewsTest, AWindowShowsOnlyWhomItWasBoundToLast) {
  VideoEngineControl& engine = *loop_->engine;
  SetExternalVideoSource(nullptr);
  engine.setCaptureDevice(1024);
  // The last case needs the own camera running. User 0 stands for it when windows are bound.
  ASSERT_EQ(engine.startCapture(nullptr), 0);
  const auto clear = [] { ParticipantManager::Instance().ClearUserViews(); };
  const struct {
    const char* name;
    std::function<void()> change;
    int in_first, in_second;  // streams that are drawn in these windows
  } cases[] = {
      {"all views are cleared",
       [&] {
         clear();
         Bind(7, 1);
         engine.startRemoteRender(7);
       },
       1, 0},
      {"the next one gets another window",
       [&] {
         clear();
         Bind(7, 2);
         engine.startRemoteRender(7);
       },
       0, 1},
      {"the next one is switched on",
       [&] {
         Bind(7, 1);
         // No start follows: switching a bound user on is enough to have him drawn.
         engine.EnableRemoteVideo(7, true);
       },
       1, 0},
      {"others change windows",
       [&] {
         Bind(7, 1);
         Bind(9, 2);
         // Nobody starts 7 or 9 by hand, so the swap itself has to bring up both streams, 9 in
         // window 1 and 7 in window 2.
         engine.SwitchViewByUid(7, 9);
       },
       1, 1},
      {"the own picture comes and goes",
       [&] {
         Bind(0, 1);
         engine.enableLocalVideoRender(true);
         // A count of 2 would mean that user 8 is still drawn under the own picture.
         EXPECT_EQ(WindowState(1).streams, 1);
         clear();
         Bind(7, 1);
         engine.startRemoteRender(7);
       },
       1, 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    Bind(8, 1);
    engine.startRemoteRender(8);
    test.change();
    EXPECT_EQ(WindowState(1).streams, test.in_first);
    EXPECT_EQ(WindowState(2).streams, test.in_second);
    // Unbound and stopped, so that the next case finds both windows empty; the check below also
    // covers the own picture.
    clear();
    engine.stopRemoteRender();
    EXPECT_EQ(RenderModulesLeft(), 0u);
  }
}

// Switching off must win even when it arrives in the middle of other work. The hook of the noted
// modules makes that moment exact, where a second thread would hit it by chance.
TEST_F(ViewsTest, WhoIsSwitchedOffIsNotDrawn) {
  const auto switch_off = [this] { loop_->engine->EnableRemoteVideo(7, false); };
  const struct {
    const char* name;
    std::function<void(VideoEngineControl&)> act;
  } cases[] = {
      {"after windows were swapped",
       [&](VideoEngineControl& engine) {
         engine.SwitchViewByUid(7, 8);
         switch_off();
       }},
      {"while he is started for the first time",
       [&](VideoEngineControl& engine) {
         // switch_off runs inside CreateVideoRender, before the module for user 7 exists, so the
         // engine has to notice it afterwards.
         OnNextRenderModule(switch_off);
         engine.startRemoteRender(7);
       }},
      {"while somebody else leaves his window",
       [&](VideoEngineControl& engine) {
         engine.startRemoteRender(8);
         Bind(7, 2);
         // Set after user 8 is drawn, as making his module would have used up the hook.
         OnNextRenderModule(switch_off);
         engine.EnableRemoteVideo(7, true);
       }},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    // Reset first: a plain assignment would build the new engine while the old one still lives.
    loop_.reset();
    loop_ = std::make_unique<RecordingLoop>();
    Bind(7, 1);
    Bind(8, 2);
    test.act(*loop_->engine);
    // Both windows are checked, since a swap may have put user 7 into either. An empty one reads
    // 0.
    for (const intptr_t window : {1, 2}) EXPECT_NE(WindowState(window).stream_id, 7u);
  }
}

TEST_F(ViewsTest, AWindowThatIsBoundAgainHasTheNewMode) {
  VideoEngineControl& engine = *loop_->engine;
  // Returns the mode in force right after the start, without waiting.
  const auto start = [&] {
    engine.startRemoteRender(7);
    return WindowState(1).mode;
  };
  Bind(7, 1, 2);
  // The mode changes to 3 while the module for mode 2 is being made. The later word counts, so 3
  // must come out.
  OnNextRenderModule([&] { engine.setRenderMode(7, 3); });
  EXPECT_EQ(start(), 3) << "the host was faster";
  Bind(7, 1, 1);
  EXPECT_EQ(start(), 1);
  EXPECT_EQ(RenderModulesMade(), 2) << "a renderer of the host's own is made with it";
  // Unbinding in between must not let the old mode 1 survive into the next binding.
  BindUserView(7, nullptr, 0, 0);
  Bind(7, 1, 0);
  EXPECT_EQ(start(), 0);
  const int before = RenderModulesMade();
  // Brings the running stream to mode 2 first, so that the binding below changes nothing and the
  // module can stay. A binding with another mode made a new one above.
  engine.setRenderMode(7, 2);
  Bind(7, 1, 2);
  EXPECT_EQ(start(), 2);
  EXPECT_EQ(RenderModulesMade(), before) << "the picture would blink";
}

// Windows may be bound and drawn into before their users come.
TEST_F(ViewsTest, UsersWhoAreYetToComeAreShownAndTakenAwayAsTheHostSays) {
  VideoEngineControl& engine = *loop_->engine;
  Bind(8, 2);
  engine.startRemoteRender(8);
  ReceivePicture(7, 70);
  // User 7 was the only one heard so far. His leaving must not end the drawing that already waits
  // for user 8.
  engine.stopRemoteVideo(7);  // nobody else is there
  EXPECT_TRUE(engine.isRemoteRendering());
  ReceivePicture(8, 80);
  EXPECT_TRUE(Happens([] { return WindowState(2).last_luma == 80; }));

  loop_->TakeEvents();
  // User 8 is drawn already, so this changes nothing and still succeeds.
  EXPECT_EQ(engine.EnableRemoteVideo(8, true), 0);
  EXPECT_EQ(engine.EnableRemoteVideo(8, false), 0);
  EXPECT_TRUE(Happens([] { return WindowState(2).stream_id == 0; }));
  EXPECT_FALSE(engine.isRemoteRendering());

  // User 9 is switched off before he is bound or heard; the choice has to be remembered until he
  // comes.
  EXPECT_EQ(engine.EnableRemoteVideo(9, false), 0);
  Bind(9, 3);
  for (const uint32_t uid : {8, 9}) {
    // User 8 has window 2 and user 9 window 3.
    const auto window = static_cast<intptr_t>(uid - 6);
    ReceivePicture(uid, 90);
    // A picture of somebody who is switched off draws nothing and is no error either, hence no
    // event.
    EXPECT_EQ(WindowState(window).stream_id, 0u);
    EXPECT_TRUE(loop_->TakeEvents().empty());
    EXPECT_EQ(engine.EnableRemoteVideo(uid, true), 0);
    ReceivePicture(uid, 91);
    EXPECT_TRUE(Happens([=] { return WindowState(window).last_luma == 91; }));
  }
}

// Without a working renderer the host hears of it now and then, not with every packet.
TEST_F(ViewsTest, AFailingRendererIsTriedOnceASecond) {
  FailRendering(RenderFailure::kNoStream);
  Bind(7, 1);
  loop_->TakeEvents();
  const int64_t begin_ms = TickTime::NowMs();
  for (uint8_t luma = 0; luma < 10; ++luma) ReceivePicture(7, luma);
  // One attempt at once and one after each full second, with one to spare: within 2300 ms there
  // may be 4, while tries at 0, 1 and 2 s make 3. The limit follows the clock, so a slow machine
  // doesn't break the test.
  const int64_t attempts = 2 + (TickTime::NowMs() - begin_ms) / 1000;
  EXPECT_LE(RenderModulesMade(), attempts);
  EXPECT_LE(static_cast<int64_t>(loop_->TakeEvents().size()), attempts);
}

TEST_F(ViewsTest, RotationsAreToldOnce) {
  Bind(7, 1);
  const std::vector<LoopedPacket> packets = loop_->Record(64, 48, 1);
  const auto receive = [&](uint8_t quarter_turns) {
    for (LoopedPacket packet : packets) {
      // The low two bits of the second byte carry the turn: they are cleared, then set to 1 for 90
      // degrees or 2 for 180. The packet is a copy, so the recorded one stays as it was.
      packet.data[1] = static_cast<uint8_t>((packet.data[1] & ~3) | quarter_turns);
      loop_->Receive(7, packet);
    }
  };
  receive(1);
  // The same turn again must not be told again.
  receive(1);
  receive(2);
  loop_->engine->setRenderRotation(90);
  const std::vector<std::pair<int32_t, int32_t>> rotations = WindowState(1).rotations;
  ASSERT_GE(rotations.size(), 3u);
  // Just the last three are compared, as the module may be told of a rotation before the first of
  // these. The first number is the picture's turn, the second the host's.
  EXPECT_EQ(std::vector(rotations.end() - 3, rotations.end()),
            (std::vector<std::pair<int32_t, int32_t>>{{90, 0}, {180, 0}, {180, 90}}));
  // Reaching the end means that no two neighbours are equal.
  EXPECT_EQ(std::adjacent_find(rotations.begin(), rotations.end()), rotations.end());
}

// Nobody tells how the own camera is held; its pictures stand upright.
TEST_F(ViewsTest, TheOwnWindowTurnsAsTheHostSays) {
  Bind(0, 1);
  loop_->engine->setCaptureDevice(1024);
  loop_->engine->setCaptureRotation(180);
  loop_->engine->setRenderRotation(90);
  // Both rotations are set before the capture starts, and the window is told once, {0, 90}; the
  // 180 of the capture doesn't show in it.
  ASSERT_EQ(loop_->engine->startCapture(nullptr), 0);
  loop_->engine->setRenderRotation(0);
  EXPECT_EQ(WindowState(1).rotations, (std::vector<std::pair<int32_t, int32_t>>{{0, 90}, {0, 0}}));
}

TEST_F(ViewsTest, AnyUserIsSeenBesideTheOwnCamera) {
  const std::vector<LoopedPacket> packets = loop_->Record(64, 48, 70);
  SetExternalVideoSource(nullptr);
  Bind(0, 1);
  loop_->engine->setCaptureDevice(1024);
  ASSERT_EQ(loop_->engine->startCapture(nullptr), 0);
  // 4097 is 4096 + 1, so both users have the same low 12 bits, and an id cut to those would mix
  // them up. Both take window 2 in turn, so the second also has to push out the first.
  for (const uint32_t uid : {1u, 4097u}) {
    Bind(uid, 2);
    for (const LoopedPacket& packet : packets) loop_->Receive(uid, packet);
    EXPECT_TRUE(Happens([=] { return WindowState(2).stream_id == uid; }));
    EXPECT_TRUE(Happens([=] { return WindowState(2).pictures > 0; }));
  }
  // More than one picture shows that the own camera goes on while others are drawn.
  EXPECT_TRUE(Happens([=] { return WindowState(1).pictures > 1; }));
  // Stopping the own picture must leave the remote one alone.
  EXPECT_EQ(loop_->engine->stopLocalRender(), 0);
  EXPECT_TRUE(loop_->engine->isRemoteRendering());
}

TEST_F(ViewsTest, SmallViewsTakeTheSmallStream) {
  constexpr struct {
    uint32_t uid;
    // The stream is the one the engine should ask for, 1 being the small one. User 9 shows that a
    // height of 400 doesn't make a view large when it is just 200 wide.
    int32_t width, height, stream;
  } kViews[] = {{7, 320, 240, 1}, {8, 640, 360, 0}, {9, 200, 400, 1}};
  const auto packets = loop_->Record(64, 48, 1);
  const auto report_sizes = [&] {
    for (const auto& view : kViews) {
      // Reports sizes as a renderer would, then takes the wishes that the engine sent because of
      // them.
      RenderObserver().OnViewSizeChanged(view.uid, view.width, view.height);
    }
    return loop_->TakeStreams();
  };
  for (const auto& view : kViews) {
    Bind(view.uid, view.uid);
    for (const LoopedPacket& packet : packets) loop_->Receive(view.uid, packet);
  }
  // Drops the wishes from the users' arrival, so that the next ones come from the sizes alone.
  loop_->TakeStreams();
  EXPECT_EQ(report_sizes(), (std::map<uint32_t, int32_t>{{7, 1}, {8, 0}, {9, 1}}));
  for (const int32_t layout : {3, 0}) {
    loop_->engine->setLayoutType(layout);
    // Layout 3 makes even the large view of user 8 take stream 1, and layout 0 brings him back to
    // 0; true compares equal to 1.
    EXPECT_EQ(loop_->TakeStreams()[8], layout == 3);
  }

  // With many users the host's own choice holds.
  for (const LoopedPacket& packet : packets) loop_->Receive(10, packet);
  EXPECT_EQ(loop_->engine->setRemoteVideoStream(8, 1), 0);
  // A stream number of 2 is refused, and the choice of 1 holds.
  EXPECT_EQ(loop_->engine->setRemoteVideoStream(8, 2), -1);
  EXPECT_EQ(loop_->TakeStreams()[8], 1);
  // The same sizes that led to three wishes above now lead to none.
  EXPECT_TRUE(report_sizes().empty());
}

TEST_F(ViewsTest, ANarrowWayIsForgottenWithItsGroupAndItsCall) {
  const std::vector<uint32_t> group = {7, 8};
  LoopedPacket packet = loop_->Record(64, 48, 1).front();
  // The first 40 bytes keep the header, whose packet numbers are what counts here.
  packet.data.resize(40);
  uint16_t sequence_number = 0;
  std::map<uint32_t, int32_t> wanted;
  const auto becomes = [&](const std::vector<uint32_t>& uids, int32_t stream) {
    return Happens([&] {
      // The numbers go 5, 10, 15, so one packet in five arrives.
      sequence_number += 5;  // four are lost
      // High byte first: 261 is 0x0105 and becomes 1 and 5.
      packet.data[2] = static_cast<uint8_t>(sequence_number >> 8);
      packet.data[3] = static_cast<uint8_t>(sequence_number);
      for (const uint32_t uid : uids) loop_->Receive(uid, packet);
      // TakeStreams hands out the wishes since the last call, so they are gathered here over the
      // rounds, the newest one for each user.
      for (const auto& [uid, switched] : loop_->TakeStreams()) wanted[uid] = switched;
      // contains is needed as operator[] would give 0 for a user nobody asked about, which looks
      // like a wish for the large stream.
      return std::ranges::all_of(
          uids, [&](uint32_t uid) { return wanted.contains(uid) && wanted[uid] == stream; });
    });
  };
  EXPECT_TRUE(becomes(group, 1));
  EXPECT_EQ(loop_->TakeFrameRates().size(), group.size()) << "hardly anything comes through";
  loop_->engine->stopRemoteVideo(8);
  // User 7 still has 1 in wanted from before, so this holds only after a new wish for 0, although
  // the losses go on.
  EXPECT_TRUE(becomes({7}, 0));

  EXPECT_TRUE(becomes(group, 1));
  loop_->engine->stopRemoteRender();
  for (const uint32_t uid : group) loop_->Receive(uid, packet);
  // Nobody has a window in this test, so no noted module was made whose observer RenderObserver
  // could return.
  RenderEventReceiver().Tell([&](VideoRenderObserver& engine) {
    for (const uint32_t uid : group) engine.OnViewSizeChanged(uid, 640, 360);
  });
  // Reported as 640x360, both get the large stream: the end of the call wiped out what the losses
  // had led to.
  EXPECT_EQ(loop_->TakeStreams(), (std::map<uint32_t, int32_t>{{7, 0}, {8, 0}}));
}

// Each program has packet numbers of its own, so nothing got lost between them.
TEST_F(ViewsTest, AProgramThatStartsAnewDoesNotMakeTheWayNarrow) {
  LoopedPacket packet = loop_->Record(64, 48, 1).front();
  packet.data.resize(40);
  uint16_t number = 0;
  // In the first round the sender's number changes from 0 to 1 together with the jump; in the
  // second it stays 0, so the same jump is a real loss.
  for (const uint32_t next_program : {1, 0}) {
    for (int i = 0; i < 150; ++i) {
      // Starts at byte 2 and writes packet number, time and sender number one after another, as
      // they stand in an RTP header.
      BigEndianWriter header(std::span(packet.data).subspan(2));
      // Packet 25 jumps by 900, the others go up by 1, so 899 numbers are left out at once.
      header.Write16(number += i == 25 ? 900 : 1);
      // RTP video time runs at 90 kHz, which is 90 steps in a millisecond.
      header.Write32(static_cast<uint32_t>(90 * TickTime::NowMs()));
      header.Write32(i < 25 ? 0 : next_program);
      for (const uint32_t uid : {7, 8}) loop_->Receive(uid, packet);
      // 150 packets 20 ms apart take 3 s for each round, in real time like the time stamps.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    // A wish for user 7 comes in the second round alone.
    EXPECT_EQ(loop_->TakeStreams().contains(7), next_program == 0);
  }
}

// Whether he has a window here or not, his large stream would fill the way.
TEST_F(ViewsTest, WhoJoinsOnANarrowWayIsAskedForTheSmallStream) {
  LoopedPacket packet = loop_->Record(64, 48, 1).front();
  packet.data.resize(40);
  uint16_t sequence_number = 0;
  std::map<uint32_t, int32_t> wanted;
  std::vector<uint32_t> group = {7, 8};
  const auto all_small = [&] {
    return Happens([&] {
      // As one packet in five arrives, the way counts as narrow for the whole group.
      sequence_number += 5;  // four are lost
      packet.data[2] = static_cast<uint8_t>(sequence_number >> 8);
      packet.data[3] = static_cast<uint8_t>(sequence_number);
      for (const uint32_t uid : group) loop_->Receive(uid, packet);
      for (const auto& [uid, stream] : loop_->TakeStreams()) wanted[uid] = stream;
      // A user without a wish reads 0 here and so counts as not yet small.
      return std::ranges::all_of(group, [&](uint32_t uid) { return wanted[uid] == 1; });
    });
  };
  EXPECT_TRUE(all_small());
  // Users 7 and 8 keep their 1 in wanted, so the second wait ends when user 9 is asked for the
  // small stream too.
  group.push_back(9);
  EXPECT_TRUE(all_small());
}

// Uses the manager directly, without the engine, so that ids and frames can be chosen freely.
TEST_F(ViewsTest, StreamsHaveOneModuleEach) {
  ViERenderManager renderers(0);
  void* const window = reinterpret_cast<void*>(9);
  const auto renderer = renderers.AddRenderStream(5, window, true, 1);
  ASSERT_TRUE(renderer);
  EXPECT_TRUE(WindowState(9).mirrored);
  // Id 5 is taken, so nothing is returned, and the count below shows that no module was made for
  // the attempt.
  EXPECT_FALSE(renderers.AddRenderStream(5, window, false, 1));
  EXPECT_EQ(RenderModulesMade(), 1);

  I420VideoFrame frame;
  // A 16x16 picture with rows of 16 bytes for luma and 8 for each of the two colour planes.
  frame.AllocateEmpty(16, 16, 16, 8, 8);
  // The stream is number 5, so a frame for 6 must not be drawn.
  renderer->DeliverFrame(6, frame, {});
  EXPECT_EQ(WindowState(9).pictures, 0);
  renderer->DeliverFrame(5, frame, {});
  // Checked without waiting: the frame is drawn before DeliverFrame returns.
  EXPECT_EQ(WindowState(9).pictures, 1);
  // The fixture counts the modules left at the end, so the stream's module has to go as well as
  // its id.
  renderers.RemoveRenderStream(5);
  EXPECT_FALSE(renderers.HasStream(5));
}

}  // namespace
}  // namespace OrvanRTC
