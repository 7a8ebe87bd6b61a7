// How the bits of a frame are shared out among its regions; encoder and decoder come to the same
// answer from the regions' powers alone.
#ifndef G7221C_CATEGORIZE_H_
#define G7221C_CATEGORIZE_H_

#include "g7221c/frame_layout.h"

namespace OrvanRTC {

struct Categories {
  int category[kRegions];  // with control value 0, the most bits
  // The regions whose category rises by one, in this order, as the control value grows.
  int balances[kControlValues - 1];
};

// budget: bits that are left for the coefficients.
void G7221CCategorize(int budget, const int* power, Categories* result);

}  // namespace OrvanRTC

#endif  // G7221C_CATEGORIZE_H_
