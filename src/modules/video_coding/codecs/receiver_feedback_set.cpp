#include "modules/video_coding/codecs/receiver_feedback_set.h"

#include <algorithm>
#include <optional>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kWeakestFecLevel = 3;  // that a manager chooses itself
constexpr int32_t kNoRoundTripMs = 100000;

constexpr int64_t kSmallStreamBeginsMs = 1200;  // with its next key picture
constexpr int32_t kPaceOfLostKeys = 250;
constexpr int64_t kReturnsMs = 1500;      // until he has his first key picture
constexpr int32_t kMostKeysInVain = 3;    // by then others take the small stream
constexpr int32_t kSlowKeysInVain = 8;    // by then a full queue would have let one through
constexpr int64_t kRarePictureMs = 4000;  // for whose way no picture a second fits
constexpr int32_t kEnoughForOthers = 5;   // pictures a second

float FactorForInterval(int32_t interval_ms) {
  if (interval_ms <= 200) return 0.78f;
  if (interval_ms <= 500) return 0.87f;
  return interval_ms <= 1000 ? 0.90f : 0.95f;
}

bool TakesSmallStream(const BcManager& manager) {
  return BcManager::IsDualStreamMode() && manager.GetLowStreamRequest() == 1;
}

}  // namespace

// --- Members ---

void ReceiverFeedbackSet::AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) {
  RemoveStream(uid);
  if (!manager) return;
  Receiver& receiver = receivers_[uid];
  receiver.manager = manager;
  receiver.takes_small = TakesSmallStream(*manager);
  audience_.Join(uid, TickTime::NowMs());
}

void ReceiverFeedbackSet::RemoveStream(uint32_t uid) {
  receivers_.erase(uid);
  audience_.Leave(uid);
}

void ReceiverFeedbackSet::ClearStreams() {
  receivers_.clear();
  audience_.Clear();
}

bool ReceiverFeedbackSet::IsEmpty() const {
  return std::none_of(receivers_.begin(), receivers_.end(),
                      [this](const auto& entry) { return TakesPart(entry.second); });
}

bool ReceiverFeedbackSet::AllTakeSmallStream() const {
  const int64_t now_ms = TickTime::NowMs();
  return !receivers_.empty() &&
         std::all_of(receivers_.begin(), receivers_.end(), [now_ms](const auto& entry) {
           const Receiver& receiver = entry.second;
           return receiver.takes_small && TakesSmallStream(*receiver.manager) &&
                  now_ms - receiver.stream_since_ms > kSmallStreamBeginsMs;
         });
}

bool ReceiverFeedbackSet::AreBothStreamsTaken() const {
  const auto takes_small = [](const auto& entry) { return entry.second.takes_small; };
  return std::ranges::any_of(receivers_, takes_small) &&
         !std::ranges::all_of(receivers_, takes_small);
}

ReceiverFeedbackSet::Wanted ReceiverFeedbackSet::WantedOfSmallStream() const {
  Wanted wanted;
  for (const auto& [uid, receiver] : receivers_) {
    if (!TakesSmallStream(*receiver.manager)) continue;
    const int32_t pictures = receiver.manager->GetLowStreamFrameRate().value_or(kAllPictures);
    wanted.most = std::max(wanted.most, pictures);
    wanted.fewest = std::min(wanted.fewest, pictures);
  }
  return wanted;
}

int64_t ReceiverFeedbackSet::SmallStreamIntervalMs() const {
  const Wanted wanted = WantedOfSmallStream();
  int32_t most = wanted.most;
  if (wanted.HasHardlyRoom()) most = std::min(most, kEnoughForOthers);
  if (most < 0 || most == kAllPictures) return 0;
  return most == 0 ? kRarePictureMs : 1000 / most;
}

int64_t ReceiverFeedbackSet::StreamBeganMs(bool small) const {
  int64_t began_ms = 0;
  for (const auto& [uid, receiver] : receivers_) {
    if (receiver.takes_small == small) began_ms = std::max(began_ms, receiver.stream_since_ms);
  }
  return began_ms;
}

bool ReceiverFeedbackSet::IsSmallStreamTooMuch() const {
  return std::ranges::any_of(receivers_, [](const auto& entry) {
    const BcManager& manager = *entry.second.manager;
    return TakesSmallStream(manager) && manager.GetLowStreamFrameRate();
  });
}

bool ReceiverFeedbackSet::WasSmallStreamTooMuch() const {
  constexpr int64_t kKnownForMs = 60000;
  const int64_t now_ms = TickTime::NowMs();
  return std::ranges::any_of(receivers_, [now_ms](const auto& entry) {
    const std::optional<int64_t> too_much_ms = entry.second.small_too_much_ms;
    return entry.second.takes_small && too_much_ms && now_ms - *too_much_ms < kKnownForMs;
  });
}

int32_t ReceiverFeedbackSet::PaceOfLostKeys() const {
  const auto takes_small = [](const auto& entry) { return entry.second.takes_small; };
  const auto needs_slow_one = [this](const auto& entry) {
    const auto& [uid, receiver] = entry;
    if (receiver.keys_in_vain <= kMostKeysInVain || !audience_.Reports(uid)) return false;
    // The others stand still for each slow one.
    const bool is_hopeless = receiver.keys_in_vain > kSlowKeysInVain;
    if (is_hopeless && receiver.keys_in_vain % kSlowKeysInVain != 0) return false;
    // Narrow ones have no room for it, either, and those that lose as much by chance look so. So
    // does any way to somebody who can't decode what comes.
    const WayState way = receiver.manager->GetWay();
    const int32_t width_kbps = receiver.width_kbps > 0 ? receiver.width_kbps
                               : way.width_kbps > 0    ? way.width_kbps
                                                       : way.first_kbps;
    return width_kbps == 0 || width_kbps >= kNarrowWay;
  };
  const bool any = std::ranges::any_of(receivers_, needs_slow_one) &&
                   std::ranges::none_of(receivers_, takes_small);
  return any ? kPaceOfLostKeys : 0;
}

int32_t ReceiverFeedbackSet::PaceOfReturn() const {
  const int64_t now_ms = TickTime::NowMs();
  const bool any = std::ranges::any_of(receivers_, [now_ms](const auto& entry) {
    const Receiver& receiver = entry.second;
    return !receiver.takes_small && receiver.main_had_limit &&
           now_ms - receiver.stream_since_ms < kReturnsMs;
  });
  return any ? kPaceOfLostKeys : 0;
}

template <typename Function>
void ReceiverFeedbackSet::ForEachThatCounts(Function function) const {
  const bool nobody_counts = !audience_.AnybodyCounts();
  for (const auto& [uid, receiver] : receivers_) {
    if (!TakesPart(receiver)) continue;
    if (nobody_counts || audience_.Counts(uid)) function(*receiver.manager);
  }
}

// Whoever takes the small stream shows no limit of the main one.
template <typename Function>
bool ReceiverFeedbackSet::ForEachThatSetsRate(Function function) const {
  const auto takes_main = [this](const auto& entry) {
    return TakesPart(entry.second) && !entry.second.takes_small;
  };
  const auto counts = [&](const auto& entry) {
    return takes_main(entry) && audience_.Counts(entry.first);
  };
  if (std::ranges::none_of(receivers_, takes_main)) {
    ForEachThatCounts(function);
    return true;
  }
  const bool any_counts = std::ranges::any_of(receivers_, counts);
  for (const auto& entry : receivers_) {
    if (any_counts ? counts(entry) : takes_main(entry)) function(*entry.second.manager);
  }
  return any_counts || !audience_.AnybodyCounts();
}

// --- Settings ---

void ReceiverFeedbackSet::SetMaxBitrate(int32_t kbps) {
  const uint32_t cap = static_cast<uint32_t>(std::max(kbps, 0));
  BcManager::GetInstance()->SetMaxVideoBitrate(cap);
  for (const auto& [uid, receiver] : receivers_) receiver.manager->SetMaxVideoBitrate(cap);
}

void ReceiverFeedbackSet::SetSendFecLevel(int32_t level) {
  level = std::clamp(level, 0, kMaxFecLevel);
  BcManager::GetInstance()->SetFecLevel(level);
  for (const auto& [uid, receiver] : receivers_) receiver.manager->SetFecLevel(level);
}

void ReceiverFeedbackSet::SetFecMode(int32_t mode, int32_t interval_ms) {
  fec_mode_ = mode;
  fec_interval_ms_ = interval_ms;
  fec_factor_ = FactorForInterval(interval_ms);
  BcManager::GetInstance()->SetFecMode(mode);
  for (const auto& [uid, receiver] : receivers_) receiver.manager->SetFecMode(mode);
}

// --- Reports on pictures ---

bool ReceiverFeedbackSet::Reports::IsLost(uint32_t number) const {
  return number - first < pictures && !is_good[number - first];
}

// The copy of the record, from which the manager answers until it is taken.
void ReceiverFeedbackSet::ReadRecord(uint32_t uid, bool small_is_slow, Receiver* receiver,
                                     int64_t now_ms) {
  BcManager& manager = *receiver->manager;
  const bool takes_small = TakesSmallStream(manager);
  receiver->takes_few = takes_small && small_is_slow;
  if (takes_small && manager.GetLowStreamFrameRate()) receiver->small_too_much_ms = now_ms;
  if (takes_small != receiver->takes_small) {
    receiver->takes_small = takes_small;
    receiver->stream_since_ms = now_ms;
    receiver->keys_in_vain = 0;
    audience_.OnOtherStream(uid, now_ms);
    if (takes_small) receiver->main_had_limit = manager.GetWay().limit_kbps > 0;
    manager.ForgetWay();  // it wasn't measured with these pictures
    // The other stream, too, begins with a key picture.
    receiver->begins_stream = TakesPart(*receiver);
  }
  audience_.SetShare(uid, !TakesPart(*receiver) ? Audience::Share::kNone
                          : receiver->takes_few ? Audience::Share::kFew
                                                : Audience::Share::kAll);
  receiver->has_reports = TakesPart(*receiver) && manager.IsGoodBadInfoReady();
  if (!receiver->has_reports) return;

  if (!audience_.OnReport(uid, manager.GetGoodBadStart(), manager.GetGoodBadInfo(), now_ms)) {
    manager.Reset();
    receiver->has_reports = false;
  }
}

ReceiverFeedbackSet::Reports ReceiverFeedbackSet::TakeReports() {
  const int64_t now_ms = TickTime::NowMs();
  // Every manager takes its copy before any is read: reports go on coming in.
  const bool small_is_slow = SmallStreamIntervalMs() > 0;
  for (auto& [uid, receiver] : receivers_) ReadRecord(uid, small_is_slow, &receiver, now_ms);
  audience_.ChooseWhoCounts(now_ms);

  Reports reports;
  bool anybody = false, all_ready = true;
  uint32_t start = 0, end = UINT32_MAX;
  for (auto& [uid, receiver] : receivers_) {
    if (!audience_.Counts(uid)) continue;
    const BcManager& manager = *receiver.manager;
    // Whoever had so many gets the next one slowly at once, until his way shows no limit any more.
    const WayState way = manager.GetWay();
    if (!receiver.takes_small) receiver.width_kbps = way.width_kbps;
    const bool stays_weak = receiver.keys_in_vain >= kMostKeysInVain && way.limit_kbps > 0;
    receiver.keys_in_vain = stays_weak ? kMostKeysInVain : 0;
    anybody = true;
    all_ready &= receiver.has_reports;
    start = std::max(start, manager.GetGoodBadStart());
    end = std::min(end, manager.GetGoodBadStart() + manager.GetGoodBadCount());
  }
  if (!anybody || !all_ready) return reports;
  reports.first = start;
  reports.pictures = end > start ? end - start : 0;

  for (uint32_t i = 0; i < reports.pictures; ++i) {
    bool good = true;
    ForEachThatCounts([&](const BcManager& manager) {
      good &= manager.GetGoodBadInfo()[start + i - manager.GetGoodBadStart()] != 0;
    });
    if (!good && start + i == last_sent_.number && now_ms < last_sent_.left_ms) {
      end = start + i;  // not whole, since it is still leaving
      reports.pictures = i;
    } else if (good) {
      ++reports.good;
      reports.is_good[i] = true;
      ForgetBadFrames();
    } else {
      ForEachThatCounts([](BcManager& manager) { manager.IncrementBadFrameCount(); });
    }
  }
  for (uint32_t i = reports.pictures; i-- > 0 && reports.good_numbers_count < kMostNumbers;) {
    if (!reports.is_good[i]) continue;
    ++reports.good_numbers_count;
    reports.good_numbers[kMostNumbers - reports.good_numbers_count] = start + i;
  }

  if (reports.good > 0) {
    reports.min_round_trip_ms = kNoRoundTripMs;
    int32_t average_ms = 0;  // a manager that knows none yet leaves the one before it
    ForEachThatCounts([&](BcManager& manager) {
      bool check_rate = false;
      manager.UpdateRoundTripDelay(reports.GoodNumbers(), check_rate, average_ms);
      reports.check_rate |= check_rate;
      reports.min_round_trip_ms = std::min(reports.min_round_trip_ms, average_ms);
    });
  }
  // What some receivers have yet to report stays.
  for (const auto& [uid, receiver] : receivers_) {
    if (!receiver.has_reports) continue;
    receiver.manager->TakeLastReportedFrame(std::max(start, end));
    receiver.manager->ClearGoodBadInfoReady();
  }
  return reports;
}

bool ReceiverFeedbackSet::IsAnybodyBehind() const {
  return audience_.AnybodyCounts() && std::ranges::any_of(receivers_, [this](const auto& entry) {
           const auto& [uid, receiver] = entry;
           return TakesPart(receiver) && !receiver.takes_few && !audience_.Counts(uid);
         });
}

WayState ReceiverFeedbackSet::BestWay() const {
  std::optional<WayState> best;
  const bool waits = ForEachThatSetsRate([&](const BcManager& manager) {
    const WayState way = manager.GetWay();
    if (!best) {
      best = way;
      return;
    }
    const bool any_free = way.limit_kbps == 0 || best->limit_kbps == 0;
    best->limit_kbps = any_free ? 0 : std::max(best->limit_kbps, way.limit_kbps);
    best->is_overdue &= way.is_overdue;
    best->width_kbps = std::max(best->width_kbps, way.width_kbps);
    best->first_kbps = std::max(best->first_kbps, way.first_kbps);
    best->drained_ms = std::min(best->drained_ms, way.drained_ms);
  });
  if (!best) return {};
  if (!waits) {  // for one who doesn't follow, while others do
    best->is_overdue = false;
    best->drained_ms = 0;
  }
  return *best;
}

int32_t ReceiverFeedbackSet::MaxBadFrameCount() const {
  int32_t largest = 0;
  ForEachThatCounts(
      [&](const BcManager& manager) { largest = std::max(largest, manager.GetBadFrameCount()); });
  return largest;
}

void ReceiverFeedbackSet::ForgetBadFrames() {
  for (const auto& [uid, receiver] : receivers_) receiver.manager->ClearBadFrameCount();
}

// --- Key pictures ---

int32_t ReceiverFeedbackSet::IntraRequestState() {
  const int64_t now_ms = TickTime::NowMs();
  int32_t state = own_request_;
  const bool has_others = receivers_.size() > 1;
  const bool anybody_counts = audience_.AnybodyCounts();
  for (auto& [uid, receiver] : receivers_) {
    if (!TakesPart(receiver)) continue;
    if (receiver.takes_few && anybody_counts && !receiver.begins_stream) continue;
    int32_t request = receiver.manager->GetIntraRequest();
    if (receiver.begins_stream) request = std::max(request, 2);
    if (anybody_counts && !audience_.Counts(uid)) {
      if (receiver.keys_in_vain > kMostKeysInVain && now_ms < next_slow_key_ms_) continue;
      request = 2;
    }
    if (request == 2 && has_others && anybody_counts) {
      receiver.manager->SetIntraRequestFlag(0);  // whoever still needs one asks again
      if (!audience_.TakeKeyPicture(uid, now_ms)) continue;
      if (!audience_.Counts(uid)) ++receiver.keys_in_vain;
    }
    if (request > 0 && state != 1) state = request;
  }
  return state;
}

void ReceiverFeedbackSet::RequestIntra(int32_t value) {
  own_request_ = value;
  if (value != 0) return;
  for (auto& [uid, receiver] : receivers_) {
    receiver.manager->SetIntraRequestFlag(0);
    receiver.begins_stream = false;
  }
}

bool ReceiverFeedbackSet::TakeSmallStreamRequest(bool of_all) {
  const bool is_asked = std::ranges::any_of(receivers_, [of_all](const auto& entry) {
    const BcManager& manager = *entry.second.manager;
    return TakesSmallStream(manager) && manager.GetIntraRequest() == 2 &&
           (of_all || manager.GetLowStreamFrameRate() != 0);
  });
  if (!is_asked) return false;
  for (const auto& [uid, receiver] : receivers_) {
    if (TakesSmallStream(*receiver.manager)) receiver.manager->SetIntraRequestFlag(0);
  }
  return true;
}

// --- Rates ---

bool ReceiverFeedbackSet::AnyNetworkStatistics() const {
  bool any = false;
  ForEachThatCounts([&](const BcManager& manager) { any |= manager.HasNetworkStatistics(); });
  return any;
}

void ReceiverFeedbackSet::ClearNetworkStatistics() {
  for (const auto& [uid, receiver] : receivers_) receiver.manager->ClearNetworkStatistics();
}

// One coded picture serves all who take its stream: the best link sets the rate, the worst one the
// protection. Without that nobody could begin to follow over a bad one, so it is also for those who
// don't count yet.
ReceiverFeedbackSet::Bandwidth ReceiverFeedbackSet::CheckBandwidth(int32_t picture_pixels) {
  Bandwidth result;
  struct Stream {
    int32_t links = 0, fec_level = 0;
  } main, small;
  const bool nobody_counts = !audience_.AnybodyCounts();
  for (const auto& [uid, receiver] : receivers_) {
    const bool counts = nobody_counts || audience_.Counts(uid);
    if (!TakesPart(receiver) || !(counts || audience_.Reports(uid))) continue;
    int32_t fec_level = 0, adaptive_length = 5, loss_percent = 0;
    receiver.manager->check_bandwidth(picture_pixels, fec_level, adaptive_length, loss_percent);
    Stream& stream = receiver.takes_small ? small : main;
    ++stream.links;
    if (fec_level != 0 && (stream.fec_level == 0 || fec_level < stream.fec_level)) {
      stream.fec_level = fec_level;
    }
    if (!counts) continue;
    result.adaptive_length = std::min(result.adaptive_length, adaptive_length);
    result.loss_percent = std::max(result.loss_percent, loss_percent);
  }
  for (Stream* const stream : {&main, &small}) {
    if (stream->links > 1) stream->fec_level = std::min(stream->fec_level, kWeakestFecLevel);
  }
  small_stream_fec_level_ = small.fec_level;
  result.fec_level = main.links > 0 ? main.fec_level : small.fec_level;
  result.encoder_kbps = static_cast<uint32_t>(std::max(MaxTotalRate(), 0));
  if (result.fec_level > 0) {
    const uint32_t level = static_cast<uint32_t>(result.fec_level);
    result.encoder_kbps = result.encoder_kbps * level / (level + 1);
  }
  if (fec_mode_ == 1) {
    result.encoder_kbps =
        static_cast<uint32_t>(static_cast<float>(result.encoder_kbps) * fec_factor_);
  }
  return result;
}

int32_t ReceiverFeedbackSet::MaxTotalRate() const {
  int32_t largest = 0;
  ForEachThatSetsRate(
      [&](const BcManager& manager) { largest = std::max(largest, manager.GetTotalRate()); });
  return largest;
}

int32_t ReceiverFeedbackSet::MaxVideoBandwidth() const {
  int32_t largest = 0;
  ForEachThatSetsRate([&](const BcManager& manager) {
    largest = std::max(largest, manager.GetMaxVideoBandwidth());
  });
  return largest;
}

// --- What was sent ---

void ReceiverFeedbackSet::ReportEncoded(uint32_t frame_number, int32_t quantiser, bool is_for_all) {
  audience_.OnSent(frame_number, TickTime::NowMs(), is_for_all);
  BcManager::GetInstance()->UpdateInfoAfterEncodeAFrame(frame_number, quantiser);
  for (const auto& [uid, receiver] : receivers_) {
    receiver.manager->UpdateInfoAfterEncodeAFrame(frame_number, quantiser);
  }
}

// Whoever joins takes over what the sender's own manager knows, and reports on pictures from
// before.
void ReceiverFeedbackSet::ReportSent(const SentPicture& picture) {
  last_sent_ = picture;
  BcManager::GetInstance()->OnPictureSent(picture);
  for (const auto& [uid, receiver] : receivers_) {
    if (!receiver.takes_small) receiver.manager->OnPictureSent(picture);
  }
}

void ReceiverFeedbackSet::ReportFrameNumber(uint32_t frame_number) {
  BcManager::GetInstance()->SetCurrentFrameNumber(frame_number);
  for (const auto& [uid, receiver] : receivers_) {
    receiver.manager->SetCurrentFrameNumber(frame_number);
  }
}

void ReceiverFeedbackSet::NotifyFrameSent() {
  for (const auto& [uid, receiver] : receivers_) receiver.manager->OnOutgoingMessage();
}

}  // namespace OrvanRTC
