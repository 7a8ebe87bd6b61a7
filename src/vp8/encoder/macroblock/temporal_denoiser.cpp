/*
 * Blends a macroblock's source with its denoised past when the two differ by no more than grain.
 * For each macroblock, vp8_denoiser_denoise_mb lets Compensate fetch the past, notes the
 * difference in `changes`, filters or copies, and smooths edges towards its neighbours. After the
 * picture vp8_denoiser_learn_grain turns those notes into the grain level that the next pictures
 * are judged by. That level starts at 0, so nothing is filtered before a picture has been learnt
 * from. The running average at INTRA_FRAME collects the result.
 */
#include "vp8/encoder/macroblock/temporal_denoiser.h"

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <limits>
#include <utility>

#include "vp8/common/vid_memory.h"
#include "vp8/common/vp8_loop_filter.h"
#include "vp8/common/vp8_prediction.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kMotionThreshold = 25 * 25;  // squared length, in eighths of a sample
constexpr int64_t kSseDifference = 5120;
constexpr uint32_t kSse = 10240;
constexpr uint32_t kHighSse = 15360;
constexpr int kSmoothingLevel = 32;
// Squared errors of a macroblock below which grain is left alone: it costs few bits. A moving
// picture would lose more by the errors that vectors leave than it wins.
constexpr uint32_t kFaintGrain = 3 * 256;
constexpr uint32_t kFaintMovingGrain = 14 * 256;

// kNotFiltered is 0, so the zeroed map of a new denoiser reads as not filtered.
enum State : uint8_t { kNotFiltered, kFilteredStill, kFilteredMoving };

uint32_t SquaredLength(vp8_mv mv) {
  return static_cast<uint32_t>(mv.row * mv.row) + static_cast<uint32_t>(mv.col * mv.col);
}

// Sets only the plane pointers and strides; the other fields of the view keep what they held.
void View(yv12_buffer_config* view, const yv12_buffer_config& frame, int y_offset, int uv_offset) {
  view->y_buffer = frame.y_buffer + y_offset;
  view->u_buffer = frame.u_buffer + uv_offset;
  view->v_buffer = frame.v_buffer + uv_offset;
  view->y_stride = frame.y_stride;
  view->uv_stride = frame.uv_stride;
}

// Where the macroblock's past is: the better of the best vector and none. `best_sse` follows.
void Compensate(const vp8_denoiser& denoiser, vp8_macroblock* x, bool may_move, uint32_t* best_sse,
                uint32_t zero_mv_sse, int y_offset, int uv_offset) {
  vp8_macroblockd& xd = x->xd;
  vp8_mode_info& info = *xd.mode_info_context;
  // The predictor reads its mode, vector and buffers from xd, so the candidate is put there for
  // the call. All three are restored at the end, or the macroblock would be coded with the
  // denoiser's choice.
  const vp8_mode_info saved_info = info;
  const yv12_buffer_config saved_pre = xd.pre, saved_dst = xd.dst;

  // A bias below 100 favours standing still: at 95, an error of 10000 counts as 9500. The product
  // is formed in 64 bits, as it may exceed 32.
  const auto biased_sse =
      static_cast<uint32_t>(uint64_t{zero_mv_sse} * denoiser.parameters.zero_mv_bias / 100);
  info.ref_frame = x->best_reference_frame;
  info.mode = x->best_inter_mode;
  info.mv = x->best_mv;
  info.need_to_clamp_mvs = x->need_to_clamp_best_mv;
  const int64_t gain = int64_t{biased_sse} - *best_sse;
  // A vector of length 25 or less must win by more than 5120, a longer one by anything above 0.
  // With a biased error of 19000 against 15000, a short vector is given up and a long one kept.
  const int64_t needed_gain = SquaredLength(x->best_mv) <= kMotionThreshold ? kSseDifference : 0;
  if (!may_move || info.ref_frame == INTRA_FRAME || gain <= needed_gain) {
    info.ref_frame = x->best_zero_mv_reference_frame;
    // The choice is also stored in x, because the caller takes the strength of the motion from
    // best_mv afterwards.
    info.mode = x->best_inter_mode = ZEROMV;
    info.mv = x->best_mv = {};
    info.need_to_clamp_mvs = false;
    *best_sse = biased_sse;
  }
  // Predicts from the denoised average of the chosen reference, not from the coded frame, so that
  // cleaning adds up over time.
  View(&xd.pre, denoiser.running_average[info.ref_frame], y_offset, uv_offset);
  View(&xd.dst, denoiser.compensated_average, y_offset, uv_offset);
  // In this mode the caller leaves chroma alone, so no chroma past is needed.
  if (denoiser.mode == VP8_DENOISE_LUMA) {
    vp8_build_inter16x16_predictors_mby(&xd, xd.dst.y_buffer, xd.dst.y_stride);
  } else {
    vp8_build_inter_predictors_mb(&xd);
  }

  xd.pre = saved_pre;
  xd.dst = saved_dst;
  info = saved_info;
}

// Hides the edges between macroblocks that were filtered in different ways.
void SmoothEdges(const vp8_comp* cpi, vp8_macroblock* x, uint8_t* luma, int stride,
                 const uint8_t* state, int mb_row, int mb_col) {
  const vp8_loop_filter_info limits =
      vp8_loop_filter_limits(cpi->common.lf_info, kSmoothingLevel, VP8_INTER_FRAME);
  // A macroblock filtered with motion is smoothed whatever its neighbour's state. The states to
  // the left and above are read, so those macroblocks must have been handled before this one.
  const auto differs = [state](int distance) {
    return *state == kFilteredMoving || *state != state[-distance];
  };
  const bool left = mb_col > 0 && differs(1);
  const bool top = mb_row > 0 && differs(cpi->common.mb_cols);
  if (left) vp8_kernels.loop_filter_mbv(luma, nullptr, nullptr, stride, 0, &limits);
  if (top) vp8_kernels.loop_filter_mbh(luma, nullptr, nullptr, stride, 0, &limits);
  // The edge filter worked on the average; the copy makes the source that is coded match it again.
  if (left || top) vp8_kernels.copy_mem16x16(luma, stride, x->source_luma, 16);
}

}  // namespace

int vp8_denoiser_allocate(vp8_denoiser* denoiser, int width, int height, int mb_rows, int mb_cols,
                          int mode) {
  *denoiser = {};
  // A failure doesn't stop the later allocations; the check below frees whatever was obtained.
  bool allocated = true;
  const auto allocate = [&](yv12_buffer_config* frame) {
    allocated &= vp8_yv12_alloc_frame_buffer(frame, width, height, kVp8BorderInPixels) == 0;
  };
  for (yv12_buffer_config& frame : denoiser->running_average) allocate(&frame);
  allocate(&denoiser->compensated_average);
  allocate(&denoiser->last_source);
  denoiser->state = static_cast<uint8_t*>(vid_calloc(mb_rows, mb_cols));
  denoiser->changes = static_cast<vp8_denoiser_change*>(
      vid_calloc(static_cast<size_t>(mb_rows) * mb_cols, sizeof(vp8_denoiser_change)));
  if (!allocated || !denoiser->state || !denoiser->changes) {
    vp8_denoiser_free(denoiser);
    return 1;
  }
  // The highest value lets the first picture that tells set the grain by itself, as learning takes
  // the smaller of two.
  denoiser->calm_variance = std::numeric_limits<uint32_t>::max();
  denoiser->mb_cols = mb_cols;
  vp8_denoiser_set_parameters(denoiser, mode);

  struct Thresholds {
    int above;  // samples
    int aggressive;
    uint32_t bitrate;
  };
  static constexpr Thresholds kThresholds[] = {
      {921600, 180, 2500000}, {518400, 120, 1000000}, {307200, 100, 600000}, {-1, 80, 400000}};
  // The area must exceed a row's limit: 1280x720 is exactly 921600 and so takes the second row,
  // with 120 and 1000000. The limit of -1 ends the search for even the smallest picture.
  const Thresholds* thresholds = kThresholds;
  while (width * height <= thresholds->above) ++thresholds;
  denoiser->aggressive_threshold = thresholds->aggressive;
  denoiser->bitrate_threshold = thresholds->bitrate;
  denoiser->q_threshold_up = 80;
  denoiser->q_threshold_down = 128;
  return 0;
}

void vp8_denoiser_free(vp8_denoiser* denoiser) {
  for (yv12_buffer_config& frame : denoiser->running_average) {
    vp8_yv12_de_alloc_frame_buffer(&frame);
  }
  vp8_yv12_de_alloc_frame_buffer(&denoiser->compensated_average);
  vp8_yv12_de_alloc_frame_buffer(&denoiser->last_source);
  vid_free(denoiser->state);
  vid_free(denoiser->changes);
  denoiser->state = nullptr;
  denoiser->changes = nullptr;
}

// Any mode other than luma or aggressive becomes VP8_DENOISE_ALL.
void vp8_denoiser_set_parameters(vp8_denoiser* denoiser, int mode) {
  denoiser->mode = mode == VP8_DENOISE_LUMA         ? VP8_DENOISE_LUMA
                   : mode == VP8_DENOISE_AGGRESSIVE ? VP8_DENOISE_AGGRESSIVE
                                                    : VP8_DENOISE_ALL;
  if (denoiser->mode == VP8_DENOISE_AGGRESSIVE) {
    // Accepts vectors up to length 100, where the normal set below stops near 70, and doubles the
    // error limit. The normal set's increase_filter_scale of 0 means that no motion is small
    // enough to turn on stronger filtering.
    denoiser->parameters = {2, 16, 1, 60, 75, 85, 15};
  } else {
    denoiser->parameters = {1, 8, 0, 95, 100, 0, -1};
  }
}

void vp8_denoiser_learn_grain(vp8_denoiser* denoiser, int mb_count) {
  vp8_denoiser_change* const changes = denoiser->changes;
  const auto still =
      std::count_if(changes, changes + mb_count, [](const auto& c) { return c.stands_still; });
  // Reorders the entries, so from here on they no longer belong to macroblocks by index.
  vp8_denoiser_change* const end =
      std::partition(changes, changes + mb_count, [](const auto& c) { return c.known; });
  // With half the macroblocks or fewer known, the grain and calm_variance stay as they were.
  if (end - changes > mb_count / 2) {
    // The tenth part from below stands for the calmest: of 300 known entries, the one that sorting
    // would put at index 30.
    vp8_denoiser_change* const calm = changes + (end - changes) / 10;
    std::nth_element(changes, calm, end,
                     [](const auto& a, const auto& b) { return a.variance < b.variance; });
    // The first picture of another scene differs everywhere.
    const uint32_t before = std::exchange(denoiser->calm_variance, calm->variance);
    // One picture cannot raise the grain: after 500, a picture of 3000 still gives 500, and only a
    // second one gives 3000. A lower value counts at once.
    const uint32_t grain = std::min(before, calm->variance);
    const uint32_t faint = still > mb_count * 2 / 3 ? kFaintGrain : kFaintMovingGrain;
    denoiser->grain = grain >= faint ? grain : 0;
  }
  // A macroblock without a past writes no entry, so old ones must be cleared or they would count
  // again.
  std::fill_n(changes, mb_count, vp8_denoiser_change{});
}

void vp8_denoiser_denoise_mb(vp8_comp* cpi, vp8_macroblock* x, uint32_t best_sse,
                             uint32_t zero_mv_sse, int recon_y_offset, int recon_uv_offset,
                             int mb_row, int mb_col) {
  vp8_denoiser& denoiser = *cpi->temporal_denoiser;
  const auto& parameters = denoiser.parameters;
  const yv12_buffer_config& past = denoiser.compensated_average;
  const yv12_buffer_config& average = denoiser.running_average[INTRA_FRAME];
  const int stride = average.y_stride;
  uint8_t* const luma = average.y_buffer + recon_y_offset;
  const int index = mb_row * denoiser.mb_cols + mb_col;
  uint8_t* const state = denoiser.state + index;

  // The vectors of a frame that builds on an older one don't lead into the newest average, where
  // only what stands still is in its place.
  const vp8_common& cm = cpi->common;
  const bool may_move = !cm.frame_id_mode || denoiser.last_frame_id == cm.last_ref_frame_id;
  const bool has_past = x->best_zero_mv_reference_frame != INTRA_FRAME;
  bool is_grain = false;
  if (has_past) {
    // Judged before Compensate, which may overwrite best_sse. With a best error of 8000, standing
    // still may cost up to 10000.
    const bool stands_still = zero_mv_sse <= uint64_t{best_sse} * 5 / 4;
    Compensate(denoiser, x, may_move, &best_sse, zero_mv_sse, recon_y_offset, recon_uv_offset);
    uint32_t squares;
    const uint32_t variance = vp8_kernels.variance16x16(
        x->source_luma, 16, past.y_buffer + recon_y_offset, past.y_stride, &squares);
    // Variance leaves out a uniform shift in brightness, while `squares` below includes it. A
    // macroblock that moved but whose vector can't be followed is noted as unknown, since it was
    // compared with the wrong place.
    denoiser.changes[index] = {variance, may_move || stands_still, stands_still};
    // What differs by more has moved or changed its light, and would be held back.
    is_grain = squares < 2 * denoiser.grain;
  }
  // Read after Compensate, which sets the vector to zero when it decides against motion.
  const uint32_t motion = SquaredLength(x->best_mv);
  if (motion < parameters.increase_filter_scale * kMotionThreshold) x->increase_denoising = true;
  // In the normal set 10240, or 15360 with increase_denoising; in the aggressive one 20480 or
  // 30720.
  const uint32_t sse_limit =
      parameters.sse_threshold_scale * (x->increase_denoising ? kHighSse : kSse);

  *state = kNotFiltered;
  // The cheap tests come first, so the filter runs only where they pass. Its result of 0 leads to
  // the copy below, so the average receives this macroblock either way and can serve as a past
  // later.
  if (is_grain && best_sse <= sse_limit &&
      motion <= parameters.motion_threshold_scale * kMotionThreshold &&
      vp8_kernels.denoiser_filter(past.y_buffer + recon_y_offset, past.y_stride, luma, stride,
                                  x->source_luma, 16, motion, x->increase_denoising)) {
    *state = motion > 0 ? kFilteredMoving : kFilteredStill;
  } else {
    vp8_kernels.copy_mem16x16(x->source_luma, 16, luma, stride);
  }

  if (denoiser.mode != VP8_DENOISE_LUMA) {
    for (const auto plane : {&yv12_buffer_config::u_buffer, &yv12_buffer_config::v_buffer}) {
      uint8_t* const signal = x->src.*plane;
      uint8_t* const chroma = average.*plane + recon_uv_offset;
      // Chroma is filtered only where luma was filtered without motion; elsewhere it is copied,
      // which keeps the average complete.
      if (*state != kFilteredStill ||
          !vp8_kernels.denoiser_filter_uv(past.*plane + recon_uv_offset, past.uv_stride, chroma,
                                          average.uv_stride, signal, x->src.uv_stride, 0, 0)) {
        vp8_kernels.copy_mem8x8(signal, x->src.uv_stride, chroma, average.uv_stride);
      }
    }
  }
  SmoothEdges(cpi, x, luma, stride, state, mb_row, mb_col);
}

}  // namespace OrvanRTC
