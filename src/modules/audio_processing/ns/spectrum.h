// What the parts of the noise suppressor know of one block, and the few functions they share.
#ifndef MODULES_AUDIO_PROCESSING_NS_SPECTRUM_H_
#define MODULES_AUDIO_PROCESSING_NS_SPECTRUM_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int32_t kMaxNsBins = 129;
constexpr int32_t kQ14One = 16384;

// Magnitudes of every block and every noise estimate have this format, from one step of a 16-bit
// sample to a full-scale tone.
constexpr int32_t kMagnitudeQ = 8;

struct NsSpectrum {
  int32_t bins = 0;
  uint32_t magnitude[kMaxNsBins] = {};
  int32_t log_magnitude[kMaxNsBins] = {};  // natural, Q8
  int32_t lowest_log = 0;                  // that of the smallest magnitude the block can have
  uint32_t mean_magnitude = 0;             // without direct current
};

constexpr int32_t kLnOf2Q12 = 2839;
constexpr int32_t kLog2OfEQ12 = 5909;

int32_t NsLog2(uint32_t value);       // Q12; 0 gives 0
uint32_t NsPower2(int32_t exponent);  // of a Q12 number; 0..2^31
int32_t NsSigmoid(int32_t value);     // 0.5 (1 + tanh (value)), from Q8 to Q14

// a / b in Q11, just under 512 at most.
inline int32_t NsRatio(uint64_t a, uint32_t b) {
  constexpr uint64_t kMost = 0xfffff;
  if (b == 0) return kMost;
  const uint64_t ratio = (a << 11) / b;
  return static_cast<int32_t>(ratio < kMost ? ratio : kMost);
}

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_NS_SPECTRUM_H_
