// Integer routines that the decoders and encoders of the SILK family share.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_INTEGER_ROUTINES_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_INTEGER_ROUTINES_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/fixed_point.h"

namespace OrvanRTC {

// 128 * log2(x) for x > 0, and back.
int32_t ApproxLog2(int32_t x);
int32_t Log2Lin(int32_t x);

// Q5 in, Q15 out.
int32_t SigmoidQ15(int32_t x);

int32_t SqrtApprox(int32_t x);

// About 2^q / b and (a << q) / b, saturated. A divisor of 0 gives the largest number with the
// dividend's sign.
int32_t Inverse32VarQ(int32_t b, int q);
int32_t Div32VarQ(int32_t a, int32_t b, int q);

// The energy of x is energy << shift.
void SumSqrShift(int32_t* energy, int* shift, const int16_t* x, int length);

// Coefficient i is multiplied by chirp^(i + 1); chirp is Q16.
void BwExpand(int16_t* coefficients, int order, int32_t chirp_Q16);
void BwExpand32(int32_t* coefficients, int order, int32_t chirp_Q16);

void InsertionSortIncreasingAll(int32_t* values, int length);
// The keep smallest values in ascending order at the front, with their input positions; equal
// values keep their order.
void InsertionSortKSmallest(int32_t* values, int* positions, int length, int keep);

// out[i] = in[i] - prediction from the samples before it; starts from a zero state. order is even,
// at most 16.
void MaPredictionFilter(const int16_t* in, const int16_t* coefficients_Q12, int16_t* out,
                        int length, int order);

// Second-order filter with Q13 coefficients, as the decoder's high-pass and the band detector use
// it; adds 1 to each rounded output. May run in place.
void Silk_Biquad(const int16_t* in, const int16_t ma_Q13[3], const int16_t ar_Q13[2],
                 int32_t state[2], int16_t* out, int length);

// Second-order filter with Q28 coefficients. May run in place.
void Silk_BiquadAlt(const int16_t* in, const int32_t b_Q28[3], const int32_t a_Q28[2],
                    int32_t state[2], int16_t* out, int length);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_INTEGER_ROUTINES_H_
