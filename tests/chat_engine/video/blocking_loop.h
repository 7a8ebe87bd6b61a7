// A loop whose host takes no packet for a while, so that the engine's encode thread cannot end.
#ifndef TESTS_CHAT_ENGINE_VIDEO_BLOCKING_LOOP_H_
#define TESTS_CHAT_ENGINE_VIDEO_BLOCKING_LOOP_H_

#include <atomic>

#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {

class BlockingLoop final : public VideoLoop {
 public:
  using VideoLoop::VideoLoop;
  ~BlockingLoop() {
    Unblock();
    EndEngine();
  }

  void Block() { is_blocked_ = true; }
  void Unblock() {
    is_blocked_ = is_sending_ = false;
    is_blocked_.notify_all();
  }
  bool IsSending() const { return is_sending_; }  // a packet that waits for Unblock

  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    if (is_blocked_) is_sending_ = true;
    is_blocked_.wait(true);
    return VideoLoop::SendVideoPacket(packet);
  }

 private:
  std::atomic<bool> is_blocked_{false}, is_sending_{false};
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_BLOCKING_LOOP_H_
