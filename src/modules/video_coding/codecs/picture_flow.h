// Keeps pictures coming through when the way to the receivers is narrow, full or loses some, and
// leaves room for the voice: packets leave at the way's pace, the next picture waits for the last,
// and none is predicted from a lost one.
#ifndef MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_
#define MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_

#include <cstddef>
#include <cstdint>

#include "common_video/video_packet.h"
#include "modules/video_coding/codecs/receiver_feedback_set.h"

namespace OrvanRTC {

// Times in ms, rates in kbit/s.
class PictureFlow {
 public:
  // What was learnt of the way to receivers who have left. Packets may still be leaving.
  void Reset() {
    way_ = {};
    some_lost_ = any_confirmed_ = false;
    attempts_ = unconfirmed_keys_ = 0;
  }
  void BeginAnew() { unconfirmed_keys_ = 0; }
  // What still leaves is for nobody any more, so nothing waits for it.
  void OnEverybodyTakesSmallStream() { left_ms_ = 0; }
  void OnReports(const ReceiverFeedbackSet::Reports& reports);
  // Before each picture, after the reports.
  void Update(const WayState& way);

  bool MustWait(int64_t now_ms) const;
  // Whoever has just come may have it, too.
  bool IsKeyLeaving(int64_t now_ms) const { return last_is_key_ && now_ms < left_ms_; }
  int64_t LeftMs() const { return left_ms_; }  // the last picture; it may be later
  int64_t SmallKeyLeftMs() const { return small_key_left_ms_; }
  // Another key picture, as long as none is confirmed; each later than the one before.
  bool IsNextKeyDue(int64_t last_key_ms, int64_t timeout_ms, int64_t now_ms) const;

  // The encoder gets a part of the pace. The rest is for larger pictures and for the voice.
  int32_t LimitRate(int32_t kbps) const;
  int32_t LimitTotal(int32_t kbps) const;
  int32_t LimitKeyRate(int32_t kbps) const;
  // level: of the other pictures.
  int32_t KeyFecLevel(int32_t level) const;
  // How many pictures may follow each other before one is predicted from a confirmed one.
  int32_t LimitChain(int32_t length) const {
    return some_lost_ || was_too_large_ || way_.is_overdue ? 0 : length;
  }

  bool WasTooLarge() const { return was_too_large_; }

  // Of a coded picture, beside one that leaves room for the next; 0 on a way without a limit.
  double RelativeSize(size_t bytes, double interval_ms) const;
  bool IsOverdue() const { return way_.is_overdue; }

  // Once it is coded, and its protection known; before its packets leave.
  PacketPlan OnPicture(uint32_t number, bool key_frame, size_t bytes, int64_t now_ms,
                       ReceiverFeedbackSet* receivers);
  // Of a small stream with the numbers of this one, as its receivers report on both.
  void OnSmallKey(const PacketPlan& plan, int64_t now_ms);

 private:
  // When pictures last came through, and it may be again.
  bool WasWide() const { return any_confirmed_ && way_.limit_kbps == 0; }
  // As somebody reported. Silence may come from a narrow way; this doesn't.
  bool IsFirstLost() const { return !any_confirmed_ && some_lost_; }
  // For a narrow way, as its receiver told. The next one hasn't left yet.
  bool WasFirstTooFast() const;
  int32_t Pace() const;
  int32_t KeyPace() const;

  WayState way_;
  bool some_lost_ = false;  // of the pictures in the last reports
  bool any_confirmed_ = false;
  int32_t attempts_ = 0;  // pictures sent although reports were overdue; each is slower
  int32_t unconfirmed_keys_ = 0;
  bool last_key_is_large_ = false;
  bool was_too_large_ = false;  // the last picture, so it didn't leave
  uint32_t last_number_ = 0;    // of the last one that did
  bool last_is_key_ = false;
  int64_t left_ms_ = 0;            // when the last packet will have left
  int64_t small_key_left_ms_ = 0;  // and that of the small stream's key picture
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_
