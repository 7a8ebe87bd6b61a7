// The users that the video engine knows, with the windows that the host bound to them.
#ifndef CHAT_ENGINE_VIDEO_USERS_PARTICIPANT_MANAGER_H_
#define CHAT_ENGINE_VIDEO_USERS_PARTICIPANT_MANAGER_H_

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "chat_engine/video/users/user_decoding.h"
#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

// One user; uid 0 is the local one. Read and written under the manager's lock.
struct Participant {
  static constexpr int64_t kFirstRequestMs = 250;

  explicit Participant(uint32_t user) : uid(user) {}

  const uint32_t uid;
  bool enabled = true;  // remote video of this user is wanted
  int32_t video_width = 0;
  int32_t video_height = 0;
  int64_t last_activity_ms = 0;  // last packet or message; 0: none since the user left
  int64_t last_packet_ms = 0;    // last video packet
  int64_t decoded_ms = 0;        // last picture; 0: none yet
  UserDecoding decoding;
  int32_t codec_class = 0;           // 0 VP8, 1 H.264
  int64_t codec_since_ms = 0;        // when the user changed to it in mid-call
  bool first_frame_decoded = false;  // and reported to the host
  void* view_in_use = nullptr;       // the window that the render stream was started with
  int32_t mode_in_use = 0;           // and how, or as setRenderMode has changed it
  void* bound_view = nullptr;
  int32_t view_width = 0;
  int32_t view_height = 0;
  int32_t rendered_frames = 0;                       // since the host asked
  int32_t rendered_frames_in_text = 0;               // since the last status text of all users
  std::shared_ptr<const I420VideoFrame> last_frame;  // kept while the render stream is stopped
  int64_t departure = 0;                             // when he left last: a count
  int32_t render_mode = 3;
  bool voice_waits = false;  // for the pictures
  int64_t last_render_attempt_ms = 0;
  int32_t rotation = -1;  // degrees; -1 until one was received
  int32_t stream_type = 0;
  int32_t wanted_stream = -1;
  int32_t wanted_stream_repeats = 0;
  int32_t low_stream_request = 0;  // the user asked this end for its low stream
  int64_t low_stream_until = 0;    // is sent for the user: a count of pictures
  int64_t sent_away_ms = 0;        // by the host; 0: he wasn't
  int64_t next_request_ms = 0;     // for a picture, while the window is empty
  int64_t request_interval_ms = kFirstRequestMs;

  // There is a new window, or a new call.
  void AwaitPicture(int64_t now_ms) {
    request_interval_ms = kFirstRequestMs;
    next_request_ms = now_ms + request_interval_ms;
  }
  // With each sign of the user. Whoever is there reports on pictures; while none are sent he may be
  // silent, and his host goes on waiting for this stream alone.
  void KeepLowStream(int64_t pictures_sent) {
    constexpr int64_t kUnansweredPictures = 150;
    if (low_stream_request != 0) low_stream_until = pictures_sent + kUnansweredPictures;
  }
  // Whom the host sent away begins with the main one when he comes back. One who is heard of at
  // once has stayed, and one whom it didn't send away may have been silent.
  void Come(int64_t now_ms) {
    constexpr int64_t kStaysMs = 1000;
    if (sent_away_ms == 0 || now_ms - sent_away_ms <= kStaysMs) return;
    sent_away_ms = 0;
    low_stream_request = 0;
    low_stream_until = 0;
  }
};

class ParticipantManager {
 public:
  // A found participant together with the manager's lock. While it is held call nothing that may
  // wait, encode, decode, reach the host or take this lock again.
  class Held {
   public:
    explicit operator bool() const { return participant_ != nullptr; }
    Participant* operator->() const { return participant_; }
    Participant& operator*() const { return *participant_; }

   private:
    friend class ParticipantManager;
    Held(std::unique_lock<std::mutex> guard, Participant* participant)
        : guard_(std::move(guard)), participant_(participant) {}

    std::unique_lock<std::mutex> guard_;  // not locked when there is no participant
    Participant* participant_;
  };

  // One for the process.
  static ParticipantManager& Instance();

  // Never empty. comes: nothing was heard of the user yet, or since he left; he may have a window.
  Held AddParticipant(uint32_t uid, bool* comes = nullptr);
  Held GetParticipant(uint32_t uid);
  std::vector<uint32_t> ListAll() const;
  std::vector<uint32_t> ListParticipants() const;             // without uid 0
  std::vector<uint32_t> ListActiveParticipants() const;       // who sent video, without uid 0
  std::vector<uint32_t> ListDecodingParticipants() const;     // who have a coding module
  std::vector<uint32_t> ListParticipantsWithoutView() const;  // uid 0 included
  // Who take part now: they have a coding module, or were heard of since they last left. Others
  // stay in the table for their window.
  std::vector<uint32_t> ListPresentParticipants() const;
  int32_t CountRemoteParticipants() const;
  bool IsLowStreamTaken(int64_t pictures_sent) const;
  // Who have a window, but no video yet, and are to be asked for it now. They may have no camera,
  // so the next time is after twice as long.
  std::vector<uint32_t> TakeEmptyWindows(int64_t now_ms);

  // -1 for an unknown user.
  int32_t SetEnabled(uint32_t uid, bool enabled);
  int32_t SetUserRenderMode(uint32_t uid, int32_t mode);
  int32_t SetRotation(uint32_t uid, int32_t degrees);
  int32_t SetViewSize(uint32_t uid, int32_t width, int32_t height);
  int32_t GetViewSize(uint32_t uid, int32_t* width, int32_t* height) const;
  int32_t GetStreamType(uint32_t uid) const;
  int32_t GetRotation(uint32_t uid) const;  // 0 for an unknown user
  // -1 and 0 for an unknown user.
  int32_t GetWantedStream(uint32_t uid, int32_t* repeats) const;
  void SetWantedStream(uint32_t uid, int32_t stream);
  // Not kept for a user with neither coding module nor window.
  void SaveLastFrame(uint32_t uid, const I420VideoFrame& frame);
  void CopyLastFrame(uint32_t uid, I420VideoFrame* frame) const;
  void SetLayoutType(int32_t type);
  int32_t GetLayoutType() const;
  bool isNewViewBound(uint32_t uid) const;
  // Answers a user who is unknown; then nothing changes.
  std::optional<uint32_t> SwapViews(uint32_t uid1, uint32_t uid2);

  // The users leave: what decodes their video goes, their windows stay bound. All threads are told
  // first and then waited for, with no lock held. Answers those whose thread did not end in time.
  std::vector<uint32_t> ReleaseResources(std::span<const uint32_t> uids);

  // Windows are announced first, then bound.
  void PendingView(void* window, uint32_t uid);
  void BindUserView(uint32_t uid, void* window, int32_t mode);
  void ClearUserViews();
  void ClearView(uint32_t uid);
  void ForgetWindow(void* window);  // the host has taken it away

  // False drops every remote user, true does nothing.
  void SetVideoEngineAlive(bool alive);

 private:
  struct PendingEntry {
    uint32_t uid;
    void* window;
  };
  using Table = std::map<uint32_t, std::unique_ptr<Participant>>;

  ParticipantManager() = default;
  // Under the lock.
  Participant* Find(uint32_t uid) const;
  Participant* Add(uint32_t uid);
  // Whoever comes back to his window does so soon: others' pictures are not worth their memory.
  void ForgetOldPictures();
  static void ClearView(Participant* participant);
  // Without it.
  template <typename Condition>
  std::vector<uint32_t> ListWhere(Condition condition) const;
  template <typename Value>
  int32_t Store(uint32_t uid, Value Participant::*field, Value value);
  bool TakePendingView(uint32_t uid, void* window);

  mutable std::mutex lock_;
  Table participants_;
  int32_t layout_type_ = 0;
  int64_t departures_ = 0;

  std::mutex pending_lock_;  // taken alone
  std::deque<PendingEntry> pending_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_PARTICIPANT_MANAGER_H_
