/*
 * Tracks the headers of arriving packets to hold playout back until enough audio has come in, and
 * works out placeholders for sequence numbers that are skipped or overdue. OnPacketReceived deals
 * with gaps between two packets, SyncPacketsForLateness with silence on the receive clock. Both
 * measure from the same record of the last packet and share the timestamp step learned from
 * consecutive packets. Placeholders are merely described in the SyncStream; inserting them is up
 * to the caller. While buffering, the playout timestamp trails the newest packet by the initial
 * delay.
 */
#include "modules/audio_coding/jitter_buffer/initial_delay_manager.h"

#include "common/wrapping.h"

#include <algorithm>

namespace OrvanRTC {

void InitialDelayManager::OnPacketReceived(const RTPHeader& rtp_header, uint8_t codec_payload_type,
                                           uint32_t receive_timestamp, PacketType type,
                                           bool new_codec, int sample_rate_hz,
                                           SyncStream* sync_stream) {
  sync_stream->num_sync_packets = 0;
  const uint16_t last_number = last_packet_.sequenceNumber;
  // A late or repeated packet must not move the record back, or the next gap would be measured
  // from the wrong place.
  if (type == kAvtPacket || (last_packet_type_ != kUndefinedPacket &&
                             !IsNewerSequenceNumber(rtp_header.sequenceNumber, last_number))) {
    return;
  }

  codec_payload_type &= 0x7F;
  // With bit 7 cleared no type equals kInvalidPayloadType, so the first audio packet after a start
  // with comfort noise counts as a new codec and buffering begins again.
  if (type == kAudioPacket && codec_payload_type != audio_payload_type_) new_codec = true;
  if (new_codec || last_packet_.payloadType == kInvalidPayloadType) {
    timestamp_step_ = 0;
    audio_payload_type_ = type == kAudioPacket ? codec_payload_type : kInvalidPayloadType;
    RecordPacket(rtp_header, receive_timestamp, type);
    buffered_audio_ms_ = 0;
    buffering_ = true;
    UpdatePlayoutTimestamp(rtp_header.timestamp, sample_rate_hz);
    return;
  }

  const uint32_t timestamp_increase =
      last_packet_type_ == kUndefinedPacket ? 0 : rtp_header.timestamp - last_packet_.timestamp;
  if (buffering_) {
    // 160 samples at 8000 Hz add 20 ms. The first packet adds nothing, so a delay of 60 ms is
    // reached with the fourth.
    buffered_audio_ms_ += uint64_t{timestamp_increase} * 1000 / sample_rate_hz;
    UpdatePlayoutTimestamp(rtp_header.timestamp, sample_rate_hz);
    buffering_ = buffered_audio_ms_ < static_cast<uint64_t>(initial_delay_ms_);
  }

  if (rtp_header.sequenceNumber == last_number + 1) {
    if (last_packet_type_ == kAudioPacket) timestamp_step_ = timestamp_increase;
    RecordPacket(rtp_header, receive_timestamp, type);
    return;
  }

  // A gap. One sequence number at each end stays free, unless a sync packet stands there.
  const uint16_t packet_gap = rtp_header.sequenceNumber - last_number - 1;
  // If 15 follows audio packet 10, the gap is 4 and the room 2: the lead is 3 steps and the
  // placeholders get 12 and 13.
  const int room = last_packet_type_ == kSyncPacket ? packet_gap - 1 : packet_gap - 2;
  if (room > 0 && audio_payload_type_ != kInvalidPayloadType) {
    if (timestamp_step_ == 0) timestamp_step_ = timestamp_increase / (packet_gap + 1);
    const int count = std::min(room, kMaxSyncPackets);
    const uint32_t lead = timestamp_step_ * (count + 1);
    sync_stream->num_sync_packets = count;
    sync_stream->timestamp_step = timestamp_step_;
    sync_stream->rtp_header = rtp_header;
    sync_stream->rtp_header.payloadType = audio_payload_type_;
    sync_stream->rtp_header.sequenceNumber -= static_cast<uint16_t>(count + 1);
    sync_stream->rtp_header.timestamp -= lead;
    sync_stream->receive_timestamp = receive_timestamp - lead;
  }
  RecordPacket(rtp_header, receive_timestamp, type);
}

void InitialDelayManager::SyncPacketsForLateness(uint32_t timestamp_now, SyncStream* sync_stream) {
  sync_stream->num_sync_packets = 0;
  // The step is the divisor below, so 0 has to leave here.
  if (timestamp_step_ == 0 || last_packet_type_ == kCngPacket ||
      last_packet_type_ == kUndefinedPacket || audio_payload_type_ == kInvalidPayloadType) {
    return;
  }
  const int32_t elapsed = static_cast<int32_t>(timestamp_now - last_receive_timestamp_);
  if (elapsed < 0) return;
  const int64_t periods = elapsed / static_cast<int64_t>(timestamp_step_);
  if (periods < late_packet_threshold_) return;
  // Room for one packet that may still come, unless placeholders already follow each other.
  const int offset = last_packet_type_ == kSyncPacket ? 1 : 2;
  // With audio packet 100 last, a step of 160 and 800 samples elapsed there are 5 periods: 4
  // placeholders, 102 to 105, while 101 stays free.
  const int late = static_cast<int>(std::min<int64_t>(periods - (offset - 1), kMaxSyncPackets));
  if (late <= 0) return;

  sync_stream->num_sync_packets = late;
  sync_stream->timestamp_step = timestamp_step_;
  sync_stream->rtp_header = last_packet_;
  sync_stream->rtp_header.payloadType = audio_payload_type_;
  sync_stream->rtp_header.sequenceNumber += static_cast<uint16_t>(offset);
  sync_stream->rtp_header.timestamp += offset * timestamp_step_;
  sync_stream->receive_timestamp = last_receive_timestamp_ + offset * timestamp_step_;

  // The caller inserts all of them.
  const int inserted = late + offset - 1;
  // The record moves on to the last placeholder. The next call counts lateness from there, and
  // OnPacketReceived ignores real packets up to that number.
  last_packet_.sequenceNumber += static_cast<uint16_t>(inserted);
  last_packet_.timestamp += inserted * timestamp_step_;
  last_packet_.payloadType = audio_payload_type_;
  last_receive_timestamp_ += inserted * timestamp_step_;
  last_packet_type_ = kSyncPacket;
}

bool InitialDelayManager::PlayoutTimestamp(uint32_t* playout_timestamp) const {
  if (!buffering_) return false;
  *playout_timestamp = playout_timestamp_;
  return true;
}

void InitialDelayManager::RecordPacket(const RTPHeader& rtp_header, uint32_t receive_timestamp,
                                       PacketType type) {
  last_receive_timestamp_ = receive_timestamp;
  last_packet_type_ = type;
  last_packet_ = rtp_header;
}

void InitialDelayManager::UpdatePlayoutTimestamp(uint32_t timestamp, int sample_rate_hz) {
  // 60 ms at 8000 Hz are 480 samples. The unsigned subtraction wraps just as RTP timestamps do.
  const int64_t delay_samples = static_cast<int64_t>(initial_delay_ms_) * sample_rate_hz / 1000;
  playout_timestamp_ = timestamp - static_cast<uint32_t>(delay_samples);
}

}  // namespace OrvanRTC
