/*
 * Turns the indices of a received frame into speech parameters and keeps the last two results as
 * older and newer. DecodeParameters unpacks a frame, shifts newer to older and then decodes LSPs,
 * pitch and envelope, or repeats the last frame if this one is bad. previous_lsp and
 * previous_level link frames together, so InitParameterDecoder must run first and frames must be
 * decoded in order. Noise stays in index form until DecodeNoiseExcitation expands it.
 */
#include "modules/audio_coding/codecs/hvxc/parameter_decoder.h"

#include <algorithm>
#include <cmath>

#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/tables.h"

namespace OrvanRTC {
namespace {

// Adds codeword `index`, or subtracts codeword `index` - kRows.
template <int kRows>
void AddSigned(const float (&codewords)[kRows][5], int32_t index, float* values) {
  // The sign is folded into the index, as AddNearest makes it: with 8 rows, index 10 subtracts
  // codeword 2.
  const float sign = index < kRows ? 1.0f : -1.0f;
  for (int i = 0; i < 5; ++i) values[i] += sign * codewords[index % kRows][i];
}

// 0..1 scale.
void DecodeLsps(const int32_t* indices, const float* previous, float* lsp) {
  std::copy_n(kHvxcTables.lsp_stage1_table[indices[0]], kHvxcOrder, lsp);
  const bool predicted = indices[3] != 0;
  if (predicted) {
    for (int i = 0; i < kHvxcOrder; ++i) {
      // A previous value of 0.5 and a table value of 0.4 give 0.35 + 0.12 = 0.47.
      lsp[i] = kLspPrediction * previous[i] + (1 - kLspPrediction) * lsp[i];
    }
  }
  const HvxcLspSplitTable& second =
      predicted ? kHvxcTables.lsp_stage2_pred_table : kHvxcTables.lsp_stage2_table;
  AddSigned(second.lower, indices[1], lsp);
  AddSigned(second.upper, indices[2], lsp + 5);
  lsp_stabilize(lsp, kLspMinSpacing, kHvxcOrder);
}

// What the 4000 bit/s layer adds to harmonics 1..14.
void AddEnvelopeEnhancement(const int32_t* indices, int harmonics, float* amplitudes) {
  float vector[14];
  std::copy_n(kHvxcTables.envelope_enhancement_table1[indices[0]], 2, vector);
  std::copy_n(kHvxcTables.envelope_enhancement_table2[indices[1]], 4, vector + 2);
  std::copy_n(kHvxcTables.envelope_enhancement_table3[indices[2]], 4, vector + 6);
  std::copy_n(kHvxcTables.envelope_enhancement_table4[indices[3]], 4, vector + 10);
  // The four tables fill 2 + 4 + 4 + 4 values. vector[0] belongs to harmonic 1, and values beyond
  // the last harmonic are dropped.
  for (int i = 0; i < std::min(14, harmonics); ++i) amplitudes[i + 1] += vector[i];
}

void DecodeEnvelope(const HvxcFrameIndices& indices, int32_t rate_mode, float* previous_level,
                    HvxcDecodedFrame* frame) {
  std::fill_n(frame->amplitudes, kHvxcHarmonics, 0.0f);
  float envelope[kHvxcEnvelopePoints + 1] = {};
  float energy = 0;
  if (frame->vuv != 0) {
    const float* shape0 = kHvxcTables.envelope_shape_table[0][indices.envelope_shape[0]];
    const float* shape1 = kHvxcTables.envelope_shape_table[1][indices.envelope_shape[1]];
    const float gain = kHvxcTables.envelope_gain_table[indices.envelope_gain];
    for (int i = 0; i < kHvxcEnvelopePoints; ++i) {
      const float value = std::max(0.0f, (shape0[i] + shape1[i]) * gain);
      envelope[i + 1] = value;
      energy += value * value;
    }
  }
  // An unvoiced frame has no energy, so its level is 0 and it leaves here with all amplitudes
  // zero.
  const float level = std::sqrt(energy / kHvxcEnvelopePoints);
  // Mutes a faint envelope, and also a soft start: after level 0 a level of 2 averages 1 and is
  // muted, while 3 averages 1.5 and passes. The level is stored even for a muted frame, so the
  // next one can pass.
  const bool muted = level < 1.0f || 0.5f * (*previous_level + level) < 1.4f;
  *previous_level = level;
  if (muted) return;

  // The number of harmonics grows with the pitch value: 8 gives 3 and 147 gives 69.
  const int harmonics = static_cast<int>(0.5f * (frame->pitch * 0.95f));
  dimension_convert(envelope, kHvxcEnvelopePoints, kHvxcEnvelopeStep,
                    HvxcHarmonicStep(frame->pitch), frame->amplitudes, harmonics);
  if (rate_mode != kHvxcRate2000) {
    AddEnvelopeEnhancement(indices.envelope_enhancement, harmonics, frame->amplitudes);
  }
  frame->amplitudes[0] = 0;
}

// Keeps voicing, pitch and envelope. The base noise is repeated; its enhancement is the received
// one, and the LSPs lose theirs.
void RepeatFrame(const HvxcFrameIndices& indices, HvxcParameterDecoder* decoder) {
  HvxcDecodedFrame* frame = &decoder->newer;
  // previous_lsp is the last good vector before enhancement. Neither it nor previous_level changes
  // here, so the next good frame predicts from the last good one.
  for (int i = 0; i < kHvxcOrder; ++i) frame->lsp[i] = decoder->previous_lsp[i] / 2;
  std::copy_n(indices.noise.enhancement_shape, 4, frame->noise.enhancement_shape);
  std::copy_n(indices.noise.enhancement_gain, 4, frame->noise.enhancement_gain);
}

}  // namespace

void InitParameterDecoder(HvxcParameterDecoder* decoder) {
  *decoder = {};
  lsp_set_flat(decoder->previous_lsp);
  for (int i = 0; i < kHvxcOrder; ++i) decoder->newer.lsp[i] = decoder->previous_lsp[i] / 2;
  // Both frames start out equal, so interpolation before the first real frame has valid LSPs on
  // either side.
  decoder->older = decoder->newer;
}

void DecodeParameters(const uint8_t* frame, int32_t rate_mode, float pitch_scale, bool bad_frame,
                      HvxcParameterDecoder* decoder) {
  HvxcFrameIndices indices;
  UnpackFrame(frame, rate_mode, &indices);
  // Must come before newer is overwritten, and also before the bad-frame return, so that a
  // repeated frame moves time on as well.
  decoder->older = decoder->newer;
  if (bad_frame) return RepeatFrame(indices, decoder);

  float lsp[kHvxcOrder];
  DecodeLsps(indices.lsp, decoder->previous_lsp, lsp);
  // Stored before the enhancement, since the base layer is predicted from base vectors. Storing
  // the enhanced vector would make later predicted frames drift from the encoder.
  std::copy_n(lsp, kHvxcOrder, decoder->previous_lsp);
  if (rate_mode != kHvxcRate2000) {
    lsp_add_enhancement(lsp, kHvxcTables.lsp_enhancement_table[indices.lsp[4]]);
  }

  HvxcDecodedFrame* newer = &decoder->newer;
  // From the 0..1 scale of quantisation to fractions of the sampling rate.
  for (int i = 0; i < kHvxcOrder; ++i) newer->lsp[i] = lsp[i] / 2;
  newer->vuv = indices.vuv;
  newer->noise = indices.noise;
  newer->pitch = kHvxcUnvoicedPitch;
  if (indices.vuv != 0) {
    const float pitch = static_cast<float>(indices.pitch + kHvxcMinPitch) * pitch_scale;
    // Scaling can leave the range that the later steps work with, so a scaled pitch of 200 becomes
    // 147.
    newer->pitch = std::min(147.0f, std::max(8.0f, pitch));
  }
  DecodeEnvelope(indices, rate_mode, &decoder->previous_level, newer);
}

void DecodeNoiseExcitation(const HvxcDecodedFrame& frame, int32_t rate_mode, float* excitation) {
  std::fill_n(excitation, kHvxcFrameSamples, 0.0f);
  if (frame.vuv != 0) return;
  const HvxcNoiseIndices& noise = frame.noise;
  for (int half = 0; half < 2; ++half) {
    const float* shape = kHvxcTables.vxc_shape_table[noise.shape[half]];
    const float gain = kHvxcTables.vxc_gain_table[noise.gain[half]];
    for (int i = 0; i < 80; ++i) excitation[80 * half + i] = shape[i] * gain;
  }
  // The base layer is two codewords of 80 samples. The higher rate adds four of 40 on top, so
  // quarters 0 and 1 refine half 0.
  if (rate_mode == kHvxcRate2000) return;
  for (int quarter = 0; quarter < 4; ++quarter) {
    const float* shape = kHvxcTables.vxc_shape_table_enh[noise.enhancement_shape[quarter]];
    const float gain = kHvxcTables.vxc_gain_table_enh[noise.enhancement_gain[quarter]];
    for (int i = 0; i < 40; ++i) excitation[40 * quarter + i] += shape[i] * gain;
  }
}

}  // namespace OrvanRTC
