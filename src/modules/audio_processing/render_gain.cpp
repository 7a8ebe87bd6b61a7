/*
 * A table lookup turns a device id and a route into a gain, and a separate loop, which shares no
 * state with it, applies a factor to 16-bit samples in place.
 */
#include "modules/audio_processing/render_gain.h"

#include <algorithm>

#include "engine_profile/engine_profile.h"

namespace OrvanRTC {
namespace {

// One bit for each route: On(0) | On(2) | On(3) is 1 + 4 + 8 = 13. Only routes 0 to 7 fit the
// byte.
constexpr uint8_t On(int32_t routing) { return static_cast<uint8_t>(1 << routing); }
constexpr uint8_t kAnyRoute = 0xFF;

struct DeviceGain {
  int16_t magic_id;
  uint8_t routes;
  float gain;
};

constexpr DeviceGain kDeviceGains[] = {
    {6, On(0) | On(2) | On(3), 0.1f},
    {6, On(1), 0.5f},
    {7, On(0) | On(2) | On(3), 0.1f},
    {7, On(1), 0.5f},
    {8, On(3), 0.25f},
    {12, On(1) | On(3), 0.8f},
    {14, On(3), 0.5f},
    {15, On(0) | On(2), 0.5f},
    {19, On(0) | On(2) | On(3), 0.1f},
    {19, On(1), 0.5f},
    {20, On(3), 0.5f},
    {24, On(0), 0.1f},
    {25, On(3), 0.3f},
    {30, On(3), 0.3f},
    {33, On(3), 0.5f},
    {48, On(3), 1.5f},
    {57, On(3), 0.3f},
    {93, On(3), 0.02f},
    {94, On(3), 0.02f},
    {135, On(3), 0.5f},
    {136, On(3), 0.5f},
    {139, On(3), 0.5f},
    {151, On(3), 0.02f},
    {179, On(3), 0.3f},
    {990, kAnyRoute, 0.5f},
    {3001, kAnyRoute, 0.2f},
    {3002, kAnyRoute, 0.5f},
    {4000, On(3), 0.3f},
    {4003, On(3), 0.3f},
};
constexpr int32_t kOnlyInApplicationMode0 = 179;

}  // namespace

float RenderGain(int32_t magic_id, int32_t routing) {
  for (const DeviceGain& device : kDeviceGains) {
    if (device.magic_id != magic_id) continue;
    // The range is tested before On, whose shift must not get a negative route. A kAnyRoute row
    // matches even outside 0..7.
    const bool known_route = routing >= 0 && routing < 8 && (device.routes & On(routing)) != 0;
    // Later rows may have the same id: id 6 on route 1 fails the mask 13 and takes 0.5 from the
    // second row.
    if (device.routes != kAnyRoute && !known_route) continue;
    if (magic_id == kOnlyInApplicationMode0 && ProfileApplicationMode() != 0) continue;
    return device.gain;
  }
  return 1;
}

void ScaleSamplesWithClip(int16_t* samples, int32_t count, float factor) {
  for (int32_t i = 0; i < count; ++i) {
    const float product = static_cast<float>(samples[i]) * factor;
    // Limited before the cast, since a float beyond int16_t has no defined conversion: 25000 * 1.5
    // is 37500 and becomes 30000.
    samples[i] = static_cast<int16_t>(std::clamp(product, -30000.0f, 30000.0f));
  }
}

}  // namespace OrvanRTC
