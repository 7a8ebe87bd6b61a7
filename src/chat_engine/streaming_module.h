// Adapts everybody's streams in large groups: the users who are watched best come in full size, and
// the local picture gets smaller, slower and coarser the more users there are.
#ifndef CHAT_ENGINE_STREAMING_MODULE_H_
#define CHAT_ENGINE_STREAMING_MODULE_H_

#include <memory>

#include "chat_engine/video_engine_control.h"
#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {

// Belongs to the engine object and its threads; the adaptation has a thread of its own.
class StreamingModule {
 public:
  ~StreamingModule() { terminate(); }

  void setLargeGroupCall(bool enable);  // before anything else

  // Both do nothing outside large groups.
  void applyLargeGroupMode(VideoEngineControl& video);
  void start(std::shared_ptr<VideoEngineControl> video);

  // Waits up to 2000 ms. A thread that is held up in the video engine keeps it alive.
  void terminate();

 private:
  bool large_group_ = false;
  std::unique_ptr<ThreadWrapper> thread_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_STREAMING_MODULE_H_
