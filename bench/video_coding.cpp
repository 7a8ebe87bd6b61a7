// The coding module around codecs that take no time, or 50 ms.
//
// Counters: core_percent at 30 pictures a second, allocations a picture; of calls beside a slow
// encoder, the slowest but one in a thousand in microseconds; core_percent of a module that waits.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <thread>
#include <vector>

#include "allocations.h"
#include "modules/video_coding/video_coding_module.h"
#include "tests/modules/video_coding/scripted_encoder.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {
namespace {

constexpr double kPicturesPerSecond = 30;
constexpr uint8_t kPayloadType = 100;

// Sends what the scripted encoder makes of pictures to nobody.
class Sender : public VCMPacketizationCallback {
 public:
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
    module.reset();
  }

  int32_t SendData(FrameType, uint8_t, uint32_t, int64_t, std::span<const uint8_t>,
                   const FragmentationHeader*, const RTPVideoHeader*, int32_t, int32_t) override {
    std::lock_guard guard(lock_);
    encode_allocations = allocations;
    ++sent_;
    changed_.notify_one();
    return 0;
  }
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
  const auto send = [&] {
    sender.module->AddVideoFrame(*picture, nullptr, nullptr);
    sender.WaitFor(++sent);
  };
  for (int i = 0; i < 30; ++i) send();
  const int64_t allocations_before = allocations + sender.encode_allocations;
  const double start_us = ProcessCpuMicroseconds();
  for (auto _ : state) send();
  const auto pictures = static_cast<double>(state.iterations());
  const double picture_us = (ProcessCpuMicroseconds() - start_us) / pictures;
  state.counters["core_percent"] = 100 * kPicturesPerSecond * picture_us / 1e6;
  state.counters["allocations"] =
      static_cast<double>(allocations + sender.encode_allocations - allocations_before) / pictures;
}
BENCHMARK(QueueAndSend)->Unit(benchmark::kMicrosecond);

// The camera's calls while each picture takes 50 ms to encode.
void CallBesideASlowEncoder(benchmark::State& state) {
  Sender sender(std::chrono::milliseconds(50));
  const auto picture = Picture(1280, 720, 0);
  std::vector<double> call_us;
  VideoCodec codec;
  const auto measure = [&](const std::function<void()>& call) {
    const auto start = std::chrono::steady_clock::now();
    call();
    call_us.push_back(
        std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start)
            .count());
  };
  for (int i = 0; i < 30; ++i) sender.module->AddVideoFrame(*picture, nullptr, nullptr);
  for (auto _ : state) {
    measure([&] { sender.module->SendCodec(&codec); });
    measure([&] { sender.module->AddVideoFrame(*picture, nullptr, nullptr); });
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  const auto rank = static_cast<ptrdiff_t>(call_us.size() * 999 / 1000);
  std::nth_element(call_us.begin(), call_us.begin() + rank, call_us.end());
  state.counters["call_us"] = call_us[static_cast<size_t>(rank)];
}
BENCHMARK(CallBesideASlowEncoder)->Iterations(3000)->Unit(benchmark::kMicrosecond);

void WaitForPictures(benchmark::State& state) {
  Sender sender;
  const double start_us = ProcessCpuMicroseconds();
  const auto start = std::chrono::steady_clock::now();
  for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
  const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
  state.counters["core_percent"] = 100 * (ProcessCpuMicroseconds() - start_us) / time.count();
}
BENCHMARK(WaitForPictures)->Iterations(2)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
