// The answers of a device that does not offer an operation.
#include "modules/audio_device/audio_device_generic.h"

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

// The base class has no tracer of its own, so a temporary one without an id is made for each
// message. The text becomes, for example, "Built-in AEC not supported on this platform".
void NotSupported(const char* what, TraceLevel level = kTraceError) {
  Tracer(kModuleAudioDevice).Add(level, "%s not supported on this platform", what);
}

}  // namespace

int32_t AudioDeviceGeneric::CurrentPlayoutDeviceName(char*) { return 0; }
int32_t AudioDeviceGeneric::CurrentRecordingDeviceName(char*) { return 0; }
// These refuse without a trace; the operations further down refuse with one.
int32_t AudioDeviceGeneric::SetPlayoutDevice(WindowsDeviceType) { return -1; }
int32_t AudioDeviceGeneric::SetRecordingDevice(WindowsDeviceType) { return -1; }
int32_t AudioDeviceGeneric::ReservedOperation(int32_t) { return -1; }
int32_t AudioDeviceGeneric::QueryLoudspeakerStatus(int32_t*) { return -1; }
int32_t AudioDeviceGeneric::SetWaveOutVolume(uint16_t, uint16_t) { return -1; }
int32_t AudioDeviceGeneric::WaveOutVolume(uint16_t*, uint16_t*) const { return -1; }
// Unlike ReservedOperation, the three controls answer success and ignore the value.
int32_t AudioDeviceGeneric::ReservedControl1(int32_t) { return 0; }
int32_t AudioDeviceGeneric::ReservedControl2(int32_t) { return 0; }
int32_t AudioDeviceGeneric::ReservedControl3(int32_t) { return 0; }

int32_t AudioDeviceGeneric::SetRecordingSampleRate(uint32_t) {
  NotSupported("Set recording sample rate");
  return -1;
}

int32_t AudioDeviceGeneric::SetPlayoutSampleRate(uint32_t) {
  NotSupported("Set playout sample rate");
  return -1;
}

int32_t AudioDeviceGeneric::SetLoudspeakerStatus(bool) {
  NotSupported("Set loudspeaker status");
  return -1;
}

int32_t AudioDeviceGeneric::GetLoudspeakerStatus(bool*) const {
  NotSupported("Get loudspeaker status");
  return -1;
}

int32_t AudioDeviceGeneric::ResetAudioDevice() {
  NotSupported("Reset audio device");
  return -1;
}

int32_t AudioDeviceGeneric::SoundDeviceControl(int32_t, const void*, uint32_t, void*, uint32_t*) {
  NotSupported("Sound device control");
  return -1;
}

// A mere question is traced at error level too, so asking repeatedly adds a line each time.
bool AudioDeviceGeneric::BuiltInAECIsAvailable() const {
  NotSupported("Built-in AEC");
  return false;
}

int32_t AudioDeviceGeneric::EnableBuiltInAEC(bool) {
  NotSupported("Built-in AEC");
  return -1;
}

bool AudioDeviceGeneric::BuiltInAECIsEnabled() const {
  NotSupported("Built-in AEC");
  return false;
}

// The exception among the traced operations: it answers 0 and traces only as information, so
// callers may set a mode on any device that keeps this body. The mode is not stored, and
// GetAudioMode below answers 0 afterwards.
int32_t AudioDeviceGeneric::SetAudioMode(int32_t) {
  NotSupported("SetAudioMode", kTraceInfo);
  return 0;
}

int32_t AudioDeviceGeneric::GetAudioMode() const {
  NotSupported("GetAudioMode");
  return 0;
}

// The module polls these on each Process pass; false means that nothing is reported. The source is
// left unwritten, which is enough because Process reads it only after true.
bool AudioDeviceGeneric::DeviceChanged() const { return false; }
void AudioDeviceGeneric::ClearDeviceChanged() {}
bool AudioDeviceGeneric::DataSourceChanged(int32_t*) { return false; }

}  // namespace OrvanRTC
