// The system's own volume of a direction, 0 to 255: of the default console endpoint where the
// system has endpoint volumes, else of the first wave device's mixer.
#ifndef MODULES_AUDIO_DEVICE_WIN_SYSTEM_VOLUME_H_
#define MODULES_AUDIO_DEVICE_WIN_SYSTEM_VOLUME_H_

#include <cstdint>

#include "platform/core_audio.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

constexpr uint32_t kMaxSystemVolume = 255;

// Version 6 and later.
bool SystemHasEndpointVolumes();

// 0 on success, else -1.
int32_t GetSystemVolume(Tracer trace, EDataFlow flow, uint32_t* volume);
int32_t SetSystemVolume(Tracer trace, EDataFlow flow, uint32_t volume);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_SYSTEM_VOLUME_H_
