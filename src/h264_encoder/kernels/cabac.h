// The arithmetic coder of a slice: its registers, one function for each kind of bin, and its
// output.
#ifndef H264_ENCODER_KERNELS_CABAC_H_
#define H264_ENCODER_KERNELS_CABAC_H_

#include <cstdint>

namespace OrvanRTC {

// Starts a slice with low 0, range 510, queue -9 and nothing outstanding.
struct h264_cabac_t {
  int32_t i_low;                // low end of the interval, above it the bits not yet written
  int32_t i_range;              // 256..510 between bins
  int32_t i_queue;              // pending bits; from 0 on a byte is due
  int32_t i_bytes_outstanding;  // bytes of 0xFF that a carry may still turn into 0
  uint8_t* p_start;
  uint8_t* p;
  uint8_t* p_end;
  uint8_t state[1024];  // 2 * (63 - pStateIdx) + valMPS
};

extern const uint8_t cabac_lps_range_table[64][4];          // [state / 2][range / 64 - 4]
extern const uint8_t cabac_state_transition_table[128][2];  // [state][bin]

// The output is not checked against p_end: callers reserve room ahead.
void h264_cabac_encode_decision_fast(h264_cabac_t* cb, int ctx, int bin);
// The bin is 0 or all ones.
void h264_cabac_encode_bypass_fast(h264_cabac_t* cb, int32_t mask);
// A 0 bin of the terminating kind.
void h264_cabac_encode_terminal_fast(h264_cabac_t* cb);

// Writes a byte if one is due.
void h264_cabac_putbyte(h264_cabac_t* cb);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_CABAC_H_
