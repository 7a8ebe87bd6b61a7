// The bit writer and the record of a NAL unit.
#ifndef H264_ENCODER_COMMON_BITSTREAM_H_
#define H264_ENCODER_COMMON_BITSTREAM_H_

#include <bit>
#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

enum h264_nal_unit_type : int32_t {
  NAL_SLICE = 1,
  NAL_SLICE_IDR = 5,
  NAL_SEI = 6,
  NAL_SPS = 7,
  NAL_PPS = 8,
  NAL_AUD = 9,
  NAL_FILLER = 12,
};

enum h264_nal_priority : int32_t {
  NAL_PRIORITY_DISPOSABLE = 0,
  NAL_PRIORITY_LOW = 1,
  NAL_PRIORITY_HIGH = 2,
  NAL_PRIORITY_HIGHEST = 3,
};

struct h264_nal_t {
  int32_t i_ref_idc;
  int32_t i_type;
  int32_t b_long_startcode;
  int32_t i_payload;  // Bytes: first of the raw payload, then of the unit as it is sent.
  uint8_t* p_payload;
};

// Packs bits, most significant first. It never looks at p_end: whoever writes makes room before.
struct bs_t {
  uint8_t* p_start;
  uint8_t* p;
  uint8_t* p_end;
  uint64_t cur_bits;  // The lowest i_pending bits wait for their byte.
  int32_t i_pending;  // 0 to 7 between two writes.
};

inline void bs_init(bs_t* s, uint8_t* data, size_t size) { *s = {data, data, data + size, 0, 0}; }

// At most 32 bits, with nothing above them set.
inline void bs_write(bs_t* s, int count, uint32_t bits) {
  s->cur_bits = (s->cur_bits << count) | bits;
  s->i_pending += count;
  while (s->i_pending >= 8) {
    s->i_pending -= 8;
    *s->p++ = static_cast<uint8_t>(s->cur_bits >> s->i_pending);
  }
}

inline void bs_write1(bs_t* s, uint32_t bit) { bs_write(s, 1, bit); }

constexpr int bs_size_ue(uint32_t value) {
  return 2 * static_cast<int>(std::bit_width(static_cast<uint64_t>(value) + 1)) - 1;
}
constexpr uint32_t bs_code_of_se(int32_t value) {
  return value > 0 ? 2 * static_cast<uint32_t>(value) - 1 : 2 * (0u - static_cast<uint32_t>(value));
}
constexpr int bs_size_se(int32_t value) { return bs_size_ue(bs_code_of_se(value)); }

// Up to 2^32 - 2.
inline void bs_write_ue(bs_t* s, uint32_t value) {
  const int width = std::bit_width(value + 1);
  bs_write(s, width - 1, 0);
  bs_write(s, width, value + 1);
}
inline void bs_write_se(bs_t* s, int32_t value) { bs_write_ue(s, bs_code_of_se(value)); }

inline int bs_pos(const bs_t* s) { return static_cast<int>(s->p - s->p_start) * 8 + s->i_pending; }

// Fill the begun byte, if there is one.
inline void bs_align_0(bs_t* s) { bs_write(s, -s->i_pending & 7, 0); }
inline void bs_align_1(bs_t* s) {
  const int count = -s->i_pending & 7;
  bs_write(s, count, (1u << count) - 1);
}

inline void bs_rbsp_trailing(bs_t* s) {
  bs_write1(s, 1);
  bs_align_0(s);
}

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_BITSTREAM_H_
