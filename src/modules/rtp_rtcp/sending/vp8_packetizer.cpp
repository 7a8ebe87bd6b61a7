/*
 * Splits one VP8 frame. The constructor fixes the number of packets, and each NextPacket call
 * writes a descriptor and the next share of the bytes, then moves position_ and packets_remaining_
 * on. The optional descriptor fields repeat in every packet; only the start bit differs, which the
 * first packet alone carries.
 */
#include "modules/rtp_rtcp/sending/vp8_packetizer.h"

#include "common/byte_order.h"

namespace OrvanRTC {

Vp8Packetizer::Vp8Packetizer(std::span<const uint8_t> frame, const VP8PacketInfo& info,
                             size_t maximum_payload_length)
    : frame_(frame), info_(info) {
  const size_t descriptor_length = 1 + PayloadDescriptorExtraLength();
  if (frame.empty() || maximum_payload_length <= descriptor_length) return;
  room_ = maximum_payload_length - descriptor_length;
  // Also when the frame would just fit into one packet less.
  packets_remaining_ = static_cast<int32_t>(frame.size() / room_ + 1);
}

size_t Vp8Packetizer::NextPacket(std::span<uint8_t> buffer) {
  if (packets_remaining_ == 0) return 0;
  const size_t extra_length = PayloadDescriptorExtraLength();
  BigEndianWriter writer(buffer);
  writer.Write8(static_cast<uint8_t>((extra_length > 0 ? 0x80 : 0) |
                                     (info_.nonReference ? 0x20 : 0) |
                                     (position_ == 0 ? 0x10 : 0)));
  if (extra_length > 0) {
    writer.Write8(static_cast<uint8_t>((HasPictureId() ? 0x80 : 0) | (HasTl0PicIdx() ? 0x40 : 0) |
                                       (HasTemporalIdx() ? 0x20 : 0) | (HasKeyIdx() ? 0x10 : 0)));
  }
  if (HasPictureId()) {
    if (info_.pictureId < 128) {
      writer.Write8(static_cast<uint8_t>(info_.pictureId));
    } else {
      // The top bit marks the two-byte form: 300 goes out as 0x812C, while 100 takes the single
      // byte 0x64.
      writer.Write16(static_cast<uint16_t>(info_.pictureId | 0x8000));
    }
  }
  if (HasTl0PicIdx()) writer.Write8(static_cast<uint8_t>(info_.tl0PicIdx));
  if (HasTemporalIdx() || HasKeyIdx()) {
    uint8_t layer_and_key = 0;
    if (HasTemporalIdx()) {
      layer_and_key |= static_cast<uint8_t>(info_.temporalIdx << 6 | (info_.layerSync ? 0x20 : 0));
    }
    if (HasKeyIdx()) layer_and_key |= info_.keyIdx & 0x1F;
    writer.Write8(layer_and_key);
  }
  // Shares the remaining bytes among the remaining packets, rounded to the nearest: 10 bytes with
  // room for 4 make 3 packets of 3, 4 and 3.
  const size_t length = (frame_.size() - position_ + static_cast<size_t>(packets_remaining_) / 2) /
                        static_cast<size_t>(packets_remaining_);
  writer.WriteBytes(frame_.subspan(position_, length));
  // The position has not moved yet, so a call with a larger buffer writes this same packet.
  if (writer.Failed()) return 0;
  position_ += length;
  --packets_remaining_;
  return writer.Position();
}

size_t Vp8Packetizer::PayloadDescriptorExtraLength() const {
  const size_t length = (HasPictureId() ? (info_.pictureId < 128 ? 1 : 2) : 0) +
                        (HasTl0PicIdx() ? 1 : 0) + (HasTemporalIdx() || HasKeyIdx() ? 1 : 0);
  return length == 0 ? 0 : length + 1;
}

}  // namespace OrvanRTC
