/*
 * Applies each remote user's video delay: to the renderer in custom mode, otherwise to the coding
 * module as its minimum playout delay. Lip sync comes in through SetVideoDelay, which raises the
 * delay to the audience's minimum, adjusts the voice if needed and hands over to Set.
 */
#include "chat_engine/video/users/video_delay.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "chat_engine/audio/che_video_sync.h"
#include "chat_engine/video/receiving/video_unpacker.h"
#include "chat_engine/video/users/participant_manager.h"
#include "chat_engine/video/views/render_manager.h"
#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"
#include "modules/video_coding/video_coding_module.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kLongestVoiceDelayMs = 2000;  // for which a voice's buffer has room

// The shared pointer keeps the module alive for the caller even if the participant gives up its
// decoding meanwhile.
std::shared_ptr<VideoCodingModule> CodingModule(uint32_t uid) {
  const auto participant = ParticipantManager::Instance().GetParticipant(uid);
  return participant ? participant->decoding.coding_module : nullptr;
}

}  // namespace

VideoDelay::VideoDelay(int32_t engine_id, ChEVideoSync* voices, ViEUnpacker* unpacker,
                       ViERenderManager* renderers)
    : trace_(kModuleVideoEngine, engine_id),
      voices_(voices),
      unpacker_(unpacker),
      renderers_(renderers) {}

int32_t VideoDelay::AudienceMs() const {
  const bool watches = !CustomCodecModeFlag && ProfileApplicationMode() == 1;
  return watches && ProfileBool("receiveMode", false) ? live_ms_.load() : 0;
}

// The audience's pictures keep their buffer, so that the voice has to wait for them.
int32_t VideoDelay::SetVideoDelay(uint32_t uid, int32_t delay_ms) {
  const int32_t least_ms = AudienceMs();
  // With a minimum of 200 ms, a wish for 120 makes voice and pictures wait for 200; a wish for 300
  // delays the pictures only.
  bool changes = delay_ms < least_ms;  // a host may let the voice wait for longer
  if (const auto participant = ParticipantManager::Instance().GetParticipant(uid)) {
    if (changes) participant->voice_waits = true;
    // Once the minimum is 0, the flag lets the voice's own minimum be reset a single time; later
    // calls leave alone what a host has set.
    if (least_ms == 0) changes = std::exchange(participant->voice_waits, false);
  }
  if (voices_ && changes) {
    // Beyond this limit only the pictures wait longer: at 3000 ms the voice gets 2000.
    voices_->SetMinimumPlayoutDelay(uid, std::min(least_ms, kLongestVoiceDelayMs));
  }
  return Set(uid, std::max(delay_ms, least_ms));
}

int32_t VideoDelay::GetVideoDelay(uint32_t uid) {
  if (CustomCodecModeFlag) {
    return ProfileBool("videoRecording", false) ? unpacker_->GetUserJitterDelayMs(uid)
                                                : GetStreamDelay(uid);
  }
  const std::shared_ptr<VideoCodingModule> coding_module = CodingModule(uid);
  return coding_module ? coding_module->Delay() : 0;
}

int32_t VideoDelay::Set(uint32_t uid, int32_t delay_ms) {
  if (CustomCodecModeFlag) {
    if (ProfileBool("videoRecording", false)) unpacker_->SetUserJitterDelayMs(uid, delay_ms);
    return SetStreamDelay(uid, delay_ms);
  }
  // Without this reset, a delay left on the renderer would add to that of the jitter buffer.
  SetStreamDelay(uid, 0);  // the jitter buffer holds the pictures back
  trace_.DebugInfo("Prepare to set video delay: %d for user %d", delay_ms,
                   static_cast<int32_t>(uid));
  // A participant without a coding module is no error: nothing is set and the answer is 0.
  if (!ParticipantManager::Instance().GetParticipant(uid)) return -1;
  if (const std::shared_ptr<VideoCodingModule> coding_module = CodingModule(uid)) {
    trace_.DebugInfo("Set video delay: %d for user %d", delay_ms, static_cast<int32_t>(uid));
    // A negative delay would become a huge one in the unsigned cast.
    coding_module->SetMinimumPlayoutDelay(static_cast<uint32_t>(std::max(delay_ms, 0)));
  }
  return 0;
}

// The sync module forgets the state of users who are absent from this list.
std::vector<uint32_t> VideoDelay::ListUsers() {
  return ParticipantManager::Instance().ListDecodingParticipants();
}

int32_t VideoDelay::SetStreamDelay(uint32_t uid, int32_t delay_ms) {
  const std::shared_ptr<ViERenderer> renderer = renderers_->Renderer(uid);
  return renderer ? renderer->SetExpectedRenderDelay(delay_ms) : -1;
}

int32_t VideoDelay::GetStreamDelay(uint32_t uid) {
  const std::shared_ptr<ViERenderer> renderer = renderers_->Renderer(uid);
  return renderer ? renderer->GetExpectedRenderDelay() : 0;
}

}  // namespace OrvanRTC
