// Which lags and contours the pitch estimators of both encoders look at.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_PITCH_SEARCH_RANGE_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_PITCH_SEARCH_RANGE_H_

#include <algorithm>
#include <limits>

#include "modules/audio_coding/codecs/silk/constant_tables.h"

namespace OrvanRTC {

inline constexpr int kPitchSubframes = 4;

// 40 ms and the lag range of 2 to 18 ms, at 4 and at 8 kHz.
inline constexpr int kPitchLength4 = 160;
inline constexpr int kMinLag4 = 8;
inline constexpr int kMaxLag4 = 72;
inline constexpr int kPitchLength8 = 320;
inline constexpr int kMinLag8 = 16;
inline constexpr int kMaxLag8 = 144;

// The most candidates that the 4 kHz search hands to the 8 kHz search.
inline constexpr int kMaxPitchCandidates = 8;

// The lags of the 8 kHz search: all within one sample of a candidate. The contours bend them, so
// that correlations are needed for a few more.
struct PitchLags8Khz {
  bool searched[kMaxLag8 + 2] = {};
  bool correlated[kMaxLag8 + 2] = {};

  PitchLags8Khz(const int* candidates, int count) {
    for (int i = 0; i < count; ++i) {
      const int lag = candidates[i];
      std::fill(searched + std::max(lag - 1, kMinLag8), searched + std::min(lag + 1, kMaxLag8) + 1,
                true);
      std::fill(correlated + lag - 2, correlated + std::min(lag + 3, kMaxLag8 + 1) + 1, true);
    }
  }
};

// What the 8 kHz search finds.
template <typename Sum>
struct PitchAt8Khz {
  int lag = -1;  // none
  int contour = 0;
  Sum correlation = 0;  // over the subframes
};

// The contour along which the correlations of the subframes, by lag, sum up best.
template <typename Sum, typename Correlation>
int BestContour8Khz(const Correlation (&correlations)[kPitchSubframes][kMaxLag8 + 3], int lag,
                    int contours, Sum* best_sum) {
  int best = 0;
  *best_sum = std::numeric_limits<Sum>::lowest();
  for (int j = 0; j < contours; ++j) {
    Sum sum = 0;
    for (int k = 0; k < kPitchSubframes; ++k) {
      sum += correlations[k][lag + kSilkContourTable8kHz[k][j]];
    }
    if (sum > *best_sum) {
      *best_sum = sum;
      best = j;
    }
  }
  return best;
}

// The search at the internal rate, by complexity: how far the contours reach from the lag, with
// the four samples over which the lag itself moves, and which contours are tried.
struct PitchLagSpan {
  int low, high;
};
inline constexpr PitchLagSpan kPitchLagSpans[3][kPitchSubframes] = {
    {{-2, 6}, {-1, 5}, {-1, 5}, {-2, 7}},
    {{-4, 8}, {-1, 6}, {-1, 6}, {-4, 9}},
    {{-9, 12}, {-3, 7}, {-2, 7}, {-7, 13}}};
inline constexpr int kMaxPitchLagSpan = 22;
inline constexpr int kFlatContour = 17;
inline constexpr int kFirstContour[3] = {9, 5, 0};
inline constexpr int kEndContour[3] = {25, 29, kSilkContours};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_PITCH_SEARCH_RANGE_H_
