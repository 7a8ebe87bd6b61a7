#include "h264_encoder/stream/sei.h"

namespace OrvanRTC {
namespace {

enum SeiType : int {
  kRecoveryPoint = 6,
  kFramePacking = 45,
};

enum FramePacking : int { kCheckerboard = 0, kAlternating = 5, kNoStereo = 6 };

// Short messages that are not made of whole bytes.
template <typename Fill>
void Write(bs_t* s, int type, Fill fill) {
  uint8_t payload[64] = {};
  bs_t bs;
  bs_init(&bs, payload, sizeof(payload));
  fill(&bs);
  // A payload ends with a 1 bit and zeros unless it is whole.
  if (bs.i_pending) bs_rbsp_trailing(&bs);
  h264_sei_write(s, payload, static_cast<int>(bs.p - bs.p_start), type);
}

}  // namespace

void h264_sei_write(bs_t* s, const uint8_t* payload, int size, int type) {
  for (; type >= 255; type -= 255) bs_write(s, 8, 255);
  bs_write(s, 8, type);
  int left = size;
  for (; left >= 255; left -= 255) bs_write(s, 8, 255);
  bs_write(s, 8, left);
  for (int i = 0; i < size; ++i) bs_write(s, 8, payload[i]);
  bs_rbsp_trailing(s);
}

void h264_sei_frame_packing_write(const h264_t* h, bs_t* s) {
  Write(s, kFramePacking, [h](bs_t* bs) {
    const int packing = h->param.i_frame_packing;
    const bool checkerboard = packing == kCheckerboard;
    const bool alternating = packing == kAlternating;
    bs_write_ue(bs, 0);  // the one arrangement
    bs_write1(bs, 0);    // it holds
    bs_write(bs, 7, packing);
    bs_write1(bs, checkerboard);                              // quincunx_sampling_flag
    bs_write(bs, 6, packing != kNoStereo);                    // 1: the left view comes first
    bs_write(bs, 3, 0);                                       // not flipped, no fields as views
    bs_write1(bs, alternating && h->fenc->i_frame % 2 == 0);  // current_frame_is_frame0_flag
    bs_write(bs, 2, 0);                                       // views refer to each other
    if (!checkerboard && !alternating) bs_write(bs, 16, 0);   // where the samples lie
    bs_write(bs, 8, 0);
    bs_write_ue(bs, alternating ? 0 : 1);  // until another one comes
    bs_write1(bs, 0);
  });
}

void h264_sei_recovery_point_write(bs_t* s, int pictures) {
  Write(s, kRecoveryPoint, [pictures](bs_t* bs) {
    bs_write_ue(bs, pictures);
    bs_write1(bs, 1);    // exact_match_flag
    bs_write1(bs, 0);    // broken_link_flag
    bs_write(bs, 2, 0);  // changing_slice_group_idc
  });
}

void h264_filler_write(bs_t* s, int bytes) {
  for (int i = 0; i < bytes; ++i) bs_write(s, 8, 255);
  bs_rbsp_trailing(s);
}

}  // namespace OrvanRTC
