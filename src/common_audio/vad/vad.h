// Voice activity detector: tells speech from noise in frames of 10, 20 or 30 ms.
#ifndef COMMON_AUDIO_VAD_VAD_H_
#define COMMON_AUDIO_VAD_VAD_H_

#include <cstdint>

namespace OrvanRTC {

struct VadInst;

// All return 0 or -1, unless stated.
int RtcVad_Create(VadInst** handle);
int RtcVad_Free(VadInst* handle);
// Starts afresh, in mode 0.
int RtcVad_Init(VadInst* handle);
// 0 finds the most speech, 3 takes the least noise for speech.
int RtcVad_SetMode(VadInst* handle, int mode);
int RtcVad_ValidRateAndFrameLength(int rate_hz, int frame_length);
// At 8000, 16000, 32000 or 48000 Hz. 1 speech, 0 none, -1 error.
int RtcVad_Process(VadInst* handle, int rate_hz, const int16_t* frame, int frame_length);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_VAD_VAD_H_
