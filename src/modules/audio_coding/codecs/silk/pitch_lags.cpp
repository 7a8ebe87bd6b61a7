// Whitens the signal and runs the pitch estimator on it.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/pitch_analysis.h"

namespace OrvanRTC {
namespace {

constexpr float kWhiteNoiseFraction = 0.001f;
constexpr float kWhiteningChirp = 0.99f;
constexpr int kMaxPitchWindow = 24 * 24;

}  // namespace

void SilkEnc_FindPitchLags(SilkEncoderState* state, SilkFrameControl* control, float* residual,
                           const float* x) {
  const int order = state->whitening_order;
  const int lookahead = state->pitch_lookahead;
  const int buffer_length = 2 * state->frame_length + lookahead;
  const float* buffer = x - state->frame_length;

  float windowed[kMaxPitchWindow];
  const int window = state->pitch_window;
  const float* start = buffer + buffer_length - window;
  SilkSineWindow(windowed, start, SineSlope::kRising, lookahead);
  std::copy(start + lookahead, start + window - lookahead, windowed + lookahead);
  SilkSineWindow(windowed + window - lookahead, start + window - lookahead, SineSlope::kFalling,
                 lookahead);

  float correlation[kSilkMaxAnalysisOrder + 1];
  SilkAutocorrelation(correlation, windowed, window, order + 1);
  correlation[0] *= 1.0f + kWhiteNoiseFraction;
  float reflection[kSilkMaxAnalysisOrder];
  const float energy = SilkSchur(reflection, correlation, order);
  control->prediction_gain = correlation[0] / std::max(energy, 1.0f);

  float a[kSilkMaxAnalysisOrder];
  SilkReflectionToPredictor(a, reflection, order);
  SilkBandwidthExpand(a, order, kWhiteningChirp);
  SilkLpcAnalysisFilter(residual, a, buffer, buffer_length, order);

  const float threshold =
      0.45f - 0.004f * static_cast<float>(order) - 0.1f * state->speech_activity +
      0.15f * static_cast<float>(state->previous_signal_type) - 0.1f * control->input_tilt;
  control->signal_type =
      SilkEnc_PitchAnalysis(residual, control->pitch_lags, &control->lag_index,
                            &control->contour_index, &state->ltp_correlation, state->previous_lag,
                            static_cast<float>(state->pitch_threshold_Q16) / 65536.0f, threshold,
                            state->fs_kHz, state->pitch_complexity);
}

}  // namespace OrvanRTC
