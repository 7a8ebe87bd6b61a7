// Until the platform's devices stand the dummy takes their place; they bring their own factory, and
// then this file goes.
#include "modules/audio_device/audio_device_dummy.h"
#include "modules/audio_device/platform_audio_device.h"

namespace OrvanRTC {

std::shared_ptr<AudioDeviceGeneric> CreatePlatformAudioDevice(int32_t, AudioLayer&) {
  return std::make_shared<AudioDeviceDummy>();
}

}  // namespace OrvanRTC
