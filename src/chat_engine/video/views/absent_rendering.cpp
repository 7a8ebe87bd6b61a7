// Takes the place of the render module until it stands: nothing can be drawn.
#include <atomic>

#include "modules/video_render/video_render.h"

namespace OrvanRTC {
namespace {

std::atomic<VideoRenderFactory*> render_factory{nullptr};

}  // namespace

void SetVideoRenderFactory(VideoRenderFactory* factory) { render_factory = factory; }
VideoRenderFactory* GetVideoRenderFactory() { return render_factory; }
VideoRender* VideoRender::CreateVideoRender(int32_t, void*, bool, VideoRenderType) {
  return nullptr;
}
void VideoRender::DestroyVideoRender(VideoRender*) {}

}  // namespace OrvanRTC
