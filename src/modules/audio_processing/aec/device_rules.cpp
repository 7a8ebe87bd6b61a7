#include "modules/audio_processing/aec/device_rules.h"

namespace OrvanRTC {

float FarEndGain(const DeviceModel& device) {
  const int32_t routing = device.routing;
  switch (device.magic_id) {
    case 6:
    case 7:
    case 19:
      return routing == 0 || routing == 1 || routing == kSpeakerphone ? 2 : 1;
    case 8:
      return routing == kSpeakerphone ? 4 : 1;
    default:
      return 1;
  }
}

int HighBandMode(const DeviceModel& device) {
  switch (device.routing) {
    case 0:
      return device.magic_id == 12 ? 3 : 1;
    case 1:
    case 2:
      switch (device.magic_id) {
        case 3:
        case 14:
          return 0;
        case 2:
          return 2;
        case 9:
        case 11:
        case 21:
          return 3;
        case 15:
        case 17:
          return 4;
        default:
          return 1;
      }
    case kSpeakerphone:
      return device.magic_id == 17 ? 4 : 3;
    default:
      return 0;
  }
}

int SuppressionFor(const DeviceModel& device, int return_loss_db, int current) {
  if (return_loss_db == -100) return current;
  if (return_loss_db > 30) return 0;
  if (return_loss_db > 20) return 1;
  const bool strong =
      device.magic_id == 3000 || (device.magic_id == 4000 && device.routing == kSpeakerphone);
  return strong ? 2 : 1;
}

float UpperBinsGain(const DeviceModel& device) {
  const bool is_echoing = device.magic_id == 3002 || device.magic_id == 3003;
  return is_echoing && device.routing == kSpeakerphone ? 0.1f : 1;
}

}  // namespace OrvanRTC
