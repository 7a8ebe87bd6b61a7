// The master volume of one mixer's recording or speakers line, in percent. Made for one reading or
// one setting.
#ifndef MODULES_AUDIO_DEVICE_WIN_MIXER_LINE_VOLUME_H_
#define MODULES_AUDIO_DEVICE_WIN_MIXER_LINE_VOLUME_H_

#include <cstdint>

#include "platform/wave_audio.h"

namespace OrvanRTC {

class MixerLineVolume {
 public:
  // No device asks for kCapture: where it would serve, the wave device finds its microphone's line.
  enum Kind : int32_t { kNone = -1, kCapture = 0, kRender = 1 };

  MixerLineVolume() = default;
  ~MixerLineVolume() { Close(); }
  MixerLineVolume(const MixerLineVolume&) = delete;
  MixerLineVolume& operator=(const MixerLineVolume&) = delete;

  // The mixer of the wave device with this index.
  bool Open(uint32_t device_index, int32_t kind);
  void Close();

  int32_t GetVolume() const;  // percent; -1 when it cannot be read
  bool SetVolume(uint32_t percent) const;

 private:
  // False also when the control has no range.
  bool FindControl(const MIXERLINEW& line, MIXERCONTROLW* control) const;
  bool FindDestination(MIXERLINEW* line) const;
  HMIXEROBJ object() const { return reinterpret_cast<HMIXEROBJ>(mixer_); }

  HMIXER mixer_ = nullptr;
  int32_t kind_ = kNone;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_MIXER_LINE_VOLUME_H_
