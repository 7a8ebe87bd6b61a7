#include "modules/audio_processing/ns/noise_suppressor_core.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <memory>
#include <new>
#include <numbers>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_processing/ns/noise_tracker.h"
#include "modules/audio_processing/ns/spectrum.h"
#include "modules/audio_processing/ns/speech_presence.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxAnalysis = 256;
constexpr int32_t kEnergyGainBlock = 200;  // from here on the energy of the output is corrected
constexpr float kSmallestStatistic = 1e-6f;
constexpr int32_t kSteadyBlocks = 200;  // without a gap, before what is taken for noise counts

// Up to 4000 Hz the spectrum of a voice stands out from the noise, if only a little.
constexpr int32_t kFirstVoiceBin = 3, kLastVoiceBin = 63;
constexpr int32_t kMostOutstanding = 4 * 2048;        // Q11
constexpr int32_t kVoiceBegins = 2294;                // 1.12, Q11
constexpr int32_t kVoiceIsSure = kVoiceBegins + 164;  // 0.08 more

// What tells the talker from others in the room, from traffic and clicks is the level between 125
// and 1000 Hz. All are log2 in Q12: 680 are 1 dB.
constexpr int32_t kFirstLevelBin = 2, kLastLevelBin = 16;
constexpr int32_t kDoubt = 1360;           // between no voice and a sure one
constexpr int32_t kAnotherTalker = 4760;   // above the noise: a fainter one may have taken over
constexpr int32_t kFaintestTalker = 7480;  // above the noise, while nobody has spoken for long
constexpr int32_t kFollowTalker = 16, kForgetTalker = 1;  // a block

constexpr int32_t kSlowestFall = 100;  // of the voice after its last sound, Q14 a block

// What weight the noise has in the gains, in relation to the over-drive; log2, Q12. What is taken
// from a voice together with the noise costs more words than the noise does.
constexpr int32_t kNoiseInVoice = -18326, kNoiseInPause = 3473;  // 0.045, 1.8

// Gains for an output whose energy is i / 256 of the input's, Q13.
using EnergyGains = std::array<int16_t, 257>;
EnergyGains MakeEnergyGains(double (*gain)(double amplitude)) {
  EnergyGains gains;
  for (int i = 0; i <= 256; ++i) {
    gains[i] = static_cast<int16_t>(8192 * gain(std::sqrt(i / 256.0)));
  }
  return gains;
}
// Noise is taken down a little more.
const EnergyGains kNoiseGains1 = MakeEnergyGains(
    [](double amplitude) { return 1 - 0.3 * (0.5 - std::clamp(amplitude, 0.25, 0.5)); });
const EnergyGains kNoiseGains2 = MakeEnergyGains(
    [](double amplitude) { return 1 - 0.3 * (0.5 - std::clamp(amplitude, 0.125, 0.5)); });
// Speech gets back some of what it lost.
const EnergyGains kSpeechGains = MakeEnergyGains([](double amplitude) {
  return amplitude <= 0.5 ? 1 : std::min(1 + 1.3 * (amplitude - 0.5), 1 / amplitude);
});

struct Policy {
  int32_t overdrive;   // Q8
  int32_t gain_floor;  // Q14
  const EnergyGains* noise_gains;
};
const Policy kPolicies[] = {
    {256, 8192, nullptr},
    {256, 4096, &kNoiseGains1},
    {282, 1024, &kNoiseGains2},
    {282, 800, &kNoiseGains2},
};

// Rises and falls over the samples that neighbouring blocks share; its square adds up to 1. Q14.
template <int32_t kSize, int32_t kRise>
std::array<int16_t, kSize> MakeWindow() {
  std::array<int16_t, kSize> window;
  for (int i = 0; i < kSize; ++i) {
    const int from_edge = std::min(i, kSize - i);
    window[i] = static_cast<int16_t>(
        from_edge >= kRise
            ? kQ14One
            : std::lround(kQ14One * std::sin(std::numbers::pi * from_edge / (2 * kRise))));
  }
  return window;
}
const auto kWindow128 = MakeWindow<128, 48>();
const auto kWindow256 = MakeWindow<256, 96>();

// Of a part of a spectrum; log2, Q12.
int32_t Level(const uint32_t* magnitude) {
  uint64_t energy = 1;
  for (int32_t i = kFirstLevelBin; i <= kLastLevelBin; ++i) {
    const uint64_t part = magnitude[i] >> 4;  // so that the sum has room
    energy += part * part;
  }
  const int zeros = std::countl_zero(energy);
  return (NsLog2(static_cast<uint32_t>(energy << zeros >> 32)) + (32 - zeros) * 4096) / 2;
}

struct FreeFft {
  void operator()(SplRealFft* fft) const { SplRealFftFree(fft); }
};

// Drops the oldest samples and appends a block, or silence.
void Shift(int16_t* buffer, int32_t size, const int16_t* block, int32_t count) {
  std::copy(buffer + count, buffer + size, buffer);
  if (block != nullptr) {
    std::copy_n(block, count, buffer + size - count);
  } else {
    std::fill_n(buffer + size - count, count, int16_t{0});
  }
}

class Suppressor {
 public:
  explicit Suppressor(int32_t rate_hz)
      : has_upper_band_(rate_hz == 32000),
        block_(rate_hz == 8000 ? 80 : 160),
        order_(rate_hz == 8000 ? 7 : 8),
        size_(1 << order_),
        window_(rate_hz == 8000 ? kWindow128.data() : kWindow256.data()),
        fft_(SplRealFftCreate(order_)),
        startup_noise_(size_ / 2 + 1),
        presence_(size_ / 2 + 1) {
    spectrum_.bins = size_ / 2 + 1;
    std::fill_n(gain_, kMaxNsBins, kQ14One);
  }

  bool has_upper_band() const { return has_upper_band_; }
  void set_policy(const Policy& policy) { policy_ = policy; }
  const uint32_t* noise() const { return noise_; }
  float snr_statistic() const { return snr_statistic_; }
  float noise_statistic() const { return noise_statistic_; }

  void Process(const int16_t* band, int16_t* out_band);
  void ProcessUpperBand(const int16_t* band, int16_t* out_band);

 private:
  bool Analyze(const int16_t* band);
  void EstimateNoise();
  void Rate(int32_t bin, uint32_t noise, int32_t* posterior, int32_t* prior) const;
  void SetGains();
  void FollowVoice();
  void FollowTalker(int32_t level, int32_t noise);
  void SpareVoice();
  void Synthesize();
  int32_t EnergyGain(const int16_t* samples) const;
  void UpdateStatistics();

  const bool has_upper_band_;
  const int32_t block_, order_, size_;
  const int16_t* const window_;
  const std::unique_ptr<SplRealFft, FreeFft> fft_;
  Policy policy_ = kPolicies[0];

  int16_t analysis_[kMaxAnalysis] = {};
  int16_t synthesis_[kMaxAnalysis] = {};
  int16_t upper_delay_[kMaxAnalysis] = {};
  bool is_silent_ = false;
  int32_t block_index_ = -1;  // silent ones do not count
  int32_t norm_ = 0;          // left shifts of the block before its transform
  int32_t energy_ = 0, energy_shift_ = 0;
  int16_t transform_[kMaxAnalysis + 2];

  NsSpectrum spectrum_;
  QuantileNoise quantile_noise_;
  StartupNoise startup_noise_;
  SpeechPresence presence_;
  uint32_t previous_magnitude_[kMaxNsBins] = {};
  uint32_t noise_[kMaxNsBins] = {};
  int32_t previous_snr_[kMaxNsBins] = {};  // of what was let through, Q11
  int32_t gain_[kMaxNsBins];               // Q14, by the signal-to-noise ratio
  int32_t spared_gain_[kMaxNsBins] = {};   // Q14, the one that is applied
  int32_t talker_level_ = 0;
  int32_t voice_ = 0;  // of late, Q14
  float snr_statistic_ = 0, noise_statistic_ = 0;
  int32_t doubtful_blocks_ = kSteadyBlocks;  // still to come before the noise counts
};

void Suppressor::Process(const int16_t* band, int16_t* out_band) {
  is_silent_ = !Analyze(band);
  if (!is_silent_) {
    ++block_index_;
    EstimateNoise();
    SetGains();
    FollowVoice();
    SpareVoice();
    Synthesize();
    UpdateStatistics();
    std::copy_n(spectrum_.magnitude, kMaxNsBins, previous_magnitude_);
  }
  std::copy_n(synthesis_, block_, out_band);
  Shift(synthesis_, size_, nullptr, block_);
}

// False for digital silence.
bool Suppressor::Analyze(const int16_t* band) {
  Shift(analysis_, size_, band, block_);
  int16_t samples[kMaxAnalysis];
  for (int32_t i = 0; i < size_; ++i) {
    samples[i] = static_cast<int16_t>((window_[i] * analysis_[i] + 8192) >> 14);
  }
  const int32_t largest = SplMaxAbsW16(samples, size_);
  if (largest == 0) return false;
  energy_ = SplEnergy(samples, size_, &energy_shift_);
  norm_ = NormShiftW32(largest) - 16;
  for (int32_t i = 0; i < size_; ++i) samples[i] = static_cast<int16_t>(samples[i] << norm_);
  SplRealFftForward(fft_.get(), samples, transform_);

  // The transform divides by its size.
  const int shift = kMagnitudeQ + order_ - norm_;
  uint64_t sum = 0;
  for (int32_t i = 0; i < spectrum_.bins; ++i) {
    const int32_t re = transform_[2 * i], im = transform_[2 * i + 1];
    const uint32_t magnitude = static_cast<uint32_t>(SplSqrtFloor(re * re + im * im)) << shift;
    spectrum_.magnitude[i] = magnitude;
    if (i > 0) sum += magnitude;
  }
  spectrum_.mean_magnitude = static_cast<uint32_t>(sum / (spectrum_.bins - 1));
  for (int32_t i = 0; i < spectrum_.bins; ++i) {
    const uint32_t least = std::max(spectrum_.magnitude[i], 1u << shift);
    spectrum_.log_magnitude[i] = ((NsLog2(least) - kMagnitudeQ * 4096) * kLnOf2Q12) >> 16;
  }
  spectrum_.lowest_log = ((order_ - norm_) * 4096 * kLnOf2Q12) >> 16;
  return true;
}

void Suppressor::EstimateNoise() {
  quantile_noise_.Update(spectrum_, block_index_);
  startup_noise_.Update(spectrum_, block_index_);
  uint32_t noise[kMaxNsBins];
  int32_t posterior[kMaxNsBins], prior[kMaxNsBins];
  const uint64_t learnt = std::min(block_index_, kStartupBlocks);
  for (int32_t i = 0; i < spectrum_.bins; ++i) {
    // No part of a block holds more noise than sound.
    const uint64_t quantile = std::min(quantile_noise_.noise()[i], spectrum_.magnitude[i]);
    noise[i] = static_cast<uint32_t>(
        (quantile * learnt + startup_noise_.noise()[i] * (kStartupBlocks - learnt)) /
        kStartupBlocks);
    previous_snr_[i] = NsRatio((uint64_t{previous_magnitude_[i]} * gain_[i]) >> 14, noise_[i]);
    Rate(i, noise[i], &posterior[i], &prior[i]);
  }
  presence_.Update(spectrum_, noise, posterior, prior);

  // The quantile lies below the mean. Where nobody speaks the noise moves up to it; where that is
  // merely doubted it hardly does, or faint words would become noise.
  for (int32_t i = 0; i < spectrum_.bins; ++i) {
    const int64_t absence = kQ14One - presence_.probability(i);
    const int64_t rate = ((absence * absence >> 14) * absence >> 14) / 10;
    const int64_t last = block_index_ == 0 ? std::min(noise[i], spectrum_.magnitude[i]) : noise_[i];
    noise_[i] =
        static_cast<uint32_t>(last + (((int64_t{spectrum_.magnitude[i]} - last) * rate) >> 14));
  }
}

void Suppressor::Rate(int32_t bin, uint32_t noise, int32_t* posterior, int32_t* prior) const {
  const uint32_t magnitude = spectrum_.magnitude[bin];
  *posterior = magnitude > noise ? NsRatio(magnitude, noise) : 2048;
  *prior = (2007 * previous_snr_[bin] + 41 * (*posterior - 2048)) >> 11;
}

void Suppressor::SetGains() {
  for (int32_t i = 0; i < spectrum_.bins; ++i) {
    int32_t posterior, prior;
    Rate(i, noise_[i], &posterior, &prior);
    const int32_t whole = policy_.overdrive * 8 + prior;  // Q11
    int32_t gain = static_cast<int32_t>((int64_t{prior} * kQ14One + whole / 2) / whole);
    gain = std::clamp(gain, policy_.gain_floor, kQ14One);
    if (block_index_ < kStartupBlocks) {
      const int32_t startup = std::max(startup_noise_.gain(i), policy_.gain_floor);
      gain = (gain * block_index_ + startup * (kStartupBlocks - block_index_)) / kStartupBlocks;
    }
    gain_[i] = gain;
  }
}

void Suppressor::FollowVoice() {
  int32_t sum = 0;
  for (int32_t i = kFirstVoiceBin; i <= kLastVoiceBin; ++i) {
    sum += std::min(NsRatio(spectrum_.magnitude[i], noise_[i]), kMostOutstanding);
  }
  const int32_t mean = sum / (kLastVoiceBin - kFirstVoiceBin + 1);
  const int32_t now = std::clamp(mean, kVoiceBegins, kVoiceIsSure) - kVoiceBegins;

  const int32_t noise = Level(noise_), level = Level(spectrum_.magnitude);
  FollowTalker(level, noise);
  const int32_t range = talker_level_ - noise;
  const int32_t sure = noise + range * 7 / 10 + kDoubt / 2;
  const int32_t by_level = std::clamp(level - sure + kDoubt, 0, kDoubt) * kQ14One / kDoubt;
  // The less the talker stands out, the longer the sounds that are missed within a word.
  voice_ = std::max(now * by_level / (kVoiceIsSure - kVoiceBegins),
                    voice_ - std::max(range / 24, kSlowestFall));
}

void Suppressor::FollowTalker(int32_t level, int32_t noise) {
  if (level > talker_level_) {
    talker_level_ += (level - talker_level_) / 50;
  } else {
    talker_level_ -= level > noise + kAnotherTalker ? kFollowTalker : kForgetTalker;
  }
  talker_level_ = std::max(talker_level_, noise + kFaintestTalker);
}

void Suppressor::SpareVoice() {
  const int32_t voice = std::min(3 * voice_, kQ14One);
  const int32_t log_weight = kNoiseInPause - ((voice * (kNoiseInPause - kNoiseInVoice)) >> 14);
  const auto weight = static_cast<int32_t>(NsPower2(log_weight + 14 * 4096));
  for (int32_t i = 0; i < spectrum_.bins; ++i) {
    const int32_t noise = (weight * (kQ14One - gain_[i])) >> 14;
    spared_gain_[i] =
        std::max(gain_[i] * kQ14One / std::max(gain_[i] + noise, 1), policy_.gain_floor);
  }
}

void Suppressor::Synthesize() {
  for (int32_t i = 0; i < spectrum_.bins; ++i) {
    for (int32_t part = 2 * i; part < 2 * i + 2; ++part) {
      transform_[part] = static_cast<int16_t>((transform_[part] * spared_gain_[i] + 8192) >> 14);
    }
  }
  int16_t samples[kMaxAnalysis];
  const int shift = SplRealFftInverse(fft_.get(), transform_, samples) - norm_;
  for (int32_t i = 0; i < size_; ++i) {
    const int32_t sample = samples[i];
    samples[i] = SaturateToInt16(shift >= 0 ? ShiftLeftW32(sample, shift)
                                            : (sample + (1 << (-shift - 1))) >> -shift);
  }
  const int32_t energy_gain = EnergyGain(samples);
  for (int32_t i = 0; i < size_; ++i) {
    const int32_t windowed = (window_[i] * samples[i] + 8192) >> 14;
    const int32_t sample = (windowed * energy_gain + 4096) >> 13;
    synthesis_[i] = SaturateToInt16(synthesis_[i] + sample);
  }
}

// Q13
int32_t Suppressor::EnergyGain(const int16_t* samples) const {
  if (policy_.noise_gains == nullptr || block_index_ <= kEnergyGainBlock) return 8192;
  int out_shift;
  const int64_t out = SplEnergy(samples, size_, &out_shift);
  const int64_t in = int64_t{energy_} << energy_shift_;
  if (in == 0) return 8192;
  const int64_t ratio = std::min<int64_t>(((out << out_shift) * 256 + in / 2) / in, 256);
  const int32_t absence = presence_.absence();
  const int32_t for_speech = kSpeechGains[ratio] * (kQ14One - absence);
  const int32_t for_noise = (*policy_.noise_gains)[ratio] * absence;
  return (for_speech + for_noise) >> 14;
}

void Suppressor::UpdateStatistics() {
  constexpr int32_t kFirstBin = 8, kLastBin = 95;
  float sum = 0, left = 0, noise_left = 0, noise_sum = 0;
  for (int32_t i = kFirstBin; i <= std::min(kLastBin, spectrum_.bins - 1); ++i) {
    constexpr float kUnit = 1.0f / (1 << kMagnitudeQ);
    const float magnitude = static_cast<float>(spectrum_.magnitude[i]) * kUnit;
    const float noise = static_cast<float>(noise_[i]) * kUnit;
    const float ratio = std::min(8.0f, magnitude / (noise + 0.0001f));
    const float gained = noise * static_cast<float>(gain_[i]) / kQ14One;
    sum += magnitude * magnitude;
    noise_sum += noise * noise;
    noise_left += gained * gained;
    left += gained * gained * ratio * ratio;
  }
  constexpr float kOld = 0.99f, kNew = 0.00999999f;
  snr_statistic_ =
      std::max(kOld * snr_statistic_ + kNew * left / (noise_sum + 0.0001f), kSmallestStatistic);
  // Noise that has gaps was a voice, as when somebody comes in the middle of a word, or has ended.
  constexpr float kGap = 0.1f, kForget = 0.9f;
  if (sum < kGap * noise_sum) {
    doubtful_blocks_ = kSteadyBlocks;
    noise_statistic_ = std::max(kForget * noise_statistic_, kSmallestStatistic);
  } else if (doubtful_blocks_ > 0) {
    --doubtful_blocks_;
  } else if (snr_statistic_ < 1) {
    noise_statistic_ = std::max(kOld * noise_statistic_ + kNew * noise_left, kSmallestStatistic);
  }
}

// The whole band gets the mean gain of the frequencies below it.
void Suppressor::ProcessUpperBand(const int16_t* band, int16_t* out_band) {
  Shift(upper_delay_, size_, band, block_);
  int32_t gain = kQ14One;
  if (!is_silent_) {
    const int32_t bins = spectrum_.bins;
    const int32_t others = -static_cast<int32_t>((((int64_t{bins - 1} << 31) / bins) >> 16));
    int32_t sum = 0;
    for (int32_t i = 0; i < bins; ++i) {
      sum += spared_gain_[i] + ((spared_gain_[i] * others) >> 15);
    }
    gain = std::clamp(sum, policy_.gain_floor, kQ14One);
  }
  for (int32_t i = 0; i < block_; ++i) {
    out_band[i] = static_cast<int16_t>((gain * upper_delay_[i]) >> 14);
  }
}

}  // namespace

struct NoiseSuppressorCore {
  std::unique_ptr<Suppressor> suppressor;  // null before the initialisation
};

int32_t NoiseSuppressorCore_Create(NoiseSuppressorCore** instance) {
  if (instance == nullptr) return -1;
  SplInit();
  *instance = new (std::nothrow) NoiseSuppressorCore;
  return *instance == nullptr ? -1 : 0;
}

int32_t NoiseSuppressorCore_Free(NoiseSuppressorCore* instance) {
  delete instance;
  return 0;
}

int32_t NoiseSuppressorCore_Init(NoiseSuppressorCore* instance, int32_t rate_hz) {
  if (instance == nullptr || (rate_hz != 8000 && rate_hz != 16000 && rate_hz != 32000)) return -1;
  instance->suppressor = std::make_unique<Suppressor>(rate_hz);
  return 0;
}

int32_t NoiseSuppressorCore_SetPolicy(NoiseSuppressorCore* instance, int32_t level) {
  if (instance == nullptr || !instance->suppressor || level < 0 || level > 3) return -1;
  instance->suppressor->set_policy(kPolicies[level]);
  return 0;
}

int32_t NoiseSuppressorCore_Process(NoiseSuppressorCore* instance, const int16_t* band,
                                    const int16_t* upper_band, int16_t* out_band,
                                    int16_t* out_upper_band) {
  if (instance == nullptr || !instance->suppressor) return -1;
  Suppressor& suppressor = *instance->suppressor;
  if (suppressor.has_upper_band() && (upper_band == nullptr || out_upper_band == nullptr)) {
    return -1;
  }
  suppressor.Process(band, out_band);
  if (suppressor.has_upper_band()) suppressor.ProcessUpperBand(upper_band, out_upper_band);
  return 0;
}

const uint32_t* NoiseSuppressorCore_NoiseEstimate(const NoiseSuppressorCore* instance, int32_t* q) {
  const bool has_noise = instance != nullptr && instance->suppressor;
  *q = has_noise ? kMagnitudeQ : 11;
  return has_noise ? instance->suppressor->noise() : nullptr;
}

float NoiseSuppressorCore_SnrStatistic(const NoiseSuppressorCore* instance) {
  if (instance == nullptr) return 31;
  return instance->suppressor ? instance->suppressor->snr_statistic() : 0;
}

float NoiseSuppressorCore_NoiseStatistic(const NoiseSuppressorCore* instance) {
  if (instance == nullptr) return 1;
  return instance->suppressor ? instance->suppressor->noise_statistic() : 0;
}

}  // namespace OrvanRTC
