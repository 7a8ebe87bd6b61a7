// The search for the pitch period, and the test whether it may be cut or repeated unheard.
#include "modules/audio_coding/jitter_buffer/time_stretch.h"

#include <algorithm>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {

TimeStretch::TimeStretch(int sample_rate_hz, int num_channels,
                         const BackgroundNoise& background_noise)
    : sample_rate_hz_(sample_rate_hz),
      fs_mult_(sample_rate_hz / 8000),
      num_channels_(num_channels),
      background_noise_(background_noise),
      period_(num_channels) {
  ENGINE_CHECK(sample_rate_hz == 8000 || sample_rate_hz == 16000 || sample_rate_hz == 32000 ||
               sample_rate_hz == 48000);
  ENGINE_CHECK(num_channels > 0);
  period_.Reserve(middle());
}

// Finds the pitch period in one channel, rates how well the periods on either side of middle()
// match, and hands both results to StretchIfAllowed together with the full interleaved input.
// input_length counts the samples of all channels. length_change receives the period on success
// and 0 otherwise.
TimeStretch::ReturnCodes TimeStretch::Process(const int16_t* input, int input_length,
                                              AudioMultiVector* output, int* length_change) {
  const int16_t* signal = input;
  const int signal_length = input_length / num_channels_;
  if (num_channels_ > 1) {
    master_signal_.resize(signal_length);
    for (int i = 0; i < signal_length; ++i) {
      master_signal_[i] = input[i * num_channels_ + master_channel_];
    }
    signal = master_signal_.data();
  }
  const int max_value = SplMaxAbsW16(signal, signal_length);
  int peak_index = FindPitchPeriod(signal, signal_length, max_value);

  // How alike are the periods on both sides of the middle?
  const int scaling =
      std::max(0, 31 - NormShiftW32(max_value * max_value) - NormShiftW32(peak_index));
  // before ends where after begins, so the signal must reach at least peak_index samples to both
  // sides of middle().
  const int16_t* const after = signal + middle();
  const int16_t* const before = after - peak_index;
  // The shift keeps the sums within 32 bits. For a maximum of 32767 and a period of 100 it is 31 -
  // 1 - 24 = 6, which brings 100 products below 2^30 under 2^31.
  const int32_t energy1 = SplDotProductScaled(before, before, peak_index, scaling);
  const int32_t energy2 = SplDotProductScaled(after, after, peak_index, scaling);
  int32_t cross_correlation = SplDotProductScaled(before, after, peak_index, scaling);

  const bool active_speech = IsActiveSpeech(energy1, energy2, peak_index, scaling);
  int16_t correlation;  // Q14
  if (active_speech) {
    int shift1 = std::max(0, 16 - NormShiftW32(energy1));
    const int shift2 = std::max(0, 16 - NormShiftW32(energy2));
    // The square root halves the sum of the shifts, so that sum has to be even. Shifts of 5 and 4
    // become 6 and 4, the root is 2^5 too small, and a left shift of 14 - 5 = 9 above makes the
    // quotient Q14.
    if ((shift1 + shift2) % 2 != 0) ++shift1;
    const int32_t root = SplSqrtFloor(static_cast<int16_t>(energy1 >> shift1) *
                                      static_cast<int16_t>(energy2 >> shift2));
    cross_correlation = std::max(0, ShiftLeftW32(cross_correlation, 14 - (shift1 + shift2) / 2));
    correlation = static_cast<int16_t>(
        std::min(16384, SplDivW32ByW16(cross_correlation, static_cast<int16_t>(root))));
  } else {
    // Takes peak_index by pointer, so the period used from here on can differ from the one found.
    PassiveSpeechParameters(signal_length, &correlation, &peak_index);
  }

  const ReturnCodes result =
      StretchIfAllowed(input, input_length, peak_index, correlation, active_speech, output);
  *length_change = result == kSuccess || result == kSuccessLowEnergy ? peak_index : 0;
  return result;
}

// Compares the last 50 samples at 4 kHz with stretches 10 to 59 samples earlier, which are periods
// of 2.5 to 14.75 ms. Those stretches start at index 50 down to 1, so 110 samples suffice.
int TimeStretch::FindPitchPeriod(const int16_t* signal, int signal_length, int max_value) const {
  constexpr int kLength = 110;  // at 4 kHz
  constexpr int kLags = 50;
  constexpr int kMinLag = 10;
  int16_t downsampled[kLength];
  DspUtils::DownsampleTo4k(signal, signal_length, kLength, sample_rate_hz_, true, downsampled);

  int32_t correlation32[kLags];
  SplCrossCorrelation(correlation32, &downsampled[kLength - kLags],
                      &downsampled[kLength - kLags - kMinLag], kLags, kLags,
                      std::max(0, 6 - NormShiftW32(max_value * max_value)), -1);
  int16_t correlation[kLags + 1] = {};  // the zero at the end belongs to the peak search
  SplShiftVectorW32ToW16(correlation, kLags, correlation32,
                         std::max(0, 17 - NormShiftW32(SplMaxAbsW32(correlation32, kLags))));
  int peak_index;
  int16_t peak_value;
  DspUtils::FindPeaks(correlation, kLags, 1, fs_mult_, &peak_index, &peak_value);
  // Index 0 was lag 10 at 4 kHz, and the input rate is 2 * fs_mult_ times as high. At 16 kHz an
  // index of 60 gives 60 + 40 = 100 samples.
  return peak_index + 2 * kMinLag * fs_mult_;
}

// With scaling at 0, the test is whether the mean energy of both periods exceeds 8 times the noise
// energy, as a sixteenth of their sum is held against peak_index times the noise.
bool TimeStretch::IsActiveSpeech(int32_t energy1, int32_t energy2, int peak_index,
                                 int scaling) const {
  auto left = static_cast<int32_t>((static_cast<int64_t>(energy1) + energy2) / 16);
  int32_t right =
      background_noise_.initialized() ? background_noise_.Energy(master_channel_) : 75000;
  // Brings the noise energy below 2^15, so that its product with peak_index fits in 32 bits; left
  // takes the same shift to stay comparable.
  const int right_scale = std::max(0, 16 - NormShiftW32(right));
  left >>= right_scale;
  right = peak_index * (right >> right_scale);
  // Both sides at the same scale, without overflow.
  const int norm = NormShiftW32(left);
  if (norm < 2 * scaling) {
    left = ShiftLeftW32(left, norm);
    right = ShiftRightW32(right, 2 * scaling - norm);
  } else {
    left = ShiftLeftW32(left, 2 * scaling);
  }
  return left > right;
}

}  // namespace OrvanRTC
