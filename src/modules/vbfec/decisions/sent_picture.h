// One picture as it leaves, for those who judge the way by the reports on it.
#ifndef MODULES_VBFEC_DECISIONS_SENT_PICTURE_H_
#define MODULES_VBFEC_DECISIONS_SENT_PICTURE_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

// Times in ms.
struct SentPicture {
  uint32_t number = 0;
  size_t bytes = 0;         // of all packets
  size_t needed_bytes = 0;  // of those that complete it
  int64_t start_ms = 0;     // the first packet leaves
  int64_t left_ms = 0;      // what completes it has left

  bool IsLong() const { return bytes > kLongBytes; }
  double Bits() const { return 8 * static_cast<double>(bytes); }
  double NeededBits() const { return 8 * static_cast<double>(needed_bytes); }

  static constexpr size_t kLongBytes = 40000;  // more than a queue has room for
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECISIONS_SENT_PICTURE_H_
