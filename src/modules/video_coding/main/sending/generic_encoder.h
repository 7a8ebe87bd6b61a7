// One encoder with its rates, and the way of its frames to the network.
#ifndef MODULES_VIDEO_CODING_MAIN_SENDING_GENERIC_ENCODER_H_
#define MODULES_VIDEO_CODING_MAIN_SENDING_GENERIC_ENCODER_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/host_object.h"
#include "modules/video_coding/video_coding_module.h"

namespace OrvanRTC {

class MediaOptimization;

// Gives each encoded frame its header and hands it on. Called on the encode thread; the settings
// change only while that thread does not run, the callbacks at any time.
class VCMEncodedFrameCallback final : public EncodedImageCallback {
 public:
  explicit VCMEncodedFrameCallback(MediaOptimization* media_optimization)
      : media_optimization_(media_optimization) {}

  int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo* info,
                  const FragmentationHeader* fragmentation, int32_t frame_number,
                  int32_t stream) override;

  void SetPayloadType(uint8_t payload_type) { payload_type_ = payload_type; }
  void SetInternalSource(bool internal_source) { internal_source_ = internal_source; }

  HostObject<VCMPacketizationCallback> packetization;
  HostObject<EncodedDataObserver> observer;

 private:
  MediaOptimization* const media_optimization_;
  uint8_t payload_type_ = 0;
  bool internal_source_ = false;
};

// Belongs to the encode thread, like the encoder in it, but for what is marked otherwise.
class VCMGenericEncoder {
 public:
  VCMGenericEncoder(std::unique_ptr<VideoEncoder> encoder, bool internal_source);
  VCMGenericEncoder(VideoEncoder* external_encoder, bool internal_source);  // stays the caller's
  ~VCMGenericEncoder();                                                     // releases the codec

  int32_t InitEncode(const VideoCodec& settings, int32_t cores, uint32_t max_payload_size);
  int32_t RegisterEncodeCallback(VCMEncodedFrameCallback* callback);
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 std::span<const FrameType> types);
  int32_t RequestFrame(std::span<const FrameType> types);  // without new input
  int32_t SetRates(uint32_t bps, uint32_t frame_rate);

  VideoEncoder& codec() { return *encoder_; }
  bool internal_source() const { return internal_source_; }

  // Any thread.
  uint32_t Bitrate() const { return bps_; }
  uint32_t FrameRate() const { return frame_rate_; }

 private:
  const std::unique_ptr<VideoEncoder> own_encoder_;  // null for an external one
  VideoEncoder* const encoder_;
  const bool internal_source_;
  std::vector<VideoFrameType> types_;
  std::atomic<uint32_t> bps_{0};
  std::atomic<uint32_t> frame_rate_{0};
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_SENDING_GENERIC_ENCODER_H_
