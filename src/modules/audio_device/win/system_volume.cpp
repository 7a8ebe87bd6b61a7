#include "modules/audio_device/win/system_volume.h"

#include <algorithm>

#include "modules/audio_device/win/endpoint_volume_control.h"
#include "modules/audio_device/win/mixer_line_volume.h"
#include "platform/system_state.h"

namespace OrvanRTC {
namespace {

int32_t MixerKind(EDataFlow flow) {
  return flow == eCapture ? MixerLineVolume::kCapture : MixerLineVolume::kRender;
}

}  // namespace

bool SystemHasEndpointVolumes() {
  OSVERSIONINFOEXW version = {};
  version.dwOSVersionInfoSize = sizeof(version);
  return GetVersionExW(&version) && version.dwMajorVersion > 5;
}

int32_t GetSystemVolume(Tracer trace, EDataFlow flow, const std::string& endpoint_id,
                        uint32_t* volume) {
  int32_t level = -1;
  if (SystemHasEndpointVolumes()) {
    EndpointVolumeControl control(trace);
    if (control.Select(flow, endpoint_id)) {
      level = control.GetVolume();
    }
  } else {
    MixerLineVolume mixer;
    if (mixer.Open(0, MixerKind(flow))) level = mixer.GetVolume();
    if (level >= 0) level = (level * static_cast<int32_t>(kMaxSystemVolume) + 50) / 100;
  }
  if (level < 0) return -1;
  *volume = static_cast<uint32_t>(level);
  return 0;
}

int32_t SetSystemVolume(Tracer trace, EDataFlow flow, const std::string& endpoint_id,
                        uint32_t volume) {
  volume = std::min(volume, kMaxSystemVolume);
  if (SystemHasEndpointVolumes()) {
    EndpointVolumeControl control(trace);
    return control.Select(flow, endpoint_id) && control.SetVolume(volume) ? 0 : -1;
  }
  MixerLineVolume mixer;
  const uint32_t percent = (volume * 100 + kMaxSystemVolume / 2) / kMaxSystemVolume;
  return mixer.Open(0, MixerKind(flow)) && mixer.SetVolume(percent) ? 0 : -1;
}

}  // namespace OrvanRTC
