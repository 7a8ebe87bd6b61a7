// Fills and writes sequence and picture parameter sets, and checks levels.
#ifndef H264_ENCODER_STREAM_PARAMETER_SETS_H_
#define H264_ENCODER_STREAM_PARAMETER_SETS_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Table A-1.
struct h264_level_t {
  uint32_t i_level_idc;  // 9 is level 1b
  uint32_t i_max_mbps;   // macroblocks a second
  uint32_t i_max_fs;     // macroblocks a frame
  uint32_t i_max_dpb;    // macroblocks
  uint32_t i_max_br;     // kbit/s, as the next in kbit, for the profiles below High
  uint32_t i_max_cpb;
  uint32_t i_mv_range;  // vertical, full samples
  uint32_t i_min_cr;    // least compression ratio
};
constexpr int H264_LEVELS = 17;
extern const h264_level_t h264_levels[H264_LEVELS];

// Weights that the standard proposes, row by row: intra, inter.
extern const uint8_t h264_cqm_jvt4[2][16];
extern const uint8_t h264_cqm_jvt8[2][64];

void h264_sps_init(h264_sps_t* sps, int i_id, const h264_param_t* param);
// What part of the pictures is shown, and how wide its samples are.
void h264_sps_set_view(h264_sps_t* sps, const h264_param_t* param);
void h264_pps_init(h264_pps_t* pps, int i_id, const h264_param_t* param, const h264_sps_t* sps);
void h264_sps_write(bs_t* s, const h264_sps_t* sps);
void h264_pps_write(bs_t* s, const h264_sps_t* sps, const h264_pps_t* pps);

// 0 when the stream stays within sps.i_level_idc, else 1.
int h264_validate_levels(const h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_STREAM_PARAMETER_SETS_H_
