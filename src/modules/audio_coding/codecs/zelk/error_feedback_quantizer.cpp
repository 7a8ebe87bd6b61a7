// The quantiser of the cheap mode. It codes the frame as it is and shapes the noise by filtering
// its own coding error; prediction and excitation are the decoder's.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/long_term_state.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/shaping_filters.h"

namespace OrvanRTC {
namespace {

// Codes one frame, subframe by subframe and in order. It lives for that frame only: what must
// outlast it is in the two states it points to, while the seed, the lag and the long-term buffer
// are its own.
class Quantizer {
 public:
  Quantizer(const ZelkFrameControl& control, SilkNsqState* state, ZelkErrorFeedbackState* error)
      : control_(control),
        p_(control.nsq),
        state_(state),
        error_(error),
        seed_(control.seed),
        lag_(state->previous_lag) {}

  void Subframe(int k, const int16_t* x, int8_t* pulses) {
    const bool interpolated = p_.nlsf_interpolation != 4;
    const int position = p_.frame_length + k * p_.subframe_length;
    // An interpolated frame has set 0 for subframes 0 and 1 and set 1 for 2 and 3; otherwise set 1
    // serves all four. The long-term state is rebuilt where a set comes into use: at 0 and 2, or
    // at 0 alone.
    const int16_t* const lpc_Q12 = p_.prediction_Q12[interpolated ? k >> 1 : 1];
    const bool voiced = p_.signal_type == kSilkVoiced;
    if (voiced) lag_ = p_.pitch_lags[k];
    const bool rewhiten = voiced && (k & (interpolated ? 1 : 3)) == 0;

    // 2^32 / gain_Q16 is the inverse in Q16: a gain of 4 (262144) gives 16384. The limit of 32767
    // keeps the shift by 16 below within 32 bits, and the lower bound of 1 avoids a division by
    // zero.
    inverse_gain_Q16_ = std::min(Inverse32VarQ(std::max(p_.gains_Q16[k], 1), 32), 32767);
    if (rewhiten) {
      // Both branches give the inverse gain in Q32. Only the first subframe is also scaled by
      // ltp_scale_Q14: 12288, for instance, leaves three quarters of the history.
      const int32_t scale =
          k == 0 ? (inverse_gain_Q16_ * p_.ltp_scale_Q14) << 2 : inverse_gain_Q16_ << 16;
      RebuildLongTermState(ltp_Q16_ + position, scale, state_->output, position, lpc_Q12,
                           p_.lpc_order, lag_);
    }
    // The states hold signals divided by the gain, so a new gain means a new scale. If the inverse
    // falls from 16384 to 8192, the factor is 0.5 and the histories are halved. A long-term state
    // that was just rebuilt has the new scale already and must not be scaled twice; otherwise lag
    // + 2 samples are enough, as the five taps reach no further back.
    if (inverse_gain_Q16_ != state_->previous_inverse_gain_Q16) {
      factor_Q16_ = Div32VarQ(inverse_gain_Q16_, state_->previous_inverse_gain_Q16, 16);
      Scale(state_->shaping_Q10 + position - p_.frame_length, p_.frame_length);
      if (voiced && !rewhiten) Scale(ltp_Q16_ + position - lag_ - 2, lag_ + 2);
      Scale(&state_->lf_ar_Q12, 1);
      Scale(&error_->lf_ma_Q12, 1);
      Scale(state_->synthesis_Q14, 32);
      Scale(error_->filter_Q14, kSilkMaxOrder + 1);
      state_->previous_inverse_gain_Q16 = inverse_gain_Q16_;
    }
    QuantizeSamples(k, position, lpc_Q12, x, pulses);
    std::copy_n(state_->synthesis_Q14 + p_.subframe_length, 32, state_->synthesis_Q14);
  }

 private:
  void Scale(int32_t* values, int count) const {
    for (int i = 0; i < count; ++i) values[i] = SMULWW(factor_Q16_, values[i]);
  }

  void QuantizeSamples(int k, int position, const int16_t* lpc_Q12, const int16_t* x,
                       int8_t* pulses) {
    const int32_t offset_Q10 = kSilkOffsets_Q10[p_.signal_type][p_.offset_type];
    // The bounds widen the zero zone by half of lambda, which saves pulses. With lambda 1024, r =
    // 1600 becomes (1600 - 512) rounded to 1, where plain rounding gives 2. A positive offset
    // moves the bound of -1 towards zero: an offset of 100 makes it -924 instead of -1024.
    const int32_t half_lambda = p_.lambda_Q10 >> 1;
    const int32_t round_below = -1536 - half_lambda;
    const int32_t minus_below = -512 - half_lambda + (SMULBB(p_.lambda_Q10, offset_Q10) >> 10);
    const int32_t plus_above = 512 + half_lambda;
    const bool voiced = p_.signal_type == kSilkVoiced;
    const int32_t harmonic_Q12 =
        SMULWB(p_.harmonic_gain_Q14[k], 16384 - control_.harmonic_boost_Q14[k]);
    const int32_t tilt_Q14 = p_.tilt_Q14[k];
    const int32_t lf_Q14 = p_.lf_shaping_Q14[k];
    int32_t* const shaping_Q10 = state_->shaping_Q10 + position;
    int32_t* const ltp_Q16 = ltp_Q16_ + position;
    int32_t* const error_Q14 = error_->filter_Q14;
    int32_t ar_Q12 = state_->lf_ar_Q12;
    int32_t ma_Q12 = error_->lf_ma_Q12;

    for (int i = 0; i < p_.subframe_length; ++i) {
      seed_ = RAND(seed_);
      // 0 or -1. (v ^ dither) - dither leaves v alone or negates it, so the same expression flips
      // the target here and flips the excitation back below.
      const int32_t dither = seed_ >> 31;
      int32_t* const newest = state_->synthesis_Q14 + 31 + i;
      int32_t prediction_Q10 = 0;
      for (int j = 0; j < p_.lpc_order; ++j) {
        prediction_Q10 = SMLAWB(prediction_Q10, newest[-j], lpc_Q12[j]);
      }
      int32_t long_term_Q14 = 0;
      if (voiced) {
        const int32_t* const past = ltp_Q16 + i - lag_ + 2;
        for (int j = 0; j < 5; ++j) {
          long_term_Q14 = SMLAWB(long_term_Q14, past[-j], p_.ltp_Q14[k][j]);
        }
      }

      // The noise terms are taken before this sample's error is known, so they use the errors of
      // earlier samples only. lf_Q14 packs two coefficients: the low half weighs ma_Q12, the high
      // half ar_Q12.
      const int32_t n_ar =
          ZelkWarpedPrediction(error_Q14, p_.shaping_Q13[k], p_.warping_Q16, p_.shaping_order) >> 1;
      const int32_t n_tilt = SMULWB(ar_Q12, tilt_Q14);
      const int32_t n_lf = SMULWB(ma_Q12, lf_Q14) + SMULWT(ar_Q12, lf_Q14);
      int32_t n_harmonic_Q14 = 0;
      if (lag_ > 0) {
        const int32_t* const past = shaping_Q10 + i - lag_;
        // Three taps of 1/4, 1/2 and 1/4 around the lag. With a gain of 0.5 (2048) and a steady
        // 1.0 (1024) in the history the sum is 32 + 64 + 32 = 128, and 128 * 64 = 8192 is 0.5 in
        // Q14.
        n_harmonic_Q14 = (SMULWB(past[1], harmonic_Q12) + SMULWB(past[0], 2 * harmonic_Q12) +
                          SMULWB(past[-1], harmonic_Q12)) *
                         64;
      }

      const int32_t scaled_Q14 = SMULWW(x[i] * (1 << 14), inverse_gain_Q16_);
      int32_t r = (scaled_Q14 >> 4) - (long_term_Q14 >> 4) + (n_harmonic_Q14 >> 4) -
                  prediction_Q10 + n_lf + n_tilt + n_ar;
      r = Limit((r ^ dither) - dither - offset_Q10, -(64 << 10), 64 << 10);
      int32_t pulse = 0;
      if (r < minus_below) {
        pulse = r < round_below ? RSHIFT_ROUND(r + half_lambda, 10) : -1;
      } else if (r > plus_above) {
        pulse = RSHIFT_ROUND(r - half_lambda, 10);
      }
      pulses[i] = static_cast<int8_t>(pulse);

      const int32_t excitation_Q10 =
          ((pulse * 1024 + offset_Q10) ^ dither) - dither + RSHIFT_ROUND(long_term_Q14, 4);
      const int32_t reconstruction_Q10 = prediction_Q10 + excitation_Q10;
      state_->output[position + i] =
          SAT16(RSHIFT_ROUND(SMULWW(reconstruction_Q10, p_.gains_Q16[k]), 10));
      newest[1] = reconstruction_Q10 << 4;
      // Coded minus wanted, both divided by the gain. The next sample's warped filter starts from
      // it.
      error_Q14[0] = newest[1] - scaled_Q14;
      const int32_t shaped_Q10 = (error_Q14[0] >> 4) - n_tilt - n_ar;
      ar_Q12 = shaped_Q10 << 2;
      shaping_Q10[i] = shaped_Q10 - n_lf;
      ma_Q12 = shaping_Q10[i] << 2;
      ltp_Q16[i] = excitation_Q10 << 6;
      // Feeding the pulse into the seed ties the next sign to it; whoever rebuilds the excitation
      // must do the same in this order.
      seed_ += pulse;
    }
    state_->lf_ar_Q12 = ar_Q12;
    error_->lf_ma_Q12 = ma_Q12;
  }

  const ZelkFrameControl& control_;
  const SilkNsqParameters& p_;
  SilkNsqState* const state_;
  ZelkErrorFeedbackState* const error_;
  int32_t seed_;
  int lag_;
  int32_t inverse_gain_Q16_ = 0;
  int32_t factor_Q16_ = 0;
  // Starts empty for each frame, since a voiced frame rebuilds it in subframe 0 and an unvoiced
  // one does not read it.
  int32_t ltp_Q16_[2 * kSilkMaxFrame] = {};
};

}  // namespace

void ZelkEnc_NsqErrorFeedback(const ZelkFrameControl& control, const int16_t* x,
                              ZelkCoreEncoderState* state) {
  const int subframe = state->subframe_length;
  const int frame = state->frame_length;
  SilkNsqState& nsq = state->nsq;
  Quantizer quantizer(control, &nsq, &state->error_feedback);
  for (int k = 0; k < 4; ++k) {
    quantizer.Subframe(k, x + k * subframe, state->pulses + k * subframe);
  }
  nsq.previous_lag = control.pitch_lags[3];
  // The second half of both buffers becomes the first, where the next frame looks for its past.
  std::copy_n(nsq.output + frame, frame, nsq.output);
  std::copy_n(nsq.shaping_Q10 + frame, frame, nsq.shaping_Q10);
}

}  // namespace OrvanRTC
