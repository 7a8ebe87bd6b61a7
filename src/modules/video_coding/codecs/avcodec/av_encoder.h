// The video encoder for H.264: a main stream and, while the engine sends two, a small second one.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_AV_ENCODER_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_AV_ENCODER_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "h264_encoder/h264enc.h"
#include "modules/video_coding/codecs/avcodec/call_control.h"
#include "modules/video_coding/codecs/call_encoder.h"
#include "modules/video_coding/codecs/host_rate.h"

namespace OrvanRTC {

class AVEncoder final : public CallEncoder {
 public:
  AVEncoder() : CallEncoder(false, H264CallControl::kTraits) {}

  int32_t InitEncode(const VideoCodec* settings, int32_t cores, uint32_t max_payload_size) override;
  // While pictures are withheld a wanted key frame stays wanted.
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>& types) override;
  int32_t Release() override;

  int32_t SetTargetBitrate(int32_t frame_rate) override;
  int32_t setMaxBitrate(int32_t kbps) override;
  int32_t SetSendFecLevel(int32_t level) override;
  int32_t SetFecMode(int32_t mode, int32_t interval_ms) override;
  int32_t SetEncoderMode(int32_t mode) override;
  int32_t StartYuvTestInput(const char* path) override;  // not supported

  // Without a meaning here.
  int32_t SetChannelParameters(uint32_t, int32_t) override { return kVcmOk; }
  int32_t SetRates(uint32_t, uint32_t) override { return kVcmOk; }
  int32_t EnablePeriodicKeyFrames(bool) override { return kVcmError; }
  int32_t EncoderConfigParameters(uint8_t*, int32_t) override { return kVcmOk; }
  int32_t StopYuvTestInput() override { return kVcmOk; }

 private:
  struct CloseSession {
    void operator()(h264enc_t* session) const { h264enc_close(session); }
  };
  using Session = std::unique_ptr<h264enc_t, CloseSession>;
  struct Stream {
    h264enc_settings_t settings = {};
    Session session;
  };
  // What an encoder that is opened for another size takes over.
  struct CarriedState {
    int32_t bitrate_fast, bitrate_slow, frame, frame_num, input;
  };

  int32_t EncodeMain(const I420VideoFrame& frame);
  int32_t EncodeSecond(const I420VideoFrame& frame, bool is_alone);
  // Bytes at `data`, or as h264enc_encode.
  int32_t Code(const Stream& stream, const I420VideoFrame& picture, const uint8_t** data);
  int32_t Deliver(const Stream& stream, const I420VideoFrame& frame, std::span<const uint8_t> data,
                  const PacketPlan& packets);
  void ReportCoded(const PictureControl::CodedPicture& picture,
                   const PictureControl::Decision& decision);

  bool AcceptsSize(const I420VideoFrame& frame);
  bool ReopenEncoder();
  void StartMain();
  int32_t KbpsForCamera();
  void RestartFrameRate();
  void FollowQuantiser(int32_t quantiser);
  void MoveRateClass();
  void FollowSuggestion();

  Stream main_;
  Stream second_;  // without a session when it could not be opened
  int32_t width_ = 0;
  int32_t height_ = 0;
  std::optional<CarriedState> carried_;  // the main encoder is to be opened anew
  I420VideoFrame second_picture_;
  bool small_key_was_lost_ = false;  // for somebody, the one before the last

  H264CallControl control_{&pictures_};
  bool key_frame_wanted_ = false;  // by the host
  bool was_withheld_ = false;      // the last picture, by the way's rules
  bool leaves_out_ = false;        // pictures, for better ones
  // These count in the standard mode.
  int32_t target_kbps_ = 0;
  HostRate host_rate_{1};
  double slowness_ = 1;  // of the camera: intervals between pictures, in the shortest
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_AV_ENCODER_H_
