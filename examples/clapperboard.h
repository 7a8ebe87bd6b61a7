// A clapperboard: in each user's picture a strip flashes while their sound clicks, so that the
// others can tell how far the two have drifted apart.
#ifndef EXAMPLES_CLAPPERBOARD_H_
#define EXAMPLES_CLAPPERBOARD_H_

#include <cstdint>

#include "test_picture.h"
#include "wav_file.h"

constexpr int kMostClaps = 8;  // that are looked for, of each user

struct Claps {
  int users = 0;     // who clap in turn; 0: there is none
  double first = 0;  // user 1's first one, in seconds after the call's begin
  double every = 0;  // from one user's to the next one's

  double Time(uint32_t user, int number) const {
    return first + every * (number * users + static_cast<int>(user) - 1);
  }
  int Last(uint32_t user, double seconds) const;  // its number; -1 before the first one
  bool Flashes(uint32_t user, double seconds) const;
};

void DrawStrip(bool flashes, Picture* picture);  // at the bottom
int StripRow(int height);                        // in which it can be seen
bool IsFlash(const uint8_t* row, int width);

void AddClick(double seconds, Sound* sound);
// When one is heard within this time; negative: there is none.
double FindClick(const Sound& heard, double from_seconds, double to_seconds);

#endif  // EXAMPLES_CLAPPERBOARD_H_
