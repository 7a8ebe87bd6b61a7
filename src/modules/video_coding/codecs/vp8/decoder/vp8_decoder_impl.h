// The video decoder for VP8. In the custom codec mode it reports every result to the remote user's
// manager, and pictures come only of frames whose references are there.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_DECODER_VP8_DECODER_IMPL_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_DECODER_VP8_DECODER_IMPL_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/video_coding/codecs/call_decoder.h"
#include "vp8/common/vid_codec.h"

namespace OrvanRTC {

class VP8DecoderImpl final : public CallDecoder {
 public:
  ~VP8DecoderImpl() override;

  int32_t InitDecode(const VideoCodec* settings, int32_t cores) override;
  int32_t Decode(const EncodedImage& image, bool missing_frames,
                 const FragmentationHeader* fragmentation, const CodecSpecificInfo* info,
                 int64_t render_time_ms) override;
  int32_t Release() override;
  int32_t Reset() override;
  int32_t SetCodecConfigParameters(const uint8_t* buffer, int32_t size) override;
  // From the last key frame on; only streams whose frames leave the probabilities as they are,
  // those of an error-resilient encoder, go on the same in the copy.
  std::unique_ptr<VideoDecoder> CloneDecoder() override;

 private:
  void CountPropagation(const EncodedImage& image, bool missing_frames);
  int32_t DecodeData(const EncodedImage& image);
  int32_t ReportReferences(const EncodedImage& image, const CodecSpecificInfo* info);
  int32_t Deliver(const EncodedImage& image, bool key_frame);
  bool CopyReferences(VP8DecoderImpl* to);
  int32_t Fail(int32_t result);

  vid_codec_ctx_t decoder_;  // without an interface while not initialised
  bool feedback_mode_ = false;
  EncodedImage last_key_frame_;
  std::vector<uint8_t> last_key_frame_data_;
  int32_t propagation_count_ = -1;  // frames since a loss; -1: none since the last key frame
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_DECODER_VP8_DECODER_IMPL_H_
