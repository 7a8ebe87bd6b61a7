// Encoder wrappers of the speech codecs: SILK, ZELK with DRIM, TALV and the 14 kHz codec.
#ifndef MODULES_AUDIO_CODING_SEND_ACM_SPEECH_H_
#define MODULES_AUDIO_CODING_SEND_ACM_SPEECH_H_

#include <cstdint>

#include "g7221c/g7221c.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/silk/silk.h"
#include "modules/audio_coding/codecs/zelk/zelk.h"
#include "modules/audio_coding/send/generic_codec.h"

namespace OrvanRTC {

// Puts the speech codecs behind one set of hooks: each class owns a raw encoder pointer, null at
// first, filled by InternalCreateEncoder and null again after DestructEncoderSafe. What encoding
// yields beyond the byte count stays in the object: the redundancy count of SILK and the DTX state
// of ZELK describe the packet encoded last, so they must be read before the next one. ZELK alone
// overrides the setters for bit rate and DTX.
class ACMG722_1C : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;
  ~ACMG722_1C() override { DestructEncoderSafe(); }

 protected:
  int32_t InternalCreateEncoder() override { return G7221C_CreateEncoder(&encoder_); }
  int32_t InternalInitEncode(const ACMCodecParams& params) override;
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  void DestructEncoderSafe() final;

 private:
  G7221CEncoderInstance* encoder_ = nullptr;
};

class ACMSILK : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;
  // The base destructor could no longer call this override, so the wrapper frees its encoder
  // itself; final settles which version runs.
  ~ACMSILK() override { DestructEncoderSafe(); }
  int32_t RedundantBytes() const override { return redundant_bytes_; }

 protected:
  int32_t InternalCreateEncoder() override;
  // Sampling and bit rate went in at creation, so init has nothing left to do.
  int32_t InternalInitEncode(const ACMCodecParams&) override { return 0; }
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  void DestructEncoderSafe() final;

 private:
  SilkEncoderInstance* encoder_ = nullptr;
  int32_t redundant_bytes_ = 0;
};

// These two suppress pauses themselves.
class ACMZelk : public ACMGenericCodec {
 public:
  explicit ACMZelk(int codec_id);
  ~ACMZelk() override { DestructEncoderSafe(); }
  int32_t DtxState() const override { return dtx_state_; }

 protected:
  int32_t InternalCreateEncoder() override;
  int32_t InternalInitEncode(const ACMCodecParams& params) override;
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  void DestructEncoderSafe() final;
  // Reaches the codec when the encoder is next initialised.
  int32_t SetBitRateSafe(int32_t rate) override;
  int32_t EnableDTX() override;
  int32_t DisableDTX() override;

 private:
  ZelkEncoderInstance* encoder_ = nullptr;
  // The rate asked for; it may differ from encoder_rate_ until the next init.
  int32_t bit_rate_;
  int32_t encoder_rate_ = 0;  // with which it was created
  // 0 for an ordinary packet, 1 for an empty one, 2 for a refresh.
  int32_t dtx_state_ = 0;
};

class ACMHVXC : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;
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

#endif  // MODULES_AUDIO_CODING_SEND_ACM_SPEECH_H_
