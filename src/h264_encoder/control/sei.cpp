#include "h264_encoder/control/sei.h"

#include "h264_encoder/control/slice_header.h"

namespace OrvanRTC {
namespace {

enum SeiType : int {
  kBufferingPeriod = 0,
  kPictureTiming = 1,
  kRecoveryPoint = 6,
  kMarkingRepetition = 7,
  kFramePacking = 45,
};

enum FramePacking : int { kCheckerboard = 0, kAlternating = 5, kNoStereo = 6 };

// Short messages that are not made of whole bytes.
template <typename Fill>
void Write(bs_t* s, int type, Fill fill) {
  uint8_t payload[128] = {};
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

void h264_sei_buffering_period_write(const h264_t* h, bs_t* s) {
  Write(s, kBufferingPeriod, [h](bs_t* bs) {
    const int length = h->sps.vui.hrd.i_initial_cpb_removal_delay_length;
    bs_write_ue(bs, h->sps.i_id);
    bs_write(bs, length, h->initial_cpb_removal_delay);
    bs_write(bs, length, h->initial_cpb_removal_delay_offset);
  });
}

void h264_sei_pic_timing_write(const h264_t* h, bs_t* s) {
  Write(s, kPictureTiming, [h](bs_t* bs) {
    const h264_vui_t& vui = h->sps.vui;
    const auto write = [bs](int length, int64_t delay) {
      bs_write(bs, length, static_cast<uint32_t>(delay & ((int64_t{1} << length) - 1)));
    };
    if (vui.b_nal_hrd_parameters_present) {
      write(vui.hrd.i_cpb_removal_delay_length, h->fenc->i_cpb_delay - h->i_cpb_delay_key);
      write(vui.hrd.i_dpb_output_delay_length, h->fenc->i_dpb_output_delay);
    }
    if (vui.b_pic_struct_present) {
      bs_write(bs, 4, h->fenc->i_pic_struct - 1);
      // None of the clock times that this structure has room for.
      constexpr uint8_t kClocks[9] = {1, 1, 1, 2, 2, 3, 3, 2, 3};
      for (int i = 0; i < kClocks[h->fenc->i_pic_struct - 1]; ++i) bs_write1(bs, 0);
    }
  });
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

void h264_sei_dec_ref_pic_marking_write(const h264_t* h, bs_t* s) {
  Write(s, kMarkingRepetition, [h](bs_t* bs) {
    const h264_slice_header_t& sh = h->sh_backup;
    bs_write1(bs, 0);  // It was no IDR picture.
    bs_write_ue(bs, sh.i_frame_num & ((1 << h->sps.i_log2_max_frame_num) - 1));
    h264_marking_write(bs, &sh);
  });
}

void h264_filler_write(bs_t* s, int bytes) {
  for (int i = 0; i < bytes; ++i) bs_write(s, 8, 255);
  bs_rbsp_trailing(s);
}

}  // namespace OrvanRTC
