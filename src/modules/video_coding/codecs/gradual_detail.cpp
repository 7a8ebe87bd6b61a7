/*
 * Replaces a picture by a blurred copy whose upper rows are sharp, and moves the border down as
 * coded pictures turn out small enough. Limit makes the copy before coding, and OnPlanned then
 * sets the row count for the next call from the packets needed.
 */
#include "modules/video_coding/codecs/gradual_detail.h"

#include <algorithm>
#include <utility>

#include "common_video/scaler.h"

namespace OrvanRTC {
namespace {

constexpr int kBlur = 16;       // samples across and down become one
constexpr int kMostRows = 128;  // that become sharp together

bool Scale(const I420VideoFrame& from, int width, int height, ScaleMethod method,
           I420VideoFrame* to) {
  Scaler scaler;
  return scaler.Set(from.Width(), from.Height(), width, height, kVideoI420, kVideoI420, method) ==
             0 &&
         scaler.Scale(from, to) == 0;
}

void CopyRows(const I420VideoFrame& from, int rows, I420VideoFrame* to) {
  for (const PlaneType plane : {kYPlane, kUPlane, kVPlane}) {
    const int half = plane != kYPlane;
    for (int y = 0; y < rows >> half; ++y) {
      std::copy_n(from.Buffer(plane) + y * from.Stride(plane), (from.Width() + half) >> half,
                  to->Buffer(plane) + y * to->Stride(plane));
    }
  }
}

}  // namespace

const I420VideoFrame& GradualDetail::Limit(const I420VideoFrame& picture) {
  const int width = picture.Width(), height = picture.Height();
  const int pixels = width * height;
  // Rows counted at another size mean nothing here, so a new pixel count starts out sharp.
  if (std::exchange(pixels_, pixels) != pixels) sharp_rows_ = kAllRows;
  if (sharp_rows_ >= height ||
      !Scale(picture, std::max(width / kBlur, 2), std::max(height / kBlur, 2), kScaleBox,
             &small_) ||
      !Scale(small_, width, height, kScaleBilinear, &limited_)) {
    // Also the way out when scaling fails: the picture is then coded unblurred.
    return picture;
  }
  // Must follow the scaling, which fills the whole of limited_.
  CopyRows(picture, sharp_rows_, &limited_);
  return limited_;
}

// Many packets rarely come through whole, and rows that are lost come again with the next ones.
void GradualDetail::OnPlanned(const PacketPlan& plan, bool begins_anew) {
  constexpr int kMany = 16, kFew = 4;
  if (plan.data_packets == 0) {
    if (begins_anew) sharp_rows_ = 0;
  } else if (plan.data_packets < kMany) {
    // Below 4 packets the step doubles, 16, 32, 64, up to 128; from 4 to 15 it falls back to 16.
    // From 16 on the border stays.
    next_rows_ = plan.data_packets < kFew ? std::min(2 * next_rows_, kMostRows) : kFewestRows;
    sharp_rows_ = std::min(sharp_rows_ + next_rows_, kAllRows);
  }
}

}  // namespace OrvanRTC
