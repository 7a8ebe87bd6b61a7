// Writes a coded frame: headers, modes and tokens.
#ifndef VP8_ENCODER_STREAM_PACK_BITSTREAM_H_
#define VP8_ENCODER_STREAM_PACK_BITSTREAM_H_

#include <cstddef>
#include <cstdint>

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Answers the size; raises an error when the buffer is too small or a part too long for the format.
size_t vp8_pack_bitstream(vp8_comp* cpi, uint8_t* dest, uint8_t* dest_end);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_STREAM_PACK_BITSTREAM_H_
