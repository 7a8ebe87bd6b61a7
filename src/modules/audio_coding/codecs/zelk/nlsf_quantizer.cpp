// The search half of the multi-stage NLSF quantiser, in integers.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/linear_prediction.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxSurvivors = 16;
// The first stage starts from a single path, so its 128 vectors fit. With 16 survivors, a later
// stage may have at most 16 vectors.
constexpr int kMaxCandidates = 16 * kMaxSurvivors;  // the largest stage comes first, with 128

struct ZelkNlsfSearch {
  const int16_t* weights_Q6;
  const int32_t* previous_Q15;     // the last frame's quantised NLSFs
  int32_t mu_Q15;                  // what a bit costs
  int32_t fluctuation_weight_Q16;  // what a step away from `previous` costs; 0 turns it off
  int survivors;                   // at most 16
};

// One way through the stages so far.
struct Path {
  // What the vectors chosen so far leave of the target.
  int16_t residual_Q15[kSilkMaxOrder];
  int32_t rate_Q5;
  int32_t indices[kSilkMaxNlsfStages];
};

int32_t WeightedSquares(const int16_t* difference, const int16_t* weights, int order) {
  int32_t sum = 0;
  for (int j = 0; j < order; ++j) {
    // Q30 times Q6, shifted by 16, is Q20. A difference of 328 (0.01) at a weight of 639 gives
    // 1048. SMULWB reads 16 bits of the weight, hence the limit of 32767 on weights.
    sum += SMULWB(difference[j] * difference[j], weights[j]);
  }
  return sum;
}

int32_t Error(const int16_t* x, const int16_t* vector, const int16_t* weights, int order) {
  int16_t difference[kSilkMaxOrder];
  for (int j = 0; j < order; ++j) difference[j] = static_cast<int16_t>(x[j] - vector[j]);
  return WeightedSquares(difference, weights, order);
}

// Which path stays closest to the last frame without costing much.
int ChooseSteadiest(const Path* paths, const int32_t* costs_Q20, int count,
                    const SilkNlsfCodebook& codebook, const ZelkNlsfSearch& search) {
  int chosen = 0;
  int32_t best = INT32_MAX;
  for (int n = 0; n < count; ++n) {
    int32_t decoded_Q15[kSilkMaxOrder];
    int16_t step_Q15[kSilkMaxOrder];
    NlsfMsvqDecode(decoded_Q15, codebook, paths[n].indices);
    for (int j = 0; j < codebook.order; ++j) {
      step_Q15[j] = static_cast<int16_t>(decoded_Q15[j] - search.previous_Q15[j]);
    }
    const int32_t fluctuation = WeightedSquares(step_Q15, search.weights_Q6, codebook.order);
    // The costs were sorted in the order in which the paths were built, so entry n belongs to path
    // n. A tie goes to the cheaper path.
    const int32_t score =
        AddSaturated(costs_Q20[n], SMULWB(fluctuation, search.fluctuation_weight_Q16));
    if (score < best) {
      best = score;
      chosen = n;
    }
  }
  return chosen;
}

// `nlsf` becomes its quantised value.
void ZelkEnc_NlsfMsvqEncode(int32_t* indices, int32_t* nlsf_Q15, const SilkNlsfCodebook& codebook,
                            const ZelkNlsfSearch& search) {
  const int order = codebook.order;
  // Two sets, because several new paths can grow out of one old path, which must stay intact until
  // they are copied.
  Path paths[2][kMaxSurvivors];
  Path* current = paths[0];
  Path* next = paths[1];
  current[0] = {};
  for (int j = 0; j < order; ++j) current[0].residual_Q15[j] = static_cast<int16_t>(nlsf_Q15[j]);
  int survivors = 1;

  int32_t costs_Q20[kMaxCandidates];
  for (int s = 0; s < codebook.stages; ++s) {
    const SilkNlsfCodebook::Stage& stage = codebook.stage[s];
    for (int n = 0; n < survivors; ++n) {
      for (int v = 0; v < stage.size; ++v) {
        // The rate adds up over the stages, while the error is measured afresh from the residual.
        // Q5 times Q15 gives the Q20 of the error.
        const int32_t rate_Q5 = current[n].rate_Q5 + stage.rates_Q5[v];
        costs_Q20[n * stage.size + v] =
            Error(current[n].residual_Q15, stage.vectors_Q15 + v * order, search.weights_Q6,
                  order) +
            SMULBB(rate_Q5, search.mu_Q15);
      }
    }
    const int candidates = survivors * stage.size;
    int kept = std::min(search.survivors, candidates);
    int chosen[kMaxSurvivors];
    InsertionSortKSmallest(costs_Q20, chosen, candidates, kept);
    // The bound keeps 16 times the cost within 32 bits. Paths that cost more than the best by over
    // a tenth per allowed survivor are dropped, down to half the allowance: with 16 survivors and
    // a best of 1000 the limit is 2600.
    if (costs_Q20[0] < INT32_MAX / 16) {
      const int32_t limit = SMLAWB(costs_Q20[0], search.survivors * costs_Q20[0], 6554);
      while (kept > search.survivors / 2 && costs_Q20[kept - 1] > limit) --kept;
    }
    for (int k = 0; k < kept; ++k) {
      // Undoes the index n * size + v: in a stage of 16 vectors, candidate 37 is path 2 with
      // vector 5.
      const Path& from = current[chosen[k] / stage.size];
      const int v = chosen[k] % stage.size;
      next[k] = from;
      for (int j = 0; j < order; ++j) {
        next[k].residual_Q15[j] =
            static_cast<int16_t>(from.residual_Q15[j] - stage.vectors_Q15[v * order + j]);
      }
      next[k].rate_Q5 += stage.rates_Q5[v];
      next[k].indices[s] = v;
    }
    std::swap(current, next);
    survivors = kept;
  }

  // Path 0 is the cheapest, since the sort left the costs ascending.
  const int chosen = search.fluctuation_weight_Q16 > 0
                         ? ChooseSteadiest(current, costs_Q20, survivors, codebook, search)
                         : 0;
  std::copy_n(current[chosen].indices, codebook.stages, indices);
  // Decoding from the indices gives the encoder the values that a decoder derives from them.
  NlsfMsvqDecode(nlsf_Q15, codebook, indices);
}

}  // namespace

void ZelkEnc_ProcessNlsfs(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                          int32_t* nlsf_Q15) {
  const int order = state->lpc_order;
  const int32_t activity_Q8 = state->speech_activity_Q8;
  const int32_t* const previous_Q15 = state->prediction.previous_nlsf_Q15;
  const int factor = control->nlsf_interpolation;
  const bool interpolate = state->interpolate_nlsf && factor < 4;

  ZelkNlsfSearch search;
  search.previous_Q15 = previous_Q15;
  search.survivors = state->nlsf_survivors;
  // The slopes are fractions, split into a whole part and a 16-bit remainder. At full activity,
  // 256, the voiced mu is 66 + 223 - 256 = 33, which is 0.001.
  if (control->signal_type == kSilkVoiced) {
    // 0.002 - 0.001 activity; 0.1 - 0.05 activity
    search.mu_Q15 = 66 + ((57148 * activity_Q8) >> 16) - activity_Q8;
    search.fluctuation_weight_Q16 = 6554 + ((13120 * activity_Q8) >> 16) - 13 * activity_Q8;
  } else {
    // 0.005 - 0.004 activity; 0.2 - 0.1 (activity + sparseness)
    const int32_t sum_Q8 = activity_Q8 + control->sparseness_Q8;
    search.mu_Q15 = 164 + ((31982 * activity_Q8) >> 16) - activity_Q8;
    // With activity and sparseness both at 256 this is 13107 + 205 - 13312 = 0, which turns the
    // steadiness choice off.
    search.fluctuation_weight_Q16 = 13107 + ((26240 * sum_Q8) >> 16) - 26 * sum_Q8;
  }
  // A bit must cost something, or the search would ignore the rate.
  search.mu_Q15 = std::max(search.mu_Q15, 1);
  if (state->first_frame_after_reset) search.fluctuation_weight_Q16 = 0;

  int16_t weights_Q6[kSilkMaxOrder];
  // Must come before the encoding, which overwrites nlsf_Q15 with quantised values.
  ZelkEnc_NlsfWeights(weights_Q6, nlsf_Q15, order);
  int32_t between_Q15[kSilkMaxOrder];
  if (interpolate) {
    int16_t first_half_Q6[kSilkMaxOrder];
    InterpolateNlsf(between_Q15, previous_Q15, nlsf_Q15, factor, order);
    ZelkEnc_NlsfWeights(first_half_Q6, between_Q15, order);
    // An error in the new NLSFs reaches the first half scaled by factor / 4, so its square by
    // factor^2 / 16. SMULWB shifts by 16, which halves that: factor 2 gives 8192, or 1/8. Factor 4
    // would not fit in 16 bits, but is excluded above.
    const int32_t share_Q15 = factor * factor << 11;
    for (int j = 0; j < order; ++j) {
      weights_Q6[j] =
          static_cast<int16_t>((weights_Q6[j] >> 1) + SMULWB(first_half_Q6[j], share_Q15));
    }
  }
  search.weights_Q6 = weights_Q6;
  ZelkEnc_NlsfMsvqEncode(control->nlsf_indices, nlsf_Q15,
                         state->nlsf_codebooks[control->signal_type], search);

  int16_t(&prediction_Q12)[2][16] = control->nsq.prediction_Q12;
  // Set 1 serves the second half of the frame, set 0 the first.
  Nlsf2AStable(prediction_Q12[1], nlsf_Q15, order);
  if (interpolate) {
    // Interpolated again, since the earlier result came from the unquantised NLSFs.
    InterpolateNlsf(between_Q15, previous_Q15, nlsf_Q15, factor, order);
    Nlsf2AStable(prediction_Q12[0], between_Q15, order);
  } else {
    std::copy_n(prediction_Q12[1], order, prediction_Q12[0]);
  }
}

}  // namespace OrvanRTC
