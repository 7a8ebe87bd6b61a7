// One detector of howling, with a measure of how often both ends are loud together. It lets the
// capture through as it is, or lowers it while there is howling.
//
// All functions answer 0, or -1 with the reason in ExceptionDetection_get_error_code.
#ifndef MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_EXCEPTION_DETECTION_H_
#define MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_EXCEPTION_DETECTION_H_

#include <cstdint>

#include "modules/audio_processing/exception_detection/exception_detection_core.h"

namespace OrvanRTC {

struct ExceptionDetector;

enum ExceptionDetectionError : int32_t {
  kEdUnspecifiedError = 12000,
  kEdUnsupportedFunctionError = 12001,
  kEdUninitializedError = 12002,
  kEdNullPointerError = 12003,
  kEdBadParameterError = 12004,
  kEdBadParameterWarning = 12050,  // the block was processed all the same
};

int32_t ExceptionDetection_Create(ExceptionDetector** handle);
int32_t ExceptionDetection_Free(ExceptionDetector* handle);
int32_t ExceptionDetection_Init(ExceptionDetector* handle, int32_t rate_hz);  // 8000, 16000, 32000

// Blocks have 80 or 160 samples.
int32_t ExceptionDetection_BufferFarend(ExceptionDetector* handle, const int16_t* far,
                                        int32_t count);
// Works in place; the high band is needed at 32000 Hz only. delay_ms is the time from
// ExceptionDetection_BufferFarend to the loudspeaker plus the time from the microphone to this
// call.
int32_t ExceptionDetection_Process(ExceptionDetector* handle, int16_t* low_band, int16_t* high_band,
                                   int32_t count, int32_t delay_ms, float voice_probability);

int32_t ExceptionDetection_get_error_code(const ExceptionDetector* handle);
ExceptionDetectionCore* ExceptionDetection_core(ExceptionDetector* handle);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_EXCEPTION_DETECTION_EXCEPTION_DETECTION_H_
