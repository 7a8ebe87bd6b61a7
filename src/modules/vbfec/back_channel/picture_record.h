// Which frames a remote user reported as received, from the last one that the encoder has taken
// notice of.
#ifndef MODULES_VBFEC_BACK_CHANNEL_PICTURE_RECORD_H_
#define MODULES_VBFEC_BACK_CHANNEL_PICTURE_RECORD_H_

#include <cstdint>
#include <span>
#include <vector>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Without a lock of its own.
class PictureRecord {
 public:
  enum class Outcome {
    kIgnored,
    kRecorded,
    kCountsAnew,  // the user has restarted: forget everything
  };

  // Whether the payload of a picture report has all that it announces.
  static bool IsWhole(std::span<const uint8_t> payload);
  // Only for a whole one.
  Outcome Add(std::span<const uint8_t> payload);

  std::span<const uint8_t> Frames() const { return good_; }  // 1 good, 0 bad or unknown
  uint32_t Start() const { return start_; }                  // frame number of the first one
  uint32_t End() const { return start_ + static_cast<uint32_t>(good_.size()); }  // behind the last

  // Forgets the frames up to and including this one; older ones are no longer accepted.
  void ConsumeUpTo(uint32_t last_frame);
  uint32_t LastConsumed() const { return next_ == 0 ? 0 : next_ - 1; }

 private:
  void ApplyHistory(std::span<const uint8_t> payload);

  static constexpr Tracer trace_{kModuleRtpRtcp};
  uint32_t start_ = 0;
  uint32_t next_ = 0;          // behind the last one consumed
  std::vector<uint8_t> good_;  // at most kMaxFrames
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_BACK_CHANNEL_PICTURE_RECORD_H_
