// Frames: allocation, pools, the copy of an input picture, and borders.
#ifndef H264_ENCODER_MACROBLOCK_FRAMES_H_
#define H264_ENCODER_MACROBLOCK_FRAMES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Null when memory is short, as from the pool.
h264_frame_t* h264_frame_new(const h264_t* h, int b_fdec);
void h264_frame_delete(h264_frame_t* frame);

// Bytes of a luma plane with its borders.
size_t h264_frame_luma_size(const h264_t* h);

// A frame with one holder.
h264_frame_t* h264_frame_pop_unused(h264_t* h, int b_fdec);
// Gives up one hold; the last one returns the frame to its pool.
void h264_frame_push_unused(h264_t* h, h264_frame_t* frame);

// A reference that no picture will be predicted from any more lets go of its samples for others, if
// they aren't one with its tables. It stays in its list, as it does at the far end.
void h264_frame_drop_samples(h264_t* h, h264_frame_t* reference);
// Makes samples for one more. -1 when memory is short.
int h264_frame_add_samples(h264_t* h, h264_frame_t* like);

// Gives back what the caller handed in with the picture: messages, settings, notes on macroblocks.
void h264_frame_release_extras(h264_frame_t* frame);

// -1 when the picture has another colour format, or rows shorter than the coded width.
int h264_frame_copy_picture(const h264_t* h, h264_frame_t* frame, const h264_picture_t* picture);
// Fills up to whole macroblocks.
void h264_frame_expand_border_mod16(const h264_t* h, h264_frame_t* frame);

// Of a reconstruction, row by row: its samples, and its half-sample planes.
void h264_frame_expand_border(const h264_t* h, h264_frame_t* frame, int mb_y);
void h264_frame_expand_border_filtered(const h264_t* h, h264_frame_t* frame, int mb_y, int b_end);
// The whole chroma plane of an input picture.
void h264_frame_expand_border_chroma(h264_frame_t* frame);

void h264_weight_scale_plane(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src,
                             ptrdiff_t src_stride, int width, int height,
                             const h264_weight_t* weight);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MACROBLOCK_FRAMES_H_
