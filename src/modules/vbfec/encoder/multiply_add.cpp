/*
 * Builds the product tables of all 256 factors at compile time and selects the routine that
 * applies them to packets. PacketCode gets a factor's table from GaloisProductsOf and passes it to
 * that routine.
 */
#include "modules/vbfec/encoder/multiply_add.h"

#include <array>

#include "modules/vbfec/encoder/galois.h"

namespace OrvanRTC {
namespace {

// Zero has no logarithm and is handled apart. Two logarithms add up to 508 at most, which the
// doubled power table covers without a modulo.
constexpr uint8_t Product(int a, int b) {
  return a == 0 || b == 0 ? 0 : kGalois.power[kGalois.log[a] + kGalois.log[b]];
}

constexpr std::array<GaloisProducts, 256> MakeProducts() {
  std::array<GaloisProducts, 256> products = {};
  for (int factor = 0; factor < 256; ++factor) {
    for (int i = 0; i < 16; ++i) {
      products[factor].low[i] = Product(factor, i);
      products[factor].high[i] = Product(factor, 16 * i);
    }
  }
  return products;
}

constexpr std::array<GaloisProducts, 256> kProducts = MakeProducts();

void MultiplyAddPlain(uint8_t* sum, const uint8_t* source, size_t length,
                      const GaloisProducts* factor) {
  for (size_t i = 0; i < length; ++i) {
    // For the byte 0xAB this adds low[11] and high[10], the products with 0x0B and 0xA0.
    sum[i] ^= factor->low[source[i] & 15] ^ factor->high[source[i] >> 4];
  }
}

}  // namespace

const GaloisProducts& GaloisProductsOf(uint8_t factor) { return kProducts[factor]; }

void InitMultiplyAdd(MultiplyAddTable* table, CpuFeatures features) {
  // Later lines override earlier ones, so AVX2 wins over SSSE3.
  table->multiply_add = MultiplyAddPlain;
  if (features & kCpuSsse3) table->multiply_add = MultiplyAddSsse3;
  if (features & kCpuAvx2) table->multiply_add = MultiplyAddAvx2;
}

}  // namespace OrvanRTC
