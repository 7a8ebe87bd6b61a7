// How long each remote user's pictures are held back, and who sets it.
#include <algorithm>
#include <utility>

#include "chat_engine/audio/che_video_sync.h"
#include "chat_engine/video/engine/video_engine_impl.h"
#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kLongestVoiceDelayMs = 2000;  // for which a voice's buffer has room

}  // namespace

int32_t VideoEngineImpl::AudienceDelayMs() const {
  const bool watches = !CustomCodecModeFlag && ProfileApplicationMode() == 1;
  return watches && ProfileBool("receiveMode", false) ? default_live_delay_ms_.load() : 0;
}

// The audience's pictures keep their buffer, so that the voice has to wait for them.
int32_t VideoEngineImpl::SetVideoDelay(uint32_t uid, int32_t delay_ms) {
  const int32_t least_ms = AudienceDelayMs();
  bool changes = delay_ms < least_ms;  // a host may let the voice wait for longer
  if (const auto participant = participants_.GetParticipant(uid)) {
    if (changes) participant->voice_waits = true;
    if (least_ms == 0) changes = std::exchange(participant->voice_waits, false);
  }
  if (audio_sync_ && changes) {
    audio_sync_->SetMinimumPlayoutDelay(uid, std::min(least_ms, kLongestVoiceDelayMs));
  }
  return setVideoDelay(uid, std::max(delay_ms, least_ms));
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

int32_t VideoEngineImpl::setVideoDelay(uint32_t uid, int32_t delay_ms) {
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
