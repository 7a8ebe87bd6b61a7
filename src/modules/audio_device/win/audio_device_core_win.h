// The sound device over Core Audio: selects endpoints, negotiates formats, runs the streams on
// them, and reports endpoints that come and go.
#ifndef MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_CORE_WIN_H_
#define MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_CORE_WIN_H_

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "modules/audio_device/win/audio_device_notification_win.h"
#include "modules/audio_device/win/core_audio_endpoints.h"
#include "modules/audio_device/win/core_audio_stream.h"
#include "modules/audio_device/win/device_change_queue.h"
#include "modules/audio_device/win/microphone_volume_threads.h"
#include "modules/audio_device/win/windows_sound_device.h"
#include "platform/voice_capture_dsp.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class RenderStream;

// The device lock guards what is no atomic. It is never held while a thread is started or awaited.
class AudioDeviceWindowsCore final : public WindowsSoundDevice,
                                     private AudioDeviceStateSink,
                                     public std::enable_shared_from_this<AudioDeviceWindowsCore> {
 public:
  // Tries every endpoint; one that cannot be used makes the answer false.
  static bool CoreAudioIsSupported();

  static std::shared_ptr<AudioDeviceWindowsCore> Create(Tracer trace);
  ~AudioDeviceWindowsCore() override;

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
  void SetLoopbackFollowsPlayout(bool follows) override { loopback_follows_playout_ = follows; }
  int32_t InitLoopback() override;
  int32_t StartLoopback() override;
  int32_t StopLoopback() override;
  int32_t StartPlayout() override;
  int32_t StopPlayout() override;
  bool Playing() const override { return playout_.running; }
  int32_t StartRecording() override;
  int32_t StopRecording() override;
  bool Recording() const override { return recording_.running; }
  // Takes the default playout endpoint for communications as the one to listen to.
  int32_t InitLoopbackDevice();

  int32_t SpeakerIsAvailable(bool* available) override;
  int32_t InitSpeaker() override;
  bool SpeakerIsInitialized() const override { return speaker_initialized_; }
  int32_t MicrophoneIsAvailable(bool* available) override;
  int32_t InitMicrophone() override;
  bool MicrophoneIsInitialized() const override { return microphone_initialized_; }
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
  int32_t SetSpeakerMute(bool enable) override;
  int32_t SpeakerMute(bool* enabled) const override;
  int32_t MicrophoneMuteIsAvailable(bool* available) override;
  int32_t SetMicrophoneMute(bool enable) override;
  int32_t MicrophoneMute(bool* enabled) const override;
  int32_t MicrophoneBoostIsAvailable(bool* available) override;
  int32_t SetMicrophoneBoost(bool) override { return -1; }
  int32_t MicrophoneBoost(bool*) const override { return -1; }

  int32_t SetStereoPlayout(bool enable) override;
  int32_t StereoPlayout(bool* enabled) const override;
  int32_t SetStereoRecording(bool enable) override;
  int32_t StereoRecording(bool* enabled) const override;

  int32_t SoundDeviceControl(int32_t type, const void* in, uint32_t in_length, void* out,
                             uint32_t* out_length) override;
  int32_t EnableBuiltInAEC(bool enable) override;
  bool BuiltInAECIsEnabled() const override { return built_in_aec_; }

  bool DeviceChanged() const override { return device_changed_; }
  void ClearDeviceChanged() override { device_changed_ = false; }
  bool PlayoutWarning() const override { return false; }
  bool RecordingWarning() const override { return false; }
  void ClearPlayoutWarning() override {}
  void ClearRecordingWarning() override {}
  void AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>& buffer) override;

 private:
  uint16_t AdaptedBufferMs() const override;

  // Playout, recording or loopback.
  struct Direction {
    explicit Direction(EDataFlow direction_flow) : flow(direction_flow) {}

    const EDataFlow flow;
    ComPointer<IMMDevice> endpoint;
    WindowsDeviceType role = kDefaultCommunicationDevice;
    std::string id;
    std::string name;
    bool is_chosen = false;  // by its id or place, not for its role
    std::string missing_id;  // of the endpoint whose place the default took at a start
    // Without an endpoint the selected one is gone; it may come back, or the default takes its
    // place.
    bool IsSelected() const { return endpoint || !id.empty(); }
    std::array<int, 2> channel_priority = {2, 1};
    std::atomic<uint32_t> channels = 2;

    // From initialisation to stop; the thread runs from start to stop.
    std::shared_ptr<CoreAudioStream> stream;
    // Asked to end and not known to have ended. Kept by their threads alone: a capture stream
    // holds the device.
    struct Ending {
      std::string id;  // of its endpoint
      std::weak_ptr<CoreAudioStream> stream;
    };
    std::vector<Ending> ending;
    std::atomic<bool> initialized = false;
    std::atomic<bool> running = false;
    // Held by a start, and taken before the device lock. A stop on another thread ends the start
    // and waits for this.
    const std::unique_ptr<CriticalSectionWrapper> start_lock = CriticalSectionWrapper::Create();
  };

  explicit AudioDeviceWindowsCore(Tracer trace);
  bool EveryEndpointWorks();

  // audio_device_core_win_selection.cpp
  int16_t CountDevices(EDataFlow flow) const;
  int32_t DeviceName(const Direction& direction, uint16_t index, char* name, char* guid) const;
  int32_t Select(Direction& direction, WindowsDeviceType role);
  int32_t Select(Direction& direction, const char* id);
  int32_t Select(Direction& direction, uint16_t index);
  int32_t ReadText(const std::string& text, char* out) const;
  bool AcquireDefault(Direction& direction, WindowsDeviceType role);
  bool Reacquire(Direction& direction);
  void OnDeviceStateChanged(const WCHAR* endpoint_id, DWORD new_state) override;
  int32_t FindChangedKind(const std::string& endpoint_id, DWORD new_state);

  // audio_device_core_win_streams.cpp
  // Both need the lock; null when the device cannot be opened.
  std::shared_ptr<RenderStream> OpenPlayout();
  std::shared_ptr<CoreAudioStream> OpenRecording(
      const std::shared_ptr<MicrophoneVolumeThreads>& volume, CoreAudioFormat* format);
  int32_t Start(Direction& direction);
  int32_t Stop(Direction& direction);
  bool JoinEnding(Direction& direction);
  std::vector<Direction::Ending> Ending(Direction& direction);
  static void SetInitialized(Direction& direction, std::shared_ptr<CoreAudioStream> stream,
                             const CoreAudioFormat& format);
  bool SetDspProperties() const;
  static int32_t SetStereo(Direction& direction, bool enable);

  // audio_device_core_win_volume.cpp
  ComPointer<IAudioEndpointVolume> EndpointVolume(const Direction& direction) const;
  std::string EndpointId(const Direction& direction) const;
  int32_t GetMute(const Direction& direction, bool* muted) const;
  int32_t SetMute(const Direction& direction, bool mute);

  std::thread::id apartment_thread_;  // the one that joined for this device
  const std::unique_ptr<CriticalSectionWrapper> lock_ = CriticalSectionWrapper::Create();
  const CoreAudioEndpoints endpoints_;
  ComPointer<AudioDeviceNotificationWindows> notifications_;
  std::shared_ptr<AudioDeviceBuffer> buffer_;  // null until attached

  Direction playout_{eRender};
  Direction recording_{eCapture};
  Direction loopback_{eRender};
  std::atomic<bool> loopback_follows_playout_ = false;

  std::atomic<bool> speaker_initialized_ = false;
  std::atomic<bool> microphone_initialized_ = false;
  std::shared_ptr<MicrophoneVolumeThreads> microphone_volume_;  // while recording is initialised

  ComPointer<IMediaObject> dsp_;  // null: the system has none
  std::atomic<bool> built_in_aec_ = false;

  DeviceChangeQueue changes_;
  std::atomic<bool> device_changed_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_CORE_WIN_H_
