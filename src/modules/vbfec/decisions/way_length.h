// How long reports take while nothing waits on the way. When they take longer than they did, either
// the way has become longer or there is a queue. A queue changes with what leaves, and goes in a
// pause; what neither changes is the way itself.
#ifndef MODULES_VBFEC_DECISIONS_WAY_LENGTH_H_
#define MODULES_VBFEC_DECISIONS_WAY_LENGTH_H_

#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>

namespace OrvanRTC {

// All in ms; without a lock of its own.
class WayLength {
 public:
  bool IsKnown() const { return since_ms_ >= 0; }
  int64_t LeastMs() const { return least_ms_; }
  // As long as reports have taken of late, but for single ones that took very long.
  int64_t UsualMs() const;

  enum class Finding {
    kNone,
    kMayBeLonger,       // or there is a queue: a pause is to show it
    kIsLonger,          // what looked like a queue was the way
    kPauseShowsLonger,  // the same, for certain
    kIsQueue,           // what looked like the way is a queue
  };
  struct Report {
    int64_t start_ms = 0;          // when the picture began to leave
    int64_t took_ms = 0;           // since it had left
    double jitter_ms = 0;          // by which reports come sooner than the one before, on average
    bool may_have_waited = false;  // for a queue that was there when it left
    bool may_fill_way = false;     // with single packets, whose queue is as steady as a longer way
  };
  Finding OnReport(const Report& report, int64_t now_ms);
  // The first report took longer than the way.
  void Shorten(int64_t least_ms) { least_ms_ = std::min(least_ms_, least_ms); }
  // So many of the packets in the last second. A full way loses some, a longer one none.
  void OnLoss(double share);

  // For some seconds even the quickest reports have taken longer. A pause is to show why.
  bool SeemsLonger() const { return seems_longer_; }
  // After each report while much less leaves than before. When they are as late all the same, it
  // answers how long they take: a pause is to show why, here, too.
  std::optional<int64_t> StaysLonger(int64_t took_ms, int64_t now_ms);
  void LeavesEnough() { quickest_ = {}; }
  // Reports take so long now. The first picture that leaves from then on tells why.
  void Ask(int64_t took_ms, int64_t from_ms) { question_ = {took_ms, from_ms}; }
  void AskAfterPause(int64_t from_ms) { Ask(RecentLeastMs(), from_ms); }

 private:
  int64_t RecentLeastMs() const { return std::min(now_.least, before_.least); }
  int64_t SameMs(int64_t took_ms) const;  // by which another report may differ and be as late
  void Remember(int64_t took_ms, int64_t now_ms);
  bool IsSteady(const Report& report, int64_t now_ms);
  void BecomeLonger(int64_t took_ms, int64_t in_doubt_until_ms);

  // The least and the most of up to 5 s.
  struct Range {
    int64_t least = std::numeric_limits<int64_t>::max();
    int64_t most = std::numeric_limits<int64_t>::min();
    int reports = 0;
  };
  Range now_, before_;
  int64_t since_ms_ = -1;  // of now_
  int64_t least_ms_ = 0;
  bool seems_longer_ = false;

  // While much less leaves.
  struct Quickest {
    int64_t from_ms = 0;    // of the present part; 0: there is none
    int64_t took_ms = 0;    // 0: none yet
    int64_t before_ms = 0;  // of the part before; 0: none
  };
  Quickest quickest_;

  struct Question {
    int64_t took_ms = 0;  // 0: none
    int64_t from_ms = 0;
  };
  Question question_;

  int64_t last_report_ms_ = 0;
  double steady_ms_ = 0;  // that the last reports took, on average
  int steady_reports_ = 0;

  int64_t least_before_ms_ = 0;    // when the way last became longer
  int64_t in_doubt_until_ms_ = 0;  // the next reports on losses show whether it has
  bool loses_some_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_WAY_LENGTH_H_
