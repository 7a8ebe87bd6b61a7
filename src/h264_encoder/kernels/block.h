// Block sizes that index the kernel tables, and the rows of the macroblock buffers.
#ifndef H264_ENCODER_KERNELS_BLOCK_H_
#define H264_ENCODER_KERNELS_BLOCK_H_

namespace OrvanRTC {

// Width x height.
enum h264_block_size : int {
  PIXEL_16x16 = 0,
  PIXEL_16x8 = 1,
  PIXEL_8x16 = 2,
  PIXEL_8x8 = 3,
  PIXEL_8x4 = 4,
  PIXEL_4x8 = 5,
  PIXEL_4x4 = 6,
  PIXEL_4x16 = 7,
  PIXEL_4x2 = 8,
  PIXEL_2x8 = 9,
  PIXEL_2x4 = 10,
  PIXEL_2x2 = 11,
};

// Bytes from row to row in the buffer of the source macroblock and in that of its reconstruction.
// Both buffers start at multiples of 32 bytes.
constexpr int FENC_STRIDE = 16;
constexpr int FDEC_STRIDE = 32;

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_BLOCK_H_
