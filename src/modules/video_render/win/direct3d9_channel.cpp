#include "modules/video_render/win/direct3d9_channel.h"

#include <utility>

#include "common_video/pixel_formats.h"

namespace OrvanRTC {

D3D9Channel::D3D9Channel(DrawingSize drawing_size, int32_t z_order, const PictureEdges& edges)
    : drawing_size_(std::move(drawing_size)), z_order_(z_order), edges_(edges) {}

int32_t D3D9Channel::Refuse(const char* reason) const {
  trace_.Error("%s", reason);
  return -1;
}

int32_t D3D9Channel::RenderFrame(uint32_t, I420VideoFrame& frame) {
  std::lock_guard<std::mutex> guard(lock_);
  const RenderSize size = {frame.Width(), frame.Height()};
  if (size != size_ || (device_ && !texture_)) {
    if (FrameSizeChange(size) != 0) return -1;
  }
  return DeliverFrame(frame);
}

int32_t D3D9Channel::FrameSizeChange(const RenderSize& size) {
  trace_.DebugInfo("FrameSizeChange, wifth: %d, height: %d, streams: %d", size.width, size.height,
                   1);
  size_ = size;
  texture_.Release();
  has_picture_ = is_new_ = false;
  if (!device_ || size.width <= 0 || size.height <= 0) return -1;
  return FAILED(device_->CreateTexture(static_cast<UINT>(size.width),
                                       static_cast<UINT>(size.height), 1, 0, D3DFMT_A8R8G8B8,
                                       D3DPOOL_MANAGED, texture_.Receive(), nullptr))
             ? -1
             : 0;
}

int32_t D3D9Channel::DeliverFrame(const I420VideoFrame& frame) {
  trace_.Stream("DeliverFrame to D3D9Channel");
  if (is_new_) {
    trace_.Stream("Last frame hasn't been rendered yet. Drop this frame.");
    return -1;
  }
  if (!device_) return Refuse("D3D for rendering not initialized.");
  if (!texture_) return Refuse("Texture for rendering not initialized.");
  D3DLOCKED_RECT locked;
  if (FAILED(texture_->LockRect(0, &locked, nullptr, 0))) {
    return Refuse("Failed to lock a texture in D3D9 Channel.");
  }
  const int converted =
      ConvertFromI420Frame(frame, kVideoARGB, locked.Pitch, static_cast<uint8_t*>(locked.pBits));
  if (FAILED(texture_->UnlockRect(0))) {
    return Refuse("Failed to unlock a texture in D3D9 Channel.");
  }
  if (converted < 0) return -1;
  has_picture_ = is_new_ = true;
  return 0;
}

bool D3D9Channel::ViewSizeChanged(int32_t* width, int32_t* height) {
  const RenderSize size = *drawing_size_;
  *width = size.width;
  *height = size.height;
  return std::exchange(reported_size_, size) != size;
}

void D3D9Channel::SetDevice(IDirect3DDevice9* device) {
  std::lock_guard<std::mutex> guard(lock_);
  device_ = ComPointer<IDirect3DDevice9>(device);
  texture_.Release();
  has_picture_ = is_new_ = false;
  if (device_ && size_.width > 0) FrameSizeChange(size_);
}

void D3D9Channel::Configure(int32_t z_order, const PictureEdges& edges) {
  std::lock_guard<std::mutex> guard(lock_);
  z_order_ = z_order;
  edges_ = edges;
}

int32_t D3D9Channel::Settings(PictureEdges* edges) const {
  std::lock_guard<std::mutex> guard(lock_);
  *edges = edges_;
  return z_order_;
}

}  // namespace OrvanRTC
