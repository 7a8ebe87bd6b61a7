// A whole sound device at work: what its threads and the simulated machine cost, beside as many
// threads that only wake each other, and how evenly the engine's callbacks come while four cores
// are busy. One argument: seconds to run (60).
#include <time.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <thread>
#include <vector>

#include "modules/audio_device/audio_device_module.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {
namespace {

using SteadyClock = std::chrono::steady_clock;

// Takes three measurements in turn. First come the bare wake-ups of three threads, then a real
// sound device that calls an engine doing next to nothing, then the same device while busy threads
// load the machine. The clock read here covers the whole process, so a share includes every thread
// that runs meanwhile, and the caller has to sleep to stay out of it. The callbacks note their
// intervals in two histograms, which are cleared before the load and printed after the device has
// stopped.
double ProcessorSeconds() {
  timespec time;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

// Intervals between the calls of one direction, by whole milliseconds.
class Intervals {
 public:
  // Each object must be noted by one thread only, since last_ is a plain field. The counts are
  // atomic, so another thread can clear them meanwhile.
  void Note() {
    const auto now = SteadyClock::now();
    // A default time point means that there was no call before, so the first call only sets the
    // start.
    if (last_ != SteadyClock::time_point()) {
      const auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(now - last_).count();
      // Milliseconds are cut, not rounded: 19.9 ms counts as 19. Everything from 50 ms up shares
      // the last place, so 73 ms is counted at 50.
      ++counts_[ms < kLongest ? ms : kLongest];
    }
    last_ = now;
  }
  // Leaves last_ alone, so the next call still counts the interval that began before the clearing.
  void Clear() {
    for (auto& count : counts_) count = 0;
  }
  void Print(const char* name) const {
    int total = 0, below_20 = 0;
    for (int ms = 0; ms <= kLongest; ++ms) {
      total += counts_[ms];
      if (ms < 20) below_20 += counts_[ms];
    }
    // With 3 of 1000 intervals below 20 ms this prints 0.300; without any interval it prints 0
    // instead of dividing by zero.
    std::printf("%s_blocks: %d\n%s_below_20_ms_percent: %.3f\n", name, total, name,
                total ? 100.0 * below_20 / total : 0.0);
    for (int ms = 0; ms <= kLongest; ++ms) {
      if (counts_[ms])
        std::printf("  %2d%s ms %6d\n", ms, ms == kLongest ? "+" : "", counts_[ms].load());
    }
  }

 private:
  static constexpr int kLongest = 50;
  std::atomic<int> counts_[kLongest + 1] = {};
  SteadyClock::time_point last_;
};

class EmptyEngine : public AudioTransport {
 public:
  int32_t OnRecordedData(const void*, uint32_t, uint8_t, uint8_t, uint32_t, uint32_t, int32_t,
                         uint32_t, bool, uint32_t&) override {
    recorded.Note();
    return 0;
  }
  int32_t NeedMorePlayData(uint32_t samples_per_channel, uint8_t, uint8_t, uint32_t, void*,
                           uint32_t& samples_out) override {
    played.Note();
    // Claims all the samples asked for without producing them, which keeps an engine's work out of
    // the measured share.
    samples_out = samples_per_channel;
    return 0;
  }
  int32_t OnLoopbackData(const void*, uint32_t, uint8_t, uint8_t, uint32_t) override { return 0; }

  Intervals recorded;
  Intervals played;
};

// Of one core, while the calling thread sleeps.
double ProcessorSharePercent() {
  constexpr int kSeconds = 10;
  const double start = ProcessorSeconds();
  std::this_thread::sleep_for(std::chrono::seconds(kSeconds));
  // 0.05 s of processor time in 10 s is 0.5 percent. Several threads together can exceed 100.
  return (ProcessorSeconds() - start) / kSeconds * 100;
}

// A clock that wakes two threads every 10 ms, as the sound machine wakes playout and recording. On
// some virtual machines this alone costs more than the sound.
struct WakeUps {
  static bool RunClock(void* object) {
    SleepMs(10);
    for (const auto& event : static_cast<WakeUps*>(object)->events) event->Set();
    return true;
  }
  static bool Wait(void* event) {
    // The limit is far above the clock's 10 ms, so normally the event ends the wait. Once the
    // clock has stopped, the thread still returns within about 100 ms and can be stopped too.
    static_cast<EventWrapper*>(event)->Wait(100);
    return true;
  }

  const std::unique_ptr<EventWrapper> events[2] = {EventWrapper::Create(), EventWrapper::Create()};
};

double WakeUpSharePercent() {
  // Has to outlive the threads, which hold plain pointers to it and its events; locals go in
  // reverse order.
  WakeUps wake_ups;
  const std::unique_ptr<ThreadWrapper> threads[] = {
      ThreadWrapper::Create(WakeUps::RunClock, &wake_ups, kRealtimePriority, "clock"),
      ThreadWrapper::Create(WakeUps::Wait, wake_ups.events[0].get(), kRealtimePriority, "first"),
      ThreadWrapper::Create(WakeUps::Wait, wake_ups.events[1].get(), kRealtimePriority, "second")};
  uint32_t thread_id = 0;
  for (const auto& thread : threads) thread->Start(thread_id);
  const double share = ProcessorSharePercent();
  for (const auto& thread : threads) thread->Stop();
  return share;
}

int Measure(int seconds) {
  // Measured before the module exists, so that the device's threads don't add to it.
  std::printf("wake_ups_alone_percent: %.3f\n", WakeUpSharePercent());
  EmptyEngine engine;
  AudioDeviceModule* const module = CreateAudioDeviceModule(0, kPlatformDefaultAudio);
  if (!module) return 1;
  // From here on each way out gives this reference back with one Release.
  module->AddRef();
  module->RegisterAudioCallback(&engine);
  // The order matters: initialize, choose the devices, prepare both directions, then start them.
  // The chain ends at the first call that doesn't return 0.
  if (module->Init() != 0 || module->SetPlayoutDevice(kDefaultCommunicationDevice) != 0 ||
      module->SetRecordingDevice(kDefaultCommunicationDevice) != 0 || module->InitPlayout() != 0 ||
      module->InitRecording() != 0 || module->StartPlayout() != 0 ||
      module->StartRecording() != 0) {
    std::printf("the sound device does not start\n");
    module->Release();
    return 1;
  }

  std::printf("processor_share_percent: %.3f\n", ProcessorSharePercent());

  // Drops the intervals of the quiet measurement above, so the histograms show the callbacks under
  // load.
  engine.recorded.Clear();
  engine.played.Clear();
  std::atomic<bool> stop = false;
  std::vector<std::thread> busy;
  for (int i = 0; i < 4; ++i) {
    busy.emplace_back([&stop] {
      // Spins without sleeping to keep a core busy. The flag is atomic, so the loop sees the
      // change made by the main thread.
      while (!stop) {
      }
    });
  }
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  stop = true;
  for (std::thread& thread : busy) thread.join();
  module->StopRecording();
  module->StopPlayout();
  module->Terminate();
  module->Release();
  engine.recorded.Print("recorded");
  engine.played.Print("played");
  return 0;
}

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) { return OrvanRTC::Measure(argc > 1 ? std::atoi(argv[1]) : 60); }
