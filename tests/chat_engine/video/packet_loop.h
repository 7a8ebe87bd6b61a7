// Packets and messages of a video engine, which come back as if other users had sent them.
#ifndef TESTS_CHAT_ENGINE_VIDEO_PACKET_LOOP_H_
#define TESTS_CHAT_ENGINE_VIDEO_PACKET_LOOP_H_

#include <chat_engine/video_engine.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <utility>

#include "tests/chat_engine/video/looped_packet.h"

namespace OrvanRTC {

class PacketLoop : public HostVideoTransport {
 public:
  static constexpr uint32_t kFirstUser = 7;
  // Runs on the loop's thread; false: the packet gets lost.
  using OnPacket = std::function<bool(LoopedPacket&)>;

  explicit PacketLoop(OnPacket on_packet = {}, int users = 1)
      : on_packet_(std::move(on_packet)), users_(users) {}
  ~PacketLoop() { End(); }

  // Brings packets back until End.
  void Begin(VideoEngine* engine) {
    loop_ = std::thread([this, engine] { Run(engine); });
  }
  // Until all packets have come back: on a busy machine those of many pictures would pile up.
  void AwaitPackets() {
    std::unique_lock<std::mutex> guard(lock_);
    all_back_.wait_for(guard, std::chrono::seconds(20), [this] { return packets_.empty(); });
  }
  // Pictures that are being decoded still come.
  void End() {
    {
      std::lock_guard<std::mutex> guard(lock_);
      stop_ = true;
      ready_.notify_one();
    }
    if (loop_.joinable()) loop_.join();
  }

  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    std::lock_guard<std::mutex> guard(lock_);
    for (int i = 0; i < users_; ++i) {
      Queue({kFirstUser + static_cast<uint32_t>(i),
             false,
             *packet,
             {packet->data, packet->data + packet->length}});
    }
    return 0;
  }
  int32_t SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) override {
    std::lock_guard<std::mutex> guard(lock_);
    Queue({uid, true, {}, {data, data + length}});
    return static_cast<int32_t>(length);
  }

 private:
  void Queue(LoopedPacket packet) {  // under the lock
    packets_.push_back(std::move(packet));
    ready_.notify_one();
  }

  void Run(VideoEngine* engine) {
    std::unique_lock<std::mutex> guard(lock_);
    while (!stop_) {
      if (packets_.empty()) all_back_.notify_all();
      ready_.wait(guard, [this] { return stop_ || !packets_.empty(); });
      if (stop_) return;
      LoopedPacket packet = std::move(packets_.front());
      packets_.pop_front();
      guard.unlock();
      packet.info.data = packet.data.data();
      if (!on_packet_ || on_packet_(packet)) {
        if (packet.is_message) {
          engine->receiveNetMessage(packet.uid, packet.data.data(),
                                    static_cast<uint32_t>(packet.data.size()));
        } else {
          engine->receiveNetPacket(packet.uid, &packet.info);
        }
      }
      guard.lock();
    }
  }

  const OnPacket on_packet_;
  const int users_;
  std::thread loop_;
  std::mutex lock_;
  std::condition_variable ready_, all_back_;
  std::deque<LoopedPacket> packets_;
  bool stop_ = false;
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_PACKET_LOOP_H_
