// Whose large pictures come, but never whole: a short queue has no room for their key pictures, and
// hardly anything waits in it, so that the way seems wide. Their small stream is wanted then.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_UNSEEN_SENDERS_H_
#define CHAT_ENGINE_VIDEO_VIEWS_UNSEEN_SENDERS_H_

#include <algorithm>
#include <cstdint>
#include <map>
#include <utility>

namespace OrvanRTC {

// Without a lock of its own. Times are in ms.
class UnseenSenders {
 public:
  // Twice a second for each who sends. decoded_ms: when his last picture was; 0: none yet. Answers
  // whether another stream is wanted now.
  bool Update(uint32_t uid, bool is_large, int64_t decoded_ms, int64_t now_ms) {
    const auto [entry, is_new] = senders_.try_emplace(uid);
    Sender& sender = entry->second;
    if (is_new || !is_large || decoded_ms != sender.decoded_ms) sender.unseen_since_ms = now_ms;
    sender.decoded_ms = decoded_ms;
    if (sender.takes_small) {
      sender.takes_small = now_ms < sender.until_ms;
      return !sender.takes_small;
    }
    const bool again = sender.until_ms > 0 && now_ms - sender.until_ms < kFailsMs;
    if (now_ms - sender.unseen_since_ms < (again ? kAttemptMs : kUnseenMs)) return false;
    sender.rest_ms = again ? std::min(2 * sender.rest_ms, kLongestRestMs) : kFirstRestMs;
    sender.until_ms = now_ms + sender.rest_ms;
    return sender.takes_small = true;
  }
  bool TakesSmall(uint32_t uid) const {
    const auto sender = senders_.find(uid);
    return sender != senders_.end() && sender->second.takes_small;
  }
  template <typename Function>
  void Keep(Function sends) {
    std::erase_if(senders_, [&](const auto& entry) { return !sends(entry.first); });
  }
  // Answers whether any took the small one.
  bool Forget() {
    const auto takes_small = [](const auto& entry) { return entry.second.takes_small; };
    return std::ranges::any_of(std::exchange(senders_, {}), takes_small);
  }

 private:
  static constexpr int64_t kUnseenMs = 10000;  // by then he had a slow key picture
  static constexpr int64_t kAttemptMs = 4000;  // with the large stream, after a rest
  static constexpr int64_t kFailsMs = 60000;   // later it is another bad moment
  static constexpr int64_t kFirstRestMs = 20000;
  static constexpr int64_t kLongestRestMs = 160000;

  struct Sender {
    int64_t decoded_ms = 0;
    int64_t unseen_since_ms = 0;
    bool takes_small = false;
    int64_t until_ms = 0;
    int64_t rest_ms = kFirstRestMs;
  };
  std::map<uint32_t, Sender> senders_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_UNSEEN_SENDERS_H_
