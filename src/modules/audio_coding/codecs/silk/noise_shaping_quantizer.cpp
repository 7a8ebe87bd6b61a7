/*
 * Turns a frame of four subframes into integer pulses while rebuilding the decoded signal, feeding
 * past error back so that the noise takes a chosen shape. Frame serves both quantisers: Begin
 * moves the histories to the subframe's gain, Parameters and Output describe that subframe to a
 * sample loop, and End shifts the histories for the next frame. The direct quantiser settles each
 * sample at once. The delayed one keeps up to four competing paths, writes samples only after a
 * delay, and finally copies the winner's state back.
 */
#include "modules/audio_coding/codecs/silk/noise_shaping_quantizer.h"

#include <algorithm>
#include <cstring>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/long_term_state.h"
#include "modules/audio_coding/codecs/silk/nsq_paths.h"

namespace OrvanRTC {
namespace {

// What both quantisers do around their sample loops.
class Frame {
 public:
  // The lag starts as the previous frame's, so harmonic shaping goes on with it until a voiced
  // subframe brings its own.
  Frame(const SilkNsqParameters& parameters, SilkNsqState* state)
      : parameters_(parameters), state_(state), lag_(state->previous_lag) {
    std::memset(ltp_Q16_, 0, sizeof(ltp_Q16_));
  }

  // Whether the long-term state is built anew from the output history.
  bool Rewhitens(int k) const {
    // With interpolation the prediction filter changes at subframe 2, so the state is rebuilt at 0
    // and 2; otherwise only at 0.
    const bool interpolated = parameters_.nlsf_interpolation != 4;
    return parameters_.signal_type == kSilkVoiced && (k & (interpolated ? 1 : 3)) == 0;
  }

  // Prepares the states and the scaled input of subframe k. Returns the Q16 factor by which all
  // other states in the gain-normalised domain must change.
  int32_t Begin(int k, const int16_t* input) {
    const int length = parameters_.subframe_length;
    const bool interpolated = parameters_.nlsf_interpolation != 4;
    const bool voiced = parameters_.signal_type == kSilkVoiced;
    const int frame_length = parameters_.frame_length;
    k_ = k;
    position_ = frame_length + k * length;
    // Set 0 serves subframes 0 and 1, set 1 the others; without interpolation set 1 serves all
    // four.
    const int16_t* lpc_Q12 = parameters_.prediction_Q12[interpolated ? k >> 1 : 1];

    // The cap keeps the factor within the 16 bits that SMULBB multiplies below, and the floor of 1
    // rules out a division by zero. A gain of 16.0 (1048576) gives 4096.
    const int32_t inverse_gain_Q16 =
        std::min(Inverse32VarQ(std::max(parameters_.gains_Q16[k], 1), 32), 32767);
    // New over old inverse gain: going from 4096 to 2048 gives about 32768, a half. Exactly 65536
    // means no change and skips the rescaling.
    const int32_t adjustment_Q16 =
        inverse_gain_Q16 == state_->previous_inverse_gain_Q16
            ? 65536
            : Div32VarQ(inverse_gain_Q16, state_->previous_inverse_gain_Q16, 16);
    state_->previous_inverse_gain_Q16 = inverse_gain_Q16;

    if (voiced) lag_ = parameters_.pitch_lags[k];
    if (Rewhitens(k)) {
      // Both forms are Q32. Subframe 0 also applies ltp_scale_Q14, where 16384 stands for 1.0 and
      // gives the same value as the other form.
      const int32_t scale =
          k == 0 ? (inverse_gain_Q16 * parameters_.ltp_scale_Q14) << 2 : inverse_gain_Q16 << 16;
      RebuildLongTermState(ltp_Q16_ + position_, scale, state_->output, position_, lpc_Q12,
                           parameters_.lpc_order, lag_);
    } else if (voiced && adjustment_Q16 != 65536) {
      // The farthest of the five prediction taps lies lag_ + 2 samples back, so older values need
      // no rescaling.
      Scale(ltp_Q16_ + position_ - lag_ - 2, lag_ + 2, adjustment_Q16);
    }
    if (adjustment_Q16 != 65536) {
      Scale(state_->shaping_Q10 + position_ - frame_length, frame_length, adjustment_Q16);
    }
    for (int i = 0; i < length; ++i) {
      // Q16 shifted down to Q10: a sample of 1000 at inverse gain 4096 becomes 64000, which is
      // 62.5.
      input_Q10_[i] = SMULBB(input[k * length + i], inverse_gain_Q16) >> 6;
    }
    return adjustment_Q16;
  }

  static void Scale(int32_t* values, int count, int32_t factor_Q16) {
    for (int i = 0; i < count; ++i) values[i] = SMULWW(factor_Q16, values[i]);
  }

  // Valid only after Begin, which sets k_, lag_ and input_Q10_. The harmonic gain is split over
  // three taps: 4096 becomes 1024, 2048 and 1024.
  NsqSubframe Parameters(int delay) const {
    const SilkNsqParameters& p = parameters_;
    const int set = p.nlsf_interpolation != 4 ? k_ >> 1 : 1;
    return {.input_Q10 = input_Q10_,
            .length = p.subframe_length,
            .paths = p.delayed_decision_states,
            .delay = delay,
            .voiced = p.signal_type == kSilkVoiced,
            .lag = lag_,
            .prediction_Q12 = p.prediction_Q12[set],
            .lpc_order = p.lpc_order,
            .ltp_Q14 = p.ltp_Q14[k_],
            .shaping_Q13 = p.shaping_Q13[k_],
            .shaping_order = p.shaping_order,
            .warping_Q16 = p.warping_Q16,
            .harmonic_Q14 = {p.harmonic_gain_Q14[k_] >> 2, p.harmonic_gain_Q14[k_] >> 1},
            .tilt_Q14 = p.tilt_Q14[k_],
            .lf_shaping_Q14 = p.lf_shaping_Q14[k_],
            .gain_Q16 = p.gains_Q16[k_],
            .lambda_Q10 = p.lambda_Q10,
            .offset_Q10 = kSilkOffsets_Q10[p.signal_type][p.offset_type]};
  }

  // The histories continue in front of these pointers, so negative indices reach earlier
  // subframes.
  NsqOutput Output(int8_t* pulses) {
    return {pulses + k_ * parameters_.subframe_length, state_->output + position_,
            state_->shaping_Q10 + position_, ltp_Q16_ + position_};
  }

  // Must follow the last write of the frame, because the current half of each history replaces the
  // previous one here.
  void End() {
    const int length = parameters_.frame_length;
    state_->previous_lag = parameters_.pitch_lags[3];
    std::copy_n(state_->output + length, length, state_->output);
    std::copy_n(state_->shaping_Q10 + length, length, state_->shaping_Q10);
  }

 private:
  const SilkNsqParameters& parameters_;
  SilkNsqState* const state_;
  int lag_;
  int k_ = 0;
  int position_ = 0;  // of the subframe in the histories
  int32_t ltp_Q16_[2 * kSilkMaxFrame];
  int32_t input_Q10_[kSilkMaxSubframe];
};

// Decides each sample at once.
void QuantizeDirectly(const NsqSubframe& p, const NsqOutput& out, int32_t* seed,
                      SilkNsqState* state) {
  // Thresholds between pulses, widened by lambda to favour small ones. With lambda 1024 and offset
  // 100, a residual from -924 to 1024 gives 0, one from -2048 up to -925 gives -1, and 1100 gives
  // 1.
  const int32_t half_lambda = p.lambda_Q10 >> 1;
  const int32_t round_below = -1536 - half_lambda;
  const int32_t minus_below = -512 - half_lambda + (SMULBB(p.offset_Q10, p.lambda_Q10) >> 10);
  const int32_t plus_above = 512 + half_lambda;

  for (int i = 0; i < p.length; ++i) {
    *seed = RAND(*seed);
    // Either 0 or -1, so (x ^ dither) - dither keeps or negates x.
    const int32_t dither = *seed >> 31;
    int32_t* newest = state->synthesis_Q14 + 31 + i;
    int32_t prediction_Q10 = 0;
    for (int j = 0; j < p.lpc_order; ++j) {
      prediction_Q10 += SMULWB(newest[-j], p.prediction_Q12[j]);
    }
    int32_t ltp_Q14 = 0;
    if (p.voiced) {
      const int32_t* past = out.ltp_Q16 + i - p.lag + 2;
      for (int j = 0; j < 5; ++j) ltp_Q14 += SMULWB(past[-j], p.ltp_Q14[j]);
    }

    // Copied backward because the two ranges overlap.
    std::copy_backward(state->feedback_Q14, state->feedback_Q14 + p.shaping_order - 1,
                       state->feedback_Q14 + p.shaping_order);
    state->feedback_Q14[0] = *newest;
    int32_t n_ar = 0;
    for (int j = 0; j < p.shaping_order; ++j) {
      n_ar += SMULWB(state->feedback_Q14[j], p.shaping_Q13[j]);
    }
    // Q14 times Q13 is Q11 after the 16-bit shift, hence the halving to Q10.
    n_ar = (n_ar >> 1) + SMULWB(state->lf_ar_Q12, p.tilt_Q14);
    const int32_t n_lf = 4 * SMULWB(out.shaping_Q10[i - 1], p.lf_shaping_Q14) +
                         SMULWT(state->lf_ar_Q12, p.lf_shaping_Q14);
    int32_t n_ltp_Q14 = 0;
    if (p.lag > 0) {
      const int32_t* past = out.shaping_Q10 + i - p.lag;
      n_ltp_Q14 =
          64 * (SMULWB(past[-1] + past[1], p.harmonic_Q14[0]) + SMULWB(past[0], p.harmonic_Q14[1]));
    }

    int32_t r = p.input_Q10[i] - ((ltp_Q14 - n_ltp_Q14) >> 4) - prediction_Q10 + n_ar + n_lf;
    // The offset goes after the sign flip, mirroring the reconstruction below. The limit of 64
    // pulses lets the result fit int8_t.
    r = Limit((r ^ dither) - dither - p.offset_Q10, -(64 << 10), 64 << 10);
    int32_t pulse = 0;
    if (r < minus_below) {
      pulse = r < round_below ? RSHIFT_ROUND(r + half_lambda, 10) : -1;
    } else if (r > plus_above) {
      pulse = RSHIFT_ROUND(r - half_lambda, 10);
    }
    out.pulses[i] = static_cast<int8_t>(pulse);

    // Undoes the flip: pulse 1 with offset 100 and dither -1 gives -1124 before the long-term
    // prediction is added.
    const int32_t excitation =
        ((pulse * 1024 + p.offset_Q10) ^ dither) - dither + RSHIFT_ROUND(ltp_Q14, 4);
    const int32_t reconstruction = excitation + prediction_Q10;
    out.output[i] = SAT16(RSHIFT_ROUND(SMULWW(reconstruction, p.gain_Q16), 10));
    newest[1] = reconstruction << 4;
    state->lf_ar_Q12 = (reconstruction - n_ar) << 2;
    out.shaping_Q10[i] = reconstruction - n_ar - n_lf;
    out.ltp_Q16[i] = excitation << 6;
    *seed += pulse;
  }
  // The last 32 values become the filter history that the next subframe reads through newest[-j].
  std::copy_n(state->synthesis_Q14 + p.length, 32, state->synthesis_Q14);
}

// Short enough that the long-term prediction only needs decided samples.
int DecisionDelay(const SilkNsqParameters& parameters, int previous_lag) {
  int delay = std::min(kNsqMaxDelay, parameters.subframe_length);
  if (parameters.signal_type == kSilkVoiced) {
    // Before sample i is predicted, samples up to i - 1 - delay are written, and the nearest tap
    // reads i - lag + 2. With lag 20 and delay 17, sample 100 reads 78 to 82, and 82 is the last
    // one written.
    for (const int32_t lag : parameters.pitch_lags) delay = std::min(delay, lag - 3);
  } else if (previous_lag > 0) {
    // Harmonic shaping still reads back by the previous lag in an unvoiced frame.
    delay = std::min(delay, previous_lag - 3);
  }
  return delay;
}

void StartPaths(const SilkNsqState& state, int32_t seed, int frame_length, NsqPaths* paths) {
  *paths = {};
  for (int k = 0; k < kNsqPaths; ++k) {
    // Only the seed tells the paths apart at first: seed 2 gives 2, 3, 0 and 1.
    paths->seed[k] = paths->initial_seed[k] = (k + seed) & 3;
    paths->lf_ar_Q12[k] = state.lf_ar_Q12;
    // The ring starts at position 0, and the first sample looks there for its predecessor's
    // shaping value.
    paths->decisions[0].shaping_Q10[k] = state.shaping_Q10[frame_length - 1];
    for (int i = 0; i < 32; ++i) paths->synthesis_Q14[i][k] = state.synthesis_Q14[i];
    for (int i = 0; i < 16; ++i) paths->feedback_Q14[i][k] = state.feedback_Q14[i];
  }
}

void ScalePaths(NsqPaths* paths, int32_t factor_Q16) {
  const auto scale = [factor_Q16](NsqRow& row) {
    for (int32_t& value : row) value = SMULWW(factor_Q16, value);
  };
  scale(paths->lf_ar_Q12);
  for (int i = 0; i < 32; ++i) scale(paths->synthesis_Q14[i]);
  for (NsqRow& row : paths->feedback_Q14) scale(row);
  // Undecided samples must follow the gain too. value_Q10 and reconstruction_Q10 stay as they are,
  // since each slot keeps the gain it was made with.
  for (NsqPaths::Decision& decision : paths->decisions) {
    scale(decision.excitation_Q16);
    scale(decision.shaping_Q10);
  }
}

// Writes out all that the winner has decided so far; `end` is the sample after the last.
int Settle(const NsqPaths& paths, int count, int delay, const NsqOutput& out, int end) {
  const int winner = paths.Winner(count);
  // Oldest first: with delay 17 and end 40 this fills 23 to 39. Early in a frame fewer samples
  // exist than the delay.
  for (int age = std::min(delay, paths.samples); age > 0; --age) {
    WriteNsqDecision(paths, winner, age - 1, out, end - age);
  }
  return winner;
}

const NsqTable& Kernels() {
  // Built once, on first use, as the initialiser of a function-local static.
  static const NsqTable table = [] {
    NsqTable filled;
    InitNsq(&filled, CpuInfo::Features());
    return filled;
  }();
  return table;
}

}  // namespace

void SilkEnc_Nsq(const SilkNsqParameters& parameters, int32_t seed, const int16_t* input,
                 SilkNsqState* state, int8_t* pulses) {
  Frame frame(parameters, state);
  for (int k = 0; k < 4; ++k) {
    const int32_t adjustment_Q16 = frame.Begin(k, input);
    // These states lie in the gain-normalised domain like the histories, so they change by the
    // same factor before any sample is quantised.
    if (adjustment_Q16 != 65536) {
      frame.Scale(&state->lf_ar_Q12, 1, adjustment_Q16);
      frame.Scale(state->synthesis_Q14, 32, adjustment_Q16);
      frame.Scale(state->feedback_Q14, 16, adjustment_Q16);
    }
    QuantizeDirectly(frame.Parameters(0), frame.Output(pulses), &seed, state);
  }
  frame.End();
}

void SilkEnc_NsqDelayedDecision(const SilkNsqParameters& parameters, int32_t* seed,
                                const int16_t* input, SilkNsqState* state, int8_t* pulses) {
  const int length = parameters.subframe_length;
  const int count = parameters.delayed_decision_states;
  // One delay holds for the whole frame, so it must suit the shortest of its lags.
  const int delay = DecisionDelay(parameters, state->previous_lag);
  NsqPaths paths;
  StartPaths(*state, *seed, parameters.frame_length, &paths);
  Frame frame(parameters, state);

  for (int k = 0; k < 4; ++k) {
    // Begin(2) has not run yet, so Output still points to subframe 1 and `length` marks its end.
    if (k == 2 && frame.Rewhitens(k)) {
      // The output history must be complete before it is filtered.
      const int winner = Settle(paths, count, delay, frame.Output(pulses), length);
      for (int path = 0; path < count; ++path) {
        // The winner's samples are now written, so paths with another past must not win later.
        if (path != winner) paths.cost_Q10[path] += kNsqPathPenalty;
      }
      // Counting restarts so that samples already settled are not written again.
      paths.samples = 0;
    }
    const int32_t adjustment_Q16 = frame.Begin(k, input);
    if (adjustment_Q16 != 65536) ScalePaths(&paths, adjustment_Q16);
    Kernels().quantize_subframe(frame.Parameters(delay), frame.Output(pulses), &paths);
    // The ranges overlap if a subframe is shorter than 32 samples, hence memmove.
    std::memmove(paths.synthesis_Q14, paths.synthesis_Q14 + length, 32 * sizeof(NsqRow));
  }

  // Only the winner's lane survives the frame; its pending samples must be written before End
  // moves the histories.
  const int winner = Settle(paths, count, delay, frame.Output(pulses), length);
  *seed = paths.initial_seed[winner];
  state->lf_ar_Q12 = paths.lf_ar_Q12[winner];
  for (int i = 0; i < 32; ++i) state->synthesis_Q14[i] = paths.synthesis_Q14[i][winner];
  for (int i = 0; i < 16; ++i) state->feedback_Q14[i] = paths.feedback_Q14[i][winner];
  frame.End();
}

}  // namespace OrvanRTC
