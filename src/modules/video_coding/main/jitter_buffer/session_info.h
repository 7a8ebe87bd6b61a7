// The packets of one frame in order: whether they are all there, and what to leave out when not.
#ifndef MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_SESSION_INFO_H_
#define MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_SESSION_INFO_H_

#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/video_coding/main/jitter_buffer/packet.h"

namespace OrvanRTC {

enum VCMDecodeErrorMode : int32_t {
  kNoErrors = 0,         // only whole frames are decoded
  kSelectiveErrors = 1,  // also those of which nearly all or hardly anything came
  kWithErrors = 2,       // all
};

// What the jitter buffer knows of its stream.
struct FrameData {
  int32_t rtt_ms;
  float average_packets_per_frame;
};

// Knows the sizes of the payloads, which lie one behind the other in a buffer of the caller's.
class VCMSessionInfo {
 public:
  enum class Inserted { kYes, kFull, kDuplicate, kOutOfBounds };

  static constexpr size_t kMaxPackets = 800;

  // The buffer must have room for the packet's payload behind what it holds.
  Inserted InsertPacket(const VCMPacket& packet, uint8_t* buffer, VCMDecodeErrorMode error_mode,
                        const FrameData& frame_data);
  // Takes out what belongs to NAL units that are not whole. The packets stay, with size 0.
  void MakeDecodable(uint8_t* buffer);
  void Reset();

  bool complete() const { return complete_; }
  bool decodable() const { return decodable_; }
  FrameType frame_type() const { return frame_type_; }
  size_t bytes() const { return bytes_; }
  size_t num_packets() const { return packets_.size(); }
  bool HaveFirstPacket() const { return !packets_.empty() && first_packet_ >= 0; }
  int32_t LowSequenceNumber() const;   // -1: none
  int32_t HighSequenceNumber() const;  // -1: none

  // Of the first packet, when it is of VP8; -1 without.
  int32_t PictureId() const;
  int32_t TemporalId() const;
  int32_t Tl0PicId() const;
  bool LayerSync() const;

 private:
  struct Packet {
    uint16_t sequence_number;
    NaluCompleteness completeness;
    size_t size;
    bool is_vp8;
    VP8PacketInfo vp8;
  };

  void NoteEmptyPacket(uint16_t sequence_number);
  void UpdateComplete();
  void UpdateDecodable(VCMDecodeErrorMode error_mode, const FrameData& frame_data);
  size_t EndOfNalu(size_t index) const;
  const VP8PacketInfo* FirstVP8() const;

  bool complete_ = false;
  bool decodable_ = false;
  FrameType frame_type_ = kVideoFrameDelta;
  size_t bytes_ = 0;
  std::vector<Packet> packets_;  // oldest first
  // Sequence numbers; -1: none.
  int32_t lowest_empty_ = -1;
  int32_t highest_empty_ = -1;
  int32_t first_packet_ = -1;  // the one that says that it is the first
  int32_t last_packet_ = -1;   // the one with the marker
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_SESSION_INFO_H_
