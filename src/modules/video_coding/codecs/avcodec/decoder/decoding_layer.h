// FFmpeg's H.264 decoder behind three functions: one access unit in, its picture out at once.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_DECODING_LAYER_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_DECODING_LAYER_H_

#include <cstdint>
#include <span>

namespace OrvanRTC {

struct AvDecoderContext;

// The planes belong to the decoder and stay until its next call. 8 bits a sample, 4:2:0.
struct DecodedPicture {
  const uint8_t* plane[3] = {};
  int stride[3] = {};  // may be negative
  int width = 0;       // visible
  int height = 0;
  bool intra = false;
  bool intact = false;  // no part of it was damaged or made up
};

// 1, or 0 with null in *out.
int avdec_open(AvDecoderContext** out);
// 1 with a picture; 0 when none comes out, or none that can be shown; -1 on failure.
int avdec_decode(AvDecoderContext* context, std::span<const uint8_t> data, DecodedPicture* picture);
void avdec_close(AvDecoderContext* context);  // null is allowed

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_DECODING_LAYER_H_
