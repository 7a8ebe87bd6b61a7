// Forwards the module's operations to the current device and reports what the devices flag.
#ifndef MODULES_AUDIO_DEVICE_AUDIO_DEVICE_MODULE_IMPL_H_
#define MODULES_AUDIO_DEVICE_AUDIO_DEVICE_MODULE_IMPL_H_

#include <atomic>
#include <memory>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/audio_device_external.h"
#include "modules/audio_device/audio_device_module.h"
#include "system_wrappers/atomic32.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// The engine's API thread calls the interface, the process thread TimeUntilNextProcess and Process.
// The devices guard themselves.
class AudioDeviceModuleImpl final : public AudioDeviceModule {
 public:
  AudioDeviceModuleImpl(int32_t id, AudioLayer layer,
                        std::shared_ptr<AudioDeviceGeneric> platform_device);

  int32_t ChangeId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;
  int32_t AddRef() override;
  int32_t Release() override;

  int32_t ActiveAudioLayer(AudioLayer* layer) const override;
  int32_t UseExternalDevice(bool use) override;
  bool UsesExternalDevice() const override { return &device() == external_device_.get(); }
  int32_t LastError() const override;
  int32_t RegisterEventObserver(AudioDeviceObserver* observer) override;
  int32_t RegisterAudioCallback(AudioTransport* transport) override;
  int32_t Init() override;
  int32_t Terminate() override;
  bool Initialized() const override;

  int16_t PlayoutDevices() override;
  int16_t RecordingDevices() override;
  int32_t PlayoutDeviceName(uint16_t index, char* name, char* guid) override;
  int32_t RecordingDeviceName(uint16_t index, char* name, char* guid) override;
  int32_t PlayoutDeviceId(char* id) override;
  int32_t RecordingDeviceId(char* id) override;
  int32_t CurrentPlayoutDeviceName(char* name) override;
  int32_t CurrentRecordingDeviceName(char* name) override;
  int32_t SetPlayoutDevice(const char* id) override;
  int32_t SetPlayoutDevice(WindowsDeviceType role) override;
  int32_t SetPlayoutDevice(uint16_t index) override;
  int32_t SetRecordingDevice(const char* id) override;
  int32_t SetRecordingDevice(WindowsDeviceType role) override;
  int32_t SetRecordingDevice(uint16_t index) override;

  int32_t PlayoutIsAvailable(bool* available) override;
  int32_t InitPlayout() override;
  bool PlayoutIsInitialized() const override;
  int32_t RecordingIsAvailable(bool* available) override;
  int32_t InitRecording() override;
  bool RecordingIsInitialized() const override;
  int32_t ReservedOperation(int32_t value) override;
  int32_t SetLoopbackFollowsPlayout(bool follows) override;
  int32_t InitLoopback() override;
  int32_t StartLoopback() override;
  int32_t StopLoopback() override;
  int32_t StartPlayout() override;
  int32_t StopPlayout() override;
  bool Playing() const override;
  int32_t StartRecording() override;
  int32_t StopRecording() override;
  bool Recording() const override;

  int32_t SetAGC(bool enable) override;
  bool AGC() const override;
  int32_t SetWaveOutVolume(uint16_t left, uint16_t right) override;
  int32_t WaveOutVolume(uint16_t* left, uint16_t* right) const override;
  int32_t SpeakerIsAvailable(bool* available) override;
  int32_t InitSpeaker() override;
  bool SpeakerIsInitialized() const override;
  int32_t MicrophoneIsAvailable(bool* available) override;
  int32_t InitMicrophone() override;
  bool MicrophoneIsInitialized() const override;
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
  int32_t SetMicrophoneBoost(bool enable) override;
  int32_t MicrophoneBoost(bool* enabled) const override;

  int32_t StereoPlayoutIsAvailable(bool* available) const override;
  int32_t SetStereoPlayout(bool enable) override;
  int32_t StereoPlayout(bool* enabled) const override;
  int32_t StereoRecordingIsAvailable(bool* available) const override;
  int32_t SetStereoRecording(bool enable) override;
  int32_t StereoRecording(bool* enabled) const override;
  int32_t SetRecordingChannel(ChannelType channel) override;
  int32_t RecordingChannel(ChannelType* channel) const override;
  int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) override;
  int32_t PlayoutBuffer(BufferType* type, uint16_t* size_ms) const override;
  int32_t PlayoutDelay(uint16_t* delay_ms) const override;
  int32_t RecordingDelay(uint16_t* delay_ms) const override;
  int32_t ReservedControl1(int32_t value) override;
  int32_t ReservedControl2(int32_t value) override;
  int32_t CPULoad(uint16_t* load) const override;

  int32_t StartOutputFileRecording(const char* name_utf8) override;
  int32_t StopOutputFileRecording() override;
  int32_t StartInputFileRecording(const char* name_utf8) override;
  int32_t StopInputFileRecording() override;
  int32_t SetRecordingSampleRate(uint32_t hz) override;
  int32_t RecordingSampleRate(uint32_t* hz) const override;
  int32_t SetPlayoutSampleRate(uint32_t hz) override;
  int32_t PlayoutSampleRate(uint32_t* hz) const override;

  int32_t ResetAudioDevice() override;
  int32_t ReservedControl3(int32_t value) override;
  int32_t SetLoudspeakerStatus(bool enable) override;
  int32_t GetLoudspeakerStatus(bool* enabled) const override;
  int32_t QueryLoudspeakerStatus(int32_t* route) override;
  int32_t SoundDeviceControl(int32_t type, const void* in, uint32_t in_length, void* out,
                             uint32_t* out_length) override;
  bool BuiltInAECIsAvailable() const override;
  int32_t EnableBuiltInAEC(bool enable) override;
  bool BuiltInAECIsEnabled() const override;
  int32_t SetAudioMode(int32_t mode) override;
  int32_t GetAudioMode() const override;

  int32_t RecordedBlockCount() const override;
  int32_t PlayoutRequestCount() const override;

 private:
  ~AudioDeviceModuleImpl() override;

  AudioDeviceGeneric& device() const { return *current_device_; }
  template <typename Operation, typename... Arguments>
  int32_t Forward(Operation operation, Arguments... arguments) const;
  int32_t Run(int32_t (AudioDeviceGeneric::*operation)(), AudioEventCode failure);
  template <typename Value>
  int32_t Traced(int32_t result, const char* what, const Value* value,
                 const char* failure = nullptr) const;
  int32_t DeviceText(int32_t (AudioDeviceGeneric::*query)(char*), char* text);
  int32_t DeviceName(int32_t (AudioDeviceGeneric::*query)(uint16_t, char*, char*), uint16_t index,
                     char* name, char* guid);
  void ReportWarning(AudioDeviceWarningCode code, const char* name, uint32_t& last_report_ms);
  void ReportError(AudioDeviceErrorCode code, const char* name);

  Tracer trace_;
  const AudioLayer platform_layer_;
  const std::shared_ptr<AudioDeviceBuffer> buffer_ = std::make_shared<AudioDeviceBuffer>();
  const std::shared_ptr<AudioDeviceGeneric> platform_device_;
  const std::shared_ptr<AudioDeviceExternal> external_device_;
  std::atomic<AudioDeviceGeneric*> current_device_;  // one of the two
  std::atomic<bool> initialized_ = false;
  std::atomic<int32_t> last_error_ = 0;

  // Guards the observer and is held while it is called.
  const std::unique_ptr<CriticalSectionWrapper> event_lock_ = CriticalSectionWrapper::Create();
  AudioDeviceObserver* observer_ = nullptr;

  // Milliseconds that wrap; process thread.
  uint32_t last_process_ms_;
  uint32_t last_playout_warning_ms_;
  uint32_t last_recording_warning_ms_;

  Atomic32 references_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_AUDIO_DEVICE_MODULE_IMPL_H_
