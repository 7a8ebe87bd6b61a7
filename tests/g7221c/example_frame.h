// Worked examples of the codec: one frame with everything that it means, and one more set of
// powers.
#ifndef TESTS_G7221C_EXAMPLE_FRAME_H_
#define TESTS_G7221C_EXAMPLE_FRAME_H_

#include <cstdint>

#include "g7221c/frame_layout.h"

namespace OrvanRTC {

// 24000 bit/s.
constexpr uint16_t kExampleWords[30] = {
    34948, 52580, 138,   34899, 52361, 45075, 43017, 52903, 42804, 58509,
    50467, 61053, 29390, 57109, 65421, 12491, 35874, 18172, 52983, 60504,
    10865, 45057, 24241, 36962, 3831,  51143, 41984, 58158, 8191,  65535,
};
// One power per region, and they differ from region to region by small steps: from 10 the next is
// 3 lower, at 7, then 3 higher again.
constexpr int kExamplePowers[kRegions] = {
    10, 7,  10, 12, 18, 15, 14, 3, -2, -7, -7, -7, -12, -8,
    -8, -6, -4, -5, -6, 1,  5,  4, 15, 8,  -2, 0,  0,   -5,
};
constexpr int kExampleBudget = 320;
// Low categories get the finest levels. Regions 0 and 2 both have power 10 but start at 2 and 3,
// so equal powers need not share a category.
constexpr int kExampleCategories[kRegions] = {
    2, 4, 3, 2, 0, 0, 1, 6, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 5, 6, 0, 4, 7, 7, 7, 7,
};
// Regions in the order in which their category goes up by one; the control value of a frame says
// how many entries to apply. A region may come up more than once, as region 0 does.
constexpr int kExampleBalances[kControlValues - 1] = {
    0,  22, 20, 7, 5, 1, 23, 21, 6, 3,  2, 0, 22, 20, 5, 1,
    23, 6,  4,  3, 2, 0, 22, 5,  1, 23, 6, 4, 3,  2,  0,
};
// The start categories after the first 13 balances. Regions 0 and 22 are among those twice and go
// from 2 to 4 and from 0 to 2. Region 4 is not among them and stays at 0.
constexpr int kExampleFinalCategories[kRegions] = {
    4, 5, 4, 3, 0, 1, 2, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 6, 7, 2, 5, 7, 7, 7, 7,
};
// Signed levels by region. The empty rows are zeros and match the regions whose final category is
// 7.
constexpr int kExampleLevels[kRegions][kRegionSize] = {
    {1, -1, 1, 0, 0, 0, 0, -1, 0, 0, 0, 0, -1, 1, 0, 0, 0, 1, 1, 1},
    {0, 0, 0, 1, 0, 0, -1, 1, 0, 0, 0, 1, 0, 0, 0, 0, 0, -1, 0, 0},
    {1, -1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 1, 0, 0, 0, -1, 0, 1},
    {2, -1, 0, 0, 0, 2, 2, 1, 0, 1, -3, -1, -1, -1, 0, 0, 1, 0, 0, 0},
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, -1, 0, -2, 8, 0, 0, 0, 0, 0, 0},
    {0, 0, 0, 0, 3, 0, -3, 0, 2, 0, 4, -4, 0, 0, 0, 0, -1, -1, -1, 3},
    {0, 0, 0, 0, 0, 0, -2, -6, 0, 0, 0, -1, 0, 0, 0, 0, -1, -3, 0, 0},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {},
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0, 0},
    {},
    {0, 0, 0, 0, 0, -5, 1, 0, 0, 0, -1, -2, 0, -1, 0, -4, 0, 0, 0, 0},
    {0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
    {},
    {},
    {},
    {},
};

// More bits than a frame has samples.
constexpr int kRichBudget = 801;
// Regions 21 and 25 share power 5, yet start below in categories 3 and 4.
constexpr int kRichPowers[kRegions] = {
    18, 21, 18, 15, 11, 14, 12, 9, -3, -7, 0, 10, -1, -1, 2, 1, 2, 3, 3, -2, 8, 5, 8, 4, 1, 5, 4, 0,
};
constexpr int kRichCategories[kRegions] = {
    0, 0, 0, 0, 0, 0, 0, 1, 7, 7, 6, 1, 6, 6, 5, 5, 5, 4, 4, 7, 2, 3, 2, 4, 6, 4, 4, 6,
};
// Region 21 leads the list, so the first step brings it level with region 25.
constexpr int kRichBalances[kControlValues - 1] = {
    21, 18, 17, 15, 13, 12, 7,  4,  27, 26, 23, 22, 20, 16, 14, 11,
    10, 6,  25, 24, 21, 18, 17, 15, 7,  4,  26, 23, 22, 20, 16,
};

}  // namespace OrvanRTC

#endif  // TESTS_G7221C_EXAMPLE_FRAME_H_
