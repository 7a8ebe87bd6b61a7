// Finds the predictors of a frame and the energies that they leave.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/zelk/core_analysis.h"
#include "modules/audio_coding/codecs/zelk/linear_prediction.h"
#include "modules/audio_coding/codecs/zelk/ltp_analysis.h"

namespace OrvanRTC {
namespace {

// A block is a subframe preceded by `order` samples of history for the short-term filter.
constexpr int kMaxBlock = kSilkMaxSubframe + kSilkMaxOrder;
constexpr int32_t kMinInverseGain = 363;  // the smallest whose weight is not 0

// Indexed by loss in percent.
constexpr int32_t kLtpScaleThresholds_Q15[11] = {31129, 26214, 16384, 13107, 9830, 6554,
                                                 4915,  3276,  2621,  2458,  0};

// What a bit for the long-term predictor costs.
int32_t LtpRateWeight_Q8(int fs_kHz) {
  return fs_kHz == 8 ? 8 : fs_kHz == 12 ? 6 : fs_kHz == 16 ? 5 : 4;
}

// The subframes' gains relative to the smallest one, which has the inverse 16384.
struct RelativeGains {
  // For gains of 1 and 4 the inverses are 16384 and 4096, the weights 2048 and 128, and the gains
  // 4 and 16. Weights thus fall with the square of the gain.
  int32_t inverse[4];
  int32_t weights_Q15[4];
  int32_t gains[4];  // 65536 / inverse

  explicit RelativeGains(const int32_t gains_Q16[4]) {
    const int32_t smallest = std::min(*std::min_element(gains_Q16, gains_Q16 + 4), INT32_MAX >> 6);
    for (int k = 0; k < 4; ++k) {
      // The lower bound also keeps `gains` at 180 or less.
      inverse[k] = std::max(Div32VarQ(smallest, gains_Q16[k], 14), kMinInverseGain);
      weights_Q15[k] = SMULWB(inverse[k], inverse[k]) >> 1;
      gains[k] = 65536 / inverse[k];
    }
  }
};

// x minus its long-term prediction.
void RemovePitch(int16_t* out, const int16_t* x, const int16_t taps_Q14[5], int lag, int length) {
  for (int i = 0; i < length; ++i) {
    // Points at the newest of five samples around the lag, so past[-j] runs from lag - 2 to lag +
    // 2. `x` needs lag + 2 samples of history.
    const int16_t* const past = x + i - lag + 2;
    int32_t prediction_Q14 = 0;
    for (int j = 0; j < 5; ++j) prediction_Q14 += past[-j] * taps_Q14[j];
    out[i] = SAT16(x[i] - RSHIFT_ROUND(prediction_Q14, 14));
  }
}

// What the short-term predictors leave of the blocks, at the frame's own loudness.
void FindResidualEnergies(const int16_t* blocks, int block, int order, const RelativeGains& gains,
                          ZelkFrameControl* control) {
  // Each half of the frame has its own predictor and covers two subframes.
  for (int half = 0; half < 2; ++half) {
    int16_t residual[2 * kMaxBlock];
    MaPredictionFilter(blocks + 2 * half * block, control->nsq.prediction_Q12[half], residual,
                       2 * block, order);
    for (int k = 2 * half; k < 2 * half + 2; ++k) {
      int32_t energy = 0;
      int shift = 0;
      // Skips the `order` samples at the start of each block, which only serve as filter history.
      SumSqrShift(&energy, &shift, residual + (k & 1) * block + order, block - order);
      const int up = Clz32(static_cast<uint32_t>(energy)) - 1;
      const int gain_up = Clz32(static_cast<uint32_t>(gains.gains[k])) - 1;
      const int32_t gain = gains.gains[k] << gain_up;
      // Multiplies by the squared gain to undo the scaling of the blocks. Both factors are shifted
      // up first for precision, and the two SMMULs drop 64 bits, which the Q value accounts for.
      // Energy 1000 and gain 4 give 1000 * 2^17 in Q13, or 16000.
      control->residual_energy[k] = SMMUL(SMMUL(gain, gain), energy << up);
      control->residual_energy_q[k] = up + 2 * gain_up - 64 - shift;
    }
  }
}

void ZelkEnc_LtpScaleControl(ZelkCoreEncoderState* state, ZelkFrameControl* control) {
  ZelkPredictionState& prediction = state->prediction;
  const int32_t gain_Q7 = control->ltp_coding_gain_Q7;
  // Follows rises of the coding gain since the last voiced frame, while older rises fade by half
  // each time.
  prediction.high_passed_ltp_coding_gain_Q7 =
      std::max(gain_Q7 - prediction.previous_ltp_coding_gain_Q7, 0) +
      RSHIFT_ROUND(prediction.high_passed_ltp_coding_gain_Q7, 1);
  prediction.previous_ltp_coding_gain_Q7 = gain_Q7;

  control->ltp_scale_index = 0;
  // Only the first frame of a packet may scale its long-term prediction down; the others keep
  // index 0.
  if (state->frames_in_packet == 0) {
    const int32_t sum_Q7 = (gain_Q7 >> 1) + (prediction.high_passed_ltp_coding_gain_Q7 >> 1);
    const int32_t gain_limit_Q15 = SigmoidQ15(RSHIFT_ROUND(sum_Q7, 3) - 96);
    // At 2 percent loss and 20 ms packets this is 2, so a limit above 16384 selects index 2 and
    // one above 13107 index 1. More loss lowers both thresholds.
    const int loss = std::max(state->loss_percent + state->packet_ms / 20 - 1, 0);
    if (gain_limit_Q15 > kLtpScaleThresholds_Q15[std::min(loss, 10)]) {
      control->ltp_scale_index = 2;
    } else if (gain_limit_Q15 > kLtpScaleThresholds_Q15[std::min(loss + 1, 10)]) {
      control->ltp_scale_index = 1;
    }
  }
  control->nsq.ltp_scale_Q14 = kSilkLtpScales_Q14[control->ltp_scale_index];
}

}  // namespace

// Runs after the noise shaping, whose gains it reads, and after the pitch search, which supplies
// the lags and the residual.
void ZelkEnc_FindPredCoefs(ZelkCoreEncoderState* state, ZelkFrameControl* control,
                           const int16_t* residual) {
  const int order = state->lpc_order;
  const int subframe = state->subframe_length;
  const int block = subframe + order;
  const int16_t* const x = state->analysis + state->frame_length;
  const RelativeGains gains(control->nsq.gains_Q16);

  int16_t blocks[4 * kMaxBlock];
  if (control->signal_type == kSilkVoiced) {
    ZelkLtpWeights weights_Q18;
    control->ltp_coding_gain_Q7 = ZelkEnc_FindLtp(control->nsq.ltp_Q14, weights_Q18, residual,
                                                  control->pitch_lags, gains.weights_Q15, subframe);
    ZelkEnc_QuantizeLtpGains(*state->tables, control->nsq.ltp_Q14, control->ltp_indices,
                             &control->periodicity_index, weights_Q18,
                             LtpRateWeight_Q8(state->fs_kHz), state->low_complexity_ltp != 0);
    ZelkEnc_LtpScaleControl(state, control);
    for (int k = 0; k < 4; ++k) {
      // Comes after the quantiser, so the prediction uses the taps that it leaves in ltp_Q14. Each
      // block starts `order` samples early.
      RemovePitch(blocks + k * block, x + k * subframe - order, control->nsq.ltp_Q14[k],
                  control->pitch_lags[k], block);
    }
  } else {
    for (int k = 0; k < 4; ++k) {
      std::copy_n(x + k * subframe - order, block, blocks + k * block);
    }
  }
  for (int i = 0; i < 4 * block; ++i) {
    // Divides each subframe by its relative gain so that loud ones don't dominate the shared
    // predictors. The quietest is scaled by 16384 / 65536, a quarter.
    blocks[i] = static_cast<int16_t>(SMULWB(gains.inverse[i / block], blocks[i]));
  }

  int32_t nlsf_Q15[kSilkMaxOrder];
  // Right after a reset there are no NLSFs of an earlier frame to interpolate from.
  const bool may_interpolate = state->interpolate_nlsf && !state->first_frame_after_reset;
  ZelkEnc_FindLpc(nlsf_Q15, &control->nlsf_interpolation, state->prediction.previous_nlsf_Q15,
                  may_interpolate, order, blocks, block);
  ZelkEnc_ProcessNlsfs(state, control, nlsf_Q15);
  FindResidualEnergies(blocks, block, order, gains, control);
  // Stored last, because ZelkEnc_FindLpc() above still needs the previous frame's values.
  std::copy_n(nlsf_Q15, order, state->prediction.previous_nlsf_Q15);
}

}  // namespace OrvanRTC
