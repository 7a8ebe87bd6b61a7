// A video engine whose packets and messages come back as if other users had sent them.
#ifndef TESTS_CHAT_ENGINE_VIDEO_VIDEO_LOOP_H_
#define TESTS_CHAT_ENGINE_VIDEO_VIDEO_LOOP_H_

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "chat_engine/engine_parts.h"
#include "chat_engine/video/host/video_registrations.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {

struct LoopedPacket {
  uint32_t uid;  // who sent it
  bool is_message;
  VideoPacketInfo info;
  std::vector<uint8_t> data;
};

class VideoLoop : public HostVideoTransport, public HostEventHandler, public VideoFrameObserver {
 public:
  static constexpr uint32_t kFirstUser = 7;

  // settings: members of the profile's "audioEngine", such as R"("videoCodecIndex": 0)".
  explicit VideoLoop(const std::string& settings = "", int users = 1) : users_(users) {
    SetChatEngineProfile(("{\"audioEngine\": {" + settings + "}}").c_str());
    engine.reset(CreateVideoEngine(this, nullptr));
    engine->setHostVideoTransport(this);
    SetExternalVideoSource(&source_);
    VideoFrameObserverObject().Set(this);
  }
  ~VideoLoop() {
    End();
    SetExternalVideoSource(nullptr);
    engine.reset();
    VideoFrameObserverObject().Set(nullptr);
  }

  // Brings packets back until End; those for which `on_packet` answers false get lost.
  void Begin() {
    loop_ = std::thread([this] { Run(); });
  }
  void End() {
    {
      std::lock_guard<std::mutex> guard(lock_);
      stop_ = true;
      ready_.notify_one();
    }
    if (loop_.joinable()) loop_.join();
  }

  // Pictures have one luma throughout, by which they are known.
  void Push(int32_t width, int32_t height, uint8_t luma, int32_t rotation = 0) {
    std::vector<uint8_t> picture(
        static_cast<size_t>(width * height + (width + 1) / 2 * ((height + 1) / 2) * 2), luma);
    source_.push(source_.context, picture.data(), width, height, rotation, TickTime::NowMs());
  }
  // At a camera's pace: pictures that come faster than the codec's rate are left out.
  void PushInTime(int32_t width, int32_t height, uint8_t luma, int32_t rotation = 0) {
    std::this_thread::sleep_until(next_push_);
    next_push_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(80);
    Push(width, height, luma, rotation);
  }
  const ExternalVideoSource& source() const { return source_; }

  int Pictures() {
    std::lock_guard<std::mutex> guard(lock_);
    return pictures;
  }

  template <typename Condition>
  bool WaitFor(Condition condition, int timeout_ms = 5000) {
    std::unique_lock<std::mutex> guard(lock_);
    return changed_.wait_for(guard, std::chrono::milliseconds(timeout_ms), condition);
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
  bool OnRenderVideoFrame(uint32_t uid, VideoFrameInfo* frame) override {
    if (on_picture) on_picture(uid, *frame);
    std::lock_guard<std::mutex> guard(lock_);
    ++pictures;
    last_width = frame->width;
    last_height = frame->height;
    last_luma = frame->y[0];
    last_rotation = frame->rotation;
    changed_.notify_all();
    return true;
  }
  void OnEvent(int32_t code) override {
    std::lock_guard<std::mutex> guard(lock_);
    events.push_back(code);
  }

  std::unique_ptr<VideoEngineControl> engine;
  // Set before Begin.
  std::function<bool(LoopedPacket&)> on_packet;
  std::function<void(uint32_t uid, VideoFrameInfo& frame)> on_picture;

  // Read inside WaitFor or after End.
  int pictures = 0;
  int32_t last_width = 0, last_height = 0, last_luma = -1, last_rotation = -1;
  std::vector<int32_t> events;

 protected:
  // Every class that overrides what the engine calls does this first thing in its destructor.
  void EndEngine() {
    End();
    engine.reset();
  }

 private:
  void Queue(LoopedPacket packet) {  // under the lock
    packets_.push_back(std::move(packet));
    ready_.notify_one();
  }

  void Run() {
    std::unique_lock<std::mutex> guard(lock_);
    while (!stop_) {
      ready_.wait(guard, [this] { return stop_ || !packets_.empty(); });
      if (stop_) return;
      LoopedPacket packet = std::move(packets_.front());
      packets_.pop_front();
      guard.unlock();
      packet.info.data = packet.data.data();
      if (!on_packet || on_packet(packet)) {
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

  const int users_;
  ExternalVideoSource source_{};
  std::chrono::steady_clock::time_point next_push_;
  std::thread loop_;
  std::mutex lock_;
  std::condition_variable ready_, changed_;
  std::deque<LoopedPacket> packets_;
  bool stop_ = false;
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_VIDEO_LOOP_H_
