// Remote users who fall silent, pause or are sent away.
#include <algorithm>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// The limit itself is still allowed: a user last heard of exactly 4000 ms ago stays, at 4001 ms he
// counts as silent. TellIdleUsers applies it to video packets alone.
constexpr int64_t kSilenceMs = 4000;
constexpr int64_t kJustHeardMs = 1000;
constexpr int64_t kPeriodicKeyFrameMs = 30000;
constexpr int32_t kH264 = 1;  // codec index

}  // namespace

int32_t VideoEngineImpl::checkRemoteUsers() {
  const int64_t now_ms = TickTime::NowMs();
  // Stores this run's time and gets that of the run before in one step. Runs at 10000 and 12000
  // pass 2000 to TakeStatistics; the first run, which finds 0, passes 0.
  const int64_t previous_ms = last_housekeeping_ms_.exchange(now_ms);
  const bool first = previous_ms == 0;
  const int32_t result =
      TakeStatistics(!first, first ? 0 : static_cast<int32_t>(now_ms - previous_ms));
  if (!CustomCodecModeFlag) return result;

  if (codec_index_ == kH264 && ProfileBool("videoRecording", false)) {
    RequestPeriodicKeyFrames(now_ms);
  }
  const std::vector<uint32_t> silent = ListSilentUsers(now_ms);
  for (const uint32_t uid : silent) stopRemoteRenderWithUid(uid);
  RemoveUsers(silent);
  if (!silent.empty()) chooseStreams();
  if (!large_group_) ChooseStreamCount();  // who took the low stream may have left, or come back
  // Comes after RemoveUsers, which zeroes last_packet_ms, so users dropped just now are not
  // reported as idle too.
  TellIdleUsers(now_ms);
  return result;
}

void VideoEngineImpl::RequestPeriodicKeyFrames(int64_t now_ms) {
  // The later of the two times counts, so a new decoder postpones the request: with 50000 and
  // 40000 it is due at 80000. While both are 0 nothing is asked.
  const int64_t last_ms =
      std::max<int64_t>(decoders_.LastCreationMs(), last_periodic_key_frame_ms_);
  if (last_ms == 0 || now_ms - last_ms < kPeriodicKeyFrameMs) return;
  last_periodic_key_frame_ms_ = now_ms;
  const std::vector<uint32_t> uids = participants_.ListParticipants();
  trace_.Info("Request Periodic KeyFrame from %d users", static_cast<int32_t>(uids.size()));
  for (const uint32_t uid : uids) requestRemoteKeyFrame(uid);
}

std::vector<uint32_t> VideoEngineImpl::ListSilentUsers(int64_t now_ms) {
  std::vector<uint32_t> silent;
  // First those whom no participant stands for any more: their views were cleared, or their last
  // packet crossed their removal.
  for (const uint32_t uid : unpacker_->ListUsers()) {
    const auto participant = participants_.GetParticipant(uid);
    if (!participant || participant->last_activity_ms == 0) silent.push_back(uid);
  }
  for (const uint32_t uid : participants_.ListPresentParticipants()) {
    const auto participant = participants_.GetParticipant(uid);
    // A present user may have a coding module and no activity yet. Measured from 0 he would look
    // silent for ages.
    if (!participant || participant->last_activity_ms == 0) continue;
    const int64_t last_ms = participant->last_activity_ms;
    if (now_ms - last_ms <= kSilenceMs) continue;
    trace_.Info("uid (%u) disconnect, %lld - %lld = %lld", uid, static_cast<long long>(now_ms),
                static_cast<long long>(last_ms), static_cast<long long>(now_ms - last_ms));
    silent.push_back(uid);
  }
  return silent;
}

void VideoEngineImpl::TellIdleUsers(int64_t now_ms) {
  for (const uint32_t uid : participants_.ListActiveParticipants()) {
    int64_t idle_ms = 0;
    // The lock is held within this block alone, because Tell reaches the host. A user who is gone
    // by now leaves idle_ms at 0 and is skipped below.
    if (const auto participant = participants_.GetParticipant(uid)) {
      if (participant->last_packet_ms != 0) idle_ms = now_ms - participant->last_packet_ms;
      if (idle_ms > kSilenceMs) participant->first_frame_decoded = false;
    }
    if (idle_ms <= kSilenceMs) continue;
    transport_.Tell([&](HostVideoTransport& host) {
      host.OnRemoteVideoIdle(uid, static_cast<int32_t>(idle_ms));
    });
  }
}

int32_t VideoEngineImpl::stopRemoteVideo(uint32_t uid) {
  trace_.Info("%s: uid=%d", "orvan::media::VideoEngine::stopRemoteVideo",
              static_cast<int32_t>(uid));
  StopUsers({&uid, 1});
  return 0;
}

void VideoEngineImpl::StopUsers(std::span<const uint32_t> uids) {
  for (const uint32_t uid : uids) {
    stopRemoteRenderWithUid(uid);
    if (const auto participant = participants_.GetParticipant(uid)) {
      // Outlasts the removal, as TakeDecoding does not touch it. When sent away at 5000, a sign at
      // 5800 changes nothing in Come, while one at 6200 ends his low stream.
      participant->sent_away_ms = TickTime::NowMs();
    }
  }
  RemoveUsers(uids);
  chooseStreams();  // of those who stay
  // Users who merely have a window are not present, so they do not keep reception going.
  if (!participants_.ListPresentParticipants().empty()) return;

  unpacker_->StopReceiving();
  trace_.ApiCall("%s", "orvan::media::VideoEngine::stopRemoteVideo");
  sending_module_->SetEncoderMode(kEncoderBeginsAnew);
  // Somebody may have come at this very moment.
  if (!participants_.ListPresentParticipants().empty()) unpacker_->StartReceiving();
}

// Nobody waits for what users of the last call have asked for.
void VideoEngineImpl::onCallStart() {
  const int64_t now_ms = TickTime::NowMs();
  for (const uint32_t uid : participants_.ListParticipants()) {
    const auto participant = participants_.GetParticipant(uid);
    if (!participant) continue;
    // Whoever was heard of in the last second may already belong to the new call and keeps his low
    // stream. At 20000, activity at 19000 keeps it and 18999 loses it.
    if (participant->last_activity_ms < now_ms - kJustHeardMs) participant->low_stream_until = 0;
    participant->AwaitPicture(now_ms);
  }
}

void VideoEngineImpl::RemoveUsers(std::span<const uint32_t> uids) {
  // Without this, a housekeeping run that finds nobody silent could still reach ForgetWay below.
  if (uids.empty()) return;
  for (const uint32_t uid : unpacker_->RemoveUsers(uids)) {
    trace_.Error("uid (%u) disconnect, stop its decode thread false", uid);
  }
  // A thread that does not end in time is logged and no more: the remaining steps still run for
  // its user.
  for ([[maybe_unused]] const uint32_t uid : participants_.ReleaseResources(uids)) {
    trace_.Warning("%s: could not stop video decode thread",
                   "orvan::media::VideoEngine::stopRemoteVideo");
  }
  for (const uint32_t uid : uids) sync_.RemoveSyncUser(uid);
  receiver_counts_.Remove(uids);
  // Has to follow ReleaseResources, which zeroes the activity and takes the coding modules; before
  // that the leavers would still count as present.
  if (participants_.ListPresentParticipants().empty()) ForgetWay();
}

}  // namespace OrvanRTC
