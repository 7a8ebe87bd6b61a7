#include <algorithm>
#include <bit>
#include <cstdlib>

#include "g7221c/bit_stream.h"
#include "g7221c/categorize.h"
#include "g7221c/code_tables.h"
#include "g7221c/core_codec.h"

namespace OrvanRTC {
namespace {

int PowerIndex(const int16_t* coefficients, int shift) {
  int64_t energy = 0;
  for (int i = 0; i < kRegionSize; ++i) energy += coefficients[i] * coefficients[i];
  if (energy == 0) return kLowestPower;
  // Steps of 3 dB around 20 * 2^p; 28963 / 2048 is the lower end of step 0.
  const int index = std::bit_width(static_cast<uint64_t>((energy << 16) / 28963)) - 6;
  return std::clamp(index - 2 * shift, kLowestPower, kHighestPower);
}

// The powers become those that the decoder will have.
void EncodePowers(int* power, G7221CBitWriter* writer) {
  power[0] = std::max(power[0], 1 - kFirstPowerOffset);
  for (int r = kRegions - 2; r >= 0; --r) {
    power[r] = std::max(power[r], power[r + 1] - (kLowestDifference + kDifferences - 1));
  }
  writer->Write(power[0] + kFirstPowerOffset, kFirstPowerBits);
  for (int r = 1; r < kRegions; ++r) {
    const int difference = std::max(power[r] - power[r - 1], kLowestDifference);
    power[r] = power[r - 1] + difference;
    const PrefixCode& code = kDifferenceCodes[r - 1];
    writer->Write(code.words[difference - kLowestDifference],
                  code.bits[difference - kLowestDifference]);
  }
}

struct CodedRegion {
  int bits = 0;
  int vectors = 0;
  uint32_t vector[kMaxVectors];  // code word and signs
  int vector_bits[kMaxVectors];
};

int VectorNumber(const int* levels, int dimension, int max_level) {
  int number = 0;
  for (int i = 0; i < dimension; ++i) number = number * (max_level + 1) + levels[i];
  return number;
}

// power is that of the coefficients as they are here.
void QuantizeRegion(const int16_t* coefficients, int category, int power, CodedRegion* region) {
  region->bits = 0;
  region->vectors = 0;
  if (category == kSilentCategory) return;

  // A step is 2^((category - 3) / 2) standard deviations, so its inverse is a power of 2^0.5.
  const int half_steps = 3 - category - power;
  const int64_t inverse = half_steps % 2 == 0 ? 32768 : 46341;
  const int fraction_bits = 15 - (half_steps >> 1);
  const int64_t rounding = (int64_t{kRoundingOffset[category]} << fraction_bits) / 100;

  const PrefixCode& code = kVectorCodes[category];
  const int dimension = kVectorDimension[category];
  const int max_level = kMaxLevel[category];
  for (int at = 0; at < kRegionSize; at += dimension) {
    int levels[kMaxDimension];
    for (int i = 0; i < dimension; ++i) {
      const int64_t level = (std::abs(coefficients[at + i]) * inverse + rounding) >> fraction_bits;
      levels[i] = static_cast<int>(std::min<int64_t>(level, max_level));
    }
    int number = VectorNumber(levels, dimension, max_level);
    while (code.bits[number] == 0) {
      --*std::max_element(levels, levels + dimension);
      number = VectorNumber(levels, dimension, max_level);
    }
    uint32_t word = code.words[number];
    int bits = code.bits[number];
    for (int i = 0; i < dimension; ++i) {
      if (levels[i] == 0) continue;
      word = 2 * word + (coefficients[at + i] > 0 ? kPositiveSign : 1 - kPositiveSign);
      ++bits;
    }
    region->vector[region->vectors] = word;
    region->vector_bits[region->vectors++] = bits;
    region->bits += bits;
  }
}

}  // namespace

void G7221CCoreEncode(int bits, const int16_t* coefficients, int shift, uint16_t* words) {
  int power[kRegions];
  for (int r = 0; r < kRegions; ++r) {
    power[r] = PowerIndex(coefficients + r * kRegionSize, shift);
  }
  G7221CBitWriter writer(words, bits);
  EncodePowers(power, &writer);
  const int budget = writer.bits_left() - kControlBits;

  Categories categories;
  G7221CCategorize(budget, power, &categories);
  int* category = categories.category;
  int control = kControlValues / 2 - 1;
  for (int i = 0; i < control; ++i) ++category[categories.balances[i]];

  CodedRegion regions[kRegions];
  int used = 0;
  const auto quantize = [&](int r) {
    used -= regions[r].bits;
    QuantizeRegion(coefficients + r * kRegionSize, category[r], power[r] + 2 * shift, &regions[r]);
    used += regions[r].bits;
  };
  for (int r = 0; r < kRegions; ++r) quantize(r);
  while (used < budget && control > 0) {
    const int r = categories.balances[--control];
    --category[r];
    quantize(r);
  }
  while (used > budget && control < kControlValues - 1) {
    const int r = categories.balances[control++];
    ++category[r];
    quantize(r);
  }

  writer.Write(control, kControlBits);
  for (const CodedRegion& region : regions) {
    for (int i = 0; i < region.vectors; ++i) {
      writer.Write(region.vector[i], region.vector_bits[i]);
    }
  }
}

}  // namespace OrvanRTC
