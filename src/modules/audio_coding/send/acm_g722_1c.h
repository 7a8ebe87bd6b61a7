// Encoder wrapper of G.722.1 Annex C.
#ifndef MODULES_AUDIO_CODING_SEND_ACM_G722_1C_H_
#define MODULES_AUDIO_CODING_SEND_ACM_G722_1C_H_

#include "g7221c/g7221c.h"
#include "modules/audio_coding/send/generic_codec.h"

namespace OrvanRTC {

// Owns a single G.722.1 Annex C encoder behind the hooks of the generic codec, from creation to
// release.
class ACMG722_1C : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;
  // Freed here because the base destructor can no longer reach this class's override.
  ~ACMG722_1C() override { DestructEncoderSafe(); }

 protected:
  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncode(const ACMCodecParams& params) override;
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  void DestructEncoderSafe() final;

 private:
  G7221CEncoderInstance* encoder_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_SEND_ACM_G722_1C_H_
