#include "modules/audio_coding/codecs/silk/frame_writer.h"

#include <cstdlib>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/training_report.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxBlocks = kSilkMaxFrame / 16;

// The pulse magnitudes of a block of 16, and their sums over 2, 4, 8 and all samples.
struct ShellBlock {
  int32_t samples[16];
  int32_t pairs[8];
  int32_t quads[4];
  int32_t octets[2];
  int32_t total;

  // False when a sum is too large for its table.
  bool Sum() {
    return Combine(pairs, samples, 8, 6) && Combine(quads, pairs, 4, 8) &&
           Combine(octets, quads, 2, 12) && Combine(&total, octets, 1, kSilkMaxPulsesPerBlock);
  }

 private:
  static bool Combine(int32_t* sums, const int32_t* parts, int count, int32_t limit) {
    bool fits = true;
    for (int i = 0; i < count; ++i) {
      sums[i] = parts[2 * i] + parts[2 * i + 1];
      fits = fits && sums[i] <= limit;
    }
    return fits;
  }
};

class ShellWriter {
 public:
  ShellWriter(const SilkTables& tables, SilkRangeCoder* rc) : tables_(tables), rc_(rc) {}

  // Depth first, first halves before second ones.
  void Write(const ShellBlock& block) {
    Split(0, block.total, block.octets[0]);
    for (int o = 0; o < 2; ++o) {
      Split(1, block.octets[o], block.quads[2 * o]);
      for (int q = 2 * o; q < 2 * o + 2; ++q) {
        Split(2, block.quads[q], block.pairs[2 * q]);
        for (int p = 2 * q; p < 2 * q + 2; ++p) Split(3, block.pairs[p], block.samples[2 * p]);
      }
    }
  }

 private:
  void Split(int level, int32_t parent, int32_t first) {
    if (parent == 0) return;
    SilkRc_Encode(rc_, first, tables_.split_cdf[level] + kSilkSplitOffsets[parent]);
  }

  const SilkTables& tables_;
  SilkRangeCoder* rc_;
};

int CheapestRateLevel(const SilkTables& tables, int signal_type, const int* totals,
                      const int* shifts, int blocks) {
  int best = 0;
  int32_t lowest_cost = INT32_MAX;
  for (int level = 0; level < 9; ++level) {
    int32_t cost = kSilkRateLevelBits_Q6[signal_type][level];
    for (int b = 0; b < blocks; ++b) {
      cost += tables.pulse_count_bits_Q6[level][shifts[b] > 0 ? kSilkPulseEscape : totals[b]];
    }
    if (cost < lowest_cost) {
      lowest_cost = cost;
      best = level;
    }
  }
  return best;
}

void SilkEnc_EncodePulses(const SilkTables& tables, SilkRangeCoder* rc, int signal_type,
                          int offset_type, const int8_t* pulses, int frame_length) {
  const int blocks = frame_length / 16;
  ShellBlock shells[kMaxBlocks];
  int totals[kMaxBlocks];
  int shifts[kMaxBlocks];
  for (int b = 0; b < blocks; ++b) {
    ShellBlock& shell = shells[b];
    for (int i = 0; i < 16; ++i) shell.samples[i] = std::abs(pulses[16 * b + i]);
    shifts[b] = 0;
    while (!shell.Sum()) {
      for (int32_t& sample : shell.samples) sample >>= 1;
      ++shifts[b];
    }
    totals[b] = shell.total;
  }

  const int level = CheapestRateLevel(tables, signal_type, totals, shifts, blocks);
  SILK_TRAINING_REPORT(OnPulses({signal_type, offset_type, level, blocks, totals, shifts, pulses}));
  SilkRc_Encode(rc, level, kSilkRateLevelCdf[signal_type]);

  for (int b = 0; b < blocks; ++b) {
    const uint16_t* cdf = tables.pulse_count_cdf[level];
    for (int n = 0; n < shifts[b]; ++n) {
      SilkRc_Encode(rc, kSilkPulseEscape, cdf);
      cdf = tables.pulse_count_cdf[9];
    }
    SilkRc_Encode(rc, totals[b], cdf);
  }

  ShellWriter writer(tables, rc);
  for (int b = 0; b < blocks; ++b) writer.Write(shells[b]);

  for (int b = 0; b < blocks; ++b) {
    if (shifts[b] == 0) continue;
    for (int i = 16 * b; i < 16 * (b + 1); ++i) {
      const int magnitude = std::abs(pulses[i]);
      for (int bit = shifts[b] - 1; bit >= 0; --bit) {
        SilkRc_Encode(rc, (magnitude >> bit) & 1, kSilkLsbCdf);
      }
    }
  }

  const int sign_row = 9 * (2 * signal_type + offset_type) + level;
  const uint16_t sign_cdf[3] = {0, tables.sign_cdf[sign_row], 65535};
  for (int i = 0; i < frame_length; ++i) {
    if (pulses[i] != 0) SilkRc_Encode(rc, pulses[i] > 0, sign_cdf);
  }
}

}  // namespace

void SilkEnc_EncodeParameters(SilkPacketContext* context, const SilkFrameIndices& indices,
                              SilkRangeCoder* rc, const int8_t* pulses) {
  const SilkTables& tables = *context->tables;
  const bool first_in_packet = context->frames_in_packet == 0;
  const int fs_kHz = context->fs_kHz;
  if (first_in_packet) {
    const int rate = fs_kHz == 8 ? 0 : fs_kHz == 12 ? 1 : fs_kHz == 16 ? 2 : 3;
    SilkRc_Encode(rc, rate, kSilkSamplingRateCdf);
  }

  const int type_offset = 2 * indices.signal_type + indices.offset_type;
  SilkRc_Encode(rc, type_offset,
                first_in_packet ? kSilkTypeOffsetCdf
                                : kSilkTypeOffsetJointCdf[context->previous_type_offset]);
  context->previous_type_offset = type_offset;

  SilkRc_Encode(rc, indices.gain_indices[0],
                first_in_packet ? tables.gain_cdf[indices.signal_type] : tables.delta_gain_cdf);
  for (int k = 1; k < 4; ++k) SilkRc_Encode(rc, indices.gain_indices[k], tables.delta_gain_cdf);

  const SilkNlsfCodebook& codebook = context->nlsf_codebooks[indices.signal_type];
  SilkRc_EncodeMulti(rc, indices.nlsf_indices, codebook.cdfs, codebook.stages);
  SilkRc_Encode(rc, indices.nlsf_interpolation, kSilkNlsfInterpolationCdf);

  if (indices.signal_type == kSilkVoiced) {
    SilkRc_Encode(rc, indices.lag_index, SilkLagCdf(tables, fs_kHz));
    SilkRc_Encode(rc, indices.contour_index,
                  fs_kHz == 8 ? tables.contour_cdf_8kHz : tables.contour_cdf);
    SilkRc_Encode(rc, indices.periodicity_index, kSilkPeriodicityCdf);
    const uint16_t* ltp_cdf = GetSilkLtpCodebook(tables, indices.periodicity_index).cdf;
    for (const int32_t index : indices.ltp_indices) SilkRc_Encode(rc, index, ltp_cdf);
    SilkRc_Encode(rc, indices.ltp_scale_index, kSilkLtpScaleCdf);
  }

  SilkRc_Encode(rc, indices.seed, kSilkSeedCdf);
  SilkEnc_EncodePulses(tables, rc, indices.signal_type, indices.offset_type, pulses,
                       context->frame_length);
  SilkRc_Encode(rc, context->vad_flag, kSilkVadFlagCdf);
}

}  // namespace OrvanRTC
