// Keeps pictures coming through when the way to the receivers is narrow, full or loses some, and
// leaves room for the voice: packets leave at the way's pace, the next picture waits for the last,
// and none is predicted from a lost one.
#ifndef MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_
#define MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "modules/video_coding/codecs/receiver_feedback_set.h"

namespace OrvanRTC {

// Times in ms, rates in kbit/s.
class PictureFlow {
 public:
  void BeginAnew() { unconfirmed_keys_ = 0; }
  void OnReports(const ReceiverFeedbackSet::Reports& reports) {
    if (reports.pictures > 0) some_lost_ = reports.good < reports.pictures;
    if (reports.good == 0) return;
    unconfirmed_keys_ = 0;
    any_confirmed_ = true;
  }
  // Before each picture, after the reports.
  void Update(const WayState& way) {
    way_ = way;
    if (!way.is_overdue) attempts_ = 0;
  }

  bool MustWait(int64_t now_ms) const {
    if (now_ms + kLeadMs < std::max(left_ms_, way_.drained_ms)) return true;
    // Not for ever: it may be the reports that do not come through.
    return way_.is_overdue && now_ms - left_ms_ < kLongestPauseMs;
  }
  // Whoever has just come may have it, too.
  bool IsKeyLeaving(int64_t now_ms) const { return last_is_key_ && now_ms < left_ms_; }
  // Another key picture, as long as none is confirmed; each later than the one before.
  bool IsNextKeyDue(int64_t last_key_ms, int64_t timeout_ms, int64_t now_ms) const {
    if (!any_confirmed_) timeout_ms = std::max(timeout_ms, kFirstKeyTimeoutMs);
    const int64_t wait_ms = timeout_ms << std::max(unconfirmed_keys_ - 1, 0);
    return now_ms - std::max(last_key_ms, left_ms_) >= std::min(wait_ms, kLongestKeyTimeoutMs);
  }

  // The encoder gets a part of the pace. The rest is for larger pictures and for the voice.
  int32_t LimitRate(int32_t kbps) const {
    return Pace() == 0 ? kbps : std::min(kbps, Pace() * 3 / 5);
  }
  int32_t LimitTotal(int32_t kbps) const { return Pace() == 0 ? kbps : std::min(kbps, Pace()); }
  int32_t LimitKeyRate(int32_t kbps) const {
    if (!any_confirmed_) kbps = std::min(kbps, kFirstKeyKbps);
    return KeyPace() == 0 ? kbps : std::min(kbps, KeyPace());
  }
  // How many pictures may follow each other before one is predicted from a confirmed one.
  int32_t LimitChain(int32_t length) const { return some_lost_ || way_.is_overdue ? 0 : length; }

  // Once it is coded, and its protection known; before its packets leave.
  PacketPlan OnPicture(uint32_t number, bool key_frame, size_t bytes, int64_t now_ms,
                       ReceiverFeedbackSet* receivers) {
    int32_t pace = key_frame ? KeyPace() : Pace();
    if (bytes > kLongPicture && way_.width_kbps > 0 && !way_.is_overdue) {
      // No queue has room for all of it, and small pictures may have left without a limit.
      pace = std::clamp(way_.width_kbps * 9 / 10, kSlowestPace, kFastPace);
    }
    PacketPlan plan = PlanPackets(bytes, BcManager::GetInstance()->GetFecRatioLevel(), pace);
    // Few ways are as narrow as the first pace, at which a page of text would take seconds.
    if (key_frame && !any_confirmed_ && unconfirmed_keys_ == 0) {
      plan.rising_packets = plan.data_packets;
    }
    const size_t packet_bytes = plan.packet_length + kUdpHeaders;
    const auto lasts_ms = [&](int packets) {
      double ms = 0;
      for (int i = 0; pace > 0 && i < packets; ++i) {
        ms += 8.0 * static_cast<double>(packet_bytes) / plan.PaceOf(i);
      }
      return static_cast<int64_t>(ms);
    };
    const int packets = plan.data_packets + plan.parity_packets;
    const int64_t start_ms = std::max(now_ms, left_ms_);
    left_ms_ = start_ms + lasts_ms(packets);
    receivers->ReportSent({number, packets * packet_bytes, plan.data_packets * packet_bytes,
                           start_ms, start_ms + lasts_ms(plan.data_packets)});
    last_is_key_ = key_frame;
    if (way_.is_overdue) attempts_ = std::min(attempts_ + 1, kMostAttempts);
    if (key_frame) unconfirmed_keys_ = std::min(unconfirmed_keys_ + 1, kMostUnconfirmed);
    return plan;
  }

 private:
  static constexpr int64_t kLeadMs = 10;
  static constexpr int64_t kLongestPauseMs = 250;
  static constexpr int64_t kFirstKeyTimeoutMs = 600;  // a narrow way needs that
  static constexpr int64_t kLongestKeyTimeoutMs = 1300;
  static constexpr int32_t kFastPace = 2000;  // of a long picture on a free way
  static constexpr int32_t kFullPace = 400;   // where a way without a limit begins to have one
  static constexpr int32_t kFirstPace = 200;
  static constexpr int32_t kFirstKeyKbps = 95;  // coarse; what follows sharpens it
  static constexpr int32_t kSlowestPace = 40;
  static constexpr int32_t kMostAttempts = 2;
  static constexpr int32_t kMostUnconfirmed = 5;

  // 0: the packets may leave at once.
  int32_t Pace() const {
    if (!way_.is_overdue) return way_.limit_kbps;
    const int32_t pace = way_.limit_kbps == 0 ? kFullPace : way_.limit_kbps;
    return std::max(pace >> (attempts_ + 1), kSlowestPace);
  }
  // Of a key picture after others that nobody confirmed half of the last one's.
  int32_t KeyPace() const {
    const int32_t halvings = any_confirmed_ ? unconfirmed_keys_ - 1 : unconfirmed_keys_;
    if (halvings < 0) return Pace();
    const int32_t first = way_.limit_kbps == 0 ? kFirstPace : std::min(way_.limit_kbps, kFirstPace);
    return std::max(first >> halvings, kSlowestPace);
  }

  WayState way_;
  bool some_lost_ = false;  // of the pictures in the last reports
  bool any_confirmed_ = false;
  int32_t attempts_ = 0;  // pictures sent although reports were overdue; each is slower
  int32_t unconfirmed_keys_ = 0;
  bool last_is_key_ = false;
  int64_t left_ms_ = 0;  // when the last packet will have left
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_PICTURE_FLOW_H_
