// The floating-point stages of a frame's analysis, in the order in which they run. `x` is the frame
// being coded inside the analysis buffer: one frame of history before it, 5 ms of look-ahead
// behind.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_ANALYSIS_H_

#include "modules/audio_coding/codecs/silk/silk_encoder_state.h"

namespace OrvanRTC {

// Speech activity, band qualities and tilt of the input (input_analysis.cpp).
void SilkEnc_Vad(SilkEncoderState* state, SilkFrameControl* control, const int16_t* input);
// High-pass below the voice's pitch (input_analysis.cpp).
void SilkEnc_HighPassVariableCutoff(SilkEncoderState* state, const SilkFrameControl& control,
                                    int16_t* out, const int16_t* in);

// Signal type and pitch lags (pitch_lags.cpp). `residual` receives the whitened signal, one frame
// of history first.
void SilkEnc_FindPitchLags(SilkEncoderState* state, SilkFrameControl* control, float* residual,
                           const float* x);

// How the quantisation noise is to be shaped, and the gains (noise_shape_analysis.cpp).
// `residual` is that of the frame itself.
void SilkEnc_NoiseShapeAnalysis(SilkEncoderState* state, SilkFrameControl* control,
                                const float* residual, const float* x);

// The weighted signal that the quantiser codes (prefilter.cpp).
void SilkEnc_Prefilter(SilkEncoderState* state, const SilkFrameControl& control, float* weighted,
                       const float* x);

// Long-term and short-term predictors, quantised (prediction_analysis.cpp). `residual` is that of
// the frame itself, behind one frame of history.
void SilkEnc_FindPredCoefs(SilkEncoderState* state, SilkFrameControl* control,
                           const float* residual);

// Quantises the NLSFs and derives both sets of prediction coefficients (nlsf_quantizer.cpp).
void SilkEnc_ProcessNlsfs(SilkEncoderState* state, SilkFrameControl* control, float* nlsf);

// The copy in which the search runs (nlsf_quantizer.cpp).
void SilkFillFloatNlsfCodebook(SilkFloatNlsfCodebook* out, const SilkNlsfCodebook& codebook);

// Fits the gains to what the predictors leave, and quantises them (gain_processing.cpp).
void SilkEnc_ProcessGains(SilkEncoderState* state, SilkFrameControl* control);

// Converts the results to fixed point and quantises the prefiltered frame, into the packet or its
// redundant copy (nsq_wrapper.cpp).
void SilkEnc_NsqWrapper(SilkEncoderState* state, SilkFrameControl* control,
                        const float* prefiltered, bool lbrr);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_ENCODER_ANALYSIS_H_
