/*
 * Keeps a table from render id to the renderer that draws it, and carries what the render modules
 * report to the receiver. A stream is entered under the lock before its renderer is made, so that
 * its id is taken from the first moment; the renderer is filled in afterwards if the entry is
 * still the same one. Removal hands the renderer to the caller, so that nothing is torn down
 * inside the lock. Settings first take shared pointers out of the table and call the renderers
 * once the lock is free.
 */
#include "chat_engine/video/views/render_manager.h"

#include "chat_engine/video/users/participant_manager.h"
#include "modules/video_render/video_render_callback.h"

namespace OrvanRTC {
namespace {

class RenderEvents final : public VideoRenderObserver {
 public:
  void OnFirstFrameRendered(uint32_t stream_id, int32_t width, int32_t height) override {
    receiver.Tell([&](auto& to) { to.OnFirstFrameRendered(stream_id, width, height); });
  }
  void OnFrameDelay(uint32_t stream_id, int32_t width, int32_t height, int32_t delay_ms) override {
    receiver.Tell([&](auto& to) { to.OnFrameDelay(stream_id, width, height, delay_ms); });
  }
  void OnViewSizeChanged(uint32_t uid, int32_t width, int32_t height) override {
    receiver.Tell([&](auto& to) { to.OnViewSizeChanged(uid, width, height); });
  }
  void OnFrameRendered(uint32_t uid, int32_t width, int32_t height) override {
    receiver.Tell([&](auto& to) { to.OnFrameRendered(uid, width, height); });
  }
  void OnIncomingFrame(uint32_t stream_id) override {
    receiver.Tell([&](auto& to) { to.OnIncomingFrame(stream_id); });
  }
  // This one goes to the participants and not to the receiver, since it is they who hold the
  // windows.
  void OnWindowReleased(void* window) override {
    ParticipantManager::Instance().ForgetWindow(window);
  }

  HostObject<VideoRenderObserver> receiver;
};

RenderEvents& Events() {
  // Made once at the first call, even when several threads come together. As it is held by
  // pointer, no destructor runs for it at exit.
  static auto* const events = new RenderEvents;
  return *events;
}

}  // namespace

HostObject<VideoRenderObserver>& RenderEventReceiver() { return Events().receiver; }

// The engine's number fills the upper 16 bits: engine 1 traces as 65536 + 65535 = 131071, the same
// number its render modules get in ViERenderer::Create.
ViERenderManager::ViERenderManager(int32_t engine_id)
    : engine_id_(engine_id), trace_(kModuleVideoEngine, (engine_id << 16) + 0xFFFF) {}

std::shared_ptr<ViERenderer> ViERenderManager::AddRenderStream(uint32_t render_id, void* window,
                                                               bool mirrored, int32_t mode) {
  uint32_t ticket;
  {
    std::lock_guard<std::mutex> guard(lock_);
    if (ended_) return nullptr;
    // Tells this call's entry from a later one with the same id. If ticket 1 is removed while its
    // renderer is made and another call enters ticket 2, the first call finds 2 and leaves that
    // entry alone.
    ticket = ++last_ticket_;
    if (!streams_.try_emplace(render_id, Stream{ticket, window, nullptr}).second) {
      trace_.Error("Render stream already exists");
      return nullptr;
    }
  }
  std::shared_ptr<ViERenderer> renderer =
      ViERenderer::Create(engine_id_, &Events(), render_id, window, mirrored, mode);
  // Declared after the renderer, so that on the way out the lock is released first and an unwanted
  // renderer is destroyed without it.
  std::lock_guard<std::mutex> guard(lock_);
  const auto stream = streams_.find(render_id);
  // Somebody may have removed the stream while it was made.
  const bool wanted = stream != streams_.end() && stream->second.ticket == ticket;
  if (wanted && renderer) {
    stream->second.renderer = renderer;
    return renderer;
  }
  // The entry is still this call's, but nothing could be made for it. Erasing it frees the id for
  // another attempt.
  if (wanted) streams_.erase(stream);
  return nullptr;
}

std::shared_ptr<ViERenderer> ViERenderManager::RemoveRenderStream(uint32_t render_id) {
  std::lock_guard<std::mutex> guard(lock_);
  const auto stream = streams_.find(render_id);
  if (stream == streams_.end()) {
    trace_.Warning("No renderer for this stream found, channel_id");
    return nullptr;
  }
  // Null while the stream is being made. Erasing the entry then is what makes AddRenderStream drop
  // its result.
  std::shared_ptr<ViERenderer> removed = std::move(stream->second.renderer);
  streams_.erase(stream);
  return removed;
}

std::shared_ptr<ViERenderer> ViERenderManager::Renderer(uint32_t render_id) const {
  std::lock_guard<std::mutex> guard(lock_);
  const auto stream = streams_.find(render_id);
  return stream == streams_.end() ? nullptr : stream->second.renderer;
}

bool ViERenderManager::HasStream(uint32_t render_id) const {
  std::lock_guard<std::mutex> guard(lock_);
  return streams_.contains(render_id);
}

bool ViERenderManager::HasRemoteStreams() const {
  std::lock_guard<std::mutex> guard(lock_);
  // The count is 0 or 1, so the local stream alone gives 1 > 1, false, and one remote stream alone
  // gives 1 > 0, true.
  return streams_.size() > streams_.count(kLocalRenderStream);
}

std::vector<std::pair<uint32_t, void*>> ViERenderManager::ListStreams() const {
  std::lock_guard<std::mutex> guard(lock_);
  std::vector<std::pair<uint32_t, void*>> streams;
  for (const auto& [render_id, stream] : streams_) streams.emplace_back(render_id, stream.window);
  return streams;
}

std::vector<std::shared_ptr<ViERenderer>> ViERenderManager::RemoveAll() {
  std::vector<std::shared_ptr<ViERenderer>> removed;
  std::lock_guard<std::mutex> guard(lock_);
  // Set under the same lock as the clearing: an AddRenderStream either sees the flag or has its
  // entry cleared here, and then drops what it made.
  ended_ = true;
  for (auto& [render_id, stream] : streams_) {
    if (stream.renderer) removed.push_back(std::move(stream.renderer));
  }
  streams_.clear();
  return removed;
}

void ViERenderManager::SetStreamRotation(uint32_t render_id, int32_t degrees) {
  if (const std::shared_ptr<ViERenderer> renderer = Renderer(render_id)) {
    renderer->SetRotateInfo(degrees, render_rotation_);
  }
}

int32_t ViERenderManager::SetRenderOverflowMode(uint32_t render_id, int32_t mode) {
  const std::shared_ptr<ViERenderer> renderer = Renderer(render_id);
  if (!renderer) {
    trace_.Error("Render stream does NOT exist");
    return -1;
  }
  renderer->SetRenderOverflowMode(mode);
  return 0;
}

int32_t ViERenderManager::SetViewOrientation(int32_t orientation) {
  std::vector<std::shared_ptr<ViERenderer>> renderers;
  {
    std::lock_guard<std::mutex> guard(lock_);
    for (const auto& [render_id, stream] : streams_) {
      // Streams still being made have no renderer and miss this call.
      if (stream.renderer) renderers.push_back(stream.renderer);
    }
  }
  int32_t sum = 0;
  for (const auto& renderer : renderers) sum += renderer->SetViewOrientation(orientation);
  return sum;
}

}  // namespace OrvanRTC
