#include "modules/audio_processing/ns/speech_presence.h"

#include <algorithm>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kUpdatePeriod = 512;  // blocks between new thresholds
constexpr int32_t kAllWeights = 6;

// A feature is of use when its histogram has one clear peak, that of the noise.
constexpr int32_t kClearPeak = kUpdatePeriod * 3 / 10;  // blocks
constexpr int32_t kFlatNoise = 24;                      // position of a flat spectrum's peak

constexpr int32_t kFlatnessOne = 40960;
constexpr int32_t kDifferenceOne = 100 << 8;
constexpr int32_t kFlatnessSmoothing = 4915;  // Q14
constexpr int32_t kDifferenceSmoothing = 77;  // Q8
constexpr int32_t kAbsenceSmoothing = 1638;   // Q14

// The steeper the sigmoid, the more a feature decides. Below its threshold it decides faster.
constexpr int32_t kWidth = 4, kWidthOfPause = 8;
int32_t Judge(int64_t distance, int64_t one) {
  const int64_t value = distance * 256 * (distance < 0 ? kWidthOfPause : kWidth) / one;
  return NsSigmoid(static_cast<int32_t>(std::clamp<int64_t>(value, -4096, 4096)));
}

template <size_t kSize>
void Count(uint16_t (&histogram)[kSize], int64_t value) {
  if (value >= 0 && value < int64_t{kSize}) ++histogram[value];
}

struct Peak {
  int32_t position;  // twice the middle of its bin
  int32_t blocks;
};
Peak FindPeak(const uint16_t* histogram, int32_t size) {
  const uint16_t* top = std::max_element(histogram, histogram + size);
  return {static_cast<int32_t>(2 * (top - histogram) + 1), *top};
}

}  // namespace

SpeechPresence::SpeechPresence(int32_t bins)
    : likelihood_one_((bins - 1) * 4096),
      likelihood_threshold_(bins == kMaxNsBins ? 212644 : 131072) {
  likelihood_ = likelihood_threshold_;
}

void SpeechPresence::Update(const NsSpectrum& spectrum, const uint32_t* noise,
                            const int32_t* posterior_snr, const int32_t* prior_snr) {
  UpdateLikelihood(spectrum, posterior_snr, prior_snr);
  UpdateFlatness(spectrum);
  UpdateDifference(spectrum, noise);
  CountFeatures();
  absence_ += ((kQ14One - Indicator() - absence_) * kAbsenceSmoothing) >> 14;

  // The odds against speech, joined with what each frequency says.
  const int64_t log2_odds = NsLog2(std::max(kQ14One - absence_, 1)) - NsLog2(std::max(absence_, 1));
  const int32_t odds = static_cast<int32_t>((log2_odds * kLnOf2Q12) >> 12);
  for (int32_t i = 0; i < spectrum.bins; ++i) {
    probability_[i] = NsSigmoid((log_likelihood_[i] + odds) >> 5);
  }
}

void SpeechPresence::UpdateLikelihood(const NsSpectrum& spectrum, const int32_t* posterior_snr,
                                      const int32_t* prior_snr) {
  likelihood_ = 0;
  for (int32_t i = 0; i < spectrum.bins; ++i) {
    const int32_t ratio = 2 * prior_snr[i];
    const int32_t gained = static_cast<int32_t>(int64_t{posterior_snr[i]} * ratio / (2048 + ratio));
    const int32_t log = (NsLog2(2048 + ratio) - 11 * 4096) * kLnOf2Q12 >> 12;
    log_likelihood_[i] += (2 * gained - log - log_likelihood_[i]) >> 1;
    likelihood_ += log_likelihood_[i];
  }
}

// The geometric mean of the magnitudes in relation to their arithmetic mean.
void SpeechPresence::UpdateFlatness(const NsSpectrum& spectrum) {
  int32_t log_sum = 0;
  for (int32_t i = 1; i < spectrum.bins; ++i) log_sum += spectrum.log_magnitude[i];
  const int32_t log_of_mean = NsLog2(spectrum.mean_magnitude) - kMagnitudeQ * 4096;
  const int32_t log_mean = (log_sum / (spectrum.bins - 1) * kLog2OfEQ12) >> 8;
  const uint64_t flatness_q15 = NsPower2(std::min(log_mean - log_of_mean, 0) + (15 << 12));
  const int32_t flatness = static_cast<int32_t>((kFlatnessOne * flatness_q15) >> 15);
  flatness_ += ((flatness - flatness_) * kFlatnessSmoothing) >> 14;
}

// The part of the spectrum's variance that the noise's shape does not explain, in relation to the
// mean energy of late.
void SpeechPresence::UpdateDifference(const NsSpectrum& spectrum, const uint32_t* noise) {
  constexpr int32_t kShift = 5;  // leaves 26 bits, whose products add up in 64
  int64_t sum = 0, noise_sum = 0, squares = 0, noise_squares = 0, products = 0;
  for (int32_t i = 0; i < spectrum.bins; ++i) {
    const int64_t magnitude = spectrum.magnitude[i] >> kShift;
    const int64_t shape = noise[i] >> kShift;
    sum += magnitude;
    noise_sum += shape;
    squares += magnitude * magnitude;
    noise_squares += shape * shape;
    products += magnitude * shape;
  }
  const double bins = spectrum.bins;
  const double mean = static_cast<double>(sum) / bins;
  const double noise_mean = static_cast<double>(noise_sum) / bins;
  const double energy = static_cast<double>(squares) / bins;
  const double covariance = static_cast<double>(products) / bins - mean * noise_mean;
  const double noise_variance = static_cast<double>(noise_squares) / bins - noise_mean * noise_mean;
  double unexplained = energy - mean * mean;
  if (noise_variance >= 1) unexplained -= covariance * covariance / noise_variance;

  energy_blocks_ = std::min(energy_blocks_ + 1, kUpdatePeriod);
  mean_energy_ += (energy - mean_energy_) / energy_blocks_;
  const double difference = std::clamp(unexplained / (mean_energy_ + 1), 0.0, 100.0);
  const int64_t change = FloatToInt32(kDifferenceOne * difference) - difference_;
  difference_ += static_cast<int32_t>((change * kDifferenceSmoothing) >> 8);
}

void SpeechPresence::CountFeatures() {
  Count(likelihood_histogram_, int64_t{likelihood_} * 10 / likelihood_one_);
  Count(flatness_histogram_, flatness_ * 20 / kFlatnessOne);
  Count(difference_histogram_, int64_t{difference_} * 10 / kDifferenceOne);
  if (++counted_blocks_ < kUpdatePeriod) return;
  counted_blocks_ = 0;
  SetThresholds();
  std::fill_n(likelihood_histogram_, kHistogramBins, uint16_t{0});
  std::fill_n(flatness_histogram_, kHistogramBins, uint16_t{0});
  std::fill_n(difference_histogram_, kHistogramBins, uint16_t{0});
}

void SpeechPresence::SetThresholds() {
  int64_t sum = 0, blocks = 0;
  for (int32_t i = 0; i < kHistogramBins; ++i) {
    sum += int64_t{likelihood_histogram_[i]} * (2 * i + 1);
    blocks += likelihood_histogram_[i];
  }
  const int64_t mean = blocks > 0 ? sum * likelihood_one_ / (20 * blocks) : likelihood_one_;
  likelihood_threshold_ =
      static_cast<int32_t>(std::clamp<int64_t>(mean, (likelihood_one_ + 4) / 5, likelihood_one_));

  const Peak flatness = FindPeak(flatness_histogram_, kHistogramBins);
  const Peak difference = FindPeak(difference_histogram_, kHistogramBins);
  const bool use_flatness = flatness.blocks >= kClearPeak && flatness.position >= kFlatNoise;
  const bool use_difference = difference.blocks >= kClearPeak;
  if (use_flatness) flatness_threshold_ = std::clamp(flatness.position * 922, 4096, 38912);
  if (use_difference) difference_threshold_ = std::clamp(difference.position * 6, 16, 100);
  likelihood_weight_ = kAllWeights / (1 + use_flatness + use_difference);
  flatness_weight_ = use_flatness ? likelihood_weight_ : 0;
  difference_weight_ = use_difference ? likelihood_weight_ : 0;
}

int32_t SpeechPresence::Indicator() const {
  const int32_t sum =
      likelihood_weight_ * Judge(int64_t{likelihood_} - likelihood_threshold_, likelihood_one_) +
      flatness_weight_ * Judge(flatness_threshold_ - flatness_, kFlatnessOne) +
      difference_weight_ * Judge(difference_ - difference_threshold_ * 256, kDifferenceOne);
  return sum / kAllWeights;
}

}  // namespace OrvanRTC
