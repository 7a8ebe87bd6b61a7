// The processor flag word of the encoder's parameter record, and the feature set that it stands
// for.
#ifndef H264_ENCODER_KERNELS_CPU_FLAGS_H_
#define H264_ENCODER_KERNELS_CPU_FLAGS_H_

#include <cstdint>

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// Only SSE2, SSSE3, SSE4.1 and AVX2 select kernels. The others are kept so that every word and name
// that hosts use stays valid.
enum : uint32_t {
  kH264CpuCmov = 0x1,
  kH264CpuMmx = 0x2,
  kH264CpuMmx2 = 0x4,
  kH264CpuSse = 0x8,
  kH264CpuSse2 = 0x10,
  kH264CpuSse3 = 0x20,
  kH264CpuSsse3 = 0x40,
  kH264CpuSse41 = 0x80,
  kH264CpuSse42 = 0x100,
  kH264CpuLzcnt = 0x200,
  kH264CpuAvx = 0x400,
  kH264CpuXop = 0x800,
  kH264CpuFma4 = 0x1000,
  kH264CpuFma3 = 0x2000,
  kH264CpuAvx2 = 0x4000,
  kH264CpuBmi1 = 0x8000,
  kH264CpuBmi2 = 0x10000,
  kH264CpuCache32 = 0x20000,
  kH264CpuCache64 = 0x40000,
  kH264CpuSse2Slow = 0x80000,
  kH264CpuSse2Fast = 0x100000,
  kH264CpuSlowShuffle = 0x200000,
  kH264CpuUnalignedStack = 0x400000,
  kH264CpuSlowCtz = 0x800000,
  kH264CpuSlowAtom = 0x1000000,
  kH264CpuSlowPshufb = 0x2000000,
  kH264CpuSlowPalignr = 0x4000000,
};

// A name of the option "asm"; instruction sets include all that they imply.
struct h264_cpu_flag_name_t {
  char name[16];
  uint32_t flags;
};

// Ends with a row that has an empty name. Names are matched without regard to case.
extern const h264_cpu_flag_name_t h264_cpu_flag_names[28];

// The word of the best instruction set that this processor offers.
uint32_t h264_cpu_detect();

// What the initialisers of the kernel tables take. Flags may come from the host's text: those that
// this processor lacks are left out.
CpuFeatures h264_cpu_features(uint32_t flags);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_CPU_FLAGS_H_
