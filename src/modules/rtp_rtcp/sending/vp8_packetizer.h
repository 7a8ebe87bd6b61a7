// Cuts a VP8 frame into RTP payloads of nearly equal size, each behind a payload descriptor.
#ifndef MODULES_RTP_RTCP_SENDING_VP8_PACKETIZER_H_
#define MODULES_RTP_RTCP_SENDING_VP8_PACKETIZER_H_

#include <cstddef>
#include <cstdint>
#include <span>

#include "common_video/video_packet.h"

namespace OrvanRTC {

// The frame counts as one partition. It must outlive the packetizer.
class Vp8Packetizer {
 public:
  Vp8Packetizer(std::span<const uint8_t> frame, const VP8PacketInfo& info,
                size_t maximum_payload_length);

  // 0 when the frame cannot be sent: it is empty, or a descriptor and a byte have no room.
  int32_t PacketsRemaining() const { return packets_remaining_; }
  // The payload's length; 0 when none is left or the buffer is too small.
  size_t NextPacket(std::span<uint8_t> buffer);

 private:
  size_t PayloadDescriptorExtraLength() const;  // behind the first byte
  bool HasPictureId() const { return info_.pictureId >= 0; }
  bool HasTl0PicIdx() const { return info_.tl0PicIdx >= 0; }
  bool HasTemporalIdx() const { return info_.temporalIdx != 255; }
  bool HasKeyIdx() const { return info_.keyIdx >= 0; }

  const std::span<const uint8_t> frame_;
  const VP8PacketInfo info_;
  size_t room_ = 0;  // for the frame's bytes in one packet
  size_t position_ = 0;
  int32_t packets_remaining_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_SENDING_VP8_PACKETIZER_H_
