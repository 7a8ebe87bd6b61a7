// A render module that notes what it is told and what it would draw, window by window. It takes the
// place of the real one in the program that defines it.
#ifndef TESTS_CHAT_ENGINE_VIDEO_VIEWS_NOTED_RENDERING_H_
#define TESTS_CHAT_ENGINE_VIDEO_VIEWS_NOTED_RENDERING_H_

#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "modules/video_render/video_render.h"

namespace OrvanRTC {

struct NotedWindow {
  uint32_t stream_id = 0;
  int32_t mode = 0;
  bool mirrored = false;
  bool started = false;
  int start_image_luma = -1;  // -1: none
  int last_luma = -1;         // of what was drawn last
  int pictures = 0;
  std::vector<std::pair<int32_t, int32_t>> rotations;  // as they were told
};

struct NotedRendering {
  enum Failure { kNone, kNoModule, kNoStream, kNoStart };

  std::mutex lock;
  Failure failure = kNone;
  int modules_made = 0;
  std::map<void*, NotedWindow> windows;  // that have a module
  VideoRenderObserver* observer = nullptr;
};

// One for the process.
NotedRendering& Rendering();
void ResetRendering();
NotedWindow WindowState(intptr_t window);  // as new when nothing draws there

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_VIEWS_NOTED_RENDERING_H_
