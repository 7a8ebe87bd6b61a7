/*
 * Splits a frame into four bands by halving the spectrum three times, measures each band's energy
 * and compares it with a noise level that adapts from frame to frame. The ratios yield the overall
 * SNR, the tilt, the speech activity and the smoothed band qualities. Filter memories, last
 * subframe energies and noise levels live in the state, so SilkVadInit comes first and frames must
 * follow in order.
 */
#include "modules/audio_coding/codecs/silk/voice_activity.h"

#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {
namespace {

constexpr int kBands = 4;
constexpr int32_t kNoiseBias = 50;
constexpr int32_t kFastStartFrames = 1000;
constexpr int32_t kTiltWeights[kBands] = {30000, 6000, -12000, -12000};

// Splits into a low and a high half band, each at half the rate. low may be in.
void SplitBand(int32_t state[2], const int16_t* in, int16_t* low, int16_t* high, int length) {
  // Even and odd samples pass through separate all-pass sections; their sum is the low band, their
  // difference the high one. Writing low over in works because index i never passes the samples 2
  // * i and 2 * i + 1 just read.
  for (int i = 0; i < length / 2; ++i) {
    int32_t x = in[2 * i] * 1024;
    int32_t y = x - state[0];
    // The coefficient is 41246 / 65536; as that exceeds 16 bits, it is written as 1 - 24290 /
    // 65536.
    int32_t t = SMLAWB(y, y, -24290);
    const int32_t even = state[0] + t;
    state[0] = x + t;
    x = in[2 * i + 1] * 1024;
    y = x - state[1];
    t = SMULWB(y, 10788);
    const int32_t odd = state[1] + t;
    state[1] = x + t;
    low[i] = SAT16(RSHIFT_ROUND(odd + even, 11));
    high[i] = SAT16(RSHIFT_ROUND(odd - even, 11));
  }
}

// First difference of the halved signal.
void RemoveOffset(int16_t* memory, int16_t* band, int length) {
  int16_t previous = *memory;
  for (int i = 0; i < length; ++i) {
    // Halving keeps the difference of two samples within 16 bits.
    const int16_t half = band[i] >> 1;
    band[i] = static_cast<int16_t>(half - previous);
    previous = half;
  }
  *memory = previous;
}

int32_t BandEnergy(int32_t* last_subframe, const int16_t* band, int length) {
  // Starts with the previous frame's last subframe at full weight; this frame's own last one
  // counts half now and fully next time.
  int32_t energy = *last_subframe;
  const int subframe = length / 4;
  for (int s = 0; s < 4; ++s) {
    int32_t sum = 0;
    for (int i = s * subframe; i < (s + 1) * subframe; ++i) {
      // The shift keeps a sum within 32 bits: at most 60 squares of up to 2^24 each.
      const int32_t x = band[i] >> 3;
      sum += x * x;
    }
    energy = AddSaturated(energy, s < 3 ? sum : sum >> 1);
    *last_subframe = sum;
  }
  return energy;
}

void UpdateNoiseLevels(SilkVadState* state, const int32_t* energies) {
  // A floor for the adaptation speed that lets the levels settle quickly at first: 32767 on the
  // first frame, 2978 at counter 160, none from 1000 on.
  const int32_t min_coefficient =
      state->counter < kFastStartFrames ? 32767 / ((state->counter >> 4) + 1) : 0;
  for (int b = 0; b < kBands; ++b) {
    int32_t& level = state->noise_level[b];
    int32_t& inverse_level = state->inverse_noise_level[b];
    // The bias is positive, so the division below never meets a zero.
    const int32_t energy = AddSaturated(energies[b], state->noise_bias[b]);
    const int32_t inverse_energy = INT32_MAX / energy;
    int32_t coefficient_Q16;
    if (energy > level * 8) {
      coefficient_Q16 = 128;
    } else if (energy < level) {
      coefficient_Q16 = 1024;
    } else {
      // Works out to 1024 * level / energy, which joins the two fixed cases: twice the level gives
      // 512, eight times gives 128.
      coefficient_Q16 = SMULWB(SMULWW(inverse_energy, level), 2048);
    }
    coefficient_Q16 = std::max(coefficient_Q16, min_coefficient);
    inverse_level += SMULWB(inverse_energy - inverse_level, coefficient_Q16);
    level = std::min(INT32_MAX / inverse_level, (1 << 24) - 1);
  }
  ++state->counter;
}

// Weak signals are never taken for certain speech.
int32_t ScaleByPower(int32_t activity_Q15, const int32_t* energies, const int32_t* levels) {
  int32_t power = 0;
  for (int b = 0; b < kBands; ++b) power += (b + 1) * ((energies[b] - levels[b]) >> 4);
  if (power <= 0) return activity_Q15 >> 1;
  if (power >= 32768) return activity_Q15;
  // The factor grows from a half to one with the root of the power: 8192 gives (32768 + 16384) /
  // 65536 = 0.75.
  return SMULWB(32768 + SqrtApprox(power << 15), activity_Q15);
}

}  // namespace

void SilkVadInit(SilkVadState* state) {
  *state = {};
  for (int b = 0; b < kBands; ++b) {
    state->noise_bias[b] = kNoiseBias / (b + 1);
    state->noise_level[b] = 100 * state->noise_bias[b];
    state->inverse_noise_level[b] = INT32_MAX / state->noise_level[b];
    state->smoothed_ratio_Q8[b] = 100 * 256;  // 20 dB
  }
  // Makes 32767 / 1 the floor for one frame only; the next count, 16, already halves it.
  state->counter = 15;
}

void SilkVad(SilkVadState* state, const int16_t* input, int frame_length, SilkVadResult* result) {
  int16_t low[kSilkMaxFrame / 2];
  int16_t high[kSilkMaxFrame / 2];
  int32_t energies[kBands];
  const int16_t* in = input;
  int length = frame_length;
  // Takes the highest band first. At 16 kHz the bands are 4-8, 2-4 and 1-2 kHz, and 0-1 kHz is
  // left in low.
  for (int b = kBands - 1; b > 0; --b) {
    SplitBand(state->filter_bank[3 - b], in, low, high, length);
    in = low;
    length /= 2;
    energies[b] = BandEnergy(&state->last_subframe_energy[b], high, length);
  }
  RemoveOffset(&state->high_pass_memory, low, length);
  energies[0] = BandEnergy(&state->last_subframe_energy[0], low, length);
  UpdateNoiseLevels(state, energies);

  int32_t ratios_Q8[kBands];
  int32_t sum_of_squares = 0;
  int32_t tilt = 0;
  for (int b = 0; b < kBands; ++b) {
    const int32_t level = state->noise_level[b];
    const int32_t speech = energies[b] - level;
    if (speech <= 0) {
      // A ratio of 1; such a band adds nothing to the SNR or the tilt.
      ratios_Q8[b] = 256;
      continue;
    }
    // From 2^23 on, energy << 8 would overflow, so the divisor is scaled down instead.
    ratios_Q8[b] =
        energies[b] < 1 << 23 ? (energies[b] << 8) / (level + 1) : energies[b] / ((level >> 8) + 1);
    int32_t snr_Q7 = ApproxLog2(ratios_Q8[b]) - 8 * 128;
    sum_of_squares += SMULBB(snr_Q7, snr_Q7);
    // Quiet bands weigh less in the tilt, though not in the SNR: a speech energy of 2^18 gives 512
    // << 6, a factor of one half.
    if (speech < 1 << 20) snr_Q7 = SMULWB(SqrtApprox(speech) << 6, snr_Q7);
    tilt += SMULWB(kTiltWeights[b], snr_Q7);
  }

  // A doubling of energy is 3 dB, so three times the root mean square of the log2 ratios is in dB.
  result->snr_dB_Q7 = static_cast<int16_t>(3 * SqrtApprox(sum_of_squares / kBands));
  result->tilt_Q15 = (SigmoidQ15(tilt) - 16384) * 2;
  const int32_t activity_Q15 = ScaleByPower(SigmoidQ15(SMULWB(45000, result->snr_dB_Q7) - 128),
                                            energies, state->noise_level);
  result->activity_Q8 = std::min(activity_Q15 >> 7, 255);

  // Qualities follow the signal only during speech: full activity gives a step of about 1/64, half
  // activity a quarter of that.
  const int32_t smoothing_Q16 = SMULWB(4096, SMULWB(activity_Q15, activity_Q15));
  for (int b = 0; b < kBands; ++b) {
    int32_t& smoothed = state->smoothed_ratio_Q8[b];
    smoothed += SMULWB(ratios_Q8[b] - smoothed, smoothing_Q16);
    const int32_t snr_Q7 = 3 * (ApproxLog2(smoothed) - 8 * 128);
    result->quality_Q15[b] = SigmoidQ15((snr_Q7 - 16 * 128) >> 4);
  }
}

}  // namespace OrvanRTC
