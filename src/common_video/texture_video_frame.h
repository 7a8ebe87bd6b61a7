// A frame that carries a handle of the graphics side in place of pixels.
#ifndef COMMON_VIDEO_TEXTURE_VIDEO_FRAME_H_
#define COMMON_VIDEO_TEXTURE_VIDEO_FRAME_H_

#include "common_video/i420_video_frame.h"

namespace OrvanRTC {

class NativeHandle {
 public:
  virtual ~NativeHandle() = default;
  virtual int32_t AddRef() = 0;
  virtual int32_t Release() = 0;
};

// Every operation on pixels traces "Not reached" and fails.
class TextureVideoFrame : public I420VideoFrame {
 public:
  // Holds one reference on the handle. Accepts any size.
  TextureVideoFrame(OrvanRTC::NativeHandle* handle, int width, int height, uint32_t timestamp,
                    int64_t render_time_ms);
  ~TextureVideoFrame() override;

  int AllocateEmpty(int width, int height, int stride_y, int stride_u, int stride_v) override;
  int AssignPlanes(int size_y, const uint8_t* source_y, int size_u, const uint8_t* source_u,
                   int size_v, const uint8_t* source_v, int width, int height, int stride_y,
                   int stride_u, int stride_v) override;
  int CopyFrom(const I420VideoFrame& source) override;
  void Swap(I420VideoFrame* other) override;
  const uint8_t* Buffer(PlaneType type) const override;
  uint8_t* Buffer(PlaneType type) override;
  int32_t AllocatedSize(PlaneType type) const override;
  int32_t Stride(PlaneType type) const override;
  bool IsZeroSize() const override;
  void ResetSize() override;
  OrvanRTC::NativeHandle* NativeHandle() const override { return handle_; }
  int CheckDimensions(int, int, int, int, int) const override { return 0; }

 protected:
  bool AcceptsSize(int, int) const override { return true; }

 private:
  OrvanRTC::NativeHandle* const handle_;
};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_TEXTURE_VIDEO_FRAME_H_
