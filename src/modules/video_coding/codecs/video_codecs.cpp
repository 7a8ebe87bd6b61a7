/*
 * Picks the implementation for a codec type and hands the caller a new object that still has to be
 * initialised.
 */
#include "modules/video_coding/codecs/video_codecs.h"

#include "modules/video_coding/codecs/avcodec/av_encoder.h"
#include "modules/video_coding/codecs/avcodec/decoder/av_decoder.h"
#include "modules/video_coding/codecs/vp8/decoder/vp8_decoder_impl.h"
#include "modules/video_coding/codecs/vp8/vp8_encoder_impl.h"
#include "vp8/encoder/vp8_cx.h"

namespace OrvanRTC {

std::unique_ptr<VideoEncoder> CreateVideoEncoder(VideoCodecType type) {
  // The encoder is given the library's VP8 interface here, while the decoder fetches its own in
  // InitDecode.
  if (type == kVideoCodecVP8) return std::make_unique<VP8EncoderImpl>(vid_codec_vp8_cx());
  return type == kVideoCodecH264 ? std::make_unique<AVEncoder>() : nullptr;
}

std::unique_ptr<VideoDecoder> CreateVideoDecoder(VideoCodecType type) {
  if (type == kVideoCodecVP8) return std::make_unique<VP8DecoderImpl>();
  return type == kVideoCodecH264 ? std::make_unique<AVDecoder>() : nullptr;
}

}  // namespace OrvanRTC
