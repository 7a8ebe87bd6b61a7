/*
 * Merges frame_to_show into post_proc_buffer, which holds the last output and is updated in place.
 * For each macroblock StillQuarters finds the parts that do not move; Enhance blends those with
 * the old samples or, if they differ too much, replaces them, and moving parts are simply copied.
 * The base quantiser indices of the two frames set how much difference is tolerated and how much
 * the new samples weigh. The buffer must therefore still hold the preceding output, at the same
 * size, when a frame starts.
 */
#include "vp8/common/vp8_mfqe.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "vp8/common/vp8_common.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// The same place in the new frame and in the last output.
struct Planes {
  const uint8_t* current[3];
  uint8_t* previous[3];
  int current_stride[3];
  int previous_stride[3];

  Planes At(int x, int y) const {  // in luma samples, even
    Planes moved = *this;
    for (int i = 0; i < 3; ++i) {
      // Chroma has half the resolution both ways: At(8, 8) moves luma by 8 rows and 8 samples, U
      // and V by 4 and 4.
      const int shift = i > 0;
      moved.current[i] += static_cast<ptrdiff_t>(y >> shift) * current_stride[i] + (x >> shift);
      moved.previous[i] += static_cast<ptrdiff_t>(y >> shift) * previous_stride[i] + (x >> shift);
    }
    return moved;
  }
};

uint32_t RoundedRoot(uint32_t x) {
  uint32_t root = 0;
  while ((root + 1) * (root + 1) <= x) ++root;
  // Rounds to the nearest root: x lies above (root + 0.5)² exactly when it reaches root² + root +
  // 1. So 6 gives 2 and 7 gives 3.
  return root * root + root + 1 <= x ? root + 1 : root;
}

void Copy(const Planes& planes, int size) {
  for (int i = 0; i < 3; ++i) {
    const int side = i ? size / 2 : size;
    for (int row = 0; row < side; ++row) {
      std::memcpy(planes.previous[i] + row * planes.previous_stride[i],
                  planes.current[i] + row * planes.current_stride[i], side);
    }
  }
}

void Blend4x4(const uint8_t* source, int source_stride, uint8_t* dst, int dst_stride, int weight) {
  for (int row = 0; row < 4; ++row) {
    for (int x = 0; x < 4; ++x) {
      uint8_t& sample = dst[row * dst_stride + x];
      // `weight` is the share of the new sample in sixteenths: 100 over 60 with weight 4 gives
      // (400 + 720 + 8) >> 4 = 70.
      sample = static_cast<uint8_t>(
          (source[row * source_stride + x] * weight + sample * (16 - weight) + 8) >> 4);
    }
  }
}

// A block of 16 or 8 luma samples' side, and its chroma.
void Enhance(const Planes& planes, int size, int qcurr, int qprev) {
  // With a stride of 0 every row is compared to these same zeros, which yields the variance of the
  // block itself.
  static constexpr uint8_t kZeros[16] = {};
  const bool large = size == 16;
  const vp8_variance_fn luma = large ? vp8_kernels.variance16x16 : vp8_kernels.variance8x8;
  const vp8_variance_fn chroma = large ? vp8_kernels.variance8x8 : vp8_kernels.variance4x4;
  const auto mean = [](uint32_t sum, int samples_log2) {
    return (sum + (1u << (samples_log2 - 1))) >> samples_log2;
  };
  const int luma_log2 = large ? 8 : 6;

  uint32_t sse;
  const uint32_t activity =
      mean(luma(planes.current[0], planes.current_stride[0], kZeros, 0, &sse), luma_log2);
  const uint32_t activity_before =
      mean(luma(planes.previous[0], planes.previous_stride[0], kZeros, 0, &sse), luma_log2);
  uint32_t errors[3];
  for (int i = 0; i < 3; ++i) {
    (i ? chroma : luma)(planes.current[i], planes.current_stride[i], planes.previous[i],
                        planes.previous_stride[i], &sse);
    // Uses the squared error and not the returned variance, so a plain shift in brightness counts
    // as a difference too. Chroma has a quarter of the samples, hence 2 less in the logarithm.
    errors[i] = mean(sse, i ? luma_log2 - 2 : luma_log2);
  }

  // Needs `qcurr` to be at least `qprev`. The loops add the whole part of log2 of the old activity
  // and of log4 of `qprev`: with indices 60 and 20 and activity 100 this is 2 + 6 + 2 = 10.
  uint32_t threshold = (qcurr - qprev) >> 4;
  for (uint32_t rest = activity_before; rest >>= 1;) ++threshold;
  for (int rest = qprev; rest >>= 2;) ++threshold;
  const uint32_t square = threshold * threshold;
  // A threshold of 0 always ends here, since no error is below 0, so the division further down
  // never meets it.
  if (errors[0] >= square || 4 * errors[1] >= square || 4 * errors[2] >= square ||
      activity_before > 5 * activity) {
    Copy(planes, size);
    return;
  }

  // The larger the error, the more of the new frame is taken. Error 50 with threshold 10 and an
  // index gap of 40 gives 7 * 16 / 10 = 11, halved to 5. As the error is below the square, the
  // weight cannot exceed 16.
  const int weight =
      static_cast<int>(RoundedRoot(errors[0]) * 16 / threshold) >> ((qcurr - qprev) >> 5);
  // Weight 0 would keep the old samples, which are already in place.
  if (weight == 0) return;
  for (int i = 0; i < 3; ++i) {
    const int side = i ? size / 2 : size;
    const auto blend = side == 16  ? vp8_kernels.filter_by_weight16x16
                       : side == 8 ? vp8_kernels.filter_by_weight8x8
                                   : Blend4x4;
    blend(planes.current[i], planes.current_stride[i], planes.previous[i],
          planes.previous_stride[i], weight);
  }
}

// Vectors are in eighths, so this allows a quarter of a sample either way.
bool IsStill(vp8_mv mv) { return std::abs(mv.row) <= 2 && std::abs(mv.col) <= 2; }

// One bit for each quarter of the macroblock that does not move.
int StillQuarters(const vp8_common* cm, const vp8_mode_info& info) {
  constexpr int kAll = 15;
  // These count as still whatever their vectors say; the error test in Enhance then decides
  // whether old samples survive.
  if (cm->frame_type == VP8_KEY_FRAME || info.mb_skip_coeff) return kAll;
  // Relies on the order of the enum, in which the modes after B_PRED are those with vectors. Intra
  // macroblocks thus count as moving.
  if (info.mode != SPLITMV) return info.mode > B_PRED && IsStill(info.mv) ? kAll : 0;
  int still = 0;
  for (int quarter = 0; quarter < 4; ++quarter) {
    // Quarter 3 starts at block 10 and covers 10, 11, 14 and 15.
    const int first = (quarter / 2) * 8 + (quarter % 2) * 2;
    if (IsStill(info.bmi[first].mv) && IsStill(info.bmi[first + 1].mv) &&
        IsStill(info.bmi[first + 4].mv) && IsStill(info.bmi[first + 5].mv)) {
      still |= 1 << quarter;
    }
  }
  return still;
}

}  // namespace

void vp8_multiframe_quality_enhance(vp8_common* cm) {
  const yv12_buffer_config& frame = *cm->frame_to_show;
  const yv12_buffer_config& output = cm->post_proc_buffer;
  const Planes planes = {{frame.y_buffer, frame.u_buffer, frame.v_buffer},
                         {output.y_buffer, output.u_buffer, output.v_buffer},
                         {frame.y_stride, frame.uv_stride, frame.uv_stride},
                         {output.y_stride, output.uv_stride, output.uv_stride}};
  const int qcurr = cm->base_qindex;
  const int qprev = cm->postproc_state.last_base_qindex;
  for (int row = 0; row < cm->mb_rows; ++row) {
    for (int column = 0; column < cm->mb_cols; ++column) {
      const Planes here = planes.At(16 * column, 16 * row);
      const int still = StillQuarters(cm, cm->mode_info[row * cm->mode_info_stride + column]);
      if (still == 15) {
        Enhance(here, 16, qcurr, qprev);
      } else if (still == 0) {
        Copy(here, 16);
      } else {
        // Only split macroblocks come here, as the other modes are still or moving as a whole.
        for (int quarter = 0; quarter < 4; ++quarter) {
          const Planes part = here.At((quarter % 2) * 8, (quarter / 2) * 8);
          if (still >> quarter & 1) {
            Enhance(part, 8, qcurr, qprev);
          } else {
            Copy(part, 8);
          }
        }
      }
    }
  }
}

}  // namespace OrvanRTC
