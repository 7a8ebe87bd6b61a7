// Decides how loud the coding noise of a frame may be, and which spectrum it gets.
#include <algorithm>
#include <cstdlib>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/shaping_filters.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

// Room for one subframe plus the look-ahead on both sides. Shape() windows into a buffer of this
// size, so subframe_length + 2 * shaping_lookahead must not exceed 360 samples.
constexpr int kMaxWindow = 15 * 24;

// How much the energy of a noise-like frame jumps about, 0 to 255.
int32_t Sparseness_Q8(const int16_t* residual, int fs_kHz) {
  // Two milliseconds of signal, so the ten blocks of the loop cover 20 ms of the residual.
  const int block = 2 * fs_kHz;
  int32_t variation_Q7 = 0;
  int32_t previous_Q7 = 0;
  for (int i = 0; i < 10; ++i) {
    int32_t energy = 0;
    int shift = 0;
    SumSqrShift(&energy, &shift, residual + i * block, block);
    // One unit of energy per sample, on the same shifted scale, keeps the logarithm of a silent
    // block defined. Adding 128 per shifted bit undoes the scaling, as a doubling is 128 in Q7,
    // and makes blocks with different shifts comparable.
    const int32_t log_Q7 = ApproxLog2(energy + (block >> shift)) + 128 * shift;
    if (i > 0) variation_Q7 += std::abs(log_Q7 - previous_Q7);
    previous_Q7 = log_Q7;
  }
  // A summed variation of 5 (640 in Q7) lands on the sigmoid's midpoint and gives about 128.
  // Steadier residuals fall below that, burstier ones rise towards 255.
  return SigmoidQ15(SMULWB(variation_Q7 - 640, 6554)) >> 7;  // of 0.4 (variation - 5)
}

int32_t TargetSnr_Q7(const ZelkCoreEncoderState& state) {
  SilkSnrPoint below, above;
  SilkEnc_TargetSnr(state, &below, &above);
  // Linear interpolation between the two table points around the target rate, in 64ths of their
  // distance. The two bit rates must differ, or this divides by zero.
  const int32_t position_Q6 =
      ((state.target_rate - below.bit_rate) << 6) / (above.bit_rate - below.bit_rate);
  // A half dB is 64 in Q7. Halfway between points at 40 and 44 half dB this gives 2560 + 32 * 4 =
  // 2688, which is 21 dB.
  return (below.half_dB << 6) + position_Q6 * (above.half_dB - below.half_dB);
}

// Sets the frame's qualities and returns the signal-to-noise ratio that its gains aim at, Q7 dB.
int32_t ControlSnr(const ZelkCoreEncoderState& state, ZelkFrameControl* control,
                   const int16_t* residual) {
  const int32_t activity_Q8 = state.speech_activity_Q8;
  // 0.05 dB less for each ms that waits to be sent
  int32_t snr_Q7 = TargetSnr_Q7(state) - SMULWB(state.channel_buffer_ms << 7, 3277);
  if (activity_Q8 > 128 && state.lbrr_enabled) {  // leaves room for the redundant copy
    // Takes off 6 dB, less half a dB for each step of the gain increase: with an increase of 2 the
    // target drops by 640, or 5 dB.
    snr_Q7 -= 768 - 64 * state.lbrr_gain_increase;
  }
  control->current_snr_Q7 = snr_Q7;
  // The mean of two Q15 values, brought to Q14: one shift halves the sum, the other changes the
  // format.
  const int32_t input_quality_Q14 =
      (control->band_quality_Q15[0] + control->band_quality_Q15[1]) >> 2;
  control->input_quality_Q14 = input_quality_Q14;
  // sigmoid((SNR - 18) / 4)
  control->coding_quality_Q14 = SigmoidQ15(RSHIFT_ROUND(snr_Q7 - 2304, 4)) >> 1;

  // SNR - 4 coding quality (0.5 + 0.5 input quality) (1 - activity)^2
  const int32_t pause_Q8 = 256 - activity_Q8;
  // Squared and back in Q8: an activity of 128 leaves a pause of 128, which gives 64, or a
  // quarter.
  const int32_t pause_squared_Q8 = SMULWB(pause_Q8 << 8, pause_Q8);
  int32_t adjusted_Q7 =
      snr_Q7 + SMULWB(-16 * pause_squared_Q8,
                      SMULWB(16384 + input_quality_Q14, control->coding_quality_Q14));
  // Voiced frames skip the sparseness measurement. Their bonus uses the correlation that the pitch
  // search left in the state, so that search has to run first.
  if (control->signal_type == kSilkVoiced) {
    control->offset_type = 0;
    control->sparseness_Q8 = 0;
    return adjusted_Q7 + (state.ltp_correlation_Q15 >> 7);  // 2 correlation
  }
  control->sparseness_Q8 = Sparseness_Q8(residual, state.fs_kHz);
  // The limit is 0.75 in Q8. Sparse frames get the same offset type as voiced ones.
  control->offset_type = control->sparseness_Q8 > 192 ? 0 : 1;
  // (6 - 0.4 SNR) (1 - input quality) + 2 sparseness - 1
  adjusted_Q7 += SMULWB(SMLAWB(3072, -104858, snr_Q7), 16384 - input_quality_Q14);
  // Q8 sparseness read as Q7 counts double, so this last term runs from -1 dB to almost +1 dB. The
  // term before it vanishes at an SNR of 15 dB, raises the target below that and lowers it above.
  return adjusted_Q7 + control->sparseness_Q8 - 128;
}

// The shaping filters of one subframe and its gain before it is adjusted.
class SubframeShaper {
 public:
  // Works out once what the four subframes share, so that Shape() can stay const. It reads the
  // coding quality, so ControlSnr() must have filled that in, and the prediction gain from the
  // whitening step.
  SubframeShaper(const ZelkCoreEncoderState& state, const ZelkFrameControl& control)
      : order_(state.shaping_order),
        slope_(state.shaping_lookahead),
        window_(state.subframe_length + 2 * state.shaping_lookahead) {
    const int32_t quality_Q14 = control.coding_quality_Q14;
    // 0.95 / (1 + (0.001 prediction gain)^2), plus and minus 0.01 (1 - 0.75 coding quality).
    // Without delayed decisions both filters are the same.
    const int32_t strength_Q16 = SMULWB(control.prediction_gain_Q16, 66);
    // The better the frame can be predicted, the stronger the chirp. A prediction gain of 1 leaves
    // about 0.95, a gain of 1000 about 0.47.
    const int32_t base_Q16 = Div32VarQ(62259, SMULWW(strength_Q16, strength_Q16) + 65536, 16);
    const int32_t delta_Q16 = state.complexity > 0 ? SMULWB(65536 - 3 * quality_Q14, 655) : 0;
    synthesis_chirp_Q16_ = base_Q16 + delta_Q16;
    // Only the ratio of the two chirps, because Shape() applies it to coefficients that already
    // carry the synthesis chirp. With 0.96 and 0.94 it is about 0.979. Splitting the 16 bits into
    // 14 and 2 keeps the numerator within 32 bits.
    analysis_chirp_Q16_ = ((base_Q16 - delta_Q16) << 14) / (synthesis_chirp_Q16_ >> 2);
    // Zero has to stay zero, as it selects the plain autocorrelation and skips the warped gain.
    // Otherwise the coding quality adds up to 0.01.
    warping_Q16_ = state.warping_Q16 > 0 ? state.warping_Q16 + SMULWB(quality_Q14, 2621) : 0;
  }

  // `x` points at the start of the window, which lies shaping_lookahead samples before the
  // subframe itself.
  void Shape(const int16_t* x, int k, ZelkFrameControl* control) const {
    int16_t windowed[kMaxWindow];
    ZelkAnalysisWindow(windowed, x, window_, slope_);
    int32_t correlation[kSilkMaxOrder + 1];
    const int shift =
        warping_Q16_ > 0
            ? ZelkWarpedAutocorrelation(correlation, windowed, warping_Q16_, window_, order_)
            : ZelkAutocorrelation(correlation, windowed, window_, order_ + 1);
    // Raises the zeroth correlation by about a hundred-thousandth, and by at least 1, so that the
    // recursion below has a positive energy to divide by even in silence.
    correlation[0] += std::max(SMULWB(correlation[0] >> 4, 10), 1);

    int32_t reflection_Q16[kSilkMaxOrder];
    int32_t synthesis_Q24[kSilkMaxOrder];
    const int32_t energy = ZelkSchur64(reflection_Q16, correlation, order_);
    ZelkReflectionToPredictor(synthesis_Q24, reflection_Q16, order_);
    // The gain belongs to the predictor before any bandwidth expansion, so it must be taken before
    // synthesis_Q24 is chirped below.
    control->nsq.gains_Q16[k] = Gain_Q16(energy, shift, synthesis_Q24);

    int32_t analysis_Q24[kSilkMaxOrder];
    BwExpand32(synthesis_Q24, order_, synthesis_chirp_Q16_);
    std::copy_n(synthesis_Q24, order_, analysis_Q24);
    BwExpand32(analysis_Q24, order_, analysis_chirp_Q16_);
    // The pre-gain makes up for the difference in gain between the two filters. When they are
    // equal it comes to 0.3 + 0.7, about 16384 in Q14.
    const int32_t synthesis_gain_Q30 = ZelkInversePredictionGain(synthesis_Q24, order_);
    const int32_t analysis_gain_Q30 = ZelkInversePredictionGain(analysis_Q24, order_);
    // 0.3 + 0.7 synthesis gain / analysis gain
    control->pre_gains_Q14[k] =
        4915 + Div32VarQ(SMULWB(synthesis_gain_Q30, 22938) << 1, analysis_gain_Q30, 14);

    ZelkLimitWarpedPair(synthesis_Q24, analysis_Q24, warping_Q16_, order_);
    for (int i = 0; i < order_; ++i) {
      // Eleven bits take Q24 to Q13, where 16 bits hold coefficients from -4 to just under 4.
      // Larger ones saturate.
      control->analysis_shaping_Q13[k][i] = SAT16(RSHIFT_ROUND(analysis_Q24[i], 11));
      control->nsq.shaping_Q13[k][i] = SAT16(RSHIFT_ROUND(synthesis_Q24[i], 11));
    }
  }

 private:
  // The root of energy << shift.
  int32_t Gain_Q16(int32_t energy, int shift, const int32_t* a_Q24) const {
    // The root halves the shift, so it must be even. An energy of 1000 with shift 5 becomes 500
    // with shift 6, the same 32000, and the root is that of 500 times 8.
    if ((shift & 1) != 0) {
      energy >>= 1;
      ++shift;
    }
    const int32_t gain_Q16 =
        SaturateToInt32(int64_t{SqrtApprox(energy)} * (int64_t{1} << (16 + shift / 2)));
    if (warping_Q16_ == 0) return gain_Q16;
    const int32_t warped_Q16 = SMULWW(gain_Q16, ZelkWarpedGain(a_Q24, warping_Q16_, order_));
    return warped_Q16 < 0 ? INT32_MAX : warped_Q16;
  }

  const int order_;
  const int slope_;
  const int window_;
  int32_t synthesis_chirp_Q16_;
  int32_t analysis_chirp_Q16_;
  int32_t warping_Q16_;
};

// Needs the raw gains that Shape() wrote. An adjusted SNR of 25 dB lowers the exponent by 4, so
// the gains are multiplied by 1/16.
void AdjustGains(int32_t adjusted_snr_Q7, ZelkCoreEncoderState* state, int32_t gains_Q16[4]) {
  // gain 2^(-0.16 SNR) + 2^0.64 + average gain / 256
  const int32_t factor_Q16 = Log2Lin(2048 - SMULWB(adjusted_snr_Q7, 10486));
  // Taken before the loop, so the four subframes share one floor although the average moves on
  // with each of them.
  const int32_t floor_Q16 = AddSaturated(Log2Lin(2129), state->average_gain_Q16 >> 8);
  // Full activity moves the average by 1/1024 of the difference per subframe. With no activity it
  // stands still, so pauses don't pull it down.
  const int32_t speed_Q16 = RSHIFT_ROUND(state->speech_activity_Q8, 2);
  for (int k = 0; k < 4; ++k) {
    const int32_t scaled = SMULWW(gains_Q16[k], factor_Q16);
    gains_Q16[k] = AddSaturated(scaled < 0 ? INT32_MAX : scaled, floor_Q16);
    state->average_gain_Q16 = AddSaturated(
        state->average_gain_Q16, SMULWB(gains_Q16[k] - state->average_gain_Q16, speed_Q16));
  }
}

// Keeps sharp consonants from becoming sharper.
void Deess(const ZelkCoreEncoderState& state, ZelkFrameControl* control) {
  // 1.05 + 0.1 coding quality
  int32_t factor_Q16 = 65536 + RSHIFT_ROUND(3355443 + 410 * control->coding_quality_Q14, 10);
  if (control->input_tilt_Q15 <= 0 && control->signal_type == kSilkUnvoiced && state.fs_kHz >= 16) {
    // times 2^(-0.16 essness), at 24 kHz 2^(-0.32 essness)
    const int32_t essness_Q15 = SMULWW(
        -control->input_tilt_Q15, SMULBB(state.speech_activity_Q8, 256 - control->sparseness_Q8));
    // At full essness the factor falls to about 0.9 at 16 kHz and about 0.8 at 24 kHz.
    const int32_t slope = state.fs_kHz == 24 ? 81 : 40;
    factor_Q16 = SMULWW(factor_Q16, Log2Lin(2048 - SMULWB(essness_Q15, slope)));
  }
  for (int32_t& gain : control->pre_gains_Q14) gain = SMULWB(factor_Q16, gain);
}

// Two coefficients that lift low frequencies by a corner at b, in one word.
int32_t PackLowFrequency(int32_t b_Q14, int32_t lift_Q14) {
  // The upper half holds 1 - b - lift, the lower half b - 1. The mask keeps the sign bits of the
  // negative lower half out of the upper one: b = 409 gives -15975, stored as 0xC199.
  return ((16384 - b_Q14 - lift_Q14) << 16) | ((b_Q14 - 16384) & 0xFFFF);
}

// Puts the corner at 0.2 / rate + 3 / lag, or at 1.3 / rate without a voice. Returns the tilt:
// -0.3, and up to 0.245 less with speech activity.
int32_t ShapeLowFrequencies(const ZelkCoreEncoderState& state, ZelkFrameControl* control) {
  // From 1.5 to 3, growing with the quality of the lowest band.
  const int32_t strength_Q16 = 3 * control->band_quality_Q15[0] + 98304;
  if (control->signal_type == kSilkVoiced) {
    const int32_t flat_Q14 = 3277 / state.fs_kHz;
    for (int k = 0; k < 4; ++k) {
      // Lags are 0 in unvoiced frames, so this division belongs in the voiced branch only. At 16
      // kHz a lag of 160 gives 204 + 307 = 511, about 0.03.
      const int32_t b_Q14 = flat_Q14 + 49152 / control->pitch_lags[k];
      control->nsq.lf_shaping_Q14[k] = PackLowFrequency(b_Q14, SMULWB(strength_Q16, b_Q14));
    }
    const int32_t activity_Q8 = state.speech_activity_Q8;
    return -19661 - SMULWB(45875, 89 * activity_Q8 + ((39322 * activity_Q8) >> 16));
  }
  const int32_t b_Q14 = 21299 / state.fs_kHz;
  std::fill_n(control->nsq.lf_shaping_Q14, 4,
              PackLowFrequency(b_Q14, SMULWB(strength_Q16, SMULWB(39322, b_Q14))));
  return -19661;
}

void SmoothShaping(ZelkCoreEncoderState* state, ZelkFrameControl* control, int32_t tilt_Q16) {
  const int32_t coding_quality_Q14 = control->coding_quality_Q14;
  const int32_t input_quality_Q14 = control->input_quality_Q14;
  const int32_t correlation_Q15 = state->ltp_correlation_Q15;
  // 0.1 (1 - coding quality) correlation + 0.1 (1 - input quality)
  const int32_t boost_Q16 =
      SMULWB(SMULWB(131072 - (coding_quality_Q14 << 3), correlation_Q15), 6554) +
      SMULWB(65536 - (input_quality_Q14 << 2), 6554);
  // Unvoiced frames aim at 0, so the harmonic gain fades out over the subframes instead of
  // stopping at once.
  int32_t gain_Q16 = 0;
  if (control->signal_type == kSilkVoiced) {
    // (0.3 + 0.2 (1 - (1 - coding quality) input quality)) sqrt(correlation)
    const int32_t full_Q16 =
        19661 +
        SMULWB(65536 - SMULWB(262144 - (coding_quality_Q14 << 4), input_quality_Q14), 13107);
    // The correlation goes from Q15 to Q30 so that its root is in Q15 again: 0.25 gives 0.5.
    gain_Q16 = SMULWB(full_Q16 << 1, SqrtApprox(correlation_Q15 << 15));
  }
  // Moves 0.4 of the remaining way per subframe and returns the value in Q14. From 0 towards 10000
  // the steps reach about 4000, 6400, 7840 and 8704. The Q16 value stays in the state, so the next
  // frame goes on from there.
  const auto follow = [](int32_t* smoothed_Q16, int32_t target_Q16) {
    *smoothed_Q16 += SMULWB(target_Q16 - *smoothed_Q16, 26214);
    return RSHIFT_ROUND(*smoothed_Q16, 2);
  };
  ZelkNoiseShapingState& shaping = state->noise_shaping;
  for (int k = 0; k < 4; ++k) {
    control->harmonic_boost_Q14[k] = follow(&shaping.harmonic_boost_Q16, boost_Q16);
    control->nsq.harmonic_gain_Q14[k] = follow(&shaping.harmonic_gain_Q16, gain_Q16);
    control->nsq.tilt_Q14[k] = follow(&shaping.tilt_Q16, tilt_Q16);
  }
}

}  // namespace

// The order matters: ControlSnr() sets the qualities that the shaper's constructor reads, and
// Shape() writes the gains and pre-gains that AdjustGains() and Deess() then modify in place. `x`
// must be readable for shaping_lookahead samples before and after the frame.
void ZelkEnc_NoiseShapeAnalysis(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                                const int16_t* residual, const int16_t* x) {
  const int32_t adjusted_snr_Q7 = ControlSnr(*state, control, residual);
  const SubframeShaper shaper(*state, *control);
  for (int k = 0; k < 4; ++k) {
    shaper.Shape(x - state->shaping_lookahead + k * state->subframe_length, k, control);
  }
  AdjustGains(adjusted_snr_Q7, state, control->nsq.gains_Q16);
  Deess(*state, control);
  SmoothShaping(state, control, ShapeLowFrequencies(*state, control));
}

}  // namespace OrvanRTC
