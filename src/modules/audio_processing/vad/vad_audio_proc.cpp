/*
 * High-passes the sound into a buffer until 30 ms lie behind the 5 ms kept from before, then
 * measures loudness, pitch and the lowest spectral peak for each 10 ms. Pitch arrives in four
 * pieces and is interpolated to three frames; the peak comes from a linear prediction fitted to
 * the 15 ms that end with the frame. Filter, buffer and pitch state carry over, so one object
 * serves one stream.
 */
#include "modules/audio_processing/vad/vad_audio_proc.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "common_audio/real_dft.h"
#include "modules/audio_processing/vad/linear_prediction.h"

namespace OrvanRTC {
namespace {

constexpr double kSilentRms = 5;
constexpr int kPredictionOrder = 16;
constexpr int kPeakWindow = 240;

constexpr double kHighPassNumerator[] = {0.974826991558075, -1.9496500492095947, 0.974826991558075};
constexpr double kHighPassDenominator[] = {1, -1.9719990491867065, 0.9724569916725159};

double Rms(const float* samples, int length) {
  double sum = 0;
  for (int i = 0; i < length; ++i) sum += static_cast<double>(samples[i]) * samples[i];
  return std::sqrt(sum / length);
}

// From pieces of 7.5 ms to frames of 10 ms.
void PiecesToFrames(const double* pieces, double* last_piece, double* frames) {
  // The weights are those of straight lines between piece values placed at 6.25, 13.75, 21.25 and
  // 28.75 ms, read at 5, 15 and 25 ms: 15 lies a sixth of the way from 13.75 to 21.25.
  frames[0] = *last_piece / 6 + 5 * pieces[0] / 6;
  frames[1] = 5 * pieces[1] / 6 + pieces[2] / 6;
  frames[2] = (pieces[2] + pieces[3]) / 2;
  *last_piece = pieces[3];
}

}  // namespace

VadAudioProc::VadAudioProc()
    : high_pass_filter_(PoleZeroFilter::Create(kHighPassNumerator, 2, kHighPassDenominator, 2)) {}

int32_t VadAudioProc::ExtractFeatures(const int16_t* samples, int32_t length,
                                      VoiceFeatures* features) {
  // Set before the checks, so that a rejected or merely buffered call reports no frames.
  features->num_frames = 0;
  if (length != kLength10Ms) return -1;
  high_pass_filter_->Filter(samples, length, audio_buffer_ + num_buffer_samples_);
  num_buffer_samples_ += length;
  if (num_buffer_samples_ < kBufferLength) return 0;

  features->num_frames = kMaxNumFrames;
  features->silence = false;
  for (int i = 0; i < kMaxNumFrames; ++i) {
    features->rms[i] = Rms(audio_buffer_ + kNumPastSamples + i * kLength10Ms, kLength10Ms);
    if (features->rms[i] < kSilentRms) features->silence = true;
  }
  // On silence the pitch and peak fields keep their former values, so look at `silence` before
  // reading them.
  if (!features->silence) {
    MeasurePitch(features);
    for (int i = 0; i < kMaxNumFrames; ++i) {
      features->spectral_peak_hz[i] = FirstSpectralPeak(audio_buffer_ + i * kLength10Ms);
    }
  }
  std::copy_n(audio_buffer_ + kBufferLength - kNumPastSamples, kNumPastSamples, audio_buffer_);
  num_buffer_samples_ = kNumPastSamples;
  return 0;
}

void VadAudioProc::MeasurePitch(VoiceFeatures* features) {
  const Pitch pitch = pitch_analysis_.Process(audio_buffer_ + kNumPastSamples);
  double log_gains[kPitchPieces], lags[kPitchPieces], frame_lags[kMaxNumFrames];
  for (int i = 0; i < kPitchPieces; ++i) {
    // A gain of 0 gives about -27.6 instead of minus infinity.
    log_gains[i] = std::log(static_cast<double>(pitch.gains[i]) + 1e-12);
    lags[i] = pitch.lags[i];
  }
  PiecesToFrames(log_gains, &log_old_gain_, features->log_pitch_gain);
  PiecesToFrames(lags, &old_lag_, frame_lags);
  // A lag of 50 samples is 160 Hz.
  for (int i = 0; i < kMaxNumFrames; ++i) features->pitch_frequency_hz[i] = 8000 / frame_lags[i];
}

double VadAudioProc::FirstSpectralPeak(const float* samples) {
  static const auto window = [] {
    std::array<float, kPeakWindow> values;
    for (int i = 0; i < kPeakWindow; ++i) {
      values[i] = static_cast<float>(std::sin(std::numbers::pi * i / (kPeakWindow - 1)));
    }
    return values;
  }();
  float windowed[kPeakWindow + kPredictionOrder] = {};
  for (int i = 0; i < kPeakWindow; ++i) windowed[i] = samples[i] * window[i];
  float correlation[kPredictionOrder + 1];
  Autocorrelation<kPredictionOrder>(windowed, kPeakWindow, correlation);
  // Like a trace of white noise, this keeps the equations behind the polynomial well conditioned.
  correlation[0] *= 1.0001f;
  float lag_window = 1;
  // Coefficient k shrinks by 0.985 to the power of k, about 0.97 for k = 2, which broadens sharp
  // peaks.
  for (int k = 1; k <= kPredictionOrder; ++k) correlation[k] *= lag_window *= 0.985f;

  // The spectrum of the sound peaks where that of the polynomial has a valley.
  float spectrum[kFftSize] = {};
  PredictionPolynomial(correlation, kPredictionOrder, spectrum);
  RealDft(kFftSize, 1, spectrum, fft_indices_, fft_factors_);
  constexpr int kNyquist = kFftSize / 2;
  const auto power = [&](int bin) {
    // The real Nyquist value sits in slot 1, as bin 0 has no imaginary part.
    const float real = bin == kNyquist ? spectrum[1] : spectrum[2 * bin];
    const float imaginary = bin == 0 || bin == kNyquist ? 0 : spectrum[2 * bin + 1];
    return real * real + imaginary * imaginary;
  };
  constexpr double kHzPerBin = static_cast<double>(kVadRateHz) / kFftSize;
  float previous = power(0), value = power(1);
  for (int bin = 1; bin < kNyquist; ++bin) {
    const float next = power(bin + 1);
    if (value < previous && value < next) {
      if (bin == kNyquist - 1) return kNyquist * kHzPerBin;
      // The inverse of a valley that touches 0 would be infinite.
      constexpr double kFloor = 1e-20;
      const double peak = 1 / (value + kFloor);
      const double before = 1 / (previous + kFloor), after = 1 / (next + kFloor);
      // The top of a parabola through the three inverses: 2, 4 and 3 give a fraction of 1/6, about
      // 5 Hz above the bin.
      const double fraction = -0.5 * (after - before) / (after + before - 2 * peak);
      return (bin + std::clamp(fraction, -0.999, 0.999)) * kHzPerBin;
    }
    previous = value;
    value = next;
  }
  // Without a valley the 0 lies below the lowest peak that PitchBasedVad accepts, so the frame
  // gets its least probability there.
  return 0;
}

}  // namespace OrvanRTC
