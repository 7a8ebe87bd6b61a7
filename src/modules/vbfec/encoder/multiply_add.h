// The kernel of the parity computation: whole packets times a constant of the field in galois.h.
#ifndef MODULES_VBFEC_ENCODER_MULTIPLY_ADD_H_
#define MODULES_VBFEC_ENCODER_MULTIPLY_ADD_H_

#include <cstddef>
#include <cstdint>

#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {

// The products of one factor with the numbers 0 to 15 and with 16 times these; any product is the
// sum of one of each.
struct alignas(32) GaloisProducts {
  uint8_t low[16];
  uint8_t high[16];
};
const GaloisProducts& GaloisProductsOf(uint8_t factor);

constexpr size_t kGaloisBlock = 32;

struct MultiplyAddTable {
  // Adds the product of `source` with a factor to `sum`. The length is a multiple of kGaloisBlock.
  void (*multiply_add)(uint8_t* sum, const uint8_t* source, size_t length,
                       const GaloisProducts* factor);
};
void InitMultiplyAdd(MultiplyAddTable* table, CpuFeatures features);

// Registered by InitMultiplyAdd; each in a file compiled for its processors.
void MultiplyAddSsse3(uint8_t* sum, const uint8_t* source, size_t length,
                      const GaloisProducts* factor);
void MultiplyAddAvx2(uint8_t* sum, const uint8_t* source, size_t length,
                     const GaloisProducts* factor);

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_ENCODER_MULTIPLY_ADD_H_
