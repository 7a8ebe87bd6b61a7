// Intra modes worth trying, by the neighbours that a block has (MB_ bits).
#ifndef H264_ENCODER_ANALYSIS_INTRA_MODES_H_
#define H264_ENCODER_ANALYSIS_INTRA_MODES_H_

#include <cstdint>
#include <span>

namespace OrvanRTC {

std::span<const int8_t> h264_modes_16x16(uint32_t neighbours);
std::span<const int8_t> h264_modes_chroma(uint32_t neighbours);

// Of 4x4 and 8x8 blocks. Lists that include vertical, horizontal and DC start with these three.
std::span<const int8_t> h264_modes_block(uint32_t neighbours);
// What is tried of such a list after the three when time is short: modes near the better of
// vertical and horizontal.
std::span<const int8_t> h264_modes_block_shortcut(uint32_t neighbours, bool favour_vertical);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_INTRA_MODES_H_
