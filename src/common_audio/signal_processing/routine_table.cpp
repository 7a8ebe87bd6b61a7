#include "common_audio/signal_processing/routine_table.h"

namespace OrvanRTC {

int16_t (*SplMaxAbsW16)(const int16_t*, int);
int32_t (*SplMaxAbsW32)(const int32_t*, int);
int16_t (*SplMaxW16)(const int16_t*, int);
int32_t (*SplMaxW32)(const int32_t*, int);
int16_t (*SplMinW16)(const int16_t*, int);
int32_t (*SplMinW32)(const int32_t*, int);
int (*SplScaleAndAddVectorsWithRound)(const int16_t*, int16_t, const int16_t*, int16_t, int,
                                      int16_t*, int);
void (*SplCrossCorrelation)(int32_t*, const int16_t*, const int16_t*, int, int, int, int);
int (*SplDownsampleFast)(const int16_t*, int, int16_t*, int, const int16_t*, int, int, int);
SplRealFft* (*SplRealFftCreate)(int);
void (*SplRealFftFree)(SplRealFft*);
int (*SplRealFftForward)(const SplRealFft*, const int16_t*, int16_t*);
int (*SplRealFftInverse)(const SplRealFft*, const int16_t*, int16_t*);

namespace {

bool FillTable() {
  SplMaxAbsW16 = portable::MaxAbsW16;
  SplMaxAbsW32 = portable::MaxAbsW32;
  SplMaxW16 = portable::MaxW16;
  SplMaxW32 = portable::MaxW32;
  SplMinW16 = portable::MinW16;
  SplMinW32 = portable::MinW32;
  SplScaleAndAddVectorsWithRound = portable::ScaleAndAddVectorsWithRound;
  SplCrossCorrelation = portable::CrossCorrelation;
  SplDownsampleFast = portable::DownsampleFast;
  SplRealFftCreate = portable::RealFftCreate;
  SplRealFftFree = portable::RealFftFree;
  SplRealFftForward = portable::RealFftForward;
  SplRealFftInverse = portable::RealFftInverse;
  return true;
}

// Also when the library is loaded, so that a component that forgets SplInit calls no null pointer.
[[maybe_unused]] const bool filled_at_load = (SplInit(), true);

}  // namespace

void SplInit() {
  // The language lets one thread initialise a local static while the others wait.
  [[maybe_unused]] static const bool filled = FillTable();
}

}  // namespace OrvanRTC
