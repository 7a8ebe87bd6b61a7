// Smooths small pictures before they are coded, so that sensor noise costs no bits.
#ifndef H264_ENCODER_CONTROL_DENOISE_H_
#define H264_ENCODER_CONTROL_DENOISE_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

struct h264_denoise_table_t {
  bool b_active;
  int16_t step[8192];  // see denoise_steps.h
};

struct h264_denoise_t {
  h264_denoise_table_t luma_spatial, luma_temporal, chroma_spatial, chroma_temporal;
};

void h264_denoise_set_strength(h264_denoise_t* denoise, double luma_spatial, double luma_temporal,
                               double chroma_spatial, double chroma_temporal);

// The strengths that the encoder uses; computed once in a process.
const h264_denoise_t& h264_denoise_default();

// Filters a plane in place. `step` is the distance of two samples in a row: 2 for one component of
// an interleaved plane. `above` has room for a row: the previous one, smoothed.
void h264_denoise_plane(const h264_denoise_table_t& spatial, const h264_denoise_table_t& temporal,
                        uint8_t* plane, ptrdiff_t stride, int step, int width, int height,
                        uint16_t* above);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_DENOISE_H_
