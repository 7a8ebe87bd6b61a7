// The state of a SILK encoder and the record of one frame's analysis.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_STATE_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_STATE_H_

#include <cstdint>

#include "modules/audio_coding/codecs/silk/encoder_base.h"

namespace OrvanRTC {

// Float copy of an NLSF codebook for the search; values are Q15 / 32768, rates in bits.
struct SilkFloatNlsfCodebook {
  float vectors[kSilkMaxNlsfVectors][kSilkMaxOrder];
  float rates[kSilkMaxNlsfVectors];
};

struct SilkNoiseShapingState {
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

struct SilkEncoderState : SilkEncoderBase {
  float analysis[2 * kSilkMaxFrame + kSilkMaxSubframe];  // previous frame, current, look-ahead
  SilkFloatNlsfCodebook float_codebooks[2];              // by signal type
  SilkNoiseShapingState noise_shaping;
  SilkPrefilterState prefilter;
  SilkPredictionState prediction;
  float high_pass_smoother1;  // log2 Hz
  float high_pass_smoother2;
  float speech_activity;  // 0 to 1
  float ltp_correlation;
  float average_gain;
  float channel_buffer_ms;  // 0 to 100
};

// Built anew (zeroed) for every frame; the base holds the coding indices.
struct SilkFrameControl : SilkFrameIndices {
  float gains[4];
  float prediction[2][kSilkMaxOrder];
  float ltp[4][5];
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
  float current_snr_dB;
  float sparseness;
  float prediction_gain;
  float ltp_coding_gain;
  float band_quality[4];
  float input_tilt;
  float residual_energy[4];
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_SILK_ENCODER_STATE_H_
