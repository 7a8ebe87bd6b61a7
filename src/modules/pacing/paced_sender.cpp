#include "modules/pacing/paced_sender.h"

#include <algorithm>

#include "common/numbers.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kProcessIntervalMs = 5;
constexpr int32_t kIdleIntervalMs = 100;      // while it is off
constexpr int64_t kLongestCreditMs = 30;      // a late run makes no burst
constexpr int64_t kLongestMediaPauseMs = 30;  // then a packet may go although nothing is left

}  // namespace

void IntervalBudget::IncreaseBudget(int32_t elapsed_ms) {
  const int64_t bytes = int64_t{target_kbps_} * elapsed_ms / 8;
  bytes_remaining_ =
      static_cast<int32_t>(std::min<int64_t>(bytes + std::min(bytes_remaining_, 0), INT32_MAX));
}

void IntervalBudget::UseBudget(int32_t bytes) {
  const int64_t largest_debt = int64_t{target_kbps_} * 100 / 8;  // what 100 ms pay back
  bytes_remaining_ = static_cast<int32_t>(
      std::max({int64_t{bytes_remaining_} - bytes, -largest_debt, int64_t{INT32_MIN}}));
}

PacedSender::PacedSender(PacedSenderCallback* callback, int32_t target_kbps, float pace_multiplier)
    : callback_(callback),
      pace_multiplier_(pace_multiplier),
      media_budget_(FloatToInt32(pace_multiplier * static_cast<float>(target_kbps))),
      last_update_ms_(TickTime::NowMs()) {
  media_budget_.IncreaseBudget(kProcessIntervalMs);
}

int32_t PacedSender::ChangeId(int32_t) { return 0; }

int32_t PacedSender::TimeUntilNextProcess() {
  if (!enabled_) return kIdleIntervalMs;
  std::lock_guard guard(lock_);
  const int64_t elapsed_ms = std::max<int64_t>(TickTime::NowMs() - last_update_ms_, 0);
  return static_cast<int32_t>(std::max<int64_t>(kProcessIntervalMs - elapsed_ms, 0));
}

bool PacedSender::SendPacket(int32_t priority, uint32_t ssrc, uint16_t sequence_number,
                             int64_t capture_time_ms, int32_t bytes) {
  if (!enabled_) return true;
  if (capture_time_ms < 0) capture_time_ms = TickTime::NowMs();
  std::lock_guard guard(lock_);
  PacketList* const list = priority == kHighPacing     ? &high_
                           : priority == kNormalPacing ? &normal_
                           : priority == kLowPacing    ? &low_
                                                       : nullptr;
  if (!list) return true;
  if (list->sequence_numbers.insert(sequence_number).second) {
    list->packets.push_back({ssrc, sequence_number, capture_time_ms, bytes});
  }
  return false;
}

int32_t PacedSender::QueueInMs() const {
  std::lock_guard guard(lock_);
  const int64_t now_ms = TickTime::NowMs();
  int64_t oldest_ms = now_ms;
  for (const PacketList* list : {&high_, &normal_, &low_}) {
    if (!list->packets.empty()) {
      oldest_ms = std::min(oldest_ms, list->packets.front().capture_time_ms);
    }
  }
  return static_cast<int32_t>(now_ms - oldest_ms);
}

void PacedSender::UpdateBitrate(int32_t target_kbps, int32_t maximum_padding_kbps,
                                int32_t pad_up_to_kbps) {
  std::lock_guard guard(lock_);
  media_budget_.SetTarget(FloatToInt32(pace_multiplier_ * static_cast<float>(target_kbps)));
  padding_budget_.SetTarget(maximum_padding_kbps);
  pad_up_to_budget_.SetTarget(pad_up_to_kbps);
}

int32_t PacedSender::Process() {
  const int64_t now_ms = TickTime::NowMs();
  std::unique_lock guard(lock_);
  const int64_t elapsed_ms = std::min(now_ms - last_update_ms_, kLongestCreditMs);
  last_update_ms_ = now_ms;
  if (!enabled_) return 0;
  if (elapsed_ms > 0) {
    for (IntervalBudget* budget : {&media_budget_, &padding_budget_, &pad_up_to_budget_}) {
      budget->IncreaseBudget(static_cast<int32_t>(elapsed_ms));
    }
  }
  while (PacketList* const list = ChooseList(TickTime::NowMs())) {
    const QueuedPacket packet = list->packets.front();
    media_budget_.UseBudget(packet.bytes);
    pad_up_to_budget_.UseBudget(packet.bytes);
    last_media_send_ms_ = TickTime::NowMs();
    guard.unlock();
    const bool done =
        callback_->TimeToSendPacket(packet.ssrc, packet.sequence_number, packet.capture_time_ms);
    guard.lock();
    if (!done) return 0;
    list->packets.pop_front();
    list->sequence_numbers.erase(packet.sequence_number);
  }
  SendPadding(guard);
  return 0;
}

PacedSender::PacketList* PacedSender::ChooseList(int64_t now_ms) {
  const bool has_budget = media_budget_.BytesRemaining() > 0;
  if (!has_budget && now_ms - last_media_send_ms_ <= kLongestMediaPauseMs) return nullptr;
  if (!high_.packets.empty()) return &high_;
  if (!normal_.packets.empty()) return &normal_;
  return has_budget && !low_.packets.empty() ? &low_ : nullptr;
}

void PacedSender::SendPadding(std::unique_lock<std::mutex>& guard) {
  if (!high_.packets.empty() || !normal_.packets.empty() || !low_.packets.empty()) return;
  const int32_t bytes =
      std::min(padding_budget_.BytesRemaining(), pad_up_to_budget_.BytesRemaining());
  if (bytes <= 0) return;
  guard.unlock();
  const int32_t sent = callback_->TimeToSendPadding(bytes);
  guard.lock();
  for (IntervalBudget* budget : {&media_budget_, &padding_budget_, &pad_up_to_budget_}) {
    budget->UseBudget(sent);
  }
}

}  // namespace OrvanRTC
