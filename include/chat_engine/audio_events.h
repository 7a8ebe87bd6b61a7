// The codes that HostEventHandler hears from the audio side. Devices may add codes of their own.
#ifndef CHAT_ENGINE_AUDIO_EVENTS_H_
#define CHAT_ENGINE_AUDIO_EVENTS_H_

#include <cstdint>

namespace OrvanRTC {

enum AudioEventCode : int32_t {
  // OnError: the sound device refused; the operation that needed it answers -1. Where no operation
  // asked, as when a chosen device comes back during a call, the default one goes on.
  kDeviceInitFailed = 1005,
  kInitPlayoutFailed = 1008,
  kStartPlayoutFailed = 1009,
  kStopPlayoutFailed = 1010,
  kInitRecordingFailed = 1011,
  kStartRecordingFailed = 1012,
  kStopRecordingFailed = 1013,
  kRecordingStartFailedEvent = 1108,  // OnEvent then tells why: 16 << 24 | the device's code
  kInitLoopbackFailed = 1022,
  kStartLoopbackFailed = 1023,
  kStopLoopbackFailed = 1024,

  // OnDeviceEvent, during a call.
  kPlayoutWarningEvent = 1014,    // the speaker takes sound too slowly
  kPlayoutErrorEvent = 1015,      // playout has ended by itself; it is started again
  kRecordingWarningEvent = 1016,  // the microphone gives nothing
  kRecordingErrorEvent = 1017,    // recording has ended by itself; it is started again

  // OnError, during a call.
  kFullLevelEvent = 1019,      // the microphone is at full level
  kCallsTooOftenEvent = 1021,  // it gives sound faster than real time

  // OnWarning: a loudspeaker and a microphone howl; the engine damps it.
  kHowlingEvent = 1051,
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_EVENTS_H_
