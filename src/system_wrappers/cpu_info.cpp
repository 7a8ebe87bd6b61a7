/*
 * Asks the processor for its instruction sets and the system for its core count. Features()
 * queries the processor directly, so replacing HasFeature does not change its result.
 */
#include "system_wrappers/cpu_info.h"

#include <unistd.h>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

int DetectFeature(int feature) {
  switch (feature) {
    case kFeatureSse2:
      return __builtin_cpu_supports("sse2") != 0;
    case kFeatureSse3:
      return __builtin_cpu_supports("sse3") != 0;
    default:
      return 0;
  }
}

}  // namespace

int (*CpuInfo::HasFeature)(int feature) = DetectFeature;

uint32_t CpuInfo::NumberOfCores() {
  // Counted and traced once, at the first call; later calls return the same number even if cores
  // come or go.
  static const uint32_t cores = [] {
    const int64_t online = sysconf(_SC_NPROCESSORS_ONLN);
    // sysconf gives -1 on failure, which counts as one core.
    const uint32_t count = online > 0 ? static_cast<uint32_t>(online) : 1;
    Tracer(kModulePlatform).Info("Available number of cores:%u", count);
    return count;
  }();
  return cores;
}

CpuFeatures CpuInfo::Features() {
  CpuFeatures features = kCpuPlain;
  if (__builtin_cpu_supports("sse2")) features |= kCpuSse2;
  if (__builtin_cpu_supports("ssse3")) features |= kCpuSsse3;
  if (__builtin_cpu_supports("sse4.1")) features |= kCpuSse41;
  if (__builtin_cpu_supports("avx2")) features |= kCpuAvx2;
  return features;
}

}  // namespace OrvanRTC
