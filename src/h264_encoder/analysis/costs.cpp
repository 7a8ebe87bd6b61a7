/*
 * Fills its tables on first use and answers from them afterwards. The tables of vector costs are
 * made from lambda, so h264_lambda serves both callers and this file.
 */
#include "h264_encoder/analysis/costs.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "h264_encoder/common/param.h"

namespace OrvanRTC {
namespace {

constexpr int kLargestDifference = 16384;

// Steps of lambda are steps of the quantiser, so many QPs share one table.
struct MvCosts {
  const uint16_t* by_qp[QP_MAX_SPEC + 1];
  std::vector<std::vector<uint16_t>> tables;

  MvCosts() {
    // A difference of 0 counts 0.718 bits, one of 1 counts 3.718, one of 3 counts 5.718.
    std::vector<float> bits(kLargestDifference + 1, 0.718f);
    for (int i = 1; i <= kLargestDifference; ++i) {
      bits[i] = 2.0f * std::log2(static_cast<float>(i + 1)) + 1.718f;
    }
    for (int qp = 0; qp <= QP_MAX_SPEC; ++qp) {
      // Lambda is 1 from QP 0 to 15, so these sixteen entries share a table.
      if (qp > 0 && h264_lambda(qp) == h264_lambda(qp - 1)) {
        by_qp[qp] = by_qp[qp - 1];
        continue;
      }
      const auto lambda = static_cast<float>(h264_lambda(qp));
      std::vector<uint16_t>& table = tables.emplace_back(2 * kLargestDifference + 1);
      uint16_t* const centre = table.data() + kLargestDifference;
      for (int i = 0; i <= kLargestDifference; ++i) {
        centre[i] = centre[-i] = static_cast<uint16_t>(std::min(lambda * bits[i] + 0.5f, 65535.0f));
      }
      // Stays valid while tables grows, as moving a vector keeps its buffer.
      by_qp[qp] = centre;
    }
  }
};

}  // namespace

int h264_lambda(int qp) {
  static const auto table = [] {
    std::array<int, QP_MAX + 1> lambda;
    for (int i = 0; i <= QP_MAX; ++i) {
      lambda[i] = std::max(1, static_cast<int>(std::lround(std::exp2(i / 6.0 - 2))));
    }
    return lambda;
  }();
  return table[qp];
}

const uint16_t* h264_mv_cost(int qp) {
  static const MvCosts costs;
  return costs.by_qp[qp];
}

}  // namespace OrvanRTC
