// How much protection a loss asks for, and how much of the loss protection gives back. Losses are
// in 1/255, 0..128.
#ifndef MODULES_VIDEO_CODING_MAIN_RATES_PROTECTION_TABLES_H_
#define MODULES_VIDEO_CODING_MAIN_RATES_PROTECTION_TABLES_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int kProtectionRates = 50;
constexpr int kMaxProtectionLoss = 128;
constexpr int kMaxProtectedPackets = 24;

// Protection factor, 0..127 in 1/255, for a rate index of 0..49.
int32_t ProtectionFactor(int32_t rate_index, int32_t loss);

// Average loss, in 1/255, that comes back when the parity packets share the source packets out
// among themselves; 1 <= parity <= source <= 24.
int32_t AverageRecovery(int32_t parity_packets, int32_t source_packets, int32_t loss);

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RATES_PROTECTION_TABLES_H_
