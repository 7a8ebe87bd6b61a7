// The sample loop of the delayed-decision quantiser, written once for every kind of vector.
// Vector holds one value of each path; it is the only thing that differs between processors. The
// files that include this are compiled for different ones, so each has all of it for itself.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_NSQ_SUBFRAME_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_NSQ_SUBFRAME_H_

#include "modules/audio_coding/codecs/silk/fixed_point.h"
#include "modules/audio_coding/codecs/silk/nsq_paths.h"

namespace OrvanRTC {
namespace {

// Shared by all paths: prediction (Q14) from the settled long-term state, and its noise shaping.
struct NsqLongTerm {
  int32_t prediction_Q14 = 0;
  int32_t shaping_Q14 = 0;

  // Reads only samples already written to `out`, so one result serves all paths; the decision
  // delay is kept short enough for that.
  NsqLongTerm(const NsqSubframe& subframe, const NsqOutput& out, int i) {
    if (subframe.voiced) {
      // Five taps centred on the lag, from i - lag + 2 down to i - lag - 2.
      const int32_t* past = out.ltp_Q16 + i - subframe.lag + 2;
      for (int j = 0; j < 5; ++j) prediction_Q14 += SMULWB(past[-j], subframe.ltp_Q14[j]);
    }
    if (subframe.lag > 0) {
      const int32_t* past = out.shaping_Q10 + i - subframe.lag;
      // Q10 times Q14 is Q8 after the 16-bit shift; 64 lifts it to Q14, to match the prediction.
      shaping_Q14 = (SMULWB(past[-1] + past[1], subframe.harmonic_Q14[0]) +
                     SMULWB(past[0], subframe.harmonic_Q14[1])) *
                    64;
    }
  }
};

// Vectors of coefficients for Vector::MulQ16.
template <typename Vector>
struct NsqCoefficients {
  Vector prediction[16];
  Vector shaping[16];
  Vector warping, tilt, lf_ma, lf_ar;

  // lf_shaping_Q14 packs two coefficients: Coefficient keeps the low half for lf_ma, and the shift
  // brings the high half down for lf_ar.
  explicit NsqCoefficients(const NsqSubframe& subframe)
      : warping(Vector::Coefficient(subframe.warping_Q16)),
        tilt(Vector::Coefficient(subframe.tilt_Q14)),
        lf_ma(Vector::Coefficient(subframe.lf_shaping_Q14)),
        lf_ar(Vector::Coefficient(subframe.lf_shaping_Q14 >> 16)) {
    // All 16 entries are read whatever the orders are, so both source arrays must be full length.
    for (int j = 0; j < 16; ++j) {
      prediction[j] = Vector::Coefficient(subframe.prediction_Q12[j]);
      shaping[j] = Vector::Coefficient(subframe.shaping_Q13[j]);
    }
  }
};

// One step of the warped feedback filter; newest is the last synthesised value.
template <typename Vector>
Vector WarpedFeedback(NsqRow* state, Vector newest, const NsqCoefficients<Vector>& coefficients,
                      int order) {
  // Runs a chain of first-order all-pass sections, two per turn, so the order must be even. With
  // warping 0 it is a plain delay line: state[0] takes newest and every other entry its
  // neighbour's old value.
  const Vector warping = coefficients.warping;
  Vector s0 = Vector::Load(state[0]);
  Vector s1 = Vector::Load(state[1]);
  Vector t2 = newest + MulQ16(s0, warping);
  Vector t1 = s0 + MulQ16(s1 - t2, warping);
  t2.Store(state[0]);
  Vector sum = MulQ16(t2, coefficients.shaping[0]);
  for (int j = 2; j < order; j += 2) {
    // Each old entry is loaded before its slot is overwritten, as the next section still needs it.
    s0 = Vector::Load(state[j]);
    t2 = s1 + MulQ16(s0 - t1, warping);
    t1.Store(state[j - 1]);
    sum = sum + MulQ16(t1, coefficients.shaping[j - 1]);
    s1 = Vector::Load(state[j + 1]);
    t1 = s0 + MulQ16(s1 - t2, warping);
    t2.Store(state[j]);
    sum = sum + MulQ16(t2, coefficients.shaping[j]);
  }
  // The loop leaves the last section's output pending in t1, so it is stored and weighted here.
  t1.Store(state[order - 1]);
  return sum + MulQ16(t1, coefficients.shaping[order - 1]);
}

// The two cheapest values for a residual, and their costs.
template <typename Vector>
struct NsqCandidates {
  Vector first_Q10, first_cost, second_Q10, second_cost;

  // A cost is the squared error plus lambda times the magnitude of value plus offset, shifted down
  // by 10. Paths compare sums of these.
  NsqCandidates(Vector r, int32_t offset, int32_t lambda_Q10) {
    const Vector one = Vector::Set(1024);
    const Vector lambda = Vector::Set(lambda_Q10);
    const Vector zero = Vector::Set(0);
    // Far from zero: the nearest value, and its neighbour towards zero.
    const Vector positive = Less(Vector::Set(512), r);
    const Vector far = positive | Less(r, Vector::Set(-1536));
    // Rounds to a multiple of 1024: 1300 gives 1024, with an error of 276.
    const Vector nearest = ShiftLeft<10>(ShiftRight<1>(ShiftRight<9>(r) + Vector::Set(1)));
    const Vector error = r - nearest;
    // For negative values the sign of lambda flips, so the rate term grows with the magnitude.
    const Vector signed_lambda = Select(positive, lambda, zero - lambda);
    const Vector twice_error = Select(positive, error + error, zero - error - error);
    const Vector far_cost =
        ShiftRight<10>(Mul(error, error) + Mul(signed_lambda, nearest + Vector::Set(offset)));
    // One step towards zero adds 1024 plus twice the error and saves lambda, so no second squaring
    // is needed. For r 1300, offset 100 and lambda 1024 the costs are 1198 for value 1024 and 1750
    // for value 0.
    const Vector far_cost2 = far_cost + one - lambda + twice_error;
    // Near zero: -1 and 0.
    const int32_t offset_cost = offset * lambda_Q10;
    const Vector zero_cost = ShiftRight<10>(Mul(r, r) + Vector::Set(offset_cost));
    // Follows from the cost of 0 by expanding the square of r + 1024; the offset term goes out
    // twice because the rate changes from offset to 1024 - offset.
    const Vector minus_cost = zero_cost + one + lambda + r + r - Vector::Set(offset_cost >> 9);

    const Vector a = Select(far, nearest, zero - one);
    const Vector a_cost = Select(far, far_cost, minus_cost);
    const Vector b = Select(far, Select(positive, nearest - one, nearest + one), zero);
    const Vector b_cost = Select(far, far_cost2, zero_cost);
    // On a tie b comes first. second_cost is thus never below first_cost.
    const Vector a_wins = Less(a_cost, b_cost);
    first_Q10 = Select(a_wins, a, b);
    first_cost = Select(a_wins, a_cost, b_cost);
    second_Q10 = Select(a_wins, b, a);
    second_cost = Select(a_wins, b_cost, a_cost);
  }
};

// For each sample, finds every path's two best values, lets a good second choice replace the worst
// path, writes out the winner's decision from `delay` samples ago, and then stores the new
// decisions.
template <typename Vector>
void QuantizeSubframe(const NsqSubframe& subframe, const NsqOutput& out, NsqPaths* paths) {
  const NsqCoefficients<Vector> coefficients(subframe);
  const int delay = subframe.delay;
  const Vector offset = Vector::Set(subframe.offset_Q10);
  const Vector limit = Vector::Set(64 << 10);

  for (int i = 0; i < subframe.length; ++i) {
    const NsqLongTerm long_term(subframe, out, i);
    // Last synthesised row; newest[1] receives this sample, and rows before the subframe come from
    // the 32 carried over.
    NsqRow* const newest = paths->synthesis_Q14 + kNsqMaxDelay + i - 1;

    Vector seed = Mul(Vector::Load(paths->seed), Vector::Set(196314165)) + Vector::Set(907633515);
    Vector dither = ShiftRight<31>(seed);

    Vector prediction = Vector::Set(0);
    for (int j = 0; j < subframe.lpc_order; ++j) {
      prediction = prediction + MulQ16(Vector::Load(newest[-j]), coefficients.prediction[j]);
    }
    const Vector lf_ar = Vector::Load(paths->lf_ar_Q12);
    const Vector feedback = WarpedFeedback(paths->feedback_Q14, Vector::Load(*newest), coefficients,
                                           subframe.shaping_order);
    Vector n_ar = ShiftRight<1>(feedback) + MulQ16(lf_ar, coefficients.tilt);
    // Must be read before position moves on, while it still names the previous sample.
    Vector n_lf = ShiftLeft<2>(MulQ16(Vector::Load(paths->decisions[paths->position].shaping_Q10),
                                      coefficients.lf_ma)) +
                  MulQ16(lf_ar, coefficients.lf_ar);

    const Vector target = Vector::Set(subframe.input_Q10[i] -
                                      ((long_term.prediction_Q14 - long_term.shaping_Q14) >> 4));
    Vector r = target - prediction + n_ar + n_lf;
    r = (r ^ dither) - dither - offset;
    r = Max(Min(r, limit), Vector::Set(0) - limit);
    const NsqCandidates<Vector> candidates(r, subframe.offset_Q10, subframe.lambda_Q10);

    alignas(16) NsqRow costs;
    alignas(16) NsqRow second_costs;
    const Vector cost = Vector::Load(paths->cost_Q10);
    (cost + candidates.first_cost).Store(costs);
    (cost + candidates.second_cost).Store(second_costs);

    // Stepping down makes this sample age 0, but its slot keeps the old content until the end of
    // the turn. A delay of 32 relies on that, since it maps to the same slot.
    paths->position = (paths->position - 1) & (kNsqMaxDelay - 1);
    int winner = 0;
    for (int k = 1; k < subframe.paths; ++k) {
      if (costs[k] < costs[winner]) winner = k;
    }
    // Paths that disagree with the decision that is now written out can no longer be used.
    const NsqRow& oldest_seeds =
        paths->decisions[(paths->position + delay) & (kNsqMaxDelay - 1)].seed;
    int worst = 0;
    int best_second = 0;
    for (int k = 0; k < subframe.paths; ++k) {
      // Seeds take in each chosen pulse, so they stand for a path's past. At the frame's start the
      // ring is all zero and no path is penalised.
      if (oldest_seeds[k] != oldest_seeds[winner]) {
        costs[k] += kNsqPathPenalty;
        second_costs[k] += kNsqPathPenalty;
      }
      if (costs[k] > costs[worst]) worst = k;
      if (second_costs[k] < second_costs[best_second]) best_second = k;
    }

    Vector value = candidates.first_Q10;
    // Paths with first costs 100 and 900 and second costs 300 and 1500: path 1 becomes a copy of
    // path 0 that takes its second value at cost 300. With a single path this never holds.
    if (second_costs[best_second] < costs[worst]) {
      const typename Vector::LaneCopy copy(worst, best_second);
      for (int age = 0; age < kNsqMaxDelay; ++age) copy(newest[-age]);
      // Age 0 is left out because this sample's decision is stored only after the copy.
      for (int age = 1; age <= delay; ++age) {
        NsqPaths::Decision& d = paths->decisions[(paths->position + age) & (kNsqMaxDelay - 1)];
        copy(d.seed);
        copy(d.value_Q10);
        copy(d.reconstruction_Q10);
        copy(d.excitation_Q16);
        copy(d.shaping_Q10);
      }
      for (int j = 0; j < subframe.shaping_order; ++j) copy(paths->feedback_Q14[j]);
      // Values already computed for this sample come from the replaced past, so they must move
      // too. lf_ar_Q12 needs no copy, as it is rewritten below from copied values.
      copy(paths->initial_seed);
      copy(&seed);
      copy(&dither);
      copy(&prediction);
      copy(&n_ar);
      copy(&n_lf);
      alignas(16) NsqRow values;
      alignas(16) NsqRow second_values;
      value.Store(values);
      candidates.second_Q10.Store(second_values);
      values[worst] = second_values[best_second];
      value = Vector::Load(values);
      costs[worst] = second_costs[best_second];
    }

    // The replacement never touches the winner's lane. The index is negative for the first
    // samples, which then land in the previous subframe.
    if (paths->samples >= delay) WriteNsqDecision(*paths, winner, delay, out, i - delay);
    ++paths->samples;

    const Vector excitation = ((value + offset) ^ dither) - dither +
                              Vector::Set(RSHIFT_ROUND(long_term.prediction_Q14, 4));
    const Vector reconstruction = excitation + prediction;
    const Vector shaped = reconstruction - n_ar;
    NsqPaths::Decision& decision = paths->decisions[paths->position];
    // Adds the pulse itself, value over 1024, so paths that choose differently get different
    // seeds.
    seed = seed + ShiftRight<10>(value);
    seed.Store(decision.seed);
    seed.Store(paths->seed);
    value.Store(decision.value_Q10);
    reconstruction.Store(decision.reconstruction_Q10);
    ShiftLeft<6>(excitation).Store(decision.excitation_Q16);
    (shaped - n_lf).Store(decision.shaping_Q10);
    ShiftLeft<2>(shaped).Store(paths->lf_ar_Q12);
    ShiftLeft<4>(reconstruction).Store(newest[1]);
    Vector::Load(costs).Store(paths->cost_Q10);
    // Kept per slot because the sample may be written out after the gain has changed.
    paths->decision_gain_Q16[paths->position] = subframe.gain_Q16;
  }
}

}  // namespace
}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_NSQ_SUBFRAME_H_
