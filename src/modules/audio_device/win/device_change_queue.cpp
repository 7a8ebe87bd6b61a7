#include "modules/audio_device/win/device_change_queue.h"

#include <cstring>

namespace OrvanRTC {

int32_t DeviceChangeQueue::Control(int32_t type, const void* in, uint32_t in_length, void* out,
                                   uint32_t* out_length) {
  switch (type) {
    case 1:
      return AskWhatWaits(in, in_length, out, out_length);
    case 2:
      return Take(playout_, out, out_length);
    case 3:
      return Take(recording_, out, out_length);
    default:
      return -1;
  }
}

int32_t DeviceChangeQueue::AskWhatWaits(const void* in, uint32_t in_length, void* out,
                                        uint32_t* out_length) const {
  constexpr int32_t kQuestion = 4;
  int32_t question = 0;
  if (!in || in_length < sizeof(question) || !out || !out_length || *out_length < sizeof(int32_t)) {
    return -1;
  }
  std::memcpy(&question, in, sizeof(question));
  const int32_t answer = !recording_.empty() ? 3 : !playout_.empty() ? 2 : 0;
  if (question != kQuestion || answer == 0) return -1;
  std::memcpy(out, &answer, sizeof(answer));
  *out_length = sizeof(answer);
  return 0;
}

int32_t DeviceChangeQueue::Take(std::queue<DeviceChangeRecord>& changes, void* out,
                                uint32_t* out_length) {
  if (!out || !out_length || *out_length < sizeof(DeviceChangeRecord) || changes.empty()) return -1;
  std::memcpy(out, &changes.front(), sizeof(DeviceChangeRecord));
  *out_length = sizeof(DeviceChangeRecord);
  changes.pop();
  return 0;
}

}  // namespace OrvanRTC
