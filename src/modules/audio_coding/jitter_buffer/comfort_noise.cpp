// Takes in one received description of the background.
#include "modules/audio_coding/jitter_buffer/comfort_noise.h"

#include "modules/audio_coding/codecs/cng/cng.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"

namespace OrvanRTC {

// The packet is owned here and goes away on return, whatever the result.
int ComfortNoise::UpdateParameters(std::unique_ptr<Packet> packet) {
  const uint8_t payload_type = packet->header.payloadType;
  AudioDecoder* const decoder = decoder_database_->GetDecoder(payload_type);
  if (decoder == nullptr || decoder->cng_state() == nullptr) return kUnknownPayloadType;
  // Made active before the payload is parsed, so this decoder stays the active one even when
  // Cng_UpdateSid fails.
  decoder_database_->SetActiveCngDecoder(payload_type);
  CngDecoder* const state = decoder->cng_state();
  if (Cng_UpdateSid(state, packet->payload.get(), packet->payload_length) != 0) {
    // Kept for the caller, whose return value says just kInternalError.
    internal_error_code_ = Cng_DecoderError(state);
    return kInternalError;
  }
  return kOK;
}

}  // namespace OrvanRTC
