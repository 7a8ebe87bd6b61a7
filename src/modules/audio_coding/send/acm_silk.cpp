/*
 * Creates a SILK encoder with the sampling and bit rate of the codec's table row and encodes a
 * packet a call, noting how much of it was redundancy.
 */
#include "modules/audio_coding/send/acm_silk.h"

#include <algorithm>

#include "modules/audio_coding/send/codec_database.h"

namespace OrvanRTC {

int32_t ACMSILK::InternalCreateEncoder() {
  CodecInst row;
  ACMCodecDB::Codec(codec_id_, &row);
  return Silk_CreateEncoder(&encoder_, row.plfreq, row.rate) < 0
             ? Fail("InternalCreateEncoder: cannot create instance for SILK encoder")
             : 0;
}

int32_t ACMSILK::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  int32_t primary_bytes = 0;
  const int32_t bytes =
      Silk_Encode(encoder_, ReadPosition(), frame_len_smpl_, capacity, &primary_bytes, bitstream);
  Consume(PacketSamples());
  // Of 60 bytes with 45 primary ones 15 are redundant; a failure of -1 gives 0, not a negative
  // count.
  redundant_bytes_ = std::max(0, bytes - primary_bytes);
  return bytes < 0 ? Fail("InternalEncode: error in encode for SILK") : bytes;
}

void ACMSILK::DestructEncoderSafe() {
  if (encoder_) Silk_Free(encoder_);
  encoder_ = nullptr;
}

}  // namespace OrvanRTC
