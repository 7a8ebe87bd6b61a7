// The variable-length codes of macroblocks and their coefficients.
#ifndef H264_ENCODER_STREAM_CAVLC_TABLES_H_
#define H264_ENCODER_STREAM_CAVLC_TABLES_H_

#include <cstdint>

namespace OrvanRTC {

struct h264_vlc_t {
  uint8_t i_bits;
  uint8_t i_size;  // 0: no such code
};

// By column (how many coefficients the neighbours have: 0 or 1, 2 or 3, 4 to 7, more; then chroma
// DC of 4:2:0 and of 4:2:2), number of coefficients, and of trailing ones.
extern const h264_vlc_t h264_coeff_token[6][17][4];

// By number of coefficients - 1, and of zeros between and before them.
extern const h264_vlc_t h264_total_zeros_4x4[15][16];
extern const h264_vlc_t h264_total_zeros_dc420[3][4];
extern const h264_vlc_t h264_total_zeros_dc422[7][8];

// By zeros left (7 for more) - 1, and how many of them stand before this coefficient.
extern const h264_vlc_t h264_run_before[7][15];

// By coded block pattern, for intra and for inter macroblocks.
extern const uint8_t h264_code_of_cbp[48][2];
extern const uint8_t h264_code_of_cbp_444[16][2];  // without chroma of its own

}  // namespace OrvanRTC

#endif  // H264_ENCODER_STREAM_CAVLC_TABLES_H_
