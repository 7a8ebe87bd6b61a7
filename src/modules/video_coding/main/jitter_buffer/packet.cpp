/*
 * Turns a received RTP header into what the jitter buffer works with. Each packet is first classed
 * by the part of a unit it holds, which later decides what can be cut from a damaged frame. The
 * codec details of a frame are then gathered packet by packet, and absent values leave earlier
 * ones standing.
 */
#include "modules/video_coding/main/jitter_buffer/packet.h"

namespace OrvanRTC {
namespace {

NaluCompleteness CompletenessOf(const ReceivedRtpHeader& header) {
  const RTPVideoHeader& video = header.video;
  const bool marker = header.header.markerBit;
  switch (video.codec) {
    case kRtpVideoVP8:
      if (video.isFirstPacket) return marker ? kNaluComplete : kNaluStart;
      return marker ? kNaluEnd : kNaluIncomplete;
    case kRtpVideoH264:
      if (video.h264.singleNalUnit) return kNaluComplete;
      if (video.isFirstPacket) return kNaluStart;  // marked or not
      return marker ? kNaluEnd : kNaluIncomplete;
    // Other codecs show no unit borders here, so their packets count as whole and are not cut out
    // for a missing neighbour.
    default:
      return kNaluComplete;
  }
}

}  // namespace

VCMPacket::VCMPacket(std::span<const uint8_t> data, const ReceivedRtpHeader& header)
    : payload_type(header.header.payloadType),
      timestamp(header.header.timestamp),
      sequence_number(header.header.sequenceNumber),
      payload(data),
      marker(header.header.markerBit),
      frame_type(header.frame_type),
      first_packet(header.video.isFirstPacket),
      completeness(CompletenessOf(header)),
      video(header.video),
      ntp_time_ms(header.arrival_time_ms) {}

void UpdateCodecInfo(const RTPVideoHeader& video, CodecSpecificInfo* info) {
  switch (video.codec) {
    case kRtpVideoVP8: {
      // Starts afresh only when the codec changes, so that values from earlier packets of the
      // frame survive.
      if (info->codec_type != kVideoCodecVP8) {
        info->codec_type = kVideoCodecVP8;
        info->vp8 = {};
        info->vp8.temporal_index = 0;
      }
      CodecSpecificInfoVP8& vp8 = info->vp8;
      vp8.non_reference = video.vp8.nonReference;
      if (video.vp8.pictureId != -1) vp8.picture_id = video.vp8.pictureId;
      // 255 means that the packet carries no temporal index, and then its sync flag is not taken
      // either.
      if (video.vp8.temporalIdx != 255) {
        vp8.temporal_index = video.vp8.temporalIdx;
        vp8.layer_sync = video.vp8.layerSync;
      }
      if (video.vp8.keyIdx != -1) vp8.key_index = static_cast<int8_t>(video.vp8.keyIdx);
      break;
    }
    case kRtpVideoH264:
      info->codec_type = kVideoCodecH264;
      info->h264 = video.h264;
      break;
    default:
      info->codec_type = kVideoCodecUnknown;
  }
}

}  // namespace OrvanRTC
