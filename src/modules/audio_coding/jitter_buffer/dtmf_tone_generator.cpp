// Two recursive oscillators, one for the row and one for the column of the key.
#include "modules/audio_coding/jitter_buffer/dtmf_tone_generator.h"

#include <cmath>
#include <numbers>

#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"

namespace OrvanRTC {
namespace {

// Produces the two-tone signal of a telephone key as the sum of two sine waves. Init must succeed
// first: it looks up both frequencies by event number, starts an oscillator for each and turns the
// attenuation into a gain. Generate then advances both oscillators sample by sample. Their
// histories live in the object, so the tones of successive calls join without a break in phase.
constexpr int kLowTones[16] = {941, 697, 697, 697, 770, 770, 770, 852,
                               852, 852, 941, 941, 697, 770, 852, 941};  // Hz
constexpr int kHighTones[16] = {1336, 1209, 1336, 1477, 1209, 1336, 1477, 1209,
                                1336, 1477, 1209, 1477, 1633, 1633, 1633, 1633};

// Sets up the recursion y[n] = 2 cos(angle) * y[n-1] - y[n-2]. The values before the start are
// sin(angle) and 0, so the wave begins next to a zero crossing with amplitude 16384. For 941 Hz at
// 8000 Hz the coefficient is 24219 and the first history value 11036.
int StartOscillator(int frequency, int sample_rate_hz, int16_t* history) {
  const double angle = 2 * std::numbers::pi * frequency / sample_rate_hz;
  history[0] = static_cast<int16_t>(std::lround(16384 * std::sin(angle)));
  history[1] = 0;
  return static_cast<int>(std::lround(32768 * std::cos(angle)));  // 2 cos, Q14
}

int16_t NextSample(int coefficient, int16_t* history) {
  const auto sample = static_cast<int16_t>(((coefficient * history[1] + 8192) >> 14) - history[0]);
  history[0] = history[1];
  history[1] = sample;
  return sample;
}

}  // namespace

int DtmfToneGenerator::Init(int sample_rate_hz, int event, int attenuation_db) {
  // Cleared before the checks, so that after a failed Init Generate refuses to run instead of
  // playing the former key.
  initialized_ = false;
  if (sample_rate_hz <= 0 || event < 0 || event > 15 || attenuation_db < 0 || attenuation_db > 36) {
    return kParameterError;
  }
  low_coefficient_ = StartOscillator(kLowTones[event], sample_rate_hz, low_history_);
  high_coefficient_ = StartOscillator(kHighTones[event], sample_rate_hz, high_history_);
  // 20 dB make a tenth: 16141 becomes 1614.
  amplitude_ = static_cast<int>(std::lround(16141 * std::pow(10.0, -attenuation_db / 20.0)));
  initialized_ = true;
  return 0;
}

int DtmfToneGenerator::Generate(int num_samples, AudioMultiVector* output) {
  if (!initialized_) return kNotInitialized;
  if (num_samples < 0 || output == nullptr) return kParameterError;
  if (output->Channels() != 1) return kMultiChannelsNotSupported;
  output->EnsureSize(num_samples);
  int16_t* const samples = (*output)[0].data();
  for (int i = 0; i < num_samples; ++i) {
    const int low = NextSample(low_coefficient_, low_history_);
    const int high = NextSample(high_coefficient_, high_history_);
    // The mix peaks near 16384 + 11586 = 27970, which the gain brings to about 27555 at most, so
    // the cast to 16 bits doesn't wrap.
    const int mix = (32768 * high + 23171 * low + 16384) >> 15;  // the low tone 3 dB below
    samples[i] = static_cast<int16_t>((mix * amplitude_ + 8192) >> 14);
  }
  return num_samples;
}

}  // namespace OrvanRTC
