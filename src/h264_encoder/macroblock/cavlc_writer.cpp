/*
 * Writes the current macroblock's prediction syntax and then either raw PCM samples or its texture
 * into one bit stream, and adds the bits of each part to the frame's statistics.
 */
#include "h264_encoder/macroblock/cavlc_writer.h"

#include "h264_encoder/macroblock/cavlc_syntax.h"
#include "h264_encoder/stream/pcm.h"

namespace OrvanRTC {
namespace {

class Writer {
 public:
  explicit Writer(bs_t* s) : s_(s) {}
  void Put(int count, uint32_t bits) { bs_write(s_, count, bits); }
  void Ue(uint32_t value) { bs_write_ue(s_, value); }
  void Se(int32_t value) { bs_write_se(s_, value); }

 private:
  bs_t* const s_;
};

}  // namespace

void h264_macroblock_write_cavlc(h264_t* h) {
  bs_t* const s = &h->out.bs;
  Writer writer(s);
  const int start = bs_pos(s);
  cavlc::WritePrediction(h, &writer);
  const int prediction_end = bs_pos(s);
  h->stat.frame.i_mv_bits += prediction_end - start;
  if (h->mb.i_type == I_PCM) {
    // The samples are written through the byte pointer, so the stream must first be on a byte
    // boundary; the padding counts as texture.
    bs_align_0(s);
    s->p = h264_write_pcm_samples(h, s->p);
  } else {
    cavlc::WriteTexture(h, &writer);
  }
  h->stat.frame.i_tex_bits += bs_pos(s) - prediction_end;
}

}  // namespace OrvanRTC
