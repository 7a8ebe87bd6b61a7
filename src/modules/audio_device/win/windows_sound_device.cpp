/*
 * Keeps the settings and answers the queries that do not depend on the kind of device. The
 * measured values come from the shared SoundStatus, which the device's threads fill.
 */
#include "modules/audio_device/win/windows_sound_device.h"

#include "platform/system_state.h"

namespace OrvanRTC {

void SoundStatus::AddRecordingTime(int64_t time) {
  int64_t per_second = 0;
  QueryPerformanceFrequency(&per_second);
  // Takes the playout time and clears it in one atomic step, so that time added meanwhile counts
  // for the next block. At 1 ms of work a block, the load settles at 0.1 and CPULoad answers 10.
  const auto busy = static_cast<float>(time + playout_time.exchange(0));
  // With 100 blocks a second this settles at the share.
  cpu_load = 0.99f * cpu_load + busy / static_cast<float>(per_second);
}

int32_t WindowsSoundDevice::SetAGC(bool enable) {
  agc_ = enable;
  return 0;
}

int32_t WindowsSoundDevice::StereoPlayoutIsAvailable(bool* available) {
  *available = true;
  return 0;
}

int32_t WindowsSoundDevice::StereoRecordingIsAvailable(bool* available) {
  *available = true;
  return 0;
}

int32_t WindowsSoundDevice::SetPlayoutBuffer(BufferType type, uint16_t size_ms) {
  // Stored before the type, so that a thread which sees the change to a fixed size also finds the
  // new size. For other types size_ms is ignored.
  if (type == kFixedBufferSize) fixed_buffer_ms_ = size_ms;
  buffer_type_ = type;
  return 0;
}

int32_t WindowsSoundDevice::PlayoutBuffer(BufferType* type, uint16_t* size_ms) const {
  *type = buffer_type_;
  *size_ms = *type == kFixedBufferSize ? fixed_buffer_ms_.load() : AdaptedBufferMs();
  return 0;
}

int32_t WindowsSoundDevice::PlayoutDelay(uint16_t* delay_ms) const {
  *delay_ms = static_cast<uint16_t>(status_->playout_delay_ms);
  return 0;
}

int32_t WindowsSoundDevice::RecordingDelay(uint16_t* delay_ms) const {
  *delay_ms = static_cast<uint16_t>(status_->recording_delay_ms);
  return 0;
}

int32_t WindowsSoundDevice::CPULoad(uint16_t* load) const {
  *load = static_cast<uint16_t>(status_->cpu_load * 100);
  return 0;
}

}  // namespace OrvanRTC
