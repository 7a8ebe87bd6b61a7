// What the way to a remote user carries, read from how long the reports on single pictures take,
// and from the queue that the user sees. Reports that are missing change nothing here, nor do those
// that wait on the way back.
//
// For each of some widths it plays through how long the pictures would have waited on such a way.
// The reports of a full way come as late as one of these says. Jitter, and a way that became
// longer, make them late, too, but no width explains when. A pause tells a longer way from a queue
// that stays.
#ifndef MODULES_VBFEC_DECISIONS_WAY_METER_H_
#define MODULES_VBFEC_DECISIONS_WAY_METER_H_

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>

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
constexpr double kNarrowWay = 150;      // kbit/s; below it the voice needs much of the way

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
  WayMeter();
  void OnSent(const SentPicture& picture);
  // On all pictures before `end`, of which `is_good` knows those that arrived.
  template <typename IsGood>
  void OnReported(uint32_t end, const IsGood& is_good, int64_t now_ms) {
    lost_before_ = false;
    for (; count_ > 0 && pictures_[oldest_].number < end; DropOldest()) {
      const SentPicture& picture = pictures_[oldest_];
      const bool good = is_good(picture.number);
      // The next report may still call it good, and the first one says most.
      if (!good && took_.IsEmpty() && picture.number + 1 == end) break;
      if (!is_full_) lost_share_ += ((good ? 0 : 1) - lost_share_) / 16;
      lost_before_ |= !good;
      spread_ms_ += (picture.left_ms - picture.start_ms - spread_ms_) / 4;
      PlayThrough(picture);
      if (!good) {
        if (picture.bytes > kLongPicture) width_.OnLongLost();
      } else if (picture.number + 1 == end) {
        OnArrived(picture, now_ms);  // the others may only be there as the last report was lost
      }
    }
  }

  // So much of a queue the receiver sees, who sees this direction alone.
  void OnQueue(int64_t queue_ms, int64_t now_ms);
  // The receiver sees a queue grow, out of which so much comes.
  void OnGrowingQueue(int32_t kbps, int64_t grown_ms, int64_t now_ms);
  WayState State(int64_t now_ms) const;
  bool WasFull() const { return was_full_; }  // the limit comes from that

 private:
  static constexpr size_t kMostPictures = 64;  // further ones push out the oldest

  // The least and the most of the last 5 to 10 s.
  class Range {
   public:
    // True when it has just forgotten the older half.
    bool Add(int64_t value, int64_t now_ms);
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

  // A way of some width that all pictures pass, too.
  struct Trial {
    double kbps = 0;       // 0: no picture waits
    double free_ms = 0;    // when the last one has passed
    double waited_ms = 0;  // the last one
    // Of the time until the reports without that wait, on average over the last dozen.
    double mean_ms = 0;
    double variance = 0;
  };

  bool IsNarrow() const;
  bool HasJitter() const;
  void DropOldest();
  bool IsOverdue(int64_t now_ms) const;
  void PlayThrough(const SentPicture& picture);
  void OnArrived(const SentPicture& picture, int64_t now_ms);
  void Begin(const SentPicture& picture, int64_t now_ms);
  void CheckLeast(const SentPicture& picture, int64_t took_ms, bool forgets, int64_t now_ms);
  void Compare(int64_t took_ms);
  bool IsLong(const SentPicture& picture, int64_t took_ms);
  void SetFull(double kbps, double free_ms, size_t first, int64_t now_ms);
  bool PassesAtOnce() const;
  void OnNotFull(double bits, double elapsed_ms, int64_t now_ms);

  std::array<SentPicture, kMostPictures> pictures_ = {};  // under way, a ring
  size_t oldest_ = 0;
  size_t count_ = 0;

  std::array<Trial, 23> trials_;  // the first one without a limit, the last one as good as free
  int compared_ = 0;              // reports with them, up to a dozen

  WayWidth width_;
  Range took_;             // from the picture's end to the report
  int64_t least_ms_ = 0;   // without a queue
  int64_t longer_ms_ = 0;  // the least of late, while a pause shows whether it is the way; 0: none
  int64_t last_took_ms_ = 0;
  int64_t wide_took_ms_ = 0;  // the least, when the way last seemed wide; 0: never
  int64_t last_report_ms_ = 0;
  double limit_ = 0;           // 0: none
  int64_t latest_ms_ = 0;      // of the reports since the receiver last told of a queue
  int64_t back_until_ms_ = 0;  // until then they wait on the way back
  int64_t spread_ms_ = 0;      // how long the last few pictures took to leave, on average
  double late_ms_ = 0;         // the last few reports, on average
  bool is_late_ = false;       // the last one, for certain
  int64_t held_ms_ = 0;        // until then pictures wait for what comes after it
  bool is_full_ = false;
  bool was_full_ = false;
  int32_t full_kbps_ = 0;  // how wide it was then
  int64_t calm_since_ms_ = 0;
  int64_t drained_ms_ = 0;
  // The first picture took long, and its pace would be the limit if the way itself is long.
  struct Doubt {
    double limit = 0;
    int64_t took_ms = 0;   // 0: no doubt
    int64_t asked_ms = 0;  // when the picture left whose report ends it; 0: not yet
  };
  Doubt doubt_;
  double step_variance_ = 0;  // from one report to the next: a queue changes slowly, jitter doesn't
  double jitter_ms_ = 0;      // by how much a report comes sooner than the one before, on average
  int steps_ = 0;
  double passed_ms_ = 0, passed_bits_ = 0;  // between reports, averages of the last few
  bool lost_before_ = false;                // a picture since the last report
  double lost_share_ = 0;                   // of the pictures, while the way wasn't full
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WAY_METER_H_
