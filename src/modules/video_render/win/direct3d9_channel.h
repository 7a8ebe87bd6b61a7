// One stream's picture, as a texture of the display adapter.
#ifndef MODULES_VIDEO_RENDER_WIN_DIRECT3D9_CHANNEL_H_
#define MODULES_VIDEO_RENDER_WIN_DIRECT3D9_CHANNEL_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "modules/video_render/video_render_callback.h"
#include "modules/video_render/win/picture_placement.h"
#include "platform/com_pointer.h"
#include "system_wrappers/aligned_malloc.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Null when there is no room for it. Rows are packed.
ComPointer<IDirect3DTexture9> MakeTexture(IDirect3DDevice9* device, const RenderSize& size,
                                          const uint32_t* pixels);

// Of the window's drawing, which the channels only read; shared because they may outlive it.
using DrawingSize = std::shared_ptr<const std::atomic<RenderSize>>;

class D3D9Channel final : public VideoRenderCallback {
 public:
  // The event is set for each new picture.
  D3D9Channel(DrawingSize drawing_size, std::shared_ptr<EventWrapper> news, int32_t z_order,
              const PictureEdges& edges);

  // A picture that comes before the last one was drawn is dropped: -1. Without a device it waits.
  int32_t RenderFrame(uint32_t stream_id, I420VideoFrame& frame) override;
  bool ViewSizeChanged(int32_t* width, int32_t* height) override;

  // Null while there is none. The picture moves to the new one.
  void SetDevice(IDirect3DDevice9* device);
  void Configure(int32_t z_order, const PictureEdges& edges);
  int32_t Settings(PictureEdges* edges) const;  // the z-order

  bool HasNewPicture() const { return is_new_; }

  // draw(texture, frame size, edges) under the lock; not called without a picture. False: it could
  // not be drawn.
  template <typename Draw>
  bool DrawPicture(const Draw& draw) {
    std::lock_guard<std::mutex> guard(lock_);
    if (!FillTexture()) return false;
    is_new_ = false;
    return !has_picture_ || draw(texture_.get(), size_, edges_);
  }

 private:
  void FrameSizeChange(const RenderSize& size);  // these under the lock
  int32_t DeliverFrame(const I420VideoFrame& frame);
  bool MakeWaiting();   // room for a picture
  bool FillTexture();   // with the picture that waits for it, if there is one
  void EmptyTexture();  // its picture waits for the next one
  int32_t Refuse(const char* reason) const;

  const Tracer trace_{kModuleVideoEngine};
  const DrawingSize drawing_size_;
  const std::shared_ptr<EventWrapper> news_;
  RenderSize reported_size_{-1, -1};  // of the stream's thread

  mutable std::mutex lock_;  // guards all that follows; taken alone or within the renderer's
  ComPointer<IDirect3DDevice9> device_;
  ComPointer<IDirect3DTexture9> texture_;
  RenderSize size_;
  // The picture while there is no texture for it; goes back to the system at once.
  std::unique_ptr<uint32_t[], AlignedFree> waiting_;
  bool has_picture_ = false;
  std::atomic<bool> is_new_{false};  // not drawn yet
  int32_t z_order_;
  PictureEdges edges_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_RENDER_WIN_DIRECT3D9_CHANNEL_H_
