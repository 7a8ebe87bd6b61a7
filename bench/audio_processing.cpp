// What the cleaning of a call costs: a talker and the echo of another one, then digital silence,
// which must not be slower. Processor time per 10 ms block, capture and playout together.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

#include "common/numbers.h"
#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "engine_profile/engine_profile.h"
#include "modules/audio_processing/audio_processing.h"
#include "tools/cpu_time.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Each benchmark makes a fresh AudioProcessing, switches on one component or nearly all, and runs
// a minute of speech with echo through it, then a minute of silence. Silence follows on the same
// object, so it meets the state that the speech left behind. The table of components drives both
// the registration and the combined benchmark. The signals are built once per sample rate and
// shared by all benchmarks, and only the two processing calls are timed.
constexpr int kSeconds = 60;
constexpr int kBlocks = kSeconds * 100;
constexpr int kEchoDelayMs = 50;

std::vector<int16_t> AtRate(const std::vector<int16_t>& speech, int rate) {
  constexpr int kIn = kRecordedSpeechRateHz / 100;
  std::vector<int16_t> out(size_t{kBlocks} * (rate / 100));
  // One resampler serves all blocks, which therefore have to go through it in order, as it carries
  // the signal across their borders.
  PushResampler resampler;
  for (int block = 0; block < kBlocks; ++block) {
    Resample(&speech[block * kIn], kIn, 1, kRecordedSpeechRateHz, &out[block * (rate / 100)],
             rate / 100, 1, rate, &resampler);
  }
  return out;
}

struct Call {
  std::vector<int16_t> played, captured;
};

const Call& SpeechWithEcho(int rate) {
  static const std::vector<int16_t> near = RecordedSpeech("fr", kSeconds);
  static const std::vector<int16_t> far = RecordedSpeech("it", kSeconds);
  static Call calls[3];
  // The rates 8000, 16000 and 32000 give the places 0, 1 and 2. Another rate would share a place
  // or fall outside, so a new one needs another index.
  Call& call = calls[rate / 16000];
  if (!call.played.empty()) return call;
  call.played = AtRate(far, rate);
  call.captured = AtRate(near, rate);
  // At 16 kHz this is 16 * 50 = 800 samples. Before them there is no echo yet, and the near speech
  // stays at its full level.
  const size_t delay = rate / 1000 * kEchoDelayMs;
  uint32_t random = 1;
  for (size_t i = delay; i < call.captured.size(); ++i) {
    random = random * 1664525 + 1013904223;
    // The shift keeps the top six bits with their sign, so the noise lies between -32 and 31. The
    // start value is fixed and unsigned overflow wraps, so each run gets the same noise.
    const int32_t noise = static_cast<int32_t>(random) >> 26;
    // A near sample of 3000 and a far one of 900 give 1500 + 300, plus the noise.
    call.captured[i] = SaturateToInt16(call.captured[i] / 2 + call.played[i - delay] / 3 + noise);
  }
  return call;
}

struct BlockTimes {
  double sum_us = 0, worst_us = 0;

  void Add(double us) {
    sum_us += us;
    worst_us = std::max(worst_us, us);
  }
};

AudioFrame Frame(int rate, int channels) {
  AudioFrame frame;
  frame.sample_rate_hz_ = rate;
  frame.samples_per_channel_ = rate / 100;
  frame.num_channels_ = channels;
  return frame;
}

// Runs the call, or silence without one.
BlockTimes Run(AudioProcessing* apm, int rate, const Call* call) {
  BlockTimes times;
  // Read from the object, so whatever changes the number of channels must be done before Run.
  const int channels = apm->num_input_channels();
  const int samples = rate / 100;
  AudioFrame played = Frame(rate, 1), captured = Frame(rate, channels);
  for (int block = 0; block < kBlocks; ++block) {
    for (int i = 0; i < samples; ++i) {
      const size_t at = static_cast<size_t>(block) * samples + i;
      // The frames are filled anew for each block, because ProcessStream writes its result into
      // the captured one. Filling stays outside the timed part.
      played.data_[i] = call ? call->played[at] : int16_t{0};
      for (int channel = 0; channel < channels; ++channel) {
        // Channels are interleaved and all get the same sample.
        captured.data_[i * channels + channel] = call ? call->captured[at] : int16_t{0};
      }
    }
    apm->gain_control()->set_stream_analog_level(128);
    // Set again for each block, since it describes the next ProcessStream call. The value is the
    // delay that SpeechWithEcho mixed in.
    apm->set_stream_delay_ms(kEchoDelayMs);
    const double start = CpuMicroseconds();
    // The played block goes first, so that the canceller knows the sound before it looks for its
    // echo.
    apm->AnalyzeReverseStream(&played);
    // A failed call may have skipped work and would make the times look too good, so the program
    // ends.
    if (apm->ProcessStream(&captured) != 0) std::abort();
    times.Add(CpuMicroseconds() - start);
  }
  return times;
}

using Enable = void (*)(AudioProcessing* apm);
// The names serve as benchmark names and are compared in EnableAll, so a renamed entry has to be
// changed there too.
const struct {
  const char* name;
  Enable enable;
} kComponents[] = {
    {"none", [](AudioProcessing*) {}},
    {"high_pass", [](AudioProcessing* apm) { apm->high_pass_filter()->Enable(true); }},
    {"echo_cancellation", [](AudioProcessing* apm) { apm->echo_cancellation()->Enable(true); }},
    {"echo_control_mobile", [](AudioProcessing* apm) { apm->echo_control_mobile()->Enable(true); }},
    {"source_separation",
     [](AudioProcessing* apm) {
       // The second channel has to be there before the component is enabled; Run then fills both.
       apm->set_num_channels(2, 2);
       apm->blind_source_separation()->Enable(true);
     }},
    {"noise_suppression", [](AudioProcessing* apm) { apm->noise_suppression()->Enable(true); }},
    {"upper_band_noise",
     [](AudioProcessing* apm) { apm->upper_band_noise_suppression()->Enable(true); }},
    {"voice_detection", [](AudioProcessing* apm) { apm->voice_detection()->Enable(true); }},
    {"gain_control",
     [](AudioProcessing* apm) {
       // MeasureCall switches adaptive gain off before it calls enable, so this entry has to
       // switch it on again.
       apm->set_use_adaptive_gain(true);
       apm->gain_control()->Enable(true);
     }},
    {"exception_detection",
     [](AudioProcessing* apm) {
       apm->exception_detection()->Enable(true);
       apm->exception_detection()->enable_howling_control(true);
     }},
    {"level_estimator", [](AudioProcessing* apm) { apm->level_estimator()->Enable(true); }},
};

// All that a call can have on at once.
void EnableAll(AudioProcessing* apm) {
  apm->set_magic_id_and_routing(0, 3);  // a speakerphone, where the later stages work
  apm->set_transient_suppression(true);
  for (const auto& [name, enable] : kComponents) {
    const std::string_view component = name;
    // Left out are the mobile echo control, which is an alternative to echo_cancellation, and
    // source separation, which would change the call to two channels.
    if (component != "echo_control_mobile" && component != "source_separation") enable(apm);
  }
}

void MeasureCall(benchmark::State& state, Enable enable) {
  // Set before Create, so that the profile is in place when the object is made.
  SetChatEngineProfile(R"({"audioEngine": {"applicationMode": 0}})");
  const int rate = static_cast<int>(state.range(0));
  const Call& call = SpeechWithEcho(rate);
  for ([[maybe_unused]] auto _ : state) {
    std::unique_ptr<AudioProcessing> apm(AudioProcessing::Create(1));
    apm->set_sample_rate_hz(rate);
    apm->set_use_adaptive_gain(false);
    apm->set_transient_suppression(false);
    enable(apm.get());
    const BlockTimes speech = Run(apm.get(), rate, &call);
    const BlockTimes silence = Run(apm.get(), rate, nullptr);
    // A sum of 300000 us over 6000 blocks is a mean of 50 us.
    state.counters["mean_us"] = speech.sum_us / kBlocks;
    state.counters["worst_us"] = speech.worst_us;
    state.counters["silence_mean_us"] = silence.sum_us / kBlocks;
    state.counters["silence_worst_us"] = silence.worst_us;
  }
}

void Register(const char* name, Enable enable) {
  // One iteration already covers 12000 blocks, so more aren't asked for. The rates have to be
  // those that SpeechWithEcho has places for.
  benchmark::RegisterBenchmark(name, MeasureCall, enable)
      ->ArgName("Hz")
      ->Arg(8000)
      ->Arg(16000)
      ->Arg(32000)
      ->Iterations(1)
      ->Unit(benchmark::kMillisecond);
}

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) {
  // The library runs what is registered by the time of RunSpecifiedBenchmarks, so this comes
  // first.
  for (const auto& [name, enable] : OrvanRTC::kComponents) OrvanRTC::Register(name, enable);
  OrvanRTC::Register("all", OrvanRTC::EnableAll);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  return 0;
}
