#include "modules/video_coding/codecs/receiver_feedback_set.h"

#include <algorithm>

#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxFecLevel = 10;
constexpr int32_t kWeakestFecLevel = 3;  // that a manager chooses itself
constexpr int32_t kNoRoundTripMs = 100000;

float FactorForInterval(int32_t interval_ms) {
  if (interval_ms <= 200) return 0.78f;
  if (interval_ms <= 500) return 0.87f;
  return interval_ms <= 1000 ? 0.90f : 0.95f;
}

}  // namespace

void ReceiverFeedbackSet::AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) {
  if (manager) {
    managers_[uid] = manager;
  } else {
    managers_.erase(uid);
  }
}

void ReceiverFeedbackSet::SetMaxBitrate(int32_t kbps) {
  const uint32_t cap = static_cast<uint32_t>(std::max(kbps, 0));
  BcManager::GetInstance()->SetMaxVideoBitrate(cap);
  for (const auto& [uid, manager] : managers_) manager->SetMaxVideoBitrate(cap);
}

void ReceiverFeedbackSet::SetSendFecLevel(int32_t level) {
  level = std::clamp(level, 0, kMaxFecLevel);
  BcManager::GetInstance()->SetFecLevel(level);
  for (const auto& [uid, manager] : managers_) manager->SetFecLevel(level);
}

void ReceiverFeedbackSet::SetFecMode(int32_t mode, int32_t interval_ms) {
  fec_mode_ = mode;
  fec_interval_ms_ = interval_ms;
  fec_factor_ = FactorForInterval(interval_ms);
  BcManager::GetInstance()->SetFecMode(mode);
  for (const auto& [uid, manager] : managers_) manager->SetFecMode(mode);
}

bool ReceiverFeedbackSet::Reports::IsLost(uint32_t number) const {
  const auto numbers = GoodNumbers();
  return number - first < pictures && std::ranges::find(numbers, number) == numbers.end();
}

ReceiverFeedbackSet::Reports ReceiverFeedbackSet::TakeReports() {
  Reports reports;
  // Every manager takes its copy before any is read: reports go on coming in.
  bool all_ready = !managers_.empty();
  for (const auto& [uid, manager] : managers_) all_ready &= manager->IsGoodBadInfoReady();
  if (!all_ready) return reports;

  uint32_t start = 0, end = UINT32_MAX;
  for (const auto& [uid, manager] : managers_) {
    start = std::max(start, manager->GetGoodBadStart());
    end = std::min(end, manager->GetGoodBadStart() + manager->GetGoodBadCount());
  }
  reports.first = start;
  reports.pictures = end > start ? end - start : 0;

  for (uint32_t number = start; number < start + reports.pictures; ++number) {
    const bool good = std::all_of(managers_.begin(), managers_.end(), [number](const auto& entry) {
      const BcManager& manager = *entry.second;
      return manager.GetGoodBadInfo()[number - manager.GetGoodBadStart()] != 0;
    });
    if (!good) {
      for (const auto& [uid, manager] : managers_) manager->IncrementBadFrameCount();
      continue;
    }
    ++reports.good;
    ForgetBadFrames();
    // Further ones take the last place.
    constexpr size_t kMostNumbers = std::tuple_size_v<decltype(reports.good_numbers)>;
    reports.good_numbers_count = std::min(reports.good_numbers_count + 1, kMostNumbers);
    reports.good_numbers[reports.good_numbers_count - 1] = number;
  }

  if (reports.good_numbers_count > 0) {
    reports.min_round_trip_ms = kNoRoundTripMs;
    int32_t average_ms = 0;  // a manager that knows none yet leaves the one before it
    for (const auto& [uid, manager] : managers_) {
      bool check_rate = false;
      manager->UpdateRoundTripDelay(reports.GoodNumbers(), check_rate, average_ms);
      reports.check_rate |= check_rate;
      reports.min_round_trip_ms = std::min(reports.min_round_trip_ms, average_ms);
    }
  }
  // What some receivers have yet to report stays.
  for (const auto& [uid, manager] : managers_) {
    manager->TakeLastReportedFrame(std::max(start, end));
    manager->ClearGoodBadInfoReady();
  }
  return reports;
}

int64_t ReceiverFeedbackSet::ReportDelayMs() const {
  int64_t least = managers_.empty() ? 0 : INT64_MAX;
  for (const auto& [uid, manager] : managers_) least = std::min(least, manager->GetReportDelay());
  return least;
}

int32_t ReceiverFeedbackSet::MaxBadFrameCount() const {
  int32_t largest = 0;
  for (const auto& [uid, manager] : managers_) {
    largest = std::max(largest, manager->GetBadFrameCount());
  }
  return largest;
}

void ReceiverFeedbackSet::ForgetBadFrames() {
  for (const auto& [uid, manager] : managers_) manager->ClearBadFrameCount();
}

int32_t ReceiverFeedbackSet::IntraRequestState() const {
  int32_t state = 0;
  for (const auto& [uid, manager] : managers_) {
    const int32_t request = manager->GetIntraRequest();
    if (request == 1) return request;
    if (request > 0) state = request;
  }
  return state;
}

void ReceiverFeedbackSet::RequestIntra(int32_t value) {
  for (const auto& [uid, manager] : managers_) manager->SetIntraRequestFlag(value);
}

bool ReceiverFeedbackSet::AnyNetworkStatistics() const {
  return std::any_of(managers_.begin(), managers_.end(),
                     [](const auto& entry) { return entry.second->HasNetworkStatistics(); });
}

void ReceiverFeedbackSet::ClearNetworkStatistics() {
  for (const auto& [uid, manager] : managers_) manager->ClearNetworkStatistics();
}

ReceiverFeedbackSet::Bandwidth ReceiverFeedbackSet::CheckBandwidth(int32_t picture_pixels) {
  Bandwidth result;
  if (managers_.size() == 1) {
    BcManager& manager = *managers_.begin()->second;
    manager.check_bandwidth(picture_pixels, result.fec_level, result.adaptive_length,
                            result.loss_percent);
    result.encoder_kbps = manager.GetBitrate();
  } else if (!managers_.empty()) {
    // One coded picture serves all: the best link sets the rate, the worst one the protection.
    bool any_protection = false;
    result.fec_level = kWeakestFecLevel;
    for (const auto& [uid, manager] : managers_) {
      int32_t fec_level = 0, adaptive_length = 5, loss_percent = 0;
      manager->check_bandwidth(picture_pixels, fec_level, adaptive_length, loss_percent);
      if (fec_level != 0) {
        any_protection = true;
        result.fec_level = std::min(result.fec_level, fec_level);
      }
      result.adaptive_length = std::min(result.adaptive_length, adaptive_length);
      result.loss_percent = std::max(result.loss_percent, loss_percent);
    }
    result.encoder_kbps = static_cast<uint32_t>(std::max(MaxTotalRate(), 0));
    if (any_protection) {
      const uint32_t level = static_cast<uint32_t>(result.fec_level);
      result.encoder_kbps = result.encoder_kbps * level / (level + 1);
    } else {
      result.fec_level = 0;
    }
  }
  if (fec_mode_ == 1) {
    result.encoder_kbps =
        static_cast<uint32_t>(static_cast<float>(result.encoder_kbps) * fec_factor_);
  }
  return result;
}

int32_t ReceiverFeedbackSet::MaxTotalRate() const {
  int32_t largest = 0;
  for (const auto& [uid, manager] : managers_) largest = std::max(largest, manager->GetTotalRate());
  return largest;
}

int32_t ReceiverFeedbackSet::MaxVideoBandwidth() const {
  int32_t largest = 0;
  for (const auto& [uid, manager] : managers_) {
    largest = std::max(largest, manager->GetMaxVideoBandwidth());
  }
  return largest;
}

void ReceiverFeedbackSet::ReportEncoded(uint32_t frame_number, int32_t quantiser) {
  BcManager::GetInstance()->UpdateInfoAfterEncodeAFrame(frame_number, quantiser);
  for (const auto& [uid, manager] : managers_) {
    manager->UpdateInfoAfterEncodeAFrame(frame_number, quantiser);
  }
}

void ReceiverFeedbackSet::ReportFrameNumber(uint32_t frame_number) {
  BcManager::GetInstance()->SetCurrentFrameNumber(frame_number);
  for (const auto& [uid, manager] : managers_) manager->SetCurrentFrameNumber(frame_number);
}

void ReceiverFeedbackSet::NotifyFrameSent() {
  for (const auto& [uid, manager] : managers_) manager->OnOutgoingMessage();
}

}  // namespace OrvanRTC
