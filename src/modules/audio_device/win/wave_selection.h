// Which wave device a direction uses, and how one is opened: by index, or through the system's
// mapper for a role.
#ifndef MODULES_AUDIO_DEVICE_WIN_WAVE_SELECTION_H_
#define MODULES_AUDIO_DEVICE_WIN_WAVE_SELECTION_H_

#include "modules/audio_device/audio_device_defines.h"
#include "platform/wave_audio.h"

namespace OrvanRTC {

constexpr int kWaveRate = 48000;

struct WaveSelection {
  bool by_index = false;
  uint16_t index = 0;
  WindowsDeviceType role = kDefaultDevice;
};

template <typename Handle>
using WaveOpenFunction = MMRESULT (*)(Handle*, UINT, const WAVEFORMATEX*, DWORD_PTR, DWORD_PTR,
                                      DWORD);

// open: waveOutOpen or waveInOpen. The device is asked for the format before it is opened.
template <typename Handle>
MMRESULT OpenWave(WaveOpenFunction<Handle> open, const WaveSelection& selection, int channels,
                  Handle* handle) {
  const WAVEFORMATEX format = Pcm16Format(kWaveRate, channels);
  const UINT device = selection.by_index ? selection.index : WAVE_MAPPER;
  const auto query = [&](DWORD flags) {
    return open(nullptr, device, &format, 0, 0, flags | WAVE_FORMAT_QUERY);
  };
  DWORD flags = CALLBACK_NULL;
  if (!selection.by_index && selection.role == kDefaultCommunicationDevice) {
    constexpr DWORD kForCommunication = WAVE_MAPPED_DEFAULT_COMMUNICATION_DEVICE;
    if (query(kForCommunication) == MMSYSERR_NOERROR) flags |= kForCommunication;
  } else if (const MMRESULT result = query(flags); result != MMSYSERR_NOERROR) {
    return result;
  }
  return open(handle, device, &format, 0, 0, flags);
}

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_WAVE_SELECTION_H_
