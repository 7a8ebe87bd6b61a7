/*
 * Tells a way that has become longer from a queue on it, by comparing how long pictures take with
 * the least time known. OnReport first updates the windows of recent times and the test for
 * steadiness, then answers an open question or judges the way anew, and adopts a longer time
 * through BecomeLonger. StaysLonger reaches its answer separately, from the quickest pictures of
 * successive spans.
 */
#include "modules/vbfec/decisions/way_length.h"

#include <cstdlib>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr int64_t kPartMs = 5000;
constexpr double kLongerMs = 40;
constexpr int kFewestReports = 4;  // that tell it
constexpr int64_t kMostMs = 800;   // beyond the least

// While much less leaves.
constexpr int64_t kDrainsMs = 400;  // what left before
constexpr int64_t kQuickestOfMs = 600;

// As long as before.
constexpr int64_t kSameMs = 25;
constexpr int64_t kSamePercent = 30;  // of what is to be explained

// Pictures differ in size, so that a queue does, too.
constexpr double kSteadyMs = 12;
constexpr double kMostSteadyMs = 22;  // with jitter
constexpr int kSteadyReports = 8;
constexpr int64_t kRareMs = 250;  // few pictures leave no queue that changes

constexpr int64_t kInDoubtMs = 2000;
constexpr double kSomeLoss = 0.05;

}  // namespace

int64_t WayLength::UsualMs() const {
  return std::min(std::max(now_.most, before_.most), RecentLeastMs() + kMostMs);
}

void WayLength::Remember(int64_t took_ms, int64_t now_ms) {
  if (!IsKnown()) {
    least_ms_ = took_ms;
    since_ms_ = now_ms;
  }
  const bool forgets = now_ms - since_ms_ > kPartMs;
  if (forgets) {
    before_ = std::exchange(now_, {});
    since_ms_ = now_ms;
  }
  now_.least = std::min(now_.least, took_ms);
  now_.most = std::max(now_.most, took_ms);
  ++now_.reports;
  // While a large picture leaves slowly hardly any others come.
  const bool are_enough = now_.reports + before_.reports >= kFewestReports;
  // Only a report that starts a new window can set this; the next one within the window clears it.
  seems_longer_ = forgets && are_enough && question_.took_ms == 0 &&
                  static_cast<double>(RecentLeastMs() - least_ms_) > kLongerMs;
}

void WayLength::OnLoss(double share) { loses_some_ = share > kSomeLoss; }

// A full queue looks the same, but loses packets, and goes when pictures wait for it.
bool WayLength::IsSteady(const Report& report, int64_t now_ms) {
  const bool is_rare = now_ms - std::exchange(last_report_ms_, now_ms) > kRareMs;
  // A jitter of 2 allows 18 ms around the running mean; from about 3.3 on the limit stays at 22.
  const double most_ms = std::min(kSteadyMs + 3 * report.jitter_ms, kMostSteadyMs);
  const double change_ms = static_cast<double>(report.took_ms) - steady_ms_;
  if (loses_some_ || report.may_have_waited || is_rare || std::abs(change_ms) > most_ms) {
    steady_ms_ = static_cast<double>(report.took_ms);
    steady_reports_ = 0;
  }
  ++steady_reports_;
  steady_ms_ += (static_cast<double>(report.took_ms) - steady_ms_) / steady_reports_;
  return steady_reports_ > kSteadyReports;
}

int64_t WayLength::SameMs(int64_t took_ms) const {
  // With a least of 50, a picture that took 200 may differ by 45 ms, one that took 100 by the
  // minimum of 25.
  return std::max(kSameMs, (took_ms - least_ms_) * kSamePercent / 100);
}

std::optional<int64_t> WayLength::StaysLonger(int64_t took_ms, int64_t now_ms) {
  Quickest& now = quickest_;
  if (now.from_ms == 0) now.from_ms = now_ms + kDrainsMs;
  if (now_ms < now.from_ms) return {};
  now.took_ms = now.took_ms == 0 ? took_ms : std::min(now.took_ms, took_ms);
  if (now_ms - now.from_ms < kQuickestOfMs) return {};
  // The finished span's quickest time becomes the next one's comparison. The first span has only 0
  // to compare with, so a longer way normally takes two that agree.
  const Quickest last = std::exchange(now, {now_ms, 0, now.took_ms});
  if (static_cast<double>(last.took_ms - least_ms_) < kLongerMs ||
      std::abs(last.took_ms - last.before_ms) > SameMs(last.took_ms)) {
    return {};
  }
  now = {now_ms + kPartMs, 0, 0};
  return last.took_ms;
}

void WayLength::BecomeLonger(int64_t took_ms, int64_t in_doubt_until_ms) {
  least_before_ms_ = std::exchange(least_ms_, took_ms);
  in_doubt_until_ms_ = in_doubt_until_ms;
  question_ = {};
}

WayLength::Finding WayLength::OnReport(const Report& report, int64_t now_ms) {
  const int64_t took_ms = report.took_ms;
  Remember(took_ms, now_ms);
  const auto late_ms = static_cast<double>(took_ms - least_ms_);
  // Needed on every report, even with a question open, because it also maintains the running mean
  // and the time of the last report.
  const bool is_steady = IsSteady(report, now_ms);
  if (question_.took_ms > 0 && report.start_ms >= question_.from_ms) {
    const int64_t asked_ms = std::exchange(question_, {}).took_ms;
    // With a least of 50 and 200 in question, 170 after the pause means a longer way, but 120
    // means that a queue has drained.
    if (asked_ms - took_ms < SameMs(asked_ms)) {
      BecomeLonger(std::min(took_ms, asked_ms), 0);
      return Finding::kPauseShowsLonger;
    }
    least_ms_ = std::min(least_ms_, took_ms);
    return Finding::kIsQueue;
  }
  if (is_steady && late_ms > kLongerMs) {
    if (report.may_fill_way) return question_.took_ms == 0 ? Finding::kMayBeLonger : Finding::kNone;
    BecomeLonger(took_ms, now_ms + kInDoubtMs);
    return Finding::kIsLonger;
  }
  least_ms_ = std::min(least_ms_, took_ms);
  // Loss soon after steadiness alone made the way longer points to a queue, so the earlier least
  // returns, once. A finding from a pause leaves the deadline at 0 and stands.
  if (!loses_some_ || now_ms > in_doubt_until_ms_) return Finding::kNone;
  in_doubt_until_ms_ = 0;
  least_ms_ = std::min(least_ms_, least_before_ms_);
  return Finding::kIsQueue;
}

}  // namespace OrvanRTC
