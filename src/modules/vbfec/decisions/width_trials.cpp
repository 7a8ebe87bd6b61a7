/*
 * Plays each picture through a row of assumed widths and keeps, for each width, the mean and
 * variance of the report times less the wait it predicts. The width that leaves the least variance
 * explains the delays. A report must come before the next picture, since a trial remembers just
 * its last wait.
 */
#include "modules/vbfec/decisions/width_trials.h"

#include <algorithm>
#include <span>

namespace OrvanRTC {
namespace {

constexpr double kNarrowest = 25;       // kbit/s; jitter would pass for less
constexpr double kStep = 1.2;           // from each width to the next
constexpr double kLongestWaitMs = 400;  // ways don't hold more
constexpr int kMostReports = 12;
constexpr int kFewestReports = 4;
constexpr double kLeastQueueMs = 20;  // less is what the receiver's decoder and threads do
constexpr double kUnexplained = 0.5;  // of the variance, at most; jitter leaves more

}  // namespace

WidthTrials::WidthTrials() {
  double kbps = kNarrowest;
  for (Trial& way : std::span(trials_).subspan(1)) {
    way.kbps = kbps;
    kbps *= kStep;
  }
}

void WidthTrials::OnPicture(const SentPicture& picture) {
  const auto start_ms = static_cast<double>(picture.start_ms);
  const auto left_ms = static_cast<double>(picture.left_ms);
  for (Trial& way : std::span(trials_).subspan(1)) {
    // Bits divided by kbit/s give ms: at 25 kbit/s, 5000 needed bits that start at 0 pass at 200,
    // so a picture that left at 50 waited 150. The first trial is skipped, as its width is 0.
    const double passed_ms = std::max(way.free_ms, start_ms) + picture.NeededBits() / way.kbps;
    way.waited_ms = std::clamp(passed_ms - left_ms, 0.0, kLongestWaitMs);
    way.free_ms = left_ms + way.waited_ms + (picture.Bits() - picture.NeededBits()) / way.kbps;
  }
}

void WidthTrials::OnReport(int64_t took_ms) {
  reports_ = std::min(reports_ + 1, kMostReports);
  const double share = 1.0 / reports_;
  for (Trial& way : trials_) {
    const double change_ms = static_cast<double>(took_ms) - way.waited_ms - way.mean_ms;
    way.mean_ms += share * change_ms;
    // Reports of 100 and 140 without waits give shares 1 and 0.5, mean 120 and variance 0.5 * (0.5
    // * 40 * 40) = 400.
    way.variance = (1 - share) * (way.variance + share * change_ms * change_ms);
  }
}

std::optional<WidthTrials::Width> WidthTrials::Explanation() const {
  const double variance = trials_[0].variance;
  const Trial& best = *std::ranges::min_element(trials_, {}, &Trial::variance);
  // The unlimited trial has no wait, so it can't be the answer.
  const bool explains = best.waited_ms > kLeastQueueMs && &best != &trials_.back() &&
                        best.variance < kUnexplained * variance;
  if (reports_ < kFewestReports || variance < kLeastQueueMs * kLeastQueueMs || !explains) return {};
  return Width{best.kbps, best.free_ms};
}

}  // namespace OrvanRTC
