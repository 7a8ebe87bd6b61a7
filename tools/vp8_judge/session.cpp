/*
 * Runs a VP8 encoder and decoder side by side and checks, frame by frame, that both arrive at the
 * same picture. Each drawn picture is encoded, its packets are joined, and the bytes go to the
 * decoder unless the frame is empty, taken back or declared lost. The two reconstructions are then
 * compared byte for byte in the codecs' own buffers. Acknowledgements collect between frames and
 * are used up by the next encode. A failed setup ends the process, while later errors are returned
 * to the caller.
 */
#include "tools/vp8_judge/session.h"

#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "tools/cpu_time.h"
#include "vp8/decoder/vp8_decoder.h"
#include "vp8/decoder/vp8_dx.h"
#include "vp8/encoder/macroblock/encoder_threads.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kTicksPerSecond = 90000;

// The context comes by reference, so err_detail is read after the call that produced the result.
// It may be null, and an empty text is printed then.
void Require(vid_codec_err_t result, const vid_codec_ctx_t& context, const char* what) {
  if (result == VID_CODEC_OK) return;
  std::fprintf(stderr, "%s: %d %s\n", what, result, context.err_detail ? context.err_detail : "");
  std::exit(1);
}

// The image only borrows the planes, so the picture must outlive its use. The const_cast is there
// because the plane pointers of the image are not const. Rows are packed, which makes the stride
// equal to the plane's width.
vid_image_t ImageOf(const DrawnPicture& picture) {
  vid_image_t image;
  image.fmt = VID_IMG_FMT_I420;
  image.w = image.d_w = static_cast<uint32_t>(picture.width);
  image.h = image.d_h = static_cast<uint32_t>(picture.height);
  image.bit_depth = 8;
  image.x_chroma_shift = image.y_chroma_shift = 1;
  for (int i = 0; i < 3; ++i) {
    image.planes[i] = const_cast<uint8_t*>(picture.plane[i].data());
    image.stride[i] = i == 0 ? picture.width : picture.ChromaWidth();
  }
  return image;
}

bool EqualPlanes(const uint8_t* a, int a_stride, const uint8_t* b, int b_stride, int width,
                 int height) {
  // Goes row by row because the two strides may differ. Only `width` bytes of each row count, so
  // whatever lies beyond them cannot make the planes unequal.
  for (int row = 0; row < height; ++row) {
    if (std::memcmp(a + static_cast<ptrdiff_t>(row) * a_stride,
                    b + static_cast<ptrdiff_t>(row) * b_stride, width) != 0) {
      return false;
    }
  }
  return true;
}

}  // namespace

Vp8Settings::Vp8Settings(int width, int height) {
  // Must come first, as it fills the whole configuration; the lines below replace single fields of
  // it.
  vid_codec_enc_config_default(vid_codec_vp8_cx(), &config, 0);
  config.g_w = static_cast<uint32_t>(width);
  config.g_h = static_cast<uint32_t>(height);
  config.g_timebase = {1, kTicksPerSecond};
  config.rc_end_usage = 1;
  config.rc_min_quantizer = 2;
  config.rc_max_quantizer = 56;
  config.rc_overshoot_pct = 15;
  config.rc_buffer_initial_ms = 500;
  config.rc_buffer_optimal_ms = 600;
  config.rc_buffer_ms = 1000;
}

Vp8Session::Vp8Session(const Vp8Settings& settings) : config_(settings.config) {
  Require(vid_codec_enc_init(&encoder_, vid_codec_vp8_cx(), &config_, settings.flags), encoder_,
          "encoder");
  for (const auto& [id, value] : {std::pair{VP8E_SET_CPU_USED, settings.cpu_used},
                                  {VP8E_SET_NOISE_SENSITIVITY, settings.noise_sensitivity},
                                  {VP8E_SET_TOKEN_PARTITIONS, settings.token_partitions},
                                  {VP8E_SET_STATIC_THRESHOLD, settings.static_threshold}}) {
    Require(vid_codec_control(&encoder_, id, value), encoder_, "control");
  }
  encoder_.extra.adaptive_length = 5;
  encoder_.extra.target_bitrate = static_cast<int32_t>(config_.rc_target_kbps);
  encoder_.extra.frame_rate = 15;
  const vid_codec_dec_cfg_t decoder_config = {settings.decoder_threads, 0, 0};
  Require(vid_codec_dec_init(&decoder_, vid_codec_vp8_dx(), &decoder_config,
                             settings.flags & (VID_CODEC_STANDARD_MODE | VID_CODEC_FRAME_ID_MODE)),
          decoder_, "decoder");
}

Vp8Session::~Vp8Session() {
  vid_codec_destroy(&encoder_);
  vid_codec_destroy(&decoder_);
}

vid_codec_err_t Vp8Session::Configure(const vid_codec_enc_cfg_t& config) {
  config_ = config;
  // The result goes back to the caller, unlike in the constructor, where a refusal ends the
  // process.
  return vid_codec_enc_config_set(&encoder_, &config_);
}

void Vp8Session::Acknowledge(int32_t frame_id) {
  // Holds up to 16 ids, and further ones are ignored until the next Code empties the list. An id
  // must therefore be added before the frame that is to make use of it.
  if (encoder_.extra.ack_count < 16) {
    encoder_.extra.acked_frame_ids[encoder_.extra.ack_count++] = frame_id;
  }
}

Vp8Outcome Vp8Session::Code(const DrawnPicture& picture, uint32_t flags, bool lost) {
  Vp8Outcome outcome;
  const vid_image_t image = ImageOf(picture);
  constexpr uint32_t kDuration = kTicksPerSecond / 15;
  double start = CpuMicroseconds();
  outcome.result = vid_codec_encode(&encoder_, &image, pts_, kDuration, flags, 1);
  outcome.encode_ms = (CpuMicroseconds() - start) / 1000;
  // One frame lasts 90000 / 15 = 6000 ticks. The clock moves on even if the encoder failed or
  // dropped the picture, so the time stamps keep their pace.
  pts_ += kDuration;
  encoder_.extra.ack_count = 0;
  vid_codec_iter_t iterator = nullptr;
  while (const vid_codec_out_packet_t* packet = vid_codec_get_cx_data(&encoder_, &iterator)) {
    // Packets of other kinds are skipped. If a frame comes in several packets, their bytes are
    // joined in order and the flags of the last one remain.
    if (packet->kind != VID_CODEC_CX_FRAME_PKT) continue;
    const auto* const data = static_cast<const uint8_t*>(packet->frame.buf);
    outcome.bytes.insert(outcome.bytes.end(), data, data + packet->frame.sz);
    outcome.packet_flags = packet->frame.flags;
  }
  outcome.key_frame = (outcome.packet_flags & VID_FRAME_IS_KEY) != 0;
  outcome.taken_back = Compressor().common.frame_id_mode && encoder_.extra.frame_dropped > 0;
  // The decoder never sees such a frame and keeps its earlier state, so a lost frame can show its
  // effect on the ones that follow.
  if (outcome.bytes.empty() || outcome.taken_back || lost) return outcome;

  start = CpuMicroseconds();
  outcome.decoded = vid_codec_decode(&decoder_, outcome.bytes.data(), outcome.bytes.size(), nullptr,
                                     0) == VID_CODEC_OK;
  outcome.decode_ms = (CpuMicroseconds() - start) / 1000;
  outcome.equal = outcome.decoded && IsEqual();
  return outcome;
}

bool Vp8Session::IsEqual() {
  // The wait comes before the buffers are touched, because the picture is read straight from the
  // encoder's memory.
  vp8_wait_for_loop_filter(&Compressor());
  const yv12_buffer_config* const a = Compressor().common.frame_to_show;
  const yv12_buffer_config* const b = vp8_decoder_of(&decoder_)->common.frame_to_show;
  // Null pointers and sizes are checked before any plane is read, since the comparison uses the
  // width and height of `a` for both sides.
  return a && b && a->y_width == b->y_width && a->y_height == b->y_height &&
         EqualPlanes(a->y_buffer, a->y_stride, b->y_buffer, b->y_stride, a->y_width, a->y_height) &&
         EqualPlanes(a->u_buffer, a->uv_stride, b->u_buffer, b->uv_stride, a->uv_width,
                     a->uv_height) &&
         EqualPlanes(a->v_buffer, a->uv_stride, b->v_buffer, b->uv_stride, a->uv_width,
                     a->uv_height);
}

DrawnPicture Vp8Session::Reconstruction() {
  vp8_wait_for_loop_filter(&Compressor());
  const vp8_common& cm = Compressor().common;
  const yv12_buffer_config& frame = *cm.frame_to_show;
  DrawnPicture picture(cm.width, cm.height);
  const uint8_t* const planes[3] = {frame.y_buffer, frame.u_buffer, frame.v_buffer};
  for (int i = 0; i < 3; ++i) {
    const int width = i == 0 ? picture.width : picture.ChromaWidth();
    const int height = i == 0 ? picture.height : picture.ChromaHeight();
    const int stride = i == 0 ? frame.y_stride : frame.uv_stride;
    for (int row = 0; row < height; ++row) {
      // Drops the padding of the frame buffer. With a width of 176 and a stride of 240, row 2 is
      // read at offset 480 and written at 352, the packed layout that ImageOf expects.
      std::memcpy(picture.plane[i].data() + static_cast<ptrdiff_t>(row) * width,
                  planes[i] + static_cast<ptrdiff_t>(row) * stride, width);
    }
  }
  return picture;
}

}  // namespace OrvanRTC
