// Looks far ahead over the pictures that wait and proposes what each becomes: where scenes begin,
// where B pictures pay off, where key pictures fall.
#ifndef H264_ENCODER_ANALYSIS_SLICE_TYPES_H_
#define H264_ENCODER_ANALYSIS_SLICE_TYPES_H_

#include "h264_encoder/common/encoder.h"

namespace OrvanRTC {

// Of B pictures in a row, the one that the others may refer to, counted from 1.
constexpr int h264_middle_bframe(int bframes) { return 1 + bframes / 2; }

// Writes the types of the next group of waiting pictures, which last until the first one that is no
// B picture, and the quantiser offsets and the buffer plan that go with it. Right after an intra
// picture was decided, i_intra_minigop is the number of pictures in its group: then both are found
// for that picture, and no types change.
void h264_slicetype_analyse(h264_t* h, int i_intra_minigop);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_SLICE_TYPES_H_
