#include "modules/video_coding/codecs/avcodec/decoder/decoding_layer.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace OrvanRTC {
namespace {

// A parameter set of a few bytes may ask for any size; this is four times full HD and more.
constexpr int64_t kMaxPixels = 16777216;

// FFmpeg reads beyond the data's end. The buffer is used again once the decoder let go of it.
uint8_t* PrepareInput(AVBufferRef** input, size_t size) {
  const size_t needed = size + AV_INPUT_BUFFER_PADDING_SIZE;
  if (*input && ((*input)->size < needed || !av_buffer_is_writable(*input))) av_buffer_unref(input);
  if (!*input) *input = av_buffer_alloc(needed + needed / 2);
  if (!*input) return nullptr;
  std::memset((*input)->data + size, 0, AV_INPUT_BUFFER_PADDING_SIZE);
  return (*input)->data;
}

}  // namespace

struct AvDecoderContext {
  AVCodecContext* decoder = nullptr;
  AVFrame* frame = nullptr;
  AVPacket* packet = nullptr;
  AVBufferRef* input = nullptr;
};

int avdec_open(AvDecoderContext** out) {
  av_log_set_level(AV_LOG_QUIET);  // the host's error output is not ours
  auto* const context = new (std::nothrow) AvDecoderContext;
  *out = nullptr;
  if (!context) return 0;
  const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_H264);
  context->decoder = avcodec_alloc_context3(codec);
  context->frame = av_frame_alloc();
  context->packet = av_packet_alloc();
  if (context->decoder && context->frame && context->packet) {
    context->decoder->thread_count = 1;
    context->decoder->flags |= AV_CODEC_FLAG_LOW_DELAY;
    context->decoder->max_pixels = kMaxPixels;
    if (avcodec_open2(context->decoder, codec, nullptr) >= 0) {
      *out = context;
      return 1;
    }
  }
  avdec_close(context);
  return 0;
}

int avdec_decode(AvDecoderContext* context, std::span<const uint8_t> data,
                 DecodedPicture* picture) {
  if (data.size() > std::numeric_limits<int>::max() / 2) return -1;
  uint8_t* const input = PrepareInput(&context->input, data.size());
  if (!input) return -1;
  std::memcpy(input, data.data(), data.size());
  context->packet->buf = av_buffer_ref(context->input);
  context->packet->data = input;
  context->packet->size = static_cast<int>(data.size());
  const int sent = avcodec_send_packet(context->decoder, context->packet);
  av_packet_unref(context->packet);
  if (sent < 0) return -1;

  const AVFrame& frame = *context->frame;
  const int received = avcodec_receive_frame(context->decoder, context->frame);
  if (received == AVERROR(EAGAIN)) return 0;
  if (received < 0) return -1;
  if (frame.format != AV_PIX_FMT_YUV420P && frame.format != AV_PIX_FMT_YUVJ420P) return 0;
  std::copy_n(frame.data, 3, picture->plane);
  std::copy_n(frame.linesize, 3, picture->stride);
  picture->width = frame.width;
  picture->height = frame.height;
  picture->intra = frame.pict_type == AV_PICTURE_TYPE_I;
  picture->intact = (frame.flags & AV_FRAME_FLAG_CORRUPT) == 0 && frame.decode_error_flags == 0;
  return 1;
}

void avdec_close(AvDecoderContext* context) {
  if (!context) return;
  av_buffer_unref(&context->input);
  av_packet_free(&context->packet);
  av_frame_free(&context->frame);
  avcodec_free_context(&context->decoder);
  delete context;
}

}  // namespace OrvanRTC
