// What the way to a remote user carries, read from how long the reports on single pictures take.
// They show a full way long before the user's next figures on the network do.
//
// While a way is full, reports come one picture's transmission apart, and later than over a free
// one. Jitter and a longer way make reports late, too, but there it doesn't help to send less.
#ifndef MODULES_VBFEC_DECISIONS_WAY_METER_H_
#define MODULES_VBFEC_DECISIONS_WAY_METER_H_

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>

#include "modules/vbfec/decisions/way_width.h"

namespace OrvanRTC {

// One picture as it leaves. Times in ms.
struct SentPicture {
  uint32_t number = 0;
  size_t bytes = 0;         // of all packets
  size_t needed_bytes = 0;  // of those that complete it
  int64_t start_ms = 0;     // the first packet leaves
  int64_t left_ms = 0;      // what completes it has left
};

constexpr size_t kLongPicture = 40000;  // bytes; more than a queue has room for

// What one way, or the best of several, allows.
struct WayState {
  int32_t limit_kbps = 0;   // of the pictures' packets; 0: none has shown
  bool is_overdue = false;  // the next report, as it is when the way has become full
  int64_t drained_ms = 0;   // the time when what waits on the way will have passed
  int32_t width_kbps = 0;   // at which pictures have passed; 0: not known
};

// Times in ms, rates in kbit/s; without a lock of its own.
class WayMeter {
 public:
  void OnSent(const SentPicture& picture);
  // On all pictures before `end`, of which `is_good` knows those that arrived.
  template <typename IsGood>
  void OnReported(uint32_t end, const IsGood& is_good, int64_t now_ms) {
    for (; count_ > 0 && pictures_[oldest_].number < end; DropOldest()) {
      const SentPicture& picture = pictures_[oldest_];
      const bool good = is_good(picture.number);
      // The next report may still call it good, and the first one says most.
      if (!good && took_.IsEmpty() && picture.number + 1 == end) break;
      if (!was_late_) lost_share_ += ((good ? 0 : 1) - lost_share_) / 16;
      if (good) {
        OnArrived(picture, picture.number + 1 == end, now_ms);
      } else if (picture.bytes > kLongPicture) {
        width_.OnLongLost();
      }
    }
  }

  WayState State(int64_t now_ms) const;
  bool WasFull() const { return was_full_; }  // the limit comes from that

 private:
  static constexpr size_t kMostPictures = 64;  // further ones push out the oldest

  // The least and the most of the last 5 to 10 s.
  class Range {
   public:
    void Add(int64_t value, int64_t now_ms);
    bool IsEmpty() const { return since_ms_ < 0; }
    int64_t Least() const { return std::min(now_.least, before_.least); }
    int64_t Most() const { return std::max(now_.most, before_.most); }

   private:
    struct Part {
      int64_t least = std::numeric_limits<int64_t>::max();
      int64_t most = std::numeric_limits<int64_t>::min();
    };
    Part now_, before_;
    int64_t since_ms_ = -1;
  };

  // Since reports began to be late.
  struct Late {
    int reports = 0;          // since the last judgement
    double all_ms = 0;        // that their pictures took to pass
    double bits = 0, ms = 0;  // of the last one
    double width = 0;         // the most that two in a row showed
    int cuts = 0;
    int64_t cut_ms = 0;  // of the last cut; 0: none
    int64_t cut_queue_ms = 0;
    double limit_before = 0;
  };

  void DropOldest();
  bool IsOverdue(int64_t now_ms) const;
  void OnArrived(const SentPicture& picture, bool newest, int64_t now_ms);
  void FollowJumps(int64_t queued_ms, double elapsed_ms, int64_t now_ms);
  void OnInTime(bool shows_limit, double elapsed_ms, int64_t now_ms);
  void OnLate(double bits, double ms, int64_t queued_ms, int64_t now_ms);
  void Judge(int64_t queued_ms, int64_t now_ms);

  std::array<SentPicture, kMostPictures> pictures_ = {};  // under way, a ring
  size_t oldest_ = 0;
  size_t count_ = 0;

  WayWidth width_;
  Range took_;  // from the picture's end to the report
  double smooth_took_ = 0;
  Range smooth_range_;  // of the line above
  int64_t last_report_ms_ = 0;
  double limit_ = 0;  // 0: none
  bool was_full_ = false;
  int64_t calm_since_ms_ = 0;
  int64_t drained_ms_ = 0;
  Late late_;
  std::optional<double> limit_before_overdue_;
  bool was_late_ = false;
  int64_t last_queued_ms_ = 0;
  int64_t jumped_ms_ = 0;   // when that grew by more than a queue does
  double joint_share_ = 0;  // of the pictures, those that came together with a late one before them
  bool has_jitter_ = false;
  int64_t jitter_until_ms_ = 0;  // at least
  double lost_share_ = 0;        // of the pictures, while the way wasn't full
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WAY_METER_H_
