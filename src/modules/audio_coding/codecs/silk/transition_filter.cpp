/*
 * Runs a frame through a second-order low-pass whose coefficients slide along a row of five fixed
 * designs, a small step for each frame. The frame counter and the mode in the caller's state give
 * the position, and the filter memory there carries over from frame to frame.
 */
#include "modules/audio_coding/codecs/silk/transition_filter.h"

#include <algorithm>

#include "modules/audio_coding/codecs/silk/integer_routines.h"

namespace OrvanRTC {
namespace {

struct FilterPoint {
  int32_t b_Q28[3];
  int32_t a_Q28[2];
};

// Elliptic low-passes; the edges lie at 0.95, 0.80, 0.65, 0.50 and 0.35 of half the rate.
constexpr int kLastPoint = 4;
constexpr FilterPoint kPoints[kLastPoint + 1] = {
    {{250767114, 501534038, 250767114}, {506393414, 239854379}},
    {{209867381, 419732057, 209867381}, {411067935, 169683996}},
    {{170987846, 341967853, 170987846}, {306733530, 116694253}},
    {{131531482, 263046905, 131531482}, {185807084, 77959395}},
    {{89306658, 178584282, 89306658}, {35497197, 57401098}}};

int32_t Between(int32_t from, int32_t to, int32_t fraction_Q16) {
  // The product needs 64 bits: a coefficient difference times a 16-bit fraction can exceed 32.
  return from + static_cast<int32_t>((static_cast<int64_t>(to - from) * fraction_Q16) >> 16);
}

FilterPoint PointAt(int32_t position_Q16) {
  const int index = position_Q16 >> 16;
  // The end position, 4 << 16, has no right-hand neighbour to interpolate with.
  if (index >= kLastPoint) return kPoints[kLastPoint];
  const int32_t fraction_Q16 = position_Q16 & 0xFFFF;
  const FilterPoint& from = kPoints[index];
  const FilterPoint& to = kPoints[index + 1];
  FilterPoint point;
  for (int i = 0; i < 3; ++i) point.b_Q28[i] = Between(from.b_Q28[i], to.b_Q28[i], fraction_Q16);
  for (int i = 0; i < 2; ++i) point.a_Q28[i] = Between(from.a_Q28[i], to.a_Q28[i], fraction_Q16);
  return point;
}

}  // namespace

void SilkEnc_LowPassTransition(SilkTransitionState* state, int16_t* out, const int16_t* in,
                               int length) {
  if (state->frame_number <= 0) {
    if (out != in) std::copy_n(in, length, out);
    return;
  }
  int32_t position_Q16;
  if (state->mode == 0) {
    // Moves 1/32 of a point a frame. Frame 48 gives 98304, or 1.5: halfway between the second and
    // third points. At 128 the counter stops and the narrowest filter stays.
    position_Q16 = std::min(state->frame_number, kSilkTransitionDownFrames) << 11;
    if (state->frame_number < kSilkTransitionDownFrames) ++state->frame_number;
  } else {
    // Runs the other way at half the speed: 256 << 10 is again four points, and frame 256 reaches
    // the widest filter.
    position_Q16 = std::max(kSilkTransitionUpFrames - state->frame_number, 0) << 10;
    if (state->frame_number < kSilkTransitionUpFrames) ++state->frame_number;
  }
  const FilterPoint point = PointAt(position_Q16);
  Silk_BiquadAlt(in, point.b_Q28, point.a_Q28, state->filter, out, length);
}

}  // namespace OrvanRTC
