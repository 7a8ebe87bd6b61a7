// Pictures in the host's windows: streams are started, stopped and swapped as windows are bound.
#include <optional>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "engine_profile/engine_profile.h"
#include "modules/video_render/video_render_callback.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kCannotSwitch = -22;

// A macro and not a constant, so that the compiler joins it with the name that follows into one
// literal.
#define VIDEO_ENGINE "orvan::media::VideoEngine::"

}  // namespace

// Checks first, then empties the window, adds the stream, starts it and lets the capture device
// feed it. Each failure after the stream was added takes it out of the table again, so that the
// next attempt finds the id free.
int32_t VideoEngineImpl::doStartLocalRender() {
  constexpr char kName[] = VIDEO_ENGINE "doStartLocalRender";
  if (!CheckInit("doStartLocalRender")) return -1;
  const auto refuse = [&](VideoEventCode event, const char* reason) {
    trace_.Error("%s: %s", kName, reason);
    PostEvent(event);
    return -1;
  };
  // A second start is no failure: the host gets an event and 0.
  if (local_rendering_) {
    trace_.Warning("%s: Local renderer is rendering", kName);
    PostEvent(kLocalStreamRunsEvent);
    return 0;
  }
  const int32_t capture_id = capture_id_;
  const int32_t device = source_device_;
  trace_.Info("%s: init? %d capture id %d device %d capturing? %d rendering? %d", kName,
              inited_.load(), capture_id, device, isCapturing(), local_rendering_.load());
  // An end that only receives has no picture of its own to draw, so this too answers 0.
  if (ProfileBool("receiveMode", false)) {
    trace_.Info("%s: Receive Only Mode, local renderer turned off.", kName);
    PostEvent(kLocalStreamInAudienceEvent);
    return 0;
  }
  if (capture_id == -1) return refuse(kLocalStreamBeforeCaptureEvent, "Capture haven't started");
  void* view;
  int32_t mode;
  {
    const auto participant = participants_.GetParticipant(0);
    if (!participant) {
      trace_.Error("%s: cannot find participant %u", kName, 0u);
      return -1;
    }
    // The window bound last becomes the one in use. Both are read in one visit to the participant,
    // whose handle ends with this block.
    view = participant->view_in_use = participant->bound_view;
    mode = participant->render_mode;
  }
  if (!view) return refuse(kNoLocalViewEvent, "cannot start Local Render with nil view");
  // The shared pointer keeps the source alive until this call is done, even if capturing stops
  // meanwhile.
  const std::shared_ptr<ViEFrameProviderBase> capturer = inputs_.Capture(capture_id_);
  if (!capturer) {
    trace_.Error("%s: Capture device %d doesn't exist", kName, capture_id);
    PostEvent(kLocalStartFindsNoSourceEvent);
    return -1;
  }

  // Has to come before the new stream is added, while the window's former stream can still be told
  // apart by its id.
  StopOthersIn(view, kLocalRenderStream);
  // Only device 0 is ever mirrored, and only while local_mirror_ is set.
  const std::shared_ptr<ViERenderer> renderer =
      renderers_.AddRenderStream(kLocalRenderStream, view, device == 0 && local_mirror_, mode);
  if (!renderer) return refuse(kLocalStreamNotAddedEvent, "Add render stream failed");
  // Started before it is fed, so that the first picture finds a running stream.
  if (renderer->StartRender() != 0) {
    renderers_.RemoveRenderStream(kLocalRenderStream);
    return refuse(kLocalStreamNotStartedEvent, "Start render failed");
  }
  if (capturer->RegisterFrameCallback(kEveryObserver, renderer) != 0) {
    renderers_.RemoveRenderStream(kLocalRenderStream);
    return refuse(kLocalStreamNotFedEvent, "Capture device RegisterFrameCallback failed");
  }
  renderer->SetCameraOrientation(orientation_base_, device);
  // Finds the renderer through the table, so it works only once AddRenderStream has entered it.
  TellRotation(0);
  // Set before the check below. stopLocalRender removes the stream first and clears this flag
  // later: if it removed the stream before the check, the check undoes the start; if after, it
  // clears the flag itself. With the two lines swapped, a stop in between would leave the flag set
  // with no stream.
  local_rendering_ = true;
  if (renderers_.Renderer(kLocalRenderStream) != renderer) {  // stopped meanwhile
    // The stop may have deregistered before the registration above took place, so it is done again
    // here.
    capturer->DeregisterFrameCallback(renderer.get());
    local_rendering_ = false;
    return refuse(kLocalStreamNotFedEvent, "Render stream was stopped");
  }
  device_monitor_->UnregisterWindow();
  device_monitor_->RegisterWindow(view);
  trace_.ApiCall("%s", kName);
  return 0;
}

// Undoes doStartLocalRender in an order that lets no new picture reach a stopped stream: out of
// the table, away from the source, then stopped.
int32_t VideoEngineImpl::stopLocalRender() {
  constexpr char kName[] = VIDEO_ENGINE "stopLocalRender";
  if (!CheckInit("stopLocalRender")) return -1;
  device_monitor_->UnregisterWindow();
  // This decides who stops. Of two calls at once one gets the renderer, the other null and -1.
  // Null also comes while a start is still making the stream, which then finds its entry gone and
  // gives up.
  const std::shared_ptr<ViERenderer> renderer = renderers_.RemoveRenderStream(kLocalRenderStream);
  if (!renderer) {
    PostEvent(kNoLocalStreamEvent);
    trace_.Error("%s: Render %u not exist", kName, kLocalRenderStream);
    return -1;
  }
  trace_.Info("%s", kName);
  if (const std::shared_ptr<ViEFrameProviderBase> capturer = inputs_.Capture(capture_id_)) {
    capturer->DeregisterFrameCallback(renderer.get());
  } else {
    // Without its source the stream still has to end, so this is only reported.
    PostEvent(kLocalStopFindsNoSourceEvent);
    trace_.Warning("%s: Capture device %d doesn't exist", kName, capture_id_.load());
  }
  local_rendering_ = false;
  renderer->StopRender();
  trace_.ApiCall("%s", kName);
  return 0;
}

int32_t VideoEngineImpl::restartLocalRender() {
  stopInvisibleRenderers();
  // Its answer is passed over, since having no stream to stop is no obstacle to a start.
  stopLocalRender();
  return doStartLocalRender();
}

int32_t VideoEngineImpl::enableLocalVideoRender(bool enable) {
  trace_.Info("%s: enable=%d", VIDEO_ENGINE "enableLocalVideoRender", enable);
  return enable ? doStartLocalRender() : stopLocalRender();
}

int32_t VideoEngineImpl::doStartRemoteRender(uint32_t uid) {
  constexpr char kName[] = VIDEO_ENGINE "doStartRemoteRender";
  if (!CheckInit("doStartRemoteRender")) return -1;
  // Set ahead of the checks: even a start that is refused below lets EnableRemoteVideo start
  // streams from now on.
  remote_video_started_ = true;
  trace_.Info("%s: uid %u", kName, uid);
  const auto refuse = [&](VideoEventCode event, const char* reason) {
    trace_.Error("%s: %s", kName, reason);
    PostEvent(event);
    return -1;
  };
  bool enabled = false;
  void* view = nullptr;
  int32_t mode = 0;
  if (const auto participant = participants_.GetParticipant(uid)) {
    enabled = participant->enabled;
    view = participant->view_in_use = participant->bound_view;
    // The copy in mode is what the stream is made with; it is compared with the participant's
    // again at the end.
    mode = participant->mode_in_use = participant->render_mode;
  } else {
    trace_.Error("%s: cannot find participant %u", kName, uid);
    PostEvent(kNoParticipantEvent);
    return -1;
  }
  // No failure: the window is noted as in use, and EnableRemoteVideo starts the stream once the
  // user is enabled.
  if (!enabled) {
    trace_.Info("%s: participant %u not enabled", kName, uid);
    PostEvent(kUserNotEnabledEvent);
    return 0;
  }
  if (!view) {
    trace_.Error("%s: cannot render user %u with empty view", kName, uid);
    PostEvent(kNoRemoteViewEvent);
    return -1;
  }

  StopOthersIn(view, uid);
  const std::shared_ptr<ViERenderer> renderer =
      renderers_.AddRenderStream(uid, view, remote_mirror_, mode);
  if (!renderer) return refuse(kRemoteStreamNotAddedEvent, "Add render stream failed");
  I420VideoFrame last_frame;
  // stopRemoteRenderWithUid saved this picture. It is shown until a new one comes, so it has to be
  // set before the start.
  participants_.CopyLastFrame(uid, &last_frame);
  if (!last_frame.IsZeroSize()) {
    renderer->SetStartImage(last_frame);
    trace_.Error("[DEBUG] restore last frame uid (%u)", uid);
  }
  if (renderer->StartRender() != 0) {
    renderers_.RemoveRenderStream(uid);
    return refuse(kRemoteStreamNotStartedEvent, "Start render failed");
  }
  // Registered under the signed form of the user's number, which DeliverFrame turns back before
  // comparing.
  if (decoders_.Frames().RegisterFrameCallback(static_cast<int32_t>(uid), renderer) != 0) {
    renderers_.RemoveRenderStream(uid);
    return refuse(kRemoteStreamNotFedEvent, "RegisterFrameCallback failed");
  }
  // A stop during the steps above has taken the stream out of the table, perhaps before there was
  // a registration to undo. So the registration is undone here, and the renderer ends with its
  // last holder.
  if (renderers_.Renderer(uid) != renderer) {  // stopped meanwhile
    decoders_.Frames().DeregisterFrameCallback(renderer.get());
    return refuse(kRemoteStreamNotFedEvent, "Render stream was stopped");
  }
  TellRotation(uid);
  // What the host has said since found no stream yet.
  int32_t new_mode = mode;
  if (const auto participant = participants_.GetParticipant(uid)) {
    enabled = participant->enabled;
    new_mode = participant->mode_in_use;
  }
  if (new_mode != mode) renderer->SetRenderOverflowMode(new_mode);
  // If the user was disabled before the stream was in the table, EnableRemoteVideo found nothing
  // to stop. That is made up for here.
  if (!enabled) return stopRemoteRenderWithUid(uid);
  trace_.ApiCall("%s", kName);
  return 0;
}

// Answers 0 whatever happens; failures show in events and in the trace. A stream that is already
// drawn is made anew only when the user has got another window, since a renderer keeps its window
// for life.
int32_t VideoEngineImpl::startRemoteRender(uint32_t uid) {
  stopInvisibleRenderers();
  chooseStreams();
  if (!doesRendererExists(uid)) {
    doStartRemoteRender(uid);
  } else if (participants_.isNewViewBound(uid)) {
    stopRemoteRenderWithUid(uid);
    doStartRemoteRender(uid);
  }
  return 0;
}

// Takes the stream out of the table, keeps its last picture for the next start, cuts it off from
// the decoders and stops it.
int32_t VideoEngineImpl::stopRemoteRenderWithUid(uint32_t uid) {
  constexpr char kName[] = VIDEO_ENGINE "stopRemoteRenderWithUid";
  if (!CheckInit("stopRemoteRenderWithUid")) return -1;
  // With no remote stream at all this is harmless and answers 0; a single missing one below gives
  // -1.
  if (!isRemoteRendering()) {
    PostEvent(kNothingRenderedEvent);
    trace_.Warning("VideoEngine::StopRender() VideoEngine haven't StartRender");
    return 0;
  }
  trace_.Info("%s: uid: %u", kName, uid);
  const std::shared_ptr<ViERenderer> renderer = renderers_.RemoveRenderStream(uid);
  if (!renderer) {
    PostEvent(kNoRemoteStreamEvent);
    trace_.Warning("%s No render exist with render_id: %u", kName, uid);
    return -1;
  }
  I420VideoFrame last_frame;
  // Has to be fetched while the renderer still exists, since the module holds the picture.
  renderer->GetLastRenderedFrame(&last_frame);
  if (!last_frame.IsZeroSize()) {
    // The picture will be shown again at some later time, for which its old render time means
    // nothing.
    last_frame.SetRenderTimeMs(0);
    participants_.SaveLastFrame(uid, last_frame);
    trace_.Error("[DEBUG] save last frame uid (%u)", uid);
  }
  decoders_.Frames().DeregisterFrameCallback(renderer.get());
  renderer->StopRender();  // a picture that is under way may keep the renderer for a moment
  return 0;
}

int32_t VideoEngineImpl::stopRemoteRender() {
  trace_.Info("%s", VIDEO_ENGINE "stopRemoteRender");
  StopUsers(participants_.ListParticipants());
  // The list above has only known users; streams whose users are gone are found from the table.
  StopForgottenRenderers();
  return 0;
}

void VideoEngineImpl::stopInvisibleRenderers() {
  for (const uint32_t uid : participants_.ListParticipantsWithoutView()) {
    trace_.Info("%s: user %d is invisible, stop rendering", VIDEO_ENGINE "stopInvisibleRenderers",
                static_cast<int32_t>(uid));
    // User 0 is this end, whose stream hangs on the capture device and not on the decoders.
    if (uid == 0) {
      stopLocalRender();
    } else {
      stopRemoteRenderWithUid(uid);
    }
  }
  StopForgottenRenderers();
}

// Of users who went with their views (ClearUserViews), so that no list has them.
void VideoEngineImpl::StopForgottenRenderers() {
  // ListStreams gives a copy, so that streams can be removed while this runs through it.
  for (const auto& [uid, window] : renderers_.ListStreams()) {
    if (uid != 0 && !participants_.GetParticipant(uid)) stopRemoteRenderWithUid(uid);
  }
}

// Two streams in one window would be seen in turn.
void VideoEngineImpl::StopOthersIn(const void* view, uint32_t uid) {
  for (const auto& [other, window] : renderers_.ListStreams()) {
    // A stream under the same id is left alone, even in this window; AddRenderStream then refuses
    // the second one.
    if (other == uid || window != view) continue;
    if (other == 0) {
      stopLocalRender();
    } else {
      stopRemoteRenderWithUid(other);
    }
  }
}

int32_t VideoEngineImpl::EnableRemoteVideo(uint32_t uid, bool enable) {
  constexpr char kName[] = VIDEO_ENGINE "EnableRemoteVideo";
  // Disabling makes an entry for an unknown user, so that the wish is there when he comes.
  // Enabling an unknown one is only traced.
  if (!enable) {
    participants_.AddParticipant(uid)->enabled = false;  // also when the user is yet to come
  } else if (participants_.SetEnabled(uid, true) != 0) {
    trace_.Warning("%s participant %u not found enabled? %d rendering? %d", kName, uid, enable,
                   isRemoteRendering());
  }
  // Until a remote stream was first asked for, only the flag is kept.
  if (!remote_video_started_) return 0;
  trace_.Info("%s %d rendering remote? %d", kName, enable, isRemoteRendering());
  // Nothing to do when an enabled user is already drawn or a disabled one is not. A stream that is
  // still being made counts as drawn.
  if (enable == doesRendererExists(uid)) return 0;
  return enable ? doStartRemoteRender(uid) : stopRemoteRenderWithUid(uid);
}

int32_t VideoEngineImpl::SwitchViewByUid(uint32_t uid1, uint32_t uid2) {
  constexpr char kName[] = VIDEO_ENGINE "SwitchViewByUid";
  if (uid1 == uid2) {
    trace_.Warning("VideoEngine::SwitchViewByUid() passing in two identical uids : %u", uid1);
    PostEvent(kSwitchOfSameUserEvent);
    return kCannotSwitch;
  }
  // Puts this end first, so that one branch below covers it: 7 and 0 become 0 and 7.
  if (uid2 == 0) std::swap(uid1, uid2);
  // The windows are swapped before any stream is touched, and an unknown user ends the call with
  // both streams still running. The starts below then read the new windows.
  if (const std::optional<uint32_t> unknown = participants_.SwapViews(uid1, uid2)) {
    trace_.Error("%s empty participant %u", kName, *unknown);
    PostEvent(kSwitchOfUnknownUserEvent);
    return kCannotSwitch;
  }
  if (uid1 == 0) {
    stopLocalRender();
    stopRemoteRenderWithUid(uid2);
    doStartLocalRender();
  } else {
    // Both stop before either starts, since each is to draw into the window that the other still
    // uses.
    stopRemoteRenderWithUid(uid1);
    stopRemoteRenderWithUid(uid2);
    doStartRemoteRender(uid1);
  }
  doStartRemoteRender(uid2);
  return 0;
}

bool VideoEngineImpl::doesRendererExists(uint32_t uid) {
  // False also before the engine is set up; true already while the stream is being made.
  return CheckInit("doesRendererExists") && renderers_.HasStream(uid);
}

int32_t VideoEngineImpl::setRenderMode(uint32_t uid, int32_t mode) {
  // The participant comes first, so that an unknown user ends the call before any stream is looked
  // for. A known user without a renderer gets -1 from the next line.
  if (participants_.SetUserRenderMode(uid, mode) != 0) return -1;
  return renderers_.SetRenderOverflowMode(uid, mode);
}

int32_t VideoEngineImpl::setRenderRotation(int32_t degrees) {
  trace_.Info("%s: %d", VIDEO_ENGINE "setRenderRotation", degrees);
  // This only stores the angle. A stream turns when its own rotation is told, hence the loop.
  renderers_.SetRenderRotation(degrees);
  std::vector<uint32_t> uids = participants_.ListParticipants();
  // Should the list hold 0 as well, the second telling changes nothing, as the renderer passes on
  // only a new pair.
  uids.push_back(0);
  for (const uint32_t uid : uids) TellRotation(uid);
  return 0;
}

// Others' pictures are taken to be held as the own camera is until a packet tells.
void VideoEngineImpl::TellRotation(uint32_t uid) {
  const int32_t told = participants_.GetRotation(uid);
  const int32_t assumed = uid == 0 ? 0 : capture_rotation_.load();
  // Negative means that nothing was told yet. With the own camera at 90, a user at -1 is drawn
  // with 90 and one who told 0 with 0; this end's own stream falls back to 0.
  renderers_.SetStreamRotation(uid, told < 0 ? assumed : told);
}

int32_t VideoEngineImpl::setViewOrientation(uint32_t uid, int32_t orientation) {
  view_orientation_ = orientation;
  trace_.Info("%s: called from sdk, uid(%u) ori(%d)", VIDEO_ENGINE "setViewOrientation", uid,
              orientation);
  // The uid is only traced: all streams are turned. The answer is the sum of their results, so 0
  // when there is none.
  return renderers_.SetViewOrientation(orientation);
}

}  // namespace OrvanRTC
