// What the standard defines for each category, the fineness in which a region is quantised, and
// the prefix codes of the frame.
#ifndef G7221C_CODE_TABLES_H_
#define G7221C_CODE_TABLES_H_

#include <array>
#include <cstdint>

#include "g7221c/frame_layout.h"

namespace OrvanRTC {

// Category 0 is the finest; regions of the last one are not sent and come back as noise.
constexpr int kSilentCategory = 7;
constexpr int kFirstNoisyCategory = 5;

constexpr int kExpectedBits[kSilentCategory + 1] = {52, 47, 43, 37, 29, 22, 16, 0};

// Coefficients that share a code word, and their largest magnitude.
constexpr int kVectorDimension[kSilentCategory] = {2, 2, 2, 4, 4, 5, 5};
constexpr int kMaxLevel[kSilentCategory] = {13, 9, 6, 4, 3, 2, 1};
constexpr int kMaxVectors = kRegionSize / 2;
constexpr int kMaxDimension = 5;

// Hundredths of a quantiser step; 50 would be plain rounding.
constexpr int kRoundingOffset[kSilentCategory] = {30, 33, 36, 39, 42, 45, 50};

// Thousandths of the region's standard deviation, by magnitude.
constexpr int kCentroid[kSilentCategory][14] = {
    {0, 392, 761, 1120, 1477, 1832, 2183, 2541, 2893, 3245, 3598, 3942, 4288, 4724},
    {0, 544, 1060, 1563, 2068, 2571, 3072, 3562, 4070, 4620},
    {0, 746, 1464, 2180, 2882, 3584, 4316},
    {0, 1006, 2000, 2993, 3985},
    {0, 1321, 2703, 3983},
    {0, 1657, 3491},
    {0, 1964},
};

// Noise for coefficients without a level, from kFirstNoisyCategory up; Q15 of the region's standard
// deviation.
constexpr int kNoiseLevel[] = {5793, 8192, 23170};

struct PrefixCode {
  int entries = 0;
  const uint8_t* bits = nullptr;  // 0: no code
  const uint16_t* words = nullptr;
  // For reading: from node 0, one child for each bit; a leaf is an entry's number inverted.
  const int16_t (*children)[2] = nullptr;
};

// The power of region r + 1 less that of region r, from kLowestDifference up.
extern const std::array<PrefixCode, kRegions - 1> kDifferenceCodes;
// By category. A vector's number has its magnitudes as digits, the first one in the highest place.
// One sign bit for each nonzero magnitude follows the code word.
extern const std::array<PrefixCode, kSilentCategory> kVectorCodes;
// Not confirmed against another codec; the wrong choice turns the waveform upside down.
constexpr int kPositiveSign = 1;

}  // namespace OrvanRTC

#endif  // G7221C_CODE_TABLES_H_
