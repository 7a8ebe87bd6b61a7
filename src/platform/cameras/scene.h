// What the simulated cameras see, and its conversion into the bytes of their samples.
#ifndef PLATFORM_CAMERAS_SCENE_H_
#define PLATFORM_CAMERAS_SCENE_H_

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/win_types.h"

namespace OrvanRTC {

struct I420Picture {
  I420Picture() = default;
  I420Picture(int w, int h);

  int HalfWidth() const { return (width + 1) / 2; }
  int HalfHeight() const { return (height + 1) / 2; }
  uint8_t* Y() { return data.data(); }
  uint8_t* U() { return Y() + static_cast<size_t>(width) * height; }
  uint8_t* V() { return U() + static_cast<size_t>(HalfWidth()) * HalfHeight(); }
  const uint8_t* Y() const { return const_cast<I420Picture*>(this)->Y(); }
  const uint8_t* U() const { return const_cast<I420Picture*>(this)->U(); }
  const uint8_t* V() const { return const_cast<I420Picture*>(this)->V(); }

  int width = 0;
  int height = 0;
  std::vector<uint8_t> data;  // the planes one after the other, without gaps
};

I420Picture ScalePicture(const I420Picture& picture, int width, int height);

// Eight colour bars, without the square.
I420Picture ColourBars(int width, int height);
// A white square of 32 pixels, which moves on by 8 pixels a sample.
void DrawSquare(I420Picture* picture, int64_t sample);

// The bytes of a sample of that subtype. DV samples hold the planes as they are.
void EncodeSample(const I420Picture& picture, const GUID& subtype, std::vector<uint8_t>* bytes);

}  // namespace OrvanRTC

#endif  // PLATFORM_CAMERAS_SCENE_H_
