// Finds the speaker and the microphone line of every mixer, and controls those of the wave device
// in use: volume, mute and boost.
#ifndef MODULES_AUDIO_DEVICE_WIN_AUDIO_MIXER_MANAGER_WIN_H_
#define MODULES_AUDIO_DEVICE_WIN_AUDIO_MIXER_MANAGER_WIN_H_

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "modules/audio_device/win/wave_selection.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Results are 0 and -1. Enumerate before each opening: closing forgets the line.
class AudioMixerManager {
 public:
  explicit AudioMixerManager(Tracer trace);
  ~AudioMixerManager();
  AudioMixerManager(const AudioMixerManager&) = delete;
  AudioMixerManager& operator=(const AudioMixerManager&) = delete;

  // Reads every control of every line, so that the trace shows what the system's mixers refuse.
  int32_t EnumerateAll();
  int32_t EnumerateSpeakers();
  int32_t EnumerateMicrophones();

  int32_t OpenSpeaker(const WaveSelection& device);
  int32_t OpenMicrophone(const WaveSelection& device);
  int32_t CloseSpeaker();
  int32_t CloseMicrophone();
  int32_t Close();
  bool SpeakerIsInitialized() const;
  bool MicrophoneIsInitialized() const;

  int32_t SpeakerVolumeIsAvailable(bool* available) const;
  int32_t SpeakerMuteIsAvailable(bool* available) const;
  int32_t MaxSpeakerVolume(uint32_t* volume) const;
  int32_t MinSpeakerVolume(uint32_t* volume) const;
  int32_t SpeakerVolumeStepSize(uint16_t* step) const;
  int32_t SetSpeakerMute(bool enable);
  int32_t SpeakerMute(bool* enabled) const;

  int32_t MicrophoneVolumeIsAvailable(bool* available) const;
  int32_t MicrophoneMuteIsAvailable(bool* available) const;
  int32_t MicrophoneBoostIsAvailable(bool* available) const;
  int32_t MaxMicrophoneVolume(uint32_t* volume) const;
  int32_t MinMicrophoneVolume(uint32_t* volume) const;
  int32_t MicrophoneVolumeStepSize(uint16_t* step) const;
  int32_t SetMicrophoneVolume(uint32_t volume);
  int32_t MicrophoneVolume(uint32_t* volume) const;
  int32_t SetMicrophoneMute(bool enable);
  int32_t MicrophoneMute(bool* enabled) const;
  int32_t SetMicrophoneBoost(bool enable);
  int32_t MicrophoneBoost(bool* enabled) const;

 private:
  static constexpr UINT kMaxMixers = 40;

  // The line of one mixer that is controlled, with the ids of its controls.
  struct Line {
    bool valid = false;
    std::optional<DWORD> volume;
    std::optional<DWORD> mute;
    std::optional<DWORD> boost;
  };
  struct Side {
    const char* const missing;  // "output" or "input"
    HMIXER mixer = nullptr;     // null: closed
    UINT mixer_index = 0;
    std::array<Line, kMaxMixers> lines;

    const Line& open_line() const { return lines[mixer_index]; }
  };
  using Controls = std::vector<MIXERCONTROLW>;

  bool GetLine(UINT mixer, DWORD destination, int source, MIXERLINEW* line) const;
  DWORD CountDestinations(UINT mixer) const;
  bool GetControls(UINT mixer, const MIXERLINEW& line, Controls* controls) const;
  static void StoreControls(const Controls& controls, bool boolean_boosts, Line* line);
  bool FindSelectedSource(UINT mixer, const MIXERCONTROLW& mux, DWORD* source) const;
  void FindSpeakerLine(UINT mixer, Line* line) const;
  void FindMicrophoneLine(UINT mixer, Line* line) const;
  bool FindMicrophoneControls(UINT mixer, const MIXERLINEW& destination, Line* line) const;

  template <typename Handle>
  UINT FindMixer(const char* direction, WaveOpenFunction<Handle> open, MMRESULT (*close)(Handle),
                 DWORD object_kind, int channels, const WaveSelection& device) const;
  int32_t Open(Side& side, UINT mixer_index, const char* what);
  static void CloseMixer(Side& side);
  int32_t Close(Side& side);

  bool IsOpen(const Side& side) const;
  int32_t IsAvailable(const Side& side, const std::optional<DWORD> Line::*control,
                      bool* available) const;
  // What the volume control of the open mixer tells about itself.
  int32_t DescribeVolume(const Side& side, MIXERCONTROLW* control) const;
  template <typename Value>
  int32_t ReadVolumeRange(const Side& side, DWORD (*read)(const MIXERCONTROLW&),
                          Value* value) const;
  int32_t GetValue(HMIXEROBJ object, DWORD object_kind, const MIXERCONTROLW& control,
                   MIXERCONTROLDETAILS_UNSIGNED* values) const;
  std::optional<DWORD> FindControl(const Side& side, const std::optional<DWORD> Line::*control,
                                   const char* missing) const;
  int32_t GetValue(const Side& side, const std::optional<DWORD> Line::*control, const char* missing,
                   uint32_t* value) const;
  int32_t SetValue(const Side& side, const std::optional<DWORD> Line::*control, const char* missing,
                   uint32_t value) const;
  int32_t GetSwitch(const Side& side, const std::optional<DWORD> Line::*control,
                    const char* missing, bool* on) const;

  const Tracer trace_;
  const std::unique_ptr<CriticalSectionWrapper> lock_ = CriticalSectionWrapper::Create();
  Side speaker_{"output", nullptr, 0, {}};
  Side microphone_{"input", nullptr, 0, {}};
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_AUDIO_MIXER_MANAGER_WIN_H_
