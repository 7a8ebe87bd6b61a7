// Cleans camera noise out of the source while it is coded, with the motion that the coder finds.
#ifndef VP8_ENCODER_MACROBLOCK_TEMPORAL_DENOISER_H_
#define VP8_ENCODER_MACROBLOCK_TEMPORAL_DENOISER_H_

#include <cstdint>

#include "vp8/common/vp8_modes.h"
#include "vp8/common/yv12_buffer.h"
#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

enum vp8_denoiser_mode : int32_t {
  VP8_DENOISE_LUMA = 1,
  VP8_DENOISE_ALL = 2,
  VP8_DENOISE_AGGRESSIVE = 3,
};

// How a macroblock's source differs from its past.
struct vp8_denoiser_change {
  uint32_t variance;
  bool known;  // its past was found
  bool stands_still;
};

struct vp8_denoiser {
  // Denoised video: [INTRA_FRAME] the frame being coded, the others as of each reference.
  yv12_buffer_config running_average[VP8_REFERENCE_FRAMES];
  int32_t last_frame_id;  // that the average of LAST belongs to, in the frame-id mode
  yv12_buffer_config compensated_average;
  yv12_buffer_config last_source;
  uint8_t* state;  // by macroblock: 0 not filtered, 1 without motion, 2 with motion
  // Grain lies over the whole picture: even its calmest macroblocks differ by it from their past.
  vp8_denoiser_change* changes;  // by macroblock, of this picture
  uint32_t calm_variance;        // of such ones, in the last picture that told
  uint32_t grain;                // a macroblock's squared error; 0: none that is worth it
  int32_t mb_cols;
  vp8_denoiser_mode mode;

  // For the choice between normal and aggressive.
  int32_t aggressive_threshold;
  int32_t noise_sum, noise_count, q_average;
  int32_t q_threshold_up, q_threshold_down;
  uint32_t bitrate_threshold;

  struct {
    int32_t sse_threshold_scale, motion_threshold_scale, increase_filter_scale;
    int32_t zero_mv_bias, pick_mode_mv_bias;  // percent
    int32_t q_threshold;
    int32_t consec_zero_last;  // -1: no limit
  } parameters;
};

// 1, with nothing allocated, when there is no memory.
int vp8_denoiser_allocate(vp8_denoiser* denoiser, int width, int height, int mb_rows, int mb_cols,
                          int mode);
void vp8_denoiser_free(vp8_denoiser* denoiser);
void vp8_denoiser_set_parameters(vp8_denoiser* denoiser, int mode);

// After the mode decision, which leaves its candidates in `x`: changes the macroblock's source. The
// squared errors are those of the best vector and of no motion.
void vp8_denoiser_denoise_mb(vp8_comp* cpi, vp8_macroblock* x, uint32_t best_sse,
                             uint32_t zero_mv_sse, int recon_y_offset, int recon_uv_offset,
                             int mb_row, int mb_col);

// After all macroblocks of an inter frame, for the next ones.
void vp8_denoiser_learn_grain(vp8_denoiser* denoiser, int mb_count);

// Kernels: 16x16 luma and 8x8 chroma. Nudge the signal towards its past. 0, with the signal as it
// was, when the two are too different.
int vp8_denoiser_filter(const uint8_t* mc_average, int mc_stride, uint8_t* running_average,
                        int avg_stride, uint8_t* signal, int signal_stride,
                        uint32_t motion_magnitude, int increase_denoising);
int vp8_denoiser_filter_uv(const uint8_t* mc_average, int mc_stride, uint8_t* running_average,
                           int avg_stride, uint8_t* signal, int signal_stride,
                           uint32_t motion_magnitude, int increase_denoising);
void vp8_init_denoiser_filters_sse2(vp8_kernel_table* table);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_TEMPORAL_DENOISER_H_
