// What an ear would notice, measured: how late and how loud somebody is heard.
#ifndef EXAMPLES_CALL_FIGURES_H_
#define EXAMPLES_CALL_FIGURES_H_

#include <vector>

#include "wav_file.h"

// Level of the loud half of the sound's 20 ms pieces, in dB below full scale; -100 for silence.
double SpeechLevel(const Sound& sound, double from_seconds, double seconds);

// Milliseconds by which `heard` follows `said` in this stretch, found by correlation; negative when
// the one is not in the other. Both sounds begin at the same moment.
double FindDelay(const Sound& said, const Sound& heard, double from_seconds, double seconds);

#endif  // EXAMPLES_CALL_FIGURES_H_
