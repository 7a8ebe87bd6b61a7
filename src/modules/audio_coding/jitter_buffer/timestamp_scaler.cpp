#include "modules/audio_coding/jitter_buffer/timestamp_scaler.h"

#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

uint32_t ScaledDifference(uint32_t timestamp, uint32_t reference, int numerator, int denominator) {
  const int64_t difference = static_cast<int32_t>(timestamp - reference);
  return static_cast<uint32_t>(difference * numerator / denominator);
}

}  // namespace

uint32_t TimestampScaler::ToInternal(uint32_t external_timestamp, uint8_t rtp_payload_type) {
  const auto* info = decoder_database_.GetDecoderInfo(rtp_payload_type);
  if (!info) return external_timestamp;
  switch (info->codec_type) {
    case kDecoderG722:  // its RTP clock runs at 8 kHz
    case kDecoderG722_2ch:
      numerator_ = 2;
      denominator_ = 1;
      break;
    case kDecoderCNGswb48kHz:  // runs at 32 kHz
      numerator_ = 2;
      denominator_ = 3;
      break;
    case kDecoderAVT:
    case kDecoderCNGnb:
    case kDecoderCNGwb:
    case kDecoderCNGswb32kHz:
      break;
    default:
      numerator_ = 1;
      denominator_ = 1;
  }
  if (numerator_ == denominator_) return external_timestamp;
  if (!first_packet_received_) {
    external_ref_ = external_timestamp;
    internal_ref_ = external_timestamp;
    first_packet_received_ = true;
  }
  internal_ref_ += ScaledDifference(external_timestamp, external_ref_, numerator_, denominator_);
  external_ref_ = external_timestamp;
  ENGINE_LOG(kLogVerbose) << "Converting timestamp: " << external_timestamp << " -> "
                          << internal_ref_;
  return internal_ref_;
}

void TimestampScaler::ToInternal(PacketList* packet_list) {
  for (auto& packet : *packet_list) {
    packet->header.timestamp = ToInternal(packet->header.timestamp, packet->header.payloadType);
  }
}

uint32_t TimestampScaler::ToExternal(uint32_t internal_timestamp) const {
  if (!first_packet_received_ || numerator_ == denominator_) return internal_timestamp;
  return external_ref_ +
         ScaledDifference(internal_timestamp, internal_ref_, denominator_, numerator_);
}

}  // namespace OrvanRTC
