// An encoder and a decoder side by side: what the one takes for the picture has to be what the
// other shows.
#ifndef TOOLS_VP8_JUDGE_SESSION_H_
#define TOOLS_VP8_JUDGE_SESSION_H_

#include <cstdint>
#include <vector>

#include "tools/drawn_clips/drawn_clips.h"
#include "vp8/common/vid_codec.h"
#include "vp8/encoder/vp8_comp.h"
#include "vp8/encoder/vp8_cx.h"

namespace OrvanRTC {

struct Vp8Settings {
  uint32_t flags = VID_CODEC_STANDARD_MODE;
  int cpu_used = -6;
  int noise_sensitivity = 0;
  int token_partitions = 0;
  int static_threshold = 1;
  uint32_t decoder_threads = 1;
  vid_codec_enc_cfg_t config;  // the encoder's defaults, as a call changes them

  Vp8Settings(int width, int height);
};

struct Vp8Outcome {
  vid_codec_err_t result = VID_CODEC_OK;
  std::vector<uint8_t> bytes;  // none: the picture was left out
  uint32_t packet_flags = 0;
  bool key_frame = false;
  bool taken_back = false;  // the frame-id mode won't send it
  bool decoded = false;
  bool equal = false;                   // all planes, in the size rounded up to 16
  double encode_ms = 0, decode_ms = 0;  // of the calling thread's processor time
};

class Vp8Session {
 public:
  explicit Vp8Session(const Vp8Settings& settings);
  ~Vp8Session();
  Vp8Session(const Vp8Session&) = delete;
  Vp8Session& operator=(const Vp8Session&) = delete;

  // Codes it, and decodes it unless it was left out, taken back or `lost`.
  Vp8Outcome Code(const DrawnPicture& picture, uint32_t flags = 0, bool lost = false);
  vid_codec_err_t Configure(const vid_codec_enc_cfg_t& config);
  // For the next picture, in the frame-id mode.
  void Acknowledge(int32_t frame_id);

  vid_codec_extra_t& Extra() { return encoder_.extra; }
  const vid_codec_enc_cfg_t& Config() const { return config_; }
  vid_codec_ctx_t* Encoder() { return &encoder_; }
  vp8_comp& Compressor() { return *vp8_encoder_of(&encoder_); }

  // What the encoder holds for the last picture.
  DrawnPicture Reconstruction();

 private:
  bool IsEqual();

  vid_codec_enc_cfg_t config_;
  vid_codec_ctx_t encoder_;
  vid_codec_ctx_t decoder_;
  int64_t pts_ = 0;
};

}  // namespace OrvanRTC

#endif  // TOOLS_VP8_JUDGE_SESSION_H_
