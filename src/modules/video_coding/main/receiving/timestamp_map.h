// Remembers frames inside a decoder until their pictures come out.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_TIMESTAMP_MAP_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_TIMESTAMP_MAP_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace OrvanRTC {

struct VCMFrameInformation {
  int64_t render_time_ms = 0;
  int64_t decode_start_ms = 0;
};

// A ring in the order of decoding; one place of it stays empty.
class VCMTimestampMap {
 public:
  static constexpr size_t kLength = 32;

  int32_t Add(uint32_t timestamp, const VCMFrameInformation& information);  // -1: forgot the oldest
  // Forgets all frames before this one, too.
  std::optional<VCMFrameInformation> Pop(uint32_t timestamp);

 private:
  struct Entry {
    uint32_t timestamp = 0;
    VCMFrameInformation information;
  };

  static size_t After(size_t index) { return (index + 1) % kLength; }

  std::array<Entry, kLength> entries_;
  size_t next_add_ = 0;
  size_t next_pop_ = 0;  // like next_add_: empty
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_TIMESTAMP_MAP_H_
