// Lets pictures through that have too much detail for the packets of one, such as a page of small
// text at 3840x2160: blurred at first, then sharp from the top down.
#ifndef MODULES_VIDEO_CODING_CODECS_GRADUAL_DETAIL_H_
#define MODULES_VIDEO_CODING_CODECS_GRADUAL_DETAIL_H_

#include "common_video/i420_video_frame.h"
#include "common_video/video_packet.h"

namespace OrvanRTC {

class GradualDetail {
 public:
  // What is coded in the place of a picture: the picture itself, but for a while after one that was
  // too large. Valid until the next call.
  const I420VideoFrame& Limit(const I420VideoFrame& picture);
  // Once it is coded. Without packets it was too large; begins_anew: so a key picture follows.
  void OnPlanned(const PacketPlan& plan, bool begins_anew);

 private:
  static constexpr int kAllRows = 1 << 14;  // of any picture
  static constexpr int kFewestRows = 16;    // of a macroblock

  int pixels_ = 0;               // of the last picture
  int sharp_rows_ = kAllRows;    // from the top
  int next_rows_ = kFewestRows;  // that became sharp last
  I420VideoFrame small_;
  I420VideoFrame limited_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_GRADUAL_DETAIL_H_
