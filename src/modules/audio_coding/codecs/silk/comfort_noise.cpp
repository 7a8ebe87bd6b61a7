// The background that concealed frames are mixed with.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/concealment.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"

namespace OrvanRTC {
namespace {

// About a quarter of the distance to the new value, once for each learned frame.
constexpr int32_t kNlsfSmoothing_Q16 = 16348;
// About 7% of the distance, for each of the four subframes.
constexpr int32_t kGainSmoothing_Q16 = 4634;
constexpr int32_t kFirstSeed = 3176576;

void Learn(SilkDecoderState* state, const SilkFrameParams& params) {
  SilkComfortNoiseState& noise = state->comfort_noise;
  for (int i = 0; i < state->lpc_order; ++i) {
    noise.smoothed_nlsf_Q15[i] +=
        SMULWB(state->previous_nlsf_Q15[i] - noise.smoothed_nlsf_Q15[i], kNlsfSmoothing_Q16);
  }
  int loudest = 0;
  int32_t largest_gain = 0;
  for (int k = 0; k < 4; ++k) {
    if (params.gains_Q16[k] > largest_gain) {
      largest_gain = params.gains_Q16[k];
      loudest = k;
    }
  }
  const int length = state->subframe_length;
  // Makes room for one subframe at the front, so the newest excitation comes first. The ranges
  // overlap upwards, which is why the copy runs backward.
  std::copy_backward(noise.excitation_Q10, noise.excitation_Q10 + 3 * length,
                     noise.excitation_Q10 + 4 * length);
  std::copy_n(state->excitation_Q10 + loudest * length, length, noise.excitation_Q10);
  for (const int32_t gain : params.gains_Q16) {
    noise.smoothed_gain_Q16 += SMULWB(gain - noise.smoothed_gain_Q16, kGainSmoothing_Q16);
  }
}

void Play(SilkDecoderState* state, int16_t* out, int length) {
  SilkComfortNoiseState& noise = state->comfort_noise;
  const int order = state->lpc_order;
  int16_t lpc_Q12[kSilkMaxOrder];
  Nlsf2AStable(lpc_Q12, noise.smoothed_nlsf_Q15, order);
  // Ends as a run of one bits no larger than length: 160 gives 127, so the first 128 values are
  // drawn from. The & also makes an index of a negative shifted seed.
  int mask = 255;
  while (mask > length) mask >>= 1;

  for (int i = 0; i < length; ++i) {
    noise.seed = RAND(noise.seed);
    const int32_t excitation = noise.excitation_Q10[(noise.seed >> 24) & mask];
    const int32_t x = SAT16(RSHIFT_ROUND(SMULWW(excitation, noise.smoothed_gain_Q16), 10));
    int32_t prediction = 0;
    for (int j = 0; j < order; ++j) {
      prediction += SMULWB(noise.synthesis[order - 1 - j], lpc_Q12[j]);
    }
    // The prediction is in Q10, from Q14 history and Q12 coefficients; 1024 brings x there too.
    const int32_t y = AddSaturated(prediction, x * 1024);
    std::copy(noise.synthesis + 1, noise.synthesis + order, noise.synthesis);
    // Limited to 28 bits with sign, so that the shift from Q10 to Q14 cannot overflow.
    noise.synthesis[order - 1] = Limit(y, -(1 << 27), (1 << 27) - 1) << 4;
    out[i] = SAT16(out[i] + SAT16(RSHIFT_ROUND(y, 10)));
  }
}

}  // namespace

void SilkComfortNoiseReset(SilkDecoderState* state) {
  SilkComfortNoiseState& noise = state->comfort_noise;
  // Even spacing stands for a flat spectrum: order 10 gives 2978, 5956 and so on up to 29780.
  const int32_t spacing = 32767 / (state->lpc_order + 1);
  for (int i = 0; i < state->lpc_order; ++i) noise.smoothed_nlsf_Q15[i] = (i + 1) * spacing;
  // With no gain the noise gets no excitation until a frame has been learned.
  noise.smoothed_gain_Q16 = 0;
  noise.seed = kFirstSeed;
}

void SilkComfortNoise(SilkDecoderState* state, const SilkFrameParams& params, int16_t* out,
                      int length) {
  SilkComfortNoiseState& noise = state->comfort_noise;
  // The smoothed values belong to the old rate and its filter order.
  if (state->fs_kHz != noise.fs_kHz) {
    SilkComfortNoiseReset(state);
    noise.fs_kHz = state->fs_kHz;
  }
  // SilkConceal raises loss_count, so it has to run first; otherwise the first lost frame would
  // still count as good here.
  if (state->loss_count == 0 && state->vad_flag == 0) Learn(state, params);
  if (state->loss_count != 0) {
    Play(state, out, length);
  } else {
    // Clears the filter memory, so the noise of the next loss does not start with the tail of the
    // last.
    std::fill_n(noise.synthesis, state->lpc_order, 0);
  }
}

}  // namespace OrvanRTC
