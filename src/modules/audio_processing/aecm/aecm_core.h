// The signal core of the mobile echo control: frames of 80 samples in, the same without echo out.
// It works in 16 bits on one band of 8000 or 16000 Hz; a band above that is only let through or
// not.
#ifndef MODULES_AUDIO_PROCESSING_AECM_AECM_CORE_H_
#define MODULES_AUDIO_PROCESSING_AECM_AECM_CORE_H_

#include <cstdint>

namespace OrvanRTC {

struct AecmCore;

constexpr int kAecmFrame = 80;         // samples
constexpr int kAecmEchoPathSize = 65;  // values

int RtcAecm_CreateCore(AecmCore** core);  // -1 and null when memory is short
int RtcAecm_FreeCore(AecmCore* core);
// rate_hz is 8000, 16000 or 32000. All starts anew, the settings too.
int RtcAecm_InitCore(AecmCore* core, int rate_hz);
// echo_mode is the route, 0..4, and magic_id the device model. With quiet_earpiece the control
// looks whether there is any echo at all, and if not lets everything through.
void RtcAecm_SetConfigCore(AecmCore* core, bool comfort_noise, int echo_mode, bool quiet_earpiece,
                           int magic_id);

void RtcAecm_InitEchoPathCore(AecmCore* core, const int16_t path[kAecmEchoPathSize]);
const int16_t* RtcAecm_EchoPathCore(const AecmCore* core);

// near_clean is the near end after noise suppression, or null. The high band goes with neither
// near_clean nor a single null. 0, or -1 when the delay cannot be estimated.
int RtcAecm_ProcessFrame(AecmCore* core, const int16_t* far, const int16_t* near_noisy,
                         const int16_t* near_clean, int16_t* out, const int16_t* near_high,
                         int16_t* out_high);

// 0 undecided, 1 echo, 2 somebody here, 3 both.
int RtcAecm_GetStatus(const AecmCore* core);
int RtcAecm_GetExtraSuppressionLevel(const AecmCore* core);  // dB

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AECM_AECM_CORE_H_
