/*
 * Stores a picture in three planes and checks a new size against strides and memory before
 * accepting it. AllocateEmpty and AssignPlanes check the dimensions, reserve memory in all three
 * planes and only then commit planes and size. CopyFrom passes another frame's planes to
 * AssignPlanes and adds the times and the frame kind. Later size changes go through AcceptsSize,
 * which measures them against the planes as they stand.
 */
#include "common_video/i420_video_frame.h"

#include <algorithm>
#include <utility>

#include "common_video/failed_assertion.h"

namespace OrvanRTC {
namespace {

// Rounds up, so an odd last column or row keeps its chroma sample: 5 gives 2 + 1 = 3. Unlike (n +
// 1) / 2 this cannot overflow at the largest int.
int ChromaSize(int luma_size) { return luma_size / 2 + luma_size % 2; }

// Whether a plane of this many bytes holds all visible ones.
bool Holds(int64_t size, int64_t stride, int width, int height) {
  // The last row needs no padding: stride 8, width 6 and height 4 take 8 * 3 + 6 = 30 bytes, not
  // 32.
  return size >= stride * (height - 1) + width;
}

}  // namespace

int32_t I420VideoFrame::AddRef() {
  ReportFailedAssertion("I420VideoFrame::AddRef", "false");
  return -1;
}

int32_t I420VideoFrame::Release() {
  ReportFailedAssertion("I420VideoFrame::Release", "false");
  return -1;
}

int I420VideoFrame::AllocateEmpty(int width, int height, int stride_y, int stride_u, int stride_v) {
  if (CheckDimensions(width, height, stride_y, stride_u, stride_v) != 0) return -1;
  const int64_t size_y = int64_t{stride_y} * height;
  const int64_t size_u = int64_t{stride_u} * ChromaSize(height);
  const int64_t size_v = int64_t{stride_v} * ChromaSize(height);
  if (std::max({size_y, size_u, size_v}) > INT32_MAX) return -1;

  // All memory first, so that a failure leaves the picture as it was.
  const int32_t bytes_y = static_cast<int32_t>(size_y);
  const int32_t bytes_u = static_cast<int32_t>(size_u);
  const int32_t bytes_v = static_cast<int32_t>(size_v);
  if (y_.Reserve(bytes_y) != 0 || u_.Reserve(bytes_u) != 0 || v_.Reserve(bytes_v) != 0) return -1;
  // These cannot fail: the sizes are at least 1 after the check above and the memory is already
  // reserved, so the results are not looked at.
  y_.Allocate(bytes_y, stride_y, bytes_y);
  u_.Allocate(bytes_u, stride_u, bytes_u);
  v_.Allocate(bytes_v, stride_v, bytes_v);
  width_ = width;
  height_ = height;
  timestamp_ = 0;
  render_time_ms_ = 0;
  render_queue_time_ms_ = 0;
  return 0;
}

int I420VideoFrame::AssignPlanes(int size_y, const uint8_t* source_y, int size_u,
                                 const uint8_t* source_u, int size_v, const uint8_t* source_v,
                                 int width, int height, int stride_y, int stride_u, int stride_v) {
  if (size_y < 1 || size_u < 1 || size_v < 1 ||
      CheckDimensions(width, height, stride_y, stride_u, stride_v) != 0) {
    return -1;
  }
  const int chroma_width = ChromaSize(width);
  const int chroma_height = ChromaSize(height);
  // For 5x3 with strides 8, 4 and 4, Y must bring 8 * 2 + 5 = 21 bytes and each chroma plane, 3x2,
  // 4 * 1 + 3 = 7.
  if (!Holds(size_y, stride_y, width, height) ||
      !Holds(size_u, stride_u, chroma_width, chroma_height) ||
      !Holds(size_v, stride_v, chroma_width, chroma_height)) {
    return -1;
  }
  if (y_.Reserve(size_y) != 0 || u_.Reserve(size_u) != 0 || v_.Reserve(size_v) != 0) return -1;
  y_.Copy(size_y, stride_y, source_y);
  u_.Copy(size_u, stride_u, source_u);
  v_.Copy(size_v, stride_v, source_v);
  width_ = width;
  height_ = height;
  return 0;
}

int I420VideoFrame::CopyFrom(const I420VideoFrame& source) {
  // A source that was never allocated reports size 0 and is refused. Copying a frame onto itself
  // works: its planes are large enough not to be reallocated, and Plane::Copy allows overlap.
  const int result = AssignPlanes(
      source.AllocatedSize(kYPlane), source.Buffer(kYPlane), source.AllocatedSize(kUPlane),
      source.Buffer(kUPlane), source.AllocatedSize(kVPlane), source.Buffer(kVPlane), source.Width(),
      source.Height(), source.Stride(kYPlane), source.Stride(kUPlane), source.Stride(kVPlane));
  if (result < 0) return result;
  timestamp_ = source.timestamp_;
  render_time_ms_ = source.render_time_ms_;
  render_queue_time_ms_ = source.render_queue_time_ms_;
  frame_kind_ = source.frame_kind_;
  return 0;
}

void I420VideoFrame::Swap(I420VideoFrame* other) {
  y_.Swap(other->y_);
  u_.Swap(other->u_);
  v_.Swap(other->v_);
  std::swap(width_, other->width_);
  std::swap(height_, other->height_);
  std::swap(timestamp_, other->timestamp_);
  std::swap(render_time_ms_, other->render_time_ms_);
  std::swap(render_queue_time_ms_, other->render_queue_time_ms_);
  std::swap(frame_kind_, other->frame_kind_);
}

const Plane* I420VideoFrame::PlaneOf(PlaneType type) const {
  switch (type) {
    case kYPlane:
      return &y_;
    case kUPlane:
      return &u_;
    case kVPlane:
      return &v_;
  }
  ReportFailedAssertion("I420VideoFrame plane type", "false");
  return nullptr;
}

const uint8_t* I420VideoFrame::Buffer(PlaneType type) const {
  const Plane* plane = PlaneOf(type);
  return plane == nullptr ? nullptr : plane->buffer();
}

uint8_t* I420VideoFrame::Buffer(PlaneType type) {
  // The qualified name turns off virtual dispatch, so this runs the const version of this class.
  // Const may be cast away because the frame itself is not const here.
  return const_cast<uint8_t*>(std::as_const(*this).I420VideoFrame::Buffer(type));
}

int32_t I420VideoFrame::AllocatedSize(PlaneType type) const {
  const Plane* plane = PlaneOf(type);
  return plane == nullptr ? -1 : plane->allocated_size();
}

int32_t I420VideoFrame::Stride(PlaneType type) const {
  const Plane* plane = PlaneOf(type);
  return plane == nullptr ? -1 : plane->stride();
}

int I420VideoFrame::SetWidth(int width) {
  // The new width is judged with the present height, so a frame that was never allocated, with
  // height 0, refuses it. With a stride of 640 the width may drop to 320 and return to 640, but
  // not reach 641.
  if (!AcceptsSize(width, height_)) return -1;
  width_ = width;
  return 0;
}

int I420VideoFrame::SetHeight(int height) {
  if (!AcceptsSize(width_, height)) return -1;
  height_ = height;
  return 0;
}

bool I420VideoFrame::AcceptsSize(int width, int height) const {
  // Counts the bytes in use, not the allocated ones, so after ResetSize no size is accepted.
  return CheckDimensions(width, height, y_.stride(), u_.stride(), v_.stride()) == 0 &&
         Holds(y_.plane_size(), y_.stride(), width, height) &&
         Holds(u_.plane_size(), u_.stride(), ChromaSize(width), ChromaSize(height)) &&
         Holds(v_.plane_size(), v_.stride(), ChromaSize(width), ChromaSize(height));
}

bool I420VideoFrame::IsZeroSize() const {
  return y_.plane_size() == 0 && u_.plane_size() == 0 && v_.plane_size() == 0;
}

void I420VideoFrame::ResetSize() {
  y_.ResetSize();
  u_.ResetSize();
  v_.ResetSize();
}

int I420VideoFrame::CheckDimensions(int width, int height, int stride_y, int stride_u,
                                    int stride_v) const {
  if (width < 1 || height < 1) return -1;
  const int chroma_width = ChromaSize(width);
  return stride_y < width || stride_u < chroma_width || stride_v < chroma_width ? -1 : 0;
}

}  // namespace OrvanRTC
