#include "modules/pacing/picture_pacer.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

#include "common_video/video_packet.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMostWaiting = 255;  // a whole picture
constexpr int64_t kLateUs = 300000;
// At the host's rate:
constexpr size_t kMostWaitingAtOnePace = 4000;  // a whole picture, however large
constexpr int64_t kAtOnceUs = 100000;           // more than most pictures of a camera take
constexpr size_t kRtpHeaders = 24;              // with the orientation and VP8's

// A packet at a fast pace takes some milliseconds, of which the parts count.
int64_t NowUs() { return 1000 * TickTime::NowMs(); }

}  // namespace

class PicturePacer::Queue {
 public:
  Queue(Send send, Pace pace) : send_(std::move(send)), has_one_pace_(pace == Pace::kOfTheHost) {}

  bool Hold(const std::shared_ptr<Queue>& self, std::span<const uint8_t> bytes, int32_t kbps,
            const Packet& position);
  bool IsLate();
  void Clear();
  void Stop();

 private:
  static bool Run(void* queue) { return static_cast<Queue*>(queue)->SendNext(); }
  bool SendNext();
  void Hasten(int64_t now_us, int32_t from_kbps, int32_t to_kbps);

  const Send send_;
  const bool has_one_pace_;
  std::mutex lock_;  // guards what follows
  std::condition_variable changed_;
  std::deque<Packet> waiting_;
  std::deque<int64_t> due_us_;  // of those
  int64_t free_us_ = 0;         // when the way has room for the next packet
  int32_t kbps_ = 0;            // of the last one
  bool sending_ = false;
  bool stopped_ = false;
  std::unique_ptr<ThreadWrapper> thread_;
  uint32_t thread_id_ = 0;
};

bool PicturePacer::Queue::Hold(const std::shared_ptr<Queue>& self, std::span<const uint8_t> bytes,
                               int32_t kbps, const Packet& position) {
  const int64_t now_us = NowUs();
  std::lock_guard guard(lock_);
  // The host's rate is that of the pictures, and where it is low, headers are as large as they.
  const size_t length = has_one_pace_ ? bytes.size() - std::min(bytes.size(), kRtpHeaders)
                                      : bytes.size() + kUdpHeaders;
  const auto bits = static_cast<int64_t>(8 * length);
  if (has_one_pace_ && kbps > kbps_) Hasten(now_us, kbps_, kbps);
  kbps_ = kbps;
  const int64_t due_us = std::max(free_us_ - (has_one_pace_ ? kAtOnceUs : 0), now_us);
  free_us_ = std::max(free_us_, now_us) + (kbps > 0 ? 1000 * bits / kbps : 0);
  // Behind others also what may leave at once.
  const bool waits = due_us > now_us || !waiting_.empty() || sending_;
  const size_t most_waiting = has_one_pace_ ? kMostWaitingAtOnePace : kMostWaiting;
  if (!waits || stopped_ || waiting_.size() == most_waiting) return false;
  if (!thread_) {
    thread_ = ThreadWrapper::Create(Run, self, kHighPriority, "PicturePacerThread");
    if (!thread_ || !thread_->Start(thread_id_)) {
      thread_.reset();
      return false;
    }
  }
  waiting_.push_back(position);
  waiting_.back().bytes.assign(bytes.begin(), bytes.end());
  due_us_.push_back(due_us);
  changed_.notify_all();
  return true;
}

void PicturePacer::Queue::Hasten(int64_t now_us, int32_t from_kbps, int32_t to_kbps) {
  const auto hasten = [&](int64_t& time_us) {
    if (time_us > now_us) time_us = now_us + (time_us - now_us) * from_kbps / to_kbps;
  };
  std::ranges::for_each(due_us_, hasten);
  hasten(free_us_);
}

bool PicturePacer::Queue::IsLate() {
  std::lock_guard guard(lock_);
  return !due_us_.empty() && NowUs() - due_us_.front() > kLateUs;
}

void PicturePacer::Queue::Clear() {
  std::lock_guard guard(lock_);
  waiting_.clear();
  due_us_.clear();
  free_us_ = 0;
  changed_.notify_all();
}

void PicturePacer::Queue::Stop() {
  std::unique_ptr<ThreadWrapper> thread;
  bool is_own_thread = false;
  {
    std::lock_guard guard(lock_);
    stopped_ = true;
    waiting_.clear();
    due_us_.clear();
    thread = std::move(thread_);
    is_own_thread = thread_id_ == CurrentThreadId();
    changed_.notify_all();
  }
  if (!thread) return;
  if (is_own_thread) {
    thread->SetNotAlive();
  } else {
    thread->Stop();
  }
}

bool PicturePacer::Queue::SendNext() {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [this] { return stopped_ || !waiting_.empty(); });
  if (stopped_) return false;
  const int64_t due_us = due_us_.front();
  const int64_t wait_us = due_us - NowUs();
  if (wait_us > 0) {
    changed_.wait_for(guard, std::chrono::microseconds(wait_us),
                      [&] { return stopped_ || waiting_.empty() || due_us_.front() != due_us; });
    return !stopped_;
  }
  Packet packet = std::move(waiting_.front());
  waiting_.pop_front();
  due_us_.pop_front();
  sending_ = true;
  guard.unlock();
  send_(packet);
  guard.lock();
  sending_ = false;
  return !stopped_;
}

PicturePacer::PicturePacer(Send send, Pace pace)
    : queue_(std::make_shared<Queue>(std::move(send), pace)) {}

bool PicturePacer::Hold(std::span<const uint8_t> bytes, int32_t kbps, const Packet& position) {
  return queue_->Hold(queue_, bytes, kbps, position);
}

bool PicturePacer::IsLate() const { return queue_->IsLate(); }

void PicturePacer::Clear() { queue_->Clear(); }

void PicturePacer::Stop() { queue_->Stop(); }

}  // namespace OrvanRTC
