/*
 * Gives the share of protection packets for a rate and a loss, and the loss that such packets make
 * good, all in 1/255. ProtectionFactor takes the outermost rates from two functions of the loss
 * and computes those between.
 */
#include "modules/video_coding/main/rates/protection_tables.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace OrvanRTC {
namespace {

// The lowest rate: a floor for all others.
int32_t LowestRate(int32_t loss) {
  if (loss < 33) return 0;
  if (loss < 48) return 11;
  return loss < 96 ? 39 : 51;
}

int32_t HighestRate(int32_t loss) {
  static constexpr std::array<uint8_t, 11> kFirst = {0, 13, 27, 40, 54, 54, 67, 76, 76, 76, 85};
  if (loss < 11) return kFirst[static_cast<size_t>(loss)];
  // Joins both neighbours in a line: 85 at 10, 106 at 19, 127 at 28.
  return loss < 28 ? 85 + 42 * (loss - 10) / 18 : 127;
}

}  // namespace

int32_t ProtectionFactor(int32_t rate_index, int32_t loss) {
  static constexpr std::array<uint8_t, 5> kAtHighestLoss = {51, 78, 88, 100, 115};
  if (rate_index == 0) return LowestRate(loss);
  if (rate_index == kProtectionRates - 1) return HighestRate(loss);
  const int32_t most = rate_index < 5 ? kAtHighestLoss[static_cast<size_t>(rate_index)] : 127;
  // The loss that calls for the most protection falls as the rate grows. Index 3 at loss 51: 51 /
  // 121.9 to the power of 0.825 is 0.487, times 100 gives 48, above the floor of 39.
  const double full_loss = 128 - 100.0 * rate_index / 49;
  const double share = std::pow(std::min(1.0, loss / full_loss), 0.825);
  return std::max(LowestRate(loss), static_cast<int32_t>(most * share));
}

int32_t AverageRecovery(int32_t parity_packets, int32_t source_packets, int32_t loss) {
  // A packet comes back when the rest of its group and the parity packet arrive.
  const double lost = loss / 255.0;
  // Neither count may be 0. Five source and two parity packets make groups of 3 and 2; at loss 51
  // the result is 28.
  const int32_t size = source_packets / parity_packets;
  const int32_t larger_groups = source_packets % parity_packets;
  const auto recovered = [&](int32_t groups, int32_t group_size) {
    return groups * group_size * lost * std::pow(1 - lost, group_size);
  };
  const double sum =
      recovered(larger_groups, size + 1) + recovered(parity_packets - larger_groups, size);
  return static_cast<int32_t>(255 * sum / source_packets);
}

}  // namespace OrvanRTC
