// The stages of a frame's analysis in the core encoder, in the order in which they run. `x` is the
// frame being coded inside the analysis buffer: one frame of history before it, 5 ms of look-ahead
// behind.
//
// Every stage does in integers what its SILK counterpart of the same name does in floating point.
// Formulas stand above their integer form in plain numbers (dB, shares of 1).
#ifndef MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ANALYSIS_H_
#define MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ANALYSIS_H_

#include "modules/audio_coding/codecs/zelk/core_encoder_state.h"

namespace OrvanRTC {

// Speech activity, band qualities and tilt of the input (input_analysis.cpp).
void ZelkEnc_Vad(ZelkCoreEncoderState* state, ZelkFrameControl* control, const int16_t* input);
// High-pass below the voice's pitch (input_analysis.cpp).
void ZelkEnc_HighPassVariableCutoff(ZelkCoreEncoderState* state, const ZelkFrameControl& control,
                                    int16_t* out, const int16_t* in);

// Signal type and pitch lags (pitch_lags.cpp). `residual` receives the whitened signal, one frame
// of history first.
void ZelkEnc_FindPitchLags(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                           int16_t* residual, const int16_t* x);

// How the quantisation noise is to be shaped, and the gains (noise_shape_analysis.cpp).
// `residual` is that of the frame itself.
void ZelkEnc_NoiseShapeAnalysis(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                                const int16_t* residual, const int16_t* x);

// The weighted signal that the delayed-decision quantiser codes (prefilter.cpp).
void ZelkEnc_Prefilter(ZelkCoreEncoderState* state, const ZelkFrameControl& control,
                       int16_t* weighted, const int16_t* x);

// Long-term and short-term predictors, quantised (prediction_analysis.cpp). `residual` is that of
// the frame itself, behind one frame of history.
void ZelkEnc_FindPredCoefs(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                           const int16_t* residual);

// Quantises the NLSFs and derives both sets of prediction coefficients (nlsf_quantizer.cpp).
void ZelkEnc_ProcessNlsfs(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                          int32_t* nlsf_Q15);

// Fits the gains to what the predictors leave, and quantises them (gain_processing.cpp).
void ZelkEnc_ProcessGains(ZelkCoreEncoderState* state, ZelkFrameControl* control);

// Quantises x itself, and shapes the noise by filtering its own coding error
// (error_feedback_quantizer.cpp).
void ZelkEnc_NsqErrorFeedback(const ZelkFrameControl& control, const int16_t* x,
                              ZelkCoreEncoderState* state);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_ZELK_CORE_ANALYSIS_H_
