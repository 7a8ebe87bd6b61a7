/*
 * Converts 10 ms blocks between fixed pairs of rates by chaining stages that double, halve or
 * low-pass with one fractional stage. The fractional stage takes plain sample values and yields
 * Q15, which the doubling or halving stage behind it expects as input. Each stage keeps its
 * history in its own slice of the caller's state, so the blocks of a stream must come in order and
 * with the same state.
 */
#include "common_audio/resampler/block_converters.h"

#include <algorithm>

#include "common_audio/resampler/rate_stages.h"

namespace OrvanRTC {
namespace {

// The input of a fractional stage: new samples behind the last eight of the block before.
template <int kSize>
class FractionInput {
 public:
  explicit FractionInput(int32_t* history) : history_(history) {
    std::copy_n(history_, kFractionHistory, samples_);
  }
  // Saves the last eight samples for the next block when the converter returns, so fresh() must
  // have been filled by then.
  ~FractionInput() { std::copy_n(samples_ + kSize, kFractionHistory, history_); }
  FractionInput(const FractionInput&) = delete;
  FractionInput& operator=(const FractionInput&) = delete;

  int32_t* fresh() { return samples_ + kFractionHistory; }
  const int32_t* all() const { return samples_; }

 private:
  int32_t* const history_;
  int32_t samples_[kFractionHistory + kSize];
};

}  // namespace

// 160 samples become 320, 80 groups of four become 240, and these become 480. State words 0 to 7
// belong to the first doubling, 8 to 15 to the fraction, 16 to 23 to the second doubling.
void Convert16To48(const int16_t* in, int16_t* out, int32_t* state) {
  FractionInput<320> at_32(state + 8);
  int32_t at_24[240];
  UpBy2(in, 160, at_32.fresh(), state);
  From32To24(at_32.all(), 80, at_24);
  UpBy2(at_24, 240, out, state + 16);
}

void Convert48To16(const int16_t* in, int16_t* out, int32_t* state) {
  FractionInput<480> at_48(state + 16);
  int32_t at_32[320];
  LowPass(in, 480, at_48.fresh(), state);
  From48To32(at_48.all(), 160, at_32);
  DownBy2(at_32, 320, out, state + 24);
}

void Convert48To8(const int16_t* in, int16_t* out, int32_t* state) {
  int32_t at_24[240];
  FractionInput<240> filtered(state + 24);
  int32_t at_16[160];
  DownBy2(in, 480, at_24, state);
  LowPass(at_24, 240, filtered.fresh(), state + 8);
  From48To32(filtered.all(), 80, at_16);
  DownBy2(at_16, 160, out, state + 32);
}

void Convert16To22(const int16_t* in, int16_t* out, int32_t* state) {
  FractionInput<320> at_32(state + 8);
  UpBy2(in, 160, at_32.fresh(), state);
  // No stage follows, so the int16_t overload itself shifts out of Q15 and saturates.
  From32To22(at_32.all(), 20, out);
}

void Convert22To16(const int16_t* in, int16_t* out, int32_t* state) {
  FractionInput<440> at_44(state + 8);
  int32_t at_32[320];
  UpBy2(in, 220, at_44.fresh(), state);
  From44To32(at_44.all(), 40, at_32);
  DownBy2(at_32, 320, out, state + 16);
}

void Convert22To8(const int16_t* in, int16_t* out, int32_t* state) {
  FractionInput<220> filtered(state + 16);
  int32_t at_16[160];
  LowPass(in, 220, filtered.fresh(), state);
  From44To32(filtered.all(), 20, at_16);
  DownBy2(at_16, 160, out, state + 24);
}

void Convert8To22(const int16_t* in, int16_t* out, int32_t* state) {
  FractionInput<160> at_16(state + 8);
  int32_t at_11[110];
  UpBy2(in, 80, at_16.fresh(), state);
  // Ten groups of 16 samples give 11 each.
  From32To22(at_16.all(), 10, at_11);
  UpBy2(at_11, 110, out, state + 16);
}

}  // namespace OrvanRTC
