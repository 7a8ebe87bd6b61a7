// What the way to a remote user carries, read from how long the reports on single pictures take,
// and from the queue that the user sees. Reports that are missing change nothing here, nor do those
// that wait on the way back.
//
// Here each report is judged: late or not, and why. WidthTrials knows how wide a full way is,
// WayLength how long an empty one takes, and WayLimit what may leave.
#ifndef MODULES_VBFEC_DECISIONS_WAY_METER_H_
#define MODULES_VBFEC_DECISIONS_WAY_METER_H_

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "modules/vbfec/decisions/sent_picture.h"
#include "modules/vbfec/decisions/way_length.h"
#include "modules/vbfec/decisions/way_limit.h"
#include "modules/vbfec/decisions/way_width.h"
#include "modules/vbfec/decisions/width_trials.h"

namespace OrvanRTC {

// What one way, or the best of several, allows.
struct WayState {
  int32_t limit_kbps = 0;   // of the pictures' packets; 0: none has shown
  bool is_overdue = false;  // the next report, as it is when the way has become full
  int64_t drained_ms = 0;   // the time when what waits on the way will have passed
  int32_t width_kbps = 0;   // at which pictures have passed; 0: not known
  int32_t first_kbps = 0;   // at which the first one came, though not all of it; 0: not known
};

// Times in ms, rates in kbit/s; without a lock of its own.
class WayMeter {
 public:
  void OnSent(const SentPicture& picture);
  // On all pictures before `end`, of which `is_good` knows those that arrived.
  template <typename IsGood>
  void OnReported(uint32_t end, const IsGood& is_good, int64_t now_ms) {
    lost_before_ = false;
    for (; count_ > 0 && pictures_[oldest_].number < end; DropOldest()) {
      const SentPicture& picture = pictures_[oldest_];
      const bool good = is_good(picture.number);
      // The next report may still call it good, and the first one says most.
      if (!good && !length_.IsKnown() && picture.number + 1 == end) break;
      if (!is_full_) lost_share_ += ((good ? 0 : 1) - lost_share_) / 16;
      lost_before_ |= !good;
      trials_.OnPicture(picture);
      if (!good) {
        limit_.OnLost();
        if (picture.IsLong()) width_.OnLongLost();
      } else if (picture.number + 1 == end) {
        OnArrived(picture, now_ms);  // the others may only be there as the last report was lost
      }
    }
  }

  // So many of the packets got lost in the last second, and so much came.
  void OnLoss(double share, int32_t kbps, int64_t now_ms);
  // So much of a queue the receiver sees, who sees this direction alone.
  void OnQueue(int64_t queue_ms, int64_t now_ms);
  // The receiver sees a queue grow, out of which so much comes.
  void OnGrowingQueue(int32_t kbps, int64_t grown_ms, int64_t now_ms);
  WayState State(int64_t now_ms) const;
  bool WasFull() const { return limit_.WasFull(); }  // the limit comes from that

 private:
  static constexpr size_t kMostPictures = 64;  // further ones push out the oldest

  // How much reports scatter without a queue.
  class Jitter {
   public:
    void Begin(int64_t took_ms) { last_took_ms_ = took_ms; }
    void Add(int64_t took_ms, bool after_loss);
    double Ms() const { return mean_ms_; }  // by which one comes sooner, on average
    double DeviationMs() const;
    bool IsLarge() const;  // then a late report says nothing

   private:
    double variance_ = 0;  // from one to the next: a queue changes slowly, jitter doesn't
    double mean_ms_ = 0;
    int steps_ = 0;
    int64_t last_took_ms_ = 0;
  };

  void DropOldest();
  bool WaitsBack(int64_t now_ms) const { return now_ms < back_until_ms_; }
  int64_t LateMs(int64_t now_ms) const;  // the last report, for a queue on the way there
  bool IsOverdue(int64_t now_ms) const;
  void OnArrived(const SentPicture& picture, int64_t now_ms);
  WayLength::Finding Measure(const SentPicture& picture, int64_t took_ms, int64_t now_ms);
  void UpdateAverages(const SentPicture& picture, double elapsed_ms);
  void Judge(const SentPicture& picture, double elapsed_ms, int64_t now_ms);
  void Begin(const SentPicture& picture, int64_t now_ms);
  void OnOldQueue(const SentPicture& picture, int64_t now_ms);
  void HoldWhileLater(int64_t later_ms, int64_t now_ms);
  void TryLess(double lost, int32_t kbps, int64_t now_ms);
  void AskForLength(WayLength::Finding finding, int64_t now_ms);
  void OnNoWidth(const SentPicture& picture, double elapsed_ms, int64_t now_ms);
  void SetFull(double kbps, double free_ms, size_t passed, int64_t now_ms);
  bool PassesAtOnce() const;
  bool IsOwnPace(int32_t kbps, int64_t now_ms) const;
  double KbpsUnderWay(int64_t now_ms) const;

  std::array<SentPicture, kMostPictures> pictures_ = {};  // under way, a ring
  size_t oldest_ = 0;
  size_t count_ = 0;

  WidthTrials trials_;
  WayLength length_;
  WayLimit limit_;
  WayWidth width_;
  Jitter jitter_;

  // Until the next one tells whether it had filled a queue: then it has shown the width.
  struct FirstPicture {
    double bits = 0;         // that completed it; 0: there is no doubt
    int64_t elapsed_ms = 0;  // from its start until the report
  };
  FirstPicture first_in_doubt_;

  // The last report.
  int64_t last_took_ms_ = 0;  // since the picture had left
  int64_t last_report_ms_ = 0;
  bool is_late_ = false;  // for certain
  bool is_full_ = false;  // as a width explains
  bool lost_before_ = false;
  // Averages of the last few.
  double late_ms_ = 0;
  double passed_ms_ = 0, passed_bits_ = 0;  // from one to the next
  double lost_share_ = 0;                   // of the pictures, while the way wasn't full

  // For a second less leaves, to see whether less gets lost.
  struct LossTrial {
    double kbps = 0;  // 0: there is none
    double lost = 0;  // share of the packets before
    int64_t from_ms = 0;
    double sent_bits = 0;  // since then
  };
  LossTrial loss_trial_;
  bool may_try_ = false;        // since the last trial there was a second without losses
  int64_t lossy_since_ms_ = 0;  // 0: little gets lost

  int32_t first_kbps_ = 0;     // as the receiver told before any picture arrived
  int64_t wide_took_ms_ = 0;   // the least, when the way last seemed wide; 0: never
  int64_t latest_ms_ = 0;      // of the reports since the receiver last told of a queue
  int64_t back_until_ms_ = 0;  // until then they wait on the way back
  int64_t still_ms_ = 0;       // until then the way stood still, and held up what had left
  int64_t drained_ms_ = 0;     // until then pictures wait for a queue
  int64_t held_ms_ = 0;        // and for what comes after a first late report
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WAY_METER_H_
