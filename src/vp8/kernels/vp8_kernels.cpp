/*
 * Fills the process's table of pixel kernels to suit the processor. The detected features become a
 * word of bits, the environment may narrow it, and the word is turned back into the features that
 * select the fillers. The table is written without a lock, so it has to be complete before another
 * thread calls through it.
 */
#include "vp8/kernels/vp8_kernels.h"

#include <cstdlib>
#include <mutex>

#include "vp8/kernels/variants.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kSse2 = 0x04;
constexpr uint32_t kSsse3 = 0x10;
constexpr uint32_t kSse41 = 0x20;

// False when the variable is absent or empty; text that is no number counts as 0.
bool ReadWord(const char* name, uint32_t* word) {
  // Base 0 takes 0x14 as well as 20. On false the word keeps what the caller put there.
  const char* const text = std::getenv(name);
  if (!text || !*text) return false;
  *word = static_cast<uint32_t>(std::strtoll(text, nullptr, 0));
  return true;
}

}  // namespace

vp8_kernel_table vp8_kernels;

// Later fillers overwrite entries of earlier ones, so the order of the calls decides which form
// wins.
void vp8_init_kernels(vp8_kernel_table* table, CpuFeatures features) {
  vp8_init_interpolation(table);
  vp8_init_intra_prediction(table);
  vp8_init_inverse_transforms(table);
  vp8_init_loop_filters(table);
  vp8_init_postproc(table);
  vp8_init_sad(table);
  vp8_init_variance(table);
  vp8_init_residual(table);

  if (features & kCpuSse2) {
    vp8_init_interpolation_sse2(table);
    vp8_init_intra_prediction_sse2(table);
    vp8_init_inverse_transforms_sse2(table);
    vp8_init_loop_filters_sse2(table);
    vp8_init_postproc_sse2(table);
    vp8_init_residual_sse2(table);
    vp8_init_sad_sse2(table);
    vp8_init_variance_sse2(table);
  }
  if (features & kCpuSsse3) {
    vp8_init_interpolation_ssse3(table);
    vp8_init_postproc_ssse3(table);
  }
  if (features & kCpuSse41) vp8_init_sad_sse41(table);
}

CpuFeatures vp8_cpu_features(uint32_t caps) {
  CpuFeatures features = kCpuPlain;
  if (caps & kSse2) features |= kCpuSse2;
  if (caps & kSsse3) features |= kCpuSsse3;
  if (caps & kSse41) features |= kCpuSse41;
  return features;
}

uint32_t vp8_detect_simd_caps() {
  const CpuFeatures features = CpuInfo::Features();
  uint32_t present = 0;
  if (features & kCpuSse2) present |= kSse2;
  if (features & kCpuSsse3) present |= kSsse3;
  if (features & kCpuSse41) present |= kSse41;

  uint32_t wanted = ~0u;
  // The mask counts only when the first variable is absent or empty. With 0x34 present and 0x14
  // wanted, 0x14 is left.
  if (!ReadWord("VP8_SIMD_CAPS", &wanted)) ReadWord("VP8_SIMD_CAPS_MASK", &wanted);
  return present & wanted;  // a forced feature that is not there would be an illegal instruction
}

void vp8_rtcd_setup(uint32_t caps) { vp8_init_kernels(&vp8_kernels, vp8_cpu_features(caps)); }

void vp8_rtcd() {
  // Threads that come while the table is being filled wait for it. Later changes to the
  // environment have no effect.
  static std::once_flag once;
  std::call_once(once, [] { vp8_rtcd_setup(vp8_detect_simd_caps()); });
}

}  // namespace OrvanRTC
