/*
 * Measures how busy each macroblock is by coding it as intra, then shifts its rate-distortion
 * trade and zero bins by the result. vp8_build_activity_map fills the map and the average first;
 * the other two read them through x->activity_ptr, which must point at the macroblock's own entry.
 */
#include "vp8/encoder/macroblock/structural_tuning.h"

#include <algorithm>
#include <cstddef>

#include "vp8/encoder/macroblock/encode_macroblock.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr int kLeastActivity = 64;
constexpr int kActivityAverage = 100000;

}  // namespace

void vp8_build_activity_map(vp8_comp* cpi) {
  vp8_common& cm = cpi->common;
  vp8_macroblock& x = cpi->mb;
  vp8_macroblockd& xd = x.xd;
  const yv12_buffer_config& frame = cm.yv12_fb[cm.new_fb_idx];
  const yv12_buffer_config& source = *cpi->Source;
  for (int row = 0; row < cm.mb_rows; ++row) {
    xd.up_available = row > 0;
    for (int column = 0; column < cm.mb_cols; ++column) {
      xd.left_available = column > 0;
      xd.mode_info_context = cm.mode_info + row * cm.mode_info_stride + column;
      xd.dst.y_buffer =
          frame.y_buffer + static_cast<ptrdiff_t>(row) * 16 * frame.y_stride + column * 16;
      vp8_kernels.copy_mem16x16(
          source.y_buffer + static_cast<ptrdiff_t>(row) * 16 * source.y_stride + column * 16,
          source.y_stride, x.source_luma, 16);
      const uint32_t activity = vp8_encode_intra(&x, (row == 0) != (column == 0));
      cpi->mb_activity_map[row * cm.mb_cols + column] =
          static_cast<int32_t>(std::max<uint32_t>(activity, kLeastActivity));
    }
    // The luma pointer still stands at the row's last macroblock, so 16 more is the right edge.
    vp8_extend_mb_row(
        &frame, xd.dst.y_buffer + 16,
        frame.u_buffer + static_cast<ptrdiff_t>(row) * 8 * frame.uv_stride + frame.uv_width,
        frame.v_buffer + static_cast<ptrdiff_t>(row) * 8 * frame.uv_stride + frame.uv_width);
  }
  // A fixed reference, not the mean of the map: activity 100000 leaves a macroblock's constants as
  // they are.
  cpi->activity_average = kActivityAverage;
}

void vp8_activity_masking(const vp8_comp* cpi, vp8_macroblock* x) {
  const int64_t activity = *x->activity_ptr;
  const int64_t average = cpi->activity_average;
  const int64_t a = activity + 2 * average;
  const int64_t b = 2 * activity + average;
  // Activity 400000 scales rdmult by 900000 / 600000 = 1.5; the factor stays between 0.5 and 2. It
  // is applied in place, so rdmult must hold the unscaled value on entry.
  x->rdmult = static_cast<int32_t>((x->rdmult * b + a / 2) / a);
  x->errorperbit = std::max(x->rdmult * 100 / (110 * x->rddiv), 1);
  vp8_adjust_activity_zbin(cpi, x);
}

void vp8_adjust_activity_zbin(const vp8_comp* cpi, vp8_macroblock* x) {
  const int64_t activity = *x->activity_ptr;
  const int64_t average = cpi->activity_average;
  const int64_t a = activity + 4 * average;
  const int64_t b = 4 * activity + average;
  // Rounded ratio less one, from -3 to 3: activity 400000 gives 2 - 1 = 1.
  x->activity_zbin =
      static_cast<int32_t>(activity > average ? (b + a / 2) / a - 1 : 1 - (a + b / 2) / b);
}

}  // namespace OrvanRTC
