// Fixed-point routines on 16- and 32-bit vectors that audio processing, the jitter buffer, comfort
// noise, voice detection and the rate converters share. Qn is a value with n fractional bits.
// Nothing here allocates, except SplRealFftCreate, and all state belongs to the caller.
#ifndef COMMON_AUDIO_SIGNAL_PROCESSING_SIGNAL_PROCESSING_H_
#define COMMON_AUDIO_SIGNAL_PROCESSING_SIGNAL_PROCESSING_H_

#include <bit>
#include <cstdint>

namespace OrvanRTC {

// Fills the table of the routines that are declared as pointers below. Components call it when they
// are created; only the first call does anything.
void SplInit();

// --- Normalisation -------------------------------------------------------------------------------

// Left shifts until bit 31 is set; 0 for 0.
constexpr int NormShiftU32(uint32_t value) { return value == 0 ? 0 : std::countl_zero(value); }

// Left shifts until bit 30 differs from the sign; 0 for 0.
constexpr int NormShiftW32(int32_t value) {
  if (value == 0) return 0;
  return std::countl_zero(static_cast<uint32_t>(value < 0 ? ~value : value)) - 1;
}

// Bits that an unsigned value needs.
constexpr int SplGetSizeInBits(uint32_t value) { return 32 - std::countl_zero(value); }

// --- Extremes ------------------------------------------------------------------------------------
// A null vector or a length below 1 gives -1 for magnitudes and indices, the smallest value of the
// type for a maximum and the largest for a minimum.

extern int16_t (*SplMaxAbsW16)(const int16_t* vector, int length);  // at most 32767
extern int32_t (*SplMaxAbsW32)(const int32_t* vector, int length);  // at most 2147483647
extern int16_t (*SplMaxW16)(const int16_t* vector, int length);
extern int32_t (*SplMaxW32)(const int32_t* vector, int length);
extern int16_t (*SplMinW16)(const int16_t* vector, int length);
extern int32_t (*SplMinW32)(const int32_t* vector, int length);

// Index of the first largest value.
int SplMaxIndexW16(const int16_t* vector, int length);
int SplMaxIndexW32(const int32_t* vector, int length);

// --- Vector arithmetic ---------------------------------------------------------------------------

int SplCopyFromEnd(const int16_t* in, int in_length, int samples, int16_t* out);
void SplFillW16(int16_t* vector, int16_t value, int length);
void SplFillW32(int32_t* vector, int32_t value, int length);
int SplZerosW16(int16_t* vector, int length);

// in >> shift, or in << -shift when shift is negative; only the second one saturates.
void SplShiftVectorW16(int16_t* out, int length, const int16_t* in, int shift);
void SplShiftVectorW32ToW16(int16_t* out, int length, const int32_t* in, int shift);

// (gain * in) >> shift
void SplScaleVectorShift(const int16_t* in, int16_t* out, int16_t gain, int length, int shift);
// (in * gain + offset) >> shift
void SplScaleAndOffset(int16_t* out, const int16_t* in, int16_t gain, int32_t offset, int shift,
                       int length);
// (a * b) >> shift
void SplMultiplyElementwise(int16_t* out, const int16_t* a, const int16_t* b, int length,
                            int shift);
// (in1 * scale1 + in2 * scale2) >> shift, rounded; -1 for null vectors, no length or a negative
// shift, else 0.
extern int (*SplScaleAndAddVectorsWithRound)(const int16_t* in1, int16_t scale1, const int16_t* in2,
                                             int16_t scale2, int shift, int16_t* out, int length);
void AddInt16Saturated(int16_t* target, const int16_t* source, int length);

// --- Correlation and linear prediction -----------------------------------------------------------
// Each product is shifted right before it is added.

int32_t SplDotProductScaled(const int16_t* a, const int16_t* b, int length, int shift);

// The right shift with which `times` squares of the vector's samples add up without overflow.
int SplGetScalingSquare(const int16_t* vector, int length, int times);
// Sum of squares, each shifted right by *shift.
int32_t SplEnergy(const int16_t* vector, int length, int* shift);

// out[j] = sum over i < samples of (seq1[i] * seq2[j * step + i]) >> shift, for j < lags.
extern void (*SplCrossCorrelation)(int32_t* out, const int16_t* seq1, const int16_t* seq2,
                                   int samples, int lags, int shift, int step);

// Lags 0 .. order (a negative order: 0 .. length). Returns their number, -1 when order > length.
int SplAutoCorrelation(const int16_t* in, int length, int order, int32_t* out, int* scale);

// From autocorrelation [0 .. order] to prediction coefficients [0 .. order] in Q12 and reflection
// coefficients [0 .. order - 1] in Q15. 1, or 0 for an unstable filter.
int SplLevinsonDurbin(const int32_t* autocorrelation, int16_t* coefficients, int16_t* reflection,
                      int order);

// --- Division and square root --------------------------------------------------------------------

uint32_t SplDivU32ByU16(uint32_t num, uint16_t den);    // 0xFFFFFFFF for a denominator of 0
int32_t SplDivW32ByW16(int32_t num, int16_t den);       // 0x7FFFFFFF for a denominator of 0
int16_t SplDivW32ByW16Sat16(int32_t num, int16_t den);  // 0x7FFF for a denominator of 0
int32_t SplDivToQ31(int32_t num, int32_t den);          // |num| < |den|
// num / (den_hi * 65536 + den_low * 2) in Q31; the denominator is positive.
int32_t SplDivW32HiLow(int32_t num, int16_t den_hi, int16_t den_low);
int32_t SplSqrtFloor(int32_t value);  // exact
int32_t SplSqrt(int32_t value);       // approximate

// --- Filters -------------------------------------------------------------------------------------

// Moving average; `in` has b_length - 1 samples of history before it.
void SplFilterMAQ12(const int16_t* in, int16_t* out, const int16_t* b, int b_length, int length);
// Autoregressive; `out` has a_length - 1 earlier outputs before it.
void SplFilterARFastQ12(const int16_t* in, int16_t* out, const int16_t* a, int a_length,
                        int length);
// Autoregressive in full precision: each output has a low part, its Q12 remainder. Returns length.
int SplFilterAR(const int16_t* a, int a_length, const int16_t* in, int length, int16_t* state,
                int state_length, int16_t* state_low, int state_low_length, int16_t* out,
                int16_t* out_low, int out_low_length);
// Filters and keeps every factor-th sample, from `delay` on; `in` has coefficient_count - 1 - delay
// samples of history before it. -1 when `in` is too short or a count is below 1, else 0.
extern int (*SplDownsampleFast)(const int16_t* in, int in_length, int16_t* out, int out_length,
                                const int16_t* coefficients, int coefficient_count, int factor,
                                int delay);
// Rising half of a Hanning window in Q14.
void SplHanningWindow(int16_t* out, int size);

// --- Two bands and half rates --------------------------------------------------------------------

constexpr int kSplQmfBlock = 320;  // samples; each band has half of them
constexpr int kSplQmfStateSize = 6;
constexpr int kSplByTwoStateSize = 8;

// States are zeroed before the first block.
void SplQmfAnalysis(const int16_t* in, int16_t* low_band, int16_t* high_band, int32_t* state1,
                    int32_t* state2);
void SplQmfSynthesis(const int16_t* low_band, const int16_t* high_band, int16_t* out,
                     int32_t* state1, int32_t* state2);

// length counts input samples.
void SplDownsampleBy2(const int16_t* in, int length, int16_t* out, int32_t* state);
void SplUpsampleBy2(const int16_t* in, int length, int16_t* out, int32_t* state);

// --- Random numbers ------------------------------------------------------------------------------

int16_t SplRandUniform(uint32_t* seed);                                // 0 .. 32767
int16_t SplRandNormal(uint32_t* seed);                                 // standard deviation 8192
int SplRandUniformArray(int16_t* vector, int length, uint32_t* seed);  // returns length

// --- Fourier transform ---------------------------------------------------------------------------

constexpr int kSplMaxFftOrder = 10;

// Complex data are pairs of real and imaginary part, transformed in place, 2^stages of them. The
// transforms expect them in bit-reversed order. Mode 0 is fast, mode 1 accurate.
void SplComplexBitReverse(int16_t* data, int stages);
// Divided by 2^stages. 0, or -1 for more than 1024 values.
int SplComplexFft(int16_t* data, int stages, int mode);
// Returns the number of right shifts in the result, or -1 for more than 1024 values.
int SplComplexIfft(int16_t* data, int stages, int mode);

struct SplRealFft;

// Real signals of n = 2^order samples; their spectrum has n/2 + 1 complex values (n + 2 numbers).
extern SplRealFft* (*SplRealFftCreate)(int order);  // null for an order outside 0 .. 10
extern void (*SplRealFftFree)(SplRealFft* fft);
extern int (*SplRealFftForward)(const SplRealFft* fft, const int16_t* real_in,
                                int16_t* complex_out);
extern int (*SplRealFftInverse)(const SplRealFft* fft, const int16_t* complex_in,
                                int16_t* real_out);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_SIGNAL_PROCESSING_SIGNAL_PROCESSING_H_
