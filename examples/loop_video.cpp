// The smallest call with pictures: one engine sees itself. The host draws the pictures and takes
// them back, so no camera and no window is needed; what the engine sends comes back as if user 7
// had sent it.
//   loop_video [SECONDS] [PROFILE]
#include <chat_engine/chat_engine.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <fstream>
#include <mutex>
#include <sstream>
#include <thread>
#include <vector>

#include "test_picture.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr uint32_t kUser = 7;
constexpr int kWidth = 640, kHeight = 360, kPicturesPerSecond = 15;
constexpr int kCheckUsersEvery = 2 * kPicturesPerSecond;  // pictures

// The copied info still points to the engine's data, not to the copy beside it; Loop sets the
// pointer right before use.
struct Packet {
  bool is_message;
  OrvanRTC::VideoPacketInfo info;  // of a picture's packet
  std::vector<uint8_t> data;
};

// Pictures pushed by main come out as packets and messages, go through one queue, which keeps
// their order, and return decoded in OnRenderVideoFrame. lock_ guards the queue, stop_ and the two
// sums.
class LoopHost final : public OrvanRTC::HostVideoTransport,
                       public OrvanRTC::HostEventHandler,
                       public OrvanRTC::VideoFrameObserver {
 public:
  // Sending only queues; another thread brings everything back.
  int32_t SendVideoPacket(const OrvanRTC::VideoPacketInfo* packet) override {
    Queue({false, *packet, {packet->data, packet->data + packet->length}});
    return 0;
  }
  int32_t SendVideoMessage(uint32_t, const uint8_t* data, uint32_t length) override {
    Queue({true, {}, {data, data + length}});
    return static_cast<int32_t>(length);
  }

  void Loop(OrvanRTC::VideoEngine* video) {
    std::unique_lock<std::mutex> guard(lock_);
    while (!stop_) {
      // The condition covers a Stop or a packet that came while nobody was waiting, so no wake-up
      // is lost and no time limit is needed.
      ready_.wait(guard, [this] { return stop_ || !packets_.empty(); });
      while (!packets_.empty()) {
        Packet packet = std::move(packets_.front());
        packets_.pop_front();
        // The lock is free during the engine's calls, because what they lead to may need it: Queue
        // for sending, OnRenderVideoFrame for the sums.
        guard.unlock();
        packet.info.data = packet.data.data();
        if (packet.is_message) {
          video->receiveNetMessage(kUser, packet.data.data(),
                                   static_cast<uint32_t>(packet.data.size()));
        } else {
          video->receiveNetPacket(kUser, &packet.info);
        }
        guard.lock();
      }
    }
  }

  void Stop() {
    std::lock_guard<std::mutex> guard(lock_);
    stop_ = true;
    ready_.notify_one();
  }

  void OnFirstFrameDecoded(uint32_t uid, int32_t width, int32_t height) override {
    printf("first picture: user %u, %d x %d, after %.0f ms\n", uid, width, height,
           std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
  }

  // Every picture of user 7, on the thread that decodes them.
  bool OnRenderVideoFrame(uint32_t, OrvanRTC::VideoFrameInfo* frame) override {
    Picture seen;
    CopyPicture(*frame, &seen);
    Picture drawn;
    // The number read from the picture tells which one to draw again for comparison. So lost or
    // late pictures don't shift the rest: if 41 is missing, 42 is still compared with 42.
    DrawTestPicture(kWidth, kHeight, ReadPictureNumber(seen), kUser, &drawn);
    // Locked only now, so that copying and drawing don't hold up the queue.
    std::lock_guard<std::mutex> guard(lock_);
    ++pictures_seen;
    difference += LumaDifference(seen, drawn);
    return true;
  }

  // Also the zero of main's schedule, and taken before the engine is set up, so the time to the
  // first picture includes that.
  const Clock::time_point begin = Clock::now();
  int pictures_seen = 0;
  double difference = 0;  // the sum

 private:
  void Queue(Packet packet) {
    std::lock_guard<std::mutex> guard(lock_);
    packets_.push_back(std::move(packet));
    ready_.notify_one();
  }

  std::mutex lock_;
  std::condition_variable ready_;
  std::deque<Packet> packets_;
  bool stop_ = false;
};

// Milliseconds of the steady clock, which doesn't jump when the time of day is set.
int64_t MonotonicMs() {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch())
      .count();
}

}  // namespace

int main(int argc, char** argv) {
  const int seconds = argc > 1 ? atoi(argv[1]) : 10;
  std::ostringstream profile;
  if (argc > 2) profile << std::ifstream(argv[2]).rdbuf();

  LoopHost host;
  OrvanRTC::ChatEngine* engine = createChatEngine(profile.str().c_str(), nullptr);
  if (engine->InitAudio(&host) != 0 || engine->EnableVideo() != 0) {
    fprintf(stderr, "loop_video: the engine does not start\n");
    return 1;
  }
  OrvanRTC::VideoEngine* video = engine->GetVideoEngine();
  OrvanRTC::ExternalVideoSource camera{};
  video->setHostVideoTransport(&host);
  registerVideoFrameObserver(&host);
  // Nothing here fills in camera.push and camera.context, so registering has to do it before the
  // first push. The engine is given a pointer, so camera must stay in place until it is
  // unregistered.
  registerVideoSource(&camera);
  std::thread loop([&] { host.Loop(video); });

  const int pictures = seconds * kPicturesPerSecond;
  for (int i = 0; i < pictures; ++i) {
    // Each time is counted from the beginning, so delays don't add up: picture 1 is due after
    // 66666 us, picture 15 after exactly a second. If setting up took 150 ms, the first three are
    // pushed without waiting.
    std::this_thread::sleep_until(host.begin +
                                  std::chrono::microseconds(1000000) * i / kPicturesPerSecond);
    Picture drawn;
    DrawTestPicture(kWidth, kHeight, i, kUser, &drawn);
    const std::vector<uint8_t> picture = ToNv21(drawn);
    camera.push(camera.context, picture.data(), kWidth, kHeight, 0, MonotonicMs());
    // At picture 0 and then every 30 pictures, that is every 2 seconds.
    if (i % kCheckUsersEvery == 0) video->checkRemoteUsers();
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(500));  // the last ones are under way

  // First no more pictures go in or come out, then the loop ends, and only then the engine, as the
  // loop still calls video until it is joined.
  registerVideoSource(nullptr);
  registerVideoFrameObserver(nullptr);
  host.Stop();
  loop.join();
  destroyChatEngine(engine);
  printf("pictures sent: %d\npictures seen: %d\n", pictures, host.pictures_seen);
  // The differences are averaged before Psnr turns them into decibels; the check keeps the
  // division from having a zero below.
  if (host.pictures_seen > 0) printf("PSNR: %.1f dB\n", Psnr(host.difference / host.pictures_seen));
  return host.pictures_seen > 0 ? 0 : 1;
}
