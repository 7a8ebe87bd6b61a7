// Which frames reached the video decoder, for the reports that their sender gets.
#ifndef MODULES_VBFEC_DECODER_PICTURE_REPORT_H_
#define MODULES_VBFEC_DECODER_PICTURE_REPORT_H_

#include <array>
#include <cstdint>
#include <vector>

#include "modules/vbfec/back_channel/messages.h"

namespace OrvanRTC {

class PictureReport {
 public:
  void Reset() { *this = {}; }

  // False for a frame far away from those reported so far.
  bool Covers(uint32_t frame) const;

  // The next report begins with this frame, as lost.
  void BeginAt(uint32_t frame);

  void MarkDelivered(uint32_t frame);
  // What wasn't delivered. False when all frames before that one are reported already.
  bool MarkLostBefore(uint32_t frame);
  // False when the frame does not belong to the next report any more.
  bool MarkUndecodable(uint32_t frame);

  // The messages about everything since the last call; none when no frame came since the reset.
  std::vector<BackChannelMessage> Take();

 private:
  static constexpr uint32_t kFrames = 1024;

  BackChannelMessage Build(uint32_t first, int count, const uint8_t* good);

  std::array<uint8_t, kFrames> good_ = {};  // from start_ on
  uint32_t start_ = 0;
  uint32_t end_ = 0;  // the last frame; start_ - 1 when there is nothing new
  bool has_frames_ = false;
  uint8_t history_ = 0;  // the last reported frames, the newest in bit 0
  uint32_t last_reported_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECODER_PICTURE_REPORT_H_
