// Encoder wrapper of ZELK and DRIM, which suppress pauses themselves.
#ifndef MODULES_AUDIO_CODING_SEND_ACM_ZELK_H_
#define MODULES_AUDIO_CODING_SEND_ACM_ZELK_H_

#include "modules/audio_coding/codecs/zelk/zelk.h"
#include "modules/audio_coding/send/generic_codec.h"

namespace OrvanRTC {

class ACMZelk : public ACMGenericCodec {
 public:
  explicit ACMZelk(int codec_id);
  ~ACMZelk() override { DestructEncoderSafe(); }
  int32_t DtxState() const override { return dtx_state_; }

 protected:
  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncode(const ACMCodecParams&) override;
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  void DestructEncoderSafe() final;
  // Reaches the codec when the encoder is next created.
  int32_t SetBitRateSafe(int32_t rate) override;
  int32_t EnableDTX() override;
  int32_t DisableDTX() override;

 private:
  ZelkEncoderInstance* encoder_ = nullptr;
  int32_t bit_rate_;
  int32_t dtx_state_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_SEND_ACM_ZELK_H_
