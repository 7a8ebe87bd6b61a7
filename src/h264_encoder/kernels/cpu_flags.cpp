/*
 * Translates between the encoder's flag words and the feature set that selects kernels, with both
 * directions bounded by what CpuInfo reports.
 */
#include "h264_encoder/kernels/cpu_flags.h"

namespace OrvanRTC {

// Sets that build on others carry the lower bits too: AVX2 is 0x4000 plus FMA3, AVX and everything
// up to SSE4.2.
const h264_cpu_flag_name_t h264_cpu_flag_names[28] = {
    {"MMX2", 0x7},
    {"MMXEXT", 0x7},
    {"SSE", 0xf},
    {"SSE2Slow", 0x8001f},
    {"SSE2", 0x1f},
    {"SSE2Fast", 0x10001f},
    {"SSE3", 0x3f},
    {"SSSE3", 0x7f},
    {"SSE4.1", 0xff},
    {"SSE4", 0xff},
    {"SSE4.2", 0x1ff},
    {"AVX", 0x5ff},
    {"XOP", 0xdff},
    {"FMA4", 0x15ff},
    {"FMA3", 0x25ff},
    {"AVX2", 0x65ff},
    {"Cache32", kH264CpuCache32},
    {"Cache64", kH264CpuCache64},
    {"LZCNT", kH264CpuLzcnt},
    {"BMI1", kH264CpuBmi1},
    {"BMI2", kH264CpuBmi1 | kH264CpuBmi2},
    {"SlowCTZ", kH264CpuSlowCtz},
    {"SlowAtom", kH264CpuSlowAtom},
    {"SlowPshufb", kH264CpuSlowPshufb},
    {"SlowPalignr", kH264CpuSlowPalignr},
    {"SlowShuffle", kH264CpuSlowShuffle},
    {"UnalignedStack", kH264CpuUnalignedStack},
    {"", 0},
};

// Tests run from the highest set down, as the first hit decides. The words equal those of the same
// names in the table above.
uint32_t h264_cpu_detect() {
  const CpuFeatures features = CpuInfo::Features();
  if (features & kCpuAvx2) return 0x65ff;
  if (features & kCpuSse41) return 0xff;
  if (features & kCpuSsse3) return 0x7f;
  if (features & kCpuSse2) return 0x1f;
  return 0;
}

// Bits are tested one by one, so 0x4000 alone gives AVX2 without SSE2.
CpuFeatures h264_cpu_features(uint32_t flags) {
  CpuFeatures features = kCpuPlain;
  if (flags & kH264CpuSse2) features |= kCpuSse2;
  if (flags & kH264CpuSsse3) features |= kCpuSsse3;
  if (flags & kH264CpuSse41) features |= kCpuSse41;
  if (flags & kH264CpuAvx2) features |= kCpuAvx2;
  return features & CpuInfo::Features();
}

}  // namespace OrvanRTC
