/*
 * Finds the pitch from coarse to fine, each stage narrowing what the next one has to look at. A 4
 * kHz copy of the 40 ms signal yields a few candidate lags, and normalised correlations at 8 kHz
 * pick one of them together with a rough contour over the four subframes. At higher internal rates
 * a last search around that lag, on the signal at its own rate, settles the final lag and contour;
 * at 8 kHz the second stage's answer is final. Either of the first two stages can find nothing
 * strong enough, which makes the frame unvoiced. Signals are scaled down before each stage so that
 * the sums fit 32 bits.
 */
#include "modules/audio_coding/codecs/zelk/pitch_analysis.h"

#include <algorithm>
#include <cstdlib>

#include "modules/audio_coding/codecs/silk/integer_routines.h"
#include "modules/audio_coding/codecs/silk/pitch_search_range.h"
#include "modules/audio_coding/codecs/silk/resampler.h"
#include "modules/audio_coding/codecs/zelk/signal_routines.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxSignal = 40 * 24;
constexpr int kSubframe8 = 40;
constexpr int32_t kLagBias_Q15 = 26216;  // for short lags, and for those near the previous one

// Scales a signal down until sums over `terms` products fit 32 bits.
void MakeHeadroom(int16_t* x, int length, int terms) {
  int32_t largest = 0;
  for (int i = 0; i < length; ++i) largest = std::max(largest, std::abs(int32_t{x[i]}));
  // The bits that the largest square needs. A peak of -32768 is counted as 30 bits, like 32767.
  // Silence gives 0 bits and is left unscaled.
  const int square_bits =
      largest >= INT16_MAX ? 30 : 32 - Clz32(static_cast<uint32_t>(largest * largest));
  // 17 - Clz16(terms) is the bit length of `terms` plus one. With a peak of 20000 and 80 terms
  // this is 29 + 8 - 30 = 7.
  const int shift = square_bits + 17 - Clz16(static_cast<int16_t>(terms)) - 30;
  if (shift <= 0) return;
  for (int i = 0; i < length; ++i) x[i] = static_cast<int16_t>(x[i] >> shift);
}

// About (a << q) / b for a > 0 and b >= 0.
int32_t Ratio(int32_t a, int32_t b, int q) {
  // Shifts `a` up as far as its sign bit allows and takes the rest of q off `b`; the added 1
  // prevents a division by zero. For a = 2^20, b = 2^21 and q = 15 that is 2^30 / 65537 = 16383,
  // just under a half.
  const int shift = std::clamp(Clz32(static_cast<uint32_t>(a)) - 1, 0, q);
  return (a << shift) / ((b >> (q - shift)) + 1);
}

void BringTo8Khz(int16_t* out, const int16_t* signal, int fs_kHz) {
  // The resampler starts from a zero history in each call, so nothing carries over between frames.
  int32_t silence[2] = {};
  switch (fs_kHz) {
    case 8:
      std::copy_n(signal, kPitchLength8, out);
      break;
    case 12:
      SilkDownsample12To8(out, signal, 40 * 12);
      break;
    case 16:
      SilkDownsample2(silence, out, signal, 40 * 16);
      break;
    default:
      SilkDownsample24To8(out, signal, 40 * 24);
  }
}

// The 4 kHz search. Writes the lags worth a closer look, at 8 kHz; returns their number.
int FindCandidates(int lags8[kMaxPitchCandidates], const int16_t* signal8,
                   const ZelkPitchSearch& search) {
  int16_t signal[kPitchLength4];
  int32_t silence[2] = {};
  SilkDownsample2(silence, signal, signal8, kPitchLength8);
  // Sums neighbouring samples as a gentle low-pass. It runs backwards so that signal[i - 1] is
  // still unfiltered when it is used.
  for (int i = kPitchLength4 - 1; i > 0; --i) signal[i] = SAT16(signal[i] + signal[i - 1]);
  MakeHeadroom(signal, kPitchLength4, kPitchLength4 / 2);

  constexpr int kBlock = 40;
  constexpr int kLags = kMaxLag4 - kMinLag4 + 1;
  const int16_t* const target = signal + kPitchLength4 / 2;
  int32_t correlation[kLags] = {};
  for (int block = 0; block < 2; ++block) {
    const int16_t* const t = target + block * kBlock;
    const int16_t* basis = t - kMinLag4;
    // The added constant keeps a nearly silent stretch from scoring high merely because its
    // divisor is tiny.
    int32_t energy = AddSaturated(InnerProduct(basis, basis, kBlock), 160000);
    for (int i = 0; i < kLags; ++i) {
      correlation[i] += SAT16(InnerProduct(t, basis, kBlock) / (SqrtApprox(energy) + 1));
      --basis;
      // `basis` has just moved back by one, so the window gains its new first sample and loses the
      // one now past its end. This spares a full energy sum per lag.
      energy += basis[0] * basis[0] - basis[kBlock] * basis[kBlock];
    }
  }
  for (int i = 0; i < kLags; ++i) {
    const int32_t mean = correlation[i] >> 1;
    // Takes lag / 4096 off the correlation, 1/64 at a lag of 64, so that shorter lags win close
    // calls over their multiples.
    correlation[i] = -SMLAWB(mean, mean, -(i + kMinLag4) * 16);  // the sort puts the smallest first
  }

  int order[kMaxPitchCandidates];
  // Must not exceed kMaxPitchCandidates, the size of `order` and of the caller's array.
  const int kept = 4 + 2 * search.complexity;
  InsertionSortKSmallest(correlation, order, kLags, kept);
  const int32_t largest = -correlation[0];
  const int32_t energy = AddSaturated(InnerProduct(target, target, kPitchLength4 / 2), 1000);
  // The correlations were divided by the root of the basis energy, so their square compares with
  // the target's energy. Below 1/64 of it the frame counts as unvoiced.
  if (largest * largest < energy >> 6) return 0;

  const int32_t threshold = SMULWB(search.first_threshold_Q16, largest);
  int count = 0;
  // The list is sorted by strength, so the first candidate below the threshold ends it. Lags
  // double on the way from 4 to 8 kHz.
  while (count < kept && -correlation[count] > threshold) {
    lags8[count] = 2 * (order[count] + kMinLag4);
    ++count;
  }
  return count;
}

using OpenLoopLag = PitchAt8Khz<int32_t>;  // Q15

class LagSearch8Khz {
 public:
  LagSearch8Khz(const int16_t* signal, const int* candidates, int count)
      : lags_(candidates, count) {
    for (int k = 0; k < kPitchSubframes; ++k) {
      const int16_t* const target = signal + kPitchLength8 / 2 + k * kSubframe8;
      const int32_t energy = InnerProduct(target, target, kSubframe8);
      for (int lag = 0; lag <= kMaxLag8 + 1; ++lag) {
        // Lags that aren't marked keep the 0 from the initialiser, so they add nothing to a
        // contour that touches them.
        if (lags_.correlated[lag]) correlation_Q15_[k][lag] = Correlation(target, energy, lag);
      }
    }
  }

  OpenLoopLag Find(int contours, const ZelkPitchSearch& search,
                   int32_t previous_correlation_Q15) const {
    const int previous_lag = search.previous_lag * 8 / search.fs_kHz;
    const int32_t previous_log_Q7 = previous_lag > 0 ? ApproxLog2(previous_lag) : 0;
    const int32_t previous_bias_Q15 = (kLagBias_Q15 * previous_correlation_Q15) >> 15;
    // The stored correlations are squared ones, so the threshold is squared too, and a shift of 13
    // instead of 15 multiplies it by four. 0.4 (13107) becomes 20970, which is 0.64.
    const int32_t threshold_Q15 =
        (search.second_threshold_Q15 * search.second_threshold_Q15) >> 13;  // of four subframes
    OpenLoopLag found;
    int32_t best_biased = INT32_MIN;
    for (int lag = kMinLag8; lag <= kMaxLag8; ++lag) {
      if (!lags_.searched[lag]) continue;
      int32_t correlation = 0;
      const int contour = BestContour8Khz(correlation_Q15_, lag, contours, &correlation);
      const int32_t lag_log_Q7 = ApproxLog2(lag);
      // Each doubling of the lag costs 0.8, where a perfect match in all four subframes scores 4.
      int32_t biased = correlation - ((kLagBias_Q15 * lag_log_Q7) >> 7);
      if (previous_lag > 0) {
        const int32_t step_Q7 = lag_log_Q7 - previous_log_Q7;
        const int32_t distance_Q7 = (step_Q7 * step_Q7) >> 7;
        // Grows with the distance from the previous lag in octaves but levels off: one octave away
        // costs 128 / 192, two thirds of the bias.
        biased -= previous_bias_Q15 * distance_Q7 / (distance_Q7 + 64);
      }
      // The biases only rank the lags; the voicing decision uses the plain correlation. If none
      // passes, `found` keeps its initial lag, which the caller takes as unvoiced when negative.
      if (biased > best_biased && correlation > threshold_Q15) {
        best_biased = biased;
        found = {lag, contour, correlation};
      }
    }
    return found;
  }

 private:
  // The squared correlation, normalised by both energies.
  static int16_t Correlation(const int16_t* target, int32_t target_energy, int lag) {
    const int16_t* const basis = target - lag;
    const int32_t cross = InnerProduct(target, basis, kSubframe8);
    if (cross <= 0) return 0;
    const int32_t energy = InnerProduct(basis, basis, kSubframe8);
    // Divides by the larger energy first, so that the intermediate value stays small, then by the
    // smaller. A cross term of 1000 with energies 1000 and 4000 gives 250, then 0.25. The product
    // of Q15 and a 16-bit shift is only half the value, hence the doubling.
    const int32_t half = SMULWB(cross, Ratio(cross, std::max(target_energy, energy), 15));
    const int32_t explained = AddSaturated(half, half);
    return static_cast<int16_t>(Ratio(explained, std::min(target_energy, energy), 15));
  }

  PitchLags8Khz lags_;
  int16_t correlation_Q15_[kPitchSubframes][kMaxLag8 + 3] = {};
};

// The search at the internal rate, within two samples of `lag`.
void RefineLag(const int16_t* signal, const ZelkPitchSearch& search, int lag, ZelkPitch* pitch) {
  const int fs_kHz = search.fs_kHz;
  const int max_lag = 18 * fs_kHz;
  const int subframe = 5 * fs_kHz;
  const int start = std::max(lag - 2, 2 * fs_kHz);
  const int end = std::min(lag + 2, max_lag);
  int16_t scaled[kMaxSignal];
  std::copy_n(signal, 40 * fs_kHz, scaled);
  MakeHeadroom(scaled, 40 * fs_kHz, subframe);

  // Quarters, so that four of them can be added.
  int32_t cross[kPitchSubframes][kMaxPitchLagSpan];
  int32_t energy[kPitchSubframes][kMaxPitchLagSpan];
  const PitchLagSpan* const spans = kPitchLagSpans[search.complexity];
  for (int k = 0; k < kPitchSubframes; ++k) {
    const int16_t* const target = scaled + 20 * fs_kHz + k * subframe;
    // Entry i of each row stands for the lag start + spans[k].low + i.
    const int16_t* basis = target - start - spans[k].low;
    int32_t sum = InnerProduct(basis, basis, subframe);
    for (int i = 0; i <= spans[k].high - spans[k].low; ++i) {
      cross[k][i] = InnerProduct(target, basis, subframe) >> 2;
      energy[k][i] = sum >> 2;
      --basis;
      sum = AddSaturated(sum - basis[subframe] * basis[subframe], basis[0] * basis[0]);
    }
  }

  // The penalty is 0.05 bend^2 / lag: a contour 10 away from the flat one at a lag of 100 loses
  // about 5 percent.
  const int32_t contour_bias_Q20 = 52429 / lag;
  int32_t best = -1;
  int best_lag = start;
  int best_contour = kFlatContour;
  for (int d = start; d <= end; ++d) {
    for (int j = kFirstContour[search.complexity]; j < kEndContour[search.complexity]; ++j) {
      int32_t cross_sum = 0;
      int32_t energy_sum = 0;
      for (int k = 0; k < kPitchSubframes; ++k) {
        // With start 100, low -8, d 102 and a contour offset of 3 this is 13, the entry for lag
        // 100 - 8 + 13 = 105.
        const int i = kSilkContourTable[k][j] - spans[k].low + d - start;
        cross_sum += cross[k][i];
        energy_sum += energy[k][i];
      }
      int32_t score = 0;
      if (cross_sum > 0) {
        // The squared cross term over the basis energy. The target's energy is the same for each
        // lag, so it can be left out.
        const int32_t explained = SMULWB(cross_sum, SAT16(Ratio(cross_sum, energy_sum, 13)));
        const int bend = j - kFlatContour;
        const int32_t flatness_Q15 = INT16_MAX - ((contour_bias_Q20 * bend * bend) >> 5);
        score = SMULWB(explained > INT32_MAX >> 3 ? INT32_MAX : explained << 3, flatness_Q15) << 1;
      }
      // Starting from -1 lets a score of 0 win, and ties keep the earlier pair. The first
      // subframe's lag may not pass 18 ms.
      if (score > best && d + kSilkContourTable[0][j] <= max_lag) {
        best = score;
        best_lag = d;
        best_contour = j;
      }
    }
  }
  for (int k = 0; k < kPitchSubframes; ++k) {
    pitch->lags[k] = best_lag + kSilkContourTable[k][best_contour];
  }
  pitch->lag_index = best_lag - 2 * fs_kHz;
  pitch->contour_index = best_contour;
}

}  // namespace

int ZelkEnc_PitchAnalysis(const int16_t* signal, const ZelkPitchSearch& search, ZelkPitch* pitch,
                          int32_t* ltp_correlation_Q15) {
  const int fs_kHz = search.fs_kHz;
  int16_t signal8[kPitchLength8];
  BringTo8Khz(signal8, signal, fs_kHz);

  OpenLoopLag found;
  int candidates[kMaxPitchCandidates];
  const int count = FindCandidates(candidates, signal8, search);
  if (count > 0) {
    // Only now, as FindCandidates() scales a copy of its own from the full-size signal.
    MakeHeadroom(signal8, kPitchLength8, kSubframe8);
    // Only at 8 kHz is this contour the final one, so only there is the larger set worth its cost.
    const int contours = fs_kHz == 8 && search.complexity > 0 ? kSilkContours8kHz : 3;
    found = LagSearch8Khz(signal8, candidates, count).Find(contours, search, *ltp_correlation_Q15);
  }
  *pitch = {};
  if (found.lag < 0) {
    *ltp_correlation_Q15 = 0;
    return 1;
  }

  *ltp_correlation_Q15 = SqrtApprox(std::max(found.correlation, 0) << 13);
  if (fs_kHz == 8) {
    for (int k = 0; k < kPitchSubframes; ++k) {
      pitch->lags[k] = found.lag + kSilkContourTable8kHz[k][found.contour];
    }
    pitch->lag_index = found.lag - kMinLag8;
    pitch->contour_index = found.contour;
    return 0;
  }
  // A lag of 50 at 8 kHz becomes 100 at 16 kHz.
  RefineLag(signal, search, std::clamp(found.lag * fs_kHz / 8, 2 * fs_kHz, 18 * fs_kHz), pitch);
  return 0;
}

}  // namespace OrvanRTC
