// The compressor and limiter at the end of every mode of the gain control.
#ifndef MODULES_AUDIO_PROCESSING_AGC_DIGITAL_AGC_H_
#define MODULES_AUDIO_PROCESSING_AGC_DIGITAL_AGC_H_

#include <algorithm>
#include <cstdint>

#include "modules/audio_processing/agc/agc_vad.h"

namespace OrvanRTC {

enum AgcMode : int32_t {
  kAgcModeUnchanged,
  kAgcModeAdaptiveAnalog,
  kAgcModeAdaptiveDigital,
  kAgcModeFixedDigital,
};

constexpr int kGainTableSize = 32;

struct DigitalAgc {
  int32_t envelope_slow = 0;
  int32_t envelope_fast = 0;
  int32_t gain = 1 << 16;                   // Q16, at the end of the last frame
  int32_t gain_table[kGainTableSize] = {};  // Q16, by the leading zeros of the squared level
  int32_t gate = 0;
  AgcMode mode = kAgcModeUnchanged;
  AgcVad vad_near;
  AgcVad vad_far;
  int32_t frames = 0;  // since the start, while the gain is still capped
};

inline int32_t LargestSquare(const int16_t* samples, int32_t count) {
  int32_t largest = 0;
  for (int32_t i = 0; i < count; ++i) largest = std::max(largest, samples[i] * samples[i]);
  return largest;
}

void DigitalAgc_Init(DigitalAgc* agc, AgcMode mode);

// Fills the table: quiet sound gets compression_gain_db, loud sound ends target_level_dbfs below
// full scale. 0, or -1 for a gain that is out of range.
int32_t DigitalAgc_CalculateGainTable(int32_t* gain_table, int32_t compression_gain_db,
                                      int32_t target_level_dbfs, bool limiter,
                                      int32_t analog_target);

// 10 ms of what is played.
void DigitalAgc_AddFarend(DigitalAgc* agc, const int16_t* samples, int32_t count);

// 10 ms of the band up to 4 or 8 kHz (80 or 160 samples), in place.
void DigitalAgc_Process(DigitalAgc* agc, int16_t* samples, int32_t count, bool low_level_signal);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AGC_DIGITAL_AGC_H_
