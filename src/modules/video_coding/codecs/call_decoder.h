// What the video decoders of a call have in common: where their pictures and results go.
#ifndef MODULES_VIDEO_CODING_CODECS_CALL_DECODER_H_
#define MODULES_VIDEO_CODING_CODECS_CALL_DECODER_H_

#include <cstdint>
#include <memory>
#include <utility>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

// Belongs to the thread that decodes.
class CallDecoder : public VideoDecoder {
 public:
  int32_t RegisterDecodeCompleteCallback(DecodeCompleteCallback* callback) final {
    callback_ = callback;
    return kVcmOk;
  }
  void SetStreamId(int32_t module_id) final { stream_id_ = module_id; }
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) final {
    manager_ = manager ? manager : BcManager::GetInstance();
  }
  void NotifyDecoder() final {}
  int32_t TakeDecodeTime() final { return static_cast<int32_t>(std::exchange(decode_time_ms_, 0)); }

 protected:
  // Returns the result.
  int32_t Report(bool key_frame, int32_t result) {
    manager_->ReportDecodeResult(key_frame, result);
    return result;
  }

  VideoCodec settings_;
  I420VideoFrame decoded_image_;
  DecodeCompleteCallback* callback_ = nullptr;
  int32_t stream_id_ = 0;
  int64_t decode_time_ms_ = 0;

 private:
  std::shared_ptr<BcManager> manager_ = BcManager::GetInstance();
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_CALL_DECODER_H_
