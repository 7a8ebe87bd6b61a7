/*
 * Shrinks pictures by 2:1, 5:3 or 5:4, along a line or down a band of rows. Both directions of the
 * five-sample ratios share one helper each, called with a step of 1 for lines and of the pitch for
 * bands. Line functions are driven by the source width, band functions by the destination width.
 */
#include "vp8/common/vp8_scalers.h"

#include <cstddef>
#include <cstring>

namespace OrvanRTC {
namespace {

// Five samples become three or four; the steps lead from one sample to the next.
void ScaleFiveToThree(const uint8_t* s, ptrdiff_t step, uint8_t* o, ptrdiff_t out_step) {
  const auto at = [=](int i) { return s[i * step]; };
  o[0] = at(0);
  // Outputs lie 5/3 samples apart, so this one falls at 1.67. The weights add up to 256 and 128
  // rounds: 30 and 60 give 50.
  o[out_step] = static_cast<uint8_t>((85 * at(1) + 171 * at(2) + 128) >> 8);
  o[2 * out_step] = static_cast<uint8_t>((171 * at(3) + 85 * at(4) + 128) >> 8);
}

void ScaleFiveToFour(const uint8_t* s, ptrdiff_t step, uint8_t* o, ptrdiff_t out_step) {
  const auto at = [=](int i) { return s[i * step]; };
  o[0] = at(0);
  // Outputs lie 1.25 samples apart, hence weights of 3:1, 1:1 and 1:3 after the first.
  o[out_step] = static_cast<uint8_t>((3 * at(1) + at(2) + 2) >> 2);
  o[2 * out_step] = static_cast<uint8_t>((at(2) + at(3) + 1) >> 1);
  o[3 * out_step] = static_cast<uint8_t>((at(3) + 3 * at(4) + 2) >> 2);
}

}  // namespace

void vp8_horizontal_line_2_1_scale(const uint8_t* source, uint32_t source_width, uint8_t* dest,
                                   uint32_t /*dest_width*/) {
  // Keeps the even samples unfiltered; a width of 5 writes 3.
  for (uint32_t i = 0; i < source_width; i += 2) *dest++ = source[i];
}

void vp8_horizontal_line_5_3_scale(const uint8_t* source, uint32_t source_width, uint8_t* dest,
                                   uint32_t /*dest_width*/) {
  // Groups are always written whole: a width of 7 writes 6 samples, for which dest needs room.
  for (uint32_t i = 0; i < source_width; i += 5, dest += 3) {
    ScaleFiveToThree(source + i, 1, dest, 1);
  }
}

void vp8_horizontal_line_5_4_scale(const uint8_t* source, uint32_t source_width, uint8_t* dest,
                                   uint32_t /*dest_width*/) {
  for (uint32_t i = 0; i < source_width; i += 5, dest += 4) {
    ScaleFiveToFour(source + i, 1, dest, 1);
  }
}

void vp8_vertical_band_2_1_scale(const uint8_t* source, int /*source_pitch*/, uint8_t* dest,
                                 int /*dest_pitch*/, uint32_t dest_width) {
  // The first row stands for the pair; the second is dropped.
  std::memcpy(dest, source, dest_width);
}

void vp8_vertical_band_2_1_scale_i(const uint8_t* source, int source_pitch, uint8_t* dest,
                                   int /*dest_pitch*/, uint32_t dest_width) {
  const uint8_t* const above = source - source_pitch;
  const uint8_t* const below = source + source_pitch;
  for (uint32_t i = 0; i < dest_width; ++i) {
    // Weights of 3, 10 and 3 sixteenths, rounded: 160 between two zeros becomes 100. The row below
    // is read as well.
    dest[i] = static_cast<uint8_t>((3 * above[i] + 10 * source[i] + 3 * below[i] + 8) >> 4);
  }
}

void vp8_vertical_band_5_3_scale(const uint8_t* source, int source_pitch, uint8_t* dest,
                                 int dest_pitch, uint32_t dest_width) {
  // Column by column, five source rows become three.
  for (uint32_t i = 0; i < dest_width; ++i) {
    ScaleFiveToThree(source + i, source_pitch, dest + i, dest_pitch);
  }
}

void vp8_vertical_band_5_4_scale(const uint8_t* source, int source_pitch, uint8_t* dest,
                                 int dest_pitch, uint32_t dest_width) {
  // Likewise, with four rows written from each five.
  for (uint32_t i = 0; i < dest_width; ++i) {
    ScaleFiveToFour(source + i, source_pitch, dest + i, dest_pitch);
  }
}

}  // namespace OrvanRTC
