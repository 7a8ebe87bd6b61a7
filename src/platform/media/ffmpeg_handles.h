// FFmpeg's objects, freed with their owner.
#ifndef PLATFORM_MEDIA_FFMPEG_HANDLES_H_
#define PLATFORM_MEDIA_FFMPEG_HANDLES_H_

#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
}

namespace OrvanRTC {

// FFmpeg's functions want the address of a pointer and set it to null. Here that is the parameter,
// a copy, which is enough as the owner is giving the object up.
struct FfmpegDeleter {
  void operator()(AVCodecContext* codec) const { avcodec_free_context(&codec); }
  void operator()(AVPacket* packet) const { av_packet_free(&packet); }
  void operator()(AVFrame* frame) const { av_frame_free(&frame); }
  void operator()(SwrContext* converter) const { swr_free(&converter); }
};
// Takes over what FFmpeg's allocating functions return.
template <typename Object>
using FfmpegPointer = std::unique_ptr<Object, FfmpegDeleter>;

}  // namespace OrvanRTC

#endif  // PLATFORM_MEDIA_FFMPEG_HANDLES_H_
