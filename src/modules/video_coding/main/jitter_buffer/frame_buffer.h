// One frame that is being put together from its packets.
#ifndef MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_FRAME_BUFFER_H_
#define MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_FRAME_BUFFER_H_

#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/video_coding/main/jitter_buffer/session_info.h"

namespace OrvanRTC {

enum VCMFrameBufferState {
  kStateEmpty,  // no packet with media yet
  kStateIncomplete,
  kStateComplete,
  kStateDecodable,  // incomplete, but the error mode lets it through
};

// Results of frame buffers and of the jitter buffer.
enum VCMFrameBufferResult : int32_t {
  kOutOfBoundsPacket = -7,  // before the frame's first packet or behind its last one
  kOldPacket = -5,
  kGeneralError = -4,
  kFlushIndicator = -3,
  kTimeStampError = -2,
  kSizeError = -1,
  kNoError = 0,  // an empty packet
  kIncomplete = 1,
  kCompleteSession = 3,
  kDecodableSession = 4,
  kDuplicatePacket = 5,
};

class VCMFrameBuffer {
 public:
  VCMFrameBuffer() { Reset(); }
  // Its frame refers to bytes of its own.
  VCMFrameBuffer(const VCMFrameBuffer& other) { *this = other; }
  VCMFrameBuffer& operator=(const VCMFrameBuffer& other);

  VCMFrameBufferResult InsertPacket(const VCMPacket& packet, int64_t now_ms,
                                    VCMDecodeErrorMode error_mode, const FrameData& frame_data);
  // Leaves what a decoder can use in frame().
  void PrepareForDecode(bool continuous);
  // Keeps the memory for the next frame, unless it is a lot.
  void Reset();
  void FreeMemory() { std::vector<uint8_t>().swap(buffer_); }

  VCMEncodedFrame& frame() { return frame_; }
  const VCMEncodedFrame& frame() const { return frame_; }
  const VCMSessionInfo& session() const { return session_; }
  uint32_t Timestamp() const { return frame_.image.timestamp; }
  size_t Length() const { return session_.bytes(); }
  size_t MemoryBytes() const { return buffer_.capacity(); }

  VCMFrameBufferState GetState() const { return state_; }
  bool IsComplete() const { return state_ == kStateComplete; }
  bool IsKeyFrame() const { return session_.frame_type() == kVideoFrameKey; }
  bool IsRetransmitted() const { return nack_count_ > 0; }
  void IncrementNackCount() { ++nack_count_; }
  int64_t LatestPacketTimeMs() const { return latest_packet_ms_; }  // -1: none

 private:
  VCMEncodedFrame frame_;
  VCMSessionInfo session_;
  std::vector<uint8_t> buffer_;
  VCMFrameBufferState state_ = kStateEmpty;
  uint16_t nack_count_ = 0;  // packets that came after they had been missing
  int64_t latest_packet_ms_ = -1;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_FRAME_BUFFER_H_
