// Encoder wrappers of L16, G.722 and Opus, and of the two rows that are no codecs of their own.
#ifndef MODULES_AUDIO_CODING_SEND_ACM_WAVEFORM_H_
#define MODULES_AUDIO_CODING_SEND_ACM_WAVEFORM_H_

#include <cstdint>

#include "modules/audio_coding/codecs/g722/g722.h"
#include "modules/audio_coding/codecs/opus_glue/opus_glue.h"
#include "modules/audio_coding/send/generic_codec.h"

namespace OrvanRTC {

class ACMPCM16B : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;

 protected:
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  int32_t InternalInitEncode(const ACMCodecParams&) override { return 0; }
  int32_t InternalCreateEncoder() override { return 0; }
  void DestructEncoderSafe() override {}
};

class ACMG722 : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;

 protected:
  // Stores half the timestamp: the RTP clock of G.722 runs at 8 kHz.
  int32_t Add10MsDataSafe(uint32_t timestamp, const int16_t* data, int32_t samples_per_channel,
                          int32_t channels) override;
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  int32_t InternalInitEncode(const ACMCodecParams& params) override;
  int32_t InternalCreateEncoder() override;
  void DestructEncoderSafe() override { left_.reset(); }

 private:
  G722Handle left_;
  G722Handle right_;  // once a stereo codec was initialised
};

class ACMOpus : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;
  int32_t SetOpusMaxBandwidth(int32_t) override { return -1; }
  int32_t SetPacketLossRate(int32_t) override { return -1; }

 protected:
  int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) override;
  int32_t InternalInitEncode(const ACMCodecParams& params) override;
  int32_t InternalCreateEncoder() override { return 0; }
  void DestructEncoderSafe() override { encoder_.reset(); }
  int32_t SetBitRateSafe(int32_t rate) override;

 private:
  int32_t SetRealTimeBitRate(int32_t rate, int32_t clock_hz);

  OpusEncHandle encoder_;
};

// Comfort noise is made by the wrapper of the codec that pauses; this one can't be initialised.
class ACMCNG : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;

 protected:
  int32_t InternalEncode(uint8_t*, int32_t) override { return -1; }
  int32_t InternalInitEncode(const ACMCodecParams&) override { return -1; }
  int32_t InternalCreateEncoder() override { return 0; }
  void DestructEncoderSafe() override {}
  int32_t EnableDTX() override { return -1; }
  int32_t DisableDTX() override { return -1; }
};

// Redundant payloads are joined by the module.
class ACMRED : public ACMGenericCodec {
 public:
  using ACMGenericCodec::ACMGenericCodec;

 protected:
  int32_t InternalEncode(uint8_t*, int32_t) override { return 0; }
  int32_t InternalInitEncode(const ACMCodecParams&) override { return 0; }
  int32_t InternalCreateEncoder() override { return 0; }
  void DestructEncoderSafe() override {}
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_SEND_ACM_WAVEFORM_H_
