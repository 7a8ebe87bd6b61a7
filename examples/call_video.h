// The pictures of one user of a call: drawn in place of a camera, and kept as files when they come
// from the others.
#ifndef EXAMPLES_CALL_VIDEO_H_
#define EXAMPLES_CALL_VIDEO_H_

#include <chat_engine/chat_engine.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "simulated_network.h"
#include "test_picture.h"

constexpr int kMostCallUsers = 16;
constexpr int kCallPicturesPerSecond = 15;

struct VideoSize {
  int width = 0;  // 0: voice alone
  int height = 0;
};

struct SeenVideo {
  int32_t pictures;
  double first_after_ms;  // from the begin of the call
  double difference;      // mean of LumaDifference
};

struct VideoReport {
  char codec[40];
  int32_t pictures_sent;
  double kbit_per_second;
  SeenVideo seen[kMostCallUsers];  // the first is user 1's
};

// The engine gives packets and messages to be sent; one thread sends them, another one brings those
// of the others, and a third one is the camera.
class CallVideo final : public OrvanRTC::HostVideoTransport, public OrvanRTC::VideoFrameObserver {
 public:
  CallVideo(uint32_t uid, VideoSize size, const NetworkSocket& network)
      : uid_(uid), size_(size), network_(network) {}

  // Between InitAudio and StartCall.
  bool Enable(OrvanRTC::ChatEngine* engine);
  void Begin();
  void Stop();  // before the engine ends
  // After Stop. False when a file cannot be written.
  bool WriteFiles(const std::string& folder) const;
  VideoReport Report() const;

  int32_t SendVideoPacket(const OrvanRTC::VideoPacketInfo* packet) override;
  int32_t SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) override;
  bool OnRenderVideoFrame(uint32_t uid, OrvanRTC::VideoFrameInfo* frame) override;

 private:
  struct Seen {
    SeenVideo figures{};
    Picture last;
    std::vector<Picture> clip;
  };

  void Film();
  void SendQueued();
  void Receive();
  void Queue(const NetworkPacket& packet);

  const uint32_t uid_;
  const VideoSize size_;
  const NetworkSocket& network_;
  OrvanRTC::VideoEngine* video_ = nullptr;
  OrvanRTC::ExternalVideoSource camera_{};
  std::atomic<bool> stop_{false};
  std::atomic<int64_t> bytes_sent_{0};
  std::atomic<int32_t> pictures_sent_{0};
  std::atomic<int32_t> codec_{0};  // as the packets say
  double begin_ = 0, end_ = 0;     // seconds
  std::thread camera_thread_, sender_, receiver_;

  std::mutex queue_lock_;
  std::condition_variable queued_;
  std::deque<NetworkPacket> queue_;

  std::mutex seen_lock_;
  std::map<uint32_t, Seen> seen_;
};

#endif  // EXAMPLES_CALL_VIDEO_H_
