// Integer signal routines that the core encoder's analysis stages and the high band share.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_SIGNAL_ROUTINES_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_SIGNAL_ROUTINES_H_

#include <cstdint>

namespace OrvanRTC {

// The sum of x[i] * y[i]; the first one wraps.
int32_t InnerProduct(const int16_t* x, const int16_t* y, int n);
int64_t InnerProduct64(const int16_t* x, const int16_t* y, int n);

// Rounded down.
uint32_t SquareRoot(uint64_t x);

// A sine slope up, the samples between, and a slope down. slope_length is a multiple of 4 from 16
// to 120.
void ZelkAnalysisWindow(int16_t* out, const int16_t* in, int n, int slope_length);

// r[k] = sum of x[i] * x[i + k] without its lowest bits, for k below count. Returns how many bits
// are missing; where that is negative, r was shifted up instead.
int ZelkAutocorrelation(int32_t* r, const int16_t* x, int n, int count);

// Reflection coefficients; returns the residual energy, in the scale of r.
int32_t ZelkSchur(int16_t* reflection_Q15, const int32_t* r, int order);
int32_t ZelkSchur64(int32_t* reflection_Q16, const int32_t* r, int order);

void ZelkReflectionToPredictor(int32_t* a_Q24, const int16_t* reflection_Q15, int order);
void ZelkReflectionToPredictor(int32_t* a_Q24, const int32_t* reflection_Q16, int order);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_SIGNAL_ROUTINES_H_
