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
// What bits are worth when levels are chosen, for inter and for intra blocks: (0.85 * 8)^2 and
// (0.65 * 8)^2 times 2^(qp / 3), rounded as the encoder was tuned with.
inline constexpr std::array<int32_t, QP_MAX + 1> h264_trellis_lambda2_tab[2] = {
    {46,       58,        73,        92,        117,       147,       185,      233,      294,
     370,      466,       587,       740,       932,       1174,      1480,     1864,     2349,
     2959,     3728,      4697,      5918,      7457,      9395,      11837,    14914,    18790,
     23674,    29828,     37581,     47349,     59656,     75163,     94699,    119313,   150326,
     189399,   238627,    300652,    378798,    477255,    601304,    757596,   954511,   1202608,
     1515192,  1909022,   2405217,   3030384,   3818045,   4810435,   6060769,  7636091,  9620872,
     12121539, 15272182,  19241743,  24243077,  30544363,  38483486,  48486154, 61088726, 76966972,
     96972308, 122177453, 134217727, 134217727, 134217727, 134217727, 134217727},
    {27,       34,       43,       54,        68,        86,        108,      136,      172,
     216,      273,      343,      433,       545,       687,       865,      1090,     1374,
     1731,     2180,     2747,     3461,      4361,      5494,      6922,     8721,     10988,
     13844,    17442,    21976,    27688,     34885,     43953,     55377,    69771,    87906,
     110755,   139543,   175813,   221511,    279087,    351627,    443023,   558174,   703255,
     886046,   1116348,  1406511,  1772093,   2232697,   2813022,   3544186,  4465396,  5626046,
     7088374,  8930791,  11252092, 14176748,  17861583,  22504184,  28353495, 35723165, 45008368,
     56706990, 71446330, 90016736, 113413980, 134217727, 134217727, 134217727}};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_QUANT_TABLES_H_
