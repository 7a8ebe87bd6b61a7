// Whitens the signal and runs the pitch estimator on it.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/pitch_analysis.h"

namespace OrvanRTC {
namespace {

constexpr float kWhiteNoiseFraction = 0.001f;
constexpr float kWhiteningChirp = 0.99f;
// 24 ms at 24 kHz.
constexpr int kMaxPitchWindow = 24 * 24;

}  // namespace

// Needs a full frame of samples before `x`, and 2 ms of lookahead after the frame. `residual`
// receives two frames plus the lookahead, beginning one frame before `x`.
void SilkEnc_FindPitchLags(SilkEncoderState* state, SilkFrameControl* control, float* residual,
                           const float* x) {
  const int order = state->whitening_order;
  const int lookahead = 2 * state->fs_kHz;
  const int window = 24 * state->fs_kHz;
  const int length = 2 * state->frame_length + lookahead;
  const float* signal = x - state->frame_length;

  float windowed[kMaxPitchWindow];
  SilkAnalysisWindow(windowed, signal + length - window, window, lookahead);
  float correlation[kSilkMaxOrder + 1];
  SilkAutocorrelation(correlation, windowed, window, order + 1);
  // Acts like a little added white noise, which keeps the predictor well behaved on signals that
  // are almost perfectly predictable.
  correlation[0] *= 1.0f + kWhiteNoiseFraction;
  float reflection[kSilkMaxOrder];
  const float energy = SilkSchur(reflection, correlation, order);
  // The floor of 1 avoids a division by zero on silence.
  control->prediction_gain = correlation[0] / std::max(energy, 1.0f);

  float a[kSilkMaxOrder];
  SilkReflectionToPredictor(a, reflection, order);
  SilkBandwidthExpand(a, order, kWhiteningChirp);
  SilkLpcAnalysisFilter(residual, a, signal, length, order);

  // A lower threshold makes a voiced decision easier. Order 16 with full speech activity and no
  // tilt gives 0.286; a previous signal type of 1 raises that to 0.436.
  const float threshold =
      0.45f - 0.004f * static_cast<float>(order) - 0.1f * state->speech_activity +
      0.15f * static_cast<float>(state->previous_signal_type) - 0.1f * control->input_tilt;
  // `state->ltp_correlation` goes in as the previous frame's value and comes back as this one's.
  control->signal_type =
      SilkEnc_PitchAnalysis(residual, control->pitch_lags, &control->lag_index,
                            &control->contour_index, &state->ltp_correlation, state->previous_lag,
                            static_cast<float>(state->pitch_threshold_Q16) / 65536.0f, threshold,
                            state->fs_kHz, state->complexity);
}

}  // namespace OrvanRTC
