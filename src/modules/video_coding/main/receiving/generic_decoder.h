// One decoder with what is known of the frames inside it, and where its pictures come out.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_GENERIC_DECODER_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_GENERIC_DECODER_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "common/host_object.h"
#include "modules/video_coding/main/receiving/timestamp_map.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

class VCMTiming;

// Gives each picture its render time and hands it on. Called on the thread that decodes; the
// receive callback may change at any time.
class VCMDecodedFrameCallback final : public DecodeCompleteCallback {
 public:
  VCMDecodedFrameCallback(VCMTiming* timing, const Clock* clock) : timing_(timing), clock_(clock) {}

  // Waits for calls in progress.
  void SetReceiveCallback(VCMReceiveCallback* callback) { receiver_.Set(callback); }

  int32_t Decoded(int32_t module_id, I420VideoFrame& frame) override;
  int32_t OnReferenceFrameDecoded(uint64_t picture_id) override;
  int32_t OnFrameDecoded(uint64_t picture_id) override;

  void IncomingCodecChanged(const VideoCodec& codec) {
    receiver_.Tell([&](VCMReceiveCallback& receiver) { receiver.IncomingCodecChanged(codec); });
  }

  uint64_t LastReceivedPictureId() const { return last_picture_id_; }

  void Map(uint32_t timestamp, const VCMFrameInformation& information);  // goes into the decoder
  void Unmap(uint32_t timestamp);  // no picture will come of it

 private:
  VCMTiming* const timing_;
  const Clock* const clock_;
  HostObject<VCMReceiveCallback> receiver_;
  std::mutex lock_;  // of the map
  VCMTimestampMap frames_;
  std::atomic<uint64_t> last_picture_id_{0};
};

// Belongs to the thread that decodes, like the decoder in it.
class VCMGenericDecoder {
 public:
  explicit VCMGenericDecoder(std::unique_ptr<VideoDecoder> decoder);
  explicit VCMGenericDecoder(VideoDecoder* external_decoder);  // stays the caller's
  ~VCMGenericDecoder();                                        // releases the codec

  int32_t InitDecode(const VideoCodec& settings, int32_t cores) {
    return decoder_->InitDecode(&settings, cores);
  }
  // The result is the codec's. info may be null.
  int32_t Decode(const EncodedImage& image, bool missing_frames, const CodecSpecificInfo* info,
                 int64_t render_time_ms, int64_t now_ms);
  int32_t RegisterDecodeCompleteCallback(VCMDecodedFrameCallback* callback);
  int32_t Reset() { return decoder_->Reset(); }
  void SetStreamId(int32_t module_id) { decoder_->SetStreamId(module_id); }
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) {
    decoder_->SetPendingDecoderSetting(manager);
  }
  int32_t TakeDecodeTime() { return decoder_->TakeDecodeTime(); }

  // With its codec in the same state and no callback; null when the codec cannot be copied.
  std::unique_ptr<VCMGenericDecoder> Clone() const;
  VCMDecodedFrameCallback* callback() const { return callback_; }
  bool External() const { return !own_decoder_; }

 private:
  const std::unique_ptr<VideoDecoder> own_decoder_;  // null for an external one
  VideoDecoder* const decoder_;
  VCMDecodedFrameCallback* callback_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_GENERIC_DECODER_H_
