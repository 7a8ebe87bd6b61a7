// The plain filters of the temporal denoiser.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "vp8/encoder/macroblock/temporal_denoiser.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kSmallMotion = 24;

// The past in small steps: more where the difference is larger.
struct Steps {
  // The step never exceeds the difference, so a sample cannot overshoot the past. With small
  // motion and increased denoising, differences up to 4 are taken whole, 5 to 7 give 5, 8 to 15
  // give 6, and larger ones give 8.
  Steps(uint32_t motion_magnitude, int increase_denoising) {
    int more = 0;
    if (motion_magnitude <= kSmallMotion) {
      more = increase_denoising ? 2 : 1;
      taken_whole += increase_denoising ? 1 : 0;
    }
    small = 3 + more;
    middle = 4 + more;
    large = 6 + more;
  }

  int Towards(int difference) const {
    const int size = std::abs(difference);
    if (size <= taken_whole) return difference;
    const int step = size < 8 ? small : size < 16 ? middle : large;
    return difference < 0 ? -step : step;
  }

  int taken_whole = 3;
  int small, middle, large;
};

uint8_t Clip(int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); }

template <int size>
struct Filter {
  // Luma looks at columns, whose sums are limited.
  static constexpr bool kByColumn = size == 16;

  int Total() const {
    int total = 0;
    // The limit acts on positive sums only. It matters when all 16 rows of a column take the
    // largest step: 16 * 8 = 128 counts as 127, while -128 stays.
    for (const int sum : sums) total += kByColumn ? std::min(sum, 127) : sum;
    return std::abs(total);
  }

  // Returns 1 when `signal` has been replaced by the filtered block. On 0 `signal` is untouched,
  // but `average` already holds the rejected attempt. `signal` is written last because the second
  // pass needs its original samples again.
  int Run(const uint8_t* past, int past_stride, uint8_t* average, int average_stride,
          uint8_t* signal, int signal_stride, const Steps& steps, int threshold) {
    for (int row = 0; row < size; ++row) {
      const uint8_t* const p = past + row * past_stride;
      const uint8_t* const s = signal + row * signal_stride;
      uint8_t* const a = average + row * average_stride;
      for (int x = 0; x < size; ++x) {
        const int step = steps.Towards(p[x] - s[x]);
        a[x] = Clip(s[x] + step);
        sums[x] += step;
      }
    }

    // A whole block that moves in one direction has changed: then less is taken.
    int total = Total();
    if (total > threshold) {
      // With a threshold of 512, a total of 700 gives 1 and 1100 gives 3; from 1280 on it would be
      // 4 and the block is given up. Chroma totals reach at most 64 * 8 = 512, so there it stays
      // at 2 or less.
      const int delta = ((total - threshold) >> 8) + 1;
      if (delta > 3) return 0;
      for (int row = 0; row < size; ++row) {
        const uint8_t* const p = past + row * past_stride;
        const uint8_t* const s = signal + row * signal_stride;
        uint8_t* const a = average + row * average_stride;
        for (int x = 0; x < size; ++x) {
          // At most what the first pass added is taken back, so the result still lies between
          // signal and past.
          const int back = std::clamp(p[x] - s[x], -delta, delta);
          a[x] = Clip(a[x] - back);
          sums[x] -= back;
        }
      }
      total = Total();
      if (total > threshold) return 0;
    }
    for (int row = 0; row < size; ++row) {
      std::memcpy(signal + row * signal_stride, average + row * average_stride, size);
    }
    return 1;
  }

  int sums[size] = {};
};

}  // namespace

// The threshold of 512 is a net change of 2 per sample over 256 samples. Each call uses a new
// filter, as the column sums must start at zero.
int vp8_denoiser_filter(const uint8_t* mc_average, int mc_stride, uint8_t* running_average,
                        int avg_stride, uint8_t* signal, int signal_stride,
                        uint32_t motion_magnitude, int increase_denoising) {
  return Filter<16>().Run(mc_average, mc_stride, running_average, avg_stride, signal, signal_stride,
                          Steps(motion_magnitude, increase_denoising),
                          increase_denoising ? 600 : 512);
}

int vp8_denoiser_filter_uv(const uint8_t* mc_average, int mc_stride, uint8_t* running_average,
                           int avg_stride, uint8_t* signal, int signal_stride,
                           uint32_t motion_magnitude, int increase_denoising) {
  int sum = 0;
  for (int row = 0; row < 8; ++row) {
    for (int x = 0; x < 8; ++x) sum += signal[row * signal_stride + x];
  }
  // Grey is a sum of 8192. A block of 121s sums to 7744, 448 away, and is refused; one of 120s is
  // 512 away and is filtered. This return comes before `running_average` is written, unlike the
  // refusals in `Run`.
  if (std::abs(sum - 64 * 128) < 512) return 0;  // nearly grey: the eye would see it
  return Filter<8>().Run(mc_average, mc_stride, running_average, avg_stride, signal, signal_stride,
                         Steps(motion_magnitude, increase_denoising),
                         increase_denoising ? 128 : 96);
}

}  // namespace OrvanRTC
