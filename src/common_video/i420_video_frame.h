// An uncompressed picture: planar YUV 4:2:0 with its size and times. It belongs to one thread at a
// time.
#ifndef COMMON_VIDEO_I420_VIDEO_FRAME_H_
#define COMMON_VIDEO_I420_VIDEO_FRAME_H_

#include <cstdint>

#include "common_video/plane.h"

namespace OrvanRTC {

enum PlaneType : int32_t { kYPlane = 0, kUPlane = 1, kVPlane = 2 };

class NativeHandle;

class I420VideoFrame {
 public:
  I420VideoFrame() = default;
  virtual ~I420VideoFrame() = default;
  I420VideoFrame(const I420VideoFrame&) = delete;
  I420VideoFrame& operator=(const I420VideoFrame&) = delete;

  // A plain frame is not reference-counted: both answer -1.
  virtual int32_t AddRef();
  virtual int32_t Release();

  // Sizes the planes and sets all times to 0; the contents are undefined. 0, or -1 with the frame
  // as it was.
  virtual int AllocateEmpty(int width, int height, int stride_y, int stride_u, int stride_v);
  // Copies three planes; the sizes are in bytes and must cover the visible picture.
  virtual int AssignPlanes(int size_y, const uint8_t* source_y, int size_u, const uint8_t* source_u,
                           int size_v, const uint8_t* source_v, int width, int height, int stride_y,
                           int stride_u, int stride_v);
  virtual int CopyFrom(const I420VideoFrame& source);
  virtual void Swap(I420VideoFrame* other);

  virtual const uint8_t* Buffer(PlaneType type) const;
  virtual uint8_t* Buffer(PlaneType type);
  virtual int32_t AllocatedSize(PlaneType type) const;
  virtual int32_t Stride(PlaneType type) const;

  virtual int SetWidth(int width);
  virtual int SetHeight(int height);
  virtual int32_t Width() const { return width_; }
  virtual int32_t Height() const { return height_; }
  virtual void SetTimestamp(uint32_t timestamp) { timestamp_ = timestamp; }
  virtual uint32_t Timestamp() const { return timestamp_; }
  virtual void SetRenderTimeMs(int64_t time_ms) { render_time_ms_ = time_ms; }
  virtual int64_t RenderTimeMs() const { return render_time_ms_; }

  virtual bool IsZeroSize() const;
  virtual void ResetSize();  // keeps the buffers

  // Not null for a frame without pixels, see TextureVideoFrame.
  virtual OrvanRTC::NativeHandle* NativeHandle() const { return nullptr; }

  // 0 when the size is positive and the strides hold its rows, else -1.
  virtual int CheckDimensions(int width, int height, int stride_y, int stride_u,
                              int stride_v) const;

  // From this time the render queue measures a frame's delay.
  int64_t RenderQueueTimeMs() const { return render_queue_time_ms_; }
  void SetRenderQueueTimeMs(int64_t time_ms) { render_queue_time_ms_ = time_ms; }
  // Of the coded frame behind the picture: 0 unknown, 1 key frame, 2 other.
  int32_t FrameKind() const { return frame_kind_; }
  void SetFrameKind(int32_t kind) { frame_kind_ = kind; }

 protected:
  // Whether the planes, as they are, hold a picture of this size.
  virtual bool AcceptsSize(int width, int height) const;

 private:
  const Plane* PlaneOf(PlaneType type) const;

  int64_t render_queue_time_ms_ = 0;
  Plane y_;
  Plane u_;
  Plane v_;
  int32_t width_ = 0;
  int32_t height_ = 0;
  uint32_t timestamp_ = 0;  // of RTP
  int64_t render_time_ms_ = 0;
  int32_t frame_kind_ = 0;
};

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_I420_VIDEO_FRAME_H_
