#include "g7221c/categorize.h"

#include <algorithm>

#include "g7221c/code_tables.h"

namespace OrvanRTC {
namespace {

int RawCategory(int offset, int power) {
  return std::clamp((offset - power) >> 1, 0, kSilentCategory);
}

int ExpectedBits(int offset, const int* power) {
  int bits = 0;
  for (int r = 0; r < kRegions; ++r) bits += kExpectedBits[RawCategory(offset, power[r])];
  return bits;
}

// The region that deserves more bits first; of equals, the lowest.
int NextToImprove(const int* power, const int* category) {
  int best = -1;
  for (int r = 0; r < kRegions; ++r) {
    if (category[r] == 0) continue;
    if (best < 0 || power[r] + 2 * category[r] > power[best] + 2 * category[best]) best = r;
  }
  return best;
}

// The region that can do with fewer bits first; of equals, the highest.
int NextToLower(const int* power, const int* category) {
  int best = -1;
  for (int r = kRegions - 1; r >= 0; --r) {
    if (category[r] == kSilentCategory) continue;
    if (best < 0 || power[r] + 2 * category[r] < power[best] + 2 * category[best]) best = r;
  }
  return best;
}

}  // namespace

void G7221CCategorize(int budget, const int* power, Categories* result) {
  if (budget > kFrameSize) budget = kFrameSize + ((budget - kFrameSize) * 5 >> 3);

  int offset = -32;
  for (int step = 32; step > 0; step /= 2) {
    if (ExpectedBits(offset + step, power) >= budget - 32) offset += step;
  }

  // One copy of the categories gets richer and one poorer, such that the budget stays in the
  // middle. The regions that changed are listed from the richest state to the poorest.
  int* rich = result->category;
  int poor[kRegions];
  for (int r = 0; r < kRegions; ++r) rich[r] = poor[r] = RawCategory(offset, power[r]);
  int rich_bits = ExpectedBits(offset, power);
  int poor_bits = rich_bits;
  int changed[2 * kControlValues];  // filled from the middle
  int* begin = changed + kControlValues;
  int* end = begin;
  while (end - begin < kControlValues - 1) {
    // An envelope that leaves hardly any bits can use up the poor copy.
    if (rich_bits + poor_bits <= 2 * budget || poor_bits == 0) {
      const int r = NextToImprove(power, rich);
      rich_bits -= kExpectedBits[rich[r]];
      rich_bits += kExpectedBits[--rich[r]];
      *--begin = r;
    } else {
      const int r = NextToLower(power, poor);
      poor_bits -= kExpectedBits[poor[r]];
      poor_bits += kExpectedBits[++poor[r]];
      *end++ = r;
    }
  }
  std::copy(begin, end, result->balances);
}

}  // namespace OrvanRTC
