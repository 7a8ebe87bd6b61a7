// The codec interface over the sending coding module.
#ifndef CHAT_ENGINE_AUDIO_CHE_CODEC_IMPL_H_
#define CHAT_ENGINE_AUDIO_CHE_CODEC_IMPL_H_

#include "chat_engine/audio/che_codec.h"
#include "chat_engine/audio/shared_data.h"

namespace OrvanRTC {

// Puts the codec interface on top of the coding module in the shared data and keeps no codec
// settings itself, so a getter asks the module for the current state.
class ChECodecImpl : public ChECodec {
 public:
  int32_t NumOfCodecs() override;
  int32_t GetCodec(int32_t index, CodecInst* codec) override;
  int32_t SetSendCodec(const CodecInst& codec) override;
  int32_t GetSendCodec(CodecInst* codec) override;
  int32_t GetRecCodec(CodecInst* codec) override;
  int32_t SetVADStatus(bool enable, int32_t mode, bool disable_dtx) override;
  int32_t GetVADStatus(bool* enabled, int32_t* mode, bool* disabled_dtx) override;
  int32_t SetDtxMode(int32_t mode) override;
  int32_t SetREDStatus(bool enable) override;
  bool GetREDStatus(bool* enabled) override;

 protected:
  // The pointer is dereferenced at once and must not be null.
  explicit ChECodecImpl(ChESharedData* shared);
  ~ChECodecImpl() override;

 private:
  // Both are references into the shared data, which must outlive this object.
  ChESharedData& shared_;
  Reporter& report_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_CHE_CODEC_IMPL_H_
