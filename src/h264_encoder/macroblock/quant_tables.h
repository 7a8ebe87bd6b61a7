// Quantisation tables by list and QP.
#ifndef H264_ENCODER_MACROBLOCK_QUANT_TABLES_H_
#define H264_ENCODER_MACROBLOCK_QUANT_TABLES_H_

#include <array>

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// chroma_qp_table for the offset of the picture parameter set.
void h264_chroma_qp_init(h264_t* h);

// 0, or -1 when memory is short.
int h264_cqm_init(h264_t* h);
void h264_cqm_delete(h264_t* h);

// Lambda squared, 8.8, times 0.9; also measures whether chroma is worth coding.
inline constexpr auto h264_lambda2_tab = [] {
  constexpr double kThirds[3] = {1, 1.2599210498948732, 1.5874010519681994};
  std::array<int32_t, QP_MAX + 1> table{};
  for (int qp = 0; qp <= QP_MAX; ++qp) {
    table[qp] = static_cast<int32_t>(0.9 * 256 / 16 * kThirds[qp % 3] * (1 << (qp / 3)));
  }
  return table;
}();

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_QUANT_TABLES_H_
