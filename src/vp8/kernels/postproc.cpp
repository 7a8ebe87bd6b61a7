// Plain forms of what makes the output from a decoded frame.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>

#include "vp8/kernels/variants.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// 0..14 for the rounding of smoothed columns, read at up to 127 + 63 + 127.
struct Dither {
  // Twelve values are fixed; the zeros behind them are overwritten by the constructor.
  int16_t values[440] = {8, 5, 2, 2, 8, 12, 4, 9, 8, 3, 0, 3};
  Dither() {
    // A fixed seed and a generator defined by the standard give the same table in every run.
    std::minstd_rand random(1);
    for (int i = 12; i < 440; ++i) values[i] = static_cast<int16_t>(random() % 15);
  }
};

// Four neighbours and the sample itself, averaged when none is far from it.
uint8_t Smoothed(int value, int before2, int before1, int after1, int after2, int limit) {
  for (const int neighbour : {before2, before1, after1, after2}) {
    // A single neighbour at the limit or beyond keeps the sample, so a limit of 0 turns smoothing
    // off.
    if (std::abs(value - neighbour) >= limit) return static_cast<uint8_t>(value);
  }
  // Each average rounds up: 10, 11, 12 and 12 give 11 and 12, then 12; a value of 20 becomes (12 +
  // 20 + 1) >> 1 = 16.
  const int mean = (((before2 + before1 + 1) >> 1) + ((after1 + after2 + 1) >> 1) + 1) >> 1;
  return static_cast<uint8_t>((mean + value + 1) >> 1);
}

void DownAndAcross(const uint8_t* source, uint8_t* dst, int source_stride, int dst_stride,
                   int width, const uint8_t* limits, int rows) {
  // The vertical pass goes from source to dst, the horizontal one works within dst. The source
  // needs two rows above and below, dst two writable samples at both ends of a row.
  for (int row = 0; row < rows; ++row, source += source_stride, dst += dst_stride) {
    for (int x = 0; x < width; ++x) {
      const uint8_t* const s = source + x;
      dst[x] = Smoothed(s[0], s[-2 * source_stride], s[-source_stride], s[source_stride],
                        s[2 * source_stride], limits[x]);
    }
    std::memset(dst - 2, dst[0], 2);
    std::memset(dst + width, dst[width - 1], 2);
    // dst[x] is overwritten as the loop goes, so the two unsmoothed samples to the left are kept
    // here.
    int before2 = dst[-2], before1 = dst[-1];  // as they were
    for (int x = 0; x < width; ++x) {
      const int value = dst[x];
      dst[x] = Smoothed(value, before2, before1, dst[x + 1], dst[x + 2], limits[x]);
      before2 = before1;
      before1 = value;
    }
  }
}

// A window of 15 samples slides along a line; where they vary little, their mean replaces the
// middle one. The line goes on with its last sample at both ends.
template <typename Rounding>
void SmoothLine(uint8_t* line, ptrdiff_t step, int length, int limit, const Rounding& rounding) {
  // Writes outside the line: 8 samples before it and 17 behind must belong to the buffer.
  for (int i = 1; i <= 8; ++i) line[-i * step] = line[0];
  for (int i = 0; i < 17; ++i) line[(length + i) * step] = line[(length - 1) * step];
  int sum = 0, squares = 0;
  // The window starts centred on -1; the first step of the loop moves it to -7..7.
  for (int i = -8; i <= 6; ++i) {
    sum += line[i * step];
    squares += line[i * step] * line[i * step];
  }
  uint8_t results[16];  // written back when the window has left them
  // Runs 8 steps past the end so that the last delayed results are written too.
  for (int i = 0; i < length + 8; ++i) {
    const int enters = line[(i + 7) * step];
    const int leaves = line[(i - 8) * step];
    sum += enters - leaves;
    squares += enters * enters - leaves * leaves;
    const int value = line[i * step];
    // 15 * squares - sum * sum is 225 times the variance. The middle sample counts twice, making
    // 16 parts: with all at 100 the variance is 0 and (8 + 1500 + 100) >> 4 = 100.
    results[i & 15] = static_cast<uint8_t>(
        15 * squares - sum * sum < limit ? (rounding(i) + sum + value) >> 4 : value);
    if (i >= 8) line[(i - 8) * step] = results[(i - 8) & 15];
  }
}

void SmoothAcross(uint8_t* plane, int stride, int rows, int columns, int limit) {
  for (int row = 0; row < rows; ++row) {
    SmoothLine(plane + static_cast<ptrdiff_t>(row) * stride, 1, columns, limit,
               [](int) { return 8; });
  }
}

void SmoothDown(uint8_t* plane, int stride, int rows, int columns, int limit) {
  static const Dither dither;
  // One offset for the whole call, so the dither pattern shifts between calls.
  const int offset = std::rand() & 63;
  for (int column = 0; column < columns; ++column) {
    // Neighbouring columns start 17 values apart, so that they do not round alike; column 8 starts
    // at 136 & 127 = 8.
    const int16_t* const values = dither.values + ((17 * column) & 127) + offset;
    SmoothLine(plane + column, stride, rows, limit,
               [values](int row) { return values[row & 127]; });
  }
}

void AddNoise(uint8_t* plane, const int8_t* noise, const int8_t* blackclamp,
              const int8_t* whiteclamp, const int8_t* /*bothclamp*/, uint32_t width,
              uint32_t height, int stride) {
  constexpr uint32_t kNoiseSamples = 3072;
  for (uint32_t row = 0; row < height; ++row, plane += stride) {
    uint32_t next = std::rand() & 255;
    for (uint32_t x = 0; x < width; ++x) {
      // Clamping first leaves room for the noise: with both clamps at 10 the value lies in
      // 10..245, and noise of up to 10 either way cannot wrap.
      const int value = std::clamp<int>(plane[x], blackclamp[0], 255 - whiteclamp[0]);
      plane[x] = static_cast<uint8_t>(value + noise[next]);
      if (++next == kNoiseSamples) next = 0;
    }
  }
}

template <int size>
void Blend(const uint8_t* source, int source_stride, uint8_t* dst, int dst_stride,
           int source_weight) {
  for (int row = 0; row < size; ++row) {
    for (int x = 0; x < size; ++x) {
      // The weights add up to 16: source 100 at weight 4 over 50 gives (400 + 600 + 8) >> 4 = 63.
      dst[x] = static_cast<uint8_t>(
          (source[x] * source_weight + dst[x] * (16 - source_weight) + 8) >> 4);
    }
    source += source_stride;
    dst += dst_stride;
  }
}

// Small differences shrink, those above 9 are motion and stay.
void SmoothOverTime(const uint8_t* current, uint8_t* previous, uint8_t* output, int count) {
  for (int i = 0; i < count; ++i) {
    const int difference = current[i] - previous[i];
    const int size = std::abs(difference);
    int change = difference;
    if (size <= 2) {
      // Halves round upwards: a difference of 1 stays 1, -1 becomes 0.
      change = (difference + 1) >> 1;
    } else if (size <= 5) {
      // About two thirds: 4 gives 200 >> 6 = 3.
      change = (difference * 42 + 32) >> 6;
    } else if (size <= 9) {
      // About four fifths: 9 gives 500 >> 6 = 7.
      change = (difference * 52 + 32) >> 6;
    }
    // `previous` takes the result as well, so the next call compares with the smoothed samples,
    // not with the last input.
    output[i] = previous[i] = static_cast<uint8_t>(previous[i] + change);
  }
}

}  // namespace

void vp8_init_postproc(vp8_kernel_table* table) {
  table->post_proc_down_and_across_mb_row = DownAndAcross;
  table->mbpost_proc_across_ip = SmoothAcross;
  table->mbpost_proc_down = SmoothDown;
  table->plane_add_noise = AddNoise;
  table->filter_by_weight16x16 = Blend<16>;
  table->filter_by_weight8x8 = Blend<8>;
  table->temporal_smooth = SmoothOverTime;
}

}  // namespace OrvanRTC
