/*
 * Builds an output frame from two decoded frames and turns it into 16-bit samples.
 * SelectParameters interpolates between frames of the same kind, voiced or unvoiced, and otherwise
 * takes the nearer one. SynthesiseFrame then adds a voiced and a delayed noise signal, each
 * through its own synthesis path, and runs the sum through four filter sections. The stage holds
 * the last frame's parameters and all signal memories, so it belongs to one stream and its frames
 * must be synthesised in order.
 */
#include "modules/audio_coding/codecs/hvxc/output_frame.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"

namespace OrvanRTC {
namespace {

// Replaces noise by other noise of the same energy.
void SubstituteNoise(HvxcRandomState* random, float* noise) {
  float wanted = 0;
  float drawn = 0;
  float samples[kHvxcFrameSamples];
  for (int i = 0; i < kHvxcFrameSamples; ++i) {
    samples[i] = HvxcRandomGaussian(random);
    wanted += noise[i] * noise[i];
    drawn += samples[i] * samples[i];
  }
  // Amplitude scales with the root of energy: wanted 100 and drawn 25 give 2. Silent noise stays
  // silent, though it still uses up 160 random draws.
  const float scale = drawn > 0 ? std::sqrt(wanted / drawn) : 0;
  for (int i = 0; i < kHvxcFrameSamples; ++i) noise[i] = samples[i] * scale;
}

void Blend(const float* older, const float* newer, float position, int count, float* output) {
  for (int i = 0; i < count; ++i) output[i] = (1 - position) * older[i] + position * newer[i];
}

float BlendPitch(float older, float newer, float position) {
  const float ratio = older / newer;
  // Pitches this close are taken as one moving pitch: 40 and 50 at position 0.25 give 42.5. For a
  // larger jump, such as 40 to 80, a mean would match neither frame, so the nearer one is taken.
  if (0.57f < ratio && ratio < 1.75f) return position * newer + (1 - position) * older;
  return position < 0.5f ? older : newer;
}

void CopySpeech(const HvxcDecodedFrame& frame, HvxcOutputParameters* parameters) {
  parameters->vuv = frame.vuv;
  parameters->pitch = frame.vuv == 0 ? kHvxcUnvoicedPitch : frame.pitch;
  std::copy_n(frame.amplitudes, kHvxcHarmonics, parameters->amplitudes);
  std::copy_n(frame.lsp, kHvxcOrder, parameters->lsp);
}

// y[n] = b0 x[n] + b1 x[n-1] + b2 x[n-2] - a1 y[n-1] - a2 y[n-2]; the gain is outside the
// recursion.
struct Section {
  double b0, b1, b2, a1, a2, gain;
};
// Applied in this order to the summed signal. The two middle sections have their zeros on the unit
// circle close to 0 Hz, and the last has a double zero at half the sampling rate.
const Section kSections[4] = {
    {1, 0.551543, 0.1521, 0.89, 0.198025, 1.226},
    {1, -1.998066423746901, 1, -1.962822436245804, 0.9684991816600951, 1},
    {1, -1.999633313803449, 1, -1.858097918647416, 0.8654599838007603, 1},
    {1, 2, 1, 1.463578484039075, 0.6084, 0.768}};  // a1 = -1.56 cos(2 pi 3550 / 8000)

void RunSection(const Section& section, double* memory, float* samples) {
  double x1 = memory[0], x2 = memory[1], y1 = memory[2], y2 = memory[3];
  for (int n = 0; n < kHvxcFrameSamples; ++n) {
    const double x = samples[n];
    const double y =
        section.b0 * x + section.b1 * x1 + section.b2 * x2 - section.a1 * y1 - section.a2 * y2;
    x2 = x1;
    x1 = x;
    y2 = y1;
    y1 = y;
    samples[n] = static_cast<float>(section.gain * y);
  }
  memory[0] = x1, memory[1] = x2, memory[2] = y1, memory[3] = y2;
  FlushDenormals(memory, 4);
}

// The newer values of the last output frame become the older ones.
void ShiftPairs(const HvxcOutputParameters& parameters, HvxcOutputStage* stage) {
  if (stage->started) {
    stage->voicing.older_vuv = stage->voicing.newer_vuv;
    stage->voicing.older_pitch = stage->voicing.newer_pitch;
    std::copy_n(stage->lsps.newer, kHvxcOrder, stage->lsps.older);
  } else {
    // The first frame has no predecessor and serves as its own, so that it starts without a
    // transition.
    stage->voicing.older_vuv = parameters.vuv;
    stage->voicing.older_pitch = parameters.pitch;
    std::copy_n(parameters.lsp, kHvxcOrder, stage->lsps.older);
    stage->started = true;
  }
  stage->voicing.newer_vuv = parameters.vuv;
  stage->voicing.newer_pitch = parameters.pitch;
  std::copy_n(parameters.lsp, kHvxcOrder, stage->lsps.newer);
}

}  // namespace

void SelectParameters(const HvxcDecodedFrame& older, const HvxcDecodedFrame& newer, float position,
                      int32_t rate_mode, HvxcRandomState* random,
                      HvxcOutputParameters* parameters) {
  const bool alike = (older.vuv != 0) == (newer.vuv != 0);
  CopySpeech(position < 0.5f ? older : newer, parameters);
  std::fill_n(parameters->noise, kHvxcFrameSamples, 0.0f);
  if (alike) Blend(older.lsp, newer.lsp, position, kHvxcOrder, parameters->lsp);
  if (alike && newer.vuv != 0) {
    const float vuv =
        position * static_cast<float>(newer.vuv) + (1 - position) * static_cast<float>(older.vuv);
    // Rounds a mixed voicing degree up: 1 and 2 at position 0.5 give 1.5 and so 2. Two voiced
    // frames cannot give 0.
    parameters->vuv = vuv > 2 ? 3 : vuv > 1 ? 2 : 1;
    parameters->pitch = BlendPitch(older.pitch, newer.pitch, position);
    Blend(older.amplitudes, newer.amplitudes, position, kHvxcHarmonics, parameters->amplitudes);
  }
  if (parameters->vuv != 0) return;

  float noise[2 * kHvxcFrameSamples];
  // At position 1 the older half stays unset, which is fine because start is then 160 and the copy
  // reads the newer half alone.
  if (position < 1) DecodeNoiseExcitation(older, rate_mode, noise);
  DecodeNoiseExcitation(newer, rate_mode, noise + kHvxcFrameSamples);
  int start = position < 0.5f ? 0 : kHvxcFrameSamples;
  // Slides a window over both frames: position 0.25 starts at 40 and takes 120 older and 40 newer
  // samples. For unlike frames the window covers the nearer one, which is the unvoiced one here.
  if (alike) start = static_cast<int>(kHvxcFrameSamples * position);
  std::copy_n(noise + start, kHvxcFrameSamples, parameters->noise);
  // Output frames at in-between positions can cut overlapping stretches from the same decoded
  // noise. Fresh noise of equal energy keeps them from repeating a waveform.
  if (position < 1) SubstituteNoise(random, parameters->noise);
}

void SynthesiseFrame(const HvxcOutputParameters& parameters, int32_t rate_mode,
                     HvxcRandomState* random, HvxcOutputStage* stage, int16_t* output) {
  // Comes first, as the steps below read the voicing and LSP pairs of this frame from the stage.
  ShiftPairs(parameters, stage);

  float voiced[kHvxcFrameSamples];
  IPC_vExt_fft(stage->voicing, parameters.amplitudes, rate_mode, random, &stage->voiced_excitation,
               voiced);
  AddHarmonicNoise(stage->voicing, parameters.amplitudes, rate_mode, random,
                   &stage->voiced_excitation, voiced);
  SynthesiseVoiced(stage->voicing, stage->lsps, rate_mode, &stage->voiced, voiced);

  float unvoiced[kHvxcFrameSamples];
  DelayNoise(stage->voicing, parameters.noise, stage->delayed_noise, unvoiced);
  // Both paths run in every frame, even on silence, so that their filters ring out and their
  // memories stay current.
  SynthesiseUnvoiced(stage->lsps, &stage->unvoiced, unvoiced);

  for (int n = 0; n < kHvxcFrameSamples; ++n) voiced[n] += unvoiced[n];
  for (int s = 0; s < 4; ++s) RunSection(kSections[s], stage->filter_memories[s], voiced);
  for (int n = 0; n < kHvxcFrameSamples; ++n) {
    output[n] = FloatToInt16(std::clamp(voiced[n], -32767.0f, 32767.0f));
  }
}

}  // namespace OrvanRTC
