// The codes that HostEventHandler::OnEvent hears from the video side. Several operations answer 0
// or come from within the engine, so that an event is the only sign of what went wrong. Whoever
// starts and stops pictures also hears that there was nothing to do: kLocalStreamRunsEvent,
// kNoLocalStreamEvent, kNothingRenderedEvent and kNotCapturingEvent are no faults, nor is
// kNoLocalViewEvent for a host that bound no window to user 0.
#ifndef CHAT_ENGINE_VIDEO_EVENTS_H_
#define CHAT_ENGINE_VIDEO_EVENTS_H_

#include <cstdint>

namespace OrvanRTC {

enum VideoEventCode : int32_t {
  // The local source: camera, screen, window.
  kCaptureSwitchedOnEvent = 0x2000001,   // asked for by "che.video.local.capture"
  kCaptureSwitchedOffEvent = 0x2000002,  // the same
  kCaptureInAudienceEvent = 0x2000003,   // not started: the user only receives
  kCapturesAlreadyEvent = 0x2000004,
  kSourceNotCreatedEvent = 0x2000005,  // screen or window: there is none, or it is gone
  kNoCameraEvent = 0x2000006,          // nothing is plugged in
  kNoCameraAvailableEvent = 0x2000007,
  kCameraNotCreatedEvent = 0x2000008,    // the chosen camera is gone or refuses
  kStartFindsNoSourceEvent = 0x2000009,  // no longer comes, like the next one
  kSourceNotObservedEvent = 0x200000A,
  kSourceNotStartedEvent = 0x200000B,   // such as a camera without a usable format
  kNotCapturingEvent = 0x200000C,       // there was nothing to stop
  kStopFindsNoSourceEvent = 0x200000D,  // no longer comes
  kSourceNotStoppedEvent = 0x200000E,

  // The user's own picture in a window, and what leaves.
  kNoLocalStreamEvent = 0x1000001,  // there was nothing to stop
  kLocalStopFindsNoSourceEvent = 0x1000002,
  kLocalStreamRunsEvent = 0x1000003,
  kLocalStreamInAudienceEvent = 0x1000004,  // not drawn: the user only receives
  kLocalStreamBeforeCaptureEvent = 0x1000005,
  kLocalStartFindsNoSourceEvent = 0x1000006,
  kNoLocalViewEvent = 0x1000007,  // no window is bound to user 0
  kLocalStreamNotAddedEvent = 0x1000008,
  kLocalStreamNotStartedEvent = 0x1000009,
  kLocalStreamNotFedEvent = 0x100000A,
  kLocalSendOnEvent = 0x100000B,
  kLocalSendOffEvent = 0x100000C,

  // Remote users in windows.
  kNothingRenderedEvent = 0x100000D,  // stopped before any user was drawn
  kNoRemoteStreamEvent = 0x100000E,   // this user was not drawn
  kNoParticipantEvent = 0x100000F,    // nothing came from this user yet, and no window is bound
  kUserNotEnabledEvent = 0x1000010,   // "che.video.peer.receive" is off for this user
  kNoRemoteViewEvent = 0x1000011,     // no window is bound to this user
  kRemoteStreamNotAddedEvent = 0x1000012,
  kRemoteStreamNotStartedEvent = 0x1000013,
  kRemoteStreamNotFedEvent = 0x1000014,
  kSwitchOfSameUserEvent = 0x1000015,     // "che.video.switch_view_by_uid" with one user twice
  kSwitchOfUnknownUserEvent = 0x1000017,  // or with one who is not there
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_EVENTS_H_
