// A render module that notes what it is told and what it would draw, window by window. It takes the
// place of the real one in the program that defines it.
#ifndef TESTS_CHAT_ENGINE_VIDEO_VIEWS_NOTED_RENDERING_H_
#define TESTS_CHAT_ENGINE_VIDEO_VIEWS_NOTED_RENDERING_H_

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "modules/video_render/video_render.h"

namespace OrvanRTC {

struct NotedWindow {
  int streams = 0;         // that draw there
  uint32_t stream_id = 0;  // of the last one
  int32_t mode = 0;
  bool mirrored = false;
  bool started = false;
  int start_image_luma = -1;  // -1: none
  int last_luma = -1;         // of what was drawn last
  int pictures = 0;
  std::vector<std::pair<int32_t, int32_t>> rotations;  // as they were told
};

enum class RenderFailure { kNone, kNoModule, kNoStream, kNoStart };

// All of them are safe while the engine draws.
void ResetRendering();
void FailRendering(RenderFailure failure);           // from now on
void OnNextRenderModule(std::function<void()> act);  // once, while it is made or ends
int RenderModulesMade();                             // since the reset
size_t RenderModulesLeft();
VideoRenderObserver& RenderObserver();     // once there was a module
NotedWindow WindowState(intptr_t window);  // as new when nothing draws there

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_VIEWS_NOTED_RENDERING_H_
