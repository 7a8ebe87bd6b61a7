// Draws all streams of one window with Direct3D 9, at the pace of the display where there is
// something new.
#ifndef MODULES_VIDEO_RENDER_WIN_DIRECT3D9_RENDERER_H_
#define MODULES_VIDEO_RENDER_WIN_DIRECT3D9_RENDERER_H_

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "modules/video_render/win/direct3d9_channel.h"
#include "modules/video_render/win/picture_placement.h"
#include "platform/desktop.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Made with make_shared: the thread shares it. Results are 0 or -1.
class VideoRenderDirect3D9 final : public std::enable_shared_from_this<VideoRenderDirect3D9> {
 public:
  VideoRenderDirect3D9(HWND window, bool full_screen);
  ~VideoRenderDirect3D9();

  int32_t Init();
  void Stop();  // waits up to 2000 ms for the thread

  std::shared_ptr<D3D9Channel> AddChannel(uint32_t stream_id, int32_t z_order,
                                          const PictureEdges& edges);
  int32_t RemoveChannel(uint32_t stream_id);
  int32_t GetChannelSettings(uint32_t stream_id, int32_t* z_order, PictureEdges* edges) const;
  int32_t ConfigureRenderer(uint32_t stream_id, int32_t z_order, const PictureEdges& edges);
  bool IsFullScreen() const { return full_screen_; }
  void SetRotation(int32_t degrees);
  void SetOverflowMode(int32_t mode);
  // Over the streams. Pixels of the colour key are transparent; null keys none.
  int32_t SetBitmap(HBITMAP bitmap, const uint32_t* colour_key, const PictureEdges& edges);

 private:
  struct Bitmap {
    RenderSize size;
    std::vector<uint32_t> pixels;
    PictureEdges edges;
    ComPointer<IDirect3DTexture9> texture;
  };

  bool ScreenUpdateProcess();  // on the thread
  int64_t WaitMs() const;
  bool IsResizing() const;
  void DrawAnew();
  RenderSize ClientSize() const;
  std::shared_ptr<D3D9Channel> FindChannel(uint32_t stream_id) const;

  // Under the lock.
  int32_t InitDevice();
  bool CreateDevice(const RenderSize& size);
  void CloseDevice();
  int32_t ResetDevice();
  bool HasNews();
  bool RenderAllChannels();  // false: something failed and is worth another try
  bool Draw(IDirect3DTexture9* texture, const PictureEdges& edges);
  bool CopyToWindow();
  int32_t FillBitmapTexture();

  const Tracer trace_{kModuleVideoEngine};
  const HWND window_;
  const bool full_screen_;
  RECT window_rect_ = {};                                    // before the screen was filled
  const std::shared_ptr<EventWrapper> screen_update_event_;  // set when there is something new
  std::unique_ptr<ThreadWrapper> screen_update_thread_;
  std::atomic<bool> runs_{false};
  int64_t tick_ms_ = 1;  // of the display
  // Of the thread.
  int64_t resized_ms_ = 0;
  int64_t shown_ms_ = 0;
  bool is_usable_ = false;  // the device, when it was asked last

  std::atomic<int32_t> rotation_{0};
  std::atomic<int32_t> overflow_mode_{1};
  std::atomic<bool> is_outdated_{true};  // the window doesn't show all that was asked for
  const std::shared_ptr<std::atomic<RenderSize>> drawing_size_;

  mutable std::mutex lock_;  // guards all that follows
  ComPointer<IDirect3D9> direct3d_;
  ComPointer<IDirect3DDevice9> device_;
  ComPointer<IDirect3DVertexBuffer9> vertices_;
  std::map<uint32_t, std::shared_ptr<D3D9Channel>> channels_;
  std::multimap<int32_t, uint32_t> z_order_;  // the smallest is in front
  Bitmap bitmap_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_WIN_DIRECT3D9_RENDERER_H_
