// Plain costs of intra predictions, and the screening of full-sample candidates by block sums.
#include "h264_encoder/kernels/pixel_plain.h"
#include "h264_encoder/kernels/predict_plain.h"

namespace OrvanRTC {
namespace {

// Each prediction goes into the block itself, which callers predict anew with the chosen mode.
template <h264_pixel_cmp_t metric, h264_predict_t... predict>
void IntraX3(const uint8_t* fenc, uint8_t* fdec, int32_t costs[3]) {
  // The comma fold runs from left to right, so costs[i] belongs to the i-th predictor and is taken
  // before the next one overwrites the block.
  int32_t* cost = costs;
  ((predict(fdec), *cost++ = metric(fdec, FDEC_STRIDE, fenc, FENC_STRIDE)), ...);
}

template <h264_pixel_cmp_t metric>
constexpr h264_intra_x3_t kIntra16x16 =
    IntraX3<metric, h264_predict_16x16_v, h264_predict_16x16_h, h264_predict_16x16_dc>;
template <h264_pixel_cmp_t metric>
constexpr h264_intra_x3_t kIntra4x4 =
    IntraX3<metric, h264_predict_4x4_v, h264_predict_4x4_h, h264_predict_4x4_dc>;
// Chroma starts with DC where luma starts with vertical, so that an index into costs is also the
// H.264 number of the mode.
template <h264_pixel_cmp_t metric>
constexpr h264_intra_x3_t kIntra8x8c =
    IntraX3<metric, h264_predict_8x8c_dc, h264_predict_8x8c_h, h264_predict_8x8c_v>;
template <h264_pixel_cmp_t metric>
constexpr h264_intra_x3_t kIntra8x16c =
    IntraX3<metric, h264_predict_8x16c_dc, h264_predict_8x16c_h, h264_predict_8x16c_v>;

template <h264_pixel_cmp_t metric>
void IntraX3From8x8Edge(const uint8_t* fenc, const uint8_t* edge, int32_t costs[3]) {
  // These predictors take their neighbours from edge, so the block can go into a buffer of its
  // own, with rows FDEC_STRIDE apart as the metric expects.
  uint8_t prediction[8 * FDEC_STRIDE];
  h264_predict_8x8_v(prediction, edge);
  costs[0] = metric(prediction, FDEC_STRIDE, fenc, FENC_STRIDE);
  h264_predict_8x8_h(prediction, edge);
  costs[1] = metric(prediction, FDEC_STRIDE, fenc, FENC_STRIDE);
  h264_predict_8x8_dc(prediction, edge);
  costs[2] = metric(prediction, FDEC_STRIDE, fenc, FENC_STRIDE);
}

// Offsets are the places of the blocks' sums, in entries and in multiples of delta.
template <int blocks>
int h264_pixel_ads(const int32_t dc[4], const uint16_t* sums, int delta, const uint16_t* mv_costs,
                   int16_t* candidates, int width, int threshold) {
  int count = 0;
  for (int i = 0; i < width; ++i) {
    // Block sums differ by no more than their samples do in total, so this is a lower bound of SAD
    // plus vector cost. With dc 4000, sum 4100 and vector cost 6 it is 106; a threshold of 106
    // drops the candidate, 107 keeps it.
    int cost = mv_costs[i] + std::abs(dc[0] - sums[i]);
    if constexpr (blocks == 2) cost += std::abs(dc[1] - sums[i + delta]);
    // The block to the right is 8 entries on, the lower pair delta entries on.
    if constexpr (blocks == 4) {
      cost += std::abs(dc[1] - sums[i + 8]) + std::abs(dc[2] - sums[i + delta]) +
              std::abs(dc[3] - sums[i + delta + 8]);
    }
    // Indices come out in ascending order. The array needs room for width entries, as all may
    // pass, and indices must fit int16_t.
    if (cost < threshold) candidates[count++] = static_cast<int16_t>(i);
  }
  return count;
}

}  // namespace

void h264_pixel_init_intra_plain(h264_pixel_function_t* table) {
  table->intra_sad_x3_16x16 = kIntra16x16<h264_pixel_sad<16, 16>>;
  table->intra_satd_x3_16x16 = kIntra16x16<h264_pixel_satd<16, 16>>;
  table->intra_sad_x3_4x4 = kIntra4x4<h264_pixel_sad<4, 4>>;
  table->intra_satd_x3_4x4 = kIntra4x4<h264_pixel_satd<4, 4>>;
  table->intra_sad_x3_8x8c = kIntra8x8c<h264_pixel_sad<8, 8>>;
  table->intra_satd_x3_8x8c = kIntra8x8c<h264_pixel_satd<8, 8>>;
  table->intra_sad_x3_8x16c = kIntra8x16c<h264_pixel_sad<8, 16>>;
  table->intra_satd_x3_8x16c = kIntra8x16c<h264_pixel_satd<8, 16>>;
  table->intra_sad_x3_8x8 = IntraX3From8x8Edge<h264_pixel_sad<8, 8>>;
  table->intra_sa8d_x3_8x8 = IntraX3From8x8Edge<h264_pixel_sa8d<8>>;
}

void h264_pixel_init_ads_plain(h264_pixel_function_t* table) {
  table->ads[PIXEL_16x16] = h264_pixel_ads<4>;
  // A block is one entry of sums whatever its size, so 8x8 and 4x4 share the one-block version.
  table->ads[PIXEL_8x8] = table->ads[PIXEL_4x4] = h264_pixel_ads<1>;
  table->ads[PIXEL_16x8] = table->ads[PIXEL_8x16] = h264_pixel_ads<2>;
  table->ads[PIXEL_8x4] = table->ads[PIXEL_4x8] = h264_pixel_ads<2>;
}

}  // namespace OrvanRTC
