/*
 * Fills lost frames and smooths the return to good ones. A good frame leaves its pitch, filter and
 * gains in state->conceal; a lost one is built from them as a repeated pitch period plus random
 * noise, both fading from subframe to subframe, and passed through the last filter.
 * SilkConcealGlue keeps the energy of the concealed frame and ramps up the first good one if that
 * is louder. It tells the cases apart by loss_count, which SilkConceal raises, so it has to run
 * after SilkConceal.
 */
#include "modules/audio_coding/codecs/silk/concealment.h"

#include <algorithm>

#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"

namespace OrvanRTC {
namespace {

// By loss count: the first lost frame, and all later ones. Q15, per subframe.
constexpr int16_t kPitchAttenuation[2] = {32440, 31130};
// 0.95 and then 0.8, against 0.99 and then 0.9 below: noise fades faster after voiced speech.
constexpr int16_t kVoicedNoiseAttenuation[2] = {31130, 26214};
constexpr int16_t kUnvoicedNoiseAttenuation[2] = {32440, 29491};

// About 0.99.
constexpr int32_t kChirp_Q16 = 64880;
// 0.7, and 0.95 for the maximum: the range into which a repeated period's gain is brought.
constexpr int32_t kMinPitchGain_Q14 = 11469;
constexpr int32_t kMaxPitchGain_Q14 = 15565;
// About 1% a subframe.
constexpr int32_t kPitchDrift_Q16 = 655;
constexpr int kMaxPitchLagMs = 18;
constexpr int kNoiseTable = 128;

void Update(SilkDecoderState* state, const SilkFrameParams& params) {
  SilkConcealState& conceal = state->conceal;
  state->last_good_signal_type = params.signal_type;
  // Stays zero after an unvoiced frame, so that concealment repeats no pitch period.
  std::fill_n(conceal.ltp_Q14, 5, int16_t{0});
  if (params.signal_type == kSilkVoiced) {
    // The strongest of the subframes that the last pitch period covers.
    int32_t best = 0;
    int16_t taps[5] = {};
    // Goes back from the last subframe: with subframes of 40 samples and a last lag of 100, j
    // takes 0, 1 and 2.
    for (int j = 0; j < 4 && j * state->subframe_length < params.pitch_lags[3]; ++j) {
      int32_t gain = 0;
      for (const int16_t tap : params.ltp_Q14[3 - j]) gain += tap;
      if (gain > best) {
        best = gain;
        conceal.pitch_lag_Q8 = params.pitch_lags[3 - j] << 8;
      }
    }
    // The whole gain goes to the middle tap; the other four stay 0.
    taps[2] = static_cast<int16_t>(best);
    if (best < kMinPitchGain_Q14) {
      // A gain of 8192 gets scale 1433 and becomes 11464, just under the minimum. max avoids a
      // division by zero; a gain of 0 stays 0.
      const int32_t scale = (kMinPitchGain_Q14 << 10) / std::max(best, 1);
      taps[2] = static_cast<int16_t>(SMULBB(taps[2], scale) >> 10);
    } else if (best > kMaxPitchGain_Q14) {
      const int32_t scale = (kMaxPitchGain_Q14 << 14) / best;
      taps[2] = static_cast<int16_t>(SMULBB(taps[2], scale) >> 14);
    }
    conceal.ltp_Q14[2] = taps[2];
  } else {
    conceal.pitch_lag_Q8 = (kMaxPitchLagMs * state->fs_kHz) << 8;
  }
  std::copy_n(params.lpc_Q12[1], state->lpc_order, conceal.previous_lpc_Q12);
  conceal.previous_ltp_scale_Q14 = static_cast<int16_t>(params.ltp_scale_Q14);
  std::copy_n(params.gains_Q16, 4, conceal.previous_gains_Q16);
}

// The quieter of the last two subframes gives the noise.
const int32_t* ChooseNoise(const SilkDecoderState& state, const int32_t* excitation_Q10) {
  const int length = state.subframe_length;
  int32_t energy[2];
  int shift[2];
  for (int s = 0; s < 2; ++s) {
    int16_t scaled[160];
    for (int i = 0; i < length; ++i) {
      // Applies the subframe's gain and goes from Q10 to whole samples, so the two energies
      // compare as heard.
      scaled[i] = static_cast<int16_t>(
          SMULWW(excitation_Q10[(2 + s) * length + i], state.conceal.previous_gains_Q16[2 + s]) >>
          10);
    }
    SumSqrShift(&energy[s], &shift[s], scaled, length);
  }
  // Each energy is shifted by the other's shift, which puts both on the same scale.
  const bool earlier = ShiftRightW32(energy[0], shift[1]) < ShiftRightW32(energy[1], shift[0]);
  // The 128 values that end with the chosen subframe. With subframes of 40 the earlier one would
  // start at -8, hence the limit at 0.
  return excitation_Q10 + std::max((earlier ? 3 : 4) * length - kNoiseTable, 0);
}

void ConcealFrame(SilkDecoderState* state, SilkFrameParams* params, int16_t* out, int length) {
  SilkConcealState& conceal = state->conceal;
  const int subframe_length = state->subframe_length;
  const int order = state->lpc_order;
  // The newer half of the history moves to the front; the new residual is written behind it.
  std::copy_n(state->ltp_Q16 + length, length, state->ltp_Q16);
  // Changes the stored filter itself, so its resonances flatten further with each lost frame in a
  // row.
  BwExpand(conceal.previous_lpc_Q12, order, kChirp_Q16);
  const int32_t* noise = ChooseNoise(*state, state->excitation_Q10);

  const int row = std::min(state->loss_count, 1);
  const bool after_voiced = state->last_good_signal_type == kSilkVoiced;
  int32_t noise_attenuation_Q15 =
      after_voiced ? kVoicedNoiseAttenuation[row] : kUnvoicedNoiseAttenuation[row];
  int16_t random_scale = conceal.random_scale_Q14;
  // SilkConceal counts the loss after this call, so 0 is the first lost frame. Later ones go on
  // from the saved scale.
  if (state->loss_count == 0) {
    random_scale = 16384;
    if (after_voiced) {
      int32_t noise_share = 16384;
      for (const int16_t tap : conceal.ltp_Q14) noise_share -= tap;
      // What the pitch part leaves over, but at least 0.2: a tap of 11469 leaves 4915, and a scale
      // of 15565 makes that 4669.
      random_scale = static_cast<int16_t>(
          SMULBB(std::max(3277, noise_share), conceal.previous_ltp_scale_Q14) >> 14);
    } else {
      // A filter with a high gain needs less noise.
      int32_t inverse_gain_Q30 = 0;
      LpcInversePredGain(&inverse_gain_Q30, conceal.previous_lpc_Q12, order);
      // The upper limit becomes 1.0 in Q30, so an inverse gain of 1/8 or more keeps the
      // attenuation of 32440. At 1/256 or less it drops to 1013.
      inverse_gain_Q30 = Limit(inverse_gain_Q30, 1 << 22, 1 << 27) << 3;
      noise_attenuation_Q15 = SMULWB(inverse_gain_Q30, noise_attenuation_Q15) >> 14;
    }
  }

  int32_t seed = conceal.seed;
  int lag = RSHIFT_ROUND(conceal.pitch_lag_Q8, 8);
  int32_t residual[kSilkMaxFrame];
  for (int k = 0; k < 4; ++k) {
    for (int i = k * subframe_length; i < (k + 1) * subframe_length; ++i) {
      seed = RAND(seed);
      // Centres the five taps on the lag.
      const int past = length + i - lag + 2;
      int32_t prediction_Q14 = 0;
      for (int j = 0; j < 5; ++j) {
        // Only the lags of a fresh state reach past the end.
        if (past - j < 2 * kSilkMaxFrame) {
          prediction_Q14 += SMULWB(state->ltp_Q16[past - j], conceal.ltp_Q14[j]);
        }
      }
      // Both parts are in Q10 here.
      residual[i] = (SMULWB(noise[(seed >> 25) & (kNoiseTable - 1)], random_scale) << 2) +
                    RSHIFT_ROUND(prediction_Q14, 4);
      // Written back in Q16 at once, because a lag shorter than the frame reads samples made
      // earlier in this loop.
      state->ltp_Q16[length + i] = residual[i] << 6;
    }
    for (int16_t& tap : conceal.ltp_Q14) {
      tap = static_cast<int16_t>(SMULBB(kPitchAttenuation[row], tap) >> 15);
    }
    random_scale = static_cast<int16_t>(SMULBB(random_scale, noise_attenuation_Q15) >> 15);
    // Lets the lag grow slowly up to 18 ms: 80 samples are 20480 in Q8, plus 204 gives 20684,
    // which rounds to 81.
    conceal.pitch_lag_Q8 =
        std::min(conceal.pitch_lag_Q8 + SMULWB(conceal.pitch_lag_Q8, kPitchDrift_Q16),
                 (kMaxPitchLagMs * state->fs_kHz) << 8);
    lag = RSHIFT_ROUND(conceal.pitch_lag_Q8, 8);
  }

  int32_t synthesis[kSilkMaxFrame];
  for (int first = 0; first < length; first += subframe_length) {
    SilkShortTermSynthesis(synthesis + first, residual + first, conceal.previous_lpc_Q12,
                           state->lpc_Q14, subframe_length, order);
    // The end of this subframe's output is the filter history of the next.
    std::copy_n(state->lpc_Q14 + subframe_length, kSilkMaxOrder, state->lpc_Q14);
  }
  for (int i = 0; i < length; ++i) {
    out[i] = SAT16(RSHIFT_ROUND(SMULWW(synthesis[i], conceal.previous_gains_Q16[3]), 10));
  }
  conceal.seed = seed;
  conceal.random_scale_Q14 = random_scale;
  std::fill_n(params->pitch_lags, 4, lag);
}

}  // namespace

void SilkConcealReset(SilkDecoderState* state) {
  // Less than a sample long in Q8, so that nothing is repeated before the first good frame.
  state->conceal.pitch_lag_Q8 = state->frame_length >> 1;
}

void SilkConceal(SilkDecoderState* state, SilkFrameParams* params, int16_t* out, int length,
                 bool lost) {
  // The stored lag counts samples, so it means nothing at another rate.
  if (state->fs_kHz != state->conceal.fs_kHz) {
    SilkConcealReset(state);
    state->conceal.fs_kHz = state->fs_kHz;
  }
  if (lost) {
    ConcealFrame(state, params, out, length);
    ++state->loss_count;
  } else {
    Update(state, *params);
  }
}

void SilkConcealGlue(SilkDecoderState* state, int16_t* out, int length) {
  SilkConcealState& conceal = state->conceal;
  if (state->loss_count != 0) {
    // Overwritten by each lost frame, so the last one before the good frame counts.
    SumSqrShift(&conceal.energy, &conceal.energy_shift, out, length);
    conceal.last_frame_lost = 1;
    return;
  }
  if (conceal.last_frame_lost == 0) return;
  conceal.last_frame_lost = 0;

  int32_t energy;
  int shift;
  SumSqrShift(&energy, &shift, out, length);
  int32_t concealed = conceal.energy;
  // Brings both energies to the larger of the two shifts before they are compared.
  if (shift > conceal.energy_shift) {
    concealed = ShiftRightW32(concealed, shift - conceal.energy_shift);
  } else {
    energy = ShiftRightW32(energy, conceal.energy_shift - shift);
  }
  if (energy <= concealed) return;

  // The two shifts add up to 24 bits, so the ratio is in Q24 and its root in Q12. A quarter of the
  // energy gives about 2048, half the amplitude.
  const int headroom = Clz32(static_cast<uint32_t>(concealed)) - 1;
  concealed <<= headroom;
  energy >>= std::max(24 - headroom, 0);
  int32_t gain_Q12 = SqrtApprox(concealed / std::max(energy, 1));
  // From 2048 over 320 samples the slope is 6, which ends at 3968; the minimum below keeps the
  // gain from passing 4096, which is 1.0.
  const int32_t slope = (4096 - gain_Q12) / length;
  for (int i = 0; i < length; ++i) {
    out[i] = static_cast<int16_t>((gain_Q12 * out[i]) >> 12);
    gain_Q12 = std::min(gain_Q12 + slope, 4096);
  }
}

}  // namespace OrvanRTC
