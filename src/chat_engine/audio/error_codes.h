// What the audio engine keeps as its last error. Hosts hear the codes of
// chat_engine/audio_events.h.
#ifndef CHAT_ENGINE_AUDIO_ERROR_CODES_H_
#define CHAT_ENGINE_AUDIO_ERROR_CODES_H_

#include <cstdint>

namespace OrvanRTC {

enum AudioEngineError : int32_t {
  kNotSupported = 8003,
  kInvalidIndex = 8004,
  kInvalidArgument = 8005,
  kNotInitialised = 8026,
  kInvalidPacket = 8032,
  kNoStereoPlayout = 8040,
  kRegistrationState = 8088,  // registered twice, or not at all
  kNoProcessorLoad = 8089,
  kDeviceOperationFailed = 8090,
  kProcessingFailed = 8097,
  kNoSendCodec = 8110,
  kNoReceiveCodec = 8111,
  kAlreadyInitialised = 8112,
  kNoMaximumVolume = 9002,
  kMicrophoneNotAccessible = 9004,
  kSpeakerNotAccessible = 9005,
  kVolumeNotAccessible = 9006,
  kProcessingInitFailed = 9009,
  kNoDeviceName = 9013,
  kValueNotAvailable = 9033,
  kDeviceModuleInitFailed = 9034,
  kCodingInitFailed = 9035,
  kPlayoutDeviceError = 10001,
  kLayerError = 10009,
  kRecordingDeviceError = 10010,
  kProcessThreadFailed = 10011,
  kCodingFailed = 10027,  // with the jitter buffer
  kDeviceModuleFailed = 10028,
  kStopTestSendFailed = 10030,
  kStopTestPlayoutFailed = 10031,
  kCallbacksNotRegistered = 10032,
  kMixerFailed = 10035,
  kNoFile = 10036,
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_ERROR_CODES_H_
