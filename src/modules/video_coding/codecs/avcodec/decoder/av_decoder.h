// The video decoder for H.264. Shows only pictures that came through whole, with all pictures that
// they were predicted from, and reports every result to the remote user's manager.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_AV_DECODER_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_AV_DECODER_H_

#include <cstdint>
#include <memory>

#include "modules/video_coding/codecs/avcodec/decoder/decoding_layer.h"
#include "modules/video_coding/codecs/avcodec/decoder/parser_264.h"
#include "modules/video_coding/codecs/call_decoder.h"

namespace OrvanRTC {

class AVDecoder final : public CallDecoder {
 public:
  ~AVDecoder() override;

  int32_t InitDecode(const VideoCodec* settings, int32_t cores) override;
  int32_t Decode(const EncodedImage& image, bool missing_frames,
                 const FragmentationHeader* fragmentation, const CodecSpecificInfo* info,
                 int64_t render_time_ms) override;
  int32_t Release() override;
  int32_t Reset() override;
  int32_t SetCodecConfigParameters(const uint8_t* buffer, int32_t size) override;
  std::unique_ptr<VideoDecoder> CloneDecoder() override;

 private:
  int32_t CheckInput(const EncodedImage& image) const;
  bool DecodePicture(const EncodedImage& image, uint32_t frame_number, DecodedPicture* picture);

  AvDecoderContext* decoder_ = nullptr;  // null: not initialised
  Parser264Context parser_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_AV_DECODER_H_
