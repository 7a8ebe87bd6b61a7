// Encoder wrapper of SILK.
#ifndef MODULES_AUDIO_CODING_SEND_ACM_SILK_H_
#define MODULES_AUDIO_CODING_SEND_ACM_SILK_H_

#include "modules/audio_coding/codecs/silk/silk.h"
#include "modules/audio_coding/send/generic_codec.h"

namespace OrvanRTC {

// Owns a SILK encoder and keeps, beside it, the redundancy count of the latest packet for the
// caller to read after encoding.
class ACMSILK : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;
  ~ACMSILK() override { DestructEncoderSafe(); }
  int32_t RedundantBytes() const override { return redundant_bytes_; }

 protected:
  int32_t InternalCreateEncoder() override;
  // Nothing to set: sampling and bit rate already went in at creation.
  int32_t InternalInitEncode(const ACMCodecParams&) override { return 0; }
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  void DestructEncoderSafe() final;

 private:
  SilkEncoderInstance* encoder_ = nullptr;
  // Overwritten by each encode call.
  int32_t redundant_bytes_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_SEND_ACM_SILK_H_
