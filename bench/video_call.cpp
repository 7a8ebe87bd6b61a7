// One engine with a camera and windows, whose pictures come back as those of 1, 4 and 16 remote
// users: everything that a call with pictures costs, and where. Voice is not in it.
//   bench_video_call [SECONDS of each measurement (10)] [FILM.y4m before the camera]
#include <chat_engine/chat_engine.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "examples/scene.h"
#include "platform/sim_camera.h"
#include "platform/sim_desktop.h"

namespace OrvanRTC {
namespace {

// The filming thread takes this name, by which Print leaves its time out of the sum.
constexpr char kHostThread[] = "bench";  // not counted

struct Measurement {
  int width, height, frame_rate, users;
};

// Holds a copy of the bytes, because the packet waits in the queue after the engine's call has
// returned. The pointer in info still refers to the engine's memory until BringBack replaces it.
struct Packet {
  uint32_t uid;  // 0: of a picture, which comes back from everybody
  VideoPacketInfo info;
  std::vector<uint8_t> data;
};

// Nanoseconds that each living thread has run, by its name.
std::map<std::string, double> ThreadTimes() {
  std::map<std::string, double> times;
  // Linux has one directory here for each thread. The first number in schedstat is the time spent
  // on the processor, in nanoseconds.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    std::getline(std::ifstream(thread.path() / "comm"), name);
    double time = 0;
    std::ifstream(thread.path() / "schedstat") >> time;
    // Threads that share a name are added up.
    times[name] += time;
  }
  return times;
}

// Stands for everything around the engine: camera, network and viewer. ShowScene gives pictures to
// the camera, the engine hands back packets through SendVideoPacket, BringBack returns each of
// them as if every remote user had sent it, and OnRenderVideoFrame notes how old the decoded
// picture is. The engine's calls, the network thread and Measure share the queue and the delays,
// both under lock_.
class Host final : public HostVideoTransport, public HostEventHandler, public VideoFrameObserver {
 public:
  Host(const Measurement& measurement, const Film& film)
      : measured_(measurement), scene_{measurement.width, measurement.height, &film} {}

  bool Measure(int seconds) {
    const std::string profile =
        "{\"audioEngine\": {\"maxVideoFrameRate\": " + std::to_string(measured_.frame_rate) + "}}";
    ChatEngine* const engine = createChatEngine(profile.c_str(), nullptr);
    if (engine->InitAudio(this) != 0 || engine->EnableVideo() != 0) return false;
    video_ = engine->GetVideoEngine();
    video_->setHostVideoTransport(this);
    registerVideoFrameObserver(this);
    const SimCameraFormat format = {"I420", measured_.width, measured_.height, 30, 1, 1};
    camera_ = SimCamera_Plug("bench-camera", "Camera", "Camera", &format, 1);
    // Takes the last device in the list, which is expected to be the camera just plugged in.
    video_->setCaptureDevice(video_->getCaptureDeviceCount() - 1);
    video_->setCodecResolution(measured_.width, measured_.height);
    // Users count from 1, because 0 marks the packets of pictures in the queue.
    for (int user = 1; user <= measured_.users; ++user) {
      const int window = SimWindow_Open("User", 0, 0, 320, 180);
      void* const handle = reinterpret_cast<void*>(static_cast<intptr_t>(window));
      userManagerPendingView(0, handle, static_cast<uint32_t>(user));
      userManagerBindUserView(static_cast<uint32_t>(user), handle, 0, 0);
      windows_.push_back(window);
    }
    // Gives the camera a picture before capturing starts.
    ShowScene();
    std::thread filming([this] {
      pthread_setname_np(pthread_self(), kHostThread);
      while (!stop_) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1000 / kScenePicturesPerSecond));
        ShowScene();
      }
    });
    std::thread network([this] { BringBack(); });
    const bool started = video_->startCapture(nullptr) == 0;

    std::this_thread::sleep_for(std::chrono::seconds(3));  // rates and decoders find their way
    const auto before = ThreadTimes();
    {
      // Delays from the time of settling must not enter the percentiles.
      std::lock_guard<std::mutex> guard(lock_);
      delays_ms_.clear();
    }
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    const auto after = ThreadTimes();
    Print(seconds, before, after);

    // Both threads use the engine or the camera, so they are joined before either goes away. A
    // capture that did not start still passes through this cleanup, and only then is false
    // returned.
    stop_ = true;
    ready_.notify_one();
    filming.join();
    network.join();
    video_->stopCapture();
    registerVideoFrameObserver(nullptr);
    destroyChatEngine(engine);
    for (const int window : windows_) SimWindow_Close(window);
    SimCamera_Unplug(camera_);
    return started;
  }

  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    // The 0 sends this packet back from every user.
    Queue({0, *packet, {packet->data, packet->data + packet->length}});
    return 0;
  }
  int32_t SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) override {
    // A message is meant for one user and comes back from that user only.
    Queue({uid, {}, {data, data + length}});
    return static_cast<int32_t>(length);
  }
  bool OnRenderVideoFrame(uint32_t, VideoFrameInfo* frame) override {
    const uint8_t* const row = frame->y + PictureNumberRow(frame->height) * frame->y_stride;
    // The picture carries its own number in a row of its luma, which survives the codec and leads
    // back to the time it was due. A picture due at 12.00 s and seen at 12.15 s gives 150 ms.
    const double delay_ms = 1000 * (SecondsNow() - SceneTime(ReadPictureNumber(row, frame->width)));
    std::lock_guard<std::mutex> guard(lock_);
    delays_ms_.push_back(delay_ms);
    return true;
  }

 private:
  void ShowScene() {
    Picture picture;
    scene_.Draw(SceneNumber(), 1, &picture);
    // The three planes are joined in the order Y, U, V, which is the I420 layout the camera was
    // plugged in with.
    std::vector<uint8_t> bytes = picture.y;
    bytes.insert(bytes.end(), picture.u.begin(), picture.u.end());
    bytes.insert(bytes.end(), picture.v.begin(), picture.v.end());
    SimCamera_Show(camera_, bytes.data(), picture.width, picture.height);
  }

  void Queue(Packet packet) {
    std::lock_guard<std::mutex> guard(lock_);
    packets_.push_back(std::move(packet));
    ready_.notify_one();
  }

  void BringBack() {
    pthread_setname_np(pthread_self(), "receiving");
    std::unique_lock<std::mutex> guard(lock_);
    while (true) {
      // stop_ is set without the lock, so its notification can come just before the wait begins
      // and be missed. The timeout makes the thread look again after 50 ms at the latest.
      ready_.wait_for(guard, std::chrono::milliseconds(50),
                      [this] { return stop_ || !packets_.empty(); });
      if (stop_) return;
      if (packets_.empty()) continue;
      Packet packet = std::move(packets_.front());
      packets_.pop_front();
      // The lock is not held while the engine takes the packet. Otherwise its threads would wait
      // in Queue, and a call back into Queue from this thread would block forever.
      guard.unlock();
      // Points to the copy, since the engine's own buffer may be gone by now.
      packet.info.data = packet.data.data();
      if (packet.uid != 0) {
        video_->receiveNetMessage(packet.uid, packet.data.data(),
                                  static_cast<uint32_t>(packet.data.size()));
      } else {
        for (int user = 1; user <= measured_.users; ++user) {
          video_->receiveNetPacket(static_cast<uint32_t>(user), &packet.info);
        }
      }
      guard.lock();
    }
  }

  void Print(int seconds, const std::map<std::string, double>& before,
             const std::map<std::string, double>& after) {
    const auto print = [this](const std::string& name, double value) {
      printf("%dx%d_at_%d_users_%d_%s: %.1f\n", measured_.width, measured_.height,
             measured_.frame_rate, measured_.users, name.c_str(), value);
    };
    double all = 0;
    for (const auto& [name, time] : after) {
      if (name == kHostThread) continue;
      const auto earlier = before.find(name);
      const double percent =
          (time - (earlier == before.end() ? 0 : earlier->second)) / 1e7 / seconds;
      all += percent;
      // Small shares are not printed but are in the sum.
      if (percent >= 0.5) print("share_percent_of_" + name, percent);
    }
    print("share_percent", all);
    // The engine is still running and adds delays, so the lock is held while they are sorted and
    // read.
    std::lock_guard<std::mutex> guard(lock_);
    if (delays_ms_.empty()) return;
    std::ranges::sort(delays_ms_);
    // Delays of all users are in one list: 600 in 10 s from 4 users make 15.
    print("pictures_a_second_of_each_user",
          static_cast<double>(delays_ms_.size()) / seconds / measured_.users);
    print("delay_p50_ms", delays_ms_[delays_ms_.size() / 2]);
    print("delay_p99_ms", delays_ms_[delays_ms_.size() * 99 / 100]);
  }

  const Measurement measured_;
  const Scene scene_;
  VideoEngine* video_ = nullptr;
  int camera_ = 0;
  std::vector<int> windows_;
  std::atomic<bool> stop_{false};

  std::mutex lock_;
  std::condition_variable ready_;
  std::deque<Packet> packets_;
  std::vector<double> delays_ms_;  // from the camera to the decoded picture
};

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) {
  // Text that is not a number gives 0 and therefore becomes one second.
  const int seconds = argc > 1 ? std::max(1, atoi(argv[1])) : 10;
  Film film;
  if (argc > 2 && !film.Open(argv[2])) {
    fprintf(stderr, "%s is no film\n", argv[2]);
    return 1;
  }
  constexpr OrvanRTC::Measurement kMeasurements[] = {
      {640, 360, 15, 1}, {1280, 720, 30, 1}, {320, 180, 15, 4}, {320, 180, 15, 16}};
  for (const auto& measurement : kMeasurements) {
    // Every measurement has its own host and engine, so nothing queued or learned in one carries
    // over to the next.
    if (!OrvanRTC::Host(measurement, film).Measure(seconds)) {
      fprintf(stderr, "the engine does not start\n");
      return 1;
    }
  }
}
