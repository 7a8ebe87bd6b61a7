// What every sound device implements: the platform's devices, the external and the dummy device.
#ifndef MODULES_AUDIO_DEVICE_AUDIO_DEVICE_GENERIC_H_
#define MODULES_AUDIO_DEVICE_AUDIO_DEVICE_GENERIC_H_

#include <cstdint>
#include <memory>

#include "modules/audio_device/audio_device_defines.h"

namespace OrvanRTC {

// A declaration is enough, since this header only passes a reference to a shared pointer of it.
// Devices that use the buffer include its header themselves.
class AudioDeviceBuffer;

// Results are 0 on success and -1 on failure. Texts have kDeviceTextSize bytes. Operations with a
// body here are those that most devices do not offer.
// Devices are held by shared pointers: a thread that does not end in time keeps its device, and
// with it the buffer, alive. Owners therefore call Terminate before they let go.
class AudioDeviceGeneric {
 public:
  // The module tests for -1 before it reads the layer, so an implementation must have written it
  // whenever it answers anything else.
  virtual int32_t ActiveAudioLayer(AudioLayer* layer) const = 0;
  // Only 0 makes the module count as initialised. It turns -1 into kDeviceInitFailed and passes
  // other results on unchanged.
  virtual int32_t Init() = 0;
  // Must cope with a device that was never initialised: the module's destructor calls it on both
  // of its devices, whichever was in use. A negative result leaves the module counting as
  // initialised, so that a later call tries again.
  virtual int32_t Terminate() = 0;
  // May turn false without a Terminate that succeeded; the module's Init then initialises the
  // device anew instead of returning early.
  virtual bool Initialized() const = 0;

  virtual int16_t PlayoutDevices() = 0;
  virtual int16_t RecordingDevices() = 0;
  virtual int32_t PlayoutDeviceName(uint16_t index, char* name, char* guid) = 0;  // guid: or null
  virtual int32_t RecordingDeviceName(uint16_t index, char* name, char* guid) = 0;
  virtual int32_t PlayoutDeviceId(char* id) = 0;
  virtual int32_t RecordingDeviceId(char* id) = 0;
  virtual int32_t CurrentPlayoutDeviceName(char* name);
  virtual int32_t CurrentRecordingDeviceName(char* name);
  // Three overloads share this name, and a class that overrides one of them hides the others, so
  // it needs a using declaration as in AudioDeviceExternal. A literal 0 is ambiguous between the
  // id and the index; cast it to uint16_t to select the first device.
  virtual int32_t SetPlayoutDevice(WindowsDeviceType role);
  virtual int32_t SetPlayoutDevice(const char* id) = 0;
  virtual int32_t SetPlayoutDevice(uint16_t index) = 0;
  virtual int32_t SetRecordingDevice(WindowsDeviceType role);
  virtual int32_t SetRecordingDevice(const char* id) = 0;
  virtual int32_t SetRecordingDevice(uint16_t index) = 0;

  virtual int32_t PlayoutIsAvailable(bool* available) = 0;
  virtual int32_t InitPlayout() = 0;
  virtual bool PlayoutIsInitialized() const = 0;
  virtual int32_t RecordingIsAvailable(bool* available) = 0;
  virtual int32_t InitRecording() = 0;
  virtual bool RecordingIsInitialized() const = 0;
  virtual int32_t ReservedOperation(int32_t value);  // -1 in every device
  // Without a result, unlike its neighbours: a device has no way to refuse here.
  virtual void SetLoopbackFollowsPlayout(bool follows) = 0;
  virtual int32_t InitLoopback() = 0;
  virtual int32_t StartLoopback() = 0;
  virtual int32_t StopLoopback() = 0;
  virtual int32_t StartPlayout() = 0;
  virtual int32_t StopPlayout() = 0;
  virtual bool Playing() const = 0;
  virtual int32_t StartRecording() = 0;
  virtual int32_t StopRecording() = 0;
  virtual bool Recording() const = 0;
  virtual int32_t QueryLoudspeakerStatus(int32_t* route);  // -1 in every device

  virtual int32_t SetAGC(bool enable) = 0;
  virtual bool AGC() const = 0;
  // Left and right are set separately here, while SetSpeakerVolume below takes a single level. The
  // default bodies of this pair answer -1 and write neither output.
  virtual int32_t SetWaveOutVolume(uint16_t left, uint16_t right);
  virtual int32_t WaveOutVolume(uint16_t* left, uint16_t* right) const;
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

  virtual int32_t StereoPlayoutIsAvailable(bool* available) = 0;
  // With -2 there is a third result beside 0 and -1, so a caller that tests for failure should
  // compare with 0 and not with -1.
  virtual int32_t SetStereoPlayout(bool enable) = 0;  // -2: not on this platform
  virtual int32_t StereoPlayout(bool* enabled) const = 0;
  virtual int32_t StereoRecordingIsAvailable(bool* available) = 0;
  virtual int32_t SetStereoRecording(bool enable) = 0;  // -2: not on this platform
  virtual int32_t StereoRecording(bool* enabled) const = 0;
  virtual int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) = 0;
  virtual int32_t PlayoutBuffer(BufferType* type, uint16_t* size_ms) const = 0;
  virtual int32_t PlayoutDelay(uint16_t* delay_ms) const = 0;
  virtual int32_t RecordingDelay(uint16_t* delay_ms) const = 0;
  virtual int32_t ReservedControl1(int32_t value);  // 0 in every device but the dummy
  virtual int32_t ReservedControl2(int32_t value);
  virtual int32_t CPULoad(uint16_t* load) const = 0;

  // The default bodies from here to GetAudioMode also write a trace, except for ReservedControl3.
  virtual int32_t SetRecordingSampleRate(uint32_t hz);
  virtual int32_t SetPlayoutSampleRate(uint32_t hz);
  virtual int32_t ReservedControl3(int32_t value);  // 0 in every device
  virtual int32_t SetLoudspeakerStatus(bool enable);
  virtual int32_t GetLoudspeakerStatus(bool* enabled) const;
  virtual int32_t ResetAudioDevice();
  // The default body writes neither out nor out_length, so both mean nothing after -1.
  virtual int32_t SoundDeviceControl(int32_t type, const void* in, uint32_t in_length, void* out,
                                     uint32_t* out_length);
  virtual bool BuiltInAECIsAvailable() const;
  virtual int32_t EnableBuiltInAEC(bool enable);
  virtual bool BuiltInAECIsEnabled() const;
  // The default body answers 0 although it changes nothing, so success does not prove that the
  // mode is in force.
  virtual int32_t SetAudioMode(int32_t mode);
  virtual int32_t GetAudioMode() const;

  // Raised on the device's threads, polled and cleared by the module once a second.
  virtual bool DeviceChanged() const;
  // Override it together with DeviceChanged. If the flag were raised but this stayed empty, the
  // module would report the same change on each pass.
  virtual void ClearDeviceChanged();
  // Has no matching clear method, so a device must drop its own flag while it answers true, or the
  // change is reported again on the next pass. The source has to be written before true is
  // returned.
  virtual bool DataSourceChanged(int32_t* source);
  // A warning or error stays up until its clear method is called. The module spaces out warnings
  // to its observer but passes on each error it finds, so an error that is raised constantly
  // arrives once per pass.
  virtual bool PlayoutWarning() const = 0;
  virtual bool PlayoutError() const = 0;
  virtual bool RecordingWarning() const = 0;
  virtual bool RecordingError() const = 0;
  virtual void ClearPlayoutWarning() = 0;
  virtual void ClearPlayoutError() = 0;
  virtual void ClearRecordingWarning() = 0;
  virtual void ClearRecordingError() = 0;

  // The buffer is shared between devices. An implementation keeps its own copy of the pointer,
  // since the reference is only good during the call.
  virtual void AttachAudioBuffer(const std::shared_ptr<AudioDeviceBuffer>& buffer) = 0;
  // Does not call Terminate: once a base destructor runs, virtual calls no longer reach the
  // derived class. Hence the duty of the owners described above.
  virtual ~AudioDeviceGeneric() = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_AUDIO_DEVICE_GENERIC_H_
