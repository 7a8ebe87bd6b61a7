#include "modules/video_render/win/direct3d9_channel.h"

#include <cstring>
#include <utility>

#include "common_video/pixel_formats.h"

namespace OrvanRTC {

ComPointer<IDirect3DTexture9> MakeTexture(IDirect3DDevice9* device, const RenderSize& size,
                                          const uint32_t* pixels) {
  ComPointer<IDirect3DTexture9> texture;
  D3DLOCKED_RECT locked;
  if (FAILED(device->CreateTexture(static_cast<UINT>(size.width), static_cast<UINT>(size.height), 1,
                                   0, D3DFMT_A8R8G8B8, D3DPOOL_MANAGED, texture.Receive(),
                                   nullptr)) ||
      FAILED(texture->LockRect(0, &locked, nullptr, 0))) {
    return {};
  }
  const auto width = static_cast<size_t>(size.width);
  for (int32_t y = 0; y < size.height; ++y) {
    std::memcpy(static_cast<uint8_t*>(locked.pBits) + ptrdiff_t{y} * locked.Pitch,
                pixels + static_cast<size_t>(y) * width, width * 4);
  }
  if (FAILED(texture->UnlockRect(0))) return {};
  return texture;
}

D3D9Channel::D3D9Channel(DrawingSize drawing_size, std::shared_ptr<EventWrapper> news,
                         int32_t z_order, const PictureEdges& edges)
    : drawing_size_(std::move(drawing_size)),
      news_(std::move(news)),
      z_order_(z_order),
      edges_(edges) {}

int32_t D3D9Channel::Refuse(const char* reason) const {
  trace_.Error("%s", reason);
  return -1;
}

int32_t D3D9Channel::RenderFrame(uint32_t, I420VideoFrame& frame) {
  std::lock_guard<std::mutex> guard(lock_);
  const RenderSize size = {frame.Width(), frame.Height()};
  if (size.width <= 0 || size.height <= 0) return -1;
  if (size != size_) FrameSizeChange(size);
  const int32_t result = DeliverFrame(frame);
  if (result == 0) news_->Set();
  return result;
}

void D3D9Channel::FrameSizeChange(const RenderSize& size) {
  trace_.DebugInfo("FrameSizeChange, wifth: %d, height: %d, streams: %d", size.width, size.height,
                   1);
  size_ = size;
  texture_.Release();
  has_picture_ = is_new_ = false;
}

int32_t D3D9Channel::DeliverFrame(const I420VideoFrame& frame) {
  trace_.Stream("DeliverFrame to D3D9Channel");
  if (!texture_) {
    has_picture_ =
        MakeWaiting() && ConvertFromI420Frame(frame, kVideoARGB, size_.width * 4,
                                              reinterpret_cast<uint8_t*>(waiting_.get())) >= 0;
    if (!has_picture_) waiting_.reset();
    is_new_ = has_picture_;
    return has_picture_ ? 0 : -1;
  }
  if (is_new_) {
    trace_.Stream("Last frame hasn't been rendered yet. Drop this frame.");
    return -1;
  }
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

bool D3D9Channel::MakeWaiting() {
  const size_t pixels = static_cast<size_t>(size_.width) * static_cast<size_t>(size_.height);
  waiting_.reset(static_cast<uint32_t*>(AlignedMalloc(pixels * 4, 16)));
  return waiting_ != nullptr;
}

bool D3D9Channel::FillTexture() {
  if (!waiting_) return true;
  if (device_) texture_ = MakeTexture(device_.get(), size_, waiting_.get());
  if (!texture_) {
    Refuse("Texture for rendering not initialized.");
    return false;
  }
  waiting_.reset();
  return true;
}

void D3D9Channel::EmptyTexture() {
  D3DLOCKED_RECT locked;
  if (has_picture_ && texture_ && SUCCEEDED(texture_->LockRect(0, &locked, nullptr, 0))) {
    const auto width = static_cast<size_t>(size_.width);
    const int32_t rows = MakeWaiting() ? size_.height : 0;
    for (int32_t y = 0; y < rows; ++y) {
      std::memcpy(&waiting_[static_cast<size_t>(y) * width],
                  static_cast<const uint8_t*>(locked.pBits) + ptrdiff_t{y} * locked.Pitch,
                  width * 4);
    }
    texture_->UnlockRect(0);
  }
  texture_.Release();
  has_picture_ = waiting_ != nullptr;
}

bool D3D9Channel::ViewSizeChanged(int32_t* width, int32_t* height) {
  const RenderSize size = *drawing_size_;
  *width = size.width;
  *height = size.height;
  return std::exchange(reported_size_, size) != size;
}

void D3D9Channel::SetDevice(IDirect3DDevice9* device) {
  std::lock_guard<std::mutex> guard(lock_);
  EmptyTexture();
  device_ = ComPointer<IDirect3DDevice9>(device);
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
