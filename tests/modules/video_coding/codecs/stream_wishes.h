// Which of the others' two streams one user's engine asks for, and what the others ask of it: as
// the engine chooses them, with its own judgement of the way.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_STREAM_WISHES_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_STREAM_WISHES_H_

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "chat_engine/video/views/incoming_way.h"
#include "modules/vbfec/decoder/fec_decoder.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {

class StreamWishes {
 public:
  using Wishes = std::vector<std::pair<uint32_t, int32_t>>;  // a user, and what he is asked for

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
    return Choose();
  }
  // By the host, from now on.
  Wishes OnChosen(uint32_t uid, int32_t stream) {
    chooses_ = false;
    users_[uid].wanted = stream;
    return {{uid, stream}};
  }
  // The size of a window is known with its first picture.
  Wishes OnShown(uint32_t uid) {
    return std::exchange(users_[uid].is_shown, true) ? Wishes() : Choose();
  }
  // The engine keeps what it knows of a user; only his pictures have ended.
  void Remove(uint32_t uid) {
    users_[uid].sends = users_[uid].is_shown = false;
    if (Senders().empty()) way_ = {};
  }

  // With every packet of a picture. present: how many others there are, also those without a
  // camera.
  Wishes OnPacket(uint32_t uid, std::span<const uint8_t> bytes, const PacketArrival::Packet& packet,
                  size_t present, const std::function<const FecDecoder*(uint32_t)>& decoder) {
    const int64_t now_ms = TickTime::NowMs();
    User& sender = users_[uid];
    sender.sends = true;
    sender.stream = packet.stream;
    if (!way_.OnPacket(uid, packet, bytes.size(), now_ms)) return {};
    std::vector<IncomingWay::Sender> senders;
    for (const uint32_t other : Senders()) {
      senders.push_back({other, users_[other].stream,
                         static_cast<int32_t>(100 * decoder(other)->UnrepairedLoss())});
    }
    const bool was_narrow = way_.IsNarrow();
    way_.Judge(senders, present > 1, now_ms);
    if (const std::optional<int32_t> frame_rate = way_.FrameRate()) {
      for (const IncomingWay::Sender& other : senders) {
        frame_rates_.emplace_back(other.uid, *frame_rate);
      }
    }
    return way_.IsNarrow() != was_narrow ? Choose() : Wishes();
  }
  // Pictures a second that users are to be asked for.
  Wishes TakeFrameRates() { return std::exchange(frame_rates_, {}); }

 private:
  struct User {
    bool sends = false;
    int32_t stream = 0;  // that comes
    int32_t wanted = -1;
    int32_t asks_for = 0;
    int window_height = 360;
    bool is_shown = false;
  };

  std::vector<uint32_t> Senders() const {
    std::vector<uint32_t> uids;
    for (const auto& [uid, user] : users_) {
      if (user.sends) uids.push_back(uid);
    }
    return uids;
  }
  Wishes Choose() {
    Wishes wishes;
    const std::vector<uint32_t> uids = Senders();
    if (!chooses_ && uids.size() >= 4) return {};
    for (const uint32_t uid : uids) {
      User& user = users_[uid];
      if (!way_.IsNarrow() && uids.size() > 1 && !user.is_shown) continue;
      const bool is_small = user.window_height < 280 && uids.size() > 1;
      const int32_t stream = way_.IsNarrow() || is_small ? 1 : 0;
      if (user.stream == stream && user.wanted == stream) continue;
      user.wanted = stream;
      wishes.emplace_back(uid, stream);
    }
    return wishes;
  }

  std::map<uint32_t, User> users_;
  IncomingWay way_;
  bool chooses_ = true;
  Wishes frame_rates_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_STREAM_WISHES_H_
