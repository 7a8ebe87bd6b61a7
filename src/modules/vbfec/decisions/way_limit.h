// How much may leave on a way: less as soon as it is full, then slowly more until it is full again.
#ifndef MODULES_VBFEC_DECISIONS_WAY_LIMIT_H_
#define MODULES_VBFEC_DECISIONS_WAY_LIMIT_H_

#include <cstdint>

namespace OrvanRTC {

constexpr double kNarrowWay = 150;  // kbit/s; below it the voice needs much of the way

// Times in ms, rates in kbit/s; without a lock of its own.
class WayLimit {
 public:
  double Kbps() const { return kbps_; }  // 0: none has shown
  bool IsNarrow() const { return kbps_ > 0 && kbps_ < kNarrowWay; }
  bool WasFull() const { return was_full_; }      // the limit comes from that
  double FullKbps() const { return full_kbps_; }  // how wide it was then; 0: not known
  // It hasn't been full for so long that others may have filled it then.
  bool MayBeWider(int64_t now_ms) const;

  // The first picture came through at that pace.
  void Begin(double pace);
  // It took so long that it may have found a queue. If not, Resume goes on with its pace.
  void BeginInDoubt(double kbps, double pace);

  // The way is full, and so wide.
  void OnFull(double kbps, int64_t now_ms);
  // It is full, and what doesn't fit gets lost.
  void OnOverflow(int64_t now_ms);
  // There is a queue that no width explains: the other side's pictures are in it, too.
  void OnOtherQueue(double seconds, int64_t now_ms);

  // A picture got lost. Where that happens the way is full, whatever else it may be.
  void OnLost() {
    fall_.lost = true;
    long_fall_.lost = true;
  }
  // The way had become longer, and wasn't full: so much as before the fall may leave. When a pause
  // has shown it, also what single early reports have interrupted counts as one fall.
  void Resume(bool after_pause);
  // What left before the fall is too long ago to try it again.
  void ForgetFall();

  struct Calm {
    double seconds = 0;           // since the last report
    double used = 1;              // of the limit, by the pictures
    bool passes_at_once = false;  // even a short queue would have shown
    bool shows_width = false;     // small pictures tell as much as large ones
  };
  // The newest report shows no queue.
  void OnCalm(const Calm& calm, int64_t now_ms);
  // Less than half of what left before the fall. A queue of ours would go.
  bool HasHalved() const { return 2 * kbps_ < long_fall_.from; }

 private:
  void Lower(double kbps, int64_t now_ms);
  void LowerInDoubt(double kbps, int64_t now_ms);  // no width tells how far; it may be jitter

  double kbps_ = 0;
  bool was_full_ = false;
  double full_kbps_ = 0;
  bool is_usual_ = false;  // also the time before it was about as wide
  int64_t calm_since_ms_ = 0;
  struct Fall {
    double from = 0;  // kbit/s; 0: it hasn't fallen
    bool lost = false;
  };
  Fall fall_;       // since the last report that was calm
  Fall long_fall_;  // since the limit last rose clearly
  double lowest_ = 0;
  double last_top_ = 0;   // to which the limit had risen when the way was last full
  double usual_top_ = 0;  // the same, if also the time before; 0: no
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WAY_LIMIT_H_
