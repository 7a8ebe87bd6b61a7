// What the playout thread spends on 16 talkers: L16 at 16 kHz, 5 % loss, 30 ms jitter, 60 s.
//
// Counters, each for one round (10 ms from all 16): mean_us, p999_us and worst_us of processor
// time, and allocations (the nodes of packet lists are among them). insert_us is the insertion of
// one packet.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <vector>

#include "bench/allocations.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/expand.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer.h"
#include "modules/audio_coding/jitter_buffer/random_vector.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "tools/cpu_time.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

const std::vector<int16_t>& Speech() {
  static const std::vector<int16_t> speech = RecordedSpeech("en", 60);
  return speech;
}

// One remote speaker with the network and the jitter buffer between. Send puts packet numbers on
// their way, Receive moves those that are due into the buffer, and Play takes out the sound. In
// each round Receive has to come before Play, so that packets due by then can still be heard.
class Talker {
 public:
  // The seed also shifts the start in the recording, so talker 3 begins at sample 120000 and the
  // talkers do not all say the same thing at once.
  explicit Talker(uint32_t seed)
      : random_(seed), buffer_(JitterBuffer::Create({})), offset_(seed * 40000) {
    buffer_->RegisterPayloadType(kDecoderPCM16Bwb, kPayloadType);
    buffer_->SetMaximumDelay(0);
    buffer_->EnableVad();
  }

  void Send(int now_ms) {
    // Of the remainders 0 to 99, the five below 5 lose the packet. Its number is used up all the
    // same, so the receiver sees a gap in the sequence.
    if (random_() % 100 >= 5) {
      // The delay is 0 to 59 ms while packets leave 20 ms apart, so they can overtake each other:
      // one sent at 0 with 50 ms arrives after one sent at 20 with 5 ms.
      in_flight_.emplace(now_ms + static_cast<int>(random_() % 60), number_);
    }
    ++number_;
  }

  // Returns the number of packets that arrived.
  int Receive(int now_ms) {
    int arrived = 0;
    // The map is sorted by arrival, so the loop can stop at the first packet that is still under
    // way.
    for (; !in_flight_.empty() && in_flight_.begin()->first <= now_ms; ++arrived) {
      const uint32_t number = in_flight_.begin()->second;
      in_flight_.erase(in_flight_.begin());
      RTPHeader header;
      header.payloadType = kPayloadType;
      header.sequenceNumber = static_cast<uint16_t>(number);
      // The timestamp counts samples, so packet 5 has 1600.
      header.timestamp = number * kFrame;
      uint8_t payload[2 * kFrame];
      // The modulo leaves room for a whole frame after the start, whatever the number, so reading
      // never passes the end of the recording.
      const size_t start = (offset_ + number * kFrame) % (Speech().size() - kFrame);
      Pcm16b_Encode(&Speech()[start], kFrame, payload);
      // The arrival time is in samples at 16 kHz, the unit of the timestamps: 20 ms become 320.
      buffer_->InsertPacket(header, payload, sizeof(payload), now_ms * 16);
    }
    return arrived;
  }

  void Play() {
    int samples;
    int channels;
    JitterBufferOutputType type;
    buffer_->GetAudio(3840, output_, &samples, &channels, &type);
  }

 private:
  static constexpr int kFrame = 320;
  static constexpr uint8_t kPayloadType = 107;

  std::mt19937 random_;
  const std::unique_ptr<JitterBuffer> buffer_;
  const size_t offset_;
  uint32_t number_ = 0;
  // A multimap, because several packets can arrive in the same millisecond.
  std::multimap<int, uint32_t> in_flight_;  // by arrival
  int16_t output_[3840];
};

void SixteenTalkers(benchmark::State& state) {
  std::vector<double> rounds;
  double insertion = 0;
  int64_t packets = 0;
  int64_t allocated = 0;
  for (auto _ : state) {
    std::vector<std::unique_ptr<Talker>> talkers;
    for (uint32_t i = 0; i < 16; ++i) talkers.push_back(std::make_unique<Talker>(i));
    // One iteration plays 6000 rounds of 10 ms.
    for (int now_ms = 0; now_ms < 60000; now_ms += 10) {
      const double insert_start = CpuMicroseconds();
      for (auto& talker : talkers) {
        // A packet holds 20 ms, so talkers send in every second round.
        if (now_ms % 20 == 0) talker->Send(now_ms);
        // Only packets that arrive are counted, so lost ones do not lower the average in
        // insert_us.
        packets += talker->Receive(now_ms);
      }
      insertion += CpuMicroseconds() - insert_start;
      // Both counters are read around Play alone, which keeps the allocations of sending and
      // inserting out of the result.
      const int64_t allocations_before = allocations;
      const double start = CpuMicroseconds();
      for (auto& talker : talkers) talker->Play();
      const double microseconds = CpuMicroseconds() - start;
      allocated += allocations - allocations_before;
      rounds.push_back(microseconds);
    }
  }
  const auto count = static_cast<double>(rounds.size());
  double sum = 0;
  for (const double microseconds : rounds) sum += microseconds;
  // The percentile and the maximum below rely on this order. With 6000 rounds, about six are at or
  // above the percentile.
  std::sort(rounds.begin(), rounds.end());
  state.counters["mean_us"] = sum / count;
  state.counters["p999_us"] = rounds[static_cast<size_t>(0.999 * count)];
  state.counters["worst_us"] = rounds.back();
  state.counters["allocations"] = static_cast<double>(allocated) / count;
  state.counters["insert_us"] = insertion / static_cast<double>(packets);
}
BENCHMARK(SixteenTalkers)->Unit(benchmark::kMillisecond);

// The first period of a gap, with the analysis of the history.
void FirstConcealment(benchmark::State& state) {
  SplInit();
  const int rate = static_cast<int>(state.range(0));
  BackgroundNoise noise(1);
  // The length grows with the rate: 23040 samples at 16000 and 69120 at 48000.
  SyncBuffer sync(1, 11520 * rate / 8000);
  RandomVector random;
  Expand expand(&noise, &sync, &random, rate, 1);
  AudioMultiVector history(1);
  // Fills the whole sync buffer with speech, so that the analysis has a real signal to work on.
  history.AppendInterleaved(&Speech()[20000], sync.Size());
  sync.PushBack(history);
  AudioMultiVector period(1);
  for (auto _ : state) {
    period.Clear();
    // Without the reset, later iterations would continue the same gap instead of starting a new
    // one.
    expand.Reset();
    expand.Process(&period);
    benchmark::DoNotOptimize(period[0][0]);
  }
}
BENCHMARK(FirstConcealment)->Arg(16000)->Arg(48000)->Unit(benchmark::kMicrosecond);

void SyncBufferPushBack(benchmark::State& state) {
  const int rate = static_cast<int>(state.range(0));
  SyncBuffer sync(1, 11520 * rate / 8000);
  // A block is 10 ms: 160 samples at 16000 and 480 at 48000.
  const AudioMultiVector block(1, rate / 100);
  for (auto _ : state) sync.PushBack(block);
}
BENCHMARK(SyncBufferPushBack)->Arg(16000)->Arg(48000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
