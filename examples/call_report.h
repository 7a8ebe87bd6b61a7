// The figures that a call prints: of each engine, and of how everybody saw and heard the others.
#ifndef EXAMPLES_CALL_REPORT_H_
#define EXAMPLES_CALL_REPORT_H_

#include <algorithm>
#include <vector>

#include "call_user.h"
#include "clapperboard.h"
#include "simulated_network.h"
#include "wav_file.h"

// Who speaks when: user 1 begins after half a second, each next one when the last has finished,
// then user 1 again.
struct Turns {
  double length;  // of one turn, pause included
  int users;
  double seconds;    // of the call
  double begin = 0;  // of what is judged; before that they speak in the same order

  double Begin(int turn) const { return begin + 0.5 + turn * length; }
  // The last words need a moment to arrive.
  bool IsHeard(int turn) const { return Begin(turn) + std::min(length, 2.0) < seconds; }
  // In the pause after each turn.
  Claps ClapsAfterTurns() const { return {users, Begin(0) + length - 0.4, length}; }
  Sound Said(int user, const Sound& sentence, const Claps& claps) const;
};

void PrintEngine(int user, const CallReport& report, double seconds, int packets_lost);
void PrintVideo(int user, const VideoReport& video, double seconds, int users);
void PrintWay(int user, const std::vector<HomeLines::Part>& parts);
// How one user heard another one: levels of the last turn, the delay and the worst gap of all.
// False when nothing was understood. Both sounds begin at the same moment.
bool PrintHearing(const Turns& turns, int listener, int talker, const Sound& said,
                  const Sound& heard, const Claps& claps, const ShownVideo& shown);
// What a user hears while he speaks and the others are silent.
void PrintEchoAndNoise(const Turns& turns, int user, const Sound& heard);

#endif  // EXAMPLES_CALL_REPORT_H_
