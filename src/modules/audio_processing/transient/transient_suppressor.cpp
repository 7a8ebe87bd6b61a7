/*
 * Blocks of 10 ms pass through overlapping windows, a transform, a change of the bins that stand
 * out, and the transform back, summed in out_buffer_. Key presses drive two stages: the first
 * starts detection, which also fills the running spectrum and out_buffer_, and more presses close
 * to it start suppression, which changes bins and switches the output over to out_buffer_. The
 * detector's result sets how strongly bins are changed, and the voice probability picks the soft
 * or the hard way. Initialize has to succeed before Suppress accepts a block.
 */
#include "modules/audio_processing/transient/transient_suppressor.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common_audio/real_dft.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/sample_conversion.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kSpeakerPhone = 3;
constexpr float kMostVoiceOfKey = 0.5f;

// One press alone is not typing.
constexpr int32_t kKeypressPenalty = 100;
// A press leaves 0 + 100 - 1 = 99, which is not enough. After three blocks without a key it is 96,
// and a second press makes it 195 and starts suppression.
constexpr int32_t kIsTypingThreshold = 100;
constexpr int32_t kChunksUntilNotTyping = 4;

constexpr float kVoiceThreshold = 0.02f;
// The switch comes when the count exceeds these: on the 81st block in a row without a voice (810
// ms), but on the 4th with one (40 ms), so that speech is soon spared the noise.
constexpr int32_t kChunksUntilHard = 80, kChunksUntilSoft = 3;

// Bins 3 to 59. At 16000 Hz a bin is 16000 / 256 = 62.5 Hz wide, so they lie from about 190 to
// 3700 Hz.
constexpr size_t kFirstVoiceBin = 3, kVoiceBinEnd = 60;

constexpr float kPi = std::numbers::pi_v<float>;

// Powers of two, each longer than the 10 ms block (160 samples at 16000 Hz), since the rest is the
// overlap. 0 marks a rate that is not supported.
size_t AnalysisLength(int32_t sample_rate_hz) {
  switch (sample_rate_hz) {
    case 8000:
      return 128;
    case 16000:
      return 256;
    case 32000:
      return 512;
    case 48000:
      return 1024;
    default:
      return 0;
  }
}

// Symmetric; rises over what neighbouring blocks share.
std::vector<float> MakeWindow(size_t length, size_t block) {
  // The window is applied before and after the transforms, so it is the squares of neighbouring
  // windows that have to add up to about 1. Sine slopes do this, as sin^2 + cos^2 = 1.
  std::vector<float> window(length, 0.0f);
  // Of the four formats only 48000 Hz comes here: 1024 samples against 2 * 480 leave 32 silent
  // ones at each end.
  if (length > 2 * block) {  // longer than two blocks: silent at its ends
    const size_t silent = (length - 2 * block) / 2;
    for (size_t i = silent + 1; i < silent + 2 * block; ++i) {
      window[i] = std::sin(kPi * static_cast<float>(i - silent) / static_cast<float>(2 * block));
    }
    return window;
  }
  // At 16000 Hz the slope takes 256 - 160 = 96 samples at each end, with 64 ones between them.
  const size_t rise = length - block;
  for (size_t i = 0; i < length / 2; ++i) {
    const float value =
        i < rise ? std::sin(kPi * static_cast<float>(i) / static_cast<float>(2 * rise)) : 1;
    window[i] = window[length - 1 - i] = value;
  }
  return window;
}

// The newest block moves in at `at`; all before it moves on.
void Shift(float* buffer, size_t length, size_t at, const float* block, size_t count) {
  // The ranges overlap; copying forwards is right because the target lies before the source.
  std::copy(buffer + count, buffer + length, buffer);
  if (block != nullptr) {
    std::copy_n(block, count, buffer + at);
  } else {
    std::fill_n(buffer + at, count, 0.0f);
  }
}

}  // namespace

// Bad arguments are turned down before anything changes, so the former format stays usable. On
// success all running state starts afresh, but enabled_ keeps its value.
int32_t TransientSuppressor::Initialize(int32_t sample_rate_hz, int32_t detection_rate_hz,
                                        int32_t num_channels) {
  const size_t analysis_length = AnalysisLength(sample_rate_hz);
  if (analysis_length == 0 || AnalysisLength(detection_rate_hz) == 0 || num_channels < 1) return -1;
  analysis_length_ = analysis_length;
  data_length_ = sample_rate_hz / 100;
  detection_length_ = detection_rate_hz / 100;
  num_channels_ = num_channels;
  detector_ = std::make_unique<TransientDetector>(detection_rate_hz);
  window_ = MakeWindow(analysis_length, data_length_);

  const size_t bins = analysis_length / 2 + 1;
  mean_factor_.resize(bins);
  for (size_t i = 0; i < bins; ++i) {  // large outside the frequencies of voices
    const float bin = static_cast<float>(i);
    // About 9.5 at bin 0, 5 at bins 3 and 60, 0.001 at bin 30 and nearly 10 far above.
    // RestoreSoftly multiplies the block's mean by it to get the level from which peaks are kept.
    mean_factor_[i] = 10 / (1 + std::exp(bin - 3)) + 10 / (1 + std::exp(0.3f * (60 - bin)));
  }
  dft_ip_.assign(2 + static_cast<size_t>(std::sqrt(analysis_length)), 0);
  dft_w_.assign(bins - 1, 0);
  in_buffer_.assign(analysis_length * num_channels, 0);
  out_buffer_.assign(analysis_length * num_channels, 0);
  spectral_mean_.assign(bins * num_channels, 0);
  // Two more than the transform needs, for the bin at half the sampling rate: 256 samples give 129
  // bins, or 258 values.
  spectrum_.assign(analysis_length + 2, 0);
  magnitudes_.assign(bins, 0);

  detector_smoothed_ = 0;
  keypress_counter_ = chunks_since_keypress_ = chunks_since_voice_change_ = 0;
  detection_enabled_ = suppression_enabled_ = false;
  use_hard_restoration_ = using_reference_ = false;
  seed_ = 182;
  return 0;
}

// Handles channel 0 alone, so Initialize must have been given one channel, and a detection rate
// that fits the low band. The result is 0 even when Suppress refuses the block; the samples then
// stay as they were.
int32_t TransientSuppressor::Process(AudioBuffer* audio, float voice_probability,
                                     bool echo_canceller_enabled, bool far_end_only) {
  if (!echo_canceller_enabled || context_->routing != kSpeakerPhone || !enabled_) return 0;
  float full_band[AudioBuffer::kMaxSamplesPerChannel], low_band[AudioBuffer::kMaxSamplesPerChannel];
  const size_t full_length = audio->samples_per_channel();
  const size_t low_length = audio->samples_per_split_channel();
  int16_t* samples = audio->data(0);
  std::transform(samples, samples + full_length, full_band, SampleToFloat);
  std::transform(audio->low_band(0), audio->low_band(0) + low_length, low_band, SampleToFloat);
  // A likely voice rules a key out, even when only the far end is active.
  const bool key_pressed = far_end_only && voice_probability <= kMostVoiceOfKey;
  if (Suppress(full_band, full_length, 1, low_band, low_length, nullptr, 0, voice_probability,
               key_pressed) == 0) {
    std::transform(full_band, full_band + full_length, samples, FloatToSample);
  }
  return 0;
}

int32_t TransientSuppressor::Suppress(float* data, size_t data_length, int32_t num_channels,
                                      const float* detection_data, size_t detection_length,
                                      const float* reference_data, size_t reference_length,
                                      float voice_probability, bool key_pressed) {
  // The range is tested in this negated form so that NaN is refused too.
  if (data == nullptr || data_length_ == 0 || data_length != data_length_ ||
      static_cast<size_t>(num_channels) != num_channels_ || detection_length != detection_length_ ||
      !(voice_probability >= 0 && voice_probability <= 1)) {
    return -1;
  }
  // Without detection data the newest block of the first channel takes its place, which works only
  // if both rates are equal.
  if (detection_data == nullptr && detection_length_ != data_length_) return -1;
  // Comes first, so that a press already affects the block it arrives with.
  UpdateKeyPress(key_pressed);
  const size_t overlap = analysis_length_ - data_length_;
  for (size_t channel = 0; channel < num_channels_; ++channel) {
    const size_t at = channel * analysis_length_;
    // Filled even while detection is off, so that the first block after a press has a full window
    // of real history.
    Shift(&in_buffer_[at], analysis_length_, overlap, &data[channel * data_length_], data_length_);
    if (detection_enabled_) {
      // Moves the sums on by a block and clears the end, as ProcessSpectrum adds to what is there.
      Shift(&out_buffer_[at], analysis_length_, overlap, nullptr, data_length_);
    }
  }

  if (detection_enabled_) {
    UpdateRestoration(voice_probability);
    const float result =
        detector_->Detect(detection_data != nullptr ? detection_data : &in_buffer_[overlap],
                          detection_length_, reference_data, reference_length);
    if (result < 0) return -1;
    using_reference_ = detector_->using_reference();
    const float memory = using_reference_ ? 0.6f : 0.1f;
    // Rises at once and falls gradually: after 1, a result of 0 leaves 0.6 with a reference and
    // 0.1 without.
    detector_smoothed_ =
        result >= detector_smoothed_ ? result : memory * detector_smoothed_ + (1 - memory) * result;
    for (size_t channel = 0; channel < num_channels_; ++channel) {
      ProcessSpectrum(&in_buffer_[channel * analysis_length_],
                      &spectral_mean_[channel * magnitudes_.size()],
                      &out_buffer_[channel * analysis_length_]);
    }
  }

  // Both buffers are read at their start and so have the same delay, 256 - 160 = 96 samples at
  // 16000 Hz. Switching between them does not shift the sound in time.
  const std::vector<float>& out = suppression_enabled_ ? out_buffer_ : in_buffer_;
  for (size_t channel = 0; channel < num_channels_; ++channel) {
    std::copy_n(&out[channel * analysis_length_], data_length_, &data[channel * data_length_]);
  }
  return 0;
}

void TransientSuppressor::UpdateKeyPress(bool key_pressed) {
  if (key_pressed) {
    keypress_counter_ += kKeypressPenalty;
    chunks_since_keypress_ = 0;
    detection_enabled_ = true;
  } else if (detection_enabled_) {
    ++chunks_since_keypress_;
  }
  keypress_counter_ = std::max(0, keypress_counter_ - 1);
  if (keypress_counter_ > kIsTypingThreshold) {
    if (!suppression_enabled_) {
      ENGINE_LOG(kLogDebug) << "[ts] Transient suppression is now enabled.";
    }
    suppression_enabled_ = true;
    // Suppression no longer depends on the counter once it is on; only the lack of presses below
    // ends it.
    keypress_counter_ = 0;
  }
  // The fourth block in a row without a key ends both stages and forgets earlier presses.
  if (detection_enabled_ && chunks_since_keypress_ >= kChunksUntilNotTyping) {
    if (suppression_enabled_) {
      ENGINE_LOG(kLogDebug) << "[ts] Transient suppression is now disabled.";
    }
    detection_enabled_ = suppression_enabled_ = false;
    keypress_counter_ = 0;
  }
}

// Without a voice more may be taken away.
void TransientSuppressor::UpdateRestoration(float voice_probability) {
  const bool not_voiced = voice_probability < kVoiceThreshold;
  // Only an unbroken run of blocks that disagree with the present way changes it; one that agrees
  // starts the count again.
  if (not_voiced == use_hard_restoration_) {
    chunks_since_voice_change_ = 0;
    return;
  }
  const int32_t enough = use_hard_restoration_ ? kChunksUntilSoft : kChunksUntilHard;
  if (++chunks_since_voice_change_ > enough) {
    use_hard_restoration_ = not_voiced;
    chunks_since_voice_change_ = 0;
  }
}

void TransientSuppressor::ProcessSpectrum(const float* in, float* spectral_mean, float* out) {
  const size_t length = analysis_length_;
  for (size_t i = 0; i < length; ++i) spectrum_[i] = in[i] * window_[i];
  RealDft(static_cast<int>(length), 1, spectrum_.data(), dft_ip_.data(), dft_w_.data());
  // The term of half the sampling rate moves to where the other bins end.
  spectrum_[length] = spectrum_[1];
  spectrum_[length + 1] = spectrum_[1] = 0;
  for (size_t i = 0; i < magnitudes_.size(); ++i) {
    // The sum of both parts stands in for the true magnitude. It scales in proportion with them,
    // so the ratio in RestoreSoftly holds exactly.
    magnitudes_[i] = std::fabs(spectrum_[2 * i]) + std::fabs(spectrum_[2 * i + 1]);
  }

  if (suppression_enabled_) {
    if (use_hard_restoration_) {
      RestoreHard(spectral_mean);
    } else {
      RestoreSoftly(spectral_mean);
    }
  }
  // The restored magnitudes go in, not the measured ones, so that a click that was taken out does
  // not raise the level for the next block. Both Restore methods have to keep magnitudes_ up to
  // date for this.
  for (size_t i = 0; i < magnitudes_.size(); ++i) {
    spectral_mean[i] = 0.5f * spectral_mean[i] + 0.5f * magnitudes_[i];
  }

  // Back to the packed order for the inverse. This also drops the imaginary parts that RestoreHard
  // may have given the first and last bin, which a real signal cannot have.
  spectrum_[1] = spectrum_[length];
  RealDft(static_cast<int>(length), -1, spectrum_.data(), dft_ip_.data(), dft_w_.data());
  const float scale = 2 / static_cast<float>(length);
  for (size_t i = 0; i < length; ++i) out[i] += spectrum_[i] * window_[i] * scale;
}

// Keeps the phases, and the peaks that may belong to a voice.
void TransientSuppressor::RestoreSoftly(const float* spectral_mean) {
  float block_mean = 0;
  for (size_t i = kFirstVoiceBin; i < kVoiceBinEnd; ++i) block_mean += magnitudes_[i];
  block_mean /= kVoiceBinEnd - kFirstVoiceBin;
  for (size_t i = 0; i < magnitudes_.size(); ++i) {
    const float magnitude = magnitudes_[i];
    if (magnitude <= spectral_mean[i] || magnitude <= 0) continue;
    // Without a reference, peaks high above the block's mean pass as voice. With one, every bin
    // above its running mean is lowered.
    if (!using_reference_ && magnitude >= block_mean * mean_factor_[i]) continue;
    // With a magnitude of 10, a mean of 4 and a detector value of 0.5 this gives 7, and both parts
    // shrink by 0.7.
    magnitudes_[i] = magnitude - detector_smoothed_ * (magnitude - spectral_mean[i]);
    const float ratio = magnitudes_[i] / magnitude;
    spectrum_[2 * i] *= ratio;
    spectrum_[2 * i + 1] *= ratio;
  }
}

// Puts noise of the usual loudness in place of the peaks.
void TransientSuppressor::RestoreHard(const float* spectral_mean) {
  // The power makes even weak detections count: 0.05 becomes about 0.92 without a reference, and
  // 0.01 about 0.87 with one.
  const float result = 1 - std::pow(1 - detector_smoothed_, using_reference_ ? 200.0f : 50.0f);
  for (size_t i = 0; i < magnitudes_.size(); ++i) {
    if (magnitudes_[i] <= spectral_mean[i] || magnitudes_[i] <= 0) continue;
    // A random angle for each bin, so that the filled-in part does not repeat the phases of the
    // click.
    const float phase = 2 * kPi * static_cast<float>(SplRandUniform(&seed_)) / 32767;
    const float noise = result * spectral_mean[i];
    spectrum_[2 * i] = (1 - result) * spectrum_[2 * i] + noise * std::cos(phase);
    spectrum_[2 * i + 1] = (1 - result) * spectrum_[2 * i + 1] + noise * std::sin(phase);
    magnitudes_[i] -= result * (magnitudes_[i] - spectral_mean[i]);
  }
}

// The pointer is kept but not owned, so the context must outlive every call of Process.
std::unique_ptr<TransientSuppression> CreateTransientSuppressor(const ProcessingContext* context) {
  return std::make_unique<TransientSuppressor>(context);
}

}  // namespace OrvanRTC
