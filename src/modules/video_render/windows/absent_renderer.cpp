// Takes the place of the system's renderer until it stands.
#include "modules/video_render/render_platform.h"

namespace OrvanRTC {

std::unique_ptr<VideoRenderPlatform> CreateWindowsRenderer(int32_t, void*, bool) { return nullptr; }

}  // namespace OrvanRTC
