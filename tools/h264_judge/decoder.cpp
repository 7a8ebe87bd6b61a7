/*
 * Turns coded video into DrawnPictures through libavcodec. H264Decoder is fed one access unit per
 * call and gives back at most one picture, while ReadFilm opens a file with libavformat and
 * decodes its video stream until it has the pictures asked for. Both hand their frames to Copy,
 * which drops the padding between rows, so that results can be compared with == against drawn or
 * reconstructed pictures.
 */
#include "tools/h264_judge/decoder.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
}

namespace OrvanRTC {
namespace {

// Reads one byte per sample from three separate planes, so the frame has to be planar with 8 bits.
// Rows are copied singly because linesize may exceed the width.
DrawnPicture Copy(const AVFrame& frame) {
  int h_shift = 1;
  int v_shift = 1;
  av_pix_fmt_get_chroma_sub_sample(static_cast<AVPixelFormat>(frame.format), &h_shift, &v_shift);
  DrawnPicture picture(frame.width, frame.height, h_shift, v_shift);
  for (int plane = 0; plane < 3; ++plane) {
    const int width = plane == 0 ? picture.width : picture.ChromaWidth();
    const int height = plane == 0 ? picture.height : picture.ChromaHeight();
    for (int y = 0; y < height; ++y) {
      std::memcpy(&picture.plane[plane][static_cast<size_t>(y) * width],
                  frame.data[plane] + y * ptrdiff_t{frame.linesize[plane]}, width);
    }
  }
  return picture;
}

}  // namespace

H264Decoder::H264Decoder(bool reorder)
    : context_(avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264))),
      frame_(av_frame_alloc()),
      packet_(av_packet_alloc()) {
  // References that were lost on purpose are reported one by one.
  av_log_set_level(AV_LOG_QUIET);
  // Threads that work on several frames at once would deliver each picture some calls late.
  context_->thread_count = 1;
  if (!reorder) context_->flags |= AV_CODEC_FLAG_LOW_DELAY;
  avcodec_open2(context_, nullptr, nullptr);
}

H264Decoder::~H264Decoder() {
  av_packet_free(&packet_);
  av_frame_free(&frame_);
  avcodec_free_context(&context_);
}

bool H264Decoder::Decode(std::span<const uint8_t> unit, DrawnPicture* picture) {
  // A null packet starts draining: from then on each empty call hands out one held picture until
  // none is left, and the decoder accepts no further units.
  if (unit.empty()) {
    avcodec_send_packet(context_, nullptr);
  } else {
    // av_new_packet adds the zeroed padding behind the data that libavcodec's bit readers may run
    // into; the caller's span has no such promise.
    if (av_new_packet(packet_, static_cast<int>(unit.size())) < 0) return false;
    std::memcpy(packet_->data, unit.data(), unit.size());
    const int sent = avcodec_send_packet(context_, packet_);
    // Released before the result is looked at, so that a refused unit leaves nothing behind in the
    // packet, which is used again.
    av_packet_unref(packet_);
    if (sent < 0) return false;
  }
  if (avcodec_receive_frame(context_, frame_) < 0) return false;
  *picture = Copy(*frame_);
  return true;
}

std::vector<DrawnPicture> ReadFilm(const std::string& path, int pictures) {
  std::vector<DrawnPicture> film;
  AVFormatContext* file = nullptr;
  const bool opened = avformat_open_input(&file, path.c_str(), nullptr, nullptr) >= 0 &&
                      avformat_find_stream_info(file, nullptr) >= 0;
  const int stream =
      opened ? av_find_best_stream(file, AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0) : -1;
  if (stream < 0) {
    std::fprintf(stderr, "No film in %s\n", path.c_str());
    std::exit(1);
  }
  const AVCodecParameters* parameters = file->streams[stream]->codecpar;
  AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(parameters->codec_id));
  avcodec_parameters_to_context(context, parameters);
  avcodec_open2(context, nullptr, nullptr);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  // The film is shorter than asked for when the file ends first.
  while (static_cast<int>(film.size()) < pictures && av_read_frame(file, packet) >= 0) {
    if (packet->stream_index == stream) avcodec_send_packet(context, packet);
    av_packet_unref(packet);
    // One packet can release no picture or several, so all that are ready are fetched before the
    // next packet is sent.
    while (static_cast<int>(film.size()) < pictures && avcodec_receive_frame(context, frame) >= 0) {
      film.push_back(Copy(*frame));
    }
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&context);
  avformat_close_input(&file);
  return film;
}

}  // namespace OrvanRTC
