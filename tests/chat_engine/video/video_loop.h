// A video engine whose packets and messages come back as if other users had sent them.
#ifndef TESTS_CHAT_ENGINE_VIDEO_VIDEO_LOOP_H_
#define TESTS_CHAT_ENGINE_VIDEO_VIDEO_LOOP_H_

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "chat_engine/engine_parts.h"
#include "chat_engine/video/host/video_registrations.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tick_time.h"
#include "tests/chat_engine/video/packet_loop.h"

namespace OrvanRTC {

// What the host sees of the call. Both come on threads of the engine or the loop, until the loop is
// deleted: whatever they use is declared before it.
struct VideoLoopHooks {
  PacketLoop::OnPacket on_packet = {};
  std::function<void(uint32_t uid, VideoFrameInfo& frame)> on_picture = {};
};

struct SeenPictures {
  int count = 0;
  int32_t width = 0, height = 0, luma = -1, rotation = -1;  // of the last one
};

class VideoLoop : public PacketLoop, public HostEventHandler, public VideoFrameObserver {
 public:
  // settings: members of the profile's "audioEngine", such as R"("videoCodecIndex": 0)".
  explicit VideoLoop(const std::string& settings = "", VideoLoopHooks hooks = {}, int users = 1,
                     ChEVideoSync* voice = nullptr)
      : PacketLoop(std::move(hooks.on_packet), users),
        on_picture_(std::move(hooks.on_picture)),
        owned_engine_(Create(settings, this, voice)) {
    engine->setHostVideoTransport(this);
    SetExternalVideoSource(&source_);
    VideoFrameObserverObject().Set(this);
  }
  ~VideoLoop() {
    EndEngine();
    SetExternalVideoSource(nullptr);
    VideoFrameObserverObject().Set(nullptr);
  }

  // Brings packets back until End.
  void Begin() { PacketLoop::Begin(engine); }
  // Every class that overrides what the engine calls does this first thing in its destructor.
  void EndEngine() {
    End();
    owned_engine_.reset();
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

  SeenPictures Seen() {
    std::lock_guard<std::mutex> guard(lock_);
    return seen_;
  }
  // condition(const SeenPictures&) is asked after each picture.
  template <typename Condition>
  bool WaitFor(Condition condition, int timeout_ms = 20000) {
    std::unique_lock<std::mutex> guard(lock_);
    return changed_.wait_for(guard, std::chrono::milliseconds(timeout_ms),
                             [&] { return condition(std::as_const(seen_)); });
  }
  // What the host was told since the last time.
  std::vector<int32_t> TakeEvents() {
    std::lock_guard<std::mutex> guard(lock_);
    return std::exchange(events_, {});
  }

  bool OnRenderVideoFrame(uint32_t uid, VideoFrameInfo* frame) override {
    if (on_picture_) on_picture_(uid, *frame);
    std::lock_guard<std::mutex> guard(lock_);
    seen_ = {seen_.count + 1, frame->width, frame->height, frame->y[0], frame->rotation};
    changed_.notify_all();
    return true;
  }
  void OnEvent(int32_t code) override {
    std::lock_guard<std::mutex> guard(lock_);
    events_.push_back(code);
  }

 private:
  static VideoEngineControl* Create(const std::string& settings, HostEventHandler* host,
                                    ChEVideoSync* voice) {
    SetChatEngineProfile(("{\"audioEngine\": {" + settings + "}}").c_str());
    return CreateVideoEngine(host, voice);
  }

  const std::function<void(uint32_t uid, VideoFrameInfo& frame)> on_picture_;
  ExternalVideoSource source_{};
  std::chrono::steady_clock::time_point next_push_;
  std::mutex lock_;
  std::condition_variable changed_;
  SeenPictures seen_;
  std::vector<int32_t> events_;
  std::unique_ptr<VideoEngineControl> owned_engine_;  // after all that it may call

 public:
  VideoEngineControl* const engine = owned_engine_.get();  // until EndEngine
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_VIDEO_LOOP_H_
