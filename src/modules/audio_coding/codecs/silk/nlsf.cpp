/*
 * Converts prediction coefficients to line spectral frequencies and back in fixed point, and
 * decodes and repairs quantised frequency vectors. A2Nlsf finds the frequencies as the interleaved
 * roots of two polynomials; Nlsf2AStable multiplies such roots out again and tests the result with
 * LpcInversePredGain. When a conversion fails, both widen the bandwidth a little more each round
 * and finally fall back to a fixed answer, so the caller gets a usable vector either way.
 * NlsfMsvqDecode adds up one vector per stage and relies on NlsfStabilize to restore order and
 * spacing.
 */
#include "modules/audio_coding/codecs/silk/nlsf.h"

#include <algorithm>
#include <cstdlib>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kHalfOrder = kSilkMaxOrder / 2;
constexpr int kRootSearchAttempts = 30;

int32_t MultiplyQ20(int32_t a, int32_t b) {
  return static_cast<int32_t>(RSHIFT_ROUND64(static_cast<int64_t>(a) * b, 20));
}

// Multiplies out the second-order sections 1 - c z + z^2 of every other cosine.
void Nlsf2AFindPoly(int32_t* out, const int32_t* cosine_Q20, int half_order) {
  out[0] = 1 << 20;
  out[1] = -cosine_Q20[0];
  for (int k = 1; k < half_order; ++k) {
    const int32_t c = cosine_Q20[2 * k];
    // The product is symmetric, so only its lower half is kept. The coefficient past the old
    // middle equals out[k - 1], which is why that one counts twice.
    out[k + 1] = (out[k - 1] << 1) - MultiplyQ20(c, out[k]);
    // Runs downward so that out[n - 1] and out[n - 2] still belong to the previous product.
    for (int n = k; n > 1; --n) out[n] += out[n - 2] - MultiplyQ20(c, out[n - 1]);
    out[1] -= c;
  }
}

// From cos(n w) to powers of 2 cos(w).
void TransformToPowers(int32_t* p, int half_order) {
  for (int k = 2; k <= half_order; ++k) {
    // For half_order 2 this amounts to p[0] -= 2 p[2], since 2 cos(2w) = x^2 - 2 with x = 2
    // cos(w).
    for (int n = half_order; n > k; --n) p[n - 2] -= p[n];
    p[k - 2] -= p[k] << 1;
  }
}

struct RootPolynomials {
  int32_t p[2][kHalfOrder + 1];  // even roots, odd roots
  int half_order;

  RootPolynomials(const int32_t* a_Q16, int order) : half_order(order / 2) {
    p[0][half_order] = p[1][half_order] = 1 << 16;
    for (int k = 0; k < half_order; ++k) {
      // Coefficients at equal distance from the centre are paired: their sum gives the symmetric
      // polynomial, their difference the antisymmetric one.
      p[0][k] = -a_Q16[half_order - k - 1] - a_Q16[half_order + k];
      p[1][k] = -a_Q16[half_order - k - 1] + a_Q16[half_order + k];
    }
    // The roots at z = 1 and z = -1 are always there.
    for (int k = half_order; k > 0; --k) {
      p[0][k - 1] -= p[0][k];
      p[1][k - 1] += p[1][k];
    }
    TransformToPowers(p[0], half_order);
    TransformToPowers(p[1], half_order);
  }

  int32_t Evaluate(int which, int32_t x_Q12) const {
    // Horner's rule in x = 2 cos(w). The table's Q12 value is raised to Q16 so that y stays in
    // Q16.
    int32_t y = p[which][half_order];
    for (int n = half_order - 1; n >= 0; --n) y = p[which][n] + SMULWW(y, x_Q12 << 4);
    return y;
  }
};

bool ChangesSign(int32_t low, int32_t high) {
  // Zero at either end counts as a change, so a root exactly on a table point is not missed.
  return (low <= 0 && high >= 0) || (low >= 0 && high <= 0);
}

// Where the root lies between two table points, as -256 to 0.
int32_t RefineRoot(const RootPolynomials& polynomials, int which, int32_t x_low, int32_t y_low,
                   int32_t x_high, int32_t y_high) {
  // Three halvings add 128, 64 and 32 when the root is in the upper part, and a straight line
  // covers the last 32. With the root in the upper half, then twice in the lower, fraction is
  // -128; y_low = 3 and y_high = -1 add (96 + 2) / 4 = 24, giving -104.
  int32_t fraction = -256;
  for (int m = 0; m < 3; ++m) {
    const int32_t x_middle = (x_low + x_high + 1) >> 1;
    const int32_t y_middle = polynomials.Evaluate(which, x_middle);
    if (ChangesSign(y_low, y_middle)) {
      x_high = x_middle;
      y_high = y_middle;
    } else {
      x_low = x_middle;
      y_low = y_middle;
      fraction += 128 >> m;
    }
  }
  const int64_t difference = static_cast<int64_t>(y_low) - y_high;
  if (std::abs(static_cast<int64_t>(y_low)) < 65536) {
    if (difference != 0) {
      fraction += static_cast<int32_t>((y_low * 32 + difference / 2) / difference);
    }
  } else {
    // For large values the divisor is scaled down instead of the dividend scaled up. The ends
    // differ in sign, so the difference is at least as large as y_low and the divisor cannot
    // become zero.
    fraction += static_cast<int32_t>(y_low / (difference >> 5));
  }
  return fraction;
}

// Returns false when the table of cosines ends before all roots are found.
bool FindRoots(int32_t* nlsf_Q15, const int32_t* a_Q16, int order) {
  const RootPolynomials polynomials(a_Q16, order);
  int root = 0;
  int32_t y_low = polynomials.Evaluate(0, kSilkCosine[0]);
  // A negative start means that the first even root already lies at frequency 0, so the search
  // goes on with the odd polynomial.
  if (y_low < 0) {
    nlsf_Q15[0] = 0;
    root = 1;
    y_low = polynomials.Evaluate(1, kSilkCosine[0]);
  }
  for (int i = 1; i <= 128;) {
    const int32_t y_high = polynomials.Evaluate(root & 1, kSilkCosine[i]);
    if (!ChangesSign(y_low, y_high)) {
      y_low = y_high;
      ++i;
      continue;
    }
    const int32_t fraction =
        RefineRoot(polynomials, root & 1, kSilkCosine[i - 1], y_low, kSilkCosine[i], y_high);
    // Table point 10 with fraction -104 gives 2560 - 104 = 2456. The cap matters at the last table
    // point, where the sum can reach 32768.
    nlsf_Q15[root] = std::min((i << 8) + fraction, 32767);
    // i stays put, since the next root may lie in the same interval. For the other polynomial only
    // the sign at the lower end is set: plus for root 1, minus for 2 and 3, plus for 4 and 5.
    if (++root == order) return true;
    // The other polynomial has its next root at or after the previous table point.
    y_low = (1 - (root & 2)) * 4096;
  }
  return false;
}

void Nlsf2A(int16_t* a_Q12, const int32_t* nlsf_Q15, int order) {
  int32_t cosine_Q20[kSilkMaxOrder] = {};  // of 2 cos(w)
  for (int i = 0; i < order; ++i) {
    // The limit keeps the table index at 127 or less, so the entry after it exists for the
    // interpolation.
    const int32_t nlsf = Limit(nlsf_Q15[i], 0, 32767);
    const int32_t value = kSilkCosine[nlsf >> 8];
    const int32_t step = kSilkCosine[(nlsf >> 8) + 1] - value;
    cosine_Q20[i] = value * 256 + step * (nlsf & 255);
  }
  const int half_order = order / 2;
  int32_t p[kHalfOrder + 1];
  int32_t q[kHalfOrder + 1];
  Nlsf2AFindPoly(p, cosine_Q20, half_order);
  Nlsf2AFindPoly(q, cosine_Q20 + 1, half_order);

  int32_t a[kSilkMaxOrder];
  for (int k = 0; k < half_order; ++k) {
    // Puts back the roots at z = -1 and z = 1 that the root search divides out. The shift by 9
    // takes Q20 to Q12 and halves the sum of the two polynomials.
    const int32_t p_sum = p[k + 1] + p[k];
    const int32_t q_difference = q[k + 1] - q[k];
    a[k] = -RSHIFT_ROUND(p_sum + q_difference, 9);
    a[order - k - 1] = RSHIFT_ROUND(q_difference - p_sum, 9);
  }

  for (int round = 0; round < 10; ++round) {
    int32_t largest = 0;
    int index = 0;
    for (int k = 0; k < order; ++k) {
      if (std::abs(a[k]) > largest) {
        largest = std::abs(a[k]);
        index = k;
      }
    }
    if (largest <= 32767) break;
    // Keeps the product below within 32 bits. For a largest value of 40000 at index 0 the chirp is
    // 65470 - 16367 * 7233 / 10000 = 53632, about 0.82.
    largest = std::min(largest, 98369);
    BwExpand32(a, order, 65470 - 16367 * (largest - 32767) / ((largest * (index + 1)) >> 2));
  }
  for (int k = 0; k < order; ++k) a_Q12[k] = SAT16(a[k]);
}

}  // namespace

int LpcInversePredGain(int32_t* inverse_gain_Q30, const int16_t* a_Q12, int order) {
  int32_t rows[2][kSilkMaxOrder];  // Q16
  // The two rows take turns, because each step reads the old coefficients from both ends while it
  // writes the new ones.
  int32_t* a = rows[order & 1];
  for (int i = 0; i < order; ++i) a[i] = a_Q12[i] << 4;

  int32_t gain = 1 << 30;
  for (int k = order - 1; k >= 0; --k) {
    // The last coefficient is the reflection coefficient. From about 0.9998 upward the filter
    // counts as unstable, and the gain is left unwritten.
    if (a[k] > 65520 || a[k] < -65520) return 1;
    const int32_t reflection_Q31 = -a[k] * 32768;
    // One minus the squared reflection; a coefficient of 0.5 multiplies the gain by 0.75.
    const int32_t m1_Q30 = 0x3FFFFFFF - SMMUL(reflection_Q31, reflection_Q31);
    gain = SMMUL(gain, m1_Q30) << 2;
    if (k == 0) break;
    int32_t m2 = Inverse32VarQ(m1_Q30, 46);  // Q16
    // Shifting the reciprocal up preserves precision in the high-word product; the shift by 16 -
    // headroom returns the result to Q16.
    const int headroom = Clz32(static_cast<uint32_t>(m2)) - 1;
    m2 <<= headroom;
    int32_t* next = rows[k & 1];
    for (int n = 0; n < k; ++n) {
      const int32_t stepped = a[n] - (SMMUL(a[k - n - 1], reflection_Q31) << 1);
      next[n] = SMMUL(stepped, m2) << (16 - headroom);
    }
    a = next;
  }
  *inverse_gain_Q30 = gain;
  return 0;
}

void Nlsf2AStable(int16_t* a_Q12, const int32_t* nlsf_Q15, int order) {
  Nlsf2A(a_Q12, nlsf_Q15, order);
  int32_t inverse_gain;
  for (int i = 0; i < 20; ++i) {
    if (LpcInversePredGain(&inverse_gain, a_Q12, order) == 0) return;
    // The expansions add up on the same coefficients, and each is stronger than the last: 75 below
    // unity at i = 5, 551 at i = 19.
    BwExpand(a_Q12, order, 65536 - (10 + i) * i);
  }
  std::fill_n(a_Q12, order, int16_t{0});
}

void A2Nlsf(int32_t* nlsf_Q15, int32_t* a_Q16, int order) {
  for (int attempt = 1;; ++attempt) {
    if (FindRoots(nlsf_Q15, a_Q16, order)) return;
    if (attempt > kRootSearchAttempts) break;
    BwExpand32(a_Q16, order, 65536 - (10 + attempt) * attempt);
  }
  // Evenly spaced frequencies: order 16 gives 1927, 3854 and so on up to 30832.
  for (int k = 0; k < order; ++k) nlsf_Q15[k] = (k + 1) * (32768 / (order + 1));
}

// min_spacing has order + 1 entries, the first and last being the distances to 0 and 32768. Each
// round repairs only the worst violation, which may squeeze a neighbour, hence the repeats and the
// final sweeps.
void NlsfStabilize(int32_t* nlsf, const int16_t* min_spacing, int order) {
  for (int round = 0; round < 20; ++round) {
    int index = 0;
    int32_t smallest = nlsf[0] - min_spacing[0];
    for (int i = 1; i < order; ++i) {
      const int32_t slack = nlsf[i] - nlsf[i - 1] - min_spacing[i];
      if (slack < smallest) {
        smallest = slack;
        index = i;
      }
    }
    const int32_t last_slack = 32768 - nlsf[order - 1] - min_spacing[order];
    if (last_slack < smallest) {
      smallest = last_slack;
      index = order;
    }
    if (smallest >= 0) return;

    if (index == 0) {
      nlsf[0] = min_spacing[0];
    } else if (index == order) {
      nlsf[order - 1] = 32768 - min_spacing[order];
    } else {
      // Move the pair apart around its centre, which must leave room for all others.
      const int32_t half = min_spacing[index] >> 1;
      int32_t low = half;
      for (int k = 0; k < index; ++k) low += min_spacing[k];
      int32_t high = 32768 - (min_spacing[index] - half);
      for (int k = order; k > index; --k) high -= min_spacing[k];
      const int32_t middle = RSHIFT_ROUND(nlsf[index - 1] + nlsf[index], 1);
      const int32_t centre = low > high ? (middle > low    ? low
                                           : middle < high ? high
                                                           : middle)
                                        : Limit(middle, low, high);
      // With a spacing of 100, the pair 1000 and 1040 has its centre at 1020 and becomes 970 and
      // 1070.
      nlsf[index - 1] = centre - half;
      nlsf[index] = nlsf[index - 1] + min_spacing[index];
    }
  }

  // Last resort after 20 rounds: sort, push up from the bottom, then push down from the top. The
  // downward sweep comes last because the upward one can run past the upper edge.
  InsertionSortIncreasingAll(nlsf, order);
  nlsf[0] = std::max<int32_t>(nlsf[0], min_spacing[0]);
  for (int i = 1; i < order; ++i) nlsf[i] = std::max(nlsf[i], nlsf[i - 1] + min_spacing[i]);
  nlsf[order - 1] = std::min(nlsf[order - 1], 32768 - min_spacing[order]);
  for (int i = order - 2; i >= 0; --i) {
    nlsf[i] = std::min(nlsf[i], nlsf[i + 1] - min_spacing[i + 1]);
  }
}

void NlsfMsvqDecode(int32_t* nlsf_Q15, const SilkNlsfCodebook& codebook, const int32_t* indices) {
  std::fill_n(nlsf_Q15, codebook.order, 0);
  for (int s = 0; s < codebook.stages; ++s) {
    const int16_t* vector = codebook.stage[s].vectors_Q15 + indices[s] * codebook.order;
    for (int i = 0; i < codebook.order; ++i) nlsf_Q15[i] += vector[i];
  }
  NlsfStabilize(nlsf_Q15, codebook.min_spacing_Q15, codebook.order);
}

void InterpolateNlsf(int32_t* out, const int32_t* x0, const int32_t* x1, int factor, int order) {
  for (int i = 0; i < order; ++i) out[i] = x0[i] + ((factor * (x1[i] - x0[i])) >> 2);
}

}  // namespace OrvanRTC
