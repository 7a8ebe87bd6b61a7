// The way to one user of a call: narrow, long, lossy or shared with others, with a queue as home
// lines have it.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_HOME_LINE_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_HOME_LINE_H_

#include <algorithm>
#include <cstddef>
#include <map>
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
  double others_kbps = 0;      // that somebody else gets in the same queue, steadily
  double late_reports_ms = 0;  // up to this much later comes one report in ten
  bool stands_still = false;   // what comes waits until the next stretch; nothing is lost
  double queue_ms = 300;       // what would wait longer is lost
  bool keeps_order = false;    // a late packet holds up those behind it
  bool has_download = false;   // somebody else's, which takes what it gets
};

// Its window grows until it loses a packet, then halves.
class Download {
 public:
  // Up to now. send: answers when a packet that leaves at some time will have come, or -1.
  template <typename Send>
  void Run(double now_ms, double answer_ms, Send send) {
    const auto fill_window = [&](double at_ms) {
      while (static_cast<double>(answers_.size()) < window_) {
        const double come_ms = send(at_ms);
        answers_.emplace((come_ms < 0 ? at_ms + answer_ms : come_ms) + answer_ms, come_ms >= 0);
      }
    };
    if (answers_.empty()) fill_window(now_ms);
    while (!answers_.empty() && answers_.begin()->first <= now_ms) {
      const auto [at_ms, has_come] = *answers_.begin();
      answers_.erase(answers_.begin());
      if (has_come) {
        window_ += grows_fast_ ? 1 : 1 / window_;
      } else if (at_ms > halved_ms_) {
        window_ = std::max(window_ / 2, 2.0);
        halved_ms_ = at_ms + 2 * answer_ms;  // by then it shows
        grows_fast_ = false;
      }
      fill_window(at_ms);
    }
  }

 private:
  double window_ = 10;  // packets under way
  bool grows_fast_ = true;
  double halved_ms_ = 0;
  std::multimap<double, bool> answers_;  // by time: whether the packet has come
};

class HomeLine {
 public:
  HomeLine(std::vector<Stretch> stretches, unsigned seed)
      : stretches_(std::move(stretches)), random_(seed) {}

  // Arrival of what is sent now, in ms, or -1 if it gets lost.
  double Pass(size_t bytes, bool report, double now_ms) {
    const Stretch& stretch = Now(now_ms);
    constexpr size_t kOthersBytes = 1200;
    if (stretch.others_kbps == 0) others_ms_ = now_ms;
    for (; others_ms_ < now_ms; others_ms_ += 8 * kOthersBytes / stretch.others_kbps) {
      Queue(kOthersBytes, others_ms_);
    }
    if (stretch.has_download) {
      download_.Run(now_ms, stretch.delay_ms, [&](double at_ms) {
        const double left_ms = Queue(kOthersBytes, at_ms);
        return left_ms < 0 || Draw(100) < stretch.loss_percent ? -1 : left_ms + stretch.delay_ms;
      });
    } else {
      download_ = {};
    }
    const double left_ms = Queue(bytes, now_ms);
    const double loss = Draw(100), jitter_ms = Draw(stretch.jitter_ms);
    if (left_ms < 0 || loss < stretch.loss_percent) return -1;
    const double late_ms = report && stretch.late_reports_ms > 0 && Draw(10) < 1
                               ? stretch.late_reports_ms * (0.6 + Draw(0.4))
                               : 0;
    const double come_ms = left_ms + stretch.delay_ms + jitter_ms + late_ms;
    if (!stretch.keeps_order) return come_ms;
    return last_come_ms_ = std::max(last_come_ms_, come_ms);
  }

 private:
  const Stretch& Now(double now_ms) const {
    size_t i = 0;
    while (i + 1 < stretches_.size() && 1000 * stretches_[i + 1].from_s <= now_ms) ++i;
    return stretches_[i];
  }
  // When it has left, or -1.
  double Queue(size_t bytes, double now_ms) {
    constexpr double kHeaders = 28;
    const Stretch& stretch = Now(now_ms);
    free_ms_ = std::max(free_ms_, now_ms);
    if (stretch.stands_still) {
      free_ms_ = std::max(free_ms_, 1000 * (&stretch + 1)->from_s);
    } else if (free_ms_ - now_ms > stretch.queue_ms) {
      return -1;
    }
    return free_ms_ += 8 * (static_cast<double>(bytes) + kHeaders) / stretch.kbps;
  }
  double Draw(double most) { return std::uniform_real_distribution<>(0, 1)(random_) * most; }

  std::vector<Stretch> stretches_;
  std::minstd_rand random_;
  double free_ms_ = 0, others_ms_ = 0;
  Download download_;
  double last_come_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_HOME_LINE_H_
