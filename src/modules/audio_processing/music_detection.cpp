/*
 * Holds the state of a music detector and plans a transform, split into short ones, for its 10 ms
 * frame. A detector is created, initialised at a rate and freed in the end; no code here runs the
 * transform or puts sound into the frame. Initialisation factors the frame length into stages,
 * derives the input order from those stages and the twiddle factors from the length alone.
 */
#include "modules/audio_processing/music_detection.h"

#include <algorithm>
#include <numbers>

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxRadix = 5;

// Radix 4 first, then 2, 3 and the odd numbers; what has no factor up to its root is one itself.
int32_t NextRadix(int32_t remaining) {
  // Successive calls split 160 into 4, 4, 2 and 5. With 5 remaining, 4, 2 and then 3 are tried,
  // and 5 itself is returned because 3 * 3 exceeds it.
  int32_t radix = 4;
  while (remaining % radix != 0) {
    radix = radix == 4 ? 2 : radix == 2 ? 3 : radix + 2;
    if (radix * radix > remaining) return remaining;
  }
  return radix;
}

// The inputs first, first + stride, ... belong to the transform whose results start at place.
void FillOrder(MixedRadixPlan* plan, size_t stage, int32_t first, int32_t stride, int32_t place) {
  const auto [radix, remaining] = plan->stages[stage];
  for (int32_t i = 0; i < radix; ++i) {
    if (remaining == 1) {
      plan->order[first + i * stride] = static_cast<int16_t>(place + i);
    } else {
      // For 160 = 4 * 4 * 2 * 5, input 1 goes to place 40 and input 4 to place 10.
      FillOrder(plan, stage + 1, first + i * stride, stride * radix, place + i * remaining);
    }
  }
}

}  // namespace

bool MakeMixedRadixPlan(int32_t size, MixedRadixPlan* plan) {
  plan->stages.clear();
  for (int32_t remaining = size; remaining > 1;) {
    const int32_t radix = NextRadix(remaining);
    if (radix > kMaxRadix) return false;
    remaining /= radix;
    plan->stages.push_back({static_cast<int16_t>(radix), static_cast<int16_t>(remaining)});
  }
  plan->size = size;
  plan->scale = 1.0f / static_cast<float>(size);
  plan->order.resize(size);
  FillOrder(plan, 0, 0, 1, 0);
  plan->twiddles.resize(size);
  for (int32_t k = 0; k < size; ++k) {
    plan->twiddles[k] = std::polar(1.0, -2 * std::numbers::pi * k / size);
  }
  return true;
}

struct MusicDetector {
  int32_t rate = 0;
  bool is_initialized = false;
  float frame[480] = {};  // 10 ms at up to 48000 Hz
  MixedRadixPlan plan;
};

int32_t MusicDetection_Create(MusicDetector** detector) {
  if (detector == nullptr) return -1;
  *detector = new MusicDetector;
  return 0;
}

int32_t MusicDetection_Free(MusicDetector* detector) {
  if (detector == nullptr) return -1;
  delete detector;
  return 0;
}

int32_t MusicDetection_Init(MusicDetector* detector, int32_t rate) {
  if (detector == nullptr || (rate != 16000 && rate != 32000 && rate != 48000)) return -1;
  // A repeated call at the same rate keeps the frame and the plan; a new rate clears the one and
  // rebuilds the other.
  if (detector->is_initialized && detector->rate == rate) return 0;
  detector->rate = rate;
  std::fill(std::begin(detector->frame), std::end(detector->frame), 0.0f);
  detector->is_initialized = MakeMixedRadixPlan(rate / 100, &detector->plan);
  return detector->is_initialized ? 0 : -1;
}

}  // namespace OrvanRTC
