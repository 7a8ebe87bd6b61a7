// The gain control of one captured channel: it proposes microphone levels (or stands in for the
// microphone with a gain of its own) and hands the sound to the compressor.
//
// All functions answer 0, or -1 with the reason in AnalogAgc_get_error_code.
#ifndef MODULES_AUDIO_PROCESSING_AGC_ANALOG_AGC_H_
#define MODULES_AUDIO_PROCESSING_AGC_ANALOG_AGC_H_

#include <cstdint>

#include "modules/audio_processing/agc/digital_agc.h"

namespace OrvanRTC {

struct AnalogAgc;

enum AgcError : int32_t {
  kAgcUnspecifiedError = 18000,
  kAgcUninitializedError = 18002,
  kAgcBadParameterError = 18004,
};

struct AnalogAgcConfig {
  int32_t target_level_dbfs = 3;  // 0..31, below full scale
  int32_t compression_gain_db = 9;
  bool limiter = true;
};

AnalogAgc* AnalogAgc_Create();
void AnalogAgc_Free(AnalogAgc* agc);
// Levels are those of the microphone's slider; rate_hz is 8000, 16000 or 32000.
int32_t AnalogAgc_Init(AnalogAgc* agc, int32_t min_level, int32_t max_level, int32_t mode,
                       int32_t rate_hz);
int32_t AnalogAgc_SetConfig(AnalogAgc* agc, const AnalogAgcConfig& config);

// All blocks have 10 or 20 ms. Above 16 kHz they are split into two bands, and `high` is needed.

int32_t AnalogAgc_AddFarend(AnalogAgc* agc, const int16_t* samples, int32_t count);
// Measures the microphone's signal, and raises it when the slider is at its end.
int32_t AnalogAgc_AddMic(AnalogAgc* agc, int16_t* low, int16_t* high, int32_t count);
// Takes the place of AddMic where no slider can be moved: applies the gain that the level means.
int32_t AnalogAgc_VirtualMic(AnalogAgc* agc, int16_t* low, int16_t* high, int32_t count,
                             int32_t level_in, int32_t* level_out);
// out may be in. With `echo` the level does not rise. `saturated`: too loud at the lowest level.
int32_t AnalogAgc_Process(AnalogAgc* agc, const int16_t* low_in, const int16_t* high_in,
                          int32_t count, int16_t* low_out, int16_t* high_out, int32_t level_in,
                          int32_t* level_out, bool echo, bool* saturated);

int32_t AnalogAgc_get_error_code(const AnalogAgc* agc);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AGC_ANALOG_AGC_H_
