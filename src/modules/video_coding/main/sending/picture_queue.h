// Captured pictures that wait for the encoder, in frames that are used again and again.
#ifndef MODULES_VIDEO_CODING_MAIN_SENDING_PICTURE_QUEUE_H_
#define MODULES_VIDEO_CODING_MAIN_SENDING_PICTURE_QUEUE_H_

#include <cstddef>
#include <cstdint>
#include <list>
#include <optional>

#include "common_video/i420_video_frame.h"
#include "common_video/video_content_metrics.h"
#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

struct QueuedPicture {
  I420VideoFrame frame;
  std::optional<VideoContentMetrics> metrics;
  std::optional<CodecSpecificInfo> info;
  int64_t queued_ms = 0;
};

// Under its owner's lock. A picture is filled and encoded while it is in a list of its own, outside
// the queue and without the lock.
class PictureQueue {
 public:
  using Picture = std::list<QueuedPicture>;  // of one

  static constexpr size_t kMaxLength = 20;

  bool empty() const { return waiting_.empty(); }

  // An old one to fill, or empty when there is none.
  Picture TakeUnused() { return TakeFirst(&unused_); }

  // Beyond the maximum the oldest gives way.
  void Add(Picture picture) {
    waiting_.splice(waiting_.end(), picture);
    if (waiting_.size() > kMaxLength) GiveBack(TakeFirst(&waiting_));
  }

  Picture TakeOldest() { return TakeFirst(&waiting_); }

  // What was queued before, but for the newest one.
  void LeaveOutBefore(int64_t time_ms) {
    while (waiting_.size() > 1 && waiting_.front().queued_ms < time_ms) GiveBack(TakeOldest());
  }

  void GiveBack(Picture picture) { unused_.splice(unused_.begin(), picture); }

  // Also frees the memory, which otherwise stays for the next time that the encoder is slow: new
  // pages would hold up the camera.
  void Clear() {
    waiting_.clear();
    unused_.clear();
  }

 private:
  static Picture TakeFirst(std::list<QueuedPicture>* from) {
    Picture first;
    if (!from->empty()) first.splice(first.begin(), *from, from->begin());
    return first;
  }

  std::list<QueuedPicture> waiting_;
  std::list<QueuedPicture> unused_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_SENDING_PICTURE_QUEUE_H_
