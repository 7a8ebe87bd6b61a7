// Brings a source's pictures to the engine. Calls may still be under way when the engine ends, so
// they go through a host object.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_LOCAL_FRAME_OBSERVER_H_
#define CHAT_ENGINE_VIDEO_SOURCES_LOCAL_FRAME_OBSERVER_H_

#include "chat_engine/video/engine/frame_provider.h"
#include "common/host_object.h"

namespace OrvanRTC {

// Engine has the operations below, under the same names.
template <typename Engine>
class LocalFrameObserver final : public ViEFrameObserver {
 public:
  // Null waits for calls on other threads.
  void SetEngine(Engine* engine) { engine_.Set(engine); }

  void DeliverFrame(int32_t, I420VideoFrame& frame, std::span<const uint32_t> csrcs) override {
    engine_.Tell([&](Engine& engine) { engine.DeliverFrame(frame, csrcs); });
  }
  bool OnCapturedFrame(I420VideoFrame& frame) override {
    return engine_.Call(false, [&](Engine& engine) { return engine.OnCapturedFrame(frame); });
  }
  void OnFrameDelayChanged(int32_t, int32_t) override {}
  int32_t GetPreferedFrameSettings(int32_t* width, int32_t* height, int32_t* frame_rate) override {
    return engine_.Call(-1, [&](Engine& engine) {
      return engine.GetPreferedFrameSettings(width, height, frame_rate);
    });
  }
  void OnProviderGone(int32_t) override {}

 private:
  HostObject<Engine> engine_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_LOCAL_FRAME_OBSERVER_H_
