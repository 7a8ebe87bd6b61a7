// The jitter buffer's frames in the order of their timestamps.
#ifndef MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_FRAME_LIST_H_
#define MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_FRAME_LIST_H_

#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/video_coding/main/jitter_buffer/frame_buffer.h"

namespace OrvanRTC {

// Timestamps from outside may lie half their range apart, where "newer" orders nothing. So frames
// are found by equality and find their place from the newest on; nothing relies on the order but
// the order itself.
class FrameList {
 public:
  void Insert(VCMFrameBuffer* frame);
  VCMFrameBuffer* Find(uint32_t timestamp) const;  // null: none
  bool Remove(const VCMFrameBuffer* frame);
  VCMFrameBuffer* TakeFront();
  void Clear() { frames_.clear(); }

  bool empty() const { return frames_.empty(); }
  size_t size() const { return frames_.size(); }
  VCMFrameBuffer* Front() const { return frames_.empty() ? nullptr : frames_.front(); }
  VCMFrameBuffer* Back() const { return frames_.empty() ? nullptr : frames_.back(); }
  // Oldest first.
  auto begin() const { return frames_.begin(); }
  auto end() const { return frames_.end(); }

 private:
  std::vector<VCMFrameBuffer*> frames_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_FRAME_LIST_H_
