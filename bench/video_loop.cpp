// An engine whose pictures, 320 x 180 at 15 a second, come back as those of 1, 8 and 32 remote
// users, in real time. Arguments: seconds of each measurement (5), and how long each picture is
// held where it comes out of the decoder, in ms (0 and 5 when not given).
//
// The share is the processor time of all receiveNetPacket calls together, of one core. Delays run
// from the picture's first SendVideoPacket to its OnRenderVideoFrame.
#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "chat_engine/engine_parts.h"
#include "chat_engine/video/host/video_registrations.h"
#include "system_wrappers/tick_time.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

constexpr int kWidth = 320;
constexpr int kHeight = 180;
constexpr int kPicturesPerSecond = 15;
constexpr uint32_t kFirstUser = 7;
// The 32 users are shared among four network threads, while 1 or 8 users get a single one.
constexpr int kUsersPerThread = 8;  // of the host's network
// A picture is known by its luma, which a codec may change a little.
constexpr int kLumas = 8;
// The lumas run from 16 to 16 + 7 * 28 = 212, far enough apart to be told from one another after
// coding.
constexpr int kLumaStep = 28;

using Clock = std::chrono::steady_clock;

// Reorders the values it is given. The rank is cut to a whole index: of 2400 values, 99 percent
// picks 2399 * 0.99 = 2375. An empty vector gives 0.
double Percentile(std::vector<double>* values, double percent) {
  if (values->empty()) return 0;
  const auto at = values->begin() +
                  static_cast<ptrdiff_t>(static_cast<double>(values->size() - 1) * percent / 100);
  std::nth_element(values->begin(), at, values->end());
  return *at;
}

// The copied info still points at the sender's bytes, so a reader has to point it at data first,
// as NetworkThread::Run does.
struct Packet {
  VideoPacketInfo info;
  std::vector<uint8_t> data;
};

// Hands what the engine sends to some of the users, and measures how long the engine takes it.
class NetworkThread {
 public:
  NetworkThread(VideoEngine* engine, uint32_t first_user, int users)
      : engine_(engine), first_user_(first_user), users_(users), thread_([this] { Run(); }) {}
  ~NetworkThread() { Stop(); }

  // Packets still queued are dropped, because Run looks at stop_ before it takes one. A second
  // call, such as the destructor's after Print, finds nothing to join.
  void Stop() {
    {
      std::lock_guard<std::mutex> guard(lock_);
      stop_ = true;
      ready_.notify_one();
    }
    if (thread_.joinable()) thread_.join();
  }

  void Queue(const std::shared_ptr<const Packet>& packet) {
    std::lock_guard<std::mutex> guard(lock_);
    packets_.push_back(packet);
    ready_.notify_one();
  }

  // Run writes both results without the lock. Only the join in Stop makes them readable from
  // another thread.
  std::vector<double> call_us;  // after Stop
  double cpu_us = 0;

 private:
  void Run() {
    std::unique_lock<std::mutex> guard(lock_);
    for (;;) {
      ready_.wait(guard, [this] { return stop_ || !packets_.empty(); });
      if (stop_) return;
      const std::shared_ptr<const Packet> packet = packets_.front();
      packets_.pop_front();
      // The calls into the engine run unlocked, so that Queue, called from the engine's sending
      // side, need not wait for them.
      guard.unlock();
      VideoPacketInfo info = packet->info;
      info.data = packet->data.data();
      // Processor time is taken once around all users of this thread and gives the share. Each
      // call is timed by the wall clock and gives the percentile.
      const double cpu_start = CpuMicroseconds();
      for (int i = 0; i < users_; ++i) {
        const Clock::time_point start = Clock::now();
        engine_->receiveNetPacket(first_user_ + static_cast<uint32_t>(i), &info);
        call_us.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
      }
      cpu_us += CpuMicroseconds() - cpu_start;
      guard.lock();
    }
  }

  VideoEngine* const engine_;
  const uint32_t first_user_;
  const int users_;
  std::mutex lock_;
  std::condition_variable ready_;
  std::deque<std::shared_ptr<const Packet>> packets_;
  bool stop_ = false;
  // Declared last, because Run starts during construction and uses every member above.
  std::thread thread_;
};

// Plays the network and the viewers of one engine. Measure pushes a picture, the engine's packets
// come back through SendVideoPacket, the network threads hand each to every user, and
// OnRenderVideoFrame finds the sending time by the picture's luma. Engine callbacks and Measure
// meet in the atomics and in delays_ms_.
class Host : public HostVideoTransport, public VideoFrameObserver {
 public:
  Host(int users, int decode_ms) : users_(users), decode_ms_(decode_ms) {
    engine_.reset(CreateVideoEngine(nullptr, nullptr));
    engine_->setHostVideoTransport(this);
    VideoFrameObserverObject().Set(this);
    SetExternalVideoSource(&source_);
    engine_->init();
    for (int first = 0; first < users; first += kUsersPerThread) {
      network_.push_back(std::make_unique<NetworkThread>(engine_.get(),
                                                         kFirstUser + static_cast<uint32_t>(first),
                                                         std::min(kUsersPerThread, users - first)));
    }
    // Set once network_ is complete, because SendVideoPacket walks that vector without a lock.
    // Packets sent before this are accepted and dropped.
    listening_ = true;
  }

  ~Host() {
    SetExternalVideoSource(nullptr);
    // The network threads hold a plain pointer to the engine, so they are joined before it goes.
    // The observer stays registered until the engine is gone.
    network_.clear();
    engine_.reset();
    VideoFrameObserverObject().Set(nullptr);
  }

  // Works once for each Host, as Print stops the network threads for good.
  void Measure(int seconds) {
    std::vector<uint8_t> picture(kWidth * kHeight * 3 / 2, 128);
    const int count = seconds * kPicturesPerSecond;
    Clock::time_point next = Clock::now();
    for (int i = 0; i < count; ++i) {
      // The luma number and the cleared flag have to be in place before the push, since the first
      // packet may come at once and stores its time under that number.
      picture_ = i % kLumas;
      std::fill_n(picture.begin(), kWidth * kHeight,
                  static_cast<uint8_t>(16 + picture_ * kLumaStep));
      is_sent_ = false;
      source_.push(source_.context, picture.data(), kWidth, kHeight, 0, TickTime::NowMs());
      // Counting from the previous due time instead of from now keeps a slow push from shifting
      // all later pictures.
      next += std::chrono::microseconds(1'000'000 / kPicturesPerSecond);
      std::this_thread::sleep_until(next);
    }
    // Gives the last pictures time to arrive, or they would count as lost.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    Print(seconds, count);
  }

 private:
  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    // Only the first packet after a push finds the flag unset, so a picture of several packets
    // keeps its earliest time.
    if (!is_sent_.exchange(true)) sent_[static_cast<size_t>(picture_)] = Clock::now();
    if (!listening_) return 0;
    // The network threads read the bytes after this call has returned, so they get a copy, one
    // shared by all of them.
    const auto copy = std::make_shared<const Packet>(
        Packet{*packet, {packet->data, packet->data + packet->length}});
    for (const auto& thread : network_) thread->Queue(copy);
    return 0;
  }
  int32_t SendVideoMessage(uint32_t, const uint8_t*, uint32_t length) override {
    return static_cast<int32_t>(length);
  }

  bool OnRenderVideoFrame(uint32_t, VideoFrameInfo* frame) override {
    // Rounds to the nearest step: luma 100 is sent for picture 3, and a decoded 97 gives (97 - 16
    // + 14) / 28 = 3. A slot is used again after eight pictures, about 533 ms, so delays have to
    // stay below that.
    const auto picture = static_cast<size_t>((frame->y[0] - 16 + kLumaStep / 2) / kLumaStep);
    const double delay_ms =
        std::chrono::duration<double, std::milli>(Clock::now() - sent_[picture % kLumas].load())
            .count();
    // The delay is already taken, so a picture's own hold is not in it. Sleeping before the lock
    // keeps users from waiting for each other's holds.
    if (decode_ms_ > 0) std::this_thread::sleep_for(std::chrono::milliseconds(decode_ms_));
    std::lock_guard<std::mutex> guard(lock_);
    delays_ms_.push_back(delay_ms);
    return true;
  }

  void Print(int seconds, int pictures) {
    std::vector<double> call_us;
    double cpu_us = 0;
    for (const auto& thread : network_) {
      thread->Stop();
      call_us.insert(call_us.end(), thread->call_us.begin(), thread->call_us.end());
      cpu_us += thread->cpu_us;
    }
    std::lock_guard<std::mutex> guard(lock_);
    const auto print = [this](const char* name, double value) {
      std::printf("users_%d_decode_%d_%s: %.2f\n", users_, decode_ms_, name, value);
    };
    // Counts deliveries: one packet handed to 32 users counts 32 times.
    print("packets_per_second", static_cast<double>(call_us.size()) / seconds);
    // A full core is 1,000,000 us a second, so 500,000 us in 5 seconds is 10 percent.
    print("receive_share_percent", cpu_us / seconds / 10000);
    print("receive_p999_us", Percentile(&call_us, 99.9));
    // Each user should see every pushed picture, 75 * 32 = 2400 in 5 seconds. One that was never
    // sent counts as lost too.
    print("lost_pictures", pictures * users_ - static_cast<double>(delays_ms_.size()));
    print("delay_p99_ms", Percentile(&delays_ms_, 99));
  }

  const int users_;
  const int decode_ms_;
  std::unique_ptr<VideoEngineControl> engine_;
  ExternalVideoSource source_ = {};
  std::vector<std::unique_ptr<NetworkThread>> network_;
  std::atomic<bool> listening_{false};

  std::atomic<int> picture_{0};
  std::atomic<bool> is_sent_{false};
  std::array<std::atomic<Clock::time_point>, kLumas> sent_ = {};

  std::mutex lock_;
  std::vector<double> delays_ms_;
};

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) {
  const int seconds = argc > 1 ? std::max(1, std::atoi(argv[1])) : 5;
  std::vector<int> decode_times = {0, 5};
  if (argc > 2) decode_times = {std::atoi(argv[2])};
  for (const int decode_ms : decode_times) {
    // Each Host is destroyed before the next is made, so their global registrations do not
    // overlap.
    for (const int users : {1, 8, 32}) OrvanRTC::Host(users, decode_ms).Measure(seconds);
  }
}
