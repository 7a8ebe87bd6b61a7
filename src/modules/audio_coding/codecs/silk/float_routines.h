// Floating-point signal routines that the encoder's analysis stages share. Samples and coefficients
// are single precision; energies, correlations and recursions are summed in double.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_FLOAT_ROUTINES_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_FLOAT_ROUTINES_H_

#include <cstdint>

namespace OrvanRTC {

double SilkEnergy(const float* x, int n);
double SilkInnerProduct(const float* x, const float* y, int n);

// r[k] = sum of x[i] * x[i + k], for k below min(n, count).
void SilkAutocorrelation(float* r, const float* x, int n, int count);

// Writes `order` reflection coefficients; returns the residual energy.
float SilkSchur(float* reflection, const float* r, int order);
void SilkReflectionToPredictor(float* a, const float* reflection, int order);

// a[i] *= chirp^(i + 1)
void SilkBandwidthExpand(float* a, int order, float chirp);

// out = x minus its prediction; the first `order` outputs are 0. Order 6, 8, 10, 12 or 16.
void SilkLpcAnalysisFilter(float* out, const float* a, const float* x, int n, int order);

// A sine slope up, the samples between, and a slope down. slope_length is a multiple of 4.
void SilkAnalysisWindow(float* out, const float* x, int n, int slope_length);

// Moves the `keep` largest values to the front, largest first, with their positions in `index`;
// equal values keep their order. What stands behind them is not sorted.
void SilkSortDecreasing(float* values, int* index, int n, int keep);

// Ties to even, saturated.
void SilkFloatToInt16(int16_t* out, const float* in, int n);
void SilkInt16ToFloat(float* out, const int16_t* in, int n);

// Halves away from zero; limited to the range of the result.
int32_t SilkRoundToInt(float x);

float SilkSigmoid(float x);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_FLOAT_ROUTINES_H_
