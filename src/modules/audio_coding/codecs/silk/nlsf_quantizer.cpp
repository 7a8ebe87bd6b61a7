// The search half of the multi-stage NLSF quantiser.
#include <algorithm>
#include <cstring>
#include <limits>

#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/linear_prediction.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"
#include "modules/audio_coding/codecs/silk/training_report.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxSurvivors = 16;
// The first stage extends a single path, so its 128 rows fit. A later stage that extends 16 paths
// may have at most 16 rows.
constexpr int kMaxCandidates = 16 * kMaxSurvivors;  // the largest stage comes first, with 128

// Rows are as long as the largest order; what a smaller order leaves over has weight 0.
using Row = float[kSilkMaxOrder];

// Four separate sums let the compiler use vector instructions without reordering float additions.
// All columns are read, so those beyond the order must hold zeros.
float WeightedDistance(const Row& x, const Row& y, const Row& weights) {
  constexpr int kLanes = 4;
  float sums[kLanes] = {};
  for (int i = 0; i < kSilkMaxOrder; i += kLanes) {
    for (int lane = 0; lane < kLanes; ++lane) {
      const float difference = x[i + lane] - y[i + lane];
      sums[lane] += weights[i + lane] * difference * difference;
    }
  }
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

// One way through the stages so far.
struct Path {
  // What is left of the input after subtracting the vectors chosen so far.
  Row residual;
  float rate;
  int32_t indices[kSilkMaxNlsfStages];
};

// Uses the integer decoder, so the result includes its rounding and stabilisation and can differ
// from the plain sum of the float vectors.
void DecodePath(Row& out, const SilkNlsfCodebook& codebook, const Path& path) {
  int32_t nlsf_Q15[kSilkMaxOrder];
  NlsfMsvqDecode(nlsf_Q15, codebook, path.indices);
  for (int i = 0; i < codebook.order; ++i) out[i] = static_cast<float>(nlsf_Q15[i]) / 32768.0f;
}

// How much each NLSF matters: more where neighbours are close.
void SilkNlsfWeights(float* weights, const float* nlsf, int order) {
  constexpr float kSmallestGap = 1e-4f;
  float below = 1.0f / std::max(nlsf[0], kSmallestGap);
  for (int i = 0; i < order; ++i) {
    const float next = i + 1 < order ? nlsf[i + 1] : 1.0f;
    // The edges 0 and 1 act as outer neighbours. An NLSF at 0.1 between 0.05 and 0.3 weighs 1 /
    // 0.05 + 1 / 0.2 = 25; the smallest gap bounds each term when neighbours touch or cross.
    const float above = 1.0f / std::max(next - nlsf[i], kSmallestGap);
    weights[i] = below + above;
    below = above;
  }
}

// The pointers are borrowed for the duration of the search. survivors must be from 1 to 16, the
// number of path slots, and previous is read only when fluctuation_weight is positive.
struct SilkNlsfSearch {
  const float* weights;
  const float* previous;     // the last frame's quantised NLSFs
  float mu;                  // what a bit costs
  float fluctuation_weight;  // what a step away from `previous` costs; 0 turns it off
  int survivors;
};

// `nlsf` becomes its quantised value.
void SilkEnc_NlsfMsvqEncode(int32_t* indices, float* nlsf, const SilkNlsfCodebook& codebook,
                            const SilkFloatNlsfCodebook& float_codebook,
                            const SilkNlsfSearch& search) {
  const int order = codebook.order;
  Row weights = {};
  std::copy(search.weights, search.weights + order, weights);

  // Two sets of paths, because several new paths can grow from the same old one, which must stay
  // intact until all are copied.
  Path paths[2][kMaxSurvivors];
  Path* current = paths[0];
  Path* next = paths[1];
  current[0] = {};
  std::copy(nlsf, nlsf + order, current[0].residual);
  int survivors = 1;

  float scores[kMaxCandidates];  // negated costs, since the sort puts the largest first
  const float* rates = float_codebook.rates;
  const Row* vectors = float_codebook.vectors;
  // Each stage extends every surviving path by every row and keeps the best of the pool. A path
  // that looks worse now can still win after later stages.
  for (int s = 0; s < codebook.stages; ++s) {
    const int size = codebook.stage[s].size;
    for (int n = 0; n < survivors; ++n) {
      for (int v = 0; v < size; ++v) {
        scores[n * size + v] = -(WeightedDistance(current[n].residual, vectors[v], weights) +
                                 search.mu * (current[n].rate + rates[v]));
      }
    }
    const int candidates = survivors * size;
    int order_of[kMaxSurvivors];
    int kept = std::min(search.survivors, candidates);
    SilkSortDecreasing(scores, order_of, candidates, kept);
    // Scores are negative, so the limit lies below the best. With 16 survivors it is 2.6 times the
    // best cost: at a best cost of 2, paths above 5.2 go, though pruning stops at half of the
    // survivors.
    const float limit = (1.0f + 0.1f * static_cast<float>(search.survivors)) * scores[0];
    while (kept > search.survivors / 2 && scores[kept - 1] < limit) --kept;

    for (int k = 0; k < kept; ++k) {
      // The candidate number encodes both choices: with 8 rows, number 19 is path 2 with row 3.
      const Path& from = current[order_of[k] / size];
      const int v = order_of[k] % size;
      next[k] = from;
      for (int i = 0; i < order; ++i) next[k].residual[i] -= vectors[v][i];
      next[k].rate += rates[v];
      next[k].indices[s] = v;
    }
    std::swap(current, next);
    survivors = kept;
    // The float tables hold the stages end to end, in the order in which SilkFillFloatNlsfCodebook
    // writes them.
    rates += size;
    vectors += size;
  }

  // The paths are sorted, so path 0 is the cheapest when there is no fluctuation term.
  int chosen = 0;
  Row decoded = {};
  if (search.fluctuation_weight > 0.0f) {
    Row previous = {};
    std::copy(search.previous, search.previous + order, previous);
    float best = std::numeric_limits<float>::max();
    for (int n = 0; n < survivors; ++n) {
      DecodePath(decoded, codebook, current[n]);
      const float cost =
          -scores[n] + search.fluctuation_weight * WeightedDistance(decoded, previous, weights);
      if (cost < best) {
        best = cost;
        chosen = n;
      }
    }
  }
  // Decoded again because the loop leaves the last path tried in the buffer, not the chosen one.
  DecodePath(decoded, codebook, current[chosen]);
  std::copy(decoded, decoded + order, nlsf);
  std::copy(current[chosen].indices, current[chosen].indices + codebook.stages, indices);
}

}  // namespace

void SilkFillFloatNlsfCodebook(SilkFloatNlsfCodebook* out, const SilkNlsfCodebook& codebook) {
  // Clears the columns beyond the codebook's order, which WeightedDistance reads too.
  std::memset(out, 0, sizeof(*out));
  int row = 0;
  for (int s = 0; s < codebook.stages; ++s) {
    const SilkNlsfCodebook::Stage& stage = codebook.stage[s];
    for (int v = 0; v < stage.size; ++v, ++row) {
      for (int i = 0; i < codebook.order; ++i) {
        out->vectors[row][i] =
            static_cast<float>(stage.vectors_Q15[v * codebook.order + i]) / 32768.0f;
      }
      out->rates[row] = static_cast<float>(stage.rates_Q5[v]) / 32.0f;
    }
  }
}

// Quantises the frame's NLSFs in place and derives a predictor for each half of the frame. The
// first half uses a blend with the previous frame unless the interpolation index is 4.
void SilkEnc_ProcessNlsfs(SilkEncoderState* state, SilkFrameControl* control, float* nlsf) {
  const int order = state->lpc_order;
  const float activity = state->speech_activity;
  const float* previous = state->prediction.previous_nlsf;
  const bool interpolate = state->interpolate_nlsf && control->nlsf_interpolation < 4;
  const float factor = 0.25f * static_cast<float>(control->nlsf_interpolation);

  SilkNlsfSearch search;
  search.previous = previous;
  search.survivors = state->nlsf_survivors;
  // Less speech activity makes bits dearer: voiced mu goes from 0.001 at full activity to 0.002 at
  // none, otherwise from 0.001 to 0.005.
  if (control->signal_type == kSilkVoiced) {
    search.mu = 0.002f - 0.001f * activity;
    search.fluctuation_weight = 0.1f - 0.05f * activity;
  } else {
    search.mu = 0.005f - 0.004f * activity;
    search.fluctuation_weight = 0.2f - 0.1f * (activity + control->sparseness);
  }
  // After a reset there is no earlier frame worth staying close to.
  if (state->first_frame_after_reset) search.fluctuation_weight = 0.0f;

  float weights[kSilkMaxOrder];
  SilkNlsfWeights(weights, nlsf, order);
  float between[kSilkMaxOrder];
  if (interpolate) {
    float first_half[kSilkMaxOrder];
    SilkInterpolateNlsf(between, previous, nlsf, factor, order);
    SilkNlsfWeights(first_half, between, order);
    for (int i = 0; i < order; ++i) {
      // An error in nlsf reaches the first half scaled by factor, so its square counts by factor
      // squared: 0.25 at a factor of 0.5.
      weights[i] = 0.5f * (weights[i] + factor * factor * first_half[i]);
    }
  }
  search.weights = weights;
  SILK_TRAINING_REPORT(OnNlsf({order, control->signal_type, nlsf, weights, search.mu}));
  SilkEnc_NlsfMsvqEncode(control->nlsf_indices, nlsf, state->nlsf_codebooks[control->signal_type],
                         state->float_codebooks[control->signal_type], search);

  SilkNlsfToPredictor(control->prediction[1], nlsf, order);
  if (interpolate) {
    // Blended a second time, since the earlier blend was made from the unquantised values.
    SilkInterpolateNlsf(between, previous, nlsf, factor, order);
    SilkNlsfToPredictor(control->prediction[0], between, order);
  } else {
    std::copy(control->prediction[1], control->prediction[1] + kSilkMaxOrder,
              control->prediction[0]);
  }
}

}  // namespace OrvanRTC
