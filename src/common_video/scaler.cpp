/*
 * Resizes the planes of an I420 frame with libyuv. Set checks and stores the sizes and the method,
 * and Scale works from these stored values, so Set must have succeeded first. Scale sizes the
 * destination itself and replaces the picture in it.
 */
#include "common_video/scaler.h"

#include <libyuv.h>

#include "common_video/failed_assertion.h"

namespace OrvanRTC {

int Scaler::Set(int source_width, int source_height, int destination_width, int destination_height,
                VideoType source_type, VideoType destination_type, ScaleMethod method) {
  // Cleared first, so a failed call also ends an earlier valid setup.
  configured_ = false;
  if (source_width < 1 || source_height < 1 || destination_width < 1 || destination_height < 1) {
    return -1;
  }
  if (source_type != destination_type ||
      (source_type != kVideoI420 && source_type != kVideoIYUV && source_type != kVideoYV12)) {
    return -1;
  }
  source_width_ = source_width;
  source_height_ = source_height;
  destination_width_ = destination_width;
  destination_height_ = destination_height;
  method_ = method;
  configured_ = true;
  return 0;
}

int Scaler::Scale(const I420VideoFrame& source, I420VideoFrame* destination) const {
  if (destination == nullptr) {
    ReportFailedAssertion("Scaler::Scale", "dst_frame");
    return -1;
  }
  if (source.IsZeroSize()) return -1;
  if (!configured_) return -2;
  // A larger source is allowed; only its top left part of the configured size is then read.
  if (source.Width() < source_width_ || source.Height() < source_height_) return -1;

  // Rounded up, as AllocateEmpty requires: a width of 5 needs a chroma stride of 3.
  const int chroma_stride = destination_width_ / 2 + destination_width_ % 2;
  if (destination->AllocateEmpty(destination_width_, destination_height_, destination_width_,
                                 chroma_stride, chroma_stride) != 0) {
    return -1;
  }
  // ScaleMethod has the same numbers as libyuv's FilterMode, which is why a plain cast does.
  return libyuv::I420Scale(source.Buffer(kYPlane), source.Stride(kYPlane), source.Buffer(kUPlane),
                           source.Stride(kUPlane), source.Buffer(kVPlane), source.Stride(kVPlane),
                           source_width_, source_height_, destination->Buffer(kYPlane),
                           destination->Stride(kYPlane), destination->Buffer(kUPlane),
                           destination->Stride(kUPlane), destination->Buffer(kVPlane),
                           destination->Stride(kVPlane), destination_width_, destination_height_,
                           static_cast<libyuv::FilterMode>(method_));
}

}  // namespace OrvanRTC
