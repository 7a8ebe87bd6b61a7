#include "modules/audio_processing/agc/histogram.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr double kLogDomainScale = 5.81954605750359;
constexpr double kLogDomainOffset = 2.57752062648587;
constexpr int32_t kLowProbability = 204;  // Q10
constexpr int32_t kTransientWidthThreshold = 7;

double BinCentre(int bin) { return std::exp(bin / kLogDomainScale - kLogDomainOffset); }

const std::array<double, 77> kBinCentres = [] {
  std::array<double, 77> centres;
  for (int bin = 0; bin < 77; ++bin) centres[bin] = BinCentre(bin);
  return centres;
}();

int32_t BinOf(double rms) {
  const int32_t last = static_cast<int32_t>(kBinCentres.size()) - 1;
  if (!(rms > kBinCentres[0])) return 0;
  if (rms >= kBinCentres[last]) return last;
  const double position = (std::log(rms) + kLogDomainOffset) * kLogDomainScale;
  const int32_t below = std::clamp(static_cast<int32_t>(position), 0, last - 1);
  return below + (rms > 0.5 * (kBinCentres[below] + kBinCentres[below + 1]));
}

}  // namespace

void Histogram::Update(double rms, double activity_probability) {
  const int32_t bin = BinOf(rms);
  int32_t probability = FloatToInt32(activity_probability * 1024);
  if (len_circular_buffer_ > 0) {
    if (buffer_is_full_) RemoveOldestEntry();
    if (probability <= kLowProbability) {
      probability = 0;
      if (len_high_activity_ <= kTransientWidthThreshold) RemoveTransient();
      len_high_activity_ = 0;
    } else if (len_high_activity_ <= kTransientWidthThreshold) {
      ++len_high_activity_;
    }
    probabilities_[buffer_index_] = probability;
    bins_[buffer_index_] = bin;
    if (++buffer_index_ >= len_circular_buffer_) {
      buffer_index_ = 0;
      buffer_is_full_ = true;
    }
  }
  if (num_updates_ < INT32_MAX) ++num_updates_;
  bin_counts_[bin] += probability;
  audio_content_ += probability;
}

void Histogram::RemoveOldestEntry() {
  bin_counts_[bins_[buffer_index_]] -= probabilities_[buffer_index_];
  audio_content_ -= probabilities_[buffer_index_];
  probabilities_[buffer_index_] = 0;
}

// A few loud moments between quiet ones were no speech.
void Histogram::RemoveTransient() {
  int32_t index = buffer_index_;
  for (; len_high_activity_ > 0; --len_high_activity_) {
    index = index > 0 ? index - 1 : len_circular_buffer_ - 1;
    bin_counts_[bins_[index]] -= probabilities_[index];
    audio_content_ -= probabilities_[index];
    probabilities_[index] = 0;
  }
}

void Histogram::Reset() {
  std::fill(std::begin(bin_counts_), std::end(bin_counts_), 0);
  audio_content_ = 0;
  num_updates_ = 0;
  buffer_index_ = 0;
  buffer_is_full_ = false;
  len_high_activity_ = 0;
}

double Histogram::CurrentRms() const {
  if (audio_content_ <= 0) return kBinCentres[0];
  double sum = 0;
  for (int bin = 0; bin < kNumBins; ++bin) {
    sum += static_cast<double>(bin_counts_[bin]) * kBinCentres[bin];
  }
  return sum / static_cast<double>(audio_content_);
}

double Histogram::AudioContent() const { return static_cast<double>(audio_content_) / 1024; }

}  // namespace OrvanRTC
