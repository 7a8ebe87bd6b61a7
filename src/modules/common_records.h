// Records that several modules hand to each other: codec settings, RTP headers and the parts of a
// payload.
#ifndef MODULES_COMMON_RECORDS_H_
#define MODULES_COMMON_RECORDS_H_

#include <algorithm>
#include <cstdint>
#include <vector>

#include "common_video/video_packet.h"

namespace OrvanRTC {

constexpr int kPayloadNameSize = 32;

// One audio codec setting.
struct CodecInst {
  int32_t pltype = -1;
  char plname[kPayloadNameSize] = {};  // compared without regard to case
  int32_t plfreq = 0;                  // Hz
  int32_t pacsize = 0;                 // samples in a packet
  int32_t channels = 0;
  int32_t rate = 0;  // bit/s
};
static_assert(sizeof(CodecInst) == 52);

// Where the parts of a redundant or two-stream payload lie; part 0 is the primary one.
struct FragmentationHeader {
  uint16_t fragmentationVectorSize = 0;
  std::vector<uint32_t> fragmentationOffset;    // bytes from the payload's start
  std::vector<uint32_t> fragmentationLength;    // bytes
  std::vector<uint16_t> fragmentationTimeDiff;  // samples behind the packet's timestamp
  std::vector<uint8_t> fragmentationPlType;

  // Keeps what is there; a smaller size changes nothing.
  void EnsureSize(uint16_t size) {
    if (size <= fragmentationVectorSize) return;
    fragmentationOffset.resize(size);
    fragmentationLength.resize(size);
    fragmentationTimeDiff.resize(size);
    fragmentationPlType.resize(size);
    fragmentationVectorSize = size;
  }

  void CopyFrom(const FragmentationHeader& other) { *this = other; }
};

constexpr int kRtpCsrcSize = 15;

struct RTPHeader {
  bool markerBit = false;
  uint8_t payloadType = 0;
  uint16_t sequenceNumber = 0;
  uint32_t timestamp = 0;
  uint32_t ssrc = 0;
  uint8_t numCSRCs = 0;
  uint32_t csrcs[kRtpCsrcSize] = {};
  uint8_t paddingLength = 0;     // bytes at the packet's end
  uint16_t headerLength = 0;     // bytes before the payload
  int32_t payloadFrequency = 0;  // Hz; never set by the parser
  int32_t transmissionTimeOffset = 0;
  uint32_t absoluteSendTime = 0;
  uint8_t videoRotation = 0;
};

// The header of one received payload.
struct ReceivedRtpHeader {
  RTPHeader header;
  uint8_t num_channels = 1;  // audio only; what follows is video only
  FrameType frame_type = kFrameEmpty;
  RTPVideoHeader video;
  int64_t arrival_time_ms = 0;  // video coding takes it for the frame's NTP time
};

}  // namespace OrvanRTC

#endif  // MODULES_COMMON_RECORDS_H_
