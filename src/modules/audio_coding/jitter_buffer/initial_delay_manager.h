// Holds playout back by a wished delay at the start of a stream, and asks for placeholders where
// packets are skipped or overdue, so that the timing goes on.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_INITIAL_DELAY_MANAGER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_INITIAL_DELAY_MANAGER_H_

#include <cstdint>

#include "modules/common_records.h"

namespace OrvanRTC {

class InitialDelayManager {
 public:
  enum PacketType {
    kUndefinedPacket = 0,
    kCngPacket = 1,
    kAvtPacket = 2,
    kAudioPacket = 3,
    kSyncPacket = 4,
  };

  // Sync packets to insert: the first has this header and receive timestamp; each further one has
  // the next sequence number, and both timestamps grow by timestamp_step.
  struct SyncStream {
    int num_sync_packets = 0;
    RTPHeader rtp_header;
    uint32_t receive_timestamp = 0;
    uint32_t timestamp_step = 0;
  };

  // More in one call would only overrun the packet buffer.
  static constexpr int kMaxSyncPackets = 150;

  InitialDelayManager(int initial_delay_ms, int late_packet_threshold)
      : initial_delay_ms_(initial_delay_ms), late_packet_threshold_(late_packet_threshold) {
    last_packet_.payloadType = kInvalidPayloadType;
  }

  // codec_payload_type: the codec's own; of a RED packet the type inside. Bit 7 is ignored. Another
  // codec than before counts as a new one, whatever new_codec says.
  void OnPacketReceived(const RTPHeader& rtp_header, uint8_t codec_payload_type,
                        uint32_t receive_timestamp, PacketType type, bool new_codec,
                        int sample_rate_hz, SyncStream* sync_stream);
  // timestamp_now: on the clock of the receive timestamps.
  void SyncPacketsForLateness(uint32_t timestamp_now, SyncStream* sync_stream);

  // False when the delay has been reached.
  bool PlayoutTimestamp(uint32_t* playout_timestamp) const;
  bool buffering() const { return buffering_; }
  void StopBuffering() { buffering_ = false; }
  bool PacketBuffered() const { return last_packet_type_ != kUndefinedPacket; }

 private:
  static constexpr uint8_t kInvalidPayloadType = 0xFF;

  void RecordPacket(const RTPHeader& rtp_header, uint32_t receive_timestamp, PacketType type);
  void UpdatePlayoutTimestamp(uint32_t timestamp, int sample_rate_hz);

  PacketType last_packet_type_ = kUndefinedPacket;
  RTPHeader last_packet_;
  uint32_t last_receive_timestamp_ = 0;
  uint32_t timestamp_step_ = 0;  // per packet, 0 until known
  uint8_t audio_payload_type_ = kInvalidPayloadType;
  const int initial_delay_ms_;
  uint64_t buffered_audio_ms_ = 0;
  bool buffering_ = true;
  uint32_t playout_timestamp_ = 0;
  const int late_packet_threshold_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_INITIAL_DELAY_MANAGER_H_
