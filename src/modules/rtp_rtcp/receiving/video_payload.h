// Reads what stands in front of a frame's bytes in a standard RTP video packet.
#ifndef MODULES_RTP_RTCP_RECEIVING_VIDEO_PAYLOAD_H_
#define MODULES_RTP_RTCP_RECEIVING_VIDEO_PAYLOAD_H_

#include <cstdint>
#include <span>

#include "common_video/video_packet.h"
#include "modules/common_records.h"

namespace OrvanRTC {

// Fills frame type and video header, and leaves the frame's bytes in `payload`. False: no such
// payload. `payload` is not empty and has no padding.
bool ParseVideoPayload(RtpVideoCodecType codec, std::span<const uint8_t>* payload,
                       ReceivedRtpHeader* header);

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RECEIVING_VIDEO_PAYLOAD_H_
