/*
 * Moves each user's video delay towards that user's audio delay, one step per cycle. Process
 * brings the user list in line with the callback's, runs SyncUser on a copy without the lock, and
 * writes the per-user state back under it. Custom mode follows a smoothed audio delay; the other
 * mode works off an eighth of the difference per cycle.
 */
#include "chat_engine/video/users/sync_module.h"

#include <algorithm>

#include "chat_engine/audio/che_video_sync.h"
#include "common_video/video_packet.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kCycleMs = 1000;
constexpr int32_t kMostBehindMs = 100;  // that pictures wait longer than the voice

Tracer TraceOf(uint32_t uid) { return Tracer(kModuleVideoEngine, static_cast<int32_t>(uid)); }

// Pictures follow a growing delay faster than a shrinking one.
int32_t SmoothDelay(int32_t smoothed_ms, int32_t audio_ms) {
  // From 100 ms, audio at 200 ms gives 130 and audio at 0 gives 80. The cast drops the fraction,
  // so a rise ends up to 3 ms short: 97 stays 97 for 100.
  const float old_share = audio_ms > smoothed_ms ? 0.7f : 0.8f;
  const float new_share = audio_ms > smoothed_ms ? 0.3f : 0.2f;
  return static_cast<int32_t>(static_cast<float>(smoothed_ms) * old_share +
                              static_cast<float>(audio_ms) * new_share);
}

}  // namespace

ViESyncModule::ViESyncModule(ViESyncCallback* callback, ChEVideoSync* audio)
    : callback_(callback), audio_(audio), last_process_ms_(TickTime::NowMs()) {}

// The pointer leads into the vector and holds only until users are added or removed.
ViESyncModule::User* ViESyncModule::Find(uint32_t uid) {
  const auto found = std::find_if(users_.begin(), users_.end(),
                                  [uid](const User& user) { return user.uid == uid; });
  return found == users_.end() ? nullptr : &*found;
}

void ViESyncModule::ConfigureSync(uint32_t uid) {
  std::lock_guard<std::mutex> guard(lock_);
  if (!Find(uid)) users_.push_back({uid});
}

void ViESyncModule::RemoveSyncUser(uint32_t uid) {
  std::lock_guard<std::mutex> guard(lock_);
  std::erase_if(users_, [uid](const User& user) { return user.uid == uid; });
}

int32_t ViESyncModule::TimeUntilNextProcess() {
  return static_cast<int32_t>(last_process_ms_ + kCycleMs - TickTime::NowMs());
}

int32_t ViESyncModule::Process() {
  // Set before the early return too, or the next cycle would be due at once.
  last_process_ms_ = TickTime::NowMs();
  if (!audio_ || !callback_) {
    Tracer(kModuleVideoEngine, 0)
        .Error("Sync module process alive but sync interface or callback not registered");
    return 0;
  }
  const std::vector<uint32_t> present = callback_->ListUsers();
  std::vector<User> users;
  {
    std::lock_guard<std::mutex> guard(lock_);
    std::erase_if(users_, [&](const User& user) {
      return std::find(present.begin(), present.end(), user.uid) == present.end();
    });
    for (const uint32_t uid : present) {
      if (!Find(uid)) users_.push_back({uid});
    }
    users = users_;
  }
  for (User& user : users) SyncUser(&user);

  std::lock_guard<std::mutex> guard(lock_);
  // Only users still listed get their state back, so one removed during the cycle doesn't return.
  for (const User& user : users) {
    if (User* const kept = Find(user.uid)) *kept = user;
  }
  return 0;
}

void ViESyncModule::SyncUser(User* user) const {
  const uint32_t uid = user->uid;
  const bool custom_mode = CustomCodecModeFlag;
  if (!enabled_) {
    if (custom_mode) callback_->SetVideoDelay(uid, 0);
    return;
  }
  const int32_t video_ms = callback_->GetVideoDelay(uid);
  TraceOf(uid).DebugInfo("Video delay (JB + decoder) is %d ms", video_ms);

  int32_t jitter_ms = 0;
  int32_t playout_ms = 0;
  if (audio_->GetDelayEstimate(uid, &jitter_ms, &playout_ms) != 0) {
    TraceOf(uid).Stream("%s: GetDelayEstimate error for user %d",
                        "OrvanRTC::ViESyncModule::ProcessOneUserSync", static_cast<int32_t>(uid));
    return;
  }
  // So the count of silent cycles below runs in custom mode only.
  if (!custom_mode && jitter_ms == 0) return;

  // A user who is silent for a moment keeps the delay; one who has no sound needs none.
  int32_t audio_ms = jitter_ms + playout_ms;
  int32_t& silent_cycles = user->cycles_without_jitter_delay;
  // Cycles 1 and 2 leave the delay alone, 3 and 4 go on with the playout delay only, and from 5
  // on, where the count stops, the audio delay is 0.
  silent_cycles = jitter_ms == 0 ? std::min(silent_cycles + 1, 5) : 0;
  if (silent_cycles == 1 || silent_cycles == 2) return;
  if (silent_cycles > 4) audio_ms = 0;

  if (custom_mode) {
    // The limit cuts a slow fall short: from 800 ms with audio at 100, smoothing gives 660, but
    // 200 is set.
    user->smoothed_delay_ms =
        std::min(SmoothDelay(user->smoothed_delay_ms, audio_ms), audio_ms + kMostBehindMs);
    callback_->SetVideoDelay(uid, user->smoothed_delay_ms);
    return;
  }
  const int32_t relative_ms = video_ms - audio_ms;
  // Video at 180 ms and audio at 100 give 170; video at 500 gives 450, limited to 200. Differences
  // below 8 ms divide to 0 and change nothing.
  const int32_t target_ms = std::min(video_ms - relative_ms / 8, audio_ms + kMostBehindMs);
  TraceOf(uid).DebugInfo("Set delay current(a=%d v=%d rel=%d) target(a=%d v=%d)", audio_ms,
                         video_ms, relative_ms, -1, target_ms);
  if (target_ms != -1) callback_->SetVideoDelay(uid, target_ms);
}

}  // namespace OrvanRTC
