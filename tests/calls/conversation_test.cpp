// Conversations with the default profile, judged by what everybody hears.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>
#include <string>

#include "call_room.h"
#include "platform/sim_audio.h"
#include "tests/attempts.h"

namespace OrvanRTC {
namespace {

using Wrongs = std::set<std::string>;

// A quiet and a loud voice in rooms with an echo. User 2 is silent for long, which must not keep
// the echo control of user 1 from finding its way.
TEST(Conversation, TwoUsers) {
  EXPECT_EQ(AlwaysWrong([] {
              Wrongs wrong;
              CallRoom room("{}", {16000, 16000}, {.delay_ms = 20});
              Caller &quiet = *room.callers[0], &loud = *room.callers[1];
              for (double from : {0.5, 11.5, 20.5}) quiet.Say("en", -35, from, 4);
              for (double from : {6.5, 16.0, 25.0}) loud.Say("it", -15, from, 4);
              for (Caller* caller : {&quiet, &loud}) {
                SimAudio_SetEcho(caller->microphone.c_str(), caller->speaker.c_str(), 60, 0.2f);
                if (!caller->Start()) return Wrongs{"no call"};
              }
              room.Run(29.5);

              const auto judge = [&wrong](const Caller& talker, const Caller& listener,
                                          std::initializer_list<double> turns) {
                const Sound said = talker.Said(), heard = listener.Heard();
                for (double from : turns) {
                  const Hearing hearing = CompareSpeech(said, heard, from, 4);
                  const double echo = SpeechLevel(talker.Heard(), from + 2, 2);
                  printf("user %u at %.1f s: %d to %d ms, %.0f dBFS, gap %d ms, echo %.0f dBFS\n",
                         talker.uid, from, hearing.least_delay_ms, hearing.most_delay_ms,
                         hearing.level, hearing.longest_gap_ms, echo);
                  const bool is_steady = hearing.is_understood && hearing.most_delay_ms <= 300 &&
                                         hearing.longest_gap_ms <= 80 && echo < -40;
                  if (!is_steady || (from >= 20 && (hearing.level < -24 || hearing.level > -8))) {
                    wrong.insert("user " + std::to_string(talker.uid) + " at " +
                                 std::to_string(from) + " s");
                  }
                }
              };
              judge(quiet, loud, {0.5, 11.5, 20.5});
              judge(loud, quiet, {6.5, 16.0, 25.0});
              return wrong;
            }),
            Wrongs());
}

// How much of a voice is in what was heard up to 350 ms later, 0..1; some 0.15 when it is not.
double Likeness(const Sound& said, const Sound& heard, double from, double seconds) {
  const auto begin = static_cast<size_t>(from * said.rate);
  const auto count = static_cast<size_t>(seconds * said.rate);
  const auto longest_delay = static_cast<size_t>(said.rate * 35 / 100);
  double best = 0;
  for (size_t delay = 0; delay < longest_delay; delay += 2) {
    if (begin + delay + count > heard.samples.size()) break;
    float product = 0, energy = 1, heard_energy = 1;
    for (size_t i = begin; i < begin + count; i += 3) {
      const float a = said.samples[i], b = heard.samples[i + delay];
      product += a * b;
      energy += a * a;
      heard_energy += b * b;
    }
    best = std::max<double>(best, product / std::sqrt(energy) / std::sqrt(heard_energy));
  }
  return best;
}

TEST(Conversation, FourUsersInTurnAndTogether) {
  constexpr double kTurn = 3, kTogether = 4 * kTurn;
  EXPECT_EQ(AlwaysWrong([] {
              Wrongs wrong;
              CallRoom room("{}", {16000, 16000, 16000, 16000}, {.delay_ms = 20});
              const char* const languages[] = {"en", "it", "fr", "ru"};
              for (size_t i = 0; i < 4; ++i) {
                Caller& caller = *room.callers[i];
                caller.Say(languages[i], -20, 0.2 + kTurn * static_cast<double>(i), kTurn - 0.5);
                caller.Say(languages[i], -20, kTogether, 4);
                if (!caller.Start()) return Wrongs{"no call"};
              }
              room.Run(kTogether + 4.5);

              for (const auto& listener : room.callers) {
                const Sound heard = listener->Heard();
                printf("user %u:", listener->uid);
                for (size_t i = 0; i < 4; ++i) {
                  const Caller& talker = *room.callers[i];
                  const Sound said = talker.Said();
                  const double from = 0.2 + kTurn * static_cast<double>(i);
                  if (&talker == listener.get()) {
                    const double level = SpeechLevel(heard, from + 0.7, kTurn - 1.2);
                    printf(" (itself %.0f dBFS)", level);
                    if (level > -50)
                      wrong.insert("user " + std::to_string(talker.uid) + " hears itself");
                    continue;
                  }
                  const Hearing hearing = CompareSpeech(said, heard, from, kTurn - 0.5);
                  double share = 0;  // the delay may change in any one of the pieces
                  for (double at : {0.4, 1.2, 2.0, 2.8}) {
                    share = std::max(share, Likeness(said, heard, kTogether + at, 0.8));
                  }
                  printf(" %d to %d ms, %.2f;", hearing.least_delay_ms, hearing.most_delay_ms,
                         share);
                  if (!hearing.is_understood || hearing.most_delay_ms > 300 || share < 0.25) {
                    wrong.insert("user " + std::to_string(listener->uid) + " does not hear user " +
                                 std::to_string(talker.uid));
                  }
                }
                printf("\n");
              }
              return wrong;
            }),
            Wrongs());
}

// Words stay whole while packets get lost, and a pause in the network is caught up with.
TEST(Conversation, OnABadNetwork) {
  constexpr double kStall = 9;
  EXPECT_EQ(AlwaysWrong([] {
              Wrongs wrong;
              CallRoom room(
                  "{}", {16000, 16000},
                  {.loss_percent = 10,
                   .delay_ms = 20,
                   .jitter_ms = 50,
                   .outages = {{.from_seconds = kStall, .length_ms = 500, .loses = false}}});
              Caller &talker = *room.callers[0], &listener = *room.callers[1];
              talker.Say("en", -20, 0.5, 22);
              if (!talker.Start() || !listener.Start()) return Wrongs{"no call"};
              room.Run(22.5);

              const Sound said = talker.Said(), heard = listener.Heard();
              int usual_delay = 0;
              for (double from : {2.0, 5.0, 16.0, 19.0}) {
                const Hearing hearing = CompareSpeech(said, heard, from, 3);
                const int delay = hearing.most_delay_ms;
                printf("at %.0f s: %d to %d ms, gap %d ms\n", from, hearing.least_delay_ms, delay,
                       hearing.longest_gap_ms);
                if (from < kStall) usual_delay = std::max(usual_delay, delay);
                const bool is_late = delay > 300 || (from > kStall && delay > usual_delay + 60);
                if (!hearing.is_understood || hearing.longest_gap_ms > 80 || is_late) {
                  wrong.insert("at " + std::to_string(from) + " s");
                }
              }
              return wrong;
            }),
            Wrongs());
}

}  // namespace
}  // namespace OrvanRTC
