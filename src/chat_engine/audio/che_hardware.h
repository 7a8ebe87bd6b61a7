// Sound devices: lists, selection in a running call, volumes on the device's own scale, modes.
#ifndef CHAT_ENGINE_AUDIO_CHE_HARDWARE_H_
#define CHAT_ENGINE_AUDIO_CHE_HARDWARE_H_

#include <cstdint>

#include "chat_engine/audio/audio_engine.h"

namespace OrvanRTC {

// Names and ids have room for 128 bytes. Index -1 is the default communication device, -2 the
// default device.
class ChEHardware : public CountedInterface {
 public:
  // Gives the host one counted interface, obtained from the engine, for listing and choosing sound
  // devices and for their volumes, sample rates and modes. Most getters write their value through
  // a pointer and keep the return value for the result. Devices can be chosen by id or by index.
  static ChEHardware* GetInterface(AudioEngine* engine);

  virtual int32_t GetNumOfRecordingDevices(int32_t* devices) = 0;
  virtual int32_t GetNumOfPlayoutDevices(int32_t* devices) = 0;
  // No buffer sizes are passed, so providing the room for both texts is the caller's duty.
  virtual int32_t GetRecordingDeviceName(int32_t index, char* name, char* guid) = 0;
  virtual int32_t GetPlayoutDeviceName(int32_t index, char* name, char* guid) = 0;
  virtual int32_t GetRecordingDeviceStatus(bool* available) = 0;
  virtual int32_t GetPlayoutDeviceStatus(bool* available) = 0;
  // stereo has no effect: the base decides how many channels are recorded.
  virtual int32_t SetRecordingDevice(const char* id, int32_t channel, bool stereo) = 0;
  // Channel 0 or 1 records that side alone; any other value records both.
  virtual int32_t SetRecordingDevice(int32_t index, int32_t channel, bool stereo) = 0;
  // A null id is refused as an invalid argument and leaves the device as it was.
  virtual int32_t SetPlayoutDevice(const char* id) = 0;
  // A literal 0 selects this overload, being an exact match for an integer, so it means index 0
  // and not a null id.
  virtual int32_t SetPlayoutDevice(int32_t index) = 0;
  virtual int32_t GetCurrentRecordingDevice(char* id) = 0;
  virtual int32_t GetCurrentPlayoutDevice(char* id) = 0;
  virtual int32_t SetAudioDeviceLayer(int32_t layer) = 0;
  virtual int32_t GetAudioDeviceLayer(int32_t* layer) = 0;
  virtual int32_t ReservedHardwareOperation(int32_t value) = 0;
  virtual int32_t UseExternalDevice(bool use) = 0;
  virtual int32_t GetSpeakerVolume(uint32_t* volume) = 0;
  virtual int32_t GetMicrophoneVolume(uint32_t* volume) = 0;
  virtual int32_t SetSpeakerVolume(uint32_t volume) = 0;
  virtual int32_t SetMicrophoneVolume(uint32_t volume) = 0;
  virtual int32_t GetCPULoad(int32_t* percent) = 0;
  virtual int32_t ResetAudioDevice() = 0;
  virtual int32_t AudioDeviceControl(int32_t first, int32_t second, int32_t third) = 0;
  virtual int32_t NotifyLoudspeakerStatus(bool enable) = 0;
  virtual int32_t SetLoudspeakerStatus(bool enable) = 0;
  virtual int32_t GetLoudspeakerStatus(bool* enabled) = 0;
  virtual int32_t SetRecordingSampleRate(uint32_t rate) = 0;
  virtual int32_t RecordingSampleRate(uint32_t* rate) = 0;
  virtual int32_t SetPlayoutSampleRate(uint32_t rate) = 0;
  virtual int32_t PlayoutSampleRate(uint32_t* rate) = 0;
  virtual bool BuiltInAECIsAvailable() = 0;
  virtual int32_t EnableBuiltInAEC(bool enable) = 0;
  virtual bool BuiltInAECIsEnabled() = 0;
  virtual int32_t SetAudioMode(int32_t mode) = 0;
  // The mode is the return value itself, unlike the layer, which comes through a pointer beside a
  // separate result.
  virtual int32_t GetAudioMode() = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_HARDWARE_H_
