/*
 * Turns macroblocks into the bytes of an arithmetic-coded slice. The syntax templates choose bins
 * and contexts, and a thin Writer passes them to the coder, whose interval, queue, contexts and
 * output pointer are shared by all calls. Contexts and output have to be set up before the first
 * bin, and a flush ends the slice. I_PCM also flushes in the middle of a slice, puts its samples
 * in as they are and starts the interval afresh. Bit positions taken between the parts feed the
 * statistics of the frame.
 */
#include "h264_encoder/macroblock/cabac_writer.h"

#include <algorithm>
#include <bit>

#include "h264_encoder/macroblock/cabac_syntax.h"
#include "h264_encoder/stream/cabac_contexts.h"
#include "h264_encoder/stream/pcm.h"

namespace OrvanRTC {
namespace {

class Writer {
 public:
  explicit Writer(h264_cabac_t* cb) : cb_(cb) {}

  void Decide(int ctx, int bin) { h264_cabac_encode_decision_fast(cb_, ctx, bin); }
  // The shift gives -1 for negative numbers and 0 for others.
  void Sign(int value) { h264_cabac_encode_bypass_fast(cb_, value >> 31); }
  void EndBin() { h264_cabac_encode_terminal_fast(cb_); }
  void Golomb(int order, int value) {
    const uint32_t v = static_cast<uint32_t>(value) + (1u << order);
    const int n = std::bit_width(v) - 1;
    // Golomb(0, 2) has v = 3 and n = 1: a one, a 0 and the low bit 1, so 101.
    const uint64_t ones = (uint64_t{1} << (n - order)) - 1;
    const uint64_t bins = (ones << (n + 1)) | (v - (1u << n));
    int left = 2 * n + 1 - order;
    // The registers take up to 8 bins at once.
    for (int count = (left - 1) % 8 + 1; left > 0; count = 8) {
      // The first group takes the odd remainder, so that the later ones have exactly 8 bins.
      left -= count;
      const auto group = static_cast<int32_t>((bins >> left) & ((1u << count) - 1));
      cb_->i_low = (cb_->i_low << count) + group * cb_->i_range;
      cb_->i_queue += count;
      h264_cabac_putbyte(cb_);
    }
  }

 private:
  h264_cabac_t* const cb_;
};

// Leaves the contexts alone: they carry on after I_PCM.
void Restart(h264_cabac_t* cb) {
  cb->i_low = 0;
  cb->i_range = 510;
  cb->i_queue = -9;
  cb->i_bytes_outstanding = 0;
}

}  // namespace

void h264_cabac_context_init(h264_cabac_t* cb, int i_slice_type, int i_qp, int i_cabac_init_idc) {
  const int set = i_slice_type == SLICE_TYPE_I ? 0 : 1 + i_cabac_init_idc;
  const int qp = std::clamp(i_qp, 0, QP_MAX_SPEC);
  for (int i = 0; i < 1024; ++i) {
    const int8_t* const mn = h264_cabac_context_init_mn[set][i];
    const int state = std::clamp(((mn[0] * qp) >> 4) + mn[1], 1, 126);
    // The low bit is the likelier bin, the rest how undecided the context is: 70 becomes 2 * 57 +
    // 1 = 115.
    cb->state[i] = static_cast<uint8_t>(2 * std::min(state, 127 - state) + (state >= 64));
  }
}

void h264_cabac_encode_init(h264_cabac_t* cb, uint8_t* start, uint8_t* end) {
  Restart(cb);
  cb->p_start = cb->p = start;
  cb->p_end = end;
}

void h264_cabac_encode_flush(h264_cabac_t* cb) {
  // Codes the ending bin, which has the top 2 of the range, and sets the final 1 bit.
  cb->i_low = ((cb->i_low + cb->i_range - 2) | 1) << 9;
  cb->i_queue += 9;
  h264_cabac_putbyte(cb);
  h264_cabac_putbyte(cb);
  cb->i_low <<= -cb->i_queue;
  cb->i_queue = 0;
  h264_cabac_putbyte(cb);
  // No carry can come any more, so bytes held back for one are final as 0xff.
  for (; cb->i_bytes_outstanding > 0; --cb->i_bytes_outstanding) *cb->p++ = 0xff;
}

int h264_cabac_pos(const h264_cabac_t* cb) {
  return static_cast<int>(cb->p - cb->p_start + cb->i_bytes_outstanding) * 8 + cb->i_queue;
}

void h264_cabac_mb_skip(h264_t* h, int b_skip) {
  Writer(&h->cabac).Decide(
      (h->sh.i_type == SLICE_TYPE_B ? cabac::kMbSkipFlagB : cabac::kMbSkipFlagP) +
          h->mb.cache.i_neighbour_skip,
      b_skip);
}

void h264_macroblock_write_cabac(h264_t* h, h264_cabac_t* cb) {
  Writer writer(cb);
  const int start = h264_cabac_pos(cb);
  cabac::WritePrediction(h, &writer);
  if (h->mb.i_type == I_PCM) h264_cabac_encode_flush(cb);
  const int prediction_end = h264_cabac_pos(cb);
  h->stat.frame.i_mv_bits += prediction_end - start;
  if (h->mb.i_type == I_PCM) {
    cb->p = h264_write_pcm_samples(h, cb->p);
    // The next macroblock starts a new interval behind the samples.
    Restart(cb);
  } else {
    cabac::WriteTexture(h, &writer);
  }
  h->stat.frame.i_tex_bits += h264_cabac_pos(cb) - prediction_end;
}

}  // namespace OrvanRTC
