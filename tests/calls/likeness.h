// How much of what is heard is what was said.
#ifndef TESTS_CALLS_LIKENESS_H_
#define TESTS_CALLS_LIKENESS_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>

namespace OrvanRTC {

// Looks for these samples of what was said at the delay that fits best. 0..1; some 0.15 for other
// speech.
struct LikenessSearch {
  size_t longest_delay;  // samples
  size_t delay_step = 1, sample_step = 1;

  double Find(std::span<const int16_t> said, std::span<const int16_t> heard, size_t begin,
              size_t count) const {
    double best = 0;
    for (size_t delay = 0; delay < longest_delay; delay += delay_step) {
      if (begin + delay + count > heard.size() || begin + count > said.size()) break;
      float product = 0, energy = 1, heard_energy = 1;
      for (size_t i = begin; i < begin + count; i += sample_step) {
        const float a = said[i], b = heard[i + delay];
        product += a * b;
        energy += a * a;
        heard_energy += b * b;
      }
      best = std::max<double>(best, product / std::sqrt(energy) / std::sqrt(heard_energy));
    }
    return best;
  }
};

}  // namespace OrvanRTC

#endif  // TESTS_CALLS_LIKENESS_H_
