// Two passes: the first one writes down how each picture was coded; the second one reads it, plans
// the quantisers of the whole film and follows the plan.
#ifndef H264_ENCODER_CONTROL_PASSES_H_
#define H264_ENCODER_CONTROL_PASSES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

struct ratecontrol_entry_t;

// After rate control is set up. 0, or -1 when a file can't be used or doesn't fit these settings.
int h264_passes_init(h264_t* h);
// Files that were written take their names here.
void h264_passes_delete(h264_t* h);

// Whether the second pass decides on the quantisers.
bool h264_pass2_plans(const h264_t* h);

// What the first pass made of an input picture; H264_TYPE_AUTO without one. Behind the last picture
// that it had, the encoder goes on with a constant quantiser.
int h264_ratecontrol_slice_type(h264_t* h, int i_frame);

// The picture's adaptive quantisation, or the offsets of the first pass where it kept any. -1 when
// they can't be read.
int h264_macroblock_tree_read(h264_t* h, h264_frame_t* frame, const float* quant_offsets);

// The notes on the picture being coded, or null.
const ratecontrol_entry_t* h264_pass2_entry(const h264_t* h);

// What suited the picture being coded: 's' spatial, 't' temporal, '-' unknown.
char h264_pass2_direct_mode(const h264_t* h);
// Of the first reference, as the first pass found them.
void h264_ratecontrol_set_weights(h264_t* h);
// References that were used most come first. -1 leaves them as they are: they aren't the same.
int h264_reference_build_list_optimal(h264_t* h);

// The planned quantiser, by what was spent so far; not for B pictures.
double h264_pass2_qscale(h264_t* h);
double h264_pass2_bits(const h264_t* h, double qscale);

// After a picture. -1 when its notes can't be written.
int h264_passes_picture(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_PASSES_H_
