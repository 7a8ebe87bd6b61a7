/*
 * Learns the cumulative tables from what an encoder run sent. SymbolCounter is the listener: it
 * keeps one count for each 16-bit word of the tables and one PulseFrame for each pulse report.
 * TrainProbabilities then looks up the counts of a table by the table's own address, through
 * Counts, and rewrites the table with MakeCdf. Pulse counts are learnt from the frames instead,
 * since a frame's best level changes with the tables and has to be chosen again after each
 * rewrite. Signs follow the pulse counts because they are sorted by the level the frames end up
 * with.
 */
#include "tools/train_silk_tables/probability_training.h"

#include <algorithm>
#include <limits>

#include "tools/parallel.h"
#include "tools/train_silk_tables/table_building.h"

namespace OrvanRTC {
namespace {

constexpr int kLevels = 9;
// Rounds of choosing levels anew; they follow one round that counts with the sorted first guess.
constexpr int kLevelPasses = 10;
constexpr int kGainSmoothing = 2;  // symbols to either side
constexpr int kLagSmoothing = 4;

using Shares = std::vector<double>;

// Finds counts by table address: the distance of a cdf from the start of the tables, in 16-bit
// words, is its index. Only a reference to the counts is kept, so they must outlive this object.
class Counts {
 public:
  Counts(const SilkTables& tables, const std::vector<int64_t>& counts)
      : begin_(reinterpret_cast<const uint16_t*>(&tables)), counts_(counts) {}

  // cdf must point into the tables given to the constructor. symbols is one less than the entries
  // of the cdf, as n intervals have n + 1 bounds.
  Shares Of(const uint16_t* cdf, int symbols) const {
    const auto first = counts_.begin() + (cdf - begin_);
    return Shares(first, first + symbols);
  }

 private:
  const uint16_t* begin_;
  const std::vector<int64_t>& counts_;
};

// A moving average whose divisor stays 2 * reach + 1 at the ends, so missing neighbours count as
// 0: with reach 2 the first symbol gets a fifth of the sum of three. Reach 0 gives the shares back
// unchanged.
Shares Smooth(const Shares& shares, int reach) {
  const int size = static_cast<int>(shares.size());
  Shares smooth(size);
  for (int i = 0; i < size; ++i) {
    for (int j = std::max(i - reach, 0); j <= std::min(i + reach, size - 1); ++j) {
      smooth[i] += shares[j] / (2 * reach + 1);
    }
  }
  return smooth;
}

// Reads the curve at evenly spaced places, first on first and last on last, with straight lines
// between. From 257 to 385 entries, entry 3 lies at 3 * 256 / 384 = 2 and entry 1 at 0.67, two
// thirds of the way from share 0 to share 1. Both sizes must be at least 2.
Shares Stretch(const Shares& shares, size_t size) {
  Shares stretched(size);
  for (size_t i = 0; i < size; ++i) {
    const double at = static_cast<double>(i) * static_cast<double>(shares.size() - 1) /
                      static_cast<double>(size - 1);
    // The last entry lands exactly on the last share. Staying one below it gives part = 1 and
    // keeps below + 1 inside the vector.
    const size_t below = std::min(static_cast<size_t>(at), shares.size() - 2);
    const double part = at - static_cast<double>(below);
    stretched[i] = (1 - part) * shares[below] + part * shares[below + 1];
  }
  return stretched;
}

template <int kOrder, int kStages, int kVectors>
void TrainNlsf(SilkNlsfTables<kOrder, kStages, kVectors>* tables, const int* sizes,
               const Counts& counts) {
  // The cdfs of the stages lie back to back, each with one entry more than the stage has vectors.
  uint16_t* cdf = tables->cdfs;
  for (int s = 0; s < kStages; ++s) {
    MakeCdf(cdf, counts.Of(cdf, sizes[s]), kMinRowWidth);
    cdf += sizes[s] + 1;
  }
}

template <int kVectors>
void TrainLtp(SilkLtpTables<kVectors>* tables, const Counts& counts) {
  MakeCdf(tables->cdf, counts.Of(tables->cdf, kVectors), kMinRowWidth);
}

template <size_t kEntries>
void TrainPlain(uint16_t (&cdf)[kEntries], const Counts& counts, int smoothing = 0) {
  MakeCdf(cdf, Smooth(counts.Of(cdf, kEntries - 1), smoothing), kMinSymbolWidth);
}

// Mirror images count together: speech has no preferred half of a block.
void TrainSplits(SilkTables* tables, const Counts& counts) {
  for (auto& splits : tables->split_cdf) {
    for (int pulses = 1; pulses <= kSilkMaxPulsesPerBlock; ++pulses) {
      uint16_t* cdf = splits + kSilkSplitOffsets[pulses];
      Shares shares = counts.Of(cdf, pulses + 1);
      // A copy, because the loop below changes shares while it still needs the old values from the
      // other end. Counts of 3, 4, 1 become 4, 8, 4.
      const Shares mirrored(shares.rbegin(), shares.rend());
      double total = 0;
      for (int i = 0; i <= pulses; ++i) total += shares[i] += mirrored[i];
      // MakeCdf would turn counts that are all 0 into equal widths and so lose the shape the table
      // already has.
      if (total > 0) MakeCdf(cdf, shares, kMinSymbolWidth);  // else it stays binomial
    }
  }
}

// How often each pulse count is sent at each level; level 9 is what follows an escape.
struct PulseCounts {
  double symbols[kLevels + 1][kSilkPulseEscape + 1] = {};

  PulseCounts& operator+=(const PulseCounts& other) {
    for (int level = 0; level <= kLevels; ++level) {
      for (int i = 0; i <= kSilkPulseEscape; ++i) {
        symbols[level][i] += other.symbols[level][i];
      }
    }
    return *this;
  }

  // A block with shifts is sent as a chain of escapes, the first from the row of the frame's level
  // and the others from row 9, where its total follows too. Shift 3 with total 5 adds one escape
  // to the level's row, two to row 9 and then one 5 to row 9.
  void Add(const PulseFrame& frame) {
    for (int b = 0; b < frame.blocks; ++b) {
      if (frame.shifts[b] == 0) {
        ++symbols[frame.level][frame.totals[b]];
        continue;
      }
      ++symbols[frame.level][kSilkPulseEscape];
      symbols[kLevels][kSilkPulseEscape] += frame.shifts[b] - 1;
      ++symbols[kLevels][frame.totals[b]];
    }
  }
};

// Takes the level with the lowest price for itself and the first symbol of each block. What
// follows an escape is coded with row 9 at whatever level, so it can't change the choice and is
// left out. On a tie the lower level stays.
void ChooseLevel(PulseFrame* frame, const SilkTables& tables) {
  int lowest = std::numeric_limits<int>::max();
  for (int level = 0; level < kLevels; ++level) {
    int cost = kSilkRateLevelBits_Q6[frame->signal_type][level];
    for (int b = 0; b < frame->blocks; ++b) {
      const int symbol = frame->shifts[b] > 0 ? kSilkPulseEscape : frame->totals[b];
      cost += tables.pulse_count_bits_Q6[level][symbol];
    }
    if (cost < lowest) {
      lowest = cost;
      frame->level = static_cast<uint8_t>(level);
    }
  }
}

void SortIntoLevels(std::vector<PulseFrame>* frames) {
  const auto loudness = [](const PulseFrame& frame) {
    double pulses = 0;
    // A total of 5 with shift 2 weighs as 20 pulses.
    for (int b = 0; b < frame.blocks; ++b) pulses += frame.totals[b] << frame.shifts[b];
    return pulses / frame.blocks;
  };
  for (int type : {kSilkVoiced, kSilkUnvoiced}) {
    std::vector<PulseFrame*> sorted;
    for (PulseFrame& frame : *frames) {
      if (frame.signal_type == type) sorted.push_back(&frame);
    }
    // Stable, so that frames of equal loudness keep their order and the result doesn't depend on
    // the library.
    std::stable_sort(sorted.begin(), sorted.end(), [&](const PulseFrame* a, const PulseFrame* b) {
      return loudness(*a) < loudness(*b);
    });
    for (int level = 0; level < kLevels; ++level) {
      // Cuts the sorted frames where the level's cumulative share ends: of 1000 frames, an entry
      // of 13107 gives the first 200. Each level starts where the one before ended, so no frame is
      // skipped or set twice.
      const size_t end = sorted.size() * kSilkRateLevelCdf[type][level + 1] / 65535;
      for (size_t i = sorted.size() * kSilkRateLevelCdf[type][level] / 65535; i < end; ++i) {
        sorted[i]->level = static_cast<uint8_t>(level);
      }
    }
  }
}

void TrainPulseCounts(SilkTables* tables, std::vector<PulseFrame>* frames) {
  SortIntoLevels(frames);
  for (int pass = 0; pass <= kLevelPasses; ++pass) {
    const PulseCounts counts =
        SumOver<PulseCounts>(*frames, [&](PulseCounts* sum, PulseFrame& frame) {
          // In the first round the levels come from sorting, as the tables don't yet hold prices
          // learnt from these frames.
          if (pass > 0) ChooseLevel(&frame, *tables);
          sum->Add(frame);
        });
    for (int level = 0; level <= kLevels; ++level) {
      MakeCdf(tables->pulse_count_cdf[level],
              Shares(counts.symbols[level], counts.symbols[level] + kSilkPulseEscape + 1),
              kMinSymbolWidth);
    }
    // The next round chooses by these prices, so they must follow the new widths at once.
    SetCosts(tables);
  }
}

void TrainSigns(SilkTables* tables, const std::vector<PulseFrame>& frames) {
  double negative[36] = {};
  double all[36] = {};
  for (const PulseFrame& frame : frames) {
    // Nine levels for each pair of signal and offset type: signal type 1, offset type 0 and level
    // 4 give 22. Both types must be 0 or 1 to stay below 36.
    const int i = kLevels * (2 * frame.signal_type + frame.offset_type) + frame.level;
    negative[i] += frame.negative;
    all[i] += frame.negative + frame.positive;
  }
  for (int i = 0; i < 36; ++i) {
    uint16_t cdf[3];
    MakeCdf(cdf, {negative[i], all[i] - negative[i]}, kMinSymbolWidth);
    // Only the bound between negative and positive is stored, the outer ones being 0 and 65535.
    // Without any pulses it comes out as 32767.
    tables->sign_cdf[i] = cdf[1];
  }
}

}  // namespace

SymbolCounter::SymbolCounter(const SilkTables* tables)
    : begin_(reinterpret_cast<const uint16_t*>(tables)), counts_(sizeof(SilkTables) / 2) {}

// The arrays of a PulseFrame hold kMaxBlocks blocks, so a report may not have more. Pulses of 0
// have no sign and count for neither side.
void SymbolCounter::OnPulses(const SilkPulseReport& report) {
  PulseFrame frame{};
  frame.signal_type = static_cast<uint8_t>(report.signal_type);
  frame.offset_type = static_cast<uint8_t>(report.offset_type);
  frame.level = static_cast<uint8_t>(report.rate_level);
  frame.blocks = static_cast<uint8_t>(report.blocks);
  for (int b = 0; b < report.blocks; ++b) {
    frame.totals[b] = static_cast<uint8_t>(report.totals[b]);
    frame.shifts[b] = static_cast<uint8_t>(report.shifts[b]);
  }
  for (int i = 0; i < 16 * report.blocks; ++i) {
    frame.negative += report.pulses[i] < 0;
    frame.positive += report.pulses[i] > 0;
  }
  frames_.push_back(frame);
}

void SymbolCounter::OnSymbol(const uint16_t* cdf, int symbol) {
  // Tables that are fixed by rule lie elsewhere.
  if (cdf >= begin_ && cdf < begin_ + counts_.size()) ++counts_[cdf - begin_ + symbol];
}

// Indices are distances from the start of the tables and not addresses, so counters of different
// pieces can be added word by word.
SymbolCounter& SymbolCounter::operator+=(const SymbolCounter& other) {
  for (size_t i = 0; i < counts_.size(); ++i) counts_[i] += other.counts_[i];
  frames_.insert(frames_.end(), other.frames_.begin(), other.frames_.end());
  return *this;
}

void TrainProbabilities(SilkTables* tables, SymbolCounter* counter) {
  const Counts counts(*tables, counter->counts());
  for (auto& cdf : tables->gain_cdf) TrainPlain(cdf, counts, kGainSmoothing);
  TrainPlain(tables->delta_gain_cdf, counts);

  TrainNlsf(&tables->nlsf10_voiced, kSilkNlsfStageSizes[0][kSilkVoiced], counts);
  TrainNlsf(&tables->nlsf10_unvoiced, kSilkNlsfStageSizes[0][kSilkUnvoiced], counts);
  TrainNlsf(&tables->nlsf16_voiced, kSilkNlsfStageSizes[1][kSilkVoiced], counts);
  TrainNlsf(&tables->nlsf16_unvoiced, kSilkNlsfStageSizes[1][kSilkUnvoiced], counts);

  TrainPlain(tables->lag_cdf_8kHz, counts, kLagSmoothing);
  TrainPlain(tables->lag_cdf_12kHz, counts, kLagSmoothing);
  TrainPlain(tables->lag_cdf_16kHz, counts, kLagSmoothing);
  // The 24 kHz lags are not learnt from counts of their own: the smoothed 16 kHz curve is
  // stretched over their wider range.
  const Shares lags = Smooth(counts.Of(tables->lag_cdf_16kHz, 257), kLagSmoothing);
  MakeCdf(tables->lag_cdf_24kHz, Stretch(lags, 385), kMinSymbolWidth);
  TrainPlain(tables->contour_cdf_8kHz, counts);
  TrainPlain(tables->contour_cdf, counts);

  TrainLtp(&tables->ltp_weak, counts);
  TrainLtp(&tables->ltp_middle, counts);
  TrainLtp(&tables->ltp_strong, counts);
  // Must follow the training of the weak book, which would otherwise overwrite the pinned widths.
  PinFirstLtpRows(tables);

  TrainSplits(tables, counts);
  TrainPulseCounts(tables, &counter->frames());
  TrainSigns(tables, counter->frames());
  SetCosts(tables);
}

}  // namespace OrvanRTC
