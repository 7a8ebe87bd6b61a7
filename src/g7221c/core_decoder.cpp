#include <algorithm>

#include "g7221c/categorize.h"
#include "g7221c/code_tables.h"
#include "g7221c/core_codec.h"

namespace OrvanRTC {
namespace {

int DecodePowers(G7221CBitReader* reader, int* power) {
  int error = 0;
  for (int r = 0; r < kRegions; ++r) {
    power[r] = r == 0 ? reader->Bits(kFirstPowerBits) - kFirstPowerOffset
                      : power[r - 1] + reader->Entry(kDifferenceCodes[r - 1]) + kLowestDifference;
    if (power[r] < kLowestPower || power[r] > kHighestPower) {
      error = kPowerIsOutOfRange;
      power[r] = std::clamp(power[r], kLowestPower, kHighestPower);
    }
  }
  return error;
}

// The standard deviation that a power index stands for, Q15.
int32_t Deviation(int power) {
  const int32_t fraction = power % 2 == 0 ? 32768 : 46341;
  return power >= 0 ? fraction << (power >> 1) : fraction >> -(power >> 1);
}

// As far up as the coefficients and their transform surely fit.
int SpectrumShift(const int* power) {
  int sum = 0;
  for (int r = 0; r < kRegions; ++r) sum += (Deviation(power[r]) + (1 << 14)) >> 15;
  int peak = *std::max_element(power, power + kRegions) + 24;
  int shift = 9;
  while (shift >= 0 && (sum >= 8 || peak > 28)) {
    --shift;
    sum >>= 1;
    peak -= 2;
  }
  return shift;
}

void DecodeVectors(int category, int32_t deviation, G7221CBitReader* reader,
                   int16_t* coefficients) {
  const int max_level = kMaxLevel[category];
  int16_t value[kMaxLevel[0] + 1];
  for (int level = 0; level <= max_level; ++level) {
    value[level] = static_cast<int16_t>(
        (int64_t{kCentroid[category][level]} * deviation / 1000 + (1 << 14)) >> 15);
  }
  const int dimension = kVectorDimension[category];
  for (int at = 0; at < kRegionSize; at += dimension) {
    int number = reader->Entry(kVectorCodes[category]);
    int levels[kMaxDimension];
    for (int i = dimension - 1; i >= 0; --i, number /= max_level + 1) {
      levels[i] = number % (max_level + 1);
    }
    for (int i = 0; i < dimension; ++i) {
      const bool negative = levels[i] > 0 && reader->Bit() != kPositiveSign;
      coefficients[at + i] = negative ? -value[levels[i]] : value[levels[i]];
    }
  }
}

void FillWithNoise(int category, int32_t deviation, G7221CNoise* noise, int16_t* coefficients) {
  const int64_t product = int64_t{kNoiseLevel[category - kFirstNoisyCategory]} * deviation;
  const auto level = static_cast<int16_t>((product + (1 << 29)) >> 30);
  uint16_t signs = 0;
  for (int i = 0; i < kRegionSize; ++i) {
    if (i % (kRegionSize / 2) == 0) signs = noise->Draw();
    if (coefficients[i] != 0) continue;
    coefficients[i] = signs & 1 ? level : -level;
    signs >>= 1;
  }
}

int DecodeFrame(G7221CBitReader* reader, G7221CNoise* noise, G7221CSpectrum* spectrum) {
  int power[kRegions];
  int error = DecodePowers(reader, power);
  spectrum->shift = SpectrumShift(power);

  const int control = reader->Bits(kControlBits);
  Categories categories;
  G7221CCategorize(reader->bits_left(), power, &categories);
  for (int i = 0; i < control; ++i) ++categories.category[categories.balances[i]];

  for (int r = 0; r < kRegions; ++r) {
    int category = categories.category[r];
    int16_t* coefficients = spectrum->coefficients + r * kRegionSize;
    const int32_t deviation = Deviation(power[r] + 2 * spectrum->shift);
    if (category < kSilentCategory) DecodeVectors(category, deviation, reader, coefficients);
    // A frame may end within a region; that one and those above it were not sent.
    if (category == kSilentCategory || reader->bits_left() < 0) {
      category = kSilentCategory;
      std::fill_n(coefficients, kRegionSize, 0);
    }
    if (category >= kFirstNoisyCategory) FillWithNoise(category, deviation, noise, coefficients);
  }

  // Only the poorest categories may need more bits than there are.
  if (control < kControlValues - 1 && reader->bits_left() < 0) error |= kFrameIsTooShort;
  while (reader->bits_left() > 0) {
    if (reader->Bit() == 0) error |= kFillingIsDamaged;
  }
  return error;
}

}  // namespace

uint16_t G7221CNoise::Draw() {
  uint16_t draw = seeds_[0] + seeds_[3];
  if (draw & 0x8000) ++draw;
  std::copy_backward(seeds_, seeds_ + 3, seeds_ + 4);
  return seeds_[0] = draw;
}

void G7221CCoreDecode(G7221CBitReader* reader, G7221CNoise* noise, int error,
                      G7221CSpectrum* last_good, G7221CSpectrum* spectrum) {
  if (error == 0) error = DecodeFrame(reader, noise, spectrum);
  if (error == 0) {
    *last_good = *spectrum;
  } else {
    *spectrum = *last_good;
    *last_good = {};
  }
}

}  // namespace OrvanRTC
