/*
 * Turns the amplitudes of a voiced frame's harmonics into 160 samples of excitation in two passes.
 * IPC_vExt_fft moves the phases on, transforms them with the amplitudes into one pitch period of
 * 128 points, and blends the last frame's period into the new one while reading both at steps set
 * by the pitch. AddHarmonicNoise adds overlapping blocks of shaped noise to that result, so it has
 * to come second. HvxcVoicedExcitation carries the phases, the period and the noise tail into the
 * next call, so frames must come in order.
 */
#include "modules/audio_coding/codecs/hvxc/voiced_excitation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "modules/audio_coding/codecs/hvxc/dsp_kernels.h"
#include "modules/audio_coding/codecs/hvxc/frame_format.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxHarmonic = kHvxcPeriodPoints / 2;
constexpr double kTwoPi = 2 * std::numbers::pi;

// Harmonic i lies at i / pitch of the sampling rate, so pitch / 2 of them, rounded down, fit below
// half the rate: a lag of 40.5 gives 20.
int HarmonicCount(float pitch) { return static_cast<int>(pitch / 2); }

// The first harmonic not below a fraction of all of them.
int HarmonicAt(double fraction, int harmonics) {
  // The small offset stops a product that rounding left just above a whole number from going up by
  // one. Half of 21 harmonics gives 10.5 and so 11.
  return static_cast<int>(std::ceil(fraction * harmonics - 0.00001));
}

void ScaleRange(float* values, int begin, int end, float factor) {
  for (int i = begin; i < end; ++i) values[i] *= factor;
}

void AdvancePhases(const HvxcVoicingPair& pair, HvxcRandomState* random,
                   HvxcVoicedExcitation* state) {
  // The phases run on through a single unvoiced older frame; only a second one in a row draws them
  // anew.
  const bool starts_anew = pair.older_vuv == 0 && state->previous_older_vuv == 0;
  // The mean of both fundamental frequencies over 160 samples, in radians. Lags of 40 and 50 give
  // 80 * (0.025 + 0.02) = 3.6 turns for the first harmonic.
  const double step = 80 * kTwoPi * (1.0 / pair.older_pitch + 1.0 / pair.newer_pitch);
  for (int i = 0; i <= kMaxHarmonic; ++i) {
    if (starts_anew) {
      state->phases[i] =
          static_cast<float>(HvxcRandom(random) * (std::numbers::pi / 2) / 2147483648.0);
    } else {
      // Wrapping to -pi..pi keeps a float phase from losing precision as the frames add up.
      state->phases[i] = static_cast<float>(std::remainder(state->phases[i] + step * i, kTwoPi));
    }
  }
}

// Harmonics give way to noise towards the top, the more so the weaker the voicing.
void WeakenHarmonics(int32_t vuv, int32_t rate_mode, int harmonics, float* amplitudes) {
  // With 20 harmonics middle is 10 and upper 17, so class 2 scales 10..16 by 0.9 and 17..20 by
  // 0.5. Class 3 passes unchanged.
  const int middle = HarmonicAt(0.5, harmonics);
  const int upper = HarmonicAt(0.85, harmonics);
  if (vuv == 1) {
    ScaleRange(amplitudes, middle, harmonics + 1, rate_mode == kHvxcRate2000 ? 0.8f : 0.9f);
  } else if (vuv == 2) {
    ScaleRange(amplitudes, middle, upper, 0.9f);
    ScaleRange(amplitudes, upper, harmonics + 1, 0.5f);
  }
}

// The waveform array first holds the real part of the spectrum. The upper bins are conjugates of
// the lower ones, which makes the result real; bin 64 is its own mirror and so has no imaginary
// part.
void MakePeriodWaveform(const float* amplitudes, const float* phases, float* waveform) {
  float imaginary[kHvxcPeriodPoints] = {};
  std::fill_n(waveform, kHvxcPeriodPoints, 0.0f);
  // A harmonic of magnitude 1 has an amplitude of 2, while the transform divides by its size.
  for (int i = 1; i <= kMaxHarmonic; ++i) {
    const float magnitude = amplitudes[i] * kHvxcPeriodPoints;
    waveform[i] = magnitude * std::cos(phases[i]);
    imaginary[i] = i == kMaxHarmonic ? 0 : magnitude * std::sin(phases[i]);
    waveform[kHvxcPeriodPoints - i] = waveform[i];
    imaginary[kHvxcPeriodPoints - i] = -imaginary[i];
  }
  hvxc_ifft(waveform, imaginary, 7);
}

// A periodic waveform at any position, linear between its samples.
float ReadPeriodic(const float* waveform, float position) {
  const float whole = std::floor(position);
  const int i = static_cast<int>(whole);
  // The mask wraps negative positions too, as long as the size is a power of two: -0.25 has the
  // floor -1 and reads points 127 and 0 with a weight of 0.75 on the latter.
  const float a = waveform[i & (kHvxcPeriodPoints - 1)];
  const float b = waveform[(i + 1) & (kHvxcPeriodPoints - 1)];
  return a + (b - a) * (position - whole);
}

// The older waveform starts with the frame, the newer one at its end.
void CrossFadePitches(const float* older, float older_step, const float* newer, float newer_step,
                      float* excitation) {
  for (int n = 0; n < kHvxcFrameSamples; ++n) {
    // All older up to sample 50, half of each at 80, all newer from 110 on.
    const float older_share = std::clamp(static_cast<float>(110 - n) / 60, 0.0f, 1.0f);
    const float from_start = static_cast<float>(n);
    // Negative throughout, so that point 0 of the newer waveform falls on the first sample of the
    // next frame, where the next call starts reading it.
    const float from_end = static_cast<float>(n - kHvxcFrameSamples);
    excitation[n] = older_share * ReadPeriodic(older, from_start * older_step) +
                    (1 - older_share) * ReadPeriodic(newer, from_end * newer_step);
  }
}

// Both waveforms are read at one position, which moves on at a gliding pitch.
void GlidePitch(const float* older, float older_step, const float* newer, float newer_step,
                float* excitation) {
  // The distance covered at the mean step. It matches the phase step in AdvancePhases, so phases
  // that ran on keep both waveforms' harmonics aligned while they blend. Two lags of 40 give steps
  // of 3.2 and a length of 512, four periods.
  const float length = kHvxcFrameSamples * (older_step + newer_step) / 2;
  float position = 0;
  for (int n = 0; n < kHvxcFrameSamples; ++n) {
    const float newer_share = position / length;
    excitation[n] = (1 - newer_share) * ReadPeriodic(older, position) +
                    newer_share * ReadPeriodic(newer, position - length);
    const float ramp = static_cast<float>(kHvxcFrameSamples - n - 1) / kHvxcFrameSamples;
    position += ramp * older_step + (1 - ramp) * newer_step;
  }
}

constexpr int kNoisePoints = 256;
// Centres a block of 256 on the border between two frames, with 32 empty samples at either end.
constexpr int kNoiseMargin = (2 * kHvxcFrameSamples - kNoisePoints) / 2;

struct NoiseWindow {
  float window[kNoisePoints];
  // What undoes the window in a frame that two blocks reach into: the window, with its margins,
  // over the sum of both squares. First the end of the older block, then the start of the newer.
  float undo_older[kHvxcFrameSamples];
  float undo_newer[kHvxcFrameSamples];

  NoiseWindow() {
    hvxc_hamming_window(window, kNoisePoints);
    float padded[2 * kHvxcFrameSamples] = {};
    std::copy_n(window, kNoisePoints, padded + kNoiseMargin);
    // The divisor is never zero: the older block covers samples 0..127 and the newer one 32..159,
    // and a Hamming window does not reach zero at its ends.
    for (int n = 0; n < kHvxcFrameSamples; ++n) {
      const float older = padded[kHvxcFrameSamples + n];
      const float newer = padded[n];
      undo_older[n] = older / (older * older + newer * newer);
      undo_newer[n] = newer / (older * older + newer * newer);
    }
  }
};

// What the noise of each harmonic band should measure.
void NoiseLevels(const float* amplitudes, int32_t vuv, int32_t rate_mode, int harmonics,
                 float* levels) {
  const bool base = rate_mode == kHvxcRate2000;
  const int middle = HarmonicAt(0.5, harmonics);
  const int upper = HarmonicAt(0.85, harmonics);
  // Fully voiced frames get noise only at the top: with 20 harmonics from 14 on at 2000 bit/s,
  // otherwise from 16 on.
  const int top = HarmonicAt(base ? 0.7 : 0.8, harmonics);
  for (int i = 0; i <= harmonics; ++i) levels[i] = 10 * std::abs(amplitudes[i]);
  switch (vuv) {
    case 1:
      ScaleRange(levels, 0, middle, 0);
      ScaleRange(levels, middle, harmonics + 1, base ? 0.4f : 0.3f);
      break;
    case 2:
      ScaleRange(levels, 0, middle, 0);
      ScaleRange(levels, middle, upper, 0.3f);
      ScaleRange(levels, upper, harmonics + 1, 0.5f);
      break;
    default:
      ScaleRange(levels, 0, top, 0);
      ScaleRange(levels, top, harmonics + 1, 0.2f);
  }
}

// Gives every harmonic's band of a spectrum its level; bins above 128 mirror those below.
void ShapeBands(const float* levels, int harmonics, float pitch, float* real, float* imaginary) {
  constexpr int kLastBin = kNoisePoints / 2;
  const float width = kNoisePoints / pitch;
  int begin = 0;
  for (int i = 0; i <= harmonics; ++i) {
    // A band ends halfway to the next harmonic. A lag of 40 spaces them 6.4 bins apart, so the
    // first edges are 3.2 and 9.6; the last band takes what is left up to bin 128.
    const float edge = (static_cast<float>(i) + 0.5f) * width;
    const int end = i == harmonics ? kLastBin : std::min(hvxc_round(edge), kLastBin);
    float energy = 0;
    for (int k = begin; k <= end; ++k) energy += real[k] * real[k] + imaginary[k] * imaginary[k];
    const float rms = std::sqrt(energy / static_cast<float>(std::max(1, end - begin + 1)));
    // Dividing by the measured level makes the band's strength independent of the random draw; a
    // band without energy stays silent.
    const float scale = rms > 0 ? levels[i] / rms : 0;
    for (int k = begin; k <= end; ++k) {
      real[k] *= scale;
      imaginary[k] *= scale;
    }
    begin = end + 1;
  }
  for (int k = 1; k < kLastBin; ++k) {
    real[kNoisePoints - k] = real[k];
    imaginary[kNoisePoints - k] = -imaginary[k];
  }
}

}  // namespace

void IPC_vExt_fft(const HvxcVoicingPair& pair, const float* amplitudes, int32_t rate_mode,
                  HvxcRandomState* random, HvxcVoicedExcitation* state, float* excitation) {
  // Has to run before previous_older_vuv is overwritten, since it compares this call's older frame
  // with that of the call before.
  AdvancePhases(pair, random, state);
  state->previous_older_vuv = pair.older_vuv;

  float weakened[kHvxcPeriodPoints] = {};
  // An unvoiced newer frame leaves the amplitudes at zero, so the older harmonics fade out into
  // silence. Its pitch is still divided by below and must not be zero.
  if (pair.newer_vuv != 0) {
    const int harmonics = HarmonicCount(pair.newer_pitch);
    std::copy_n(amplitudes, harmonics + 1, weakened);
    WeakenHarmonics(pair.newer_vuv, rate_mode, harmonics, weakened);
  }
  float waveform[kHvxcPeriodPoints];
  MakePeriodWaveform(weakened, state->phases, waveform);

  const float older_step = kHvxcPeriodPoints / pair.older_pitch;
  const float newer_step = kHvxcPeriodPoints / pair.newer_pitch;
  // A change of a tenth or more is faded, a smaller one glides: from a lag of 50, 55 fades and 54
  // glides.
  const bool jumps = 10 * std::abs(pair.older_pitch - pair.newer_pitch) >= pair.older_pitch;
  (jumps ? CrossFadePitches : GlidePitch)(state->period_waveform, older_step, waveform, newer_step,
                                          excitation);
  std::copy_n(waveform, kHvxcPeriodPoints, state->period_waveform);
}

void AddHarmonicNoise(const HvxcVoicingPair& pair, const float* amplitudes, int32_t rate_mode,
                      HvxcRandomState* random, HvxcVoicedExcitation* state, float* excitation) {
  static const NoiseWindow shared;
  // The second half of the last call's block, which waited for its window to be undone here.
  if (pair.older_vuv != 0) {
    const float* undo = shared.undo_older;
    for (int n = 0; n < kHvxcFrameSamples; ++n) excitation[n] += state->noise_tail[n] * undo[n];
  }
  // The old tail stays in place, but the next call reads it only if its older frame is voiced.
  if (pair.newer_vuv == 0) return;

  float real[kNoisePoints];
  float imaginary[kNoisePoints] = {};
  for (int i = 0; i < kNoisePoints; ++i) real[i] = HvxcRandomGaussian(random) * shared.window[i];
  hvxc_fft(real, imaginary, 8);

  const int harmonics = HarmonicCount(pair.newer_pitch);
  float levels[kHvxcPeriodPoints];
  NoiseLevels(amplitudes, pair.newer_vuv, rate_mode, harmonics, levels);
  ShapeBands(levels, harmonics, pair.newer_pitch, real, imaginary);
  hvxc_ifft(real, imaginary, 8);

  // 160 - 32 = 128, half of the block; the other half becomes the tail.
  const int inside = kHvxcFrameSamples - kNoiseMargin;  // samples of the block in this frame
  for (int n = 0; n < inside; ++n) {
    excitation[kNoiseMargin + n] += real[n] * shared.undo_newer[kNoiseMargin + n];
  }
  // The tail fills only 128 of the 160 samples, so the rest must be cleared.
  std::fill_n(state->noise_tail, kHvxcFrameSamples, 0.0f);
  std::copy_n(real + inside, kNoisePoints - inside, state->noise_tail);
}

}  // namespace OrvanRTC
