// Defaults of the parameter record, and the small helpers of the whole encoder.
#include "h264_encoder/common/param.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <numeric>

#include "h264_encoder/kernels/cpu_flags.h"
#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {

// Clears the whole record first, so whatever gets no value below is 0 or null. Clearing releases
// nothing that old pointers held.
void h264_param_default(h264_param_t* param) {
  *param = {};
  param->cpu = h264_cpu_detect();
  param->b_deterministic = 1;
  param->i_sync_lookahead = -1;
  param->i_csp = H264_CSP_I420;
  param->i_level_idc = -1;

  param->vui.i_vidformat = 5;
  param->vui.b_fullrange = -1;
  param->vui.i_colorprim = 2;
  param->vui.i_transfer = 2;
  param->vui.i_colmatrix = -1;

  param->i_frame_reference = 3;
  param->i_keyint_max = 250;
  param->i_scenecut_threshold = 40;
  param->i_bframe = 3;
  param->i_bframe_adaptive = 1;
  param->i_bframe_pyramid = 2;
  param->b_deblocking_filter = 1;
  param->b_cabac = 1;
  param->i_cqm_preset = H264_CQM_FLAT;
  // A weight of 16 is neutral in H.264, so these lists agree with the flat preset set above.
  for (uint8_t* list : {param->cqm_4iy, param->cqm_4py, param->cqm_4ic, param->cqm_4pc})
    std::memset(list, 16, 16);
  for (uint8_t* list : {param->cqm_8iy, param->cqm_8py, param->cqm_8ic, param->cqm_8pc})
    std::memset(list, 16, 64);

  param->i_log_level = 2;

  param->analyse.intra = H264_ANALYSE_I4x4 | H264_ANALYSE_I8x8;
  param->analyse.inter =
      H264_ANALYSE_I4x4 | H264_ANALYSE_I8x8 | H264_ANALYSE_PSUB16x16 | H264_ANALYSE_BSUB16x16;
  param->analyse.b_transform_8x8 = 1;
  param->analyse.i_weighted_pred = 2;
  param->analyse.b_weighted_bipred = 1;
  param->analyse.i_direct_mv_pred = 1;
  param->analyse.i_me_method = H264_ME_HEX;
  param->analyse.i_me_range = 16;
  param->analyse.i_mv_range = -1;
  param->analyse.i_mv_range_thread = -1;
  param->analyse.i_subpel_refine = 7;
  param->analyse.b_chroma_me = 1;
  param->analyse.b_mixed_references = 1;
  param->analyse.i_trellis = 1;
  param->analyse.b_fast_pskip = 1;
  param->analyse.b_dct_decimate = 1;
  param->analyse.f_psy_rd = 1.0f;
  param->analyse.b_psy = 1;
  param->analyse.i_luma_deadzone[0] = 21;
  param->analyse.i_luma_deadzone[1] = 11;

  param->rc.i_rc_method = H264_RC_CRF;
  param->rc.i_qp_constant = 23;
  param->rc.i_qp_max = QP_MAX;
  param->rc.i_qp_step = 4;
  param->rc.f_rf_constant = 23.0f;
  param->rc.f_rate_tolerance = 1.0f;
  param->rc.f_vbv_buffer_init = 0.9f;
  param->rc.f_ip_factor = 1.4f;
  param->rc.f_pb_factor = 1.3f;
  param->rc.i_aq_mode = H264_AQ_VARIANCE;
  param->rc.f_aq_strength = 1.0f;
  param->rc.b_mb_tree = 1;
  param->rc.i_lookahead = 40;
  param->rc.psz_stat_out = "h264_2pass.log";
  param->rc.psz_stat_in = "h264_2pass.log";
  param->rc.f_qcompress = 0.6f;
  param->rc.f_qblur = 0.5f;
  param->rc.f_complexity_blur = 20.0f;

  param->i_frame_packing = -1;
  param->b_repeat_headers = 1;
  param->b_annexb = 1;
  param->b_vfr_input = 1;
  param->i_fps_num = 25;
  param->i_fps_den = 1;
  param->b_tff = 1;
}

// List 1 gets 0 references without B pictures, 1 with them, and 2 once a pyramid is on. In list 0,
// calls and broadcasts stop at 1 whatever i_frame_reference says.
int h264_max_references(const h264_param_t& param, int list) {
  if (list == 1) return param.i_bframe == 0 ? 0 : param.i_bframe_pyramid ? 2 : 1;
  if (param.i_usage == kH264UsageCall || param.i_usage == kH264UsageBroadcast) return 1;
  const bool smart = param.analyse.i_weighted_pred == H264_WEIGHTED_SMART;
  // Smart weighting makes room for two more entries: the default 3 becomes 5, while 15 would give
  // 17 and is cut to 16.
  return std::min(param.i_frame_reference + (smart ? 2 : 0), H264_REF_MAX);
}

// Requests from 4 MiB up start on a 2 MiB boundary, so that huge pages can back them from the
// first byte. One of 3 MiB would fill only one and a half, and takes the ordinary path.
void* h264_malloc(size_t size) {
  constexpr size_t kHugePage = 2 << 20;
  if (size < 2 * kHugePage) return AlignedMalloc(size, 64);  // Half of it could be left over.
  // In small pages, the first use of a fresh frame takes longer than the coding of a picture.
  auto* const memory = static_cast<uint8_t*>(AlignedMalloc(size, kHugePage));
  if (!memory) return nullptr;
  // Has to come before the first write, which would otherwise bring in a small page. The result is
  // ignored, as the block works without huge pages too.
  madvise(memory, size, MADV_HUGEPAGE);
  *memory = 0;  // Gets the first one now; output rarely needs more.
  return memory;
}

// Works on 64-bit copies; the quotients are never larger than the inputs, so narrowing them back
// loses nothing.
void h264_reduce_fraction(uint32_t* n, uint32_t* d) {
  uint64_t n64 = *n;
  uint64_t d64 = *d;
  h264_reduce_fraction64(&n64, &d64);
  *n = static_cast<uint32_t>(n64);
  *d = static_cast<uint32_t>(d64);
}

void h264_reduce_fraction64(uint64_t* n, uint64_t* d) {
  if (*n == 0 || *d == 0) return;
  // Taken before either value changes, and at least 1 because both are nonzero here. With 30000
  // and 1000 it is 1000, which leaves 30 and 1.
  const uint64_t divisor = std::gcd(*n, *d);
  *n /= divisor;
  *d /= divisor;
}

}  // namespace OrvanRTC
