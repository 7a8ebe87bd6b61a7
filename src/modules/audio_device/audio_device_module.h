// The engine's only door to sound hardware: one current device behind it, the platform's or the
// external one.
#ifndef MODULES_AUDIO_DEVICE_AUDIO_DEVICE_MODULE_H_
#define MODULES_AUDIO_DEVICE_AUDIO_DEVICE_MODULE_H_

#include <cstdint>

#include "modules/audio_device/audio_device_defines.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

// Results are 0, or -1 on failure (also while the module is not initialised), unless said; failed
// start and stop operations answer the codes of AudioEventCode. Texts have kDeviceTextSize
// bytes.
class AudioDeviceModule : public Module {
 public:
  // Both return the new count; the last Release deletes the module.
  virtual int32_t AddRef() = 0;
  virtual int32_t Release() = 0;

  virtual int32_t ActiveAudioLayer(AudioLayer* layer) const = 0;
  // Switches between external and platform device. That ends what runs, and the new device begins
  // without a selection; the first failure is the result, and the switch stays.
  virtual int32_t UseExternalDevice(bool use) = 0;
  virtual bool UsesExternalDevice() const = 0;
  virtual int32_t LastError() const = 0;  // 1 after a null output argument
  virtual int32_t RegisterEventObserver(AudioDeviceObserver* observer) = 0;
  // Waits for a transport call in progress; null unregisters.
  virtual int32_t RegisterAudioCallback(AudioTransport* transport) = 0;

  virtual int32_t Init() = 0;
  virtual int32_t Terminate() = 0;
  virtual bool Initialized() const = 0;

  // Enumeration and selection.
  virtual int16_t PlayoutDevices() = 0;
  virtual int16_t RecordingDevices() = 0;
  virtual int32_t PlayoutDeviceName(uint16_t index, char* name, char* guid) = 0;  // guid: or null
  virtual int32_t RecordingDeviceName(uint16_t index, char* name, char* guid) = 0;
  virtual int32_t PlayoutDeviceId(char* id) = 0;
  virtual int32_t RecordingDeviceId(char* id) = 0;
  virtual int32_t CurrentPlayoutDeviceName(char* name) = 0;
  virtual int32_t CurrentRecordingDeviceName(char* name) = 0;
  virtual int32_t SetPlayoutDevice(const char* id) = 0;
  virtual int32_t SetPlayoutDevice(WindowsDeviceType role) = 0;
  virtual int32_t SetPlayoutDevice(uint16_t index) = 0;
  virtual int32_t SetRecordingDevice(const char* id) = 0;
  virtual int32_t SetRecordingDevice(WindowsDeviceType role) = 0;
  virtual int32_t SetRecordingDevice(uint16_t index) = 0;

  // Streams.
  virtual int32_t PlayoutIsAvailable(bool* available) = 0;
  virtual int32_t InitPlayout() = 0;
  virtual bool PlayoutIsInitialized() const = 0;
  virtual int32_t RecordingIsAvailable(bool* available) = 0;
  virtual int32_t InitRecording() = 0;
  virtual bool RecordingIsInitialized() const = 0;
  virtual int32_t ReservedOperation(int32_t value) = 0;
  virtual int32_t SetLoopbackFollowsPlayout(bool follows) = 0;
  virtual int32_t InitLoopback() = 0;
  virtual int32_t StartLoopback() = 0;
  virtual int32_t StopLoopback() = 0;
  virtual int32_t StartPlayout() = 0;
  virtual int32_t StopPlayout() = 0;
  virtual bool Playing() const = 0;
  virtual int32_t StartRecording() = 0;
  virtual int32_t StopRecording() = 0;
  virtual bool Recording() const = 0;

  // Levels, 0..255.
  virtual int32_t SetAGC(bool enable) = 0;
  virtual bool AGC() const = 0;
  virtual int32_t SetWaveOutVolume(uint16_t left, uint16_t right) = 0;
  virtual int32_t WaveOutVolume(uint16_t* left, uint16_t* right) const = 0;
  virtual int32_t SpeakerIsAvailable(bool* available) = 0;
  virtual int32_t InitSpeaker() = 0;
  virtual bool SpeakerIsInitialized() const = 0;
  virtual int32_t MicrophoneIsAvailable(bool* available) = 0;
  virtual int32_t InitMicrophone() = 0;
  virtual bool MicrophoneIsInitialized() const = 0;
  virtual int32_t SpeakerVolumeIsAvailable(bool* available) = 0;
  virtual int32_t SetSpeakerVolume(uint32_t volume) = 0;
  virtual int32_t SpeakerVolume(uint32_t* volume) const = 0;
  virtual int32_t MaxSpeakerVolume(uint32_t* volume) const = 0;
  virtual int32_t MinSpeakerVolume(uint32_t* volume) const = 0;
  virtual int32_t SpeakerVolumeStepSize(uint16_t* step) const = 0;
  virtual int32_t MicrophoneVolumeIsAvailable(bool* available) = 0;
  virtual int32_t SetMicrophoneVolume(uint32_t volume) = 0;
  virtual int32_t MicrophoneVolume(uint32_t* volume) const = 0;
  virtual int32_t MaxMicrophoneVolume(uint32_t* volume) const = 0;
  virtual int32_t MinMicrophoneVolume(uint32_t* volume) const = 0;
  virtual int32_t MicrophoneVolumeStepSize(uint16_t* step) const = 0;
  virtual int32_t SpeakerMuteIsAvailable(bool* available) = 0;
  virtual int32_t SetSpeakerMute(bool enable) = 0;
  virtual int32_t SpeakerMute(bool* enabled) const = 0;
  virtual int32_t MicrophoneMuteIsAvailable(bool* available) = 0;
  virtual int32_t SetMicrophoneMute(bool enable) = 0;
  virtual int32_t MicrophoneMute(bool* enabled) const = 0;
  virtual int32_t MicrophoneBoostIsAvailable(bool* available) = 0;
  virtual int32_t SetMicrophoneBoost(bool enable) = 0;
  virtual int32_t MicrophoneBoost(bool* enabled) const = 0;

  // Formats and delays.
  virtual int32_t StereoPlayoutIsAvailable(bool* available) const = 0;
  virtual int32_t SetStereoPlayout(bool enable) = 0;
  virtual int32_t StereoPlayout(bool* enabled) const = 0;
  virtual int32_t StereoRecordingIsAvailable(bool* available) const = 0;
  virtual int32_t SetStereoRecording(bool enable) = 0;
  virtual int32_t StereoRecording(bool* enabled) const = 0;
  virtual int32_t SetRecordingChannel(ChannelType channel) = 0;
  virtual int32_t RecordingChannel(ChannelType* channel) const = 0;
  virtual int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) = 0;  // fixed: 10..250 ms
  virtual int32_t PlayoutBuffer(BufferType* type, uint16_t* size_ms) const = 0;
  virtual int32_t PlayoutDelay(uint16_t* delay_ms) const = 0;
  virtual int32_t RecordingDelay(uint16_t* delay_ms) const = 0;
  virtual int32_t ReservedControl1(int32_t value) = 0;
  virtual int32_t ReservedControl2(int32_t value) = 0;
  virtual int32_t CPULoad(uint16_t* load) const = 0;

  // Raw 16-bit PCM as it passes the devices, without a header.
  virtual int32_t StartOutputFileRecording(const char* name_utf8) = 0;
  virtual int32_t StopOutputFileRecording() = 0;
  virtual int32_t StartInputFileRecording(const char* name_utf8) = 0;
  virtual int32_t StopInputFileRecording() = 0;

  virtual int32_t SetRecordingSampleRate(uint32_t hz) = 0;
  virtual int32_t RecordingSampleRate(uint32_t* hz) const = 0;
  virtual int32_t SetPlayoutSampleRate(uint32_t hz) = 0;
  virtual int32_t PlayoutSampleRate(uint32_t* hz) const = 0;

  // Device specials.
  virtual int32_t ResetAudioDevice() = 0;
  virtual int32_t ReservedControl3(int32_t value) = 0;
  virtual int32_t SetLoudspeakerStatus(bool enable) = 0;
  virtual int32_t GetLoudspeakerStatus(bool* enabled) const = 0;
  virtual int32_t QueryLoudspeakerStatus(int32_t* route) = 0;
  virtual int32_t SoundDeviceControl(int32_t type, const void* in, uint32_t in_length, void* out,
                                     uint32_t* out_length) = 0;
  virtual bool BuiltInAECIsAvailable() const = 0;
  virtual int32_t EnableBuiltInAEC(bool enable) = 0;
  virtual bool BuiltInAECIsEnabled() const = 0;
  virtual int32_t SetAudioMode(int32_t mode) = 0;
  virtual int32_t GetAudioMode() const = 0;

  // Transport calls since the module was created.
  virtual int32_t RecordedBlockCount() const = 0;
  virtual int32_t PlayoutRequestCount() const = 0;
};

// Null when the layer has no device. The count starts at 0: take the first reference.
AudioDeviceModule* CreateAudioDeviceModule(int32_t id, AudioLayer layer);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_AUDIO_DEVICE_MODULE_H_
