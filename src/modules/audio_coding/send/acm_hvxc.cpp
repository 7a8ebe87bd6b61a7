/*
 * Runs an HVXC encoder through creation, init at the caller's bit rate, packet-wise encoding and
 * release, all on the one encoder_ pointer.
 */
#include "modules/audio_coding/send/acm_hvxc.h"

namespace OrvanRTC {

int32_t ACMHVXC::InternalCreateEncoder() {
  return Hvxc_CreateEncoder(&encoder_) < 0
             ? Fail("InternalCreateEncoder: cannot create instance for HVXC encoder")
             : 0;
}

int32_t ACMHVXC::InternalInitEncode(const ACMCodecParams& params) {
  return Hvxc_EncoderInit(encoder_, params.codec_inst.rate);
}

int32_t ACMHVXC::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  const int32_t bytes = Hvxc_Encode(encoder_, ReadPosition(), frame_len_smpl_, capacity, bitstream);
  // Consumed before the result is checked, so a packet that fails is dropped, not tried again.
  Consume(PacketSamples());
  return bytes < 0 ? Fail("InternalEncode: error in encode for HVXC") : bytes;
}

void ACMHVXC::DestructEncoderSafe() {
  Hvxc_FreeEncoder(encoder_);
  encoder_ = nullptr;
}

}  // namespace OrvanRTC
