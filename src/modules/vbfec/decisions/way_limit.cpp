#include "modules/vbfec/decisions/way_limit.h"

#include <algorithm>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr double kFree = 1000;  // above it the way counts as free
constexpr double kLeast = 20;   // the voice needs more than half of the narrowest ways
constexpr double kLeastInDoubt = 25;
constexpr double kShareOfWidth = 0.9;
constexpr double kFallInOtherQueue = 0.4;  // each second

// Rises by this share each second, and faster the longer the way is not full again.
struct Rise {
  double slowest;
  double growth;
};
constexpr Rise kRise = {0.1, 0.15};
constexpr Rise kRiseOnNarrow = {0.05, 0.15};
constexpr double kFastestRise = 1;
constexpr double kFirstRise = 1.1;   // as long as the way has never been full: threefold
constexpr double kClearRise = 1.25;  // single reports come early by chance
constexpr double kSameTop = 1.4;     // two limits at which the way was full differ by less
constexpr double kNearTop = 0.75;    // of that limit: from here on it rises slowly

// How long a full way is taken for as wide as then.
constexpr int64_t kNarrowForMs = 8000;
constexpr int64_t kUsuallyNarrowForMs = 30000;
constexpr double kSameWidth = 1.25;  // two widths differ by less
constexpr int64_t kAgainMs = 3000;   // later it is another time that the way is full

}  // namespace

void WayLimit::Begin(double pace) { kbps_ = std::max(pace, kLeast); }

void WayLimit::BeginInDoubt(double kbps, double pace) {
  Begin(kbps);
  fall_ = long_fall_ = {.from = pace};
}

void WayLimit::Lower(double kbps, int64_t now_ms) {
  for (Fall* const fall : {&fall_, &long_fall_}) {
    if (fall->from == 0) *fall = {.from = kbps_ > 0 ? kbps_ : kFree};
  }
  kbps_ = lowest_ = std::max(kbps, kLeast);
  calm_since_ms_ = now_ms;
}

void WayLimit::LowerInDoubt(double kbps, int64_t now_ms) {
  Lower(std::max(kbps, std::min(kbps_, kLeastInDoubt)), now_ms);
}

void WayLimit::ForgetFall() { fall_ = long_fall_ = {}; }

bool WayLimit::MayBeWider(int64_t now_ms) const {
  return now_ms - calm_since_ms_ > (is_usual_ ? kUsuallyNarrowForMs : kNarrowForMs);
}

void WayLimit::OnFull(double kbps, int64_t now_ms) {
  kbps = std::max(kbps, kLeast);  // a receiver may say anything
  const bool is_same = std::max(kbps, full_kbps_) < kSameWidth * std::min(kbps, full_kbps_);
  if (!is_same || now_ms - calm_since_ms_ > kAgainMs) is_usual_ = is_same;
  const double limit = kShareOfWidth * kbps;
  if (kbps_ > kbps) {
    // Twice in a row: one such end may come from a change of the way, or from jitter.
    const double before = std::exchange(last_top_, kbps_);
    usual_top_ = std::max(kbps_, before) < kSameTop * std::min(kbps_, before) ? kbps_ : 0;
  }
  Lower(kbps_ > 0 ? std::min(kbps_, limit) : limit, now_ms);  // a queue is no reason to send more
  was_full_ = true;
  full_kbps_ = kbps;
}

void WayLimit::OnOverflow(int64_t now_ms) {
  LowerInDoubt((IsNarrow() ? kbps_ : kNarrowWay) / 2, now_ms);
  was_full_ = true;
}

void WayLimit::OnOtherQueue(double seconds, int64_t now_ms) {
  LowerInDoubt(kbps_ * (1 - kFallInOtherQueue * seconds), now_ms);
}

void WayLimit::Resume(bool after_pause) {
  const Fall& fall = after_pause ? long_fall_ : fall_;
  if (!fall.lost) kbps_ = std::max(kbps_, fall.from);
  ForgetFall();
}

void WayLimit::OnCalm(const Calm& calm, int64_t now_ms) {
  if (kbps_ == 0) return;
  fall_ = {};
  if (kbps_ >= kClearRise * lowest_) long_fall_ = {};
  double rise = kFirstRise;
  if (was_full_) {
    const bool is_careful = IsNarrow() && !calm.shows_width && !calm.passes_at_once;
    // The way is probably full there again, which takes a while to show.
    const bool is_near_top = kbps_ > kNearTop * usual_top_ && kbps_ < usual_top_;
    if (is_careful && is_near_top) calm_since_ms_ = now_ms;
    if (!calm.passes_at_once) {
      const Rise& slow = is_careful ? kRiseOnNarrow : kRise;
      const double calm_s = static_cast<double>(now_ms - calm_since_ms_) / 1000;
      rise = std::min(slow.slowest + slow.growth * calm_s, kFastestRise);
    }
    // Small pictures don't show that the way carries more, least of all a narrow one.
    rise *= std::clamp(5 * calm.used - (is_careful ? 2 : 1), 0.0, 1.0);
  }
  kbps_ *= 1 + rise * calm.seconds;
  if (kbps_ > kFree) kbps_ = 0;
  was_full_ = was_full_ && kbps_ > 0;
}

}  // namespace OrvanRTC
