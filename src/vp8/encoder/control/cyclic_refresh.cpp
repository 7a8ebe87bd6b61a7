/*
 * Fills the segment map and the four segments' settings anew for each frame of the first layer.
 * Segment 1 gets either the next macroblocks of a round that a cursor carries on from frame to
 * frame, or the still ones that pass the denoiser's threshold. The frame's index must be final
 * before the call, as the segment stores its difference from it.
 */
#include "vp8/encoder/control/cyclic_refresh.h"

#include <algorithm>
#include <cstring>

#include "vp8/encoder/macroblock/temporal_denoiser.h"

namespace OrvanRTC {
namespace {

constexpr uint8_t kRefreshSegment = 1;

// In noisy scenes the denoiser's still macroblocks are the segment.
bool FollowsDenoiser(const vp8_comp* cpi, int q) {
  const vp8_denoiser* const denoiser = cpi->temporal_denoiser;
  return denoiser && denoiser->mode == VP8_DENOISE_AGGRESSIVE &&
         q < denoiser->parameters.q_threshold;
}

void ChooseNextMacroblocks(vp8_comp* cpi) {
  // The cursor wraps at the end, and the visit count ends the loop when too few are free. A state
  // of -2 is raised on two visits and chosen on the third.
  const int count = cpi->common.mb_count;
  int left = cpi->cyclic_refresh_count;
  int i = cpi->cyclic_refresh_index;
  for (int visited = 0; left > 0 && visited < count; ++visited) {
    int8_t& state = cpi->cyclic_refresh_map[i];
    if (state == 0) {
      cpi->segmentation_map[i] = kRefreshSegment;
      --left;
    } else if (state < 0) {
      ++state;
    }
    i = i + 1 == count ? 0 : i + 1;
  }
  cpi->cyclic_refresh_index = i;
}

}  // namespace

void vp8_cyclic_background_refresh(vp8_comp* cpi, int q) {
  vp8_macroblockd& xd = cpi->mb.xd;
  if (cpi->current_layer > 0) {
    xd.segmentation_enabled = false;
    xd.update_mb_segmentation_map = xd.update_mb_segmentation_data = false;
    return;
  }
  int filter_delta = 0;
  cpi->cyclic_refresh_q = q / 2;
  std::memset(cpi->segmentation_map, 0, cpi->common.mb_count);
  if (cpi->common.frame_type != VP8_KEY_FRAME) {
    if (FollowsDenoiser(cpi, q)) {
      // The index stays the frame's own here; only the loop filter is turned down in these
      // macroblocks.
      cpi->cyclic_refresh_q = q;
      filter_delta = -63;
      for (int i = 0; i < cpi->common.mb_count; ++i) {
        cpi->segmentation_map[i] =
            cpi->consec_zero_last[i] > cpi->temporal_denoiser->parameters.consec_zero_last;
      }
    } else {
      ChooseNextMacroblocks(cpi);
    }
  }

  xd.segmentation_enabled = true;
  xd.update_mb_segmentation_map = xd.update_mb_segmentation_data = true;
  xd.segment_data_absolute = false;
  std::fill_n(cpi->segment_quantiser, 4, int8_t{0});
  std::fill_n(cpi->segment_filter_level, 4, int8_t{0});
  // Without the denoiser, a q of 61 gives the segment 30, so -31 is stored.
  cpi->segment_quantiser[kRefreshSegment] = static_cast<int8_t>(cpi->cyclic_refresh_q - q);
  cpi->segment_filter_level[kRefreshSegment] = static_cast<int8_t>(filter_delta);
}

}  // namespace OrvanRTC
