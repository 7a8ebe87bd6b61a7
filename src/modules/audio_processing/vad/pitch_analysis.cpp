/*
 * Finds the pitch lags of a block and the gains of its pieces. The block is cleaned and halved in
 * rate, weighted by linear prediction to flatten its spectrum, and halved again for the lag
 * search; the lags then go back to the unweighted band, where a pitch filter tells how strong the
 * pitch is. Filter states, sound history and the last lag and gain carry over, so blocks have to
 * come in order and each exactly once.
 */
#include "modules/audio_processing/vad/pitch_analysis.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "modules/audio_processing/vad/linear_prediction.h"

namespace OrvanRTC {
namespace {

// Keeps the divisor in Correlate above 0: in silence the quotient is 0 / 1.
constexpr float kEnergyFloor = 1;
constexpr float kMaxGain = 0.45f;

// How much a correlation loses when the lags of both halves are `distance` apart.
float DistanceLoss(int distance, float slowness, float most) {
  // Grows from 0 at equal lags towards `most`. A distance of 11 with slowness 11 and most 0.2
  // gives a share of 0.5 and a loss of 0.15. A positive slowness avoids 0 / 0.
  const float share = static_cast<float>(distance) / (static_cast<float>(distance) + slowness);
  return (2 - share) * share * most;
}

// The top of the parabola through three values, relative to the middle one.
struct Top {
  float offset, gain;
};
// For 1, 3, 2 the top lies 0.17 to the right and 0.04 higher. When the middle value is the
// largest, the offset stays within half a step; without a downward curve there is no top and the
// middle stands.
Top FindTop(float before, float middle, float after) {
  const float curve = before - 2 * middle + after;
  if (curve >= 0) return {0, 0};
  const float offset = 0.5f * (before - after) / curve;
  return {offset, 0.25f * (after - before) * offset};
}

}  // namespace

// Searches the lags once, then refines the gains in two trial passes. FindLags has to run before
// last_lag_ and last_gain_ are replaced, since it favours the pitch of the previous block.
Pitch PitchAnalysis::Process(const float* block) {
  float band[kPitchBlockLength], weighted[kPitchBlockLength];
  TakeLowerBand(block, band);
  Weight(band, weighted);
  float start, end;
  FindLags(weighted, &start, &end);

  // The first two pieces take the lag of the first half, the others that of the second.
  Pitch pitch = {{start, start, end, end}, {0.27f, 0.27f, 0.27f, 0.27f}};
  for (int pass = 0; pass < 2; ++pass) {
    // Both trials start from the same filter state; filter_ itself advances once, with the final
    // gains.
    PitchFilter trial = filter_;
    float similarity[kPitchPieces];
    trial.Process(band, pitch.lags, pitch.gains, similarity);
    for (int i = 0; i < kPitchPieces; ++i) {
      // A similarity of 0.8 gives 0.4, one of 1 is held at 0.45, and a negative one gives 0.
      pitch.gains[i] = std::clamp(similarity[i] / 2, 0.0f, kMaxGain);
    }
  }
  float unused[kPitchPieces];
  filter_.Process(band, pitch.lags, pitch.gains, unused);
  last_lag_ = pitch.lags[kPitchPieces - 1];
  last_gain_ = pitch.gains[kPitchPieces - 1];
  return pitch;
}

void PitchAnalysis::TakeLowerBand(const float* block, float* band) {
  float clean[kBlockLength];
  for (int n = 0; n < kBlockLength; ++n) {
    // Both sums need the two old states, so the shift comes after them. A constant input settles
    // at about 0.025 of its size.
    const float state = block[n] + 1.9489596f * high_pass_[0] - 0.94984514f * high_pass_[1];
    clean[n] = block[n] - 0.05101826f * high_pass_[0] + 0.05015484f * high_pass_[1];
    high_pass_[1] = high_pass_[0];
    high_pass_[0] = state;
  }
  to_8_khz_.Process(clean, band, kPitchBlockLength);
  for (int n = 0; n < kPitchBlockLength; ++n) {
    const float in = band[n], out = in + second_high_pass_[1];
    // Reads the old second_high_pass_[0], which the next line replaces. Here a constant falls to
    // about 0.05.
    second_high_pass_[1] = second_high_pass_[0] - in * 1.9952459171827f + out * 1.86864659625574f;
    second_high_pass_[0] = in * 0.996004f - out * 0.8836f;
    band[n] = out;
  }
}

// Takes away part of what the throat adds to the pitch.
void PitchAnalysis::Weight(const float* band, float* weighted) {
  // Each piece is analysed together with the one before it, under a sine window that fades out
  // both ends.
  constexpr int kWindow = 2 * kPitchPieceLength;
  static const auto window = [] {
    std::array<float, kWindow> values;
    for (int i = 0; i < kWindow; ++i) {
      values[i] = std::sin(std::numbers::pi_v<float> * (static_cast<float>(i) + 0.5f) / kWindow);
    }
    return values;
  }();

  // The last piece of the previous block goes in front, so that the first piece has a predecessor
  // for the window and for the prediction.
  float sound[kPitchPieceLength + kPitchBlockLength];
  std::copy_n(last_piece_, kPitchPieceLength, sound);
  std::copy_n(band, kPitchBlockLength, sound + kPitchPieceLength);
  float out[kPredictionOrder + kPitchBlockLength];
  std::copy_n(past_weighted_, kPredictionOrder, out);
  for (int piece = 0; piece < kPitchPieces; ++piece) {
    const float* in = sound + piece * kPitchPieceLength;
    float windowed[kWindow + kPredictionOrder] = {};
    for (int i = 0; i < kWindow; ++i) windowed[i] = in[i] * window[i];
    float correlation[kPredictionOrder + 1], polynomial[kPredictionOrder + 1];
    Autocorrelation<kPredictionOrder>(windowed, kWindow, correlation);
    // The added 1 keeps the value positive in silence, as PredictionPolynomial requires; all other
    // coefficients then become 0 and the piece passes unchanged. The extra 1 percent acts like
    // faint noise and steadies the prediction.
    correlation[0] = correlation[0] * 1.01f + 1;
    PredictionPolynomial(correlation, kPredictionOrder, polynomial);

    in += kPitchPieceLength;
    float residual[kPitchPieceLength];
    for (int n = 0; n < kPitchPieceLength; ++n) {
      residual[n] = in[n];
      // Removes what the previous samples predict. The negative indices reach into the piece
      // before.
      for (int k = 1; k <= kPredictionOrder; ++k) residual[n] += polynomial[k] * in[n - k];
    }
    float expansion = 1;
    for (float& coefficient : polynomial) {
      // Coefficient k shrinks by 0.9^k, the second one by 0.81. This must follow the residual,
      // which needs the full values: the filter below then puts back only a blunted form of the
      // resonances just removed.
      coefficient *= expansion;
      expansion *= 0.9f;
    }
    float* result = out + kPredictionOrder + piece * kPitchPieceLength;
    for (int n = 0; n < kPitchPieceLength; ++n) {
      float sum = residual[n];
      // Recursive: result[n - k] is output already made, at the start of a block that of
      // past_weighted_.
      for (int k = kPredictionOrder; k > 0; --k) sum -= polynomial[k] * result[n - k];
      result[n] = sum;
    }
  }
  // Offsets by the block length reach the tail of both arrays, because each has its history in
  // front.
  std::copy_n(sound + kPitchBlockLength, kPitchPieceLength, last_piece_);
  std::copy_n(out + kPitchBlockLength, kPredictionOrder, past_weighted_);
  std::copy_n(out + kPredictionOrder, kPitchBlockLength, weighted);
}

// Of 60 samples with those 8 to 71 samples before them.
void PitchAnalysis::Correlate(const float* segment, const float* boost, float* correlation) const {
  // Index i counts from the oldest sample, so i = 0 is the longest lag, 71 samples, and the
  // results are stored in reverse.
  const float* past = segment - kSearchHistory;
  float products[kNumLags] = {}, energies[kNumLags] = {};
  float energy = kEnergyFloor;
  for (int n = 0; n < kSearchBlock / 2; ++n) {
    energy += segment[n] * segment[n];
    for (int i = 0; i < kNumLags; ++i) {
      products[i] += segment[n] * past[n + i];
      energies[i] += past[n + i] * past[n + i];
    }
  }
  for (int i = 0; i < kNumLags; ++i) {
    const int lag = kNumLags - 1 - i;
    // Normalised by both energies, so loudness hardly matters and the quotient stays within -1 to
    // 1 before the boost.
    correlation[lag] = boost[lag] * products[i] / std::sqrt(energy * (energies[i] + kEnergyFloor));
  }
  constexpr float kEnds[] = {0.2f, 0.5f, 0.98f};
  for (int i = 0; i < 3; ++i) {
    // Damps the three lags at each end, where a maximum may be just the slope of a peak outside
    // the range: 0.8 at the shortest lag counts as 0.16.
    correlation[i] *= kEnds[i];
    correlation[kNumLags - 1 - i] *= kEnds[i];
  }
}

// Looks for one lag in each half of the block at a quarter of the input rate, picking the best
// pair from a map of all combinations. The result is doubled to fit the band's rate and limited to
// the allowed lags.
void PitchAnalysis::FindLags(const float* weighted, float* start, float* end) {
  struct Tables {
    float log_lags[kNumLags];
    float strong[2 * kNumLags], weak[2 * kNumLags];  // what remains, by lag difference + kNumLags

    Tables() {
      for (int i = 0; i < kNumLags; ++i) log_lags[i] = std::log(static_cast<float>(kMinLag + i));
      for (int i = 0; i < 2 * kNumLags; ++i) {
        // Lags 11 apart leave 0.85 of the stronger correlation; lags 10 apart leave only 0.325 of
        // the weaker one.
        strong[i] = 1 - DistanceLoss(std::abs(i - kNumLags), 11, 0.2f);
        weak[i] = 1 - DistanceLoss(std::abs(i - kNumLags), 10, 0.9f);
      }
    }
  };
  static const Tables tables;

  float sound[kSearchHistory + kSearchBlock];
  std::copy_n(search_history_, kSearchHistory, sound);
  float* block = sound + kSearchHistory;
  to_4_khz_.Process(weighted, block, kSearchBlock);
  for (int n = 0; n < kSearchBlock; ++n) {
    // A recursive low-pass on its own past output: it doubles a constant and halves the highest
    // frequency.
    block[n] += 0.75f * smoothing_[0] - 0.25f * smoothing_[1];
    smoothing_[1] = smoothing_[0];
    smoothing_[0] = block[n];
  }
  // Saved after smoothing, since the next block puts it in front of smoothed samples.
  std::copy_n(sound + kSearchBlock, kSearchHistory, search_history_);

  // A voice that was heard keeps its pitch.
  float boost[kNumLags], first[kNumLags], second[kNumLags];
  // A last gain of 0.27 gives 0.29, the largest one of 0.45 is held at 0.8, and 0 turns the
  // preference off.
  const float trust = std::min(0.8f, 4 * last_gain_ * last_gain_);
  const float last_log_lag = std::log(last_lag_ / 2);
  for (int i = 0; i < kNumLags; ++i) {
    const float distance = tables.log_lags[i] - last_log_lag;
    // With full trust the last lag counts 1.8 times, but a lag twice as long only 1.07 times.
    // Logarithms make the same ratio the same distance.
    boost[i] = 1 + trust * std::exp(-5 * distance * distance);
  }
  Correlate(block, boost, first);
  // The history of the second half reaches back into the first.
  Correlate(block + kSearchBlock / 2, boost, second);

  // Rows are lags of the first half, columns those of the second one. The weaker correlation counts
  // less the farther the lags are apart.
  float map[kNumLags][kNumLags];
  float largest = 0;
  int best_row = 0, best_column = 0;
  for (int row = 0; row < kNumLags; ++row) {
    // Shifted so that [column] reads the entry for column - row; the indices stay within 1 to 127.
    const float* strong = tables.strong + kNumLags - row;
    const float* weak = tables.weak + kNumLags - row;
    for (int column = 0; column < kNumLags; ++column) {
      const float a = first[row], b = second[column];
      map[row][column] = (a > b ? a : b) * strong[column] + (a > b ? b : a) * weak[column];
    }
    for (int column = 0; column < kNumLags; ++column) {
      if (map[row][column] <= largest) continue;
      largest = map[row][column];
      best_row = row;
      best_column = column;
    }
  }

  // The largest cell serves as fallback, without interpolation, when no inner peak qualifies, for
  // instance when it lies on the border.
  float start_lag = static_cast<float>(kMinLag + best_row);
  float end_lag = static_cast<float>(kMinLag + best_column);
  float best = 0;
  int candidates = 0;
  for (int row = 1; row + 1 < kNumLags; ++row) {
    // Borders are left out because a peak needs all four neighbours. The search ends at ten peaks,
    // taken in order of rising lag of the first half.
    for (int column = 1; column + 1 < kNumLags && candidates < 10; ++column) {
      const float value = map[row][column];
      // Equal neighbours disqualify a cell, so a plateau gives no peak. If nothing in the map is
      // positive, largest is 0 and every cell is rejected here.
      if (value <= 0.6f * largest || value <= map[row - 1][column] ||
          value <= map[row + 1][column] || value <= map[row][column - 1] ||
          value <= map[row][column + 1]) {
        continue;
      }
      ++candidates;
      const Top down = FindTop(map[row - 1][column], value, map[row + 1][column]);
      const Top across = FindTop(map[row][column - 1], value, map[row][column + 1]);
      const float row_lag = static_cast<float>(kMinLag + row) + down.offset;
      const float column_lag = static_cast<float>(kMinLag + column) + across.offset;
      // Of two lags that fit equally well, the longer one spans several periods.
      const float merit = (value + down.gain + across.gain) *
                          std::exp(std::log(0.85f) * std::log(row_lag + column_lag));
      // The factor is the sum of the lags to the power ln 0.85 = -0.16. Doubling both lags leaves
      // 0.89 of the merit, so the double must fit about 12 percent better to win.
      if (merit <= best) continue;
      best = merit;
      start_lag = row_lag;
      end_lag = column_lag;
    }
  }
  *start = std::clamp(2 * start_lag, kMinPitchLag, kMaxPitchLag);
  *end = std::clamp(2 * end_lag, kMinPitchLag, kMaxPitchLag);
}

}  // namespace OrvanRTC
