// Takers of syntax elements that only count what they would cost, in 1/256 bit.
#ifndef H264_ENCODER_MACROBLOCK_COUNTERS_H_
#define H264_ENCODER_MACROBLOCK_COUNTERS_H_

#include <cstdint>
#include <cstring>

#include "h264_encoder/common/encoder.h"
#include "h264_encoder/macroblock/cabac_entropy.h"

namespace OrvanRTC {

// Goes on from the contexts of the stream and leaves them alone.
class CabacCounter {
 public:
  explicit CabacCounter(const h264_t* h) {
    // Those behind are of U and V that are coded like luma.
    constexpr int kWithoutChromaLikeLuma = 460;
    const bool all = h->mb.i_chroma_format == CHROMA_444;
    std::memcpy(state_, h->cabac.state, all ? sizeof(state_) : kWithoutChromaLikeLuma);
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
  uint8_t state_[sizeof(h264_cabac_t::state)];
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

#endif  // H264_ENCODER_MACROBLOCK_COUNTERS_H_
