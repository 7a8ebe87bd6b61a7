// The arithmetic coder that writes every partition of a frame.
#ifndef VP8_ENCODER_STREAM_BOOLEAN_ENCODER_H_
#define VP8_ENCODER_STREAM_BOOLEAN_ENCODER_H_

#include <bit>
#include <cstddef>
#include <cstdint>

#include "vp8/common/vid_error.h"

namespace OrvanRTC {

struct vp8_boolean_encoder {
  uint32_t low_value;
  uint32_t range;  // 128..255
  int32_t count;   // bits until the next byte is due, negative
  uint32_t position;
  uint8_t* buffer;
  uint8_t* buffer_end;
  vid_internal_error_info* error;
};

void vp8_start_encode(vp8_boolean_encoder* bc, uint8_t* buffer, uint8_t* buffer_end,
                      vid_internal_error_info* error);
// Afterwards `position` is the size of the partition.
void vp8_stop_encode(vp8_boolean_encoder* bc);

// Raises an error unless `size` bytes fit before the last one of the buffer.
void vp8_raise_no_room(vid_internal_error_info* error);
inline void vp8_check_room(const uint8_t* position, size_t size, const uint8_t* end,
                           vid_internal_error_info* error) {
  if (position >= end || size >= static_cast<size_t>(end - position)) vp8_raise_no_room(error);
}

// The byte that has become complete. A carry goes into those before it.
inline void vp8_write_byte(vp8_boolean_encoder* bc, uint32_t low_value, int offset) {
  if ((low_value << (offset - 1)) & 0x80000000) {
    uint32_t x = bc->position;
    while (x > 0 && bc->buffer[x - 1] == 0xff) bc->buffer[--x] = 0;
    if (x > 0) ++bc->buffer[x - 1];
  }
  vp8_check_room(bc->buffer + bc->position, 1, bc->buffer_end, bc->error);
  bc->buffer[bc->position++] = static_cast<uint8_t>(low_value >> (24 - offset));
}

// The lower part of the interval, `split` wide, stands for 0.
inline void vp8_write_split(vp8_boolean_encoder* bc, bool bit, uint32_t split) {
  uint32_t low = bc->low_value;
  uint32_t range = split;
  if (bit) {
    low += split;
    range = bc->range - split;
  }
  int shift = std::countl_zero(range) - 24;
  bc->range = range << shift;
  bc->count += shift;
  if (bc->count >= 0) {
    const int offset = shift - bc->count;
    vp8_write_byte(bc, low, offset);
    low = (low << offset) & 0xffffff;
    shift = bc->count;
    bc->count -= 8;
  }
  bc->low_value = low << shift;
}

// `probability` / 256 is the chance of a 0.
inline void vp8_write_bool(vp8_boolean_encoder* bc, bool bit, int probability) {
  vp8_write_split(bc, bit, 1 + (((bc->range - 1) * static_cast<uint32_t>(probability)) >> 8));
}

// The most significant bit first.
inline void vp8_write_literal(vp8_boolean_encoder* bc, uint32_t value, int bits) {
  while (bits-- > 0) vp8_write_bool(bc, ((value >> bits) & 1) != 0, 128);
}

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_STREAM_BOOLEAN_ENCODER_H_
