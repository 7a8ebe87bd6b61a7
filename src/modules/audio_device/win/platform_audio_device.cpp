#include "modules/audio_device/platform_audio_device.h"

#include "modules/audio_device/win/audio_device_core_win.h"
#include "modules/audio_device/win/audio_device_wave_win.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {

std::shared_ptr<AudioDeviceGeneric> CreatePlatformAudioDevice(int32_t id, AudioLayer& layer) {
  if (layer != kWindowsWaveAudio) {
    if (AudioDeviceWindowsCore::CoreAudioIsSupported()) return AudioDeviceWindowsCore::Create(id);
    Trace::Add(kTraceWarning, kModuleAudioDevice, id,
               "Windows Core Audio is *not* supported => Wave APIs will be utilized instead");
    layer = kWindowsWaveAudio;
  }
  return AudioDeviceWindowsWave::Create(id);
}

}  // namespace OrvanRTC
