// Decodes H.264 as any receiver would, and reads films.
#ifndef TOOLS_H264_JUDGE_DECODER_H_
#define TOOLS_H264_JUDGE_DECODER_H_

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "tools/drawn_clips/drawn_clips.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace OrvanRTC {

class H264Decoder {
 public:
  // `reorder` holds pictures back until it is their turn; otherwise each comes out at once.
  explicit H264Decoder(bool reorder = false);
  ~H264Decoder();
  H264Decoder(const H264Decoder&) = delete;
  H264Decoder& operator=(const H264Decoder&) = delete;

  // One access unit; false when no picture comes out. An empty one asks for those still held.
  bool Decode(std::span<const uint8_t> unit, DrawnPicture* picture);

 private:
  AVCodecContext* context_;
  AVFrame* frame_;
  AVPacket* packet_;
};

// The first pictures of a film; ends the program with a message when it cannot be read.
std::vector<DrawnPicture> ReadFilm(const std::string& path, int pictures);

}  // namespace OrvanRTC

#endif  // TOOLS_H264_JUDGE_DECODER_H_
