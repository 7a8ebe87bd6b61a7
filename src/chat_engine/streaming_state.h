// What a large group asks of everybody's streams: read from the video engine's status text, decided
// by what was drawn of each user and by how many there are.
#ifndef CHAT_ENGINE_STREAMING_STATE_H_
#define CHAT_ENGINE_STREAMING_STATE_H_

#include <cstdint>
#include <map>
#include <vector>

namespace OrvanRTC {

struct StreamingUser {
  enum Decision { kNone, kCandidate, kLow, kHigh };

  uint32_t uid = 0;  // 0 is the local user, for whom nothing is decided
  int32_t rendered_frames = 0;
  int32_t view_width = 0;
  int32_t view_height = 0;
  int32_t video_width = 0;
  int32_t video_height = 0;
  bool high = false;     // receives the main stream
  float area_ratio = 0;  // view to picture
  Decision decision = kNone;
  float score = 0;
};

// What the local user sends.
struct StreamingConfiguration {
  int32_t bitrate = 0;  // bit/s
  int32_t frame_rate = 0;
  int32_t width = 0;
  int32_t height = 0;
};

// Belongs to one thread. Parse and Evaluate answer 0, or -1 when there is nothing to decide.
class StreamingState {
 public:
  int32_t Parse(const char* status_text, int32_t duration_ms);
  int32_t Evaluate();

  const std::vector<StreamingUser>& users() const { return users_; }
  const StreamingConfiguration& current() const { return current_; }
  bool size_changed() const { return size_changed_; }
  bool frame_rate_changed() const { return frame_rate_changed_; }
  bool bitrate_changed() const { return bitrate_changed_; }

 private:
  void ScoreUsers();
  void PickHighUsers();
  void KeepChoices();
  void FollowHost();
  void LimitSending();

  struct Choice {
    bool high = false;
    int64_t stands_until_ms = 0;
  };

  std::vector<StreamingUser> users_;
  std::map<uint32_t, Choice> choices_;  // of the last evaluation, by uid
  int64_t now_ms_ = 0;                  // all durations together
  int32_t online_ = 0;
  int32_t duration_ms_ = 0;
  // What the host wants to send. Limits are worked out from it each time, so that they end with
  // their reason.
  StreamingConfiguration host_;
  bool limits_ = false;             // the host's first settings were all known
  StreamingConfiguration read_;     // last
  StreamingConfiguration set_;      // last, here
  StreamingConfiguration current_;  // 0: not told, and left alone
  bool size_changed_ = false;
  bool frame_rate_changed_ = false;
  bool bitrate_changed_ = false;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_STREAMING_STATE_H_
