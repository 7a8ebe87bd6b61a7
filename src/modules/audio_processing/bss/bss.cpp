/*
 * Separates one talker from a pair of microphones in overlapping frames of 256 samples, moving on
 * by 160. For each block Bss_Process asks the voice detector about mic0, and Separate windows the
 * history, transforms it, updates the direction, lets the separation learn and adds the result to
 * an output that overlaps from block to block. The direction heard decides both where the
 * separation is steered and which part of its matrices learns. All of this is held in BssState,
 * which Bss_Init builds; until then processing and setters return -1. Nothing here locks, so calls
 * on one instance must not overlap.
 */
#include "modules/audio_processing/bss/bss.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <new>
#include <numbers>

#include "common/numbers.h"
#include "common_audio/vad/vad.h"
#include "modules/audio_processing/bss/direction_finder.h"
#include "modules/audio_processing/bss/separation.h"

namespace OrvanRTC {
namespace {

constexpr float kInputGain = 6;
// 256 - 160 = 96 samples are shared by neighbouring frames. They are finished only with the next
// block, which is why the output is 96 samples late.
constexpr int32_t kOverlap = kBssSize - kBssBlock;
constexpr int32_t kVadMode = 2;
// About 6.25 seconds of blocks of 10 ms, silent ones not counted.
constexpr int32_t kFramesBetweenSteering = 625;
constexpr float kTargetWidth = 20, kTrackingWidth = 10;  // degrees to either side

// Its square adds up to 1 over neighbouring blocks.
struct Window {
  float value[kBssSize];
  Window() {
    for (int32_t i = 0; i < kBssSize; ++i) {
      // Rises over 96 samples, stays at 1 and falls over the last 96. Sample 48 has sin(pi / 4) =
      // 0.71, and so has sample 208 of the frame before, which lies at the same time: the squares
      // make 0.5 + 0.5. The square counts because the window is applied before the forward and
      // after the inverse transform.
      const int32_t from_edge = std::min({i, kBssSize - i, kOverlap});
      value[i] =
          std::sin(std::numbers::pi_v<float> * static_cast<float>(from_edge) / (2 * kOverlap));
    }
  }
};
const Window kWindow;

// Everything that an initialisation starts afresh.
struct BssState {
  // The body runs after all members have their initial values, so angle and spacing are already
  // set although they are declared below.
  BssState() { separation.Steer(target_degrees, spacing); }

  float in[2][kBssSize] = {};
  float out[kBssSize] = {};
  BssTransform transform;
  DirectionFinder direction;
  Separation separation;

  float spacing = 0.13f;  // metres
  float target_degrees = 90;
  float tracked_degrees = 90;
  bool tracks_direction = false;
  int32_t frames = 0;  // without silent ones
  int32_t frames_at_steering = 0;
  float ratio = 1;
};

struct FreeVad {
  void operator()(VadInst* vad) const { RtcVad_Free(vad); }
};

// Also the point where a newly set spacing reaches the separation. Noting the frame restarts the
// wait in HearTarget.
void SteerTo(float degrees, BssState* state) {
  state->target_degrees = degrees;
  state->separation.Steer(degrees, state->spacing);
  state->frames_at_steering = state->frames;
}

// True when the loudest talker is the target.
bool HearTarget(BssState* state) {
  const float degrees = state->direction.degrees();
  if (state->tracks_direction) {
    if (!state->direction.is_valid()) return false;
    // Small changes do not steer again: with 90 tracked, 99 degrees changes nothing, while 101
    // becomes the new direction.
    if (std::fabs(degrees - state->tracked_degrees) > kTrackingWidth) {
      state->tracked_degrees = degrees;
      SteerTo(degrees, state);
    }
    return true;
  }
  if (std::fabs(degrees - state->target_degrees) > kTargetWidth) return false;
  // The target itself moves to where the talker is heard, and the accepted range moves with it.
  // With a target of 90 degrees a talker at 105 counts; after steering, 85 to 125 is accepted.
  if (state->frames - state->frames_at_steering > kFramesBetweenSteering) SteerTo(degrees, state);
  return true;
}

float SumOfMagnitudes(const float* samples) {
  float sum = 0;
  for (int32_t i = 0; i < kBssSize; ++i) sum += std::fabs(samples[i]);
  return sum;
}

// Adds the separated block to the output.
void Separate(const int16_t* mic0, const int16_t* mic1, bool has_voice, BssState* state) {
  const int16_t* const mics[] = {mic0, mic1};
  float windowed[2][kBssSize];
  for (int32_t mic = 0; mic < 2; ++mic) {
    float* in = state->in[mic];
    std::copy(in + kBssBlock, in + kBssSize, in);
    for (int32_t i = 0; i < kBssBlock; ++i) in[kOverlap + i] = kInputGain * mics[mic][i];
    for (int32_t i = 0; i < kBssSize; ++i) windowed[mic][i] = in[i] * kWindow.value[i];
  }
  // Measured now because Forward overwrites the windowed samples.
  const float level = SumOfMagnitudes(windowed[0]);
  // The history has already moved on, but nothing is added to the output, and direction, matrices
  // and ratio stay as they are.
  if (level < 1) return;  // digital silence

  ++state->frames;
  BssSpectrum spectra[2], separated;
  for (int32_t mic = 0; mic < 2; ++mic) state->transform.Forward(windowed[mic], &spectra[mic]);
  state->direction.Update(spectra[0], spectra[1], state->spacing, &state->transform);
  const bool hears_target = HearTarget(state);
  state->separation.Process(spectra[0], spectra[1],
                            has_voice && (hears_target || state->tracks_direction), &separated);

  float samples[kBssSize];
  state->transform.Inverse(separated, samples);
  for (int32_t i = 0; i < kBssSize; ++i) samples[i] *= kWindow.value[i];
  const float ratio = SumOfMagnitudes(samples) / (level + 1e-6f);
  if (std::isfinite(ratio)) {
    // A ratio of half or more counts as 1, so a target that mostly comes through is not turned
    // down. After 1, a block with 0.2 gives 0.9 + 0.02 = 0.92. The ratio also scales the output,
    // so blocks that are mostly other sound become quieter still.
    state->ratio = std::max(0.9f * state->ratio + 0.1f * (ratio >= 0.5f ? 1 : ratio), 1e-6f);
  }
  for (int32_t i = 0; i < kBssSize; ++i) state->out[i] += samples[i] * state->ratio;
}

}  // namespace

struct Bss {
  std::unique_ptr<BssState> state;  // null before the initialisation
  std::unique_ptr<VadInst, FreeVad> vad;
};

int32_t Bss_Create(Bss** instance) {
  if (instance == nullptr) return -1;
  *instance = new (std::nothrow) Bss;
  return *instance == nullptr ? -1 : 0;
}

int32_t Bss_Free(Bss* instance) {
  delete instance;
  return 0;
}

int32_t Bss_Init(Bss* instance) {
  if (instance == nullptr) return -1;
  // Dropped first, so that after a failure below the instance counts as not initialised. The voice
  // detector is kept and only set up again.
  instance->state.reset();
  if (!instance->vad) {
    VadInst* vad = nullptr;
    if (RtcVad_Create(&vad) != 0) return -1;
    instance->vad.reset(vad);
  }
  if (RtcVad_Init(instance->vad.get()) != 0) return -2;
  if (RtcVad_SetMode(instance->vad.get(), kVadMode) != 0) return -3;
  instance->state = std::make_unique<BssState>();
  return 0;
}

int32_t Bss_Process(Bss* instance, const int16_t* mic0, const int16_t* mic1, int16_t* out) {
  if (instance == nullptr || !instance->state) return -1;
  BssState* state = instance->state.get();
  // Has to run before the output is written, which may overwrite mic0. An error of the detector
  // counts as no voice.
  const bool has_voice = RtcVad_Process(instance->vad.get(), kBssRate, mic0, kBssBlock) == 1;
  Separate(mic0, mic1, has_voice, state);
  // The first 160 samples are complete, because the next frame begins only after them.
  for (int32_t i = 0; i < kBssBlock; ++i) out[i] = FloatToInt16(state->out[i]);
  std::copy(state->out + kBssBlock, state->out + kBssSize, state->out);
  // The 96 unfinished samples have moved to the front; the rest must be zero, as Separate adds to
  // it.
  std::fill_n(state->out + kOverlap, kBssBlock, 0.0f);
  return 0;
}

int32_t Bss_SetTargetAngle(Bss* instance, float degrees) {
  // Written as a negated range so that NaN is refused too.
  if (instance == nullptr || !instance->state || !(degrees >= 0 && degrees <= 180)) return -1;
  instance->state->target_degrees = degrees;
  return 0;
}

int32_t Bss_SetMicSpacing(Bss* instance, float centimetres) {
  if (instance == nullptr || !instance->state || !(centimetres > 3 && centimetres <= 30)) return -1;
  instance->state->spacing = centimetres / 100;
  return 0;
}

int32_t Bss_SetDoaTracking(Bss* instance, bool enable) {
  if (instance == nullptr || !instance->state) return -1;
  instance->state->tracks_direction = enable;
  return 0;
}

float Bss_Ratio(const Bss* instance) {
  return instance != nullptr && instance->state ? instance->state->ratio : 1;
}

}  // namespace OrvanRTC
