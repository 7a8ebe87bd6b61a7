/*
 * Turns excitation into speech by running it through 1 / A(z) and a postfilter, and holds noise
 * back by half a frame. SynthesiseVoiced glides from the older LSP set to the newer one in
 * 20-sample segments, while SynthesiseUnvoiced uses one set per 80-sample half. The coefficients
 * from LspToFilter serve twice, in RunSynthesis and in the postfilter segment. A path carries the
 * last ten outputs and the postfilter state into the next frame, so the two signals need separate
 * paths and frames must come in order.
 */
#include "modules/audio_coding/codecs/hvxc/lpc_synthesis.h"

#include <algorithm>

#include "common/numbers.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/frame_format.h"

namespace OrvanRTC {
namespace {

// Coefficients 1..10 of A(z).
void LspToFilter(const float* lsp, float* a) {
  float shifted_lsp[kHvxcOrder + 1];
  float alpha[kHvxcOrder + 1];
  // hvxc_lsp_to_lpc counts from 1, so element 0 stays unused. Its alpha_k have the opposite sign
  // of the coefficients of A(z).
  std::copy_n(lsp, kHvxcOrder, shifted_lsp + 1);
  hvxc_lsp_to_lpc(shifted_lsp, alpha);
  for (int k = 0; k < kHvxcOrder; ++k) a[k] = -alpha[k + 1];
}

// Filters through 1 / A(z).
void RunSynthesis(const float* a, int count, float* memory, float* samples) {
  float outputs[kHvxcOrder + kHvxcFrameSamples];
  // The old outputs, oldest first, sit in front of the new ones, so the recursion can look back
  // ten samples from n = 0 without a special case.
  std::copy_n(memory, kHvxcOrder, outputs);
  for (int n = 0; n < count; ++n) {
    float sum = samples[n];
    for (int k = kHvxcOrder - 1; k >= 0; --k) sum -= a[k] * outputs[kHvxcOrder + n - 1 - k];
    outputs[kHvxcOrder + n] = sum;
  }
  std::copy_n(outputs + kHvxcOrder, count, samples);
  std::copy_n(outputs + count, kHvxcOrder, memory);
}

}  // namespace

void SynthesiseVoiced(const HvxcVoicingPair& voicing, const HvxcLspPair& lsps, int32_t rate_mode,
                      HvxcSynthesisPath* path, float* samples) {
  constexpr int kSegments = 8;
  constexpr int kLength = kHvxcFrameSamples / kSegments;
  const bool silent = voicing.older_vuv == 0 && voicing.newer_vuv == 0;
  const bool base = rate_mode == kHvxcRate2000;
  HvxcPostfilterSegment segments[kSegments];
  for (int s = 0; s < kSegments; ++s) {
    float a[kHvxcOrder] = {};  // as the flat LSP set gives it
    if (!silent) {
      // Weight of the newer set at the middle of the segment: 1/16 for the first, 15/16 for the
      // last.
      const float weight = static_cast<float>(2 * s + 1) / (2 * kSegments);
      float lsp[kHvxcOrder];
      for (int i = 0; i < kHvxcOrder; ++i) {
        lsp[i] = weight * lsps.newer[i] + (1 - weight) * lsps.older[i];
      }
      LspToFilter(lsp, a);
    }
    // With a all zero the samples pass unchanged, but the memory still follows them, ready for the
    // next voiced frame.
    RunSynthesis(a, kLength, path->outputs, samples + s * kLength);
    const float tilt = base ? 0.3f * a[0] - 0.1f : 0.15f * a[0];
    segments[s] = MakePostfilterSegment(a, std::clamp(tilt, -0.5f, 0.0f), base ? 0.4f : 0.5f,
                                        base ? 0.9f : 0.8f);
  }
  FlushDenormals(path->outputs, kHvxcOrder);
  RunPostfilter(segments, kSegments, 40, &path->postfilter, samples);
}

void SynthesiseUnvoiced(const HvxcLspPair& lsps, HvxcSynthesisPath* path, float* samples) {
  constexpr int kLength = kHvxcFrameSamples / 2;
  HvxcPostfilterSegment segments[2];
  for (int half = 0; half < 2; ++half) {
    float a[kHvxcOrder];
    LspToFilter(half == 0 ? lsps.older : lsps.newer, a);
    RunSynthesis(a, kLength, path->outputs, samples + half * kLength);
    segments[half] = MakePostfilterSegment(a, -0.1f, 0.5f, 0.8f);
  }
  FlushDenormals(path->outputs, kHvxcOrder);
  RunPostfilter(segments, 2, 20, &path->postfilter, samples);
}

void DelayNoise(const HvxcVoicingPair& voicing, const float* noise, float* delay_line,
                float* delayed) {
  constexpr int kRest = kHvxcFrameSamples - kHvxcNoiseDelay;
  std::copy_n(delay_line, kHvxcNoiseDelay, delayed);
  std::copy_n(noise, kRest, delayed + kHvxcNoiseDelay);
  // The line is refilled before the early return, since the next frame plays these 80 samples
  // whatever the voicing.
  std::copy_n(noise + kRest, kHvxcNoiseDelay, delay_line);
  if (voicing.older_vuv == 0 && voicing.newer_vuv == 0) return;
  for (int n = 0; n < kHvxcFrameSamples; ++n) {
    float weight = 0;
    if (voicing.older_vuv == 0) {  // out by sample 80
      // Full weight up to n = 50, half at n = 65, none from n = 80.
      weight = std::clamp(1 - static_cast<float>(n - 50) / 30, 0.0f, 1.0f);
    } else if (voicing.newer_vuv == 0) {  // in from sample 80 on
      weight = std::clamp(static_cast<float>(n - 79) / 30, 0.0f, 1.0f);
    }
    delayed[n] *= weight;
  }
}

}  // namespace OrvanRTC
