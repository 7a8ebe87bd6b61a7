// Endpoint changes that wait for the host, as records of fixed layout.
#ifndef MODULES_AUDIO_DEVICE_WIN_DEVICE_CHANGE_QUEUE_H_
#define MODULES_AUDIO_DEVICE_WIN_DEVICE_CHANGE_QUEUE_H_

#include <cstdint>
#include <queue>

#include "modules/audio_device/audio_device_defines.h"

namespace OrvanRTC {

struct DeviceChangeRecord {
  int32_t kind;              // 0 playout, 1 recording
  int32_t state;             // 1 active, 2 disabled, 4 not present, 8 unplugged
  char id[kDeviceTextSize];  // UTF-8, zero-filled
};
static_assert(sizeof(DeviceChangeRecord) == 136);

// Guarded by its owner.
class DeviceChangeQueue {
 public:
  void Add(const DeviceChangeRecord& record) {
    (record.kind == 1 ? recording_ : playout_).push(record);
  }

  // The queries of AudioDeviceGeneric::SoundDeviceControl: 1 asks what waits (3 recording changes,
  // 2 playout changes), 2 takes the oldest playout change, 3 the oldest recording change.
  int32_t Control(int32_t type, const void* in, uint32_t in_length, void* out,
                  uint32_t* out_length);

 private:
  int32_t AskWhatWaits(const void* in, uint32_t in_length, void* out, uint32_t* out_length) const;
  static int32_t Take(std::queue<DeviceChangeRecord>& changes, void* out, uint32_t* out_length);

  std::queue<DeviceChangeRecord> playout_;
  std::queue<DeviceChangeRecord> recording_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_DEVICE_CHANGE_QUEUE_H_
