// What a first pass notes about each picture, and the text in which it is kept:
//
//   #options: 640x360 fps=25/1 timebase=1/25 ...
//   in:0 out:0 type:I dur:2 cpbdur:2 q:23.00 aq:20.13 tex:9120 mv:1310 misc:122 imb:920 pmb:0 smb:0
//     d:- ref: w:5,30,-2;
//
// with one record a line.
#ifndef H264_ENCODER_CONTROL_STATISTICS_H_
#define H264_ENCODER_CONTROL_STATISTICS_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

struct ratecontrol_entry_t {
  int32_t i_coded;     // place in the order of coding
  char type;           // I: IDR, i: other intra, P, B: referred to, b
  int64_t i_duration;  // fields, as the next
  int64_t i_cpb_duration;
  double qp;     // average before adaptive quantisation
  double qp_aq;  // and after it
  // Bits, and macroblocks: intra, inter, skipped. From another size they are scaled.
  double tex_bits, mv_bits, misc_bits;
  double i_count, p_count, s_count;
  char direct_mode;               // s spatial, t temporal, - no choice
  std::vector<int32_t> refcount;  // how often each reference was used, in 8x8 blocks
  // Of the first reference: luma, U, V; a denominator of -1: none.
  int32_t weight[3][2];  // scale, offset
  int32_t i_weight_denom[2];

  // The plan of the second pass.
  double new_qscale;
  double expected_bits;  // of all pictures before this one
  double expected_vbv;   // fill of the buffer, in bits

  int SliceType() const;
  int FrameType() const;
  bool IsReference() const { return type != 'b'; }
};

struct h264_statistics_t {
  int32_t i_width, i_height;                 // of the first pass
  std::string options;                       // behind the size: " name=value ..."
  std::vector<ratecontrol_entry_t> entries;  // by number of the input picture
};

// Nothing unless all of it makes sense: each picture once, every number within its bounds.
std::optional<h264_statistics_t> h264_statistics_parse(std::string_view text);

// The value of an option in the first line.
std::optional<std::string> h264_statistics_option(const h264_statistics_t& statistics,
                                                  std::string_view name);

// The record of the picture just coded, as a line. What an earlier pass tried out is taken from its
// notes, if there are any.
std::string h264_statistics_record(const h264_t* h, const ratecontrol_entry_t* earlier);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_STATISTICS_H_
