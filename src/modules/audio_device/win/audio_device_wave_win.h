// The sound device over the wave calls, for systems without Core Audio.
#ifndef MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_WAVE_WIN_H_
#define MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_WAVE_WIN_H_

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/win/audio_mixer_manager_win.h"
#include "modules/audio_device/win/core_audio_endpoints.h"
#include "modules/audio_device/win/microphone_volume_threads.h"
#include "modules/audio_device/win/wave_playout_pacer.h"
#include "modules/audio_device/win/wave_recording_delay.h"
#include "modules/audio_device/win/windows_sound_device.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// One thread, woken every 2 ms, works on both directions. The device lock guards what is no atomic;
// it is left around every call into the buffer and before every wait for a thread.
class AudioDeviceWindowsWave final : public WindowsSoundDevice,
                                     public std::enable_shared_from_this<AudioDeviceWindowsWave> {
 public:
  static std::shared_ptr<AudioDeviceWindowsWave> Create(Tracer trace);
  ~AudioDeviceWindowsWave() override;

  int32_t ActiveAudioLayer(AudioLayer* layer) const override;
  int32_t Init() override;
  int32_t Terminate() override;

  int16_t PlayoutDevices() override;
  int16_t RecordingDevices() override;
  int32_t PlayoutDeviceName(uint16_t index, char* name, char* guid) override;
  int32_t RecordingDeviceName(uint16_t index, char* name, char* guid) override;
  int32_t PlayoutDeviceId(char* id) override;
  int32_t RecordingDeviceId(char* id) override;
  int32_t CurrentPlayoutDeviceName(char* name) override;
  int32_t CurrentRecordingDeviceName(char* name) override;
  int32_t SetPlayoutDevice(WindowsDeviceType role) override;
  int32_t SetPlayoutDevice(const char* id) override;
  int32_t SetPlayoutDevice(uint16_t index) override;
  int32_t SetRecordingDevice(WindowsDeviceType role) override;
  int32_t SetRecordingDevice(const char* id) override;
  int32_t SetRecordingDevice(uint16_t index) override;

  int32_t PlayoutIsAvailable(bool* available) override;
  int32_t InitPlayout() override;
  bool PlayoutIsInitialized() const override { return playout_.initialized; }
  int32_t RecordingIsAvailable(bool* available) override;
  int32_t InitRecording() override;
  bool RecordingIsInitialized() const override { return recording_.initialized; }
  void SetLoopbackFollowsPlayout(bool) override {}
  int32_t InitLoopback() override { return 0; }
  int32_t StartLoopback() override { return 0; }
  int32_t StopLoopback() override { return 0; }
  int32_t StartPlayout() override;
  int32_t StopPlayout() override;
  bool Playing() const override { return playout_.running; }
  int32_t StartRecording() override;
  int32_t StopRecording() override;
  bool Recording() const override { return recording_.running; }

  int32_t SetWaveOutVolume(uint16_t left, uint16_t right) override;
  int32_t WaveOutVolume(uint16_t* left, uint16_t* right) const override;
  int32_t SpeakerIsAvailable(bool* available) override;
  int32_t InitSpeaker() override;
  bool SpeakerIsInitialized() const override { return mixers_.SpeakerIsInitialized(); }
  int32_t MicrophoneIsAvailable(bool* available) override;
  int32_t InitMicrophone() override;
  bool MicrophoneIsInitialized() const override { return mixers_.MicrophoneIsInitialized(); }
  int32_t SpeakerVolumeIsAvailable(bool* available) override;
  int32_t SetSpeakerVolume(uint32_t volume) override;
  int32_t SpeakerVolume(uint32_t* volume) const override;
  int32_t MaxSpeakerVolume(uint32_t* volume) const override;
  int32_t MinSpeakerVolume(uint32_t* volume) const override;
  int32_t SpeakerVolumeStepSize(uint16_t* step) const override;
  int32_t MicrophoneVolumeIsAvailable(bool* available) override;
  int32_t SetMicrophoneVolume(uint32_t volume) override;
  int32_t MicrophoneVolume(uint32_t* volume) const override;
  int32_t MaxMicrophoneVolume(uint32_t* volume) const override;
  int32_t MinMicrophoneVolume(uint32_t* volume) const override;
  int32_t MicrophoneVolumeStepSize(uint16_t* step) const override;
  int32_t SpeakerMuteIsAvailable(bool* available) override;
  int32_t SetSpeakerMute(bool enable) override { return mixers_.SetSpeakerMute(enable); }
  int32_t SpeakerMute(bool* enabled) const override { return mixers_.SpeakerMute(enabled); }
  int32_t MicrophoneMuteIsAvailable(bool* available) override;
  int32_t SetMicrophoneMute(bool enable) override { return mixers_.SetMicrophoneMute(enable); }
  int32_t MicrophoneMute(bool* enabled) const override { return mixers_.MicrophoneMute(enabled); }
  int32_t MicrophoneBoostIsAvailable(bool* available) override;
  int32_t SetMicrophoneBoost(bool enable) override { return mixers_.SetMicrophoneBoost(enable); }
  int32_t MicrophoneBoost(bool* enabled) const override { return mixers_.MicrophoneBoost(enabled); }

  int32_t SetStereoPlayout(bool enable) override;
  int32_t StereoPlayout(bool* enabled) const override;
  int32_t SetStereoRecording(bool enable) override;
  int32_t StereoRecording(bool* enabled) const override;

  bool PlayoutWarning() const override { return pacer_.warning(); }
  bool RecordingWarning() const override { return recording_warning_; }
  void ClearPlayoutWarning() override { pacer_.ClearWarning(); }
  void ClearRecordingWarning() override { recording_warning_ = false; }
  void AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>& buffer) override;

 private:
  uint16_t AdaptedBufferMs() const override;

  static constexpr uint16_t kHeaders = 200;
  static constexpr uint32_t kBlockFrames = kWaveRate / 100;

  using LockGuard = std::unique_lock<CriticalSectionWrapper>;

  template <typename Handle>
  struct Direction {
    explicit Direction(uint8_t channel_count) : channels(channel_count) {}

    WaveSelection selection;
    bool specified = false;
    std::string id;  // of a chosen device; empty while that of the role is used

    std::atomic<uint8_t> channels;
    uint32_t BlockBytes() const { return kBlockFrames * 2 * channels; }

    Handle handle = nullptr;  // null: closed
    uint16_t next_header = 0;
    std::array<WAVEHDR, kHeaders> headers = {};
    std::array<std::array<int16_t, 2 * kBlockFrames>, kHeaders> blocks = {};

    // The thread confirms a start, so that the caller knows that sound moves.
    std::atomic<bool> initialized = false;
    std::atomic<bool> start_requested = false;
    std::atomic<bool> running = false;
    const std::unique_ptr<EventWrapper> started = EventWrapper::Create();
    std::mutex start_lock;  // one waits at a time

    uint32_t last_ms = 0;  // when the thread worked on it; owned by the thread
  };

  explicit AudioDeviceWindowsWave(Tracer trace);
  bool CheckCall(const char* call, MMRESULT result) const;  // true: succeeded, else it is traced
  void CheckHeaderCall(const char* call, uint16_t header, MMRESULT result) const;
  void TraceMissingFormats(DWORD formats) const;
  int32_t StopThreads();

  // audio_device_wave_win_selection.cpp
  template <typename Capabilities, typename Handle>
  int32_t DeviceName(const char* call, MMRESULT (*get_capabilities)(DWORD_PTR, Capabilities*, UINT),
                     MMRESULT (*message)(Handle, UINT, DWORD_PTR, DWORD_PTR), uint16_t index,
                     char* name, char* guid) const;
  template <typename Handle>
  bool FindChosen(Direction<Handle>& direction);  // by its id, if there is one. Needs the lock.
  template <typename Handle, typename Value>
  int32_t Select(Direction<Handle>& direction, Value value, UINT device_count);
  // The id of the endpoint that opens; empty when there is none.
  std::string SelectedEndpoint(EDataFlow flow) const;

  // audio_device_wave_win_thread.cpp
  static bool ThreadProcess(void* device);
  void ThreadProcess();
  template <typename Handle>
  int32_t Start(Direction<Handle>& direction, const char* timeout_text, const char* failure_text);
  template <typename Handle>
  void ConfirmStart(Direction<Handle>& direction, bool (AudioDeviceWindowsWave::*prepare)(),
                    uint32_t now_ms);
  void RestartTimerIfNeeded(uint32_t now_ms);

  // audio_device_wave_win_playout.cpp
  bool PrepareStartPlayout();
  bool PlayProc(LockGuard& guard);
  bool Write(const int16_t* samples);
  void CountWriteError();
  uint32_t GetPlayoutBufferDelay(uint32_t* position);

  // audio_device_wave_win_recording.cpp
  bool PrepareStartRecording();
  void RecordBlocks(uint32_t now_ms);
  int32_t RecProc(LockGuard& guard);
  bool DeliverBlock(LockGuard& guard, const WAVEHDR& header);
  bool PutBackHeader();
  void RaiseRecordingError(const char* what, uint32_t value);
  void MonitorRecording(uint32_t now_ms);
  uint32_t ReadRecordingPosition(const char* call = "waveInGetPosition()");

  // audio_device_wave_win_volume.cpp
  bool HasWaveVolume() const;
  template <typename Query>
  int32_t AskMixer(int32_t (AudioDeviceWindowsWave::*init)(), Query query,
                   int32_t (AudioMixerManager::*close)(), bool* available);

  const std::unique_ptr<CriticalSectionWrapper> lock_ = CriticalSectionWrapper::Create();
  const std::unique_ptr<EventWrapper> timer_ = EventWrapper::Create();
  std::unique_ptr<ThreadWrapper> thread_;
  std::shared_ptr<MicrophoneVolumeThreads> volume_threads_;
  std::shared_ptr<AudioDeviceBuffer> buffer_;  // null until attached
  AudioMixerManager mixers_;

  Direction<HWAVEOUT> playout_{2};
  Direction<HWAVEIN> recording_{1};

  // Playout.
  WavePlayoutPacer pacer_;
  uint32_t write_errors_ = 0;

  // Recording.
  WaveRecordingDelay recording_delay_;
  WaveClockDrift drift_;
  uint16_t put_back_count_ = 0;  // headers collected since the start, as far as it matters
  uint16_t put_back_delay_ = 4;  // headers between collecting one and giving it back
  uint16_t partial_sightings_ = 0;
  uint32_t recorded_bytes_ = 0;  // since the last check of the recording's pace
  uint32_t last_pace_check_ms_ = 0;
  std::atomic<bool> recording_warning_ = false;

  // The timer, as the thread sees it.
  uint32_t last_wake_up_ms_ = 0;
  int timer_faults_ = 0;
  int timer_restarts_ = 0;

  const bool has_endpoint_volumes_;
  std::atomic<uint32_t> min_microphone_volume_ = 0;
  std::atomic<uint32_t> max_microphone_volume_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_WAVE_WIN_H_
