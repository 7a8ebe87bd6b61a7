// The table that SplInit puts behind the pointers of signal_processing.h, and its portable
// routines.
#ifndef COMMON_AUDIO_SIGNAL_PROCESSING_ROUTINE_TABLE_H_
#define COMMON_AUDIO_SIGNAL_PROCESSING_ROUTINE_TABLE_H_

#include <cstdint>

#include "common_audio/signal_processing/signal_processing.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// Carries one function pointer for each routine that callers reach through a global pointer.
// InitSpl fills the table with the routines of the portable namespace, and SplInit then copies its
// fields to the globals. Each field takes its type from its global, so a portable routine with a
// different signature does not compile. A new routine needs a field here, an entry in InitSpl and
// a copy in SplInit's helper, or its global stays null.
struct SplTable {
  decltype(SplMaxAbsW16) max_abs_w16;
  decltype(SplMaxAbsW32) max_abs_w32;
  decltype(SplMaxW16) max_w16;
  decltype(SplMaxW32) max_w32;
  decltype(SplMinW16) min_w16;
  decltype(SplMinW32) min_w32;
  decltype(SplScaleAndAddVectorsWithRound) scale_and_add_vectors_with_round;
  decltype(SplCrossCorrelation) cross_correlation;
  decltype(SplDownsampleFast) downsample_fast;
  decltype(SplRealFftCreate) real_fft_create;
  decltype(SplRealFftFree) real_fft_free;
  decltype(SplRealFftForward) real_fft_forward;
  decltype(SplRealFftInverse) real_fft_inverse;
};
// Writes every field but leaves the globals alone, so a table can be filled without changing what
// callers use.
void InitSpl(SplTable* table, CpuFeatures features);

namespace portable {

int16_t MaxAbsW16(const int16_t* vector, int length);
int32_t MaxAbsW32(const int32_t* vector, int length);
int16_t MaxW16(const int16_t* vector, int length);
int32_t MaxW32(const int32_t* vector, int length);
int16_t MinW16(const int16_t* vector, int length);
int32_t MinW32(const int32_t* vector, int length);
int ScaleAndAddVectorsWithRound(const int16_t* in1, int16_t scale1, const int16_t* in2,
                                int16_t scale2, int shift, int16_t* out, int length);
// A negative step moves backwards from seq2, so the samples before it must then be readable.
void CrossCorrelation(int32_t* out, const int16_t* seq1, const int16_t* seq2, int samples, int lags,
                      int shift, int step);
int DownsampleFast(const int16_t* in, int in_length, int16_t* out, int out_length,
                   const int16_t* coefficients, int coefficient_count, int factor, int delay);
SplRealFft* RealFftCreate(int order);
void RealFftFree(SplRealFft* fft);
// The handle is only read and the work happens in a local buffer, so one handle can serve several
// calls at once.
int RealFftForward(const SplRealFft* fft, const int16_t* real_in, int16_t* complex_out);
int RealFftInverse(const SplRealFft* fft, const int16_t* complex_in, int16_t* real_out);

}  // namespace portable
}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_SIGNAL_PROCESSING_ROUTINE_TABLE_H_
