// What a viewer sees of a coded picture: how close it is to the source, and the picture itself in a
// file.
#ifndef H264_ENCODER_MEASURE_QUALITY_H_
#define H264_ENCODER_MEASURE_QUALITY_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// As far as analyse.b_psnr and b_ssim ask for it. The source must not have gone yet.
void h264_measure_quality(const h264_t* h, h264_image_properties_t* prop);

// Creates psz_dump_yuv, if it is set; -1 when that is no file that can be written at any place.
int h264_frame_dump_open(h264_t* h);
// Each picture at its place in the order of showing, as planes Y, U and V. A file that takes no
// more stops nothing.
void h264_frame_dump(const h264_t* h);
void h264_frame_dump_close(h264_t* h);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MEASURE_QUALITY_H_
