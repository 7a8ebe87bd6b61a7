// Users with their windows: announcing and binding, what a window change clears, what stays when a
// user leaves.
#include "chat_engine/video/users/participant_manager.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "modules/video_coding/video_coding_module.h"

namespace OrvanRTC {
namespace {

// Checks the process-wide table of users and windows: how a window is announced by PendingView and
// then bound by BindUserView, what is left when a user or the engine goes, and how many last
// pictures are kept. All tests work on the one instance, so the fixture clears it before and after
// each, and tests with a table of cases clear it again between them. Users are added and given a
// decoder by hand, without an engine or packets.
class ParticipantManagerTest : public testing::Test {
 protected:
  ParticipantManagerTest() { users_.ClearUserViews(); }
  ~ParticipantManagerTest() override { users_.ClearUserViews(); }

  // Numbers stand in for window handles, and 0 becomes the null window, which means none.
  static void* Window(intptr_t number) { return reinterpret_cast<void*>(number); }

  // Announces first, because a binding without an announcement of the same user and window is
  // ignored.
  void Bind(uint32_t uid, intptr_t window, int32_t mode = 2) {
    users_.PendingView(Window(window), uid);
    users_.BindUserView(uid, Window(window), mode);
  }

  ParticipantManager& users_ = ParticipantManager::Instance();
};

TEST_F(ParticipantManagerTest, ViewsAreAnnouncedThenBound) {
  struct Step {
    enum { kAnnounce, kBind } action;
    uint32_t uid;
    intptr_t window;
    // Not used by an announcement, where the cases give 0.
    int32_t mode;
  };
  using Views = std::map<uint32_t, std::pair<intptr_t, int32_t>>;  // uid: window, mode
  struct Case {
    const char* name;
    std::vector<Step> steps;
    // What users 0, 5 and 6 have after the last step. Who has no entry in the table is left out;
    // who lost his window stays in with window 0 and mode 0.
    Views views;
  };
  // An announcement is a pair of user and window, used up by the binding that matches both. After
  // announcing user 5 with window 1, binding 6 to 1 or 5 to 2 does nothing, and 5 to 1 still
  // works. Binding it once more with mode 1 changes nothing, so mode 2 remains.
  const Case cases[] = {
      {"bound", {{Step::kAnnounce, 5, 1, 0}, {Step::kBind, 5, 1, 2}}, {{5, {1, 2}}}},
      {"mode -1 means 0", {{Step::kAnnounce, 5, 1, 0}, {Step::kBind, 5, 1, -1}}, {{5, {1, 0}}}},
      {"not announced", {{Step::kBind, 5, 1, 2}}, {}},
      {"a second binding needs a second announcement",
       {{Step::kAnnounce, 5, 1, 0}, {Step::kBind, 5, 1, 2}, {Step::kBind, 5, 1, 1}},
       {{5, {1, 2}}}},
      {"what wasn't announced leaves the announcement of another one",
       {{Step::kAnnounce, 5, 1, 0},
        {Step::kBind, 6, 1, 2},
        {Step::kBind, 5, 2, 2},
        {Step::kBind, 5, 1, 2}},
       {{5, {1, 2}}}},
      {"several are announced first",
       {{Step::kAnnounce, 5, 1, 0},
        {Step::kAnnounce, 6, 2, 0},
        {Step::kBind, 5, 1, 1},
        {Step::kBind, 6, 2, 1}},
       {{5, {1, 1}}, {6, {2, 1}}}},
      {"one that is never bound doesn't hold up the later ones",
       {{Step::kAnnounce, 5, 1, 0},
        {Step::kAnnounce, 6, 2, 0},
        {Step::kBind, 6, 2, 1},
        {Step::kAnnounce, 0, 3, 0},
        {Step::kBind, 0, 3, 1}},
       {{0, {3, 1}}, {6, {2, 1}}}},
      {"a window has one user",
       {{Step::kAnnounce, 5, 1, 0},
        {Step::kBind, 5, 1, 2},
        {Step::kAnnounce, 6, 1, 0},
        {Step::kBind, 6, 1, 2}},
       {{5, {0, 0}}, {6, {1, 2}}}},
      {"no window clears and leaves the announcements",
       {{Step::kAnnounce, 5, 1, 0},
        {Step::kBind, 5, 1, 2},
        {Step::kAnnounce, 5, 3, 0},
        {Step::kBind, 5, 0, 2},
        {Step::kBind, 5, 3, 1}},
       {{5, {3, 1}}}},
      {"the local user", {{Step::kAnnounce, 0, 1, 0}, {Step::kBind, 0, 1, 2}}, {{0, {1, 2}}}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    users_.ClearUserViews();
    for (const Step& step : test.steps) {
      if (step.action == Step::kAnnounce) {
        users_.PendingView(Window(step.window), step.uid);
      } else {
        users_.BindUserView(step.uid, Window(step.window), step.mode);
      }
    }
    Views views;
    for (const uint32_t uid : {0u, 5u, 6u}) {
      const auto participant = users_.GetParticipant(uid);
      if (!participant) continue;
      views[uid] = {reinterpret_cast<intptr_t>(participant->bound_view), participant->render_mode};
    }
    EXPECT_EQ(views, test.views);
  }
}

// The end of an engine takes the remote users and their announced windows, not the local ones.
TEST_F(ParticipantManagerTest, OnlyTheLocalUserOutlivesAnEngine) {
  Bind(0, 1);
  Bind(5, 2);
  users_.PendingView(Window(3), 0);
  // Two windows are waiting for the local user. The later one is bound below, after the engine's
  // end, which shows that his announcements survive and that window 3 doesn't stand in the way.
  users_.PendingView(Window(4), 0);
  users_.PendingView(Window(5), 6);
  users_.SetVideoEngineAlive(false);
  EXPECT_TRUE(users_.GetParticipant(0));
  EXPECT_FALSE(users_.GetParticipant(5));
  users_.BindUserView(0, Window(4), 1);
  EXPECT_EQ(users_.GetParticipant(0)->bound_view, Window(4));

  users_.ClearUserViews();
  EXPECT_FALSE(users_.GetParticipant(0));
}

TEST_F(ParticipantManagerTest, AskingAgainForAStreamIsCounted) {
  // Starts at -1 to show that the 0 for an unknown user is really written.
  int32_t repeats = -1;
  EXPECT_EQ(users_.GetWantedStream(7, &repeats), -1);
  EXPECT_EQ(repeats, 0);
  users_.AddParticipant(7);
  // The first wish counts as well: three calls give 3, and a change to another stream starts again
  // at 1.
  for (int i = 0; i < 3; ++i) users_.SetWantedStream(7, 1);
  EXPECT_EQ(users_.GetWantedStream(7, &repeats), 1);
  EXPECT_EQ(repeats, 3);
  users_.SetWantedStream(7, 0);
  EXPECT_EQ(users_.GetWantedStream(7, &repeats), 0);
  EXPECT_EQ(repeats, 1);
}

// The last picture is worth its memory as long as it may be seen again.
TEST_F(ParticipantManagerTest, ALeavingUserKeepsWindowAndPicture) {
  I420VideoFrame picture;
  ASSERT_EQ(picture.AllocateEmpty(64, 48, 64, 32, 32), 0);
  // The copy starts out empty, so a width of 0 means that no picture is kept.
  const auto kept_width = [&](uint32_t uid) {
    I420VideoFrame copy;
    users_.CopyLastFrame(uid, &copy);
    return copy.Width();
  };
  // The flag is true when the user wasn't there before, even if a window had already made an entry
  // for him. That is why 5 answers true at first, false while he is present, and true again after
  // leaving.
  const auto comes = [&](uint32_t uid) {
    bool answer = false;
    users_.AddParticipant(uid, &answer);
    return answer;
  };
  Bind(5, 1);
  for (const uint32_t uid : {5u, 6u}) {
    EXPECT_TRUE(comes(uid)) << "also who has a window already";
    const auto participant = users_.AddParticipant(uid);
    participant->decoding.coding_module = VideoCodingModule::Create(static_cast<int32_t>(uid));
    participant->last_activity_ms = participant->last_packet_ms = 1000;
    participant->first_frame_decoded = true;
  }
  for (const uint32_t uid : {5u, 6u}) users_.SaveLastFrame(uid, picture);
  EXPECT_EQ(users_.ListPresentParticipants(), (std::vector<uint32_t>{5, 6}));
  EXPECT_EQ(kept_width(6), 64);
  EXPECT_FALSE(comes(5));

  // User 7 was never added; releasing him along with the others must do no harm.
  const std::vector<uint32_t> leaving = {5, 6, 7};
  EXPECT_TRUE(users_.ReleaseResources(leaving).empty());
  EXPECT_TRUE(users_.ListPresentParticipants().empty());
  EXPECT_TRUE(users_.ListActiveParticipants().empty());
  // Leaving takes the users off the lists of present and active ones, but their entries stay and
  // still count.
  EXPECT_EQ(users_.CountRemoteParticipants(), 2);
  EXPECT_FALSE(users_.GetParticipant(5)->first_frame_decoded);
  EXPECT_TRUE(comes(5));
  EXPECT_EQ(kept_width(5), 64);
  // User 6 had no window, so his picture went when he left.
  EXPECT_EQ(kept_width(6), 0);

  // Binding to no window needs no announcement, and it takes the picture along with the window.
  users_.BindUserView(5, nullptr, 0);
  EXPECT_EQ(kept_width(5), 0);
  users_.SaveLastFrame(5, picture);
  // With no window and after his leaving, nothing is saved for 5. User 6 had no window either, but
  // his picture was saved while he was present.
  EXPECT_EQ(kept_width(5), 0);
}

// A long day: each one is seen in a window of his own, or takes over that of the one before him,
// and leaves.
TEST_F(ParticipantManagerTest, ManyWhoLeftKeepFewPictures) {
  // An I420 picture of 640 x 360 takes 345,600 bytes, so 150 of them would hold about 52 MB and 24
  // hold about 8 MB.
  constexpr uint32_t kFirst = 100, kUsers = 150, kMostKept = 24;
  I420VideoFrame picture;
  ASSERT_EQ(picture.AllocateEmpty(640, 360, 640, 320, 320), 0);
  const auto has_picture = [&](uint32_t uid) {
    I420VideoFrame copy;
    users_.CopyLastFrame(uid, &copy);
    return !copy.IsZeroSize();
  };
  const struct {
    const char* name;
    bool takes_over;
    uint32_t most_kept;
  } cases[] = {{"windows of their own", false, kMostKept}, {"one window", true, 1}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    users_.ClearUserViews();
    for (uint32_t uid = kFirst; uid < kFirst + kUsers; ++uid) {
      users_.AddParticipant(uid)->decoding.coding_module =
          VideoCodingModule::Create(static_cast<int32_t>(uid));
      // The first user has nobody to take a window from and binds his own in both cases. Each
      // later swap leaves the one before him without a window, so his picture goes too and at most
      // one remains.
      if (test.takes_over && uid > kFirst) {
        users_.SwapViews(uid - 1, uid);
      } else {
        Bind(uid, static_cast<intptr_t>(uid));
      }
      // Saved before the release, since the test is about pictures that outlast their user's
      // leaving.
      users_.SaveLastFrame(uid, picture);
      users_.ReleaseResources({&uid, 1});
    }
    uint32_t kept = 0;
    for (uint32_t uid = kFirst; uid < kFirst + kUsers; ++uid) kept += has_picture(uid);
    EXPECT_LE(kept, test.most_kept);
    // The limit has to be kept at the cost of earlier users: the last to leave, 249, must still
    // have his picture.
    EXPECT_TRUE(has_picture(kFirst + kUsers - 1)) << "who may come back at once";
  }
}

}  // namespace
}  // namespace OrvanRTC
