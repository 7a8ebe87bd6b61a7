#include "modules/audio_coding/codecs/silk/linear_prediction.h"

#include <algorithm>
#include <limits>

#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"

namespace OrvanRTC {
namespace {

constexpr float kBurgConditioning = 2.5e-5f;
constexpr float kPredictorChirp = 0.99995f;
constexpr int kMaxBlock = kSilkMaxSubframe + kSilkMaxOrder;

void ToQ15(int32_t* out, const float* nlsf, int order) {
  for (int i = 0; i < order; ++i) out[i] = SilkRoundToInt(nlsf[i] * 32768.0f);
}

void FromQ15(float* out, const int32_t* nlsf, int order) {
  for (int i = 0; i < order; ++i) out[i] = static_cast<float>(nlsf[i]) / 32768.0f;
}

void SilkPredictorToNlsf(float* nlsf, const float* a, int order) {
  int32_t a_Q16[kSilkMaxOrder];
  int32_t nlsf_Q15[kSilkMaxOrder] = {};
  for (int i = 0; i < order; ++i) a_Q16[i] = SilkRoundToInt(a[i] * 65536.0f);
  A2Nlsf(nlsf_Q15, a_Q16, order);
  FromQ15(nlsf, nlsf_Q15, order);
}

}  // namespace

float SilkBurg(float* a, const float* x, int length, int blocks, float conditioning, int order) {
  const float* const end = x + blocks * length;
  double energy = 0.0;
  double first_row[kSilkMaxOrder] = {};
  double last_row[kSilkMaxOrder];
  double forward[kSilkMaxOrder + 1];
  double backward[kSilkMaxOrder + 1];
  double af[kSilkMaxOrder];

  for (const float* block = x; block < end; block += length) {
    energy += SilkEnergy(block, length);
    for (int n = 1; n <= order; ++n) {
      first_row[n - 1] += SilkInnerProduct(block, block + n, length - n);
    }
  }
  std::copy(first_row, first_row + order, last_row);
  forward[0] = backward[0] = energy + conditioning * energy + 1e-9;

  for (int n = 0; n < order; ++n) {
    for (const float* block = x; block < end; block += length) {
      const double first = block[n];
      const double last = block[length - n - 1];
      double first_error = first;
      double last_error = last;
      for (int k = 0; k < n; ++k) {
        first_row[k] -= first * block[n - k - 1];
        last_row[k] -= last * block[length - n + k];
        first_error += block[n - k - 1] * af[k];
        last_error += block[length - n + k] * af[k];
      }
      for (int k = 0; k <= n; ++k) {
        forward[k] -= first_error * block[n - k];
        backward[k] -= last_error * block[length - n + k - 1];
      }
    }
    double next_forward = first_row[n];
    double next_backward = last_row[n];
    for (int k = 0; k < n; ++k) {
      next_forward += last_row[n - k - 1] * af[k];
      next_backward += first_row[n - k - 1] * af[k];
    }
    forward[n + 1] = next_forward;
    backward[n + 1] = next_backward;

    double numerator = backward[n + 1];
    double backward_energy = backward[0];
    double forward_energy = forward[0];
    for (int k = 0; k < n; ++k) {
      numerator += backward[n - k] * af[k];
      backward_energy += backward[k + 1] * af[k];
      forward_energy += forward[k + 1] * af[k];
    }
    const double rc = -2.0 * numerator / (forward_energy + backward_energy);

    for (int k = 0; k < (n + 1) >> 1; ++k) {
      const double low = af[k];
      const double high = af[n - k - 1];
      af[k] = low + rc * high;
      af[n - k - 1] = high + rc * low;
    }
    af[n] = rc;
    for (int k = 0; k <= n + 1; ++k) {
      const double front = forward[k];
      const double back = backward[n - k + 1];
      forward[k] = front + rc * back;
      backward[n - k + 1] = back + rc * front;
    }
  }

  double residual = forward[0];
  double coefficient_energy = 1.0;
  for (int k = 0; k < order; ++k) {
    residual += forward[k + 1] * af[k];
    coefficient_energy += af[k] * af[k];
    a[k] = static_cast<float>(-af[k]);
  }
  return static_cast<float>(residual - conditioning * energy * coefficient_energy);
}

void SilkNlsfToPredictor(float* a, const float* nlsf, int order) {
  int32_t nlsf_Q15[kSilkMaxOrder] = {};
  int16_t a_Q12[kSilkMaxOrder];
  ToQ15(nlsf_Q15, nlsf, order);
  Nlsf2AStable(a_Q12, nlsf_Q15, order);
  for (int i = 0; i < order; ++i) a[i] = static_cast<float>(a_Q12[i]) / 4096.0f;
}

void SilkInterpolateNlsf(float* out, const float* x0, const float* x1, float factor, int order) {
  int32_t from[kSilkMaxOrder] = {};
  int32_t to[kSilkMaxOrder] = {};
  int32_t between[kSilkMaxOrder];
  ToQ15(from, x0, order);
  ToQ15(to, x1, order);
  InterpolateNlsf(between, from, to, static_cast<int>(4.0f * factor), order);
  FromQ15(out, between, order);
}

void SilkEnc_FindLpc(float* nlsf, int* interpolation, const float* previous,
                     bool interpolation_allowed, int order, const float* x, int length) {
  *interpolation = 4;
  float whole[kSilkMaxOrder];
  float energy = SilkBurg(whole, x, length, 4, kBurgConditioning, order);
  SilkBandwidthExpand(whole, order, kPredictorChirp);

  if (interpolation_allowed) {
    // The second half sets the frame's NLSFs when the first half does well on the way to them.
    float second_half[kSilkMaxOrder];
    energy -= SilkBurg(second_half, x + 2 * length, length, 2, kBurgConditioning, order);
    SilkBandwidthExpand(second_half, order, kPredictorChirp);
    SilkPredictorToNlsf(nlsf, second_half, order);

    float best = std::numeric_limits<float>::max();
    for (int k = 3; k >= 0; --k) {
      float between[kSilkMaxOrder];
      float predictor[kSilkMaxOrder];
      float residual[2 * kMaxBlock];
      SilkInterpolateNlsf(between, previous, nlsf, 0.25f * static_cast<float>(k), order);
      SilkNlsfToPredictor(predictor, between, order);
      SilkLpcAnalysisFilter(residual, predictor, x, 2 * length, order);
      const float candidate =
          static_cast<float>(SilkEnergy(residual + order, length - order) +
                             SilkEnergy(residual + length + order, length - order));
      if (candidate < energy) {
        energy = candidate;
        *interpolation = k;
      } else if (candidate > best) {
        break;
      }
      best = candidate;
    }
  }
  if (*interpolation == 4) SilkPredictorToNlsf(nlsf, whole, order);
}

}  // namespace OrvanRTC
