// What a setting costs its reader: alone, and while another thread merges without a pause.
#include "engine_profile/engine_profile.h"

#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>

namespace OrvanRTC {
namespace {

constexpr char kAllKeys[] = R"({"audioEngine":{
    "aecDelayOffset":0, "aecMode":-1, "aecOn":true, "agcGain":9, "agcOn":true, "nsOn":true,
    "bssOn":false, "hwAPM":false, "magicId":3000, "applicationMode":1, "appMode":2,
    "extendedMode":false, "receiveMode":false, "soloMode":false, "audioMode":3, "codec":"SILKWB",
    "playoutBufferLength":0, "largeGroupCallMode":false, "useAudioExternalDevice":false,
    "audioSampleRate":32000, "zelkBitRate":0, "zuapp":false, "cpuPower":0, "maxVideoFrameRate":15,
    "videoRecording":false, "customRotation":false, "cvoID":4, "standardVP8":false,
    "videoCodecIndex":1, "videoStreamType":0, "localVideoMirroring":true,
    "remoteVideoMirroring":false, "maxBitRateSupported":-1, "h264HardwareEncoding":false,
    "h264HardwareDecoding":false}})";

// The last argument of every benchmark: whether somebody merges meanwhile.
class Merging {
 public:
  explicit Merging(bool active) {
    SetChatEngineProfile(kAllKeys);
    if (!active) return;
    thread_ = std::thread([this] {
      while (!stop_) MergeChatEngineProfile(R"({"audioEngine":{"appMode":4}})");
    });
  }
  ~Merging() {
    stop_ = true;
    if (thread_.joinable()) thread_.join();
  }

 private:
  std::atomic<bool> stop_{false};
  std::thread thread_;
};

// All five that the 10 ms paths ask for.
void HotSettings(benchmark::State& state) {
  const Merging merging(state.range(0));
  for (auto _ : state) {
    benchmark::DoNotOptimize(ProfileUsesExternalAudioDevice());
    benchmark::DoNotOptimize(ProfileAudioSampleRate());
    benchmark::DoNotOptimize(ProfileCpuPower());
    benchmark::DoNotOptimize(ProfileIsZuapp());
    benchmark::DoNotOptimize(ProfileApplicationMode());
  }
}
BENCHMARK(HotSettings)->ArgName("merging")->Arg(0)->Arg(1);

// The last key of the section is the slowest to find.
void LastKey(benchmark::State& state) {
  const Merging merging(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(ProfileBool("h264HardwareDecoding", true));
}
BENCHMARK(LastKey)->ArgName("merging")->Arg(0)->Arg(1);

void Text(benchmark::State& state) {
  const Merging merging(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(ProfileString("codec", "DRIM"));
}
BENCHMARK(Text)->ArgName("merging")->Arg(0)->Arg(1);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
