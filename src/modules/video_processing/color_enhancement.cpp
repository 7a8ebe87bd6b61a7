// Raises the colourfulness of received pictures, most where colours are faint.
#include <array>
#include <cmath>
#include <cstddef>

#include "modules/video_processing/video_processing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

// Rewrites the two chroma planes of a picture in place through a 256 x 256 table that is built on
// the first call and then just read. An entry is the new value of one component for its old value
// and that of the other, so one table serves U and V with the indices swapped. The entries come
// from a gain that depends on the distance of the pair from grey at (128, 128), with fixed values
// laid over the grey lines.
constexpr Tracer kTracer{kModuleVideoProcessing};

// The gain by the distance from grey; linear between the rows.
struct GainPoint {
  float radius;
  float gain;
};
constexpr GainPoint kGains[] = {{0, 0.97f},  {8, 0.97f},  {12, 1.21f}, {16, 1.29f},
                                {20, 1.31f}, {24, 1.30f}, {32, 1.25f}, {40, 1.18f},
                                {48, 1.11f}, {56, 1.06f}, {64, 1.02f}, {72, 1.0f}};
// What is added to 64, 72, ... 192 while the other component is grey.
constexpr int kGreyRow[] = {-2, -4, -6, -7, -8, -7, -4, 1, -1, 0, 5, 7, 8, 7, 5, 3, 1};

float GainAt(float radius) {
  // Ends at the first row beyond the radius. Radius 10 lies between 8 and 12 and gives 0.97 + 0.24
  // * 2 / 4 = 1.09.
  const GainPoint* next = kGains;
  while (next != std::end(kGains) && next->radius <= radius) ++next;
  if (next == std::end(kGains)) return 1.0f;
  // The first row has radius 0 and a distance is not negative, so a row before next exists.
  const GainPoint& last = next[-1];
  return last.gain +
         (next->gain - last.gain) * (radius - last.radius) / (next->radius - last.radius);
}

using ColorTable = std::array<std::array<uint8_t, 256>, 256>;  // [component][the other one]

const ColorTable& Colors() {
  static const ColorTable table = [] {
    ColorTable colors;
    for (int a = 0; a < 256; ++a) {
      for (int b = 0; b < 256; ++b) {
        const float gain =
            GainAt(std::hypot(static_cast<float>(a - 128), static_cast<float>(b - 128)));
        const bool changes = a >= 58 && a <= 196;
        const int64_t value = changes ? std::lround(128 + static_cast<float>(a - 128) * gain) : a;
        colors[a][b] = static_cast<uint8_t>(value);
      }
    }
    for (int b = 124; b <= 130; ++b) colors[128][b] = 127;
    for (int i = 0; i < 17; ++i) {
      const int a = 64 + 8 * i;
      // Replaces the computed value: 112 becomes 108 here, where the gain of 1.29 would give 107.
      colors[a][128] = static_cast<uint8_t>(a + kGreyRow[i]);
    }
    return colors;
  }();
  return table;
}

}  // namespace

int32_t VideoProcessing::ColorEnhancement(I420VideoFrame* frame) {
  if (!frame || frame->IsZeroSize()) {
    kTracer.Error("Null frame pointer");
    return kVideoProcessingGeneralError;
  }
  const ColorTable& colors = Colors();
  // Chroma has half the size, rounded up: 5 luma columns have 3 chroma samples.
  const int width = (frame->Width() + 1) / 2;
  const int height = (frame->Height() + 1) / 2;
  for (int y = 0; y < height; ++y) {
    uint8_t* u = frame->Buffer(kUPlane) + ptrdiff_t{y} * frame->Stride(kUPlane);
    uint8_t* v = frame->Buffer(kVPlane) + ptrdiff_t{y} * frame->Stride(kVPlane);
    for (int x = 0; x < width; ++x) {
      // V must be looked up with the U from before the change, which the next line overwrites.
      const uint8_t old_u = u[x];
      u[x] = colors[old_u][v[x]];
      v[x] = colors[v[x]][old_u];
    }
  }
  return kVideoProcessingOk;
}

}  // namespace OrvanRTC
