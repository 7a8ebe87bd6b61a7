/*
 * Collects the packets of one frame in sequence order and keeps their payloads packed without gaps
 * in the caller's buffer. Each insertion finds the packet's place, shifts the bytes behind it and
 * then judges anew whether the frame is complete or decodable. The stored sizes are the only
 * record of where a payload lies, so the same buffer must come with each call until Reset.
 * MakeDecodable later closes up the bytes after cutting damaged parts.
 */
#include "modules/video_coding/main/jitter_buffer/session_info.h"

#include <algorithm>
#include <cstring>

#include "common/wrapping.h"

namespace OrvanRTC {

VCMSessionInfo::Inserted VCMSessionInfo::InsertPacket(const VCMPacket& packet, uint8_t* buffer,
                                                      VCMDecodeErrorMode error_mode,
                                                      const FrameData& frame_data) {
  const uint16_t number = packet.sequence_number;
  if (!packet.HasMedia()) {
    // An empty packet only widens the known range of numbers; it takes no entry and does not
    // affect completeness.
    NoteEmptyPacket(number);
    return Inserted::kYes;
  }
  if (packets_.size() == kMaxPackets) return Inserted::kFull;

  // Most packets belong at the end.
  size_t index = packets_.size();
  size_t bytes_behind = 0;
  // Searching from the back also adds up the bytes that have to move. With payloads of 100 and 50
  // and a new packet between them, 50 bytes lie behind and the new payload goes to offset 100.
  while (index > 0 && IsNewerSequenceNumber(packets_[index - 1].sequence_number, number)) {
    bytes_behind += packets_[--index].size;
  }
  const bool repeats = index > 0 && packets_[index - 1].sequence_number == number;
  // A repeat is welcome only when it brings bytes for an entry that had none; it then replaces
  // that entry.
  if (repeats && (packets_[index - 1].size > 0 || packet.payload.empty())) {
    return Inserted::kDuplicate;
  }
  // Nothing may come before the packet that says it is the first, nor after the one with the
  // marker.
  if (first_packet_ >= 0 && !repeats &&
      !IsNewerSequenceNumber(number, static_cast<uint16_t>(first_packet_))) {
    return Inserted::kOutOfBounds;
  }
  if (last_packet_ >= 0 && IsNewerSequenceNumber(number, static_cast<uint16_t>(last_packet_))) {
    return Inserted::kOutOfBounds;
  }
  if (packet.first_packet && first_packet_ < 0) {
    first_packet_ = number;
    if (frame_type_ != kVideoFrameKey) frame_type_ = packet.frame_type;
  }
  // One key packet makes the whole frame a key frame, whatever the first packet said.
  if (packet.frame_type == kVideoFrameKey) frame_type_ = kVideoFrameKey;
  if (packet.marker && last_packet_ < 0) last_packet_ = number;

  const size_t size = packet.payload.size();
  uint8_t* const place = buffer + (bytes_ - bytes_behind);
  if (size > 0) {
    // The old and new places overlap, so memcpy would not do here.
    std::memmove(place + size, place, bytes_behind);
    std::memcpy(place, packet.payload.data(), size);
    bytes_ += size;
  }
  const Packet entry = {number, packet.completeness, size, packet.video.codec == kRtpVideoVP8,
                        packet.video.vp8};
  if (repeats) {
    packets_[index - 1] = entry;
  } else {
    packets_.insert(packets_.begin() + static_cast<ptrdiff_t>(index), entry);
  }
  UpdateComplete();
  UpdateDecodable(error_mode, frame_data);
  return Inserted::kYes;
}

void VCMSessionInfo::NoteEmptyPacket(uint16_t sequence_number) {
  if (highest_empty_ < 0 ||
      IsNewerSequenceNumber(sequence_number, static_cast<uint16_t>(highest_empty_))) {
    highest_empty_ = sequence_number;
  }
  if (lowest_empty_ < 0 ||
      IsNewerSequenceNumber(static_cast<uint16_t>(lowest_empty_), sequence_number)) {
    lowest_empty_ = sequence_number;
  }
}

void VCMSessionInfo::UpdateComplete() {
  // Once complete, a frame stays so until Reset. Before that it needs both ends and no step other
  // than 1 between neighbours.
  if (complete_ || first_packet_ < 0 || last_packet_ < 0) return;
  complete_ =
      std::adjacent_find(
          packets_.begin(), packets_.end(), [](const Packet& packet, const Packet& next) {
            return SequenceNumberDifference(next.sequence_number, packet.sequence_number) != 1;
          }) == packets_.end();
}

void VCMSessionInfo::UpdateDecodable(VCMDecodeErrorMode error_mode, const FrameData& frame_data) {
  constexpr int32_t kShortRttMs = 100;  // a retransmission comes in time
  constexpr float kLow = 0.2f, kHigh = 0.8f;
  if (error_mode == kWithErrors) decodable_ = true;
  // Selective mode passes over frames for which a retransmission can still arrive in time, and key
  // frames, whose damage would carry on into the frames built on them.
  if (error_mode != kSelectiveErrors || complete_ || frame_data.rtt_ms < kShortRttMs ||
      frame_type_ == kVideoFrameKey || !HaveFirstPacket()) {
    return;
  }
  const auto packets = static_cast<float>(packets_.size());
  const float average = frame_data.average_packets_per_frame;
  // With an average of 10 packets, 9 or more are enough, and so are 2 or fewer; 3 to 8 are not.
  if (packets > kHigh * average || packets <= kLow * average) decodable_ = true;
}

// Drops a run that begins in the middle of a unit after a gap. If 3 is missing from a unit of
// packets 1 to 5, then 4 and 5 lose their bytes while 1 and 2 keep theirs.
void VCMSessionInfo::MakeDecodable(uint8_t* buffer) {
  size_t kept = 0, position = 0;  // bytes after and before
  const uint16_t* previous = nullptr;
  for (size_t i = 0; i < packets_.size();) {
    const NaluCompleteness completeness = packets_[i].completeness;
    const bool headless = completeness == kNaluIncomplete || completeness == kNaluEnd;
    const bool follows =
        previous && SequenceNumberDifference(packets_[i].sequence_number, *previous) == 1;
    const bool damaged = headless && !follows;
    const size_t end = damaged ? EndOfNalu(i) : i;
    for (; i <= end; ++i) {
      Packet& packet = packets_[i];
      const size_t size = packet.size;
      if (damaged) {
        packet.size = 0;
      } else if (size > 0) {
        // Kept bytes move down over the dropped ones; kept is at most position, so no unread
        // payload is overwritten.
        std::memmove(buffer + kept, buffer + position, size);
        kept += size;
      }
      position += size;
    }
    previous = &packets_[end].sequence_number;
  }
  bytes_ = kept;
}

// Gives the last packet to drop along with this one. A new start or a whole packet with bytes ends
// the run before it, an end packet is included, and without either the run reaches the last
// packet.
size_t VCMSessionInfo::EndOfNalu(size_t index) const {
  if (packets_[index].completeness == kNaluEnd || packets_[index].completeness == kNaluComplete) {
    return index;
  }
  for (; index + 1 < packets_.size(); ++index) {
    const Packet& next = packets_[index + 1];
    if (next.completeness == kNaluStart || (next.completeness == kNaluComplete && next.size > 0)) {
      return index;
    }
    if (next.completeness == kNaluEnd) return index + 1;
  }
  return index;
}

void VCMSessionInfo::Reset() {
  packets_.clear();
  complete_ = decodable_ = false;
  frame_type_ = kVideoFrameDelta;
  bytes_ = 0;
  lowest_empty_ = highest_empty_ = first_packet_ = last_packet_ = -1;
}

// Empty packets count here only while there are none with media, whereas the highest number takes
// both into account.
int32_t VCMSessionInfo::LowSequenceNumber() const {
  return packets_.empty() ? lowest_empty_ : packets_.front().sequence_number;
}

int32_t VCMSessionInfo::HighSequenceNumber() const {
  if (packets_.empty()) return highest_empty_;
  const uint16_t last = packets_.back().sequence_number;
  return highest_empty_ < 0 ? last
                            : LatestSequenceNumber(last, static_cast<uint16_t>(highest_empty_));
}

const VP8PacketInfo* VCMSessionInfo::FirstVP8() const {
  return packets_.empty() || !packets_.front().is_vp8 ? nullptr : &packets_.front().vp8;
}

int32_t VCMSessionInfo::PictureId() const { return FirstVP8() ? FirstVP8()->pictureId : -1; }

int32_t VCMSessionInfo::TemporalId() const {
  // 255 in the header stands for no index and becomes -1.
  return FirstVP8() && FirstVP8()->temporalIdx != 255 ? FirstVP8()->temporalIdx : -1;
}

int32_t VCMSessionInfo::Tl0PicId() const { return FirstVP8() ? FirstVP8()->tl0PicIdx : -1; }

bool VCMSessionInfo::LayerSync() const { return FirstVP8() && FirstVP8()->layerSync; }

}  // namespace OrvanRTC
