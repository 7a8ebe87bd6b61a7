#include "modules/audio_coding/jitter_buffer/packet_buffer.h"

#include <algorithm>
#include <utility>

#include "modules/audio_coding/jitter_buffer/decoder_database.h"

namespace OrvanRTC {
namespace {

constexpr uint8_t kNone = DecoderDatabase::kNoPayloadType;

// The first packet that is not older than the timestamp.
PacketList::const_iterator FindAtOrAfter(const PacketList& list, uint32_t timestamp) {
  return std::find_if(list.begin(), list.end(), [timestamp](const auto& packet) {
    return static_cast<int32_t>(packet->header.timestamp - timestamp) >= 0;
  });
}

}  // namespace

int PacketBuffer::InsertPacket(std::unique_ptr<Packet> packet) {
  if (!packet || !packet->payload) return kInvalidPacket;
  int result = kOK;
  if (NumPacketsInBuffer() >= max_number_of_packets_) {
    Flush();
    result = kFlushed;
  }
  InsertInOrder(&buffer_, std::move(packet));
  return result;
}

int PacketBuffer::InsertPacketList(PacketList* packet_list, const DecoderDatabase& decoder_database,
                                   uint8_t* current_rtp_payload_type,
                                   uint8_t* current_cng_rtp_payload_type) {
  bool flushed = false;
  while (!packet_list->empty()) {
    const uint8_t payload_type = packet_list->front()->header.payloadType;
    if (!decoder_database.IsDtmf(payload_type)) {
      const bool cng = decoder_database.IsComfortNoise(payload_type);
      uint8_t* current = cng ? current_cng_rtp_payload_type : current_rtp_payload_type;
      uint8_t* other = cng ? current_rtp_payload_type : current_cng_rtp_payload_type;
      if (*current != kNone && *current != payload_type) {
        *other = kNone;
        Flush();
        flushed = true;
      }
      *current = payload_type;
    }
    const int result = InsertPacket(std::move(packet_list->front()));
    packet_list->pop_front();
    if (result == kFlushed) {
      flushed = true;
    } else if (result != kOK) {
      packet_list->clear();
      return result;
    }
  }
  return flushed ? kFlushed : kOK;
}

int PacketBuffer::NextTimestamp(uint32_t* next_timestamp) const {
  if (Empty()) return kBufferEmpty;
  if (!next_timestamp) return kInvalidPointer;
  *next_timestamp = buffer_.front()->header.timestamp;
  return kOK;
}

int PacketBuffer::TimestampSpan(uint32_t* newest, uint32_t* oldest) const {
  if (Empty()) return kBufferEmpty;
  if (!newest || !oldest) return kInvalidPointer;
  *newest = buffer_.back()->header.timestamp;
  *oldest = buffer_.front()->header.timestamp;
  return kOK;
}

int PacketBuffer::NextHigherTimestamp(uint32_t timestamp, uint32_t* next_timestamp) const {
  if (Empty()) return kBufferEmpty;
  if (!next_timestamp) return kInvalidPointer;
  const auto found = FindAtOrAfter(buffer_, timestamp);
  if (found == buffer_.end()) return kNotFound;
  *next_timestamp = (*found)->header.timestamp;
  return kOK;
}

const RTPHeader* PacketBuffer::NextRtpHeader() const {
  return Empty() ? nullptr : &buffer_.front()->header;
}

const RTPHeader* PacketBuffer::NewestRtpHeader() const {
  return Empty() ? nullptr : &buffer_.back()->header;
}

std::unique_ptr<Packet> PacketBuffer::GetNextPacket(int* discard_count) {
  return TakeFirst(&buffer_, discard_count);
}

std::unique_ptr<Packet> PacketBuffer::CopyPacketAtCursor(uint32_t step) {
  const auto found = FindAtOrAfter(buffer_, cursor_timestamp_);
  if (found == buffer_.end()) return nullptr;
  const Packet& source = **found;
  auto copy = std::make_unique<Packet>();
  copy->header.payloadType = source.header.payloadType;
  copy->header.timestamp = source.header.timestamp;
  if (!copy->SetPayload(source.payload.get(), source.payload_length)) return nullptr;
  cursor_timestamp_ = source.header.timestamp + step;
  return copy;
}

void PacketBuffer::ResetCursor() {
  cursor_timestamp_ = Empty() ? 0 : buffer_.front()->header.timestamp;
}

int PacketBuffer::DiscardNextPacket() {
  if (Empty()) return kBufferEmpty;
  buffer_.pop_front();
  return kOK;
}

int PacketBuffer::DiscardOldPackets(uint32_t timestamp_limit) {
  DeleteOlderThan(&buffer_, timestamp_limit);
  return kOK;
}

void PacketBuffer::DiscardArrivedBefore(int64_t limit_ms) {
  buffer_.remove_if([limit_ms](const auto& packet) { return packet->arrival_ms < limit_ms; });
}

int PacketBuffer::NumSamplesInBuffer(DecoderDatabase* decoder_database,
                                     int last_decoded_length) const {
  int num_samples = 0;
  int last_duration = last_decoded_length;
  for (const auto& packet : buffer_) {
    AudioDecoder* decoder = decoder_database->GetDecoder(packet->header.payloadType);
    if (decoder && !packet->sync_packet) {
      if (!packet->primary) continue;  // covers the time of a packet that is counted itself
      const int duration = decoder->PacketDuration(packet->payload.get(), packet->payload_length);
      if (duration >= 0) last_duration = duration;
    }
    num_samples += last_duration;
  }
  return num_samples;
}

void PacketBuffer::IncrementWaitingTimes(int increment) {
  for (auto& packet : buffer_) packet->waiting_time += increment;
}

void PacketBuffer::BufferStat(int* num_packets, int* max_num_packets) const {
  *num_packets = NumPacketsInBuffer();
  *max_num_packets = max_number_of_packets_;
}

}  // namespace OrvanRTC
