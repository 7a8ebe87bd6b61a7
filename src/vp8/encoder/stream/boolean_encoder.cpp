/*
 * Starts and ends one arithmetic-coded partition, and raises its buffer error.
 */
#include "vp8/encoder/stream/boolean_encoder.h"

namespace OrvanRTC {

void vp8_start_encode(vp8_boolean_encoder* bc, uint8_t* buffer, uint8_t* buffer_end,
                      vid_internal_error_info* error) {
  *bc = {0, 255, -24, 0, buffer, buffer_end, error};
}

// Thirty-two more bits push everything still held in low_value out into the buffer.
void vp8_stop_encode(vp8_boolean_encoder* bc) { vp8_write_literal(bc, 0, 32); }

void vp8_raise_no_room(vid_internal_error_info* error) {
  vid_internal_error(error, VID_CODEC_CORRUPT_FRAME, "Truncated packet or corrupt partition ");
}

}  // namespace OrvanRTC
