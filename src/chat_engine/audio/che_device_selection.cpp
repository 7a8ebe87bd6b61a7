// Changing a sound device, also while it runs.
#include "chat_engine/audio/che_hardware_impl.h"

namespace OrvanRTC {

// Changes the speaker or the microphone, chosen by id or by index. The public calls refuse a null
// id and trace the request, then one template for each direction does the work for both kinds of
// argument. It takes the API lock first and the device lock second, an order that other code
// holding both must keep to avoid a deadlock. The selection itself is passed to the direction's
// Change as a step to run.
int32_t ChEHardwareImpl::SetPlayoutDevice(const char* id) {
  if (!id) return report_.Fail(kInvalidArgument, "SetPlayoutDevice() invalid argument");
  report_.ApiCall("SetPlayoutDevice('%s')", id);
  return ChangePlayoutDevice(id);
}

int32_t ChEHardwareImpl::SetPlayoutDevice(int32_t index) {
  report_.ApiCall("SetPlayoutDevice(index=%d)", index);
  return ChangePlayoutDevice(index);
}

template <typename Device>
int32_t ChEHardwareImpl::ChangePlayoutDevice(Device device) {
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  return shared_.playout().Change([&] { return shared_.playout().Select(device); });
}

int32_t ChEHardwareImpl::SetRecordingDevice(const char* id, int32_t channel, bool) {
  if (!id) return report_.Fail(kInvalidArgument, "SetRecordingDevice() invalid argument");
  report_.ApiCall("SetRecordingDevice('%s', recordingChannel=%d)", id, channel);
  return ChangeRecordingDevice(id, channel);
}

int32_t ChEHardwareImpl::SetRecordingDevice(int32_t index, int32_t channel, bool) {
  report_.ApiCall("SetRecordingDevice(index=%d, recordingChannel=%d)", index, channel);
  return ChangeRecordingDevice(index, channel);
}

template <typename Device>
int32_t ChEHardwareImpl::ChangeRecordingDevice(Device device, int32_t channel) {
  std::lock_guard<CriticalSectionWrapper> guard(shared_.api_lock());
  std::lock_guard<CriticalSectionWrapper> device_guard(shared_.device_lock());
  // Only 0 and 1 name a single side; 2 or -1, for example, records both.
  const ChannelType side =
      channel == 0 || channel == 1 ? static_cast<ChannelType>(channel) : kChannelBoth;
  return shared_.recording().Change([&] {
    // A device that cannot choose its side only causes a warning. The selection goes on, and its
    // result alone is returned.
    report_.WarnIf(shared_.device()->SetRecordingChannel(side) != 0, kDeviceModuleFailed,
                   "SetRecordingChannel() unable to set the recording channel");
    return shared_.recording().Select(device);
  });
}

}  // namespace OrvanRTC
