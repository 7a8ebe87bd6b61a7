// One decoder with what is known of the frames inside it, and where its pictures come out.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_GENERIC_DECODER_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_GENERIC_DECODER_H_

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "common/host_object.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

class VCMEncodedFrame;
class VCMTiming;
class VCMTimestampMap;

struct VCMFrameInformation {
  int64_t render_time_ms = 0;
  int64_t decode_start_ms = 0;
};

// Gives each picture its render time and hands it on. Called on the thread that decodes; the
// receive callback may change at any time.
class VCMDecodedFrameCallback final : public DecodeCompleteCallback {
 public:
  VCMDecodedFrameCallback(VCMTiming* timing, const Clock* clock);
  ~VCMDecodedFrameCallback() override;

  void SetReceiveCallback(VCMReceiveCallback* callback);  // waits for calls in progress

  int32_t Decoded(int32_t module_id, I420VideoFrame& frame) override;
  int32_t OnReferenceFrameDecoded(uint64_t picture_id) override;
  int32_t OnFrameDecoded(uint64_t picture_id) override;

  uint64_t LastReceivedPictureId() const { return last_picture_id_; }

  // Of a frame that goes into the decoder; the information stays the caller's.
  void Map(uint32_t timestamp, VCMFrameInformation* information);
  void Unmap(uint32_t timestamp);  // no picture will come

 private:
  VCMTiming* const timing_;
  const Clock* const clock_;
  HostObject<VCMReceiveCallback> receiver_;
  std::mutex lock_;  // of the map
  const std::unique_ptr<VCMTimestampMap> frames_;
  std::atomic<uint64_t> last_picture_id_{0};
};

// Belongs to the thread that decodes, like the decoder in it.
class VCMGenericDecoder {
 public:
  explicit VCMGenericDecoder(std::unique_ptr<VideoDecoder> decoder);
  explicit VCMGenericDecoder(VideoDecoder* external_decoder);  // stays the caller's
  ~VCMGenericDecoder();                                        // releases the codec

  int32_t InitDecode(const VideoCodec& settings, int32_t cores);
  int32_t Decode(const VCMEncodedFrame& frame, int64_t now_ms);
  int32_t RegisterDecodeCompleteCallback(VCMDecodedFrameCallback* callback);
  int32_t Reset();
  void SetStreamId(int32_t module_id);
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager);
  void NotifyDecoder();
  int32_t TakeDecodeTime();

  // With its codec in the same state and no callback; null when the codec cannot be copied.
  std::unique_ptr<VCMGenericDecoder> Clone() const;
  VCMDecodedFrameCallback* callback() const { return callback_; }
  bool External() const { return external_; }

 private:
  const std::unique_ptr<VideoDecoder> own_decoder_;  // null for an external one
  VideoDecoder* const decoder_;
  const bool external_;
  VideoCodecType codec_type_ = kVideoCodecUnknown;
  int32_t id_ = 0;
  VCMDecodedFrameCallback* callback_ = nullptr;
  std::array<VCMFrameInformation, 32> information_;
  size_t next_information_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_GENERIC_DECODER_H_
