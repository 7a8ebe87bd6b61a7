// Spreads the packets of large frames over time.
#ifndef MODULES_PACING_PACED_SENDER_H_
#define MODULES_PACING_PACED_SENDER_H_

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <set>

#include "system_wrappers/module.h"

namespace OrvanRTC {

class PacedSenderCallback {
 public:
  // True: sent, or no longer needed. False: ask again later.
  virtual bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number,
                                int64_t capture_time_ms) = 0;
  virtual int32_t TimeToSendPadding(int32_t bytes) = 0;  // bytes sent
  virtual ~PacedSenderCallback() = default;
};

enum PacerPriority : int32_t { kHighPacing = 0, kNormalPacing = 2, kLowPacing = 3 };

// How many bytes may leave now. Debts are kept, unused room is not.
class IntervalBudget {
 public:
  explicit IntervalBudget(int32_t target_kbps) : target_kbps_(target_kbps) {}
  void SetTarget(int32_t target_kbps) { target_kbps_ = target_kbps; }
  void IncreaseBudget(int32_t elapsed_ms);
  void UseBudget(int32_t bytes);
  int32_t BytesRemaining() const { return bytes_remaining_; }

 private:
  int32_t target_kbps_;
  int32_t bytes_remaining_ = 0;
};

// Starts switched off: then every packet may leave at once. Callable from any thread; the callback
// runs on the process thread with no lock held.
class PacedSender : public Module {
 public:
  PacedSender(PacedSenderCallback* callback, int32_t target_kbps, float pace_multiplier);

  int32_t ChangeId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  // True: send it now yourself. False: it is queued, and the callback will ask for it.
  virtual bool SendPacket(int32_t priority, uint32_t ssrc, uint16_t sequence_number,
                          int64_t capture_time_ms, int32_t bytes);
  virtual int32_t QueueInMs() const;

  // What is queued stays queued until the pacer is on again.
  void SetStatus(bool enable) { enabled_ = enable; }
  bool Enabled() const { return enabled_; }
  void UpdateBitrate(int32_t target_kbps, int32_t maximum_padding_kbps, int32_t pad_up_to_kbps);

 private:
  struct QueuedPacket {
    uint32_t ssrc;
    uint16_t sequence_number;
    int64_t capture_time_ms;
    int32_t bytes;
  };
  struct PacketList {
    std::deque<QueuedPacket> packets;
    std::set<uint16_t> sequence_numbers;
  };

  PacketList* ChooseList(int64_t now_ms);
  void SendPadding(std::unique_lock<std::mutex>& guard);

  PacedSenderCallback* const callback_;
  const float pace_multiplier_;
  std::atomic<bool> enabled_ = false;
  mutable std::mutex lock_;  // guards what follows
  IntervalBudget media_budget_;
  IntervalBudget padding_budget_{0};
  IntervalBudget pad_up_to_budget_{0};
  int64_t last_update_ms_;
  int64_t last_media_send_ms_ = 0;
  PacketList high_;
  PacketList normal_;
  PacketList low_;
};

}  // namespace OrvanRTC

#endif  // MODULES_PACING_PACED_SENDER_H_
