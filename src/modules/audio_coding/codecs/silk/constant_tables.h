// The tables of the SILK bitstream and signal path that are fixed by rule, not trained.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_CONSTANT_TABLES_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_CONSTANT_TABLES_H_

#include <cstdint>

namespace OrvanRTC {

// Probability tables.
inline constexpr uint16_t kSilkSamplingRateCdf[] = {0, 16000, 32000, 48000, 65535};
// Cumulative: index s has the share between entries s and s + 1, so a table has one entry more
// than it has indices. Index 0 has 37522 of 65535 here, about 57%. This table does not depend on
// the previous frame, unlike the next.
inline constexpr uint16_t kSilkTypeOffsetCdf[] = {0, 37522, 41030, 44212, 65535};
// By the previous frame's index.
inline constexpr uint16_t kSilkTypeOffsetJointCdf[4][5] = {{0, 57686, 61230, 62358, 65535},
                                                           {0, 18346, 40067, 43659, 65535},
                                                           {0, 22694, 24279, 35507, 65535},
                                                           {0, 6067, 7215, 13010, 65535}};
// Five indices; the last is the likeliest, with 34609 of 65535.
inline constexpr uint16_t kSilkNlsfInterpolationCdf[] = {0, 3706, 8703, 19226, 30926, 65535};
// Three indices with 32%, 30% and 38%.
inline constexpr uint16_t kSilkPeriodicityCdf[] = {0, 20992, 40788, 65535};
// Three indices, as many as kSilkLtpScales_Q14 has entries.
inline constexpr uint16_t kSilkLtpScaleCdf[] = {0, 32000, 48000, 65535};
// Four equal shares but for the last, which is one smaller because the table ends at 65535.
inline constexpr uint16_t kSilkSeedCdf[] = {0, 16384, 32768, 49152, 65535};
// Index 1 has about two thirds.
inline constexpr uint16_t kSilkVadFlagCdf[] = {0, 22000, 65535};
inline constexpr uint16_t kSilkTerminationCdf[] = {0, 20000, 45000, 56000, 65535};
// Index 0 has about 61%.
inline constexpr uint16_t kSilkLsbCdf[] = {0, 40000, 65535};
// By signal type.
inline constexpr uint16_t kSilkRateLevelCdf[2][10] = {
    {0, 2005, 12717, 20281, 31328, 36234, 45816, 57753, 63104, 65535},
    {0, 8553, 23489, 36031, 46295, 53519, 56519, 59151, 64185, 65535}};
// The cost in bits of each index of kSilkRateLevelCdf, so the two tables must change together. The
// first index has 2005 of 65535, which costs 5.03 bits, times 64 is 322.
inline constexpr int16_t kSilkRateLevelBits_Q6[2][9] = {
    {322, 167, 199, 164, 239, 178, 157, 231, 304}, {188, 137, 153, 171, 204, 285, 297, 237, 358}};

// Where the table for a parent of p pulses starts among the split tables of its size.
inline constexpr uint8_t kSilkSplitOffsets[19] = {0,  0,  3,  7,   12,  18,  25,  33,  42, 52,
                                                  63, 75, 88, 102, 117, 133, 150, 168, 187};
// One above the largest count, so it cannot be taken for a real one.
inline constexpr int kSilkPulseEscape = 19;
// Also the last index of kSilkSplitOffsets. A parent of p pulses can split in p + 1 ways and takes
// p + 2 entries there: 1 starts at 0 and takes 3, 2 starts at 3 and takes 4, 3 starts at 7.
inline constexpr int kSilkMaxPulsesPerBlock = 18;

// By signal type and offset type.
inline constexpr int16_t kSilkOffsets_Q10[2][2] = {{32, 100}, {100, 256}};

// 0.95, 0.7 and 0.5.
inline constexpr int16_t kSilkLtpScales_Q14[3] = {15565, 11469, 8192};

// Lag offsets by subframe and contour: at 8 kHz, and at the other rates.
inline constexpr int kSilkContours8kHz = 11;
// The width of kSilkContourTable; an index from the 8 kHz table does not mean the same contour
// there.
inline constexpr int kSilkContours = 34;
// A contour is a column: with a lag of 50, contour 1 gives 52, 51, 50 and 49 for the four
// subframes, and contour 0 leaves it flat.
inline constexpr int8_t kSilkContourTable8kHz[4][kSilkContours8kHz] = {
    {0, 2, -1, -1, -1, 0, 0, 1, 1, 0, 1},
    {0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0},
    {0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0},
    {0, -1, 2, 1, 0, 1, 1, 0, 0, -1, -1}};
// Chosen from speech by the correlation they recover; flat at contour 17.
inline constexpr int8_t kSilkContourTable[4][kSilkContours] = {
    {-9, -6, -2, -1, -1, -4, -3, -3, -1, -2, -2, -2, -1, -1, -1, 0, 0,
     0,  0,  1,  1,  1,  2,  2,  2,  1,  1,  3,  4,  0,  0,  3,  5, 8},
    {-3, -2, 0, -1, 0, -1, -1, 0, -1, -1, 0, -1, 0, 0, 0, 0, 0,
     0,  0,  0, 1,  0, 1,  0,  1, 0,  1,  1, 1,  0, 0, 1, 2, 3},
    {3, 2, 0, 2, 1, 2, 1, 2,  0,  1, 1,  1, 1,  0, 0, 0,  1,
     0, 0, 0, 0, 0, 0, 0, -1, -1, 0, -1, 0, -1, 1, 0, -1, -2},
    {9, 6,  2, 2, 1,  5,  4,  3,  1,  3,  3,  2,  2, 1, 0,  1,  1,
     0, -1, 0, 0, -1, -1, -2, -2, -1, -1, -3, -4, 0, 0, -2, -4, -7}};

// 8192 * cos(pi * i / 128)
inline constexpr int16_t kSilkCosine[129] = {
    8192,  8190,  8182,  8170,  8152,  8130,  8104,  8072,  8034,  7992,  7946,  7896,  7840,
    7778,  7714,  7644,  7568,  7490,  7406,  7318,  7224,  7128,  7026,  6922,  6812,  6698,
    6580,  6458,  6332,  6204,  6070,  5934,  5792,  5648,  5502,  5350,  5196,  5040,  4880,
    4718,  4552,  4382,  4212,  4038,  3862,  3684,  3502,  3320,  3134,  2948,  2760,  2570,
    2378,  2184,  1990,  1794,  1598,  1400,  1202,  1002,  802,   602,   402,   202,   0,
    -202,  -402,  -602,  -802,  -1002, -1202, -1400, -1598, -1794, -1990, -2184, -2378, -2570,
    -2760, -2948, -3134, -3320, -3502, -3684, -3862, -4038, -4212, -4382, -4552, -4718, -4880,
    -5040, -5196, -5350, -5502, -5648, -5792, -5934, -6070, -6204, -6332, -6458, -6580, -6698,
    -6812, -6922, -7026, -7128, -7224, -7318, -7406, -7490, -7568, -7644, -7714, -7778, -7840,
    -7896, -7946, -7992, -8034, -8072, -8104, -8130, -8152, -8170, -8182, -8190, -8192};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_CONSTANT_TABLES_H_
