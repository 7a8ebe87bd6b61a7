// What is counted of each remote user's video between two reports to the host.
#ifndef CHAT_ENGINE_VIDEO_HOST_RECEIVER_COUNTS_H_
#define CHAT_ENGINE_VIDEO_HOST_RECEIVER_COUNTS_H_

#include <chat_engine/video_engine.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <vector>

namespace OrvanRTC {

// Any thread may call any operation. A user is known from the first packet until removed; what
// comes of others doesn't count.
class ReceiverCounts {
 public:
  void OnPacket(uint32_t uid, const VideoPacketInfo& packet, int32_t loss_percent);
  void OnDecoded(uint32_t uid, bool succeeded, int32_t decode_ms);
  void OnPicture(uint32_t uid);  // that the decoder handed out
  void OnPictureForWindow(uint32_t uid);
  void OnDrawn(uint32_t uid, int32_t width, int32_t height, int32_t delay_ms);

  // The counts of all users, which begin anew.
  std::vector<VideoReceiverStats> Take(int32_t interval_ms);
  void Remove(std::span<const uint32_t> uids);

 private:
  template <typename Change>
  void ChangeKnown(uint32_t uid, Change change);

  std::mutex lock_;  // taken alone
  std::map<uint32_t, VideoReceiverStats> users_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_HOST_RECEIVER_COUNTS_H_
