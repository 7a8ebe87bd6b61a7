// The state of the ZELK core encoder and the record of one frame's analysis. All of it is integer;
// Qn means n fractional bits.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_STATE_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_STATE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/encoder_base.h"

namespace OrvanRTC {

// What the error-feedback quantiser remembers besides the state that all quantisers share.
struct ZelkErrorFeedbackState {
  int32_t filter_Q14[kSilkMaxOrder + 1];  // the last coding error, then the warped sections
  int32_t lf_ma_Q12;
};

struct ZelkNoiseShapingState {
  int32_t harmonic_boost_Q16;
  int32_t harmonic_gain_Q16;
  int32_t tilt_Q16;
};

struct ZelkPrefilterState {
  int16_t ltp_shaping[512];
  int32_t ltp_shaping_index;
  int32_t warped_Q14[kSilkMaxOrder + 1];
  int32_t lf_ar_Q12;
  int32_t lf_ma_Q12;
  int32_t harmonic_high_pass;
  int32_t previous_lag;
};

struct ZelkPredictionState {
  int32_t previous_nlsf_Q15[kSilkMaxOrder];
  int32_t previous_ltp_coding_gain_Q7;
  int32_t high_passed_ltp_coding_gain_Q7;
};

struct ZelkCoreEncoderState : SilkEncoderBase {
  int16_t analysis[2 * kSilkMaxFrame + kSilkMaxSubframe];  // previous frame, current, look-ahead
  ZelkErrorFeedbackState error_feedback;
  ZelkNoiseShapingState noise_shaping;
  ZelkPrefilterState prefilter;
  ZelkPredictionState prediction;
  int32_t high_pass_smoother1_Q15;  // log2 Hz
  int32_t high_pass_smoother2_Q15;
  int32_t ltp_correlation_Q15;
  int32_t average_gain_Q16;
  int32_t channel_buffer_ms;  // 0 to 100

  // RMS of the excitation in each subframe of the last frame, Q15; the high band is measured
  // against it.
  int32_t excitation_levels_Q15[4];
};

// Built anew (zeroed) for every frame; the base holds the coding indices.
struct ZelkFrameControl : SilkFrameIndices {
  // Gains, predictors and shaping filters, as the quantisers take them. The indices that both
  // records have are copied when the analysis is over.
  SilkNsqParameters nsq;
  int16_t analysis_shaping_Q13[4][16];
  int32_t pre_gains_Q14[4];
  int32_t harmonic_boost_Q14[4];
  int32_t input_quality_Q14;
  int32_t coding_quality_Q14;
  int32_t current_snr_Q7;
  int32_t sparseness_Q8;
  int32_t prediction_gain_Q16;
  int32_t ltp_coding_gain_Q7;
  int32_t band_quality_Q15[4];
  int32_t input_tilt_Q15;
  int32_t residual_energy[4];  // with residual_energy_q fractional bits, which may be negative
  int32_t residual_energy_q[4];
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_STATE_H_
