// What is special about a device model (the profile's "magicId") and the route that the sound
// takes.
#ifndef MODULES_AUDIO_PROCESSING_AEC_DEVICE_RULES_H_
#define MODULES_AUDIO_PROCESSING_AEC_DEVICE_RULES_H_

#include <cstdint>

namespace OrvanRTC {

// 0 headset, 1 earpiece, 2 headset without microphone, 3 speakerphone, 4 loudspeaker
constexpr int32_t kSpeakerphone = 3;

struct DeviceModel {
  int32_t magic_id = 0;
  int32_t routing = 1;
  int32_t hw_apm = 0;  // the device itself processes the capture
};

// For the playout as the canceller hears it, where a device amplifies what it plays.
float FarEndGain(const DeviceModel& device);

// How the band above 8000 Hz, for which there is no filter, follows the gain of the band below.
// Mode 0 writes the value 1 to every sample.
int HighBandMode(const DeviceModel& device);
constexpr float kHighBandFactor[] = {0, 1, 0.5f, 0.1f, 0.001f};

// Which suppression an echo of this return loss needs: 0 weak, 1 medium, 2 strong; current while
// the loss is not known (-100).
int SuppressionFor(const DeviceModel& device, int return_loss_db, int current);

// Upper half of the low band: some models leave most of their echo there.
float UpperBinsGain(const DeviceModel& device);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AEC_DEVICE_RULES_H_
