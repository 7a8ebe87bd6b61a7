// Finds and quantises the long-term and short-term predictors of a frame.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/encoder_analysis.h"
#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/linear_prediction.h"
#include "modules/audio_coding/codecs/silk/ltp_analysis.h"
#include "modules/audio_coding/codecs/silk/training_report.h"

namespace OrvanRTC {
namespace {

// A subframe and the history that a short-term predictor needs.
constexpr int kMaxBlock = kSilkMaxSubframe + kSilkMaxOrder;

// What a bit for the long-term predictor costs.
float LtpRateWeight(int fs_kHz) {
  // A rate other than 8, 12 or 16 kHz gets the last weight.
  return fs_kHz == 8 ? 0.03f : fs_kHz == 12 ? 0.025f : fs_kHz == 16 ? 0.02f : 0.016f;
}

// out = (x minus its long-term prediction) * scale, for `length` samples from x on.
void PredictLongTerm(float* out, const float* x, const float taps[5], int lag, float scale,
                     int length) {
  // Centres the five taps on the lag: for lag 100 they reach from x[i - 98] to x[i - 102]. The
  // signal must therefore be readable lag + 2 samples before `x`.
  const float* lagged = x - lag + 2;
  for (int i = 0; i < length; ++i) {
    float prediction = 0.0f;
    for (int j = 0; j < 5; ++j) prediction += taps[j] * lagged[i - j];
    out[i] = (x[i] - prediction) * scale;
  }
}

// Measures what the short-term predictors leave of each subframe, on the scale of the original
// signal. The blocks were divided by the gains, so the energies are multiplied by the squared
// gains.
void FindResidualEnergies(const SilkEncoderState& state, SilkFrameControl* control,
                          const float* blocks) {
  const int order = state.lpc_order;
  const int length = state.subframe_length + order;
  for (int half = 0; half < 2; ++half) {
    float residual[2 * kMaxBlock];
    // Two blocks are filtered in one run. The first `order` outputs of a block are skipped below,
    // because in the second block they would mix in samples of the first. With order 16 and
    // subframes of 80, the second energy starts at 96 + 16 = 112.
    SilkLpcAnalysisFilter(residual, control->prediction[half], blocks + half * 2 * length,
                          2 * length, order);
    for (int i = 0; i < 2; ++i) {
      const int k = 2 * half + i;
      const double energy = SilkEnergy(residual + i * length + order, state.subframe_length);
      control->residual_energy[k] =
          static_cast<float>(energy * control->gains[k] * control->gains[k]);
    }
  }
}

void SilkEnc_LtpScaleControl(SilkEncoderState* state, SilkFrameControl* control) {
  SilkPredictionState& prediction = state->prediction;
  const float gain = control->ltp_coding_gain;
  // Adds a rise in gain to half the old value, so it must run before the previous gain is
  // overwritten. A step from 2 to 6 with an old value of 1 gives 4.5.
  prediction.high_passed_ltp_coding_gain =
      std::max(gain - prediction.previous_ltp_coding_gain, 0.0f) +
      0.5f * prediction.high_passed_ltp_coding_gain;
  prediction.previous_ltp_coding_gain = gain;

  // The more a frame leans on its past, the further an earlier loss would spread.
  const float reliance =
      SilkSigmoid(0.5f * (0.5f * gain + 0.5f * prediction.high_passed_ltp_coding_gain - 6.0f));
  control->ltp_scale_index = 0;
  // Later frames of a packet keep index 0.
  if (state->frames_in_packet == 0) {
    constexpr float kThresholds[] = {0.95f, 0.8f, 0.5f,  0.4f,   0.3f, 0.2f,
                                     0.15f, 0.1f, 0.08f, 0.075f, 0.0f};
    // More loss and longer packets lower the bar. With 2 percent loss and 20 ms packets the risk
    // is 2, so a reliance above 0.5 gives index 2 and one above 0.4 gives index 1. From risk 10 on
    // the bar is 0, which the sigmoid exceeds.
    const int risk = std::clamp(state->loss_percent, 0, 100) + state->packet_ms / 20 - 1;
    if (reliance > kThresholds[std::min(risk, 10)]) {
      control->ltp_scale_index = 2;
    } else if (reliance > kThresholds[std::min(risk + 1, 10)]) {
      control->ltp_scale_index = 1;
    }
  }
}

}  // namespace

// Fills `blocks` with four gain-normalised subframes, each led by `order` samples of history, and
// derives the short-term predictor from them. Voiced subframes first lose their long-term
// prediction. The gains must already be set and not be zero.
void SilkEnc_FindPredCoefs(SilkEncoderState* state, SilkFrameControl* control,
                           const float* residual) {
  const float* x = state->analysis + state->frame_length;
  const int order = state->lpc_order;
  const int length = state->subframe_length + order;
  float inverse_gains[4];
  float weights[4];
  for (int k = 0; k < 4; ++k) {
    inverse_gains[k] = 1.0f / control->gains[k];
    // Squared, as these weights apply to energies.
    weights[k] = inverse_gains[k] * inverse_gains[k];
  }

  float blocks[4 * kMaxBlock];
  if (control->signal_type == kSilkVoiced) {
    SilkLtpWeights ltp_weights;
    const float rate_weight = LtpRateWeight(state->fs_kHz);
    SilkEnc_FindLtp(control->ltp, ltp_weights, &control->ltp_coding_gain, residual,
                    control->pitch_lags, weights, state->subframe_length);
    SILK_TRAINING_REPORT(OnLtp({control->ltp, ltp_weights, rate_weight, residual,
                                control->pitch_lags, state->subframe_length}));
    SilkEnc_QuantizeLtpGains(*state->tables, control->ltp, control->ltp_indices,
                             &control->periodicity_index, ltp_weights, rate_weight,
                             state->low_complexity_ltp != 0);
    SILK_TRAINING_REPORT(OnQuantizedLtp(control->ltp));
    // Depends on the coding gain that SilkEnc_FindLtp has just set.
    SilkEnc_LtpScaleControl(state, control);
    // Comes after the quantiser, so that the short-term analysis sees the residual of the
    // quantised taps. Blocks start `order` samples before their subframe and so overlap in the
    // signal.
    for (int k = 0; k < 4; ++k) {
      PredictLongTerm(blocks + k * length, x + k * state->subframe_length - order, control->ltp[k],
                      control->pitch_lags[k], inverse_gains[k], length);
    }
  } else {
    for (int k = 0; k < 4; ++k) {
      const float* from = x + k * state->subframe_length - order;
      for (int i = 0; i < length; ++i) blocks[k * length + i] = from[i] * inverse_gains[k];
    }
  }

  float nlsf[kSilkMaxOrder];
  // Right after a reset there is no earlier frame worth interpolating from.
  SilkEnc_FindLpc(nlsf, &control->nlsf_interpolation, state->prediction.previous_nlsf,
                  state->interpolate_nlsf && !state->first_frame_after_reset, order, blocks,
                  length);
  // Has to precede FindResidualEnergies, which filters with control->prediction.
  SilkEnc_ProcessNlsfs(state, control, nlsf);
  FindResidualEnergies(*state, control, blocks);
  // Done last, since the search above still needs the previous frame's values.
  std::copy(nlsf, nlsf + order, state->prediction.previous_nlsf);
}

}  // namespace OrvanRTC
