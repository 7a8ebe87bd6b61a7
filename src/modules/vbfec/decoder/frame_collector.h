// Puts received packets together to frames and releases these in the order of their numbers.
#ifndef MODULES_VBFEC_DECODER_FRAME_COLLECTOR_H_
#define MODULES_VBFEC_DECODER_FRAME_COLLECTOR_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <vector>

#include "modules/vbfec/encoder/fec_packet.h"
#include "modules/vbfec/encoder/multiply_add.h"

namespace OrvanRTC {

// Peers send up to 1384 bytes.
constexpr size_t kMaxReceivedPacket = 1500;

// A packet with room to compute whole blocks of its payload.
using PacketBuffer = std::array<uint8_t, kMaxReceivedPacket + kGaloisBlock>;

struct ReceivedFrame {
  int32_t number = 0;
  uint32_t ssrc = 0;
  uint32_t timestamp = 0;
  int n = 0;  // data packets
  int g = 0;  // parity packets
  size_t packet_length = 0;
  uint16_t first_sequence_number = 0;  // of packet 0
  int32_t payload_type = 0;
  bool is_first = false;      // a key frame, as the caller says
  int64_t completed_ms = -1;  // -1: not complete
  int received = 0;
  std::vector<std::unique_ptr<PacketBuffer>> packets;  // by index; null when missing

  int last_index = -1;  // of the packet that came last
  int64_t last_ms = 0;  // when
  // Of the packets that came right behind the one before them. What lies between two others may
  // have been lost by chance, or in a full queue.
  int64_t passed_bytes = 0, passed_ms = 0;

  // How fast it came; 0: not known.
  uint32_t Kbps() const {
    return passed_ms > 0 ? static_cast<uint32_t>(8 * passed_bytes / passed_ms) : 0;
  }
  bool IsComplete() const { return received >= n; }
  size_t MemoryBytes() const { return received * sizeof(PacketBuffer); }
};

// Joins the data packets, repaired where some are missing. The frame is complete; `output` has room
// for 255 of the longest packets. The number of bytes.
size_t JoinPackets(const ReceivedFrame& frame, std::span<uint8_t> output);

class FrameCollector {
 public:
  enum class Added { kRefused, kNothingNew, kPacket, kFrameCompleted };

  void Reset();

  // The frame released last; -1: none.
  int32_t LastReleased() const { return last_released_; }
  // Of that frame.
  uint32_t LastTimestamp() const { return last_timestamp_; }
  uint32_t LastSsrc() const { return last_ssrc_; }

  // For frames after the last released one. A packet that does not fit the others of its frame is
  // refused.
  Added Add(const FecPacketInfo& info, std::span<const uint8_t> packet, int32_t payload_type,
            bool first_frame, int64_t now_ms);

  // That have begun and aren't released.
  size_t Frames() const { return frames_.size(); }

  // Whether the packet's frame is the newest of those that have begun.
  bool IsNewest(const FecPacketInfo& info) const;

  // Whether a frame of this number or a later one has begun, though it is older: its sender has
  // begun anew since.
  bool HasOlderAhead(const FecPacketInfo& info) const;

  // The next frame, or null. Missing frames are skipped when a later one has waited for them.
  std::unique_ptr<ReceivedFrame> TakeNext(int64_t now_ms);

  // The newest frame that has begun, if it is a key frame of which packets are missing, or null.
  const ReceivedFrame* UnfinishedKeyFrame() const;

  // A complete frame waits for others.
  bool HasCompleteFrame() const;

  // Keeps the packets' memory for later ones.
  void Recycle(std::unique_ptr<ReceivedFrame> frame);

 private:
  std::list<std::unique_ptr<ReceivedFrame>> frames_;  // by number
  std::vector<std::unique_ptr<PacketBuffer>> free_buffers_;
  int32_t last_released_ = -1;
  uint32_t last_timestamp_ = 0;
  uint32_t last_ssrc_ = 0;
  // Since when complete frames have been waiting behind a missing one.
  bool gap_ = false;
  int64_t gap_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECODER_FRAME_COLLECTOR_H_
