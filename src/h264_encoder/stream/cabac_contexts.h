// Start values of the contexts of arithmetic coding.
#ifndef H264_ENCODER_STREAM_CABAC_CONTEXTS_H_
#define H264_ENCODER_STREAM_CABAC_CONTEXTS_H_

#include <cstdint>

namespace OrvanRTC {

// [0 for I slices, else 1 + cabac_init_idc][context][m, n]
extern const int8_t h264_cabac_context_init_mn[4][1024][2];

}  // namespace OrvanRTC

#endif  // H264_ENCODER_STREAM_CABAC_CONTEXTS_H_
