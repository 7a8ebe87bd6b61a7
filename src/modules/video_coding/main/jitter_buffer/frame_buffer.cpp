/*
 * Puts the payloads of one frame's packets into a single growing byte buffer and tracks how far
 * the frame has come. InsertPacket checks timestamp and size, makes room, lets the session place
 * the bytes and derives the state from what the session then reports. PrepareForDecode points the
 * image at the buffer, and Reset readies the object for another frame.
 */
#include "modules/video_coding/main/jitter_buffer/frame_buffer.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMaxBytes = 4000000;
constexpr size_t kStepBytes = 30000;
constexpr size_t kKeptBytes = 1 << 20;

}  // namespace

VCMFrameBuffer& VCMFrameBuffer::operator=(const VCMFrameBuffer& other) {
  frame_ = other.frame_;
  session_ = other.session_;
  buffer_ = other.buffer_;
  state_ = other.state_;
  nack_count_ = other.nack_count_;
  latest_packet_ms_ = other.latest_packet_ms_;
  // The copied view would still refer to the other object's bytes.
  frame_.image.data = {};  // set anew when it is decoded
  return *this;
}

VCMFrameBufferResult VCMFrameBuffer::InsertPacket(const VCMPacket& packet, int64_t now_ms,
                                                  VCMDecodeErrorMode error_mode,
                                                  const FrameData& frame_data) {
  // A timestamp of 0 counts as not set yet.
  if (Timestamp() != 0 && Timestamp() != packet.timestamp) return kTimeStampError;
  const size_t size = packet.payload.size();
  if (size > kMaxBytes || buffer_.size() + size > kMaxBytes) return kSizeError;
  const size_t needed = Length() + size;
  if (needed >= buffer_.size()) {
    // The rounded need is added to the present size: with 30000 bytes allocated, 29000 used and
    // 1200 arriving, needed is 30200, steps is 2 and the new size 90000.
    const size_t steps = (needed + kStepBytes - 1) / kStepBytes;
    const size_t new_size = buffer_.size() + kStepBytes * steps;
    if (new_size > kMaxBytes) return kSizeError;
    buffer_.resize(new_size);
  }

  if (!packet.payload.empty()) frame_.payload_type = packet.payload_type;
  if (state_ == kStateEmpty) {
    frame_.image.timestamp = packet.timestamp;
    frame_.image.ntp_time_ms = packet.ntp_time_ms;
    if (packet.HasMedia()) state_ = kStateIncomplete;
  }
  if (packet.video.width > 0 && packet.video.height > 0) {
    frame_.image.encoded_width = packet.video.width;
    frame_.image.encoded_height = packet.video.height;
  }
  UpdateCodecInfo(packet.video, &frame_.codec_info);
  switch (session_.InsertPacket(packet, buffer_.data(), error_mode, frame_data)) {
    case VCMSessionInfo::Inserted::kFull:
      return kSizeError;
    case VCMSessionInfo::Inserted::kDuplicate:
      return kDuplicatePacket;
    case VCMSessionInfo::Inserted::kOutOfBounds:
      return kOutOfBoundsPacket;
    case VCMSessionInfo::Inserted::kYes:
      break;
  }
  latest_packet_ms_ = now_ms;
  // Asked first, so that a frame that is both complete and decodable counts as complete.
  if (session_.complete()) {
    state_ = kStateComplete;
    return kCompleteSession;
  }
  if (session_.decodable()) {
    state_ = kStateDecodable;
    return kDecodableSession;
  }
  return kIncomplete;
}

void VCMFrameBuffer::PrepareForDecode(bool continuous) {
  session_.MakeDecodable(buffer_.data());
  // Taken after MakeDecodable, so that it has the length the session reports from then on.
  frame_.image.data = {buffer_.data(), Length()};
  frame_.image.frame_type = ToEncoderFrameType(session_.frame_type());
  frame_.image.complete_frame = session_.complete();
  frame_.missing_frame = !continuous;
}

void VCMFrameBuffer::Reset() {
  frame_ = {};
  session_.Reset();
  state_ = kStateEmpty;
  nack_count_ = 0;
  latest_packet_ms_ = -1;
  if (MemoryBytes() > kKeptBytes) FreeMemory();
}

}  // namespace OrvanRTC
