// One mobile echo control: the signal core with the queue of played samples, which it holds back
// until their echo may arrive.
//
// All functions answer 0, or -1 with the reason in RtcAecm_get_error_code.
#ifndef MODULES_AUDIO_PROCESSING_AECM_ECHO_CONTROL_MOBILE_H_
#define MODULES_AUDIO_PROCESSING_AECM_ECHO_CONTROL_MOBILE_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

struct AecMobile;

enum AecmError : int32_t {
  kAecmUnspecifiedError = 12000,
  kAecmUnsupportedFunctionError = 12001,
  kAecmUninitializedError = 12002,
  kAecmNullPointerError = 12003,
  kAecmBadParameterError = 12004,
  kAecmBadParameterWarning = 12100,  // the block was processed all the same
};

struct AecmConfig {
  bool comfort_noise = true;
  int echo_mode = 3;  // 0 quiet earpiece or headset .. 4 loud speakerphone
  bool quiet_earpiece = false;
  int magic_id = 0;  // device model
};

int32_t RtcAecm_Create(AecMobile** handle);
int32_t RtcAecm_Free(AecMobile* handle);
int32_t RtcAecm_Init(AecMobile* handle, int32_t rate_hz);  // 8000, 16000 or 32000
int32_t RtcAecm_set_config(AecMobile* handle, const AecmConfig& config);

// Blocks have 80 or 160 samples. While debug_recording is on, each call writes a record of four
// 16-bit numbers to the debug dump.
int32_t RtcAecm_BufferFarend(AecMobile* handle, const int16_t* far, int32_t count,
                             bool debug_recording);
// near_clean is the near end after noise suppression, or null; it is not used together with a high
// band, which may be null. out may be near, out_high near_high. delay_ms is the time from
// RtcAecm_BufferFarend to the loudspeaker plus the time from the microphone to this call.
int32_t RtcAecm_Process(AecMobile* handle, const int16_t* near_noisy, const int16_t* near_clean,
                        int16_t* out, int32_t count, int32_t delay_ms, const int16_t* near_high,
                        int16_t* out_high, bool debug_recording);

// What the control has learnt of the room, to begin with it in the next call: 65 values.
constexpr size_t kAecmEchoPathBytes = 130;
int32_t RtcAecm_InitEchoPath(AecMobile* handle, const void* path, size_t size);
int32_t RtcAecm_GetEchoPath(AecMobile* handle, void* path, size_t size);

int32_t RtcAecm_get_status(AecMobile* handle, int32_t* status);  // as RtcAecm_GetStatus
int32_t RtcAecm_GetExtraSuppression(const AecMobile* handle);    // dB
int32_t RtcAecm_get_error_code(const AecMobile* handle);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AECM_ECHO_CONTROL_MOBILE_H_
