// What one 10 ms step of the jitter buffer may do, and what the previous step did.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_OPERATIONS_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_OPERATIONS_H_

namespace OrvanRTC {

enum Operations {
  kUndefined = -1,
  kNormal = 0,
  kMerge = 1,
  kExpand = 2,
  kAccelerate = 3,
  kPreemptiveExpand = 4,
  kRfc3389Cng = 5,
  kRfc3389CngNoPacket = 6,
  kCodecInternalCng = 7,
  kDtmf = 8,
  kAlternativePlc = 9,
  kAlternativePlcIncreaseTimestamp = 10,
  kAudioRepetition = 11,
  kAudioRepetitionIncreaseTimestamp = 12,
};

enum Modes {
  kModeNormal = 0,
  kModeExpand = 1,
  kModeMerge = 2,
  kModeAccelerateSuccess = 3,
  kModeAccelerateLowEnergy = 4,
  kModeAccelerateFail = 5,
  kModePreemptiveExpandSuccess = 6,
  kModePreemptiveExpandLowEnergy = 7,
  kModePreemptiveExpandFail = 8,
  kModeRfc3389Cng = 9,
  kModeCodecInternalCng = 10,
  kModeDtmf = 11,
  kModeError = 12,
};

constexpr bool IsComfortNoiseMode(Modes mode) {
  return mode == kModeRfc3389Cng || mode == kModeCodecInternalCng;
}

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_OPERATIONS_H_
