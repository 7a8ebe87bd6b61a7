// Translates between RTP timestamps and the jitter buffer's own, which count output samples.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_TIMESTAMP_SCALER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_TIMESTAMP_SCALER_H_

#include <cstdint>

#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {

class DecoderDatabase;

class TimestampScaler {
 public:
  explicit TimestampScaler(const DecoderDatabase& decoder_database)
      : decoder_database_(decoder_database) {}

  void Reset() { first_packet_received_ = false; }
  // Telephone events and comfort noise follow the codec that came before them.
  uint32_t ToInternal(uint32_t external_timestamp, uint8_t rtp_payload_type);
  void ToInternal(PacketList* packet_list);
  uint32_t ToExternal(uint32_t internal_timestamp) const;

 private:
  const DecoderDatabase& decoder_database_;
  bool first_packet_received_ = false;
  int numerator_ = 1;
  int denominator_ = 1;
  uint32_t external_ref_ = 0;
  uint32_t internal_ref_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_TIMESTAMP_SCALER_H_
