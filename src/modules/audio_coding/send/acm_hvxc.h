// Encoder wrapper of TALV.
#ifndef MODULES_AUDIO_CODING_SEND_ACM_HVXC_H_
#define MODULES_AUDIO_CODING_SEND_ACM_HVXC_H_

#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/send/generic_codec.h"

namespace OrvanRTC {

// Holds the HVXC encoder instance that the generic codec's hooks create, initialise, feed and
// free.
class ACMHVXC : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;
  // By the time the base destructor runs, this override is out of its reach, so the encoder must
  // go now.
  ~ACMHVXC() override { DestructEncoderSafe(); }

 protected:
  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncode(const ACMCodecParams& params) override;
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  void DestructEncoderSafe() final;

 private:
  HvxcEncoderCell* encoder_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_SEND_ACM_HVXC_H_
