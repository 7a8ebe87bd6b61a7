// Conversations with the default profile, judged by what everybody hears.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "call_room.h"
#include "likeness.h"
#include "platform/sim_audio.h"

namespace OrvanRTC {
namespace {

// A quiet and a loud voice in rooms with an echo. User 2 is silent for long, which must not keep
// the echo control of user 1 from finding its way.
TEST(Conversation, TwoUsers) {
  // The turns below do not overlap, so whatever a talker hears during their own turn is the echo
  // of themselves. The quiet user speaks from 0.5, 11.5 and 20.5 s, the loud one from 6.5, 16 and
  // 25 s, for 4 s at a time.
  CallRoom room("{}", {16000, 16000}, {.delay_ms = 20});
  Caller &quiet = *room.callers[0], &loud = *room.callers[1];
  for (double from : {0.5, 11.5, 20.5}) quiet.Say("en", -35, from, 4);
  for (double from : {6.5, 16.0, 25.0}) loud.Say("it", -15, from, 4);
  for (Caller* caller : {&quiet, &loud}) {
    SimAudio_SetEcho(caller->microphone.c_str(), caller->speaker.c_str(), 60, 0.2f);
    ASSERT_TRUE(caller->Start());
  }
  room.Run(29.5);

  // Checks one direction of the call. What was said is compared with the listener's sound, but the
  // echo is looked for in the talker's own.
  const auto judge = [](const Caller& talker, const Caller& listener,
                        std::initializer_list<double> turns) {
    const Sound said = talker.Said(), heard = listener.Heard();
    for (double from : turns) {
      SCOPED_TRACE("user " + std::to_string(talker.uid) + " at " + std::to_string(from) + " s");
      const Hearing hearing = CompareSpeech(said, heard, from, 4);
      EXPECT_TRUE(hearing.is_understood);
      EXPECT_LE(hearing.most_delay_ms, 300);
      EXPECT_LE(hearing.longest_gap_ms, 80);
      // The second half of the turn: for the turn at 0.5 s, the stretch from 2.5 to 4.5 s. The
      // first two seconds are left to the echo control.
      EXPECT_LT(SpeechLevel(talker.Heard(), from + 2, 2), -40) << "its echo";
      // By the third turn both voices, said 20 dB apart, must arrive between -24 and -8.
      if (from >= 20) {
        EXPECT_NEAR(hearing.level, -16, 8);
      }
    }
  };
  judge(quiet, loud, {0.5, 11.5, 20.5});
  judge(loud, quiet, {6.5, 16.0, 25.0});
}

// Finds how well a piece of what was said shows in what was heard, at the best delay up to 350 ms.
// Both sounds are indexed with the rate of the first, so they must have the same rate.
double Likeness(const Sound& said, const Sound& heard, double from, double seconds) {
  const LikenessSearch search = {.longest_delay = static_cast<size_t>(said.rate * 35 / 100),
                                 .delay_step = 2,
                                 .sample_step = 3};
  return search.Find(said.samples, heard.samples, static_cast<size_t>(from * said.rate),
                     static_cast<size_t>(seconds * said.rate));
}

TEST(Conversation, FourUsersInTurnAndTogether) {
  // The turns begin at 0.2, 3.2, 6.2 and 9.2 s and last 2.5 s, so the last one is over at 11.7 s,
  // before all four begin together at 12 s.
  constexpr double kTurn = 3, kTogether = 4 * kTurn;
  CallRoom room("{}", {16000, 16000, 16000, 16000}, {.delay_ms = 20});
  const char* const languages[] = {"en", "it", "fr", "ru"};
  for (size_t i = 0; i < 4; ++i) {
    Caller& caller = *room.callers[i];
    caller.Say(languages[i], -20, 0.2 + kTurn * static_cast<double>(i), kTurn - 0.5);
    caller.Say(languages[i], -20, kTogether, 4);
    ASSERT_TRUE(caller.Start());
  }
  room.Run(kTogether + 4.5);

  for (const auto& listener : room.callers) {
    const Sound heard = listener->Heard();
    for (size_t i = 0; i < 4; ++i) {
      const Caller& talker = *room.callers[i];
      SCOPED_TRACE("user " + std::to_string(listener->uid) + " hears user " +
                   std::to_string(talker.uid));
      const Sound said = talker.Said();
      const double from = 0.2 + kTurn * static_cast<double>(i);
      if (&talker == listener.get()) {
        // Nobody else talks here, so the talker must hear next to nothing. The window leaves out
        // the first 0.7 s and ends with the turn.
        EXPECT_LT(SpeechLevel(heard, from + 0.7, kTurn - 1.2), -50);
        continue;
      }
      const Hearing hearing = CompareSpeech(said, heard, from, kTurn - 0.5);
      EXPECT_TRUE(hearing.is_understood);
      EXPECT_LE(hearing.most_delay_ms, 300);
      double share = 0;  // the delay may change in any one of the pieces
      // The pieces lie between 12.4 and 15.6 s, within the joint speech. The best one counts.
      for (double at : {0.4, 1.2, 2.0, 2.8}) {
        share = std::max(share, Likeness(said, heard, kTogether + at, 0.8));
      }
      EXPECT_GE(share, 0.25) << "when all talk";
    }
  }
}

// Words stay whole while packets get lost, and a pause in the network is caught up with.
TEST(Conversation, OnABadNetwork) {
  constexpr double kStall = 9;
  CallRoom room("{}", {16000, 16000},
                {.loss_percent = 10,
                 .delay_ms = 20,
                 .jitter_ms = 50,
                 .outages = {{.from_seconds = kStall, .length_ms = 500, .loses = false}}});
  Caller &talker = *room.callers[0], &listener = *room.callers[1];
  talker.Say("en", -20, 0.5, 22);
  ASSERT_TRUE(talker.Start() && listener.Start());
  room.Run(22.5);

  const Sound said = talker.Said(), heard = listener.Heard();
  int usual_delay = 0;
  // The order matters: the two windows before the stall set the usual delay by which the later two
  // are judged. With 180 and 200 ms before it, 260 ms are allowed from 16 s on, which leaves the
  // call some 6 s to catch up.
  for (double from : {2.0, 5.0, 16.0, 19.0}) {
    SCOPED_TRACE(from);
    const Hearing hearing = CompareSpeech(said, heard, from, 3);
    EXPECT_TRUE(hearing.is_understood);
    EXPECT_LE(hearing.longest_gap_ms, 80);
    EXPECT_LE(hearing.most_delay_ms, from < kStall ? 300 : usual_delay + 60);
    if (from < kStall) usual_delay = std::max(usual_delay, hearing.most_delay_ms);
  }
}

}  // namespace
}  // namespace OrvanRTC
