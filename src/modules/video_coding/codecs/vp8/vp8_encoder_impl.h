// The video encoder for VP8: a main stream and, while the engine sends two, a small second one.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_VP8_ENCODER_IMPL_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_VP8_ENCODER_IMPL_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <vector>

#include "modules/video_coding/codecs/call_encoder.h"
#include "modules/video_coding/codecs/host_rate.h"
#include "modules/video_coding/codecs/vp8/frame_control.h"
#include "modules/video_coding/codecs/vp8/ref_picture_selector.h"
#include "modules/video_coding/codecs/vp8/yuv_test_input.h"
#include "vp8/common/vid_codec.h"

namespace OrvanRTC {

class TemporalLayers;

// The test input may be started and stopped on any thread.
class VP8EncoderImpl final : public CallEncoder {
 public:
  explicit VP8EncoderImpl(const vid_codec_iface_t* codec);
  ~VP8EncoderImpl() override;

  int32_t InitEncode(const VideoCodec* settings, int32_t cores, uint32_t max_payload_size) override;
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>& types) override;
  int32_t Release() override;

  int32_t SetChannelParameters(uint32_t fraction_lost, int32_t round_trip_ms) override;
  int32_t setMaxBitrate(int32_t kbps) override;
  int32_t SetSendFecLevel(int32_t level) override;
  int32_t SetFecMode(int32_t mode, int32_t interval_ms) override;
  int32_t StartYuvTestInput(const char* path) override;
  int32_t StopYuvTestInput() override;
  int32_t SetEncoderMode(int32_t mode) override;

  // Without a meaning here.
  int32_t SetRates(uint32_t, uint32_t) override { return kVcmOk; }
  int32_t SetTargetBitrate(int32_t) override { return kVcmOk; }
  int32_t EnablePeriodicKeyFrames(bool) override { return kVcmError; }
  int32_t EncoderConfigParameters(uint8_t*, int32_t) override { return kVcmError; }

 private:
  struct Stream {
    vid_codec_ctx_t context;
    vid_codec_enc_cfg_t config = {};
  };

  int32_t OpenEncoders(int32_t cores);
  int32_t CheckSetting() const;  // whether a running encoder takes one

  bool AcceptSize(int32_t width, int32_t height);
  uint32_t ChooseFlags(bool key_frame, const CodecSpecificInfo* info, uint32_t timestamp);
  int32_t EncodeStandard(const I420VideoFrame& frame, const I420VideoFrame& picture,
                         uint32_t flags);
  int32_t EncodeCustom(const I420VideoFrame& frame, const I420VideoFrame& picture, uint32_t flags);
  int32_t EncodeSecond(const I420VideoFrame& frame, const I420VideoFrame& picture, int64_t pts,
                       uint32_t flags);
  void EncodeSecondAlone(const I420VideoFrame& frame, const I420VideoFrame& picture);
  bool Code(Stream* stream, const I420VideoFrame& picture, int64_t pts, uint32_t flags);

  // Flags of the coded frame, whose bytes are then in encoded_; none when there are no bytes.
  std::optional<uint32_t> CollectData(Stream* stream);
  int32_t DeliverMain(const I420VideoFrame& frame);
  int32_t Deliver(const I420VideoFrame& frame, bool key_frame, int32_t number, int32_t stream,
                  const PacketPlan& packets);
  void ReportDelivery(bool leaves);
  void FollowLadderStep();

  const vid_codec_iface_t* const codec_;
  VideoCodec settings_;
  bool custom_mode_ = false;
  Stream main_;
  Stream second_;
  int64_t pts_ = 0;        // of the next frame
  HostRate host_rate_{1};  // counts in the standard mode
  std::vector<uint8_t> encoded_;
  I420VideoFrame second_picture_;
  bool has_withheld_ = false;  // a frame of the custom mode; the very first one always is

  bool main_is_unseen_ = false;  // see BeginMainPicture
  VP8FrameControl control_{&main_.context.extra, &pictures_};
  std::unique_ptr<TemporalLayers> temporal_layers_;
  RefPictureSelector references_;  // counts in the feedback mode
  CodecSpecificInfo info_;         // of the last main frame
  uint16_t picture_id_ = 0;        // of the next one, 15 bits
  std::minstd_rand random_;        // where picture ids begin

  YuvTestInput test_input_;
  I420VideoFrame test_picture_;
  std::optional<int64_t> last_delivery_ms_;
  int64_t last_second_ms_ = 0;  // when a picture of it was coded
  int64_t second_key_ms_ = 0;   // the same of a key picture
  // It is at least so coarse for somebody on whose way it had to leave room: key pictures as then,
  // and what follows finer step by step, or it would fill that way anew.
  int32_t spared_quantiser_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_VP8_ENCODER_IMPL_H_
