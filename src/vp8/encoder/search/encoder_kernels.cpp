/*
 * Completes the shared kernel table with the encoder's searches and denoising filters, and copies
 * block-size sets from it into a compressor. vp8_init_variance_sets takes the pointers as they
 * stand at that moment, so the table must be filled before it runs.
 */
#include "vp8/encoder/search/encoder_kernels.h"

#include <mutex>

#include "vp8/encoder/macroblock/temporal_denoiser.h"
#include "vp8/encoder/search/motion_search.h"

namespace OrvanRTC {

void vp8_init_encoder_kernels(vp8_kernel_table* table, CpuFeatures features) {
  // The searches are built on the table's own SADs.
  table->full_search_sad = vp8_full_search_sad;
  table->refining_search_sad = vp8_refining_search_sad;
  table->diamond_search_sad = vp8_diamond_search_sad;
  table->denoiser_filter = vp8_denoiser_filter;
  table->denoiser_filter_uv = vp8_denoiser_filter_uv;
  // Comes last so that what it installs is not overwritten by the plain filters.
  if (features & kCpuSse2) vp8_init_denoiser_filters_sse2(table);
}

void vp8_encoder_rtcd() {
  static std::once_flag once;
  std::call_once(once, [] {
    vp8_init_encoder_kernels(&vp8_kernels, vp8_cpu_features(vp8_detect_simd_caps()));
  });
}

void vp8_init_variance_sets(vp8_comp* cpi) {
  const vp8_kernel_table& k = vp8_kernels;
  vp8_variance_fn_set* const sets = cpi->variance_sets;
  // The sets run 16x8, 8x16, 8x8, 4x4, 16x16. A null half-sample entry makes the fractional search
  // use sub_pixel_variance instead.
  sets[0] = {k.sad16x8, k.variance16x8, k.sub_pixel_variance16x8, nullptr, nullptr,
             nullptr,   k.sad16x8x4d};
  sets[1] = {k.sad8x16, k.variance8x16, k.sub_pixel_variance8x16, nullptr, nullptr,
             nullptr,   k.sad8x16x4d};
  sets[2] = {k.sad8x8, k.variance8x8, k.sub_pixel_variance8x8, nullptr, nullptr,
             nullptr,  k.sad8x8x4d};
  sets[3] = {k.sad4x4, k.variance4x4, k.sub_pixel_variance4x4, nullptr, nullptr,
             nullptr,  k.sad4x4x4d};
  sets[4] = {k.sad16x16,
             k.variance16x16,
             k.sub_pixel_variance16x16,
             k.variance_halfpixvar16x16_h,
             k.variance_halfpixvar16x16_v,
             k.variance_halfpixvar16x16_hv,
             k.sad16x16x4d};
}

}  // namespace OrvanRTC
