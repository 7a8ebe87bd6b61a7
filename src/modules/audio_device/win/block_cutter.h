// Collects packets of any length and hands them on in whole blocks.
#ifndef MODULES_AUDIO_DEVICE_WIN_BLOCK_CUTTER_H_
#define MODULES_AUDIO_DEVICE_WIN_BLOCK_CUTTER_H_

#include <cstdint>
#include <cstring>
#include <vector>

namespace OrvanRTC {

class BlockCutter {
 public:
  BlockCutter(uint32_t room_frames, uint32_t block_frames, uint32_t frame_bytes)
      : block_frames_(block_frames),
        frame_bytes_(frame_bytes),
        data_(size_t{room_frames} * frame_bytes) {}

  // Null data means silence. False when there is no room: nothing was taken.
  bool Append(const uint8_t* data, uint32_t frames) {
    const size_t used = size_t{frames_} * frame_bytes_;
    const size_t more = size_t{frames} * frame_bytes_;
    if (more > data_.size() - used) return false;
    if (data) {
      std::memcpy(data_.data() + used, data, more);
    } else {
      std::memset(data_.data() + used, 0, more);
    }
    frames_ += frames;
    return true;
  }

  uint32_t frames() const { return frames_; }
  bool HasBlock() const { return frames_ >= block_frames_; }
  const uint8_t* block() const { return data_.data(); }

  void DropBlock() {
    frames_ -= block_frames_;
    std::memmove(data_.data(), data_.data() + size_t{block_frames_} * frame_bytes_,
                 size_t{frames_} * frame_bytes_);
  }

 private:
  const uint32_t block_frames_;
  const uint32_t frame_bytes_;
  std::vector<uint8_t> data_;
  uint32_t frames_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_BLOCK_CUTTER_H_
