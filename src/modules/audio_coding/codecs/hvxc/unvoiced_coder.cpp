#include "modules/audio_coding/codecs/hvxc/unvoiced_coder.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"

namespace OrvanRTC {
namespace {

constexpr int kHistory = kVxcResponse - 1;
constexpr int kHalf = kHvxcFrameSamples / 2;     // a subframe of the base layer
constexpr int kQuarter = kHvxcFrameSamples / 4;  // one of the enhancement
constexpr int kCandidates = 16;                  // shapes that are sent through the filter

struct Filters {
  float weighting[kVxcResponse];    // impulse response of A(z/0.9) / A(z/0.4)
  float synthesis[kHvxcOrder + 1];  // alpha_1.. of the quantised A(z), from position 1 on
};

// lsf at positions 0..9, alpha at positions 1..10.
void LsfToAlpha(const float* lsf, float* alpha) {
  float lsp[kHvxcOrder + 1];
  std::copy_n(lsf, kHvxcOrder, lsp + 1);
  hvxc_lsp_to_lpc(lsp, alpha);
}

void vxc_weighting_response(const float* alpha, float* response) {
  for (int n = 0; n < kVxcResponse; ++n) {
    float value = n == 0 ? 1.0f : 0.0f;
    float wide = 1;
    float narrow = 1;
    for (int k = 1; k <= std::min(n, kHvxcOrder); ++k) {
      wide *= 0.9f;
      narrow *= 0.4f;
      if (k == n) value -= alpha[k] * wide;
      value += alpha[k] * narrow * response[n - k];
    }
    response[n] = value;
  }
}

// output[n] = sum of response[j] * input[n - j]; the input follows its history, newest last, which
// moves on.
template <int kCount>
void WeightingFilter(const float* response, const float* input, float* history, float* output) {
  float samples[kHistory + kCount];
  std::copy_n(history, kHistory, samples);
  std::copy_n(input, kCount, samples + kHistory);
  std::fill_n(output, kCount, 0.0f);
  for (int j = 0; j < kVxcResponse; ++j) {
    const float* delayed = samples + kHistory - j;
    for (int n = 0; n < kCount; ++n) output[n] += response[j] * delayed[n];
  }
  std::copy_n(samples + kCount, kHistory, history);
}

// Filters through 1 / A(z) in place; the past outputs, newest last, move on.
template <int kCount>
void Synthesise(const float* alpha, float* samples, float* past) {
  float outputs[kHvxcOrder + kCount];
  std::copy_n(past, kHvxcOrder, outputs);
  for (int n = 0; n < kCount; ++n) {
    float* output = outputs + kHvxcOrder + n;
    // The newest output comes last, since the next one waits for it.
    float value = samples[n];
    for (int k = kHvxcOrder; k >= 1; --k) value += alpha[k] * output[-k];
    *output = value;
  }
  std::copy_n(outputs + kHvxcOrder, kCount, samples);
  std::copy_n(outputs + kCount, kHvxcOrder, past);
}

// The weighted synthesis filter H from the given memory.
template <int kCount>
void FilterH(const Filters& filters, const float* input, VxcMemory* memory, float* output) {
  WeightingFilter<kCount>(filters.weighting, input, memory->excitation, output);
  Synthesise<kCount>(filters.synthesis, output, memory->weighted_synthesis);
}

template <int kCount>
void vxc_filter_zero_state(const Filters& filters, const float* input, float* output) {
  VxcMemory memory = {};
  FilterH<kCount>(filters, input, &memory, output);
}

template <int kCount>
float Dot(const float* a, const float* b) {
  float sums[4] = {};
  for (int i = 0; i < kCount; i += 4) {
    for (int lane = 0; lane < 4; ++lane) sums[lane] += a[i + lane] * b[i + lane];
  }
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

// The subframe as it is heard, without what the filter still gives from the last one.
template <int kCount>
void vxc_target(const Filters& filters, const float* samples, VxcMemory* memory, float* target) {
  WeightingFilter<kCount>(filters.weighting, samples, memory->weighting_inputs, target);
  const float silence[kCount] = {};
  float ringing[kCount];
  VxcMemory continued = *memory;
  FilterH<kCount>(filters, silence, &continued, ringing);
  for (int i = 0; i < kCount; ++i) target[i] -= ringing[i];
}

struct Candidate {
  int32_t shape = 0;
  float correlation = 0;
  float energy = 0;  // of the filtered shape
};

// The shape that matches the target best after filtering; its gain is correlation / energy.
template <int kRows, int kCount>
Candidate FindShape(const Filters& filters, const float (&shapes)[kRows][kCount],
                    const float* target) {
  float reversed[kCount];
  std::reverse_copy(target, target + kCount, reversed);
  float backward[kCount];
  vxc_filter_zero_state<kCount>(filters, reversed, backward);
  std::reverse(backward, backward + kCount);

  // The candidates with the highest correlation, the lowest of them first.
  Candidate candidates[kCandidates];
  for (int32_t row = 0; row < kRows; ++row) {
    const float correlation = Dot<kCount>(backward, shapes[row]);
    if (!(correlation > candidates[0].correlation)) continue;
    int place = 0;
    for (; place + 1 < kCandidates && correlation > candidates[place + 1].correlation; ++place) {
      candidates[place] = candidates[place + 1];
    }
    candidates[place] = {row, correlation, 0};
  }
  Candidate best;
  for (Candidate& candidate : candidates) {
    float filtered[kCount];
    vxc_filter_zero_state<kCount>(filters, shapes[candidate.shape], filtered);
    candidate.energy = Dot<kCount>(filtered, filtered);
    const float score = candidate.correlation * candidate.correlation;
    if (&candidate == candidates ||
        score * best.energy > candidate.energy * best.correlation * best.correlation) {
      best = candidate;
    }
  }
  return best;
}

template <int kRows>
int32_t NearestGain(const float (&gains)[kRows], float gain) {
  return static_cast<int32_t>(std::min_element(gains, gains + kRows,
                                               [gain](float a, float b) {
                                                 return std::abs(a - gain) < std::abs(b - gain);
                                               }) -
                              gains);
}

// Passes the chosen excitation on to the filter's memory.
template <int kCount>
void vxc_state_update(const Filters& filters, const float* shape, float gain, VxcMemory* memory,
                      float* excitation) {
  for (int i = 0; i < kCount; ++i) excitation[i] = gain * shape[i];
  float weighted[kCount];
  FilterH<kCount>(filters, excitation, memory, weighted);
}

// Leaves the part of the samples that the codeword does not give in `error`.
void vxc_subframe_search(const HvxcTables& tables, const Filters& filters, const float* samples,
                         HvxcUnvoicedCoder* coder, int32_t* shape, int32_t* gain, float* error) {
  float target[kHalf];
  vxc_target<kHalf>(filters, samples, &coder->base, target);
  const Candidate best = FindShape(filters, tables.vxc_shape_table, target);
  // Between the best gain and the one that keeps the level.
  const double level = std::sqrt(static_cast<double>(Dot<kHalf>(target, target)) * best.energy);
  const float exact_gain =
      static_cast<float>((0.6f * level + 0.4f * best.correlation) / best.energy);
  *shape = best.shape;
  *gain = NearestGain(tables.vxc_gain_table, exact_gain);

  float excitation[kHalf];
  vxc_state_update<kHalf>(filters, tables.vxc_shape_table[*shape], tables.vxc_gain_table[*gain],
                          &coder->base, excitation);
  Synthesise<kHalf>(filters.synthesis, excitation, coder->synthesis);
  for (int i = 0; i < kHalf; ++i) error[i] = samples[i] - excitation[i];
}

void vxc_subframe_search_enh(const HvxcTables& tables, const Filters& filters, const float* samples,
                             VxcMemory* memory, int32_t* shape, int32_t* gain) {
  float target[kQuarter];
  vxc_target<kQuarter>(filters, samples, memory, target);
  const Candidate best = FindShape(filters, tables.vxc_shape_table_enh, target);
  *shape = best.shape;
  *gain = NearestGain(tables.vxc_gain_table_enh, best.correlation / best.energy);
  float excitation[kQuarter];
  vxc_state_update<kQuarter>(filters, tables.vxc_shape_table_enh[*shape],
                             tables.vxc_gain_table_enh[*gain], memory, excitation);
}

void FlushMemory(VxcMemory* memory) {
  FlushDenormals(memory->weighting_inputs, kHistory);
  FlushDenormals(memory->excitation, kHistory);
  FlushDenormals(memory->weighted_synthesis, kHvxcOrder);
}

}  // namespace

void vxc_encode(const HvxcTables& tables, const float* samples, int32_t vuv, const float* lsf,
                const float* quantized_lsf, bool enhancement, HvxcUnvoicedCoder* coder,
                HvxcNoiseIndices* indices) {
  if (vuv != 0) {
    *coder = {};  // each run of unvoiced frames starts from silent filters
    return;
  }

  Filters filters;
  float alpha[kHvxcOrder + 1];
  LsfToAlpha(lsf, alpha);
  vxc_weighting_response(alpha, filters.weighting);
  LsfToAlpha(quantized_lsf, filters.synthesis);

  float error[kHvxcFrameSamples];
  for (int i = 0; i < 2; ++i) {
    vxc_subframe_search(tables, filters, samples + kHalf * i, coder, &indices->shape[i],
                        &indices->gain[i], error + kHalf * i);
  }
  FlushMemory(&coder->base);
  FlushDenormals(coder->synthesis, kHvxcOrder);
  if (!enhancement) return;
  for (int i = 0; i < 4; ++i) {
    vxc_subframe_search_enh(tables, filters, error + kQuarter * i, &coder->enhancement,
                            &indices->enhancement_shape[i], &indices->enhancement_gain[i]);
  }
  FlushMemory(&coder->enhancement);
}

}  // namespace OrvanRTC
