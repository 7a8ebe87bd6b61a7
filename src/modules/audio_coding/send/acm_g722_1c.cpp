/*
 * Wraps one G.722.1 Annex C encoder that is created, then set to the bit rate of the codec's table
 * row, then fed half a frame of queued samples a call.
 */
#include "modules/audio_coding/send/acm_g722_1c.h"

#include "modules/audio_coding/send/codec_database.h"

namespace OrvanRTC {

int32_t ACMG722_1C::InternalCreateEncoder() { return G7221C_CreateEncoder(&encoder_); }

int32_t ACMG722_1C::InternalInitEncode(const ACMCodecParams&) {
  CodecInst row;
  ACMCodecDB::Codec(codec_id_, &row);
  return G7221C_EncoderInit(encoder_, row.rate) < 0
             ? Fail("InternalInitEncode: Wrong rate for G722_1c.")
             : 0;
}

// Two calls make a frame: the first one answers 0 bytes.
int32_t ACMG722_1C::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  constexpr int kSamples = kG7221CFrameSamples / 2;
  // G7221C_Encode isn't told the capacity, so room for the largest frame is required up front.
  if (capacity < kG7221CMaxFrameBytes) return -1;
  const int32_t bytes = G7221C_Encode(encoder_, ReadPosition(), kSamples, bitstream);
  Consume(kSamples);
  return bytes;
}

void ACMG722_1C::DestructEncoderSafe() {
  G7221C_FreeEncoder(encoder_);
  encoder_ = nullptr;
}

}  // namespace OrvanRTC
