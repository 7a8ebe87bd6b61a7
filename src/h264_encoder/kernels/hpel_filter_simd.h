// The half-sample planes, for registers of any width. Register says how wide one is and what it
// does.
#ifndef H264_ENCODER_KERNELS_HPEL_FILTER_SIMD_H_
#define H264_ENCODER_KERNELS_HPEL_FILTER_SIMD_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {
namespace {  // See simd.h.

template <typename Register>
class HpelFilter {
 public:
  // `width` is a register's bytes or more.
  static void Run(uint8_t* dst_h, uint8_t* dst_v, uint8_t* dst_c, const uint8_t* src,
                  ptrdiff_t stride, int width, int height, int16_t* scratch) {
    int16_t* const vertical = scratch + 16;
    for (int y = 0; y < height; ++y) {
      ForSteps(-2, width + 3, [=](int x) {
        const SixTaps sum(src + x, stride);
        Register::StoreWords(vertical + x, sum.low, sum.high);
      });
      ForSteps(0, width, [=](int x) {
        const int16_t* const sums = vertical + x;
        const int16_t* const more_sums = sums + kStep / 2;
        const SixTaps sum(src + x, 1);
        const auto v = Round(Register::Load(sums), Register::Load(more_sums));
        const auto c = Register::PackWords(Diagonal(sums), Diagonal(more_sums));
        Register::Store(dst_h + x, Round(sum.low, sum.high));
        Register::Store(dst_v + x, Register::InOrder(v));
        Register::Store(dst_c + x, Register::InOrder(c));
      });
      dst_h += stride;
      dst_v += stride;
      dst_c += stride;
      src += stride;
    }
  }

 private:
  using Value = typename Register::Value;
  static constexpr int kStep = sizeof(Value);

  // The last step reaches back from where the row ends.
  template <typename Part>
  static void ForSteps(int first, int end, const Part& part) {
    int x = first;
    for (; x < end - kStep; x += kStep) part(x);
    part(end - kStep);
  }

  // Over bytes that lie `step` apart; unrounded words, split as unpacking splits them.
  struct SixTaps {
    SixTaps(const uint8_t* p, ptrdiff_t step) {
      const Value outer = Register::All16((1 & 0xff) | (-5 * 256));
      const Value inner = Register::All16(20 | 20 * 256);
      const Value outer_again = Register::All16((-5 & 0xff) | 1 * 256);
      Add(p - 2 * step, p - step, outer);
      Add(p, p + step, inner);
      Add(p + 2 * step, p + 3 * step, outer_again);
    }

    void Add(const uint8_t* a, const uint8_t* b, Value weights) {
      const Value row_a = Register::Load(a);
      const Value row_b = Register::Load(b);
      low = Register::Add16(
          low, Register::MultiplyBytes(Register::UnpackLowBytes(row_a, row_b), weights));
      high = Register::Add16(
          high, Register::MultiplyBytes(Register::UnpackHighBytes(row_a, row_b), weights));
    }

    Value low = Register::All16(0);
    Value high = Register::All16(0);
  };

  static Value Round(Value low, Value high) {
    const Value half = Register::All16(16);
    return Register::PackWords(Register::template ShiftRight16<5>(Register::Add16(low, half)),
                               Register::template ShiftRight16<5>(Register::Add16(high, half)));
  }

  // Over the words of the first pass. Their sums of two fit in 16 bits, what follows does not.
  static Value Diagonal(const int16_t* p) {
    const Value outer = Register::Add16(Register::Load(p - 2), Register::Load(p + 3));
    const Value second = Register::Add16(Register::Load(p - 1), Register::Load(p + 2));
    const Value inner = Register::Add16(Register::Load(p), Register::Load(p + 1));
    const Value one = Register::All16(1);
    const Value outer_weights = Register::All32((-5 * 0x10000) | 1);
    const Value inner_weights = Register::All32((512 << 16) | 20);  // with the rounding
    const auto sum = [=](Value outer_pairs, Value inner_pairs) {
      return Register::template ShiftRight32<10>(
          Register::Add32(Register::MultiplyWords(outer_pairs, outer_weights),
                          Register::MultiplyWords(inner_pairs, inner_weights)));
    };
    return Register::PackDoubleWords(
        sum(Register::UnpackLowWords(outer, second), Register::UnpackLowWords(inner, one)),
        sum(Register::UnpackHighWords(outer, second), Register::UnpackHighWords(inner, one)));
  }
};

}  // namespace
}  // namespace OrvanRTC

#endif  // H264_ENCODER_KERNELS_HPEL_FILTER_SIMD_H_
