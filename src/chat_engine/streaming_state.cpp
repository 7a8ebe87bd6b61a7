#include "chat_engine/streaming_state.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTracer{kModuleChatEngine, 0};

constexpr int kMaxHighUsers = 9;
constexpr float kFrameRateFactor = 1.0f;
constexpr float kSizeFactor = 2.0f;
constexpr float kLowThreshold = 1.0f;   // drawn pictures a second
constexpr float kHighThreshold = 3.0f;  // the same
constexpr float kLeastAreaRatio = 0.8f;
constexpr float kSecondStreamWeight = 0.25f;
constexpr float kSecondStreamArea = 0.45f * 0.45f;  // of the main one's pictures
constexpr int64_t kLeastStandMs = 12000;            // of a choice that replaced another
constexpr int32_t kLeastUsersOnline = 4;
constexpr int32_t kLeastFrameRate = 8;
constexpr int64_t kBitrateBudget = 400000;               // bit/s, for all users together
constexpr int64_t kLeastBitrate = 10000;                 // that the video engine takes
constexpr int64_t kReferencePixelRate = 640 * 360 * 15;  // has the whole budget

struct SizeCap {
  int32_t width;
  int32_t height;
};

SizeCap CapFor(int32_t online) {
  if (online <= 6) return {640, 360};
  return online <= 12 ? SizeCap{320, 320} : SizeCap{240, 240};
}

// Behind the next line end, or null.
const char* NextLine(const char* text) {
  const char* const end = std::strchr(text, '\n');
  return end && end[1] ? end + 1 : nullptr;
}

}  // namespace

int32_t StreamingState::Parse(const char* status_text, int32_t duration_ms) {
  users_.clear();
  online_ = 0;
  current_ = {};
  size_changed_ = frame_rate_changed_ = bitrate_changed_ = false;
  duration_ms_ = duration_ms;
  now_ms_ += duration_ms;
  kTracer.Info("[STREAMING] #########################################");
  kTracer.Info("[STREAMING] Duration: %d ms", duration_ms_);
  kTracer.Info("[STREAMING] max significant remote users = %d fpsFactor = %f sizeFactor = %f",
               kMaxHighUsers, static_cast<double>(kFrameRateFactor),
               static_cast<double>(kSizeFactor));
  kTracer.Info("[STREAMING] threshold(S=%.1f P=%.1f)", static_cast<double>(kLowThreshold),
               static_cast<double>(kHighThreshold));

  uint32_t count = 0;
  if (!status_text || std::sscanf(status_text, " users: %u", &count) != 1 || count == 0) return -1;
  kTracer.Info("[STREAMING] video engine parameters:");
  for (const char* line = status_text; line; line = NextLine(line)) {
    kTracer.Info("[STREAMING] %s", line);  // and all that follow it
  }
  kTracer.Info("[STREAMING] total user count %u", count);

  const char* line = status_text;
  for (uint32_t i = 0; i < count; ++i) {
    line = NextLine(line);
    if (!line) return -1;
    StreamingUser user;
    int32_t high = 0;
    int32_t connected = 0;
    std::sscanf(line, " size %d x %d rendered %d high %d vedio %d x %d uid %u connected %d ",
                &user.view_width, &user.view_height, &user.rendered_frames, &high,
                &user.video_width, &user.video_height, &user.uid, &connected);
    user.high = high == 1;
    if (user.uid != 0) {
      const float view = static_cast<float>(user.view_width) * static_cast<float>(user.view_height);
      const float picture =
          static_cast<float>(user.video_width) * static_cast<float>(user.video_height);
      if (picture != 0) user.area_ratio = view / picture;
      if (!user.high) user.area_ratio *= kSecondStreamArea;
      if (connected) ++online_;
    }
    users_.push_back(user);
  }
  kTracer.Info("[STREAMING] online remote users: %d", online_);

  line = NextLine(line);
  if (!line) return -1;
  std::sscanf(line, " bpscfg %d fpscfg %d sizecfg %d x %d ", &current_.bitrate,
              &current_.frame_rate, &current_.width, &current_.height);
  if (current_.width > 0) FollowHost();
  return 0;
}

// What is neither the last value read nor the one set here is the host's: the engine may take a
// while for a setting, or something near to it.
void StreamingState::FollowHost() {
  using Settings = StreamingConfiguration;
  if (read_.width == 0) {
    limits_ =
        std::min({current_.width, current_.height, current_.bitrate, current_.frame_rate}) > 0;
  }
  const auto is_hosts = [this](auto... field) {
    return ((current_.*field != read_.*field) || ...) && ((current_.*field != set_.*field) || ...);
  };
  if (is_hosts(&Settings::width, &Settings::height)) {
    host_.width = current_.width;
    host_.height = current_.height;
  }
  if (is_hosts(&Settings::frame_rate)) host_.frame_rate = current_.frame_rate;
  if (is_hosts(&Settings::bitrate)) host_.bitrate = current_.bitrate;
  read_ = current_;
}

int32_t StreamingState::Evaluate() {
  const bool is_large = online_ >= kLeastUsersOnline;
  if (is_large) {
    ScoreUsers();
    PickHighUsers();
    KeepChoices();
  } else {
    users_.clear();  // the video engine chooses their streams
  }
  kTracer.Info("[STREAMING] original settings: %d x %d, bps %d fps %d", host_.width, host_.height,
               host_.bitrate, host_.frame_rate);
  if (limits_ && current_.width > 0) LimitSending();
  return is_large || size_changed_ || frame_rate_changed_ || bitrate_changed_ ? 0 : -1;
}

void StreamingState::ScoreUsers() {
  for (StreamingUser& user : users_) {
    if (user.uid == 0) continue;
    const float rendered = static_cast<float>(user.rendered_frames) * 1000.0f;
    const float duration = static_cast<float>(duration_ms_);
    if (kLowThreshold * duration > rendered) {
      user.decision = StreamingUser::kLow;
    } else if (rendered > kHighThreshold * duration) {
      user.decision = StreamingUser::kCandidate;
      user.score = kFrameRateFactor * (user.high ? 1.0f : kSecondStreamWeight);
    } else if (user.high) {
      user.decision = StreamingUser::kCandidate;
      user.score = kFrameRateFactor * 0.125f;
    } else {
      user.decision = StreamingUser::kLow;
    }
    if (user.area_ratio < kLeastAreaRatio) {
      user.decision = StreamingUser::kLow;
    } else if (user.decision != StreamingUser::kLow) {
      user.score += kSizeFactor * user.area_ratio;
    }
    kTracer.Info("[STREAMING] user %u score %f", user.uid, static_cast<double>(user.score));
  }
}

// Each change costs a key frame, so who has just changed stays: in full size before all others, or
// out of it.
void StreamingState::PickHighUsers() {
  const auto stands = [this](const StreamingUser& user, bool high) {
    const auto choice = choices_.find(user.uid);
    return choice != choices_.end() && choice->second.high == high &&
           now_ms_ < choice->second.stands_until_ms;
  };
  const auto is_better = [&](const StreamingUser& user, const StreamingUser& other) {
    const bool first = stands(user, true);
    return first != stands(other, true) ? first : user.score > other.score;
  };
  for (int picked = 0; picked < kMaxHighUsers; ++picked) {
    StreamingUser* best = nullptr;
    for (StreamingUser& user : users_) {
      const bool candidate = user.uid != 0 && user.decision == StreamingUser::kCandidate;
      if (candidate && !stands(user, false) && (!best || is_better(user, *best))) best = &user;
    }
    if (!best) return;
    best->decision = StreamingUser::kHigh;
    kTracer.Info("[STREAMING] user %u rendered frames %d duration %u", best->uid,
                 best->rendered_frames, static_cast<uint32_t>(duration_ms_));
  }
}

void StreamingState::KeepChoices() {
  std::map<uint32_t, Choice> choices;  // of those who are still there
  for (const StreamingUser& user : users_) {
    const bool high = user.decision == StreamingUser::kHigh;
    const auto former = choices_.find(user.uid);
    Choice& choice = choices[user.uid];
    if (former != choices_.end()) choice = former->second;
    if (former != choices_.end() && choice.high != high) {
      choice.stands_until_ms = now_ms_ + kLeastStandMs;
    }
    choice.high = high;
  }
  choices_.swap(choices);
}

void StreamingState::LimitSending() {
  set_ = host_;
  if (online_ >= kLeastUsersOnline) {
    const SizeCap cap = CapFor(online_);
    if (int64_t{host_.width} * host_.height > int64_t{cap.width} * cap.height) {
      set_.width = cap.width;
      set_.height = cap.height;
    }
    set_.frame_rate = std::min(host_.frame_rate, std::max(kLeastFrameRate, 60 / online_));
    const int64_t bitrate = int64_t{set_.frame_rate} * host_.width * host_.height * kBitrateBudget /
                            kReferencePixelRate;
    const int64_t most = std::max(std::min(bitrate, kBitrateBudget / online_), kLeastBitrate);
    set_.bitrate = static_cast<int32_t>(std::min<int64_t>(host_.bitrate, most));
  }
  size_changed_ = set_.width != current_.width || set_.height != current_.height;
  frame_rate_changed_ = set_.frame_rate != current_.frame_rate;
  bitrate_changed_ = set_.bitrate != current_.bitrate;
  current_ = set_;
}

}  // namespace OrvanRTC
