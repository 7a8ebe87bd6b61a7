// Size and rate of what is sent. A share is shown whole and has its own; all other sources have the
// host's.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_SENT_FORMAT_H_
#define CHAT_ENGINE_VIDEO_SOURCES_SENT_FORMAT_H_

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <optional>
#include <utility>

#include "chat_engine/video/sources/picture_crop.h"
#include "common_video/video_packet.h"

namespace OrvanRTC {

// Any thread may call any operation.
class SentFormat {
 public:
  bool IsShare() const {
    std::lock_guard<std::mutex> guard(lock_);
    return share_.has_value();
  }

  PictureSize Size() const {
    std::lock_guard<std::mutex> guard(lock_);
    return share_ ? FitInto(share_->limit, share_->size) : host_size_;
  }

  // In bit/s; 0 or less: no limit. Plain RTP leaves at the host's own rate, if there is one, as
  // nobody reports how much arrives. So does a share for which the host has set it.
  int32_t MaxBitrate() const {
    std::lock_guard<std::mutex> guard(lock_);
    if (!share_ || share_->has_host_rate) return host_bitrate_;
    if (!CustomCodecModeFlag && host_bitrate_ > 0) return host_bitrate_;
    return share_->size.width * share_->size.height / 230400 * 300000;
  }

  // The host's. False: a share has begun, which keeps its own.
  bool SetSize(PictureSize size) {
    std::lock_guard<std::mutex> guard(lock_);
    if (!share_) host_size_ = size;
    return !share_;
  }

  void SetMaxBitrate(int32_t bits_per_second) {
    std::lock_guard<std::mutex> guard(lock_);
    host_bitrate_ = bits_per_second;
    if (share_) share_->has_host_rate = true;
  }

  // With each source. As those below it answers whether the encoder has to follow.
  bool Begin(bool is_share, PictureSize captured) {
    std::lock_guard<std::mutex> guard(lock_);
    const bool was_share = share_.has_value();
    if (!is_share) share_.reset();
    if (is_share && !was_share) share_.emplace();
    if (is_share) share_->size = share_->newest_size = FitInto(kLargestShare, captured);
    return is_share || was_share;
  }

  // With each picture: one that got another shape would be sent squeezed.
  bool FollowShare(PictureSize captured) {
    std::lock_guard<std::mutex> guard(lock_);
    if (!share_) return false;
    const PictureSize size = FitInto(kLargestShare, captured);
    if (std::exchange(share_->newest_size, size) != size) share_->newest_pictures = 0;
    if (++share_->newest_pictures != kSettledPictures) return false;
    return std::exchange(share_->size, size) != size;
  }

  // Until it ends.
  bool LimitShare(PictureSize limit) {
    std::lock_guard<std::mutex> guard(lock_);
    return share_ && std::exchange(share_->limit, limit) != limit;
  }

 private:
  static constexpr PictureSize kLargestShare = {1280, 1280};
  // Of one size, after which somebody has probably stopped dragging the window's edge.
  static constexpr int32_t kSettledPictures = 5;

  struct Share {
    PictureSize size;
    PictureSize newest_size;
    int32_t newest_pictures = 0;  // of that size
    PictureSize limit = kLargestShare;
    bool has_host_rate = false;
  };

  // The same picture where it has to be smaller, in fours.
  static PictureSize FitInto(PictureSize limit, PictureSize size) {
    const int32_t width = std::max(size.width, 1), height = std::max(size.height, 1);
    return {std::max(std::min({width, limit.width, width * limit.height / height}) & ~3, 4),
            std::max(std::min({height, limit.height, height * limit.width / width}) & ~3, 4)};
  }

  mutable std::mutex lock_;  // taken alone
  PictureSize host_size_ = {640, 360};
  int32_t host_bitrate_ = 0;
  std::optional<Share> share_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_SENT_FORMAT_H_
