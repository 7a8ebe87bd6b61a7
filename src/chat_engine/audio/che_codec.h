// The codec list and the send codec with its switches.
#ifndef CHAT_ENGINE_AUDIO_CHE_CODEC_H_
#define CHAT_ENGINE_AUDIO_CHE_CODEC_H_

#include <cstdint>

#include "chat_engine/audio/audio_engine.h"
#include "modules/common_records.h"

namespace OrvanRTC {

class ChECodec : public CountedInterface {
 public:
  static ChECodec* GetInterface(AudioEngine* engine);
  // False for what only goes with another codec: comfort noise, redundancy.
  static bool CarriesSpeech(const CodecInst& codec);

  virtual int32_t NumOfCodecs() = 0;
  virtual int32_t GetCodec(int32_t index, CodecInst* codec) = 0;
  virtual int32_t SetSendCodec(const CodecInst& codec) = 0;
  virtual int32_t GetSendCodec(CodecInst* codec) = 0;
  virtual int32_t GetRecCodec(CodecInst* codec) = 0;
  virtual int32_t SetVADStatus(bool enable, int32_t mode, bool disable_dtx) = 0;
  virtual int32_t GetVADStatus(bool* enabled, int32_t* mode, bool* disabled_dtx) = 0;
  virtual int32_t SetDtxMode(int32_t mode) = 0;
  virtual int32_t SetREDStatus(bool enable) = 0;
  virtual bool GetREDStatus(bool* enabled) = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_CODEC_H_
