// The system's own volume of a sound endpoint, 0 to 255; where the system has no endpoint volumes,
// of the first wave device's mixer.
#ifndef MODULES_AUDIO_DEVICE_WIN_SYSTEM_VOLUME_H_
#define MODULES_AUDIO_DEVICE_WIN_SYSTEM_VOLUME_H_

#include <cstdint>
#include <string>

#include "platform/core_audio.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

constexpr uint32_t kMaxSystemVolume = 255;

// Version 6 and later.
bool SystemHasEndpointVolumes();

// endpoint_id: empty for the default console endpoint. 0 on success, else -1.
int32_t GetSystemVolume(Tracer trace, EDataFlow flow, const std::string& endpoint_id,
                        uint32_t* volume);
int32_t SetSystemVolume(Tracer trace, EDataFlow flow, const std::string& endpoint_id,
                        uint32_t volume);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_SYSTEM_VOLUME_H_
