/*
 * Fills a SilkTables from formulas and a random generator with a fixed seed. The helpers each make
 * one kind of table: equal widths, frequency codebooks, long-term prediction taps and pulse
 * statistics. They share one generator, so changing the order of the calls or the numbers drawn
 * changes all codebooks that follow. Prices are worked out at the end, from the finished widths.
 */
#include "tools/train_silk_tables/start_set.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "tools/train_silk_tables/table_building.h"

namespace OrvanRTC {
namespace {

// -1 to 1. The library's distributions differ from one build to the next.
double Shift(std::mt19937* random) { return static_cast<double>((*random)()) / 0x7FFFFFFF - 1.0; }

template <size_t kEntries>
void MakeUniform(uint16_t (&cdf)[kEntries]) {
  MakeCdf(cdf, std::vector<double>(kEntries - 1, 1.0), kMinSymbolWidth);
}

template <int kOrder, int kStages, int kVectors>
void MakeNlsf(SilkNlsfTables<kOrder, kStages, kVectors>* tables, const int* sizes,
              std::mt19937* random) {
  // Evenly spread frequencies: for order 10 they lie about 2979 apart. Vectors of the first stage
  // move each by at most 0.3 of that, so neighbours can't change places.
  const double spacing = 32768.0 / (kOrder + 1);
  double reach = 0.3 * spacing;
  int row = 0;
  for (int s = 0; s < kStages; ++s) {
    // row counts the vectors of all stages so far. Each earlier stage has one cdf entry more than
    // vectors, hence the added s.
    MakeCdf(tables->cdfs + row + s, std::vector<double>(sizes[s], 1.0), kMinRowWidth);
    for (int v = 0; v < sizes[s]; ++v, ++row) {
      for (int i = 0; i < kOrder; ++i) {
        // The first vector of each later stage is all zeros, so a stage can leave the sum as it
        // is. No random number is drawn for it.
        const double shift = s > 0 && v == 0 ? 0.0 : reach * Shift(random);
        const double centre = s == 0 ? (i + 1) * spacing : 0.0;
        tables->vectors_Q15[row][i] = static_cast<int16_t>(std::lround(centre + shift));
      }
    }
    // Each stage refines the one before, so its vectors are smaller.
    reach *= 0.75;
  }
  // One gap more than there are frequencies, as both ends of the range count too.
  std::fill_n(tables->min_spacing_Q15, kOrder + 1, int16_t{60});
}

// One main tap with small neighbours; the sums rise from 0.1 to 1.
template <int kVectors>
void MakeLtp(SilkLtpTables<kVectors>* tables, double lowest, double highest, std::mt19937* random) {
  for (int v = 0; v < kVectors; ++v) {
    const double sum = lowest + (highest - lowest) * v / (kVectors - 1);
    double taps[5];
    double side = 0;
    for (int i = 0; i < 5; ++i) {
      // A side tap lies between 0 and 0.24 of the sum. Four of them take at most 0.96, so the
      // middle tap, which gets the rest, stays positive.
      taps[i] = i == 2 ? 0.0 : 0.12 * sum * (1.0 + Shift(random));
      side += taps[i];
    }
    taps[2] = sum - side;
    for (int i = 0; i < 5; ++i) {
      tables->taps_Q14[v][i] = static_cast<int16_t>(std::lround(16384 * taps[i]));
    }
  }
  MakeCdf(tables->cdf, std::vector<double>(kVectors, 1.0), kMinRowWidth);
}

void MakePulseTables(SilkTables* tables) {
  for (int level = 0; level < 10; ++level) {
    // The mean number of pulses grows from 0.4 at level 0 to about 13.3 at level 8. Row 9, used
    // after an escape, has a mean of its own.
    const double mean = level == 9 ? 9.0 : 0.4 * std::pow(1.55, level);
    std::vector<double> shares;
    // Poisson shares: each follows from the one before by mean / (count + 1), starting at e^-mean
    // for no pulses.
    double share = std::exp(-mean);
    double rest = 1.0;
    for (int count = 0; count < kSilkPulseEscape; ++count) {
      shares.push_back(share);
      rest -= share;
      share *= mean / (count + 1);
    }
    // The escape stands for all larger counts and gets what is left, which rounding could bring
    // just below 0.
    shares.push_back(std::max(rest, 0.0));
    MakeCdf(tables->pulse_count_cdf[level], shares, kMinSymbolWidth);
  }
  for (auto& splits : tables->split_cdf) {
    for (int pulses = 1; pulses <= kSilkMaxPulsesPerBlock; ++pulses) {
      // Binomial shares, as if each pulse fell into either half by chance: 3 pulses give 1, 3, 3,
      // 1.
      std::vector<double> shares{1.0};
      for (int first = 0; first < pulses; ++first) {
        shares.push_back(shares.back() * (pulses - first) / (first + 1));
      }
      MakeCdf(splits + kSilkSplitOffsets[pulses], shares, kMinSymbolWidth);
    }
  }
  // Half of 65536: both signs are equally likely.
  std::fill_n(tables->sign_cdf, 36, uint16_t{32768});
}

}  // namespace

void MakeSilkStartSet(SilkTables* tables) {
  // Whatever the helpers don't fill stays 0.
  std::memset(tables, 0, sizeof(*tables));
  std::mt19937 random(1);

  for (auto& cdf : tables->gain_cdf) MakeUniform(cdf);
  std::vector<double> delta_gains(45);
  // Symbol 4 is the most likely. Shares halve with each step below it and fall by 0.7 above it:
  // symbol 3 gets 0.5, symbol 6 gets 0.49. The far end becomes so small that only the minimum
  // width keeps it codable.
  for (int s = 0; s < 45; ++s) delta_gains[s] = std::pow(s < 4 ? 0.5 : 0.7, std::abs(s - 4));
  MakeCdf(tables->delta_gain_cdf, delta_gains, kMinSymbolWidth);

  MakeNlsf(&tables->nlsf10_voiced, kSilkNlsfStageSizes[0][kSilkVoiced], &random);
  MakeNlsf(&tables->nlsf10_unvoiced, kSilkNlsfStageSizes[0][kSilkUnvoiced], &random);
  MakeNlsf(&tables->nlsf16_voiced, kSilkNlsfStageSizes[1][kSilkVoiced], &random);
  MakeNlsf(&tables->nlsf16_unvoiced, kSilkNlsfStageSizes[1][kSilkUnvoiced], &random);

  MakeUniform(tables->lag_cdf_8kHz);
  MakeUniform(tables->lag_cdf_12kHz);
  MakeUniform(tables->lag_cdf_16kHz);
  MakeUniform(tables->lag_cdf_24kHz);
  MakeUniform(tables->contour_cdf_8kHz);
  MakeUniform(tables->contour_cdf);

  MakeLtp(&tables->ltp_weak, 0.1, 0.5, &random);
  MakeLtp(&tables->ltp_middle, 0.3, 0.8, &random);
  MakeLtp(&tables->ltp_strong, 0.5, 1.0, &random);

  MakePulseTables(tables);
  // Needs the finished weak book, and must come before the prices, which depend on the widths it
  // changes.
  PinFirstLtpRows(tables);
  SetCosts(tables);
}

}  // namespace OrvanRTC
