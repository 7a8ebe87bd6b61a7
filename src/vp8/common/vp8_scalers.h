// Lines and bands of fixed ratios, for the encoder's frame scaler.
#ifndef VP8_COMMON_VP8_SCALERS_H_
#define VP8_COMMON_VP8_SCALERS_H_

#include <cstdint>

namespace OrvanRTC {

// The last group may read up to four samples beyond the width.
void vp8_horizontal_line_2_1_scale(const uint8_t* source, uint32_t source_width, uint8_t* dest,
                                   uint32_t dest_width);
void vp8_horizontal_line_5_3_scale(const uint8_t* source, uint32_t source_width, uint8_t* dest,
                                   uint32_t dest_width);
void vp8_horizontal_line_5_4_scale(const uint8_t* source, uint32_t source_width, uint8_t* dest,
                                   uint32_t dest_width);

void vp8_vertical_band_2_1_scale(const uint8_t* source, int source_pitch, uint8_t* dest,
                                 int dest_pitch, uint32_t dest_width);
// Reads the row above the band too.
void vp8_vertical_band_2_1_scale_i(const uint8_t* source, int source_pitch, uint8_t* dest,
                                   int dest_pitch, uint32_t dest_width);
void vp8_vertical_band_5_3_scale(const uint8_t* source, int source_pitch, uint8_t* dest,
                                 int dest_pitch, uint32_t dest_width);
void vp8_vertical_band_5_4_scale(const uint8_t* source, int source_pitch, uint8_t* dest,
                                 int dest_pitch, uint32_t dest_width);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_SCALERS_H_
