// The streams that are drawn, by user or capture device.
#ifndef CHAT_ENGINE_VIDEO_VIEWS_RENDER_MANAGER_H_
#define CHAT_ENGINE_VIDEO_VIEWS_RENDER_MANAGER_H_

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "chat_engine/video/views/renderer.h"
#include "common/host_object.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Who hears of what the streams draw. The streams themselves report to an object that is never
// destroyed, since a render thread that did not end in time goes on reporting.
HostObject<VideoRenderObserver>& RenderEventReceiver();

// Any thread may call any operation. Render modules, and with them the host's renderers, are made
// and destroyed with no lock held.
class ViERenderManager {
 public:
  explicit ViERenderManager(int32_t engine_id);

  // Null when the id is in use or the stream cannot be drawn.
  std::shared_ptr<ViERenderer> AddRenderStream(uint32_t render_id, void* window, bool mirrored,
                                               int32_t mode);
  // The stream ends when nobody holds it any more. Null when there is none, or it is being made.
  std::shared_ptr<ViERenderer> RemoveRenderStream(uint32_t render_id);
  std::shared_ptr<ViERenderer> Renderer(uint32_t render_id) const;  // or null
  // These also while the stream is being made.
  bool HasStream(uint32_t render_id) const;
  bool HasRemoteStreams() const;
  std::vector<std::pair<uint32_t, void*>> ListStreams() const;  // each with its window
  std::vector<std::shared_ptr<ViERenderer>> RemoveAll();        // for good: none is added any more

  // In degrees. The second one turns all streams, each when its own is set next.
  void SetStreamRotation(uint32_t render_id, int32_t degrees);
  void SetRenderRotation(int32_t degrees) { render_rotation_ = degrees; }
  int32_t SetRenderOverflowMode(uint32_t render_id, int32_t mode);
  int32_t SetViewOrientation(int32_t orientation);  // of all streams; the sum of their results

 private:
  struct Stream {
    uint32_t ticket;  // of the call that makes it
    void* window;
    std::shared_ptr<ViERenderer> renderer;  // null until it is made
  };

  const int32_t engine_id_;
  const Tracer trace_;
  std::atomic<int32_t> render_rotation_{0};
  mutable std::mutex lock_;  // taken alone
  std::map<uint32_t, Stream> streams_;
  uint32_t last_ticket_ = 0;
  bool ended_ = false;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_VIEWS_RENDER_MANAGER_H_
