// The state of a SILK encoder and the record of one frame's analysis.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_STATE_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_STATE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/frame_writer.h"
#include "modules/audio_coding/codecs/silk/noise_shaping_quantizer.h"
#include "modules/audio_coding/codecs/silk/range_coder.h"
#include "modules/audio_coding/codecs/silk/resampler.h"
#include "modules/audio_coding/codecs/silk/tables.h"
#include "modules/audio_coding/codecs/silk/transition_filter.h"
#include "modules/audio_coding/codecs/silk/voice_activity.h"

namespace OrvanRTC {

inline constexpr int kSilkMaxFrame = 480;     // 20 ms at 24 kHz
inline constexpr int kSilkMaxSubframe = 120;  // 5 ms

// Float copy of an NLSF codebook for the search; values are Q15 / 32768, rates in bits.
struct SilkFloatNlsfCodebook {
  float vectors[kSilkMaxNlsfVectors][kSilkMaxOrder];
  float rates[kSilkMaxNlsfVectors];
};

// One redundant copy of a packet.
struct SilkLbrrSlot {
  uint8_t payload[kSilkMaxPayload];
  int32_t bytes;
  int32_t usage;  // 0 none, 1 add to the next packet
};

struct SilkNoiseShapingState {
  int32_t last_gain_index;
  float harmonic_boost;
  float harmonic_gain;
  float tilt;
};

struct SilkPrefilterState {
  float ltp_shaping[512];
  int32_t ltp_shaping_index;
  float warped[kSilkMaxOrder + 1];
  float lf_ar;
  float lf_ma;
  float harmonic_high_pass;
  int32_t previous_lag;
};

struct SilkPredictionState {
  float previous_nlsf[kSilkMaxOrder];
  float previous_ltp_coding_gain;
  float high_passed_ltp_coding_gain;
};

struct SilkSuperWidebandDetector {
  int32_t filter[3][2];
  int32_t samples_above_threshold;
  int32_t active_speech_ms;
  int32_t super_wideband_detected;
  int32_t wideband_detected;
};

// The base holds the packet's context: tables, NLSF codebooks, fs_kHz, frame_length,
// frames_in_packet, previous_type_offset and vad_flag.
struct SilkEncoderState : SilkPacketContext {
  // Input
  int16_t input[kSilkMaxFrame];
  int32_t input_fill;
  SilkResamplerState resampler;
  float analysis[2 * kSilkMaxFrame + kSilkMaxSubframe];  // previous frame, current, look-ahead

  // Settings in use
  int32_t api_Hz;
  int32_t previous_api_Hz;
  int32_t max_internal_kHz;
  int32_t subframe_length;
  int32_t pitch_lookahead;
  int32_t pitch_window;
  int32_t packet_ms;
  int32_t target_rate;
  int32_t loss_percent;
  int32_t complexity;
  int32_t pitch_complexity;
  int32_t pitch_threshold_Q16;
  int32_t whitening_order;
  int32_t shaping_order;
  int32_t shaping_lookahead;
  int32_t shaping_window;
  int32_t delayed_decision_states;
  int32_t interpolate_nlsf;
  int32_t low_complexity_ltp;
  int32_t nlsf_survivors;
  int32_t warping_Q16;
  int32_t lpc_order;
  SilkFloatNlsfCodebook float_codebooks[2];  // by signal type
  int32_t inband_fec;
  int32_t lbrr_enabled;
  int32_t lbrr_gain_increase;
  float fec_snr_compensation_dB;
  int32_t dtx;
  float ltp_rate_weight;
  float coding_snr_dB;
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
  SilkNsqState nsq;
  SilkNsqState lbrr_nsq;
  SilkNoiseShapingState noise_shaping;
  SilkPrefilterState prefilter;
  SilkPredictionState prediction;
  SilkVadState vad;
  int32_t high_pass_filter[2];
  float high_pass_smoother1;  // log2 Hz
  float high_pass_smoother2;
  SilkTransitionState transition;
  float speech_activity;  // 0 to 1
  float ltp_correlation;
  float average_gain;
  int32_t no_speech_frames;
  int32_t in_dtx;
  float channel_buffer_ms;  // 0 to 100
  SilkSuperWidebandDetector detector;
  int8_t pulses[kSilkMaxFrame];
  int8_t lbrr_pulses[kSilkMaxFrame];
};

// Built anew (zeroed) for every frame; the base holds the coding indices.
struct SilkFrameControl : SilkFrameIndices {
  float gains[4];
  float prediction[2][kSilkMaxOrder];
  float ltp[4][5];
  float ltp_scale;
  float shaping_ar1[4][16];  // analysis side
  float shaping_ar2[4][16];  // synthesis side
  float lf_ma[4];
  float lf_ar[4];
  float pre_gains[4];
  float harmonic_boost[4];
  float tilt[4];
  float harmonic_gain[4];
  float lambda;
  float input_quality;
  float coding_quality;
  float pitch_low_end_Hz;
  float current_snr_dB;
  float sparseness;
  float prediction_gain;
  float ltp_coding_gain;
  float band_quality[4];
  float input_tilt;
  float residual_energy[4];
};

// Speech activity, band qualities and tilt of one frame at the internal rate (encoder_input.cpp).
int SilkEnc_Vad(SilkEncoderState* state, SilkFrameControl* control, const int16_t* input);
// High-pass below the voice's pitch (encoder_input.cpp).
void SilkEnc_HighPassVariableCutoff(SilkEncoderState* state, SilkFrameControl* control,
                                    int16_t* out, const int16_t* in);
// Converts the frame control to fixed point and runs the quantiser that the settings ask for
// (nsq_wrapper.cpp).
void SilkEnc_NsqWrapper(SilkEncoderState* state, SilkFrameControl* control,
                        const float* prefiltered, int8_t* pulses, bool lbrr);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_STATE_H_
