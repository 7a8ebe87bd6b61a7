// The pictures of one user of a call: what the camera films or the screen shows, the windows with
// the others, and the host program between engine and network.
#ifndef EXAMPLES_CALL_VIDEO_H_
#define EXAMPLES_CALL_VIDEO_H_

#include <chat_engine/chat_engine.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "call_changes.h"
#include "clapperboard.h"
#include "picture_file.h"
#include "scene.h"
#include "simulated_network.h"
#include "view_windows.h"

constexpr int kMostCallUsers = 16;

struct VideoSettings {
  int width = 0;  // 0: voice alone
  int height = 0;
  const Film* film = nullptr;  // what is filmed; see Scene
  int users = 0;               // in the call
  CallChanges changes;
  Claps claps;
  double judged_from = 0;  // s; what is seen and sent until then doesn't count
  uint32_t screens = 0;    // a bit for each user who shares the screen, the lowest for user 1
};

struct SeenVideo {
  int32_t pictures;            // decoded
  int32_t width, height;       // of the last one
  double difference;           // mean of LumaDifference
  double enlarged_difference;  // the same, once small ones have been enlarged to what was filmed
  double greatest_difference;  // of a single picture
  ShownVideo shown;            // in the window
};

struct VideoReport {
  char codec[40];
  int32_t pictures_sent;
  double kbit_per_second;
  double host_seconds;             // processor time of this host: not the engine's
  SeenVideo seen[kMostCallUsers];  // the first is user 1's
};

// The engine gives packets and messages to be sent; one thread sends them, another one brings those
// of the others. A third one changes what there is to film, a fourth one looks at what was
// received.
class CallVideo final : public OrvanRTC::HostVideoTransport, public OrvanRTC::VideoFrameObserver {
 public:
  // A trace gets a line for each picture; it may be null.
  CallVideo(uint32_t uid, const VideoSettings& settings, const NetworkSocket& network,
            OrvanRTC::TraceService* trace, const std::string& folder)
      : uid_(uid), settings_(settings), network_(network), trace_(trace), folder_(folder) {}

  // Between InitAudio and StartCall.
  bool Enable(OrvanRTC::ChatEngine* engine);
  // False when nothing can be filmed. The call's begin is in seconds on the machine's clock, the
  // other one says when the user comes, in seconds of the call.
  bool Begin(double call_begin, double comes);
  void Change(const CallChange& change);
  void Stop();          // before the engine ends
  void TellThatLeft();  // to the others' hosts; after Stop
  // After Stop. False when a file cannot be written.
  bool WriteFiles();
  VideoReport Report() const;

  int32_t SendVideoPacket(const OrvanRTC::VideoPacketInfo* packet) override;
  int32_t SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) override;
  void OnStreamSwitched(uint32_t uid, int32_t stream) override;
  bool OnRenderVideoFrame(uint32_t uid, OrvanRTC::VideoFrameInfo* frame) override;

 private:
  struct Received {
    uint32_t uid;
    Picture picture;
  };
  struct Seen {
    SeenVideo figures{};
    Picture last;
    std::unique_ptr<ClipFile> clip;
  };

  // What is filmed, or what stands in the shared window.
  void Draw(int64_t number, uint32_t user, bool is_window, Picture* picture) const;
  // The whole screen, all the time.
  bool SharesScreen(uint32_t uid) const { return settings_.screens >> (uid - 1) & 1; }
  bool SharesWindow(uint32_t uid) const;  // at some time
  std::vector<uint32_t> Others() const;
  void ShowScene(int64_t number);
  void ChangeScene();
  void SetSource(const std::string& source);
  void SetCodec(double seconds);
  void SendQueued();
  void Receive();
  void Look();
  void Queue(const NetworkPacket& packet);
  std::string SeenName(uint32_t uid) const;  // of files, without their kind

  const uint32_t uid_;
  const VideoSettings settings_;
  const NetworkSocket& network_;
  OrvanRTC::TraceService* const trace_;
  const std::string folder_;  // for what was seen
  OrvanRTC::ChatEngine* engine_ = nullptr;
  OrvanRTC::VideoEngine* video_ = nullptr;
  int camera_ = 0;
  std::atomic<int> page_{0};  // a window that is shared
  Picture scene_;
  ViewWindows windows_;
  std::map<uint32_t, ShownVideo> shown_;
  std::atomic<bool> stop_{false};
  std::atomic<int64_t> bytes_sent_{0};
  std::atomic<int32_t> pictures_sent_{0};  // in the main stream
  std::atomic<int64_t> last_picture_{-1};
  std::atomic<int32_t> codec_{0};  // as the packets say
  std::atomic<double> host_seconds_{0};
  double call_begin_ = 0, judged_from_ = 0, end_ = 0;  // seconds
  std::thread scene_thread_, sender_, receiver_, looker_;

  std::mutex queue_lock_;
  std::condition_variable queued_;
  std::deque<NetworkPacket> queue_;

  std::mutex received_lock_;
  std::condition_variable received_;
  std::deque<Received> to_look_at_;
  std::vector<Picture> looked_at_;  // for the next ones

  std::map<uint32_t, Seen> seen_;  // of the looking thread until it has ended
};

#endif  // EXAMPLES_CALL_VIDEO_H_
