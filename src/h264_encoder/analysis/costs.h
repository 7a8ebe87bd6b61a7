// What choices cost beside their distortion: Lagrange multipliers, and bits of vectors in advance.
#ifndef H264_ENCODER_ANALYSIS_COSTS_H_
#define H264_ENCODER_ANALYSIS_COSTS_H_

#include <bit>
#include <cstdint>

namespace OrvanRTC {

constexpr int H264_LOOKAHEAD_QP = 12;  // Lambda is 1 there.

// Distortion (SAD or SATD) that one bit is worth; QP 0..69.
int h264_lambda(int qp);

// Cost of one component of a vector, by its difference to the prediction in quarter samples:
// -16384..16384 around the returned entry. QP 0..51; the tables are shared by all encoders.
const uint16_t* h264_mv_cost(int qp);

// Cost of a reference's index, in a list of so many.
constexpr int h264_ref_cost(int lambda, int count, int ref) {
  const int bits = 2 * std::bit_width(static_cast<uint32_t>(ref) + 1) - 1;
  return count <= 1 ? 0 : count == 2 ? lambda : lambda * bits;
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_COSTS_H_
