// The arithmetic coder of a slice: its registers, one function for each kind of bin, and its
// output.
#ifndef H264_ENCODER_KERNELS_CABAC_H_
#define H264_ENCODER_KERNELS_CABAC_H_

#include <bit>
#include <cstdint>
#include <cstring>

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
  int32_t f8_bits_encoded;  // of the coder that only measures
  uint8_t state[1024];      // 2 * (63 - pStateIdx) + valMPS
};

extern const uint8_t cabac_lps_range_table[64][4];          // [state / 2][range / 64 - 4]
extern const uint8_t cabac_state_transition_table[128][2];  // [state][bin]

// Writes a byte if one is due. The output is not checked against p_end: callers reserve room ahead.
void h264_cabac_putbyte(h264_cabac_t* cb);

// Each bin waits for the range that the one before leaves, so what hangs on it takes few steps: the
// ranges of a state are loaded together, and the shift is counted instead of looked up.
inline void h264_cabac_encode_decision_fast(h264_cabac_t* cb, int ctx, int bin) {
  const int state = cb->state[ctx];
  uint32_t lps_ranges;
  std::memcpy(&lps_ranges, cabac_lps_range_table[state >> 1], 4);
  const int lps_range = lps_ranges >> (cb->i_range >> 3 & 0x18) & 0xff;
  const int mps_range = cb->i_range - lps_range;
  const int lps = -((bin ^ state) & 1);  // all ones for the less probable bin
  const int range = mps_range + ((lps_range - mps_range) & lps);
  const int shift = std::countl_zero(static_cast<uint32_t>(range)) - 23;
  cb->state[ctx] = cabac_state_transition_table[state][bin];
  cb->i_low = (cb->i_low + (mps_range & lps)) << shift;
  cb->i_range = range << shift;
  cb->i_queue += shift;
  if (cb->i_queue >= 0) h264_cabac_putbyte(cb);
}

// The bin is 0 or all ones.
inline void h264_cabac_encode_bypass_fast(h264_cabac_t* cb, int32_t mask) {
  cb->i_low = 2 * cb->i_low + (mask & cb->i_range);
  ++cb->i_queue;
  if (cb->i_queue >= 0) h264_cabac_putbyte(cb);
}

// A 0 bin of the terminating kind.
inline void h264_cabac_encode_terminal_fast(h264_cabac_t* cb) {
  cb->i_range -= 2;
  if (cb->i_range >= 256) return;
  cb->i_low *= 2;
  cb->i_range *= 2;
  ++cb->i_queue;
  if (cb->i_queue >= 0) h264_cabac_putbyte(cb);
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_CABAC_H_
