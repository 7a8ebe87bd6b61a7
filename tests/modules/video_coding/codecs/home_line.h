// The way to one user of a call: narrow, long, lossy or shared with others, with a queue as home
// lines have it.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_HOME_LINE_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_HOME_LINE_H_

#include <algorithm>
#include <cstddef>
#include <random>
#include <utility>
#include <vector>

namespace OrvanRTC {

// How a way is until the next stretch of it begins.
struct Stretch {
  double from_s = 0;
  double kbps = 100000;
  double delay_ms = 20;
  double jitter_ms = 0;  // up to this much more, drawn for each packet
  double loss_percent = 0;
  double others_kbps = 0;        // that somebody else gets in the same queue, steadily
  bool others_want_all = false;  // and goes on to more until something gets lost
  double late_reports_ms = 0;    // up to this much later comes one report in ten
  bool stands_still = false;     // what comes waits until the next stretch; nothing is lost
};

class HomeLine {
 public:
  HomeLine(std::vector<Stretch> stretches, unsigned seed)
      : stretches_(std::move(stretches)), random_(seed) {}

  // Arrival of what is sent now, in ms, or -1: what would wait for more than 300 ms is lost.
  double Pass(size_t bytes, bool report, double now_ms) {
    const Stretch& stretch = Now(now_ms);
    constexpr size_t kOthersBytes = 1200;
    constexpr double kOthersQueueMs = 250;
    if (stretch.others_kbps == 0) others_ms_ = now_ms;
    if (stretch.others_want_all && more_kbps_ == 0) {  // since long before the call
      more_kbps_ = stretch.kbps / 2;
      free_ms_ = now_ms + kOthersQueueMs;
    }
    for (; others_ms_ < now_ms;
         others_ms_ += 8 * kOthersBytes / (stretch.others_kbps + more_kbps_)) {
      const bool is_lost = Queue(kOthersBytes, others_ms_) < 0;
      if (stretch.others_want_all) more_kbps_ = is_lost ? more_kbps_ / 2 : more_kbps_ + 1;
    }
    const double left_ms = Queue(bytes, now_ms);
    const double loss = Draw(100), jitter_ms = Draw(stretch.jitter_ms);
    if (left_ms < 0 || loss < stretch.loss_percent) return -1;
    const double late_ms = report && stretch.late_reports_ms > 0 && Draw(10) < 1
                               ? stretch.late_reports_ms * (0.6 + Draw(0.4))
                               : 0;
    return left_ms + stretch.delay_ms + jitter_ms + late_ms;
  }

 private:
  const Stretch& Now(double now_ms) const {
    size_t i = 0;
    while (i + 1 < stretches_.size() && 1000 * stretches_[i + 1].from_s <= now_ms) ++i;
    return stretches_[i];
  }
  // When it has left, or -1.
  double Queue(size_t bytes, double now_ms) {
    constexpr double kQueueMs = 300, kHeaders = 28;
    const Stretch& stretch = Now(now_ms);
    free_ms_ = std::max(free_ms_, now_ms);
    if (stretch.stands_still) {
      free_ms_ = std::max(free_ms_, 1000 * (&stretch + 1)->from_s);
    } else if (free_ms_ - now_ms > kQueueMs) {
      return -1;
    }
    return free_ms_ += 8 * (static_cast<double>(bytes) + kHeaders) / stretch.kbps;
  }
  double Draw(double most) { return std::uniform_real_distribution<>(0, 1)(random_) * most; }

  std::vector<Stretch> stretches_;
  std::minstd_rand random_;
  double free_ms_ = 0, others_ms_ = 0, more_kbps_ = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_HOME_LINE_H_
