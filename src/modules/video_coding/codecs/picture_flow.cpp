#include "modules/video_coding/codecs/picture_flow.h"

#include <algorithm>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kLeadMs = 10;
constexpr int64_t kLongestPauseMs = 250;
constexpr int64_t kFirstKeyTimeoutMs = 1000;  // a narrow way needs that
constexpr int64_t kLongestKeyTimeoutMs = 1300;
constexpr int32_t kFastPace = 2000;     // on a free way, which may just have become narrower
constexpr size_t kLongestMs = 25;       // that a picture takes there
constexpr size_t kLongestKeyMs = 1500;  // one that had no room in a queue; without its parity
constexpr int32_t kFullPace = 400;      // where a way without a limit begins to have one
constexpr int32_t kFirstPace = 200;
constexpr int32_t kFirstKeyKbps = 65;  // coarse; what follows sharpens it
constexpr int32_t kSlowestPace = 40;
// After a first key picture that came slower than this, and not whole:
constexpr int32_t kSlowFirstKbps = 100;
constexpr int32_t kSlowestSecondPace = 25;
constexpr int32_t kFecLevelOfSecond = 4;
constexpr int64_t kSlowPictureMs = 500;  // from its first packet to the last
constexpr int32_t kFecLevelOfSlowPictures = 5;
constexpr int32_t kLeastSlowPace = 70;  // on narrower ways they would take too long
constexpr int32_t kMostAttempts = 2;
constexpr int32_t kMostUnconfirmed = 5;
constexpr size_t kPageBytes = 16000;
constexpr int64_t kConfirmedAfterMs = 400;  // most pictures, once they have left
constexpr size_t kLargeKeyBytes = 4000;     // chance hardly loses more packets than its parity

// Until the first `packets` have left.
int64_t PassingMs(const PacketPlan& plan, int packets) {
  const auto bits = 8 * static_cast<double>(plan.packet_length + kUdpHeaders);
  double ms = 0;
  for (int i = 0; plan.pace_kbps > 0 && i < packets; ++i) ms += bits / plan.PaceOf(i);
  return static_cast<int64_t>(ms);
}

}  // namespace

void PictureFlow::OnReports(const ReceiverFeedbackSet::Reports& reports) {
  // What comes late of an earlier key picture says nothing of the one that is under way.
  const bool is_late = !any_confirmed_ && reports.first + reports.pictures <= last_number_;
  if (reports.pictures > 0 && !is_late) some_lost_ = reports.good < reports.pictures;
  if (reports.good == 0) return;
  unconfirmed_keys_ = 0;
  any_confirmed_ = true;
}

void PictureFlow::Update(const WayState& way) {
  way_ = way;
  if (!way.is_overdue) attempts_ = 0;
}

bool PictureFlow::MustWait(int64_t now_ms) const {
  if (now_ms + kLeadMs < std::max(left_ms_, way_.drained_ms)) return true;
  // Not for ever: it may be the reports that do not come through.
  return way_.is_overdue && now_ms - left_ms_ < kLongestPauseMs;
}

bool PictureFlow::IsNextKeyDue(int64_t last_key_ms, int64_t timeout_ms, int64_t now_ms) const {
  if (IsFirstLost()) return true;
  if (!any_confirmed_) timeout_ms = std::max(timeout_ms, kFirstKeyTimeoutMs);
  const int64_t wait_ms = timeout_ms << std::max(unconfirmed_keys_ - 1, 0);
  const int64_t longest_ms = WasWide() ? kLongestKeyTimeoutMs / 2 : kLongestKeyTimeoutMs;
  const int64_t left_ms = std::max({last_key_ms, left_ms_, small_key_left_ms_});
  return now_ms - left_ms >= std::min(wait_ms, longest_ms);
}

int32_t PictureFlow::LimitRate(int32_t kbps) const {
  // A picture that leaves without reports only has to show whether the way is free again.
  const int32_t percent = way_.is_overdue ? 15 : 60;
  return Pace() == 0 ? kbps : std::min(kbps, Pace() * percent / 100);
}

int32_t PictureFlow::LimitTotal(int32_t kbps) const {
  return Pace() == 0 ? kbps : std::min(kbps, Pace());
}

int32_t PictureFlow::LimitKeyRate(int32_t kbps) const {
  if (!any_confirmed_) kbps = std::min(kbps, kFirstKeyKbps);
  return KeyPace() == 0 ? kbps : std::min(kbps, KeyPace());
}

double PictureFlow::RelativeSize(size_t bytes, double interval_ms) const {
  // Without reports it only has to show whether the way is free again.
  const double share = way_.is_overdue ? 0.3 : 0.75;
  const int32_t pace = Pace();
  if (pace == 0) return 0;
  const PacketPlan plan = PlanPackets(bytes, BcManager::GetInstance()->GetFecRatioLevel(), pace);
  return PassingMs(plan, plan.data_packets + plan.parity_packets) / (share * interval_ms);
}

bool PictureFlow::WasFirstTooFast() const {
  return !any_confirmed_ && unconfirmed_keys_ == 1 && way_.first_kbps > 0 &&
         way_.first_kbps < kSlowFirstKbps;
}

// Strong after one that got lost, unless a full queue was why: then that would fill it again.
int32_t PictureFlow::KeyFecLevel(int32_t level) const {
  if (WasFirstTooFast()) return kFecLevelOfSecond;
  return unconfirmed_keys_ > 0 || level == 1 ? 1 : 2;
}

// 0: the way has no limit.
int32_t PictureFlow::Pace() const {
  if (!way_.is_overdue) return way_.limit_kbps;
  const int32_t pace = way_.limit_kbps == 0 ? kFullPace : way_.limit_kbps;
  return std::max(pace >> (attempts_ + 1), kSlowestPace);
}

// Of a key picture after others that nobody confirmed half of the last one's.
int32_t PictureFlow::KeyPace() const {
  if (WasFirstTooFast()) return std::max(way_.first_kbps * 4 / 5, kSlowestSecondPace);
  int32_t halvings = any_confirmed_ ? unconfirmed_keys_ - 1 : unconfirmed_keys_;
  if (WasWide()) halvings = std::min(halvings, 1);
  // Once it may have been chance.
  if (IsFirstLost() && !last_key_is_large_) halvings = std::max(halvings - 1, 0);
  if (halvings < 0) return Pace();
  const int32_t first = way_.limit_kbps == 0 ? kFirstPace : std::min(way_.limit_kbps, kFirstPace);
  return std::max(first >> halvings, kSlowestPace);
}

PacketPlan PictureFlow::OnPicture(uint32_t number, bool key_frame, size_t bytes, int64_t now_ms,
                                  ReceiverFeedbackSet* receivers) {
  int32_t fec_level = BcManager::GetInstance()->GetFecRatioLevel();
  if (receivers->HasNobody()) unconfirmed_keys_ = 0;  // nobody could confirm them
  if (!key_frame && receivers->HasNobody()) {
    // There is no way yet to spread it for, and whoever joins gets a key picture of his own.
    left_ms_ = now_ms;
    last_is_key_ = false;
    return PlanPackets(bytes, fec_level);
  }
  // Those who take the small stream don't wait for it.
  const bool is_for_onlookers = receivers->AllTakeSmallStream();
  int32_t pace = is_for_onlookers ? 0 : key_frame ? KeyPace() : Pace();
  if (!is_for_onlookers && bytes > SentPicture::kLongBytes && way_.width_kbps > 0 &&
      !way_.is_overdue) {
    // No queue has room for all of it, and small pictures may have left without a limit.
    pace = std::clamp(way_.width_kbps * 9 / 10, kSlowestPace, kFastPace);
  }
  if (pace == 0) pace = std::max(kFastPace, static_cast<int32_t>(8 * bytes / kLongestMs));
  int32_t pace_of_lost = key_frame ? receivers->PaceOfLostKeys() : 0;
  // Those of a camera are small enough for his queue, and the others would wait for them.
  if (key_frame && bytes > kPageBytes) {
    pace_of_lost = std::max(pace_of_lost, receivers->PaceOfReturn());
  }
  if (pace_of_lost > 0) {
    pace = std::min(pace, std::max(pace_of_lost, static_cast<int32_t>(8 * bytes / kLongestKeyMs)));
  }
  // A single lost packet would cost all of that time again. Pages of text are too large for more.
  const bool is_slow = way_.limit_kbps > 0 && bytes <= SentPicture::kLongBytes &&
                       8 * static_cast<int64_t>(bytes) > kSlowPictureMs * pace;
  if (is_slow && fec_level == 0) fec_level = kFecLevelOfSlowPictures;
  // The whole pace would keep the queue full for so long, in which the voice waits, too.
  if (is_slow && way_.limit_kbps < kNarrowWay && pace > kLeastSlowPace) {
    pace = std::max(pace * 85 / 100, kLeastSlowPace);
  }
  PacketPlan plan = PlanPackets(bytes, fec_level, pace);
  if (plan.data_packets == 0) {
    // It may have been predicted from an old picture, with all that has changed since. The next one
    // waits for a newer one to be confirmed.
    if (!key_frame && !was_too_large_) left_ms_ = std::max(now_ms, left_ms_) + kConfirmedAfterMs;
    was_too_large_ = true;
    last_is_key_ = false;
    return plan;
  }
  was_too_large_ = false;
  // Few ways are as narrow as the first pace, at which a page of text would take seconds.
  if (key_frame && !any_confirmed_ && unconfirmed_keys_ == 0) {
    plan.rising_packets = plan.data_packets;
  }
  const size_t packet_bytes = plan.packet_length + kUdpHeaders;
  const int packets = plan.data_packets + plan.parity_packets;
  const int64_t start_ms = std::max(now_ms, left_ms_);
  left_ms_ = start_ms + PassingMs(plan, packets);
  receivers->ReportSent({number, packets * packet_bytes, plan.data_packets * packet_bytes, start_ms,
                         start_ms + PassingMs(plan, plan.data_packets - 1)});
  // The others wait for it, too, so it takes a small part of their time.
  if (pace_of_lost > 0) receivers->WaitWithLostKeys(left_ms_ + 4 * (left_ms_ - start_ms));
  last_number_ = number;
  last_is_key_ = key_frame;
  if (key_frame) last_key_is_large_ = bytes > kLargeKeyBytes;
  if (!any_confirmed_) some_lost_ = false;  // this one may come through
  if (way_.is_overdue) attempts_ = std::min(attempts_ + 1, kMostAttempts);
  // Who watches without reports can't confirm any.
  const bool may_be_confirmed = !receivers->IsEmpty() || receivers->HasNobody();
  if (key_frame && may_be_confirmed) {
    unconfirmed_keys_ = std::min(unconfirmed_keys_ + 1, kMostUnconfirmed);
  }
  return plan;
}

void PictureFlow::OnSmallKey(const PacketPlan& plan, int64_t now_ms) {
  small_key_left_ms_ = now_ms + PassingMs(plan, plan.data_packets + plan.parity_packets);
}

}  // namespace OrvanRTC
