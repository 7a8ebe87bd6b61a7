// A device that can be initialised and nothing else.
#ifndef MODULES_AUDIO_DEVICE_AUDIO_DEVICE_DUMMY_H_
#define MODULES_AUDIO_DEVICE_AUDIO_DEVICE_DUMMY_H_

#include "modules/audio_device/audio_device_generic.h"

namespace OrvanRTC {

class AudioDeviceDummy : public AudioDeviceGeneric {
 public:
  int32_t ActiveAudioLayer(AudioLayer*) const override { return -1; }
  int32_t Init() override { return 0; }
  int32_t Terminate() override { return 0; }
  bool Initialized() const override { return true; }

  int16_t PlayoutDevices() override { return -1; }
  int16_t RecordingDevices() override { return -1; }
  int32_t PlayoutDeviceName(uint16_t, char*, char*) override { return -1; }
  int32_t RecordingDeviceName(uint16_t, char*, char*) override { return -1; }
  int32_t PlayoutDeviceId(char*) override { return -1; }
  int32_t RecordingDeviceId(char*) override { return -1; }
  int32_t SetPlayoutDevice(WindowsDeviceType) override { return -1; }
  int32_t SetPlayoutDevice(const char*) override { return -1; }
  int32_t SetPlayoutDevice(uint16_t) override { return -1; }
  int32_t SetRecordingDevice(WindowsDeviceType) override { return -1; }
  int32_t SetRecordingDevice(const char*) override { return -1; }
  int32_t SetRecordingDevice(uint16_t) override { return -1; }

  int32_t PlayoutIsAvailable(bool*) override { return -1; }
  int32_t InitPlayout() override { return -1; }
  bool PlayoutIsInitialized() const override { return false; }
  int32_t RecordingIsAvailable(bool*) override { return -1; }
  int32_t InitRecording() override { return -1; }
  bool RecordingIsInitialized() const override { return false; }
  void SetLoopbackFollowsPlayout(bool) override {}
  int32_t InitLoopback() override { return -1; }
  int32_t StartLoopback() override { return -1; }
  int32_t StopLoopback() override { return -1; }
  int32_t StartPlayout() override { return -1; }
  int32_t StopPlayout() override { return -1; }
  bool Playing() const override { return false; }
  int32_t StartRecording() override { return -1; }
  int32_t StopRecording() override { return -1; }
  bool Recording() const override { return false; }

  int32_t SetAGC(bool) override { return -1; }
  bool AGC() const override { return false; }
  int32_t SpeakerIsAvailable(bool*) override { return -1; }
  int32_t InitSpeaker() override { return -1; }
  bool SpeakerIsInitialized() const override { return false; }
  int32_t MicrophoneIsAvailable(bool*) override { return -1; }
  int32_t InitMicrophone() override { return -1; }
  bool MicrophoneIsInitialized() const override { return false; }
  int32_t SpeakerVolumeIsAvailable(bool*) override { return -1; }
  int32_t SetSpeakerVolume(uint32_t) override { return -1; }
  int32_t SpeakerVolume(uint32_t*) const override { return -1; }
  int32_t MaxSpeakerVolume(uint32_t*) const override { return -1; }
  int32_t MinSpeakerVolume(uint32_t*) const override { return -1; }
  int32_t SpeakerVolumeStepSize(uint16_t*) const override { return -1; }
  int32_t MicrophoneVolumeIsAvailable(bool*) override { return -1; }
  int32_t SetMicrophoneVolume(uint32_t) override { return -1; }
  int32_t MicrophoneVolume(uint32_t*) const override { return -1; }
  int32_t MaxMicrophoneVolume(uint32_t*) const override { return -1; }
  int32_t MinMicrophoneVolume(uint32_t*) const override { return -1; }
  int32_t MicrophoneVolumeStepSize(uint16_t*) const override { return -1; }
  int32_t SpeakerMuteIsAvailable(bool*) override { return -1; }
  int32_t SetSpeakerMute(bool) override { return -1; }
  int32_t SpeakerMute(bool*) const override { return -1; }
  int32_t MicrophoneMuteIsAvailable(bool*) override { return -1; }
  int32_t SetMicrophoneMute(bool) override { return -1; }
  int32_t MicrophoneMute(bool*) const override { return -1; }
  int32_t MicrophoneBoostIsAvailable(bool*) override { return -1; }
  int32_t SetMicrophoneBoost(bool) override { return -1; }
  int32_t MicrophoneBoost(bool*) const override { return -1; }

  int32_t StereoPlayoutIsAvailable(bool*) override { return -1; }
  int32_t SetStereoPlayout(bool) override { return -1; }
  int32_t StereoPlayout(bool*) const override { return -1; }
  int32_t StereoRecordingIsAvailable(bool*) override { return -1; }
  int32_t SetStereoRecording(bool) override { return -1; }
  int32_t StereoRecording(bool*) const override { return -1; }
  int32_t SetPlayoutBuffer(BufferType, uint16_t) override { return -1; }
  int32_t PlayoutBuffer(BufferType*, uint16_t*) const override { return -1; }
  int32_t PlayoutDelay(uint16_t*) const override { return -1; }
  int32_t RecordingDelay(uint16_t*) const override { return -1; }
  int32_t ReservedControl1(int32_t) override { return -1; }
  int32_t ReservedControl2(int32_t) override { return -1; }
  int32_t CPULoad(uint16_t*) const override { return -1; }

  bool PlayoutWarning() const override { return false; }
  bool PlayoutError() const override { return false; }
  bool RecordingWarning() const override { return false; }
  bool RecordingError() const override { return false; }
  void ClearPlayoutWarning() override {}
  void ClearPlayoutError() override {}
  void ClearRecordingWarning() override {}
  void ClearRecordingError() override {}
  void AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>&) override {}
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_AUDIO_DEVICE_DUMMY_H_
