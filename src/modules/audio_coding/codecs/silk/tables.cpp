/*
 * Picks the codebook or probability table that fits an order, signal type, periodicity or sampling
 * rate, and wraps it in a small view. The views hold pointers into the SilkTables they were made
 * from and copy no table data, so that record must outlive them.
 */
#include "modules/audio_coding/codecs/silk/tables.h"

namespace OrvanRTC {
namespace {

// The symbol in the middle of the probability.
int MedianSymbol(const uint16_t* cdf) {
  // Finds the symbol whose interval holds 32768, half of the 16-bit range. With {0, 20000, 40000,
  // 65535} the loop stops at symbol 1, as 40000 is the first upper bound not below 32768.
  int symbol = 0;
  while (cdf[symbol + 1] < 32768) ++symbol;
  return symbol;
}

template <int kOrder, int kStages, int kVectors>
SilkNlsfCodebook View(const SilkNlsfTables<kOrder, kStages, kVectors>& tables, const int* sizes) {
  SilkNlsfCodebook codebook{};
  codebook.order = kOrder;
  codebook.stages = kStages;
  codebook.min_spacing_Q15 = tables.min_spacing_Q15;
  int first = 0;
  for (int s = 0; s < kStages; ++s) {
    codebook.stage[s] = {sizes[s], tables.vectors_Q15[first], tables.rates_Q5 + first};
    // Each stage's table has one entry more than the stage has vectors, hence the added s: after a
    // first stage of 64, the second starts at vector 64 but at entry 65.
    codebook.cdfs[s] = tables.cdfs + first + s;
    codebook.starts[s] = MedianSymbol(codebook.cdfs[s]);
    first += sizes[s];
  }
  return codebook;
}

template <int kVectors>
SilkLtpCodebook View(const SilkLtpTables<kVectors>& tables, int start) {
  return {kVectors, tables.taps_Q14, tables.bits_Q6, tables.cdf, start};
}

}  // namespace

SilkNlsfCodebook GetSilkNlsfCodebook(const SilkTables& tables, int order, int signal_type) {
  const int* sizes = kSilkNlsfStageSizes[order == 16][signal_type];
  if (order == 16) {
    return signal_type == kSilkVoiced ? View(tables.nlsf16_voiced, sizes)
                                      : View(tables.nlsf16_unvoiced, sizes);
  }
  return signal_type == kSilkVoiced ? View(tables.nlsf10_voiced, sizes)
                                    : View(tables.nlsf10_unvoiced, sizes);
}

SilkLtpCodebook GetSilkLtpCodebook(const SilkTables& tables, int periodicity) {
  if (periodicity == 0) return View(tables.ltp_weak, 1);
  if (periodicity == 1) return View(tables.ltp_middle, 3);
  return View(tables.ltp_strong, 10);
}

const uint16_t* SilkLagCdf(const SilkTables& tables, int fs_kHz) {
  switch (fs_kHz) {
    case 8:
      return tables.lag_cdf_8kHz;
    case 12:
      return tables.lag_cdf_12kHz;
    case 16:
      return tables.lag_cdf_16kHz;
    default:
      return tables.lag_cdf_24kHz;
  }
}

}  // namespace OrvanRTC
