/*
 * Gives the shared codec record its starting values and derives filter settings from the stream
 * version. Creation leaves out the token and vector probabilities; the token defaults have a
 * function of their own. Removal only releases the frame buffers and what is allocated with them.
 */
#include "vp8/common/vp8_common.h"

#include <algorithm>
#include <cstring>

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

void vp8_create_common(vp8_common* cm) {
  cm->processor_core_count = static_cast<int32_t>(std::max(CpuInfo::NumberOfCores(), 1u));
  vp8_init_mbmode_probs(cm);
  vp8_default_bmode_probs(cm->fc.sub_block_mode_probs);
  cm->mb_no_coeff_skip = true;
  cm->filter_type = VP8_NORMAL_LOOPFILTER;
}

void vp8_remove_common(vp8_common* cm) { vp8_dealloc_frame_buffers(cm); }

// Version 3 gets the simple filter, bilinear prediction and whole-pixel chroma; version 2 keeps
// the normal filter type but sets no_loop_filter. Values outside 1..3 get the settings of version
// 0.
void vp8_setup_version(vp8_common* cm) {
  const bool simple = cm->version == 1 || cm->version == 3;
  cm->filter_type = simple ? VP8_SIMPLE_LOOPFILTER : VP8_NORMAL_LOOPFILTER;
  cm->use_bilinear_filter = cm->version >= 1 && cm->version <= 3;
  cm->full_pixel = cm->version == 3;
  cm->no_loop_filter = cm->version == 2;
}

void vp8_default_coef_probs(vp8_common* cm) {
  std::memcpy(cm->fc.token_probs, kVp8DefaultTokenProbs, sizeof(cm->fc.token_probs));
}

void vp8_init_mbmode_probs(vp8_common* cm) {
  static constexpr uint8_t kSubVectorProbs[3] = {180, 162, 25};
  std::memcpy(cm->fc.luma_mode_probs, kVp8DefaultLumaModeProbs, sizeof(cm->fc.luma_mode_probs));
  std::memcpy(cm->fc.chroma_mode_probs, kVp8DefaultChromaModeProbs,
              sizeof(cm->fc.chroma_mode_probs));
  std::memcpy(cm->fc.sub_vector_probs, kSubVectorProbs, sizeof(cm->fc.sub_vector_probs));
}

void vp8_default_bmode_probs(uint8_t probs[9]) {
  std::memcpy(probs, kVp8SubBlockModeProbs, sizeof(kVp8SubBlockModeProbs));
}

}  // namespace OrvanRTC
