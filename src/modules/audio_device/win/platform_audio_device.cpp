#include "modules/audio_device/platform_audio_device.h"

#include "modules/audio_device/win/audio_device_core_win.h"
#include "modules/audio_device/win/audio_device_wave_win.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

std::shared_ptr<AudioDeviceGeneric> CreatePlatformAudioDevice(Tracer trace, AudioLayer& layer) {
  if (layer != kWindowsWaveAudio) {
    if (AudioDeviceWindowsCore::CoreAudioIsSupported()) {
      return AudioDeviceWindowsCore::Create(trace);
    }
    trace.Warning("Windows Core Audio is *not* supported => Wave APIs will be utilized instead");
    layer = kWindowsWaveAudio;
  }
  return AudioDeviceWindowsWave::Create(trace);
}

}  // namespace OrvanRTC
