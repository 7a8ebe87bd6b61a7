#include "modules/pacing/picture_pacer.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr size_t kUdpHeaders = 28;
constexpr size_t kMostWaiting = 255;  // a whole picture

}  // namespace

bool PicturePacer::Hold(std::span<const uint8_t> bytes, int32_t kbps, const Packet& position) {
  const int64_t now_ms = TickTime::NowMs();
  std::lock_guard guard(lock_);
  const int64_t lasts_ms =
      kbps > 0 ? static_cast<int64_t>(8 * (bytes.size() + kUdpHeaders)) / kbps : 0;
  const int64_t due_ms = std::max(free_ms_, now_ms) + lasts_ms;
  free_ms_ = due_ms;
  // Behind others also what may leave at once.
  const bool waits = due_ms > now_ms || !waiting_.empty() || sending_;
  if (!waits || stopped_ || waiting_.size() == kMostWaiting) return false;
  if (!thread_) {
    thread_ = ThreadWrapper::Create(Run, this, kHighPriority, "PicturePacerThread");
    uint32_t thread_id = 0;
    if (!thread_ || !thread_->Start(thread_id)) {
      thread_.reset();
      return false;
    }
  }
  waiting_.push_back(position);
  waiting_.back().bytes.assign(bytes.begin(), bytes.end());
  due_ms_.push_back(due_ms);
  changed_.notify_all();
  return true;
}

void PicturePacer::Stop() {
  std::unique_ptr<ThreadWrapper> thread;
  {
    std::lock_guard guard(lock_);
    stopped_ = true;
    waiting_.clear();
    due_ms_.clear();
    thread = std::move(thread_);
    changed_.notify_all();
  }
  if (thread) thread->Stop();
}

bool PicturePacer::Run(void* pacer) { return static_cast<PicturePacer*>(pacer)->SendNext(); }

bool PicturePacer::SendNext() {
  std::unique_lock guard(lock_);
  changed_.wait(guard, [this] { return stopped_ || !waiting_.empty(); });
  if (stopped_) return false;
  const int64_t wait_ms = due_ms_.front() - TickTime::NowMs();
  if (wait_ms > 0) {
    changed_.wait_for(guard, std::chrono::milliseconds(wait_ms), [this] { return stopped_; });
    return !stopped_;
  }
  Packet packet = std::move(waiting_.front());
  waiting_.pop_front();
  due_ms_.pop_front();
  sending_ = true;
  guard.unlock();
  send_(packet);
  guard.lock();
  sending_ = false;
  return !stopped_;
}

}  // namespace OrvanRTC
