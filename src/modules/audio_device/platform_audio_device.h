// Makes the device that speaks to the platform's sound system; the files in win/ have its body.
#ifndef MODULES_AUDIO_DEVICE_PLATFORM_AUDIO_DEVICE_H_
#define MODULES_AUDIO_DEVICE_PLATFORM_AUDIO_DEVICE_H_

#include <memory>

#include "modules/audio_device/audio_device_generic.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// layer: kPlatformDefaultAudio, kWindowsWaveAudio or kWindowsCoreAudio. Where Core Audio is asked
// for and not supported, the wave device comes, a warning is traced and the layer becomes
// kWindowsWaveAudio. Null when no device can be made.
std::shared_ptr<AudioDeviceGeneric> CreatePlatformAudioDevice(Tracer trace, AudioLayer& layer);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_PLATFORM_AUDIO_DEVICE_H_
