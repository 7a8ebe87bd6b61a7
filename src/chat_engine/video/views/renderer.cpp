/*
 * Draws one stream into one window through a render module of its own. Create makes the module and
 * the stream in it and hands out a renderer only when both exist, so the other methods use them
 * without a check. Pictures come in by DeliverFrame and go to the module's stream; the remaining
 * calls are passed on to the module.
 */
#include "chat_engine/video/views/renderer.h"

#include "modules/video_render/video_render_callback.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

std::shared_ptr<ViERenderer> ViERenderer::Create(int32_t engine_id, VideoRenderObserver* observer,
                                                 uint32_t render_id, void* window, bool mirrored,
                                                 int32_t mode) {
  const int32_t module_id = (engine_id << 16) + 0xFFFF;
  // The deleter gives the module back on each early return below.
  Module module(VideoRender::CreateVideoRender(module_id, window, false, kRenderDefault),
                VideoRender::DestroyVideoRender);
  if (!module) {
    Tracer(kModuleVideoEngine, module_id).Error("Could not create new render module");
    return nullptr;
  }
  module->SetRenderObserver(observer);
  // Mirroring swaps the left and right edges: a plain stream spans 0 to 1, a mirrored one 1 to 0.
  const float left = mirrored ? 1.0f : 0.0f;
  VideoRenderCallback* const stream =
      module->AddIncomingRenderStream(render_id, 0, left, 0.0f, 1.0f - left, 1.0f, mode);
  if (!stream) {
    Tracer(kModuleVideoEngine, (engine_id << 16) + static_cast<int32_t>(render_id))
        .Error("Could not create new render stream");
    return nullptr;
  }
  // The constructor is private, which std::make_shared could not reach.
  return std::shared_ptr<ViERenderer>(new ViERenderer(render_id, std::move(module), stream));
}

ViERenderer::ViERenderer(uint32_t render_id, Module module, VideoRenderCallback* stream)
    : render_id_(render_id), module_(std::move(module)), stream_(stream) {}

// Runs before module_ is destroyed, so the module is still there to give up its stream.
ViERenderer::~ViERenderer() { module_->DeleteIncomingRenderStream(render_id_); }

int32_t ViERenderer::StartRender() { return module_->StartRender(render_id_); }
int32_t ViERenderer::StopRender() { return module_->StopRender(render_id_); }

int32_t ViERenderer::SetExpectedRenderDelay(int32_t delay_ms) {
  return module_->SetExpectedRenderDelay(render_id_, delay_ms);
}

int32_t ViERenderer::GetExpectedRenderDelay() {
  return module_->GetExpectedRenderDelay(render_id_);
}

int32_t ViERenderer::SetStartImage(const I420VideoFrame& frame) {
  return module_->SetStartImage(render_id_, frame);
}

int32_t ViERenderer::SetRotateInfo(int32_t stream_rotation, int32_t render_rotation) {
  {
    std::lock_guard<std::mutex> guard(lock_);
    const std::pair<int32_t, int32_t> rotation(stream_rotation, render_rotation);
    // Stores the new pair and compares the old one in one step. The initial -1, -1 lets a first 0,
    // 0 through to the module; telling 90, 0 twice reaches it once.
    if (std::exchange(rotation_, rotation) == rotation) return 0;
  }
  return module_->SetRotateInfo(stream_rotation, render_rotation);
}

int32_t ViERenderer::SetCameraOrientation(int32_t orientation, int32_t device_index) {
  return module_->SetCameraOrientation(orientation, device_index);
}

int32_t ViERenderer::GetLastRenderedFrame(I420VideoFrame* frame) {
  return module_->GetLastRenderedFrame(render_id_, *frame);
}

int32_t ViERenderer::SetRenderOverflowMode(int32_t mode) {
  return module_->SetRenderOverflowMode(render_id_, mode);
}

int32_t ViERenderer::SetViewOrientation(int32_t orientation) {
  return module_->SetViewOrientation(render_id_, orientation);
}

// A remote stream takes only pictures under its own id. Ids arrive signed, and the cast restores
// them: user 4294967295 comes as -1.
void ViERenderer::DeliverFrame(int32_t id, I420VideoFrame& frame, std::span<const uint32_t>) {
  // The own source has a number of its own.
  if (render_id_ != kLocalRenderStream && static_cast<uint32_t>(id) != render_id_) return;
  stream_->RenderFrame(render_id_, frame);
}

}  // namespace OrvanRTC
