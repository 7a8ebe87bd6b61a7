// Reads the symbols of one frame and turns them into its parameters.
#include <algorithm>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/decoder.h"
#include "modules/audio_coding/codecs/silk/gain_quantizer.h"
#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/nlsf.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxBlocks = 40;
// No encoder needs more than 6; a crafted payload could ask for hundreds.
constexpr int kMaxLsbLevels = 10;
// About 0.97 in Q16.
constexpr int32_t kChirpAfterLoss_Q16 = 63570;

// Splits a parent of `size` samples down to single ones, first half first.
void DecodeShell(SilkRangeCoder* rc, int32_t* pulses, int count, int size, int level) {
  // At size 1 the count is the pulse itself, and an empty part is filled with zeros; neither reads
  // a symbol. Otherwise one symbol gives the share of the first half and the rest goes to the
  // second: with 5 pulses and a symbol of 2, the halves get 2 and 3.
  if (size == 1) {
    *pulses = count;
    return;
  }
  if (count == 0) {
    std::fill_n(pulses, size, 0);
    return;
  }
  const uint16_t* cdf = kSilkTables.split_cdf[level] + kSilkSplitOffsets[count];
  const int first = SilkRc_Decode(rc, cdf, count >> 1);
  DecodeShell(rc, pulses, first, size / 2, level + 1);
  DecodeShell(rc, pulses + size / 2, count - first, size / 2, level + 1);
}

// Reads magnitudes first and signs last. Every pass draws on the same range coder, so the passes
// must stay in this order: counts of all blocks, their splits, the extra low bits, then the signs.
void DecodePulses(SilkRangeCoder* rc, SilkFrameParams* params, int32_t* pulses, int frame_length) {
  const int blocks = frame_length / 16;
  params->rate_level = SilkRc_Decode(rc, kSilkRateLevelCdf[params->signal_type], 4);

  int counts[kMaxBlocks];
  int lsb_levels[kMaxBlocks];
  for (int b = 0; b < blocks; ++b) {
    lsb_levels[b] = 0;
    counts[b] = SilkRc_Decode(rc, kSilkTables.pulse_count_cdf[params->rate_level], 6);
    while (counts[b] == kSilkPulseEscape) {
      // Each escape adds one low bit to every sample of the block and has the count read again
      // from table 9. Ten levels pass; the eleventh sets the error and leaves the pulses
      // unwritten, which is harmless only because DecodeFrame conceals a frame with an error.
      if (++lsb_levels[b] > kMaxLsbLevels) {
        rc->error = kSilkRcValueOutsideTable;
        return;
      }
      counts[b] = SilkRc_Decode(rc, kSilkTables.pulse_count_cdf[9], 6);
    }
  }
  for (int b = 0; b < blocks; ++b) DecodeShell(rc, pulses + 16 * b, counts[b], 16, 0);
  for (int b = 0; b < blocks; ++b) {
    if (lsb_levels[b] == 0) continue;
    for (int i = 16 * b; i < 16 * (b + 1); ++i) {
      for (int n = 0; n < lsb_levels[b]; ++n) {
        // Appends bits from the highest to the lowest: 3 followed by the bits 1 and 0 becomes 7,
        // then 14. A zero can become nonzero here, so the signs have to wait until this is done.
        pulses[i] = 2 * pulses[i] + SilkRc_Decode(rc, kSilkLsbCdf, 1);
      }
    }
  }
  // Nine rows belong to each pair of signal and offset type. Signal type 1, offset type 0 and rate
  // level 4 give row 22.
  const int sign_row = 9 * (2 * params->signal_type + params->offset_type) + params->rate_level;
  const uint16_t sign_cdf[3] = {0, kSilkTables.sign_cdf[sign_row], 65535};
  for (int i = 0; i < frame_length; ++i) {
    // A zero pulse has no sign symbol, so the test for zero must come first. Symbol 0 means
    // negative.
    if (pulses[i] != 0 && SilkRc_Decode(rc, sign_cdf, 1) == 0) pulses[i] = -pulses[i];
  }
}

void DecodePitch(SilkRangeCoder* rc, SilkFrameParams* params, int fs_kHz) {
  static constexpr int kLagStart[] = {43, 64, 86, 128};
  // The formula gives 0, 1 and 2 for 8, 12 and 16 kHz but would give 4 for 24 kHz, one past the
  // table's end.
  const int rate = fs_kHz == 24 ? 3 : fs_kHz / 4 - 2;
  // Lags start at 2 ms, which is 16 samples at 8 kHz. The contour then shifts this common lag for
  // each subframe.
  const int lag = 2 * fs_kHz + SilkRc_Decode(rc, SilkLagCdf(kSilkTables, fs_kHz), kLagStart[rate]);
  const int contour = fs_kHz == 8 ? SilkRc_Decode(rc, kSilkTables.contour_cdf_8kHz, 5)
                                  : SilkRc_Decode(rc, kSilkTables.contour_cdf, 17);
  for (int k = 0; k < 4; ++k) {
    params->pitch_lags[k] =
        lag + (fs_kHz == 8 ? kSilkContourTable8kHz[k][contour] : kSilkContourTable[k][contour]);
  }
}

void DecodeLtp(SilkRangeCoder* rc, SilkFrameParams* params) {
  params->periodicity_index = SilkRc_Decode(rc, kSilkPeriodicityCdf, 1);
  const SilkLtpCodebook codebook = GetSilkLtpCodebook(kSilkTables, params->periodicity_index);
  for (auto& taps : params->ltp_Q14) {
    std::copy_n(codebook.taps_Q14[SilkRc_Decode(rc, codebook.cdf, codebook.start)], 5, taps);
  }
  params->ltp_scale_Q14 = kSilkLtpScales_Q14[SilkRc_Decode(rc, kSilkLtpScaleCdf, 2)];
}

void DecodeLpc(SilkDecoderState* state, SilkFrameParams* params) {
  SilkRangeCoder* rc = &state->range_coder;
  const SilkNlsfCodebook& codebook = state->nlsf_codebooks[params->signal_type];
  const int order = state->lpc_order;
  int32_t indices[kSilkMaxNlsfStages];
  SilkRc_DecodeMulti(rc, indices, codebook.cdfs, codebook.starts, codebook.stages);
  int32_t nlsf[kSilkMaxOrder];
  NlsfMsvqDecode(nlsf, codebook, indices);
  params->nlsf_interpolation = SilkRc_Decode(rc, kSilkNlsfInterpolationCdf, 4);
  // After a reset previous_nlsf_Q15 holds only zeros, so there is nothing to interpolate from. The
  // symbol is read all the same to keep the range coder in step.
  if (state->first_frame_after_reset == 1) params->nlsf_interpolation = 4;

  Nlsf2AStable(params->lpc_Q12[1], nlsf, order);
  if (params->nlsf_interpolation < 4) {
    int32_t first_half[kSilkMaxOrder];
    InterpolateNlsf(first_half, state->previous_nlsf_Q15, nlsf, params->nlsf_interpolation, order);
    Nlsf2AStable(params->lpc_Q12[0], first_half, order);
  } else {
    std::copy_n(params->lpc_Q12[1], order, params->lpc_Q12[0]);
  }
  // Must follow the interpolation, which needs the vector of the previous frame.
  std::copy_n(nlsf, order, state->previous_nlsf_Q15);
  if (state->loss_count != 0) {
    for (auto& lpc : params->lpc_Q12) BwExpand(lpc, order, kChirpAfterLoss_Q16);
  }
}

}  // namespace

// The symbols depend on those before them: the rate sets the frame length and codebooks, and the
// signal type selects tables and decides whether pitch data follows. Later frames of a packet keep
// the rate and code their type and first gain relative to the frame before.
void SilkDecodeParams(SilkDecoderState* state, SilkFrameParams* params, int32_t* pulses) {
  SilkRangeCoder* rc = &state->range_coder;
  const bool first_in_packet = state->frames_decoded == 0;
  if (first_in_packet) {
    static constexpr int kRates[] = {8, 12, 16, 24};
    const int rate = SilkRc_Decode(rc, kSilkSamplingRateCdf, 2);
    // Stops before a failed symbol can switch the rate, which would clear the decoder's history.
    // Later errors are left to the check after the last symbol.
    if (rc->error != 0) return;
    SilkDecoderSetRate(state, kRates[rate]);
  }

  // The previous frame's value picks the table before the new one replaces it. A value of 3 means
  // signal type 1 and offset type 1.
  state->type_offset = SilkRc_Decode(
      rc, first_in_packet ? kSilkTypeOffsetCdf : kSilkTypeOffsetJointCdf[state->type_offset], 2);
  params->signal_type = state->type_offset >> 1;
  params->offset_type = state->type_offset & 1;

  int32_t gain_indices[4];
  gain_indices[0] = first_in_packet
                        ? SilkRc_Decode(rc, kSilkTables.gain_cdf[params->signal_type], 32)
                        : SilkRc_Decode(rc, kSilkTables.delta_gain_cdf, 5);
  for (int k = 1; k < 4; ++k) gain_indices[k] = SilkRc_Decode(rc, kSilkTables.delta_gain_cdf, 5);
  GainsDequant(params->gains_Q16, gain_indices, &state->last_gain_index, !first_in_packet);

  DecodeLpc(state, params);
  if (params->signal_type == kSilkVoiced) {
    DecodePitch(rc, params, state->fs_kHz);
    DecodeLtp(rc, params);
  }
  params->seed = SilkRc_Decode(rc, kSilkSeedCdf, 2);
  DecodePulses(rc, params, pulses, state->frame_length);
  state->vad_flag = SilkRc_Decode(rc, kSilkVadFlagCdf, 1);
  state->termination = SilkRc_Decode(rc, kSilkTerminationCdf, 2);
  if (rc->error != 0) return;

  int32_t bytes_used;
  SilkRc_Length(rc, &bytes_used);
  // What remains may be further frames of this packet; SilkDec_Decode decides that together with
  // termination.
  state->bytes_left = rc->buffer_length - bytes_used;
  if (state->bytes_left < 0) {
    rc->error = kSilkRcReadBeyondPayload;
  } else if (state->bytes_left == 0) {
    SilkRc_CheckEnd(rc);
  }
}

}  // namespace OrvanRTC
