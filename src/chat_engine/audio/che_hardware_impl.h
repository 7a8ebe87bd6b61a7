// The device interface over the device module.
#ifndef CHAT_ENGINE_AUDIO_CHE_HARDWARE_IMPL_H_
#define CHAT_ENGINE_AUDIO_CHE_HARDWARE_IMPL_H_

#include "chat_engine/audio/che_hardware.h"
#include "chat_engine/audio/shared_data.h"

namespace OrvanRTC {

// Implements the device interface on an engine's shared data, without device state of its own. The
// public overrides lean on private helpers: Begin for the initialisation check, GetDeviceName for
// the names of both directions and RefuseUnsupported for operations the engine does not offer.
// Constructor and destructor are protected, so objects are made and destroyed through a derived
// class.
class ChEHardwareImpl : public ChEHardware {
 public:
  int32_t GetNumOfRecordingDevices(int32_t* devices) override;
  int32_t GetNumOfPlayoutDevices(int32_t* devices) override;
  int32_t GetRecordingDeviceName(int32_t index, char* name, char* guid) override;
  int32_t GetPlayoutDeviceName(int32_t index, char* name, char* guid) override;
  int32_t GetRecordingDeviceStatus(bool* available) override;
  int32_t GetPlayoutDeviceStatus(bool* available) override;
  int32_t SetRecordingDevice(const char* id, int32_t channel, bool stereo) override;
  int32_t SetRecordingDevice(int32_t index, int32_t channel, bool stereo) override;
  int32_t SetPlayoutDevice(const char* id) override;
  // A literal 0 selects this overload as an exact match for the number, while nullptr selects the
  // id overload.
  int32_t SetPlayoutDevice(int32_t index) override;
  int32_t GetCurrentRecordingDevice(char* id) override;
  int32_t GetCurrentPlayoutDevice(char* id) override;
  int32_t SetAudioDeviceLayer(int32_t layer) override;
  int32_t GetAudioDeviceLayer(int32_t* layer) override;
  // Accepted without a trace or an initialisation check, and its argument is ignored.
  int32_t ReservedHardwareOperation(int32_t) override { return 0; }
  int32_t UseExternalDevice(bool use) override;
  int32_t GetSpeakerVolume(uint32_t* volume) override;
  int32_t GetMicrophoneVolume(uint32_t* volume) override;
  int32_t SetSpeakerVolume(uint32_t volume) override;
  int32_t SetMicrophoneVolume(uint32_t volume) override;
  int32_t GetCPULoad(int32_t* percent) override;
  int32_t ResetAudioDevice() override;
  int32_t AudioDeviceControl(int32_t first, int32_t second, int32_t third) override;
  int32_t NotifyLoudspeakerStatus(bool enable) override;
  int32_t SetLoudspeakerStatus(bool enable) override;
  int32_t GetLoudspeakerStatus(bool* enabled) override;
  int32_t SetRecordingSampleRate(uint32_t rate) override;
  int32_t RecordingSampleRate(uint32_t* rate) override;
  int32_t SetPlayoutSampleRate(uint32_t rate) override;
  int32_t PlayoutSampleRate(uint32_t* rate) override;
  bool BuiltInAECIsAvailable() override;
  int32_t EnableBuiltInAEC(bool enable) override;
  bool BuiltInAECIsEnabled() override;
  int32_t SetAudioMode(int32_t mode) override;
  int32_t GetAudioMode() override;

 protected:
  // shared is dereferenced at once, so it must not be null.
  explicit ChEHardwareImpl(ChESharedData* shared);
  ~ChEHardwareImpl() override;

 private:
  // Traces the operation's full name; false, with the error, while the engine is not initialised.
  bool Begin(const char* operation);
  // message is recorded with the kNotSupported error; operation is the name handed to the
  // initialisation check.
  int32_t RefuseUnsupported(const char* message, const char* operation);
  int32_t GetDeviceName(int32_t index, char* name, char* guid, bool recording);
  // Device: an id, or a number.
  template <typename Device>
  int32_t ChangePlayoutDevice(Device device);
  template <typename Device>
  int32_t ChangeRecordingDevice(Device device, int32_t channel);

  // Not owned: the shared data must outlive this object, whose destructor still writes to the
  // reporter.
  ChESharedData& shared_;
  // Bound once, at construction, to the reporter of that shared data.
  Reporter& report_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_HARDWARE_IMPL_H_
