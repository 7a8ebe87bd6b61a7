// A received payload with all that the jitter buffer needs to know of it, and a frame on its way to
// the decoder.
#ifndef MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_PACKET_H_
#define MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_PACKET_H_

#include <cstdint>
#include <span>

#include "modules/common_records.h"
#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

// Which part of a NAL unit, or of a VP8 frame, a packet holds.
enum NaluCompleteness {
  kNaluComplete,  // whole units
  kNaluStart,
  kNaluIncomplete,  // neither beginning nor end
  kNaluEnd,
};

struct VCMPacket {
  VCMPacket(std::span<const uint8_t> data, const ReceivedRtpHeader& header);

  bool HasMedia() const { return frame_type != kFrameEmpty; }

  uint8_t payload_type;
  uint32_t timestamp;
  uint16_t sequence_number;
  std::span<const uint8_t> payload;  // the caller's; may be empty although the packet has media
  bool marker;
  FrameType frame_type;
  bool first_packet;
  NaluCompleteness completeness;
  RTPVideoHeader video;
  int64_t ntp_time_ms;
};

// Refers to bytes that belong to whoever made it.
struct VCMEncodedFrame {
  EncodedImage image;
  int64_t render_time_ms = -1;
  uint8_t payload_type = 0;
  bool missing_frame = false;  // does not continue what was decoded before
  CodecSpecificInfo codec_info;
};

// A frame's information grows with each of its packets.
void UpdateCodecInfo(const RTPVideoHeader& video, CodecSpecificInfo* info);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_PACKET_H_
