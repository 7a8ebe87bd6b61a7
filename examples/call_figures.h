// What an ear would notice, measured: how late, how loud and how broken somebody is heard.
#ifndef EXAMPLES_CALL_FIGURES_H_
#define EXAMPLES_CALL_FIGURES_H_

#include "wav_file.h"

// Level of the loud half of the sound's 20 ms pieces, in dB below full scale; -100 for silence.
double SpeechLevel(const Sound& sound, double from_seconds, double seconds);

// Milliseconds by which `heard` follows `said` in this stretch, found by correlation; negative when
// the one is not in the other. Both sounds begin at the same moment.
double FindDelay(const Sound& said, const Sound& heard, double from_seconds, double seconds);

// The longest stretch, in ms, in which somebody spoke and next to nothing was heard. delay_ms is
// what FindDelay answered.
int LongestGap(const Sound& said, const Sound& heard, double from_seconds, double seconds,
               double delay_ms);

#endif  // EXAMPLES_CALL_FIGURES_H_
