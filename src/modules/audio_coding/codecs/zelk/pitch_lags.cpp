// Whitens the signal and runs the pitch estimator on it.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/pitch_analysis.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kWhiteNoiseFraction_Q16 = 66;  // 0.001
constexpr int32_t kWhiteningChirp_Q16 = 64881;   // 0.99
constexpr int kMaxPitchWindow = 24 * 24;

}  // namespace

// Needs a frame of history before `x` and 2 ms after the frame. `residual` must hold two frames
// plus those 2 ms.
void ZelkEnc_FindPitchLags(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                           int16_t* residual, const int16_t* x) {
  const int order = state->whitening_order;
  const int lookahead = 2 * state->fs_kHz;
  const int window = 24 * state->fs_kHz;
  const int length = 2 * state->frame_length + lookahead;
  const int16_t* const signal = x - state->frame_length;

  int16_t windowed[kMaxPitchWindow];
  // The window covers the newest 24 ms, up to the end of the look-ahead.
  ZelkAnalysisWindow(windowed, signal + length - window, window, lookahead);
  int32_t correlation[kSilkMaxOrder + 1];
  ZelkAutocorrelation(correlation, windowed, window, order + 1);
  // A little white noise keeps the recursion well behaved on strongly tonal input.
  correlation[0] = SMLAWB(correlation[0], correlation[0], kWhiteNoiseFraction_Q16);
  int16_t reflection_Q15[kSilkMaxOrder];
  const int32_t energy = ZelkSchur(reflection_Q15, correlation, order);
  // How much the whitening reduces the energy. The noise shaping reads it later, and the 1 guards
  // against a zero residual.
  control->prediction_gain_Q16 = Div32VarQ(correlation[0], std::max(energy, 1), 16);

  int32_t a_Q24[kSilkMaxOrder];
  int16_t a_Q12[kSilkMaxOrder];
  ZelkReflectionToPredictor(a_Q24, reflection_Q15, order);
  for (int i = 0; i < order; ++i) a_Q12[i] = SAT16(a_Q24[i] >> 12);
  BwExpand(a_Q12, order, kWhiteningChirp_Q16);
  MaPredictionFilter(signal, a_Q12, residual, length, order);
  // The first `order` outputs lack a full filter history, so they are cleared.
  std::fill_n(residual, order, int16_t{0});

  // With order 16, activity 128, a voiced frame before and no tilt, the second threshold is 14746
  // - 2080 - 1536 = 11130, about 0.34.
  ZelkPitchSearch search;
  search.fs_kHz = state->fs_kHz;
  search.complexity = state->complexity;
  search.previous_lag = state->previous_lag;
  search.first_threshold_Q16 = state->pitch_threshold_Q16;
  // 0.45 - 0.004 order - 0.1 activity + 0.15 if the last frame was unvoiced - 0.1 tilt
  search.second_threshold_Q15 =
      SAT16(14746 - 130 * order - 12 * state->speech_activity_Q8 +
            4915 * state->previous_signal_type + SMULWB(-6553, control->input_tilt_Q15));
  ZelkPitch pitch;
  // The estimator's 0 or 1 serves directly as the signal type. The correlation in the state is
  // replaced for the next frame and for the noise shaping.
  control->signal_type =
      ZelkEnc_PitchAnalysis(residual, search, &pitch, &state->ltp_correlation_Q15);
  std::copy_n(pitch.lags, 4, control->pitch_lags);
  control->lag_index = pitch.lag_index;
  control->contour_index = pitch.contour_index;
}

}  // namespace OrvanRTC
