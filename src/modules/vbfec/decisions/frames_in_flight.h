// The frames on which a remote user has not reported yet. Where a link becomes narrow, their age
// shows it long before the user's next figures on the network do.
#ifndef MODULES_VBFEC_DECISIONS_FRAMES_IN_FLIGHT_H_
#define MODULES_VBFEC_DECISIONS_FRAMES_IN_FLIGHT_H_

#include <array>
#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

// Times in ms; without a lock of its own.
class FramesInFlight {
 public:
  void OnEncoded(uint32_t number, int64_t now_ms);
  // On all frames up to and including `last`.
  void OnReported(uint32_t last, int64_t now_ms);

  // How much longer the oldest one has taken by now than a frame that finds the link free.
  int64_t DelayMs(int64_t now_ms) const;

 private:
  struct Frame {
    uint32_t number;
    int64_t encoded_ms;
    bool alone;  // nothing was under way before it
  };
  static constexpr size_t kMostFrames = 64;  // further ones push out the oldest

  void DropOldest();

  std::array<Frame, kMostFrames> frames_ = {};  // a ring
  size_t oldest_ = 0;
  size_t count_ = 0;
  int64_t free_link_ms_ = -1;  // from a frame to its report; -1: none came yet
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_FRAMES_IN_FLIGHT_H_
