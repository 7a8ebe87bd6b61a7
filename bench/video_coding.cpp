// The coding module around codecs that take no time, or 50 ms.
//
// Counters: core_percent at 30 pictures a second, allocations a picture; of calls beside a slow
// codec, the slowest but one in a thousand in microseconds; core_percent of a module that waits,
// and of receiving 16 users with 150 packets a second each.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <thread>
#include <vector>

#include "allocations.h"
#include "modules/video_coding/main/receiving/video_receiver.h"
#include "modules/video_coding/video_coding_module.h"
#include "tests/modules/video_coding/jitter_buffer/received_packets.h"
#include "tests/modules/video_coding/receiving/scripted_decoder.h"
#include "tests/modules/video_coding/scripted_encoder.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

constexpr double kPicturesPerSecond = 30;
constexpr uint8_t kPayloadType = 100;

// Sends what the scripted encoder makes of pictures to nobody.
class Sender : public VCMPacketizationCallback {
 public:
  // Sets up a module whose encoder is scripted and, if asked, sleeps for encode_time in each
  // picture. The lambda copies encode_time, because it runs long after the constructor has
  // returned.
  explicit Sender(std::chrono::milliseconds encode_time = {}) {
    encoder_.note_pictures = false;
    encoder_.on_encode = [=, this](const I420VideoFrame& frame,
                                   const std::vector<VideoFrameType>& types) {
      if (encode_time.count() > 0) std::this_thread::sleep_for(encode_time);
      return encoder_.Deliver(frame, types[0]);
    };
    module->InitializeSender();
    module->RegisterTransportCallback(this);
    module->RegisterExternalEncoder(&encoder_, kPayloadType, false);
    VideoCodec codec;
    VideoCodingModule::GetCodec(0, &codec);
    module->RegisterSendCodec(&codec, 1, 1200);
  }
  ~Sender() {
    module->RegisterTransportCallback(nullptr);
    // As the first member, the module would be destroyed last, after the encoder and the lock that
    // it may still use. It is therefore released here, while they exist.
    module.reset();
  }

  int32_t SendData(FrameType, uint8_t, uint32_t, int64_t, std::span<const uint8_t>,
                   const FragmentationHeader*, const RTPVideoHeader*, int32_t, int32_t) override {
    std::lock_guard guard(lock_);
    // Copies the counter on the thread that delivers the picture. The lock makes the value visible
    // to whoever returns from WaitFor.
    encode_allocations = allocations;
    ++sent_;
    changed_.notify_one();
    return 0;
  }
  // The count is a total since construction, not a number of further pictures, so one that was
  // sent before the wait began is not missed.
  void WaitFor(int64_t count) {
    std::unique_lock guard(lock_);
    changed_.wait(guard, [&] { return sent_ >= count; });
  }

  std::shared_ptr<VideoCodingModule> module = VideoCodingModule::Create(0);
  int64_t encode_allocations = 0;  // of the encode thread so far

 private:
  ScriptedEncoder encoder_;
  std::mutex lock_;
  std::condition_variable changed_;
  int64_t sent_ = 0;
};

// The whole process, so the encode thread counts, too.
void QueueAndSend(benchmark::State& state) {
  Sender sender;
  const auto picture = Picture(1280, 720, 0);
  int64_t sent = 0;
  // Waits for each picture before the next is added, so one at a time is under way. The local
  // count has to keep step with sent_, which is why the first pictures go through here as well.
  const auto send = [&] {
    sender.module->AddVideoFrame(*picture, nullptr, nullptr);
    sender.WaitFor(++sent);
  };
  // Thirty pictures go ahead of the measurement, to keep the costs of starting out of it.
  for (int i = 0; i < 30; ++i) send();
  const int64_t allocations_before = allocations + sender.encode_allocations;
  const double start_us = ProcessCpuMicroseconds();
  for (auto _ : state) send();
  const auto pictures = static_cast<double>(state.iterations());
  const double picture_us = (ProcessCpuMicroseconds() - start_us) / pictures;
  // Time for one picture times pictures a second: 500 microseconds make 15000 in each second, or
  // 1.5 percent.
  state.counters["core_percent"] = 100 * kPicturesPerSecond * picture_us / 1e6;
  state.counters["allocations"] =
      static_cast<double>(allocations + sender.encode_allocations - allocations_before) / pictures;
}
BENCHMARK(QueueAndSend)->Unit(benchmark::kMicrosecond);

// Measures elapsed time and not processor time, because a call that waits for a lock uses hardly
// any processor.
class CallTimes {
 public:
  void Measure(const std::function<void()>& call) {
    const auto start = std::chrono::steady_clock::now();
    call();
    us_.push_back(
        std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start)
            .count());
  }
  double SlowestButOneInAThousand() {
    // With 6000 times the rank is 5994, which leaves five slower ones above it. There has to be at
    // least one time, or the rank would point past the end.
    const auto rank = static_cast<ptrdiff_t>(us_.size() * 999 / 1000);
    // Puts the right value at the rank without sorting everything; the order of the calls is lost.
    std::nth_element(us_.begin(), us_.begin() + rank, us_.end());
    return us_[static_cast<size_t>(rank)];
  }

 private:
  std::vector<double> us_;
};

// The camera's calls while each picture takes 50 ms to encode.
void CallBesideASlowEncoder(benchmark::State& state) {
  Sender sender(std::chrono::milliseconds(50));
  const auto picture = Picture(1280, 720, 0);
  CallTimes times;
  VideoCodec codec;
  // These are added without waiting, so the encoder has work when the measured calls begin.
  for (int i = 0; i < 30; ++i) sender.module->AddVideoFrame(*picture, nullptr, nullptr);
  for (auto _ : state) {
    times.Measure([&] { sender.module->SendCodec(&codec); });
    times.Measure([&] { sender.module->AddVideoFrame(*picture, nullptr, nullptr); });
    // Spreads the calls over at least three seconds, so that many of them fall into the 50 ms of
    // an encoding.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  state.counters["call_us"] = times.SlowestButOneInAThousand();
}
BENCHMARK(CallBesideASlowEncoder)->Iterations(3000)->Unit(benchmark::kMicrosecond);

void WaitForPictures(benchmark::State& state) {
  Sender sender;
  const double start_us = ProcessCpuMicroseconds();
  const auto start = std::chrono::steady_clock::now();
  // No picture is ever added, so the processor time is what the process uses while idle.
  for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
  const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
  // Both times are in microseconds: 20000 used in two seconds are 1 percent.
  state.counters["core_percent"] = 100 * (ProcessCpuMicroseconds() - start_us) / time.count();
}
BENCHMARK(WaitForPictures)->Iterations(2)->Unit(benchmark::kMicrosecond);

// One user's packets of 1,200 bytes, ten for each of 15 frames a second, in the standard mode.
class Receiver {
 public:
  static constexpr int kPacketsPerFrame = 10;
  // RTP video runs at 90000 ticks a second, and 90000 / 15 is 6000.
  static constexpr uint32_t kTicksPerFrame = 6000;

  Receiver(int32_t uid, const Clock* clock) : receiver_(uid, clock) {
    receiver_.InitializeReceiver();
    VideoCodec codec;
    VideoCodingModule::GetCodec(0, &codec);
    receiver_.RegisterReceiveCodec(&codec, 1, false);
    receiver_.RegisterExternalDecoder(&decoder, codec.payload_type, true);
    receiver_.SetReceiverRobustnessMode(0, 0);
    receiver_.SetMinReceiverDelay(200);
    first_.codec = kRtpVideoVP8;
    first_.bytes = 1200;
  }

  // Builds the packets of the next frame, which TakePacket then hands over one by one, so it has
  // to be called first. Numbers and timestamps follow on without a gap from frame to frame.
  void NextFrame() {
    first_.timestamp += kTicksPerFrame;
    first_.number += kPacketsPerFrame;
    // The picture number has 15 bits, so 32767 is followed by 0.
    first_.vp8.pictureId = static_cast<int16_t>((first_.vp8.pictureId + 1) & 0x7FFF);
    first_.type = first_.vp8.pictureId % 30 == 0 ? kVideoFrameKey : kVideoFrameDelta;
    packets_ = FrameOfPackets(first_, kPacketsPerFrame);
  }
  void TakePacket(int i) {
    receiver_.IncomingPacket(payload_, packets_[static_cast<size_t>(i)].Header());
  }
  int32_t Decode(uint16_t max_wait_ms) { return receiver_.Decode(max_wait_ms); }

  // Declared before receiver_, which holds its address, and so destroyed after it.
  ScriptedDecoder decoder;

 private:
  const std::vector<uint8_t> payload_ = std::vector<uint8_t>(1200, 1);
  ReceivedPacket first_;
  std::vector<ReceivedPacket> packets_;
  VideoReceiver receiver_;
};

void ReceiveSixteenUsers(benchmark::State& state) {
  constexpr double kFramesPerSecond = 15;
  SettableClock clock(100000);
  std::vector<std::unique_ptr<Receiver>> users;
  for (int32_t uid = 1; uid <= 16; ++uid) users.push_back(std::make_unique<Receiver>(uid, &clock));
  int64_t missing = 0;
  double cpu_us = 0;
  int64_t frames = 0;
  for (auto _ : state) {
    // Building the packets is the sender's work and stays outside the measured time.
    for (auto& user : users) user->NextFrame();
    const double start_us = ProcessCpuMicroseconds();
    // Takes packet i of every user before the next one of any, as the streams would mix on a
    // network.
    for (int i = 0; i < Receiver::kPacketsPerFrame; ++i) {
      for (auto& user : users) user->TakePacket(i);
    }
    // Every packet of the frame is in by now, so a decoder that has to wait or fails counts as a
    // missing frame.
    for (auto& user : users) missing += user->Decode(0) != 0;
    cpu_us += ProcessCpuMicroseconds() - start_us;
    // Empties the decoder's record outside the measured time, so that it does not grow with the
    // iterations.
    for (auto& user : users) user->decoder.past.clear();
    // Computed from the frame count and not by adding 66 ms each time, so rounding does not build
    // up: 66, 133, 200.
    clock.SetMs(100000 + ++frames * 1000 / 15);
  }
  if (missing > 0) state.SkipWithError("a frame did not come through");
  const auto iterations = static_cast<double>(state.iterations());
  // An iteration is one frame from each of the 16 users, so 15 of them make a second.
  state.counters["core_percent"] = 100 * kFramesPerSecond * cpu_us / iterations / 1e6;
}
BENCHMARK(ReceiveSixteenUsers)->Unit(benchmark::kMicrosecond);

// Packets that come while each picture takes 50 ms to decode.
void ReceiveBesideASlowDecoder(benchmark::State& state) {
  Receiver user(1, Clock::SystemClock());
  // Runs on the decoding thread and holds it for 50 ms in each picture, while this thread goes on
  // inserting.
  user.decoder.note = [](const ScriptedDecoder&) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  };
  std::atomic<bool> stop = false;
  std::thread decoding([&] {
    while (!stop) user.Decode(20);
  });
  CallTimes times;
  int packet = 0;
  for (auto _ : state) {
    // After ten packets the next frame begins. Only this thread touches the prepared packets;
    // Decode uses just the receiver.
    if (packet == 0) user.NextFrame();
    times.Measure([&] { user.TakePacket(packet); });
    packet = (packet + 1) % Receiver::kPacketsPerFrame;
    // 15 frames of ten packets are 150 a second, one about every 6667 microseconds.
    std::this_thread::sleep_for(std::chrono::microseconds(6667));
  }
  stop = true;
  // The thread uses the receiver and the flag, both local, so it has to end before they do. Decode
  // waits 20 ms at most for a frame, so the flag is soon seen.
  decoding.join();
  state.counters["call_us"] = times.SlowestButOneInAThousand();
}
BENCHMARK(ReceiveBesideASlowDecoder)->Iterations(1500)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
