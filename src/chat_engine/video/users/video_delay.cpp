// How long each remote user's pictures are held back, and who sets it.
#include <algorithm>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"

namespace OrvanRTC {

int32_t VideoEngineImpl::setVideoDelay(uint32_t uid, int32_t delay_ms) {
  return SetVideoDelay(uid, delay_ms);
}

int32_t VideoEngineImpl::GetVideoDelay(uint32_t uid) {
  if (CustomCodecModeFlag) {
    return ProfileBool("videoRecording", false) ? unpacker_->GetUserJitterDelayMs(uid)
                                                : GetStreamDelay(uid);
  }
  std::shared_ptr<VideoCodingModule> coding_module;
  if (const auto participant = participants_.GetParticipant(uid)) {
    coding_module = participant->decoding.coding_module;
  }
  return coding_module ? coding_module->Delay() : 0;
}

int32_t VideoEngineImpl::SetVideoDelay(uint32_t uid, int32_t delay_ms) {
  if (CustomCodecModeFlag) {
    if (ProfileBool("videoRecording", false)) unpacker_->SetUserJitterDelayMs(uid, delay_ms);
    return SetStreamDelay(uid, delay_ms);
  }
  SetStreamDelay(uid, 0);  // the jitter buffer holds the pictures back
  trace_.DebugInfo("Prepare to set video delay: %d for user %d", delay_ms,
                   static_cast<int32_t>(uid));
  std::shared_ptr<VideoCodingModule> coding_module;
  {
    const auto participant = participants_.GetParticipant(uid);
    if (!participant) return -1;
    coding_module = participant->decoding.coding_module;
  }
  if (coding_module) {
    trace_.DebugInfo("Set video delay: %d for user %d", delay_ms, static_cast<int32_t>(uid));
    coding_module->SetMinimumPlayoutDelay(static_cast<uint32_t>(std::max(delay_ms, 0)));
  }
  return 0;
}

std::vector<uint32_t> VideoEngineImpl::ListUsers() {
  return participants_.ListDecodingParticipants();
}

}  // namespace OrvanRTC
