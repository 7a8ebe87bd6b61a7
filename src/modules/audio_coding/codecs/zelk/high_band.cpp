/*
 * Describes the upper band by an envelope index and four gains, and rebuilds it from the core's
 * excitation. ZelkSplitBands has to run first for a frame, because ZelkHighBandEncode takes the
 * upper band from the history it fills. There each subframe's prediction residual is measured
 * against the core's excitation level. ZelkHighBandDecode reads the same fields in the same order,
 * scales the core's excitation and runs it through the inverse filter, so the core must have
 * decoded the frame already.
 */
#include "modules/audio_coding/codecs/zelk/high_band.h"

#include <speex/speex_bits.h>

#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kOrder = kZelkEnvelopeOrder;
constexpr int kMaxSubframe = kZelkMaxBandFrame / 4;

// How much louder the band's prediction error is than the core's excitation. Not sorted.
constexpr int32_t kZelkHighBandGains_Q25[32] = {
    1658512, 20420062, 130903, 306259, 722400, 4232516, 47979,    32866,
    1092502, 7686421,  82110,  198188, 469653, 2582819, 168138,   12105,
    1342746, 11515571, 104581, 247503, 584032, 3282283, 39081,    26346,
    889628,  5581630,  63974,  151479, 378029, 2060202, 66201120, 11170};

// The core's excitation is quieter than the band it stands in for by this.
constexpr int32_t kExcitationScale_Q6 = -45;

// The predictor's sum over the 8 samples before x.
int64_t Predict(const int16_t* a_Q12, const int16_t* x) {
  int64_t sum_Q12 = 0;
  for (int k = 0; k < kOrder; ++k) sum_Q12 += a_Q12[k] * x[-1 - k];
  return sum_Q12;
}

// How much louder the residual of a subframe is than the core's excitation.
int32_t MeasureGain_Q25(const int16_t* residual, int length, int32_t excitation_level_Q15) {
  const int64_t energy = InnerProduct64(residual, residual, length);
  const int64_t mean_Q12 = energy * Inverse32VarQ(length, 12) + 41;  // + 0.01
  // The root turns Q12 into Q6. 2^24 over a Q15 level is Q9, so the product is the ratio in Q15;
  // the decoder applies it to a Q10 excitation, and 15 + 10 makes the Q25. The 327 keeps the
  // divisor above 0 in silence.
  const int64_t level_Q6 = int64_t{SquareRoot(static_cast<uint64_t>(mean_Q12))} + 1;
  // 327 is 0.01 in Q15.
  return SaturateToInt32(Inverse32VarQ(excitation_level_Q15 + 327, 24) * level_Q6);
}

// Replaces the gain by the nearest of the 32 and returns its index.
int ZelkGainQuantize(int32_t* gain_Q25) {
  // The table is unsorted, so the whole of it is searched. A gain of 1000000 becomes 1092502,
  // index 8: it is 92502 away, while 889628 is 110372 away.
  int nearest = 0;
  int64_t smallest = INT64_MAX;
  for (int i = 0; i < 32; ++i) {
    const int64_t difference = int64_t{*gain_Q25} - kZelkHighBandGains_Q25[i];
    if (difference * difference < smallest) {
      smallest = difference * difference;
      nearest = i;
    }
  }
  *gain_Q25 = kZelkHighBandGains_Q25[nearest];
  return nearest;
}

}  // namespace

// Does not check the index, which must be 0 to 31; the decoder's 5-bit read guarantees that.
int32_t ZelkGainLookup(int index) { return kZelkHighBandGains_Q25[index]; }

void ZelkHighBandResidual(int16_t* residual, const int16_t* a_Q12, const int16_t* x, int length) {
  std::fill_n(residual, kOrder, int16_t{0});
  for (int n = kOrder; n < length; ++n) {
    residual[n] = SaturateToInt16((4096 * int64_t{x[n]} - Predict(a_Q12, x + n)) >> 12);
  }
}

void ZelkHighBandSynthesis(int16_t* out, const int16_t* excitation, int16_t* history,
                           const int16_t* a_Q12, int length) {
  // Past outputs sit directly in front of the new ones, so the first sample needs no special case.
  // A length above kMaxSubframe would overrun y.
  int16_t y[kOrder + kMaxSubframe];
  std::copy_n(history, kOrder, y);
  for (int n = 0; n < length; ++n) {
    int16_t* const newest = y + kOrder + n;
    *newest = SaturateToInt16((4096 * int64_t{excitation[n]} + Predict(a_Q12, newest)) >> 12);
  }
  std::copy_n(y + kOrder, length, out);
  std::copy_n(y + length, kOrder, history);
}

void ZelkSplitBands(ZelkHighBandEncoder* state, const int16_t* input, int16_t* low) {
  const int band = state->frame_length / 2;
  const int kept = band / 4 + band;
  // With 320 input samples, band is 160 and kept is 200: samples 160 to 359 move to the front, and
  // the new band lands at 200 to 359.
  std::copy_n(state->history + band, kept, state->history);
  ZelkQmfSplit(&state->split, input, state->frame_length, low, state->history + kept);
}

void ZelkHighBandEncode(const ZelkHighBandEncoder& state, const int32_t excitation_levels_Q15[4],
                        SpeexBits* bits) {
  const int band = state.frame_length / 2;
  const int subframe = band / 4;
  const int16_t* const x = state.history + band;
  int32_t nlsf_Q15[kOrder];
  ZelkEnvelopeAnalysis(nlsf_Q15, x - kOrder, subframe);
  speex_bits_pack(bits, ZelkEnvelopeQuantize(nlsf_Q15), 12);

  int16_t a_Q12[kOrder];
  Nlsf2AStable(a_Q12, nlsf_Q15, kOrder);
  for (int i = 0; i < 4; ++i) {
    int16_t residual[kMaxSubframe];
    ZelkHighBandResidual(residual, a_Q12, x + i * subframe, subframe);
    int32_t gain_Q25 = MeasureGain_Q25(residual, subframe, excitation_levels_Q15[i]);
    speex_bits_pack(bits, ZelkGainQuantize(&gain_Q25), 5);
  }
}

void ZelkHighBandDecode(ZelkHighBandDecoder* state, const SilkDecoderState& core, SpeexBits* bits,
                        int16_t* high) {
  int32_t gains_Q25[4];
  if (bits != nullptr) {
    ZelkEnvelopeLookup(state->previous_nlsf_Q15, speex_bits_unpack_unsigned(bits, 12));
    for (int32_t& gain_Q25 : gains_Q25) {
      gain_Q25 = ZelkGainLookup(speex_bits_unpack_unsigned(bits, 5));
    }
    state->last_gain_Q25 = gains_Q25[3];
  } else {
    // The envelope in previous_nlsf_Q15 is not touched either, so a lost frame repeats both it and
    // the last subframe's gain.
    std::fill_n(gains_Q25, 4, state->last_gain_Q25);
  }

  const int band = state->frame_length / 2;
  const int subframe = band / 4;
  int16_t a_Q12[kOrder];
  Nlsf2AStable(a_Q12, state->previous_nlsf_Q15, kOrder);
  for (int i = 0; i < 4; ++i) {
    int16_t excitation[kMaxSubframe];
    // Stretches the core's frame over the band: with 160 core samples for a band of 320, position
    // 101 reads sample 50.
    for (int j = 0; j < subframe; ++j) {
      // At low bit rates the core's own rate is below the band's.
      const int source = (i * subframe + j) * core.frame_length / band;
      // An excitation of 1024 at a gain of 1342746 gives 40; -45/64 of that rounds down to -29.
      const int64_t scaled = (SAT16(core.excitation_Q10[source]) * int64_t{gains_Q25[i]}) >> 25;
      excitation[j] = SaturateToInt16((scaled * kExcitationScale_Q6) >> 6);
    }
    // The filter memory carries on across subframes, frames and losses, so the filter does not
    // restart at a boundary.
    ZelkHighBandSynthesis(high + i * subframe, excitation, state->synthesis, a_Q12, subframe);
  }
}

}  // namespace OrvanRTC
