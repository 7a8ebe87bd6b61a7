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

// The portable routines are written so that the compiler vectorises them; no other form has been
// worth its lines.
void InitSpl(SplTable* table, CpuFeatures) {
  *table = {.max_abs_w16 = portable::MaxAbsW16,
            .max_abs_w32 = portable::MaxAbsW32,
            .max_w16 = portable::MaxW16,
            .max_w32 = portable::MaxW32,
            .min_w16 = portable::MinW16,
            .min_w32 = portable::MinW32,
            .scale_and_add_vectors_with_round = portable::ScaleAndAddVectorsWithRound,
            .cross_correlation = portable::CrossCorrelation,
            .downsample_fast = portable::DownsampleFast,
            .real_fft_create = portable::RealFftCreate,
            .real_fft_free = portable::RealFftFree,
            .real_fft_forward = portable::RealFftForward,
            .real_fft_inverse = portable::RealFftInverse};
}

namespace {

bool FillPointers() {
  SplTable table;
  InitSpl(&table, CpuInfo::Features());
  SplMaxAbsW16 = table.max_abs_w16;
  SplMaxAbsW32 = table.max_abs_w32;
  SplMaxW16 = table.max_w16;
  SplMaxW32 = table.max_w32;
  SplMinW16 = table.min_w16;
  SplMinW32 = table.min_w32;
  SplScaleAndAddVectorsWithRound = table.scale_and_add_vectors_with_round;
  SplCrossCorrelation = table.cross_correlation;
  SplDownsampleFast = table.downsample_fast;
  SplRealFftCreate = table.real_fft_create;
  SplRealFftFree = table.real_fft_free;
  SplRealFftForward = table.real_fft_forward;
  SplRealFftInverse = table.real_fft_inverse;
  return true;
}

// Also when the library is loaded, so that a component that forgets SplInit calls no null pointer.
[[maybe_unused]] const bool filled_at_load = (SplInit(), true);

}  // namespace

void SplInit() {
  // The language lets one thread initialise a local static while the others wait.
  [[maybe_unused]] static const bool filled = FillPointers();
}

}  // namespace OrvanRTC
