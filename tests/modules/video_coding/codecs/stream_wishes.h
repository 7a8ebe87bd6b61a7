// Which of the others' two streams one user's engine asks for, and what the others ask of it.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_STREAM_WISHES_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_STREAM_WISHES_H_

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "chat_engine/video/views/stream_choice.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {

class StreamWishes {
 public:
  using Wishes = std::vector<StreamChoice::Wish>;

  // The other user shows this end's pictures so large, or small.
  void OnAsked(uint32_t uid, int32_t stream) { users_[uid].asks_for = stream; }
  int32_t AskedBy(uint32_t uid) const {
    const auto user = users_.find(uid);
    return user == users_.end() ? 0 : user->second.asks_for;
  }
  bool IsSmallStreamAsked() const {
    return std::ranges::any_of(users_, [](const auto& user) { return user.second.asks_for != 0; });
  }

  Wishes OnWindow(uint32_t uid, int height) {
    users_[uid].window_height = height;
    return New(choice_.Choose(Senders(), kLayout));
  }
  // By the host, from now on.
  Wishes OnChosen(uint32_t uid, int32_t stream) {
    choice_.LeaveToHost(true);
    users_[uid].wanted = stream;
    return {{uid, stream}};
  }
  // The size of a window is known with its first picture.
  Wishes OnShown(uint32_t uid) {
    users_[uid].shown_ms = TickTime::NowMs();
    if (std::exchange(users_[uid].is_shown, true)) return {};
    return New(choice_.Choose(Senders(), kLayout));
  }
  // The engine keeps what it knows of a user; only his pictures have ended.
  void Remove(uint32_t uid) {
    users_[uid].sends = users_[uid].is_shown = false;
    if (Senders().empty()) choice_.ForgetWay();
  }

  // With every packet of a picture. is_group: see IncomingWay.
  Wishes OnPacket(uint32_t uid, std::span<const uint8_t> bytes, const PacketArrival::Packet& packet,
                  std::optional<bool> is_group) {
    const int64_t now_ms = TickTime::NowMs();
    User& sender = users_[uid];
    sender.sends = true;
    sender.stream = packet.stream;
    if (!choice_.OnPacket(uid, packet, bytes.size(), now_ms)) return {};
    return New(choice_.Judge(Senders(), kLayout, is_group, now_ms));
  }

 private:
  struct User {
    bool sends = false;
    int32_t stream = 0;  // that comes
    int32_t wanted = -1;
    int32_t asks_for = 0;
    int window_height = 360;
    bool is_shown = false;
    int64_t shown_ms = 0;
  };
  static constexpr int32_t kLayout = 0;

  std::vector<StreamChoice::Sender> Senders() const {
    std::vector<StreamChoice::Sender> senders;
    for (const auto& [uid, user] : users_) {
      if (!user.sends) continue;
      const int height = user.is_shown ? user.window_height : 0;
      senders.push_back({uid, user.stream, height * 16 / 9, height, user.shown_ms});
    }
    return senders;
  }
  // Without those for a stream that comes already.
  Wishes New(Wishes wishes) {
    std::erase_if(wishes, [this](const StreamChoice::Wish& wish) {
      User& user = users_[wish.uid];
      if (!wish.stream) return false;
      return std::exchange(user.wanted, *wish.stream) == wish.stream && user.stream == wish.stream;
    });
    return wishes;
  }

  std::map<uint32_t, User> users_;
  StreamChoice choice_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_STREAM_WISHES_H_
