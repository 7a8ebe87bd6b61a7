/*
 * Splits a received video payload into its description, which goes to the header record, and the
 * frame's bytes, which stay in the caller's span. The codec chooses the layout: generic and H.264
 * payloads have one byte of flags in front, VP8 ones a descriptor of variable length. The span
 * moves on only past a descriptor that was read in full, but the record may be partly filled when
 * the result is false.
 */
#include "modules/rtp_rtcp/receiving/video_payload.h"

#include "common/byte_order.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleRtpRtcp};
constexpr int kLastPartition = 8;

bool ParseVP8(std::span<const uint8_t>* payload, ReceivedRtpHeader* header) {
  VP8PacketInfo& info = header->video.vp8;
  BigEndianReader reader(*payload);
  const uint8_t first = reader.Read8();
  info.nonReference = first & 0x20;
  info.beginningOfPartition = first & 0x10;
  info.partitionId = first & 0x0F;
  if (info.partitionId > kLastPartition) return false;
  if (first & 0x80) {
    const uint8_t present = reader.Read8();
    if (present & 0x80) {
      // The top bit chooses between 7 and 15 bits: 0x05 gives 5, while 0x81 0x02 gives 1 << 8 | 2,
      // that is 258.
      const uint8_t high = reader.Read8();
      info.pictureId =
          static_cast<int16_t>(high & 0x80 ? (high & 0x7F) << 8 | reader.Read8() : high);
    }
    if (present & 0x40) info.tl0PicIdx = reader.Read8();
    if (present & 0x30) {
      // Both fields share this byte, so it is there when either is announced.
      const uint8_t layer_and_key = reader.Read8();
      if (present & 0x20) {
        info.temporalIdx = layer_and_key >> 6;
        info.layerSync = layer_and_key & 0x20;
      }
      if (present & 0x10) info.keyIdx = layer_and_key & 0x1F;
    }
  }
  if (reader.Failed()) return false;
  if (reader.Remaining() == 0) {
    kTrace.Error("Error parsing VP8 payload descriptor; payload too short");
    return false;
  }
  *payload = payload->subspan(reader.Position());
  header->video.isFirstPacket = info.beginningOfPartition && info.partitionId == 0;
  const bool key_frame = header->video.isFirstPacket && !((*payload)[0] & 0x01);
  header->frame_type = key_frame ? kVideoFrameKey : kVideoFrameDelta;
  if (key_frame) {
    LittleEndianReader frame(*payload);
    // A key frame begins with three bytes of frame tag and three of start code; the sizes follow.
    frame.Skip(6);
    header->video.width = frame.Read16() & 0x3FFF;  // the other bits ask for scaling
    header->video.height = frame.Read16() & 0x3FFF;
    if (frame.Failed()) return false;
  }
  kTrace.Debug("Decoder: got a rtp video frame %d x %d", header->video.width, header->video.height);
  return true;
}

}  // namespace

bool ParseVideoPayload(RtpVideoCodecType codec, std::span<const uint8_t>* payload,
                       ReceivedRtpHeader* header) {
  switch (codec) {
    case kRtpVideoGeneric:
    case kRtpVideoH264: {
      const uint8_t generic_header = payload->front();
      header->frame_type = generic_header & 0x01 ? kVideoFrameKey : kVideoFrameDelta;
      header->video.isFirstPacket = generic_header & 0x02;
      *payload = payload->subspan(1);
      return true;
    }
    case kRtpVideoVP8:
      return ParseVP8(payload, header);
    default:
      return false;
  }
}

}  // namespace OrvanRTC
