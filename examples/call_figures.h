// What an ear would notice, measured: how late, how loud and how broken somebody is heard.
#ifndef EXAMPLES_CALL_FIGURES_H_
#define EXAMPLES_CALL_FIGURES_H_

#include "wav_file.h"

// Level of the loud half of the sound's 20 ms pieces, in dB below full scale; -100 for silence.
double SpeechLevel(const Sound& sound, double from_seconds, double seconds);
double NoiseLevel(const Sound& sound, double from_seconds, double seconds);  // of the quiet half

struct Hearing {
  bool is_understood = false;  // the rest is 0 otherwise
  int least_delay_ms = 0;      // from mouth to ear
  int most_delay_ms = 0;
  double level = 0;        // as SpeechLevel answers it
  int longest_gap_ms = 0;  // in which somebody spoke and next to nothing was heard
};

// How a stretch of speech arrived. It is compared in pieces, since the delay changes during a call.
// Both sounds begin at the same moment.
Hearing CompareSpeech(const Sound& said, const Sound& heard, double from_seconds, double seconds);

#endif  // EXAMPLES_CALL_FIGURES_H_
