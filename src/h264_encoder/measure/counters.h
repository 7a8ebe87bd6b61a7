// Takers of syntax elements that only count what they would cost, in 1/256 bit.
#ifndef H264_ENCODER_MEASURE_COUNTERS_H_
#define H264_ENCODER_MEASURE_COUNTERS_H_

#include <cstdint>
#include <cstring>

#include "h264_encoder/common/bitstream.h"
#include "h264_encoder/kernels/cabac.h"
#include "h264_encoder/measure/cabac_entropy.h"

namespace OrvanRTC {

// Contexts of 4:2:0 pictures.
constexpr int H264_CONTEXTS_420 = 460;

// Goes on from the contexts of the stream and leaves them alone.
class CabacCounter {
 public:
  explicit CabacCounter(const h264_cabac_t& cb) {
    std::memcpy(state_, cb.state, H264_CONTEXTS_420);
  }

  void Decide(int ctx, int bin) {
    const int state = state_[ctx];
    size_ += h264_cabac_entropy[state ^ bin];
    state_[ctx] = cabac_state_transition_table[state][bin];
  }
  void Sign(int) { size_ += H264_WHOLE_BIT; }
  void EndBin() { size_ += h264_cabac_entropy[0]; }
  void Golomb(int order, int value) {
    const uint32_t v = static_cast<uint32_t>(value) + (1u << order);
    size_ += (bs_size_ue(v - 1) - order) * H264_WHOLE_BIT;
  }
  int64_t size() const { return size_; }

 private:
  int64_t size_ = 0;
  uint8_t state_[H264_CONTEXTS_420];
};

class CavlcCounter {
 public:
  void Put(int count, uint32_t) { bits_ += count; }
  void Ue(uint32_t value) { bits_ += bs_size_ue(value); }
  void Se(int32_t value) { bits_ += bs_size_se(value); }
  int64_t size() const { return bits_ * H264_WHOLE_BIT; }

 private:
  int64_t bits_ = 0;
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_MEASURE_COUNTERS_H_
