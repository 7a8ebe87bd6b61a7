// The filters of the temporal denoiser with SSE2: one luma row, or two of chroma, at a time.
#include <cstddef>
#include <cstdlib>

#include "common/simd.h"
#include "vp8/encoder/macroblock/temporal_denoiser.h"

namespace OrvanRTC {
namespace {

// Has to equal the limit in the plain form, or the two would choose different steps for the same
// block.
constexpr uint32_t kSmallMotion = 24;

__m128i Bytes(int value) { return _mm_set1_epi8(static_cast<char>(value)); }
// Unsigned a >= b for each byte, as a mask of 0xFF or 0; SSE2 itself compares bytes for order only
// as signed values.
__m128i AtLeast(__m128i a, __m128i b) { return _mm_cmpeq_epi8(_mm_max_epu8(a, b), a); }

// See the plain form. Differences between a level and the next are added one after the other.
struct Steps {
  Steps(uint32_t motion_magnitude, int increase_denoising) {
    const bool small_motion = motion_magnitude <= kSmallMotion;
    const int more = !small_motion ? 0 : increase_denoising ? 2 : 1;
    // One more than the largest difference that is taken whole: 4, or 5 with small motion and
    // increased denoising.
    first_changed = Bytes(4 + (small_motion && increase_denoising));
    small = Bytes(3 + more);
  }

  // Works on sizes without sign; `Move` supplies the direction. With `small` at 4, a size of 20
  // passes both limits and gives 4 + 1 + 2 = 7, while a size of 3 is below `first_changed` and is
  // returned as it is.
  __m128i Towards(__m128i size) const {
    __m128i step = _mm_add_epi8(small, _mm_and_si128(AtLeast(size, Bytes(8)), Bytes(1)));
    step = _mm_add_epi8(step, _mm_and_si128(AtLeast(size, Bytes(16)), Bytes(2)));
    const __m128i changed = AtLeast(size, first_changed);
    return _mm_or_si128(_mm_and_si128(changed, step), _mm_andnot_si128(changed, size));
  }

  __m128i first_changed, small;
};

template <int size>
class Filter {
 public:
  int Run(const uint8_t* past, int past_stride, uint8_t* average, int average_stride,
          uint8_t* signal, int signal_stride, const Steps& steps, int threshold) {
    constexpr int kRowsAtOnce = 16 / size;
    for (int row = 0; row < size; row += kRowsAtOnce) {
      const __m128i p = Load(past + row * past_stride, past_stride);
      const __m128i s = Load(signal + row * signal_stride, signal_stride);
      // Subtraction that stops at zero leaves one of the two at 0 in each byte, so their OR is the
      // absolute difference.
      const __m128i more = _mm_subs_epu8(p, s), less = _mm_subs_epu8(s, p);
      const __m128i step = steps.Towards(_mm_or_si128(more, less));
      Move(s, p, s, step, &up_, &down_, average + row * average_stride, average_stride);
    }

    int total = Total();
    if (total > threshold) {
      const int delta = ((total - threshold) >> 8) + 1;
      // Gives up with `signal` intact but `average` already written, as does the second refusal
      // below.
      if (delta > 3) return 0;
      for (int row = 0; row < size; row += kRowsAtOnce) {
        const __m128i p = Load(past + row * past_stride, past_stride);
        const __m128i s = Load(signal + row * signal_stride, signal_stride);
        const __m128i difference = _mm_or_si128(_mm_subs_epu8(p, s), _mm_subs_epu8(s, p));
        uint8_t* const a = average + row * average_stride;
        // Here the target is the signal and the origin is the past, so the average moves back. The
        // way back is added to the opposite counter rather than subtracted from the first one;
        // only up minus down counts in `Total`.
        Move(Load(a, average_stride), s, p, _mm_min_epu8(difference, Bytes(delta)), &up_, &down_, a,
             average_stride);
      }
      total = Total();
      if (total > threshold) return 0;
    }
    // Only now may the signal change, because both passes load it as the unfiltered block.
    for (int row = 0; row < size; row += kRowsAtOnce) {
      Store(Load(average + row * average_stride, average_stride), signal + row * signal_stride,
            signal_stride);
    }
    return 1;
  }

  // For chroma one register holds two rows, which is why callers advance by two rows. Public
  // because `FilterChroma` sums its samples with it.
  static __m128i Load(const uint8_t* p, ptrdiff_t stride) {
    if constexpr (size == 16) {
      return Load16(p);
    } else {
      return LoadRows8(p, stride);
    }
  }

 private:
  static void Store(__m128i value, uint8_t* p, ptrdiff_t stride) {
    if constexpr (size == 16) {
      Store16(p, value);
    } else {
      Store8(p, value);
      // The upper eight bytes are the second row; they are moved down, as `Store8` is given the
      // row to write in the lower half.
      Store8(p + stride, _mm_unpackhi_epi64(value, value));
    }
  }

  // `value` by `step`, upwards where `to` is above `from`. No column moves by more than 255.
  static void Move(__m128i value, __m128i to, __m128i from, __m128i step, __m128i* up,
                   __m128i* down, uint8_t* out, ptrdiff_t stride) {
    // Equal bytes count as upwards, which does no harm since their step is 0. In each byte either
    // `more` or `less` is 0, so a sample is only raised or only lowered.
    const __m128i upwards = AtLeast(to, from);
    const __m128i more = _mm_and_si128(upwards, step), less = _mm_andnot_si128(upwards, step);
    Store(_mm_subs_epu8(_mm_adds_epu8(value, more), less), out, stride);
    *up = _mm_add_epi8(*up, more);
    *down = _mm_add_epi8(*down, less);
  }

  int Total() const {
    const __m128i zero = _mm_setzero_si128();
    if constexpr (size == 8) {
      // Chroma has no limit by column, so the bytes can be summed at once. The counters keep even
      // and odd rows apart, in the lower and upper half, and both halves go into the total.
      return std::abs(SumOf2(_mm_sad_epu8(up_, zero)) - SumOf2(_mm_sad_epu8(down_, zero)));
    }
    // The net movement of each column is limited before the columns are added, as in the plain
    // form: 128 up and 0 down counts as 127. Widening to 16 bits comes first, because a difference
    // of two byte counters can be negative.
    const __m128i limit = _mm_set1_epi16(127);
    const __m128i low = _mm_min_epi16(
        _mm_sub_epi16(_mm_unpacklo_epi8(up_, zero), _mm_unpacklo_epi8(down_, zero)), limit);
    const __m128i high = _mm_min_epi16(
        _mm_sub_epi16(_mm_unpackhi_epi8(up_, zero), _mm_unpackhi_epi8(down_, zero)), limit);
    // Multiplying by 1 adds neighbouring columns into four 32-bit sums.
    return std::abs(SumOf4(_mm_madd_epi16(_mm_add_epi16(low, high), _mm_set1_epi16(1))));
  }

  __m128i up_ = _mm_setzero_si128(), down_ = _mm_setzero_si128();  // by column
};

// The thresholds match those of the plain form, and so must change together with them.
int FilterLuma(const uint8_t* mc_average, int mc_stride, uint8_t* running_average, int avg_stride,
               uint8_t* signal, int signal_stride, uint32_t motion_magnitude,
               int increase_denoising) {
  return Filter<16>().Run(mc_average, mc_stride, running_average, avg_stride, signal, signal_stride,
                          Steps(motion_magnitude, increase_denoising),
                          increase_denoising ? 600 : 512);
}

int FilterChroma(const uint8_t* mc_average, int mc_stride, uint8_t* running_average, int avg_stride,
                 uint8_t* signal, int signal_stride, uint32_t motion_magnitude,
                 int increase_denoising) {
  __m128i sum = _mm_setzero_si128();
  for (int row = 0; row < 8; row += 2) {
    const __m128i s = Filter<8>::Load(signal + row * signal_stride, signal_stride);
    // The SAD against zero adds up the samples of each row. The whole block comes to 64 * 255 =
    // 16320 at most, so 32-bit additions suffice.
    sum = _mm_add_epi32(sum, _mm_sad_epu8(s, _mm_setzero_si128()));
  }
  // Leaves before `running_average` is written when the mean is less than 8 away from 128.
  if (std::abs(SumOf2(sum) - 64 * 128) < 512) return 0;
  return Filter<8>().Run(mc_average, mc_stride, running_average, avg_stride, signal, signal_stride,
                         Steps(motion_magnitude, increase_denoising),
                         increase_denoising ? 128 : 96);
}

}  // namespace

// Sets two entries and leaves the rest of the table as it was; whatever writes these entries later
// wins.
void vp8_init_denoiser_filters_sse2(vp8_kernel_table* table) {
  table->denoiser_filter = FilterLuma;
  table->denoiser_filter_uv = FilterChroma;
}

}  // namespace OrvanRTC
