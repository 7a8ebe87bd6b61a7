// What is counted of the pictures that leave between two reports to the host.
#ifndef CHAT_ENGINE_VIDEO_HOST_SENT_COUNTS_H_
#define CHAT_ENGINE_VIDEO_HOST_SENT_COUNTS_H_

#include <chat_engine/video_engine.h>

#include <atomic>
#include <cstdint>

namespace OrvanRTC {

// Any thread may call any operation.
class SentCounts {
 public:
  void OnCaptured() { ++captured_; }
  void OnPicture(int32_t width, int32_t height);  // as it goes to the encoder
  void OnPacket(int32_t stream, size_t bytes, int32_t frame_number);

  // Fills in what is known here. The counts begin anew.
  void Take(VideoSendStats* sent);
  int64_t pictures() const { return pictures_; }  // of both streams, since the engine was made

 private:
  struct Stream {
    std::atomic<int32_t> width{640};
    std::atomic<int32_t> height{360};
    std::atomic<int32_t> last_frame_number{0};
    std::atomic<int32_t> bytes{0};
    std::atomic<int32_t> frames{0};  // of the second one only; the encoder counts the main one's
    std::atomic<int32_t> packets{0};
  };
  static VideoSendStreamStats Take(Stream* stream);

  Stream main_;
  Stream second_;  // of low rate
  std::atomic<int32_t> captured_{0};
  std::atomic<int64_t> pictures_{0};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_HOST_SENT_COUNTS_H_
