// The modulated lapped transform: frames of samples to coefficients and back, one frame late.
#ifndef G7221C_TRANSFORM_H_
#define G7221C_TRANSFORM_H_

#include <cstdint>

#include "g7221c/frame_layout.h"

namespace OrvanRTC {

// The coefficients come out 2^shift times too large, which keeps quiet sound precise; answers the
// shift, -1 to 9. history holds the previous frame's samples and takes over the current ones.
int G7221CMltAnalysis(const int16_t* samples, int16_t* history, int16_t* coefficients);

// overlap (half a frame) is what the previous frame leaves for this one.
void G7221CMltSynthesis(const int16_t* coefficients, int shift, int16_t* overlap, int16_t* samples);

}  // namespace OrvanRTC

#endif  // G7221C_TRANSFORM_H_
