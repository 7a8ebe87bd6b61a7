// Lets the packets of a picture leave one after the other, so that a narrow way has room for the
// voice between them.
#ifndef MODULES_PACING_PICTURE_PACER_H_
#define MODULES_PACING_PICTURE_PACER_H_

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {

// Its thread starts with the first packet that has to wait. Add and Stop may be called on any
// thread.
class PicturePacer {
 public:
  struct Packet {
    std::vector<uint8_t> bytes;
    int32_t frame_type = 0;
    int32_t frame_number = 0;
    int32_t packet_count = 0;
    int32_t packet_index = 0;
  };
  using Send = std::function<void(Packet&)>;

  // `send` is called on the pacer's thread with no lock held.
  explicit PicturePacer(Send send) : send_(std::move(send)) {}
  ~PicturePacer() { Stop(); }

  // False: it may leave at once, and the caller sends it. kbps: 0 for a way without a limit.
  bool Hold(std::span<const uint8_t> bytes, int32_t kbps, const Packet& position);
  // What waits is dropped. Nothing is held any more.
  void Stop();

 private:
  static bool Run(void* pacer);
  bool SendNext();

  const Send send_;
  std::mutex lock_;  // guards what follows
  std::condition_variable changed_;
  std::deque<Packet> waiting_;
  std::deque<int64_t> due_ms_;  // of those
  int64_t free_ms_ = 0;         // when the way has room for the next packet
  bool sending_ = false;
  bool stopped_ = false;
  std::unique_ptr<ThreadWrapper> thread_;
};

}  // namespace OrvanRTC

#endif  // MODULES_PACING_PICTURE_PACER_H_
