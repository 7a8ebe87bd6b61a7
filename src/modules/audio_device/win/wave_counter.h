// The sample counters of sound cards, which wrap at a power of two of the card's choice.
#ifndef MODULES_AUDIO_DEVICE_WIN_WAVE_COUNTER_H_
#define MODULES_AUDIO_DEVICE_WIN_WAVE_COUNTER_H_

#include <bit>
#include <cstdint>

namespace OrvanRTC {

// A smaller step back is no wrap.
constexpr bool CounterHasWrapped(uint32_t last, uint32_t now) {
  return last > now && last - now > 64000;
}

// Exponent of the smallest power of two that is not below the last count before a wrap.
constexpr int CounterBits(uint32_t last) { return last == 0 ? 0 : std::bit_width(last - 1); }

// Cards use 16 bits at least; a counter of 32 bits needs no correction.
constexpr bool WrapNeedsCorrection(int bits) { return bits >= 16 && bits <= 31; }

constexpr uint32_t CounterIncrement(uint32_t last, uint32_t now) {
  const int bits = CounterBits(last);
  return now - last + (now < last && bits < 32 ? uint32_t{1} << bits : 0);
}

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_WAVE_COUNTER_H_
