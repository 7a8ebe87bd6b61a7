// Arithmetic of the field with 256 elements in which the parity packets are computed: polynomials
// over two elements modulo x^8 + x^4 + x^3 + x^2 + 1, with x as the generator.
#ifndef MODULES_VBFEC_ENCODER_GALOIS_H_
#define MODULES_VBFEC_ENCODER_GALOIS_H_

#include <array>
#include <cstdint>

namespace OrvanRTC {

constexpr int kGaloisOrder = 255;  // powers of the generator repeat after as many

struct GaloisPowers {
  std::array<uint8_t, 2 * kGaloisOrder> power = {};  // of two added logarithms, too
  std::array<uint8_t, 256> log = {};                 // of 0: 0, which means nothing

  constexpr GaloisPowers() {
    int value = 1;
    for (int i = 0; i < kGaloisOrder; ++i) {
      power[i] = power[i + kGaloisOrder] = static_cast<uint8_t>(value);
      log[value] = static_cast<uint8_t>(i);
      value <<= 1;
      if (value > 255) value ^= 0x11D;
    }
  }
};
inline constexpr GaloisPowers kGalois;

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_ENCODER_GALOIS_H_
