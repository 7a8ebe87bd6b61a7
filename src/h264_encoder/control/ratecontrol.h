// Rate control: a constant quantiser, a constant quality or an average bit rate, the last two also
// within a decoder's buffer. It sets the quantiser of each picture from what the half-resolution
// search expects, moves it from row to row while the picture is coded, and shares it out among
// macroblocks by how busy they are, as analysis/adaptive_quant.h finds.
#ifndef H264_ENCODER_CONTROL_RATECONTROL_H_
#define H264_ENCODER_CONTROL_RATECONTROL_H_

#include <cstdint>

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// bits = (coeff * complexity + offset) / (qscale * count); older observations fade.
struct predictor_t {
  float coeff_min;
  float coeff;
  float count;
  float decay;
  float offset;
};

// A qscale is proportional to the quantiser step. Arrays of three go by slice type.
struct h264_ratecontrol_t {
  double fps;
  double bitrate;  // bit/s
  double qcompress;
  int32_t nmb;
  int32_t b_vbv;                    // There is a decoder's buffer to keep in mind.
  int32_t b_vbv_min_rate;           // It is filled no faster than pictures are to use it up.
  float qp_constant[3];             // by slice type
  double rate_factor_constant;      // 0: the rate decides
  float rate_factor_max_increment;  // How much coarser the buffer may make pictures; 0: any
  float initial_qp;

  // What the picture may go to, the coarsest also after adaptive quantisation.
  float qp_finest, qp_coarsest;
  // In a broadcast: the last key picture's, and whether anything has moved since.
  float key_qp;
  bool moves;

  float qp_start;  // of the picture
  float qpm;       // of the current row, before adaptive quantisation
  float qp_novbv;  // of the picture, before the buffer had its say
  // Sums over the macroblocks of the picture, and as they were at the end of the row before.
  float qpa_rc, qpa_rc_prev;
  int32_t qpa_aq, qpa_aq_prev;

  // The decoder's buffer, in bits.
  double buffer_size;
  double buffer_fill_final;  // after the last picture
  double buffer_fill;        // planned for the start of this one
  double buffer_rate;        // a picture
  double vbv_max_rate;       // a second
  // Of the buffering period, in seconds: when its first picture leaves the buffer, its delays; and
  // when the last bit so far has arrived.
  double first_removal_time;
  double initial_delay;
  double initial_delay_offset;
  double last_arrival_time;
  int32_t single_frame_vbv;  // One picture's refill is about the whole buffer.
  predictor_t pred[3];
  // What B pictures take each, by the cost of the picture that they lead up to.
  predictor_t pred_b_from_p;
  int32_t bframes;  // how many follow the last picture that was none
  int32_t bframe_bits;
  predictor_t* row_pred;        // Of the current slice type:
  predictor_t row_preds[3][2];  // by cost of the row, and by its intra cost

  // The estimator: qscale = complexity * cplxr_sum / wanted_bits_window.
  int32_t last_satd;
  double last_rceq;
  double cplxr_sum;
  double wanted_bits_window;
  double cbr_decay;
  double seconds_coded;
  double short_term_cplxsum;
  double short_term_cplxcount;

  double ip_offset;  // by how much intra pictures have lower QPs
  double last_qscale_for[3];
  int32_t last_non_b_pict_type;
  double accum_p_qp;  // over accum_p_norm: average QP of late, from which intra pictures start
  double accum_p_norm;
  double lmin, lmax;  // qscale limits
  double lstep;       // largest ratio of the qscales of successive pictures

  double frame_size_maximum;  // bits, as the level allows
  double frame_size_planned;

  uint32_t i_bitrate_prev;  // bit/s, of the last picture
  uint32_t i_bitrate_cur;
};

// How long a picture is shown, against one of an ordinary film.
float h264_relative_duration(const h264_t* h, float seconds);

float qp2qscale(float qp);
float qscale2qp(float qscale);

// 0, or -1 when memory is short. After the parameter sets are initialised.
int h264_ratecontrol_new(h264_t* h);
void h264_ratecontrol_delete(h264_t* h);

// Quantisers or quality that the parameters ask for.
void h264_ratecontrol_set_constants(h264_t* h);

// After a change of the quality or of the buffer. What was planned for a whole film stays, as does
// a buffer that the stream has described.
void h264_ratecontrol_reconfig(h264_t* h);

// Takes over rc.i_bitrate and i_fps_num of the parameters. The buffer keeps its relative fill.
void h264_ratecontrol_set_bitrate(h264_t* h);

// Sets the quantiser of the picture about to be coded. A forced QP comes plus 1 (0: none); overhead
// counts the bits of everything in front of its slices.
void h264_ratecontrol_start(h264_t* h, int i_force_qp, int overhead);
int h264_ratecontrol_qp(h264_t* h);  // as the slice header has it
// Returns by how many bytes the picture has to be filled up, lest the buffer overflow; -1 when
// notes on it can't be written.
int h264_ratecontrol_end(h264_t* h, int bits);

int h264_ratecontrol_mb_qp(h264_t* h);
// After each macroblock. -1: the row just finished takes too much and is to be coded again.
int h264_ratecontrol_mb(h264_t* h, int bits);

// For parts of rate control: the predictors.
float predict_size(const predictor_t& p, float qscale, float var);
void update_predictor(predictor_t* p, float qscale, float var, float bits);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_RATECONTROL_H_
