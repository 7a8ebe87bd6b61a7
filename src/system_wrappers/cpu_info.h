// What the processor offers; kernel tables are filled by it.
#ifndef SYSTEM_WRAPPERS_CPU_INFO_H_
#define SYSTEM_WRAPPERS_CPU_INFO_H_

#include <cstdint>

namespace OrvanRTC {

enum CpuFeature : int {
  kFeatureSse2 = 0,
  kFeatureSse3 = 1,
};

// A set of the bits below, as the Init functions of kernel tables take it.
using CpuFeatures = uint32_t;
constexpr CpuFeatures kCpuPlain = 0;
constexpr CpuFeatures kCpuSse2 = 1;
constexpr CpuFeatures kCpuSsse3 = 2;
constexpr CpuFeatures kCpuSse41 = 4;
constexpr CpuFeatures kCpuAvx2 = 8;

class CpuInfo {
 public:
  static uint32_t NumberOfCores();

  // Non-zero when present; 0 for any feature without a name above. A variable, so that a test can
  // take features away.
  static int (*HasFeature)(int feature);

  // Everything that this processor has.
  static CpuFeatures Features();
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_CPU_INFO_H_
