// Lets the packets of a picture leave one after the other, so that a narrow way has room for the
// voice between them.
#ifndef MODULES_PACING_PICTURE_PACER_H_
#define MODULES_PACING_PICTURE_PACER_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace OrvanRTC {

// Its thread starts with the first packet that has to wait. Any thread may call Hold, Clear and
// Stop, also from within `send`.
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
  enum class Pace {
    kOfEachPacket,
    // One rate for all: what takes it 100 ms may leave without gaps, and a higher one counts for
    // what waits, too.
    kOfTheHost,
  };

  // `send` is called on the pacer's thread with no lock held.
  explicit PicturePacer(Send send, Pace pace = Pace::kOfEachPacket);
  ~PicturePacer() { Stop(); }

  // False: it may leave at once, and the caller sends it. kbps: 0 for a way without a limit.
  bool Hold(std::span<const uint8_t> bytes, int32_t kbps, const Packet& position);
  // What waits should have left long ago, but `send` takes too much time.
  bool IsLate() const;
  // What waits is dropped.
  void Clear();
  // The same, and nothing is held any more. Returns when no packet is being sent; on the pacer's
  // own thread at once, and where `send` takes longer than two seconds, then.
  void Stop();

 private:
  class Queue;
  const std::shared_ptr<Queue> queue_;  // the thread has a share
};

}  // namespace OrvanRTC

#endif  // MODULES_PACING_PICTURE_PACER_H_
