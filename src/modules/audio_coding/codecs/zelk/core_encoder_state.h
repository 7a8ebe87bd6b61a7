// The state of the ZELK core encoder and the record of one frame's analysis. All of it is integer;
// Qn means n fractional bits.
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_STATE_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ENCODER_STATE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/frame_writer.h"
#include "modules/audio_coding/codecs/silk/noise_shaping_quantizer.h"
#include "modules/audio_coding/codecs/silk/range_coder.h"
#include "modules/audio_coding/codecs/silk/resampler.h"
#include "modules/audio_coding/codecs/silk/silk_encoder_state.h"
#include "modules/audio_coding/codecs/silk/transition_filter.h"
#include "modules/audio_coding/codecs/silk/voice_activity.h"

namespace OrvanRTC {

inline constexpr int kZelkMaxFrame = 640;
inline constexpr int kZelkMaxSubframe = kZelkMaxFrame / 4;

// One state serves all three quantisers; the fields here are the error-feedback quantiser's own.
struct ZelkNsqState : SilkNsqStateOf<kZelkMaxFrame> {
  int32_t error_filter_Q14[kSilkMaxOrder + 1];  // the last coding error, then the warped sections
  int32_t lf_ma_Q12;
};

struct ZelkNoiseShapingState {
  int32_t last_gain_index;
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

// The base holds the packet's context: tables, NLSF codebooks, fs_kHz, frame_length,
// frames_in_packet, previous_type_offset and vad_flag.
struct ZelkCoreEncoderState : SilkPacketContext {
  // Input
  int16_t input[kZelkMaxFrame];
  int32_t input_fill;
  SilkResamplerState resampler;
  int16_t analysis[2 * kZelkMaxFrame + kZelkMaxSubframe];  // previous frame, current, look-ahead

  // Settings in use
  int32_t api_Hz;
  int32_t previous_api_Hz;
  int32_t max_internal_kHz;
  int32_t subframe_length;
  int32_t packet_ms;
  int32_t target_rate;
  int32_t loss_percent;
  int32_t complexity;
  int32_t pitch_threshold_Q16;
  int32_t whitening_order;
  int32_t shaping_order;
  int32_t shaping_lookahead;
  int32_t delayed_decision_states;
  int32_t interpolate_nlsf;
  int32_t low_complexity_ltp;
  int32_t nlsf_survivors;
  int32_t warping_Q16;
  int32_t lpc_order;
  int32_t inband_fec;
  int32_t lbrr_enabled;
  int32_t lbrr_gain_increase;
  int32_t lbrr_pulse_threshold;
  int32_t fec_snr_compensation_Q8;
  int32_t dtx;
  int32_t ltp_rate_weight_Q8;
  int32_t coding_snr_Q7;
  int32_t rate_threshold_up;
  int32_t rate_threshold_down;
  int32_t rate_difference;

  // Packet
  SilkRangeCoder range_coder;
  SilkRangeCoder lbrr_range_coder;
  int32_t packet_bytes;
  SilkLbrrSlot lbrr_ring[2];
  int32_t oldest_lbrr_slot;
  int32_t lbrr_last_gain_index;

  // From frame to frame
  int32_t frame_counter;
  int32_t previous_signal_type;
  int32_t previous_lag;
  int32_t first_frame_after_reset;
  int32_t settings_applied;
  ZelkNsqState nsq;
  ZelkNsqState lbrr_nsq;
  ZelkNoiseShapingState noise_shaping;
  ZelkPrefilterState prefilter;
  ZelkPredictionState prediction;
  SilkVadState vad;
  int32_t high_pass_filter[2];
  int32_t high_pass_smoother1_Q15;  // log2 Hz
  int32_t high_pass_smoother2_Q15;
  SilkTransitionState transition;
  int32_t speech_activity_Q8;  // 0 to 255
  int32_t ltp_correlation_Q15;
  int32_t average_gain_Q16;
  int32_t no_speech_frames;
  int32_t in_dtx;
  int32_t channel_buffer_ms;  // 0 to 100
  SilkSuperWidebandDetector detector;
  int8_t pulses[kZelkMaxFrame];
  int8_t lbrr_pulses[kZelkMaxFrame];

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
