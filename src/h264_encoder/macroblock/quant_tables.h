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

// How much an error of a coefficient shows, by its place. The scale of 4x4 blocks is another.
constexpr uint32_t h264_dct4_weight(int k) {
  constexpr uint16_t kWeights[3] = {800, 320, 128};
  return kWeights[(k & 1) + ((k >> 2) & 1)];
}
constexpr uint32_t h264_dct8_weight(int k) {
  constexpr uint16_t kWeights[4][4] = {
      {256, 227, 410, 227}, {227, 201, 363, 201}, {410, 363, 656, 363}, {227, 201, 363, 201}};
  return kWeights[(k >> 3) % 4][k % 4];
}

// The same for the detail that a block shows: how strong a coefficient is, not how wrong.
constexpr uint32_t h264_dct4_detail_weight(int k) {
  constexpr uint16_t kWeights[3] = {453, 286, 181};
  return kWeights[(k & 1) + ((k >> 2) & 1)];
}
constexpr uint32_t h264_dct8_detail_weight(int k) {
  constexpr uint16_t kWeights[4][4] = {
      {256, 241, 324, 241}, {241, 227, 305, 227}, {324, 305, 410, 305}, {241, 227, 305, 227}};
  return kWeights[(k >> 3) % 4][k % 4];
}

// 2^(qp / 3) times a factor.
constexpr std::array<int32_t, QP_MAX + 1> h264_lambda2_table(double factor) {
  constexpr double kThirds[3] = {1, 1.2599210498948732, 1.5874010519681994};
  std::array<int32_t, QP_MAX + 1> table{};
  for (int qp = 0; qp <= QP_MAX; ++qp) {
    const double value = factor * kThirds[qp % 3] * (1 << (qp / 3));
    table[qp] = value < (1 << 27) ? static_cast<int32_t>(value) : (1 << 27) - 1;
  }
  return table;
}

// Lambda squared, 8.8, times 0.9; also measures whether chroma is worth coding.
inline constexpr auto h264_lambda2_tab = h264_lambda2_table(0.9 * 256 / 16);
// What bits are worth when levels are chosen, for inter and for intra blocks.
inline constexpr std::array<int32_t, QP_MAX + 1> h264_trellis_lambda2_tab[2] = {
    h264_lambda2_table(0.85 * 0.85 * 64), h264_lambda2_table(0.65 * 0.65 * 64)};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_QUANT_TABLES_H_
