// The trained tables of the SILK bitstream: codebooks and probabilities. They form one record, so
// that the program that trains them can give an encoder another set.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_TABLES_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_TABLES_H_

#include <cstdint>

namespace OrvanRTC {

inline constexpr int kSilkMaxFrame = 480;     // 20 ms at 24 kHz
inline constexpr int kSilkMaxSubframe = 120;  // 5 ms
inline constexpr int kSilkMaxOrder = 16;
inline constexpr int kSilkMaxNlsfStages = 10;
inline constexpr int kSilkMaxNlsfVectors = 216;

enum SilkSignalType : int32_t { kSilkVoiced = 0, kSilkUnvoiced = 1 };

template <int kOrder, int kStages, int kVectors>
struct SilkNlsfTables {
  int16_t vectors_Q15[kVectors][kOrder];  // the stages one after the other
  int16_t rates_Q5[kVectors];
  uint16_t cdfs[kVectors + kStages];  // one table a stage
  int16_t min_spacing_Q15[kOrder + 1];
};

template <int kVectors>
struct SilkLtpTables {
  int16_t taps_Q14[kVectors][5];
  int16_t bits_Q6[kVectors];
  uint16_t cdf[kVectors + 1];
};

struct SilkTables {
  uint16_t gain_cdf[2][65];  // by signal type
  uint16_t delta_gain_cdf[46];

  // Stage sizes: kSilkNlsfStageSizes.
  SilkNlsfTables<10, 6, 120> nlsf10_voiced;
  SilkNlsfTables<10, 6, 72> nlsf10_unvoiced;
  SilkNlsfTables<16, 10, 216> nlsf16_voiced;
  SilkNlsfTables<16, 10, 104> nlsf16_unvoiced;

  uint16_t lag_cdf_8kHz[130];
  uint16_t lag_cdf_12kHz[194];
  uint16_t lag_cdf_16kHz[258];
  uint16_t lag_cdf_24kHz[386];
  uint16_t contour_cdf_8kHz[12];
  uint16_t contour_cdf[35];

  // By periodicity index.
  SilkLtpTables<10> ltp_weak;
  SilkLtpTables<20> ltp_middle;
  SilkLtpTables<40> ltp_strong;

  // By rate level; level 9 is read after an escape. Symbol 19 is the escape.
  uint16_t pulse_count_cdf[10][21];
  int16_t pulse_count_bits_Q6[9][20];
  // How p pulses split into halves, for parents of 16, 8, 4 and 2 samples; the table of p starts
  // at kSilkSplitOffsets[p] (constant_tables.h).
  uint16_t split_cdf[4][207];
  // Width of "negative" by 9 * (2 * signal type + offset type) + rate level.
  uint16_t sign_cdf[36];
};

// The set that every product build speaks.
extern const SilkTables kSilkTables;

// By order (10, 16) and signal type.
inline constexpr int kSilkNlsfStageSizes[2][2][kSilkMaxNlsfStages] = {
    {{64, 16, 8, 8, 8, 16}, {32, 8, 8, 8, 8, 8}},
    {{128, 16, 8, 8, 8, 8, 8, 8, 8, 16}, {32, 8, 8, 8, 8, 8, 8, 8, 8, 8}}};

// One NLSF codebook as the coders use it; points into a SilkTables.
struct SilkNlsfCodebook {
  struct Stage {
    int size;
    const int16_t* vectors_Q15;  // size rows of order values
    const int16_t* rates_Q5;
  };
  int order;
  int stages;
  Stage stage[kSilkMaxNlsfStages];
  const uint16_t* cdfs[kSilkMaxNlsfStages];  // of the stages
  int starts[kSilkMaxNlsfStages];            // where a search in each begins
  const int16_t* min_spacing_Q15;            // order + 1 values
};

SilkNlsfCodebook GetSilkNlsfCodebook(const SilkTables& tables, int order, int signal_type);

struct SilkLtpCodebook {
  int size;
  const int16_t (*taps_Q14)[5];
  const int16_t* bits_Q6;
  const uint16_t* cdf;
  int start;
};

SilkLtpCodebook GetSilkLtpCodebook(const SilkTables& tables, int periodicity);

const uint16_t* SilkLagCdf(const SilkTables& tables, int fs_kHz);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_TABLES_H_
