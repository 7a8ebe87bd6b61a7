// Device lists, queries and modes.
#include "chat_engine/audio/che_hardware_impl.h"

#include <cstring>

namespace OrvanRTC {

// Passes device questions and settings on to the device module held in the shared data, and
// records calls, outputs and errors in the reporter. Device names of both directions meet in
// GetDeviceName, while sample rate, built-in AEC and audio mode calls go through Begin, which
// stops them with -1 or false until the engine is initialised. Device counts, names and raw
// volumes skip that check but need a device module to exist. Choosing the audio layer works the
// other way round: it is refused once the engine is initialised.
ChEHardwareImpl::ChEHardwareImpl(ChESharedData* shared)
    : shared_(*shared), report_(shared->report()) {
  report_.Memory("ChEHardwareImpl() - ctor");
}

ChEHardwareImpl::~ChEHardwareImpl() { report_.Memory("~ChEHardwareImpl() - dtor"); }

bool ChEHardwareImpl::Begin(const char* operation) {
  report_.ApiCall("OrvanRTC::ChEHardwareImpl::%s", operation);
  return report_.RequireInitialized(operation);
}

// Works without initialisation, but the device module must exist. On a null pointer the module is
// not asked.
int32_t ChEHardwareImpl::GetNumOfRecordingDevices(int32_t* devices) {
  report_.ApiCall("GetNumOfRecordingDevices(devices=?)");
  if (!devices)
    return report_.Fail(kInvalidArgument, "GetNumOfRecordingDevices() invalid argument");
  *devices = shared_.device()->RecordingDevices();
  report_.Info("  Output: devices=%d", *devices);
  return 0;
}

int32_t ChEHardwareImpl::GetNumOfPlayoutDevices(int32_t* devices) {
  report_.ApiCall("GetNumOfPlayoutDevices(devices=?)");
  if (!devices) return report_.Fail(kInvalidArgument, "GetNumOfPlayoutDevices() invalid argument");
  *devices = shared_.device()->PlayoutDevices();
  report_.Info("  Output: devices=%d", *devices);
  return 0;
}

// Serves both directions, with recording choosing the module call and the error text. name is
// required, guid may be null. Each buffer given must hold kDeviceTextSize bytes, because whole
// arrays are copied, not just the text up to its end.
int32_t ChEHardwareImpl::GetDeviceName(int32_t index, char* name, char* guid, bool recording) {
  report_.ApiCall("Get%sDeviceName(index=%d)", recording ? "Recording" : "Playout", index);
  if (!name) {
    return report_.Fail(kInvalidArgument, recording ? "GetRecordingDeviceName() invalid argument"
                                                    : "GetPlayoutDeviceName() invalid argument");
  }
  // Index -1, the default communication device, is the module's 65535; others must not be cut.
  char device_name[kDeviceTextSize] = {}, device_guid[kDeviceTextSize] = {};
  // -1 becomes 65535 here. 65536 would become 0 and name the wrong device, so the result is used
  // only after the range check below.
  const uint16_t device_index = static_cast<uint16_t>(index);
  AudioDeviceModule* device = shared_.device();
  // Accepts -1 to 65534. The range test stands first so that || keeps the module from being asked
  // about a cut index: 65535 itself is refused, since it would pass for -1, and so is -2, which
  // would turn into 65534.
  if (index < -1 || index >= UINT16_MAX ||
      (recording ? device->RecordingDeviceName(device_index, device_name, device_guid)
                 : device->PlayoutDeviceName(device_index, device_name, device_guid)) != 0) {
    return report_.Fail(kNoDeviceName, recording
                                           ? "GetRecordingDeviceName() failed to get device name"
                                           : "GetPlayoutDeviceName() failed to get device name");
  }
  // Reached only on success, so a failed query leaves the caller's buffers as they were.
  memcpy(name, device_name, sizeof(device_name));
  report_.Info("  Output: strNameUTF8=%s", name);
  if (guid) {
    memcpy(guid, device_guid, sizeof(device_guid));
    report_.Info("  Output: strGuidUTF8=%s", guid);
  }
  return 0;
}

int32_t ChEHardwareImpl::GetRecordingDeviceName(int32_t index, char* name, char* guid) {
  return GetDeviceName(index, name, guid, true);
}

int32_t ChEHardwareImpl::GetPlayoutDeviceName(int32_t index, char* name, char* guid) {
  return GetDeviceName(index, name, guid, false);
}

int32_t ChEHardwareImpl::GetRecordingDeviceStatus(bool* available) {
  report_.ApiCall("GetRecordingDeviceStatus()");
  if (!report_.RequireInitialized("GetRecordingDeviceStatus")) return -1;
  if (shared_.device()->RecordingIsAvailable(available) != 0) {
    return report_.Fail(kRecordingDeviceError, "  Audio Device error");
  }
  report_.Info("  Output: isAvailable = %d)", *available);
  return 0;
}

int32_t ChEHardwareImpl::GetPlayoutDeviceStatus(bool* available) {
  report_.ApiCall("GetPlayoutDeviceStatus()");
  if (!report_.RequireInitialized("GetPlayoutDeviceStatus")) return -1;
  if (shared_.device()->PlayoutIsAvailable(available) != 0) {
    return report_.Fail(kPlayoutDeviceError, "  Audio Device error");
  }
  report_.Info("  Output: isAvailable = %d)", *available);
  return 0;
}

int32_t ChEHardwareImpl::GetCurrentRecordingDevice(char* id) {
  report_.ApiCall("GetCurrentRecordingDevice()");
  if (!id) return report_.Fail(kInvalidArgument, "GetCurrentRecordingDevice() invalid argument");
  // The module's own result goes back unchanged, and this method records no error code for a
  // failure.
  return shared_.device()->RecordingDeviceId(id);
}

int32_t ChEHardwareImpl::GetCurrentPlayoutDevice(char* id) {
  report_.ApiCall("GetCurrentPlayoutDevice()");
  if (!id) return report_.Fail(kInvalidArgument, "GetCurrentPlayoutDevice() invalid argument");
  return shared_.device()->PlayoutDeviceId(id);
}

int32_t ChEHardwareImpl::SetAudioDeviceLayer(int32_t layer) {
  report_.ApiCall("SetAudioDeviceLayer(audioLayer=%d)", layer);
  // The lock spans the check and the change, so they are one step for others that take the api
  // lock.
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  if (report_.Initialized()) {
    return report_.Fail(kAlreadyInitialised);
  }
  // Numbers outside 1 to 4 select layer 0: 3 is passed on as 3, while 7 and -1 become 0.
  return shared_.SetAudioDeviceLayer(layer >= 1 && layer <= 4 ? layer : 0);
}

int32_t ChEHardwareImpl::GetAudioDeviceLayer(int32_t* layer) {
  report_.ApiCall("GetAudioDeviceLayer(devices=?)");
  // Without a device module the layer stored in the shared data is the answer; with one, the
  // module is asked for the layer in use. This lets the call work before there is a module.
  AudioLayer active = static_cast<AudioLayer>(shared_.audio_layer());
  if (shared_.device() && shared_.device()->ActiveAudioLayer(&active) != 0) {
    return report_.Fail(kLayerError, "  Audio Device error");
  }
  // Only 0 to 4 may leave this method; a 5 is an error and *layer stays unwritten.
  if (active < 0 || active > 4) return report_.Fail(kLayerError, "  unknown audio layer");
  *layer = active;
  report_.Info("  Output: audioLayer=%d", *layer);
  return 0;
}

int32_t ChEHardwareImpl::UseExternalDevice(bool use) {
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  // Lock order is api lock, then device lock. Code that needs both must take them in this order,
  // or two threads can wait for each other forever.
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  return shared_.UseExternalDevice(use);
}

// The figure is on the device's own scale. ChEVolumeControlImpl reads the same module value and
// converts it to 0 to 255.
int32_t ChEHardwareImpl::GetSpeakerVolume(uint32_t* volume) {
  report_.ApiCall("GetSpeakerVolume()");
  return shared_.device()->SpeakerVolume(volume);
}

int32_t ChEHardwareImpl::GetMicrophoneVolume(uint32_t* volume) {
  report_.ApiCall("GetMicrophoneVolume()");
  return shared_.device()->MicrophoneVolume(volume);
}

int32_t ChEHardwareImpl::SetSpeakerVolume(uint32_t volume) {
  report_.ApiCall("SetSpeakerVolume()");
  return shared_.device()->SetSpeakerVolume(volume);
}

int32_t ChEHardwareImpl::SetMicrophoneVolume(uint32_t volume) {
  report_.ApiCall("SetMicrophoneVolume()");
  return shared_.device()->SetMicrophoneVolume(volume);
}

int32_t ChEHardwareImpl::GetCPULoad(int32_t* percent) {
  report_.ApiCall("GetCPULoad()");
  if (!report_.RequireInitialized("GetCPULoad")) return -1;
  // The module writes 16 bits, so it needs a local of that width before the value is widened into
  // *percent, which stays untouched on failure.
  uint16_t load = 0;
  if (shared_.device()->CPULoad(&load) != 0) {
    return report_.Fail(kNoProcessorLoad, "  error getting system CPU load");
  }
  *percent = load;
  report_.Info("  Output: loadPercent = %d", *percent);
  return 0;
}

// An uninitialised engine is reported first, so kNotSupported is seen only once the engine is up.
int32_t ChEHardwareImpl::RefuseUnsupported(const char* message, const char* operation) {
  if (!report_.RequireInitialized(operation)) return -1;
  return report_.Fail(kNotSupported, message);
}

int32_t ChEHardwareImpl::ResetAudioDevice() {
  report_.ApiCall("ResetAudioDevice()");
  return RefuseUnsupported("  no support for resetting sound device", "ResetAudioDevice");
}

int32_t ChEHardwareImpl::AudioDeviceControl(int32_t first, int32_t second, int32_t third) {
  report_.ApiCall("AudioDeviceControl(%i, %i, %i)", first, second, third);
  return RefuseUnsupported("  no support for resetting sound device", "AudioDeviceControl");
}

// The flag is ignored: the result tells only whether the engine is initialised.
int32_t ChEHardwareImpl::NotifyLoudspeakerStatus(bool) {
  return report_.RequireInitialized("NotifyLoudspeakerStatus") ? 0 : -1;
}

int32_t ChEHardwareImpl::SetLoudspeakerStatus(bool enable) {
  report_.ApiCall("SetLoudspeakerStatus(enable=%i)", enable);
  return RefuseUnsupported("  no support for setting loudspeaker status", "SetLoudspeakerStatus");
}

// Fails with kNotSupported even before initialisation, as it does not go through
// RefuseUnsupported. The caller's flag is not written.
int32_t ChEHardwareImpl::GetLoudspeakerStatus(bool*) {
  report_.ApiCall("GetLoudspeakerStatus()");
  return report_.Fail(kNotSupported, "  no support for setting loudspeaker status");
}

int32_t ChEHardwareImpl::SetRecordingSampleRate(uint32_t rate) {
  return Begin("SetRecordingSampleRate") ? shared_.device()->SetRecordingSampleRate(rate) : -1;
}

int32_t ChEHardwareImpl::RecordingSampleRate(uint32_t* rate) {
  return Begin("RecordingSampleRate") ? shared_.device()->RecordingSampleRate(rate) : -1;
}

int32_t ChEHardwareImpl::SetPlayoutSampleRate(uint32_t rate) {
  return Begin("SetPlayoutSampleRate") ? shared_.device()->SetPlayoutSampleRate(rate) : -1;
}

int32_t ChEHardwareImpl::PlayoutSampleRate(uint32_t* rate) {
  return Begin("PlayoutSampleRate") ? shared_.device()->PlayoutSampleRate(rate) : -1;
}

// && keeps the module from being asked too early, so false can mean either that there is no
// built-in AEC or that the engine is not initialised.
bool ChEHardwareImpl::BuiltInAECIsAvailable() {
  return Begin("BuiltInAECIsAvailable") && shared_.device()->BuiltInAECIsAvailable();
}

int32_t ChEHardwareImpl::EnableBuiltInAEC(bool enable) {
  return Begin("EnableBuiltInAEC") ? shared_.device()->EnableBuiltInAEC(enable) : -1;
}

bool ChEHardwareImpl::BuiltInAECIsEnabled() {
  return Begin("BuiltInAECIsEnabled") && shared_.device()->BuiltInAECIsEnabled();
}

int32_t ChEHardwareImpl::SetAudioMode(int32_t mode) {
  return Begin("SetAudioMode") ? shared_.device()->SetAudioMode(mode) : -1;
}

// Before initialisation the answer is -1, which a caller must not take for a mode.
int32_t ChEHardwareImpl::GetAudioMode() {
  return Begin("GetAudioMode") ? shared_.device()->GetAudioMode() : -1;
}

}  // namespace OrvanRTC
