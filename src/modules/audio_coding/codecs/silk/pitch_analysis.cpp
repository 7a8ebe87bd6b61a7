/*
 * Finds the pitch of a frame by a search from coarse to fine. The signal is brought to 8 kHz and
 * halved again to 4 kHz, where a cheap correlation picks a few candidate lags. LagSearch8Khz tests
 * the neighbourhood of those and settles on one lag and contour, or on none, which makes the frame
 * unvoiced. Above 8 kHz, RefineLag then searches the original signal within two samples of that
 * lag. The correlation passed in from the previous frame is read by the 8 kHz search before the
 * new one replaces it.
 */
#include "modules/audio_coding/codecs/silk/pitch_analysis.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "modules/audio_coding/codecs/silk/float_routines.h"
#include "modules/audio_coding/codecs/silk/pitch_search_range.h"
#include "modules/audio_coding/codecs/silk/resampler.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxKhz = 24;
// Keeps the denominators above zero when the signal is silent.
constexpr float kSmallestEnergy = 1.1920929e-07f;
// Cost of doubling the lag, against a summed correlation of at most about 4. It steers the choice
// away from multiples of the true period.
constexpr float kShortLagBias = 0.8f;
constexpr float kPreviousLagBias = 0.8f;
constexpr float kFlatContourBias = 0.05f;

// A first-order all-pass section: it changes phase but not strength, and a constant input settles
// at the same constant output. The state carries over between calls, so samples must arrive in
// order.
class AllPass {
 public:
  explicit AllPass(float coefficient) : coefficient_(coefficient) {}
  float Filter(float x) {
    const float step = (x - state_) * coefficient_;
    const float y = state_ + step;
    state_ = x + step;
    return y;
  }

 private:
  float coefficient_;
  float state_ = 0.0f;
};

// Half-band decimation from a fresh state; `sharp` takes two sections a branch instead of one.
void Halve(float* out, const float* in, int out_length, bool sharp) {
  if (sharp) {
    AllPass even0(0.24566650390625f), even1(0.819732666015625f);
    AllPass odd0(0.064666748046875f), odd1(0.508514404296875f);
    for (int i = 0; i < out_length; ++i) {
      // Even and odd samples take separate branches whose phases agree at low frequencies and
      // oppose near the top, so the sum keeps the former and cancels the latter. Half the sum
      // holds the level at one.
      out[i] =
          0.5f * (even1.Filter(even0.Filter(in[2 * i])) + odd1.Filter(odd0.Filter(in[2 * i + 1])));
    }
  } else {
    AllPass even(0.780487060546875f), odd(0.28900146484375f);
    for (int i = 0; i < out_length; ++i) {
      out[i] = 0.5f * (even.Filter(in[2 * i]) + odd.Filter(in[2 * i + 1]));
    }
  }
}

void BringTo8Khz(float* out, const float* signal, int fs_kHz, bool sharp) {
  if (fs_kHz == 8) {
    std::copy(signal, signal + kPitchLength8, out);
  } else if (fs_kHz == 16) {
    Halve(out, signal, kPitchLength8, sharp);
  } else {
    // The resamplers for 12 and 24 kHz work on 16-bit samples, hence the way through integers. The
    // input buffer has room for 40 ms at 24 kHz, 960 samples.
    int16_t in16[40 * kMaxKhz];
    int16_t out16[kPitchLength8];
    SilkFloatToInt16(in16, signal, 40 * fs_kHz);
    if (fs_kHz == 12) {
      SilkDownsample12To8(out16, in16, 40 * fs_kHz);
    } else {
      SilkDownsample24To8(out16, in16, 40 * fs_kHz);
    }
    SilkInt16ToFloat(out, out16, kPitchLength8);
  }
}

// The 4 kHz search. Writes the lags worth a closer look, at 8 kHz; returns their number.
int FindCandidates(int lags8[kMaxPitchCandidates], const float* signal8, float threshold,
                   int complexity) {
  float signal[kPitchLength4];
  Halve(signal, signal8, kPitchLength4, complexity == 2);
  // Runs backwards so that a sample is added to its unchanged predecessor. Going forwards would
  // build a running sum instead of a two-tap low-pass.
  for (int i = kPitchLength4 - 1; i > 0; --i) signal[i] += signal[i - 1];

  constexpr int kBlock = 40;
  constexpr int kLags = kMaxLag4 - kMinLag4 + 1;
  const float* target = signal + kPitchLength4 / 2;
  float correlation[kLags] = {};
  for (const float* block = target; block < signal + kPitchLength4; block += kBlock) {
    const float* basis = block - kMinLag4;
    // The added constant keeps very quiet blocks from scoring high on noise.
    double normaliser = SilkEnergy(basis, kBlock) + 160000.0;
    for (int i = 0; i < kLags; ++i) {
      correlation[i] +=
          static_cast<float>(SilkInnerProduct(block, basis, kBlock) / std::sqrt(normaliser));
      // Moves one lag further back and updates the energy from the sample that enters in front and
      // the one that leaves at the end, instead of summing 40 squares again.
      --basis;
      normaliser += static_cast<double>(basis[0]) * basis[0] -
                    static_cast<double>(basis[kBlock]) * basis[kBlock];
    }
  }
  for (int i = 0; i < kLags; ++i) {
    // A mild preference for short lags: lag 8 keeps 0.998 of its correlation, lag 72 keeps 0.982.
    correlation[i] *= 1.0f - static_cast<float>(i + kMinLag4) / 4096.0f;
  }

  int order[kMaxPitchCandidates];
  // Gives 4, 6 or 8 for complexity 0 to 2; a higher complexity would overrun `order` and `lags8`.
  const int kept = 4 + 2 * complexity;
  SilkSortDecreasing(correlation, order, kLags, kept);
  const double largest = correlation[0];
  // Gives up when the best correlation is weak against the energy of the frame. Silence ends here
  // too, since 0 is less than 1000 / 16.
  if (largest * largest < (1000.0 + SilkEnergy(target, kPitchLength4 / 2)) / 16.0) return 0;

  int count = 0;
  while (count < kept && correlation[count] > threshold * correlation[0]) {
    // From table index to lag, then from 4 to 8 kHz: index 20 is lag 28, handed on as 56.
    lags8[count] = 2 * (order[count] + kMinLag4);
    ++count;
  }
  return count;
}

using OpenLoopLag = PitchAt8Khz<float>;

// The constructor tabulates the squared, normalised correlation by subframe and lag; Find then
// only adds up table entries along the contours. Lags that were not correlated, or correlate
// negatively, stay at 0 and so add nothing.
class LagSearch8Khz {
 public:
  LagSearch8Khz(const float* signal, const int* candidates, int count) : lags_(candidates, count) {
    constexpr int kSubframe = 40;
    for (int k = 0; k < kPitchSubframes; ++k) {
      const float* target = signal + kPitchLength8 / 2 + k * kSubframe;
      const double target_energy = SilkEnergy(target, kSubframe);
      for (int lag = 0; lag <= kMaxLag8 + 1; ++lag) {
        if (!lags_.correlated[lag]) continue;
        const double cross = SilkInnerProduct(target - lag, target, kSubframe);
        if (cross <= 0.0) continue;
        const double energy = SilkEnergy(target - lag, kSubframe);
        correlation_[k][lag] =
            static_cast<float>(cross * cross / (energy * target_energy + kSmallestEnergy));
      }
    }
  }

  // `previous_lag` is in 8 kHz samples, 0 for none.
  OpenLoopLag Find(int contours, int previous_lag, float previous_correlation,
                   float threshold) const {
    const float previous_log = previous_lag > 0 ? std::log2(static_cast<float>(previous_lag)) : 0;
    OpenLoopLag found;
    float best_biased = -1000.0f;
    for (int lag = kMinLag8; lag <= kMaxLag8; ++lag) {
      if (!lags_.searched[lag]) continue;
      float correlation = 0.0f;
      const int contour = BestContour8Khz(correlation_, lag, contours, &correlation);
      const float lag_log = std::log2(static_cast<float>(lag));
      // The biased value decides between lags, while the threshold below is applied to the plain
      // correlation.
      float biased = correlation - kShortLagBias * lag_log;
      if (previous_lag > 0) {
        const float distance = (lag_log - previous_log) * (lag_log - previous_log);
        // Grows with the distance in octaves from the previous lag but levels off: one octave
        // costs 0.8 * 1 / 1.5, or 0.53, times the previous correlation.
        biased -= kPreviousLagBias * previous_correlation * distance / (distance + 0.5f);
      }
      // The correlation is a sum of four squares, so the threshold is squared and taken four
      // times: 0.5 demands more than 1.0. If no lag passes, `found` keeps its lag of -1.
      if (biased > best_biased && correlation > 4.0f * threshold * threshold) {
        best_biased = biased;
        // Stored without the biases, as the caller turns it into a mean correlation: 2.56 becomes
        // sqrt(0.64) = 0.8.
        found = {lag, contour, correlation};
      }
    }
    return found;
  }

 private:
  PitchLags8Khz lags_;
  float correlation_[kPitchSubframes][kMaxLag8 + 3] = {};
};

// The search at the internal rate, within two samples of `lag`.
void RefineLag(const float* signal, int fs_kHz, int complexity, int lag, int32_t* best_lag,
               int32_t* best_contour) {
  const int min_lag = 2 * fs_kHz;
  const int max_lag = 18 * fs_kHz;
  const int subframe = 5 * fs_kHz;
  const int start = std::max(lag - 2, min_lag);
  const int end = std::min(lag + 2, max_lag);

  double cross[kPitchSubframes][kMaxPitchLagSpan];
  double energy[kPitchSubframes][kMaxPitchLagSpan];
  for (int k = 0; k < kPitchSubframes; ++k) {
    const PitchLagSpan span = kPitchLagSpans[complexity][k];
    const float* target = signal + 20 * fs_kHz + k * subframe;
    // Entry i of both tables belongs to lag start + span.low + i. Neighbouring lags and contours
    // share entries, so the products are computed once here and merely looked up below.
    const float* basis = target - start - span.low;
    for (int i = 0; i <= span.high - span.low; ++i) {
      cross[k][i] = SilkInnerProduct(target, basis - i, subframe);
    }
    energy[k][0] = SilkEnergy(basis, subframe) + 0.001;
    for (int i = 1; i <= span.high - span.low; ++i) {
      const double leaving = basis[subframe - i];
      const double entering = basis[-i];
      // The floor stops rounding errors in the running update from taking the energy to zero or
      // below.
      energy[k][i] = std::max(energy[k][i - 1] - leaving * leaving + entering * entering, 0.001);
    }
  }

  // Favours contours near the flat one. At lag 160 the bias is 0.0003125, so a contour 8 places
  // away loses 64 times that, 2 percent.
  const double contour_bias = kFlatContourBias / static_cast<double>(lag);
  double best = -1000.0;
  *best_lag = start;
  *best_contour = kFlatContour;
  for (int d = start; d <= end; ++d) {
    for (int j = kFirstContour[complexity]; j < kEndContour[complexity]; ++j) {
      double cross_sum = 0.0;
      double energy_sum = kSmallestEnergy;
      for (int k = 0; k < kPitchSubframes; ++k) {
        // With span.low = -2, a contour entry of 2 at d = start + 4 reads index 8, the last of a
        // span from -2 to 6.
        const int i = kSilkContourTable[k][j] - kPitchLagSpans[complexity][k].low + d - start;
        cross_sum += cross[k][i];
        energy_sum += energy[k][i];
      }
      double score = 0.0;
      if (cross_sum > 0.0) {
        const int bend = j - kFlatContour;
        score = cross_sum * cross_sum / energy_sum * (1.0 - contour_bias * bend * bend);
      }
      if (score > best && d + kSilkContourTable[0][j] <= max_lag) {
        best = score;
        *best_lag = d;
        *best_contour = j;
      }
    }
  }
}

}  // namespace

int SilkEnc_PitchAnalysis(const float* signal, int32_t lags[4], int32_t* lag_index,
                          int32_t* contour_index, float* ltp_correlation, int previous_lag,
                          float first_threshold, float second_threshold, int fs_kHz,
                          int complexity) {
  float signal8[kPitchLength8];
  BringTo8Khz(signal8, signal, fs_kHz, complexity == 2);

  OpenLoopLag found;
  int candidates[kMaxPitchCandidates];
  const int count = FindCandidates(candidates, signal8, first_threshold, complexity);
  if (count > 0) {
    // At 8 kHz this search gives the final contour, so the larger table pays off; at higher rates
    // RefineLag chooses the contour afresh.
    const int contours = fs_kHz == 8 && complexity > 0 ? kSilkContours8kHz : 3;
    found = LagSearch8Khz(signal8, candidates, count)
                .Find(contours, previous_lag * 8 / fs_kHz, *ltp_correlation, second_threshold);
  }
  // Reached both when the 4 kHz search has no candidates and when the 8 kHz search accepts none.
  if (found.lag < 0) {
    std::fill(lags, lags + kPitchSubframes, 0);
    *lag_index = 0;
    *contour_index = 0;
    *ltp_correlation = 0.0f;
    return 1;
  }

  *ltp_correlation = std::sqrt(found.correlation / 4.0f);
  if (fs_kHz == 8) {
    for (int k = 0; k < kPitchSubframes; ++k) {
      lags[k] = found.lag + kSilkContourTable8kHz[k][found.contour];
    }
    *lag_index = found.lag - 2 * fs_kHz;
    *contour_index = found.contour;
    return 0;
  }
  // Converts to the internal rate with rounding: lag 57 at 12 kHz gives 688 / 8 = 86. The clamp
  // holds the centre of the refinement within 2 to 18 ms.
  const int lag = std::clamp((found.lag * fs_kHz + 4) / 8, 2 * fs_kHz, 18 * fs_kHz);
  int32_t refined = 0;
  RefineLag(signal, fs_kHz, complexity, lag, &refined, contour_index);
  for (int k = 0; k < kPitchSubframes; ++k)
    lags[k] = refined + kSilkContourTable[k][*contour_index];
  *lag_index = refined - 2 * fs_kHz;
  return 0;
}

}  // namespace OrvanRTC
