// The engine's two 10 ms callbacks, driven as fast as they go, with 1, 4 and 16 remote users; then
// the waits of the threads that deliver packets, in real time. One argument: seconds of each
// measurement (30).
//
// Times are processor time of the calling thread, so that other programs don't count; the share is
// of real time on one core. Allocations are those after the first second.
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "bench/allocations.h"
#include "chat_engine/audio/audio_engine_impl.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tick_time.h"
#include "tools/cpu_time.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// For each codec, Encode first runs the speech through an Engine that keeps the packets it sends.
// Users then replay these packets, each from another place, into fresh Engines. MeasureCallbacks
// does everything on one thread under a simulated clock that moves 10 ms per block, and Figures
// gathers the cost of each call. MeasureWaits runs in real time on three threads and looks for the
// time in which a delivery neither ran nor was preempted.
constexpr int kRate = 16000;
constexpr int kBlock = kRate / 100;

// The engine's time in the simulated runs. It only grows, by 10 for each block, so a new Engine
// never starts earlier than the one before it ended.
std::atomic<int64_t> now_ms{1000};

// How often this thread had to leave its processor to another one.
int64_t Preemptions() {
  rusage usage;
  getrusage(RUSAGE_THREAD, &usage);
  // Counts only involuntary switches. A thread that blocks on a lock gives up its processor
  // voluntarily and doesn't show here, which is what MeasureWaits relies on.
  return usage.ru_nivcsw;
}

// Needs at least one value and reorders the vector. The position is cut to a whole number: of 3000
// values, 99.9 percent gives 2999 * 0.999 = 2996.001, so index 2996, with three values behind it.
double Percentile(std::vector<double>* values, double percent) {
  const auto at = values->begin() +
                  static_cast<ptrdiff_t>(static_cast<double>(values->size() - 1) * percent / 100);
  std::nth_element(values->begin(), at, values->end());
  return *at;
}

class Figures {
 public:
  template <typename Call>
  void Measure(const Call& call) {
    const int64_t allocations_before = allocations;
    const double start = CpuMicroseconds();
    call();
    times_.push_back(CpuMicroseconds() - start);
    // Leaves out the first 100 calls, which is one second for a callback that comes once per
    // block. Print divides by the remaining calls, so it needs more than 100 of them.
    if (times_.size() > 100) allocations_ += allocations - allocations_before;
  }
  void Print(const std::string& name) {
    double sum = 0;
    for (double time : times_) sum += time;
    const double count = static_cast<double>(times_.size());
    // The mean is in microseconds and a block lasts 10000, so dividing by 100 gives percent: 250
    // us per call is 2.5 percent. For packets, too, the share is that of one call in 10 ms.
    std::printf("%s_median_us: %.0f\n%s_p999_us: %.0f\n%s_share_percent: %.2f\n", name.c_str(),
                Percentile(&times_, 50), name.c_str(), Percentile(&times_, 99.9), name.c_str(),
                sum / count / 100);
    std::printf("%s_allocations: %.4f\n", name.c_str(),
                static_cast<double>(allocations_) / (count - 100));
  }

 private:
  std::vector<double> times_;
  int64_t allocations_ = 0;
};

struct Packet {
  std::vector<uint8_t> data;
  uint8_t payload_type;
  uint32_t timestamp;
  int block;  // with which it was sent
};

class Engine final : public ChETransport {
 public:
  explicit Engine(const std::string& codec) {
    base->Init();
    network->RegisterChETransport(this);
    processing->SetEcStatus(true, 3);
    processing->SetNsStatus(true, 5, 0);
    processing->SetAgcStatus(true, 1);
    CodecInst setting;
    for (int i = 0; codecs->GetCodec(i, &setting) == 0; ++i) {
      // Both name and rate have to match, as a name can be listed at several rates. Without a
      // match the engine keeps the codec it has.
      if (codec == setting.plname && setting.plfreq == kRate) codecs->SetSendCodec(setting);
    }
  }
  ~Engine() {
    // The engine is terminated first, then each interface is given back, and only then is the
    // engine they came from deleted.
    base->Terminate();
    base->Release();
    codecs->Release();
    network->Release();
    processing->Release();
    AudioEngine::Delete(engine_);
  }

  int32_t SendPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                     uint32_t timestamp) override {
    // Copies the bytes and notes the block that Encode is at, from which User later finds when the
    // packet is due. Engines under measurement don't collect, so sending costs them no copy here.
    if (collects) sent.push_back({{data, data + length}, payload_type, timestamp, block});
    return 0;
  }

  void Record(const int16_t* samples) {
    uint32_t mic_level = 0;
    impl->OnRecordedData(samples, kBlock, 2, 1, kRate, 40, 0, 100, false, mic_level);
  }
  void Play() {
    // 10 ms at 48 kHz are 480 frames of 4 bytes, that is two channels of 16 bits, so 960 values.
    int16_t samples[2 * 480];
    uint32_t count = 0;
    impl->NeedMorePlayData(480, 4, 2, 48000, samples, count);
  }

  bool collects = false;
  int block = 0;
  std::vector<Packet> sent;

 private:
  // Must stay above the interfaces below, because members are initialized in the order of
  // declaration and each of these is made from engine_.
  AudioEngine* engine_ = AudioEngine::Create();

 public:
  AudioEngineImpl* const impl = static_cast<AudioEngineImpl*>(engine_);
  ChEBase* const base = ChEBase::GetInterface(engine_);
  ChECodec* const codecs = ChECodec::GetInterface(engine_);
  ChENetwork* const network = ChENetwork::GetInterface(engine_);
  ChEAudioProcessing* const processing = ChEAudioProcessing::GetInterface(engine_);
};

// A remote user, who says what the recording has from some moment on.
class User {
 public:
  // Dividing by 17 spreads up to 16 users over the recording: of 1700 packets, user 1 begins at
  // 100 and user 16 at 1600. A uid of 17 would lie past the end. The packets are held by reference
  // and must outlive the user.
  User(uint32_t uid, const std::vector<Packet>* packets)
      : uid_(uid), packets_(*packets), next_(uid * packets->size() / 17) {
    first_block_ = packets_[next_].block;
  }

  template <typename Deliver>
  void Say(int block, const Deliver& deliver) {
    // Delivers all that is due by this block. If the first packet was sent with block 100 and the
    // next with 102, they go out at blocks 0 and 2, so pauses in the recording stay pauses.
    while (packets_[next_].block + turns_ <= first_block_ + block) {
      const Packet& packet = packets_[next_];
      deliver(uid_, packet, timestamp_, ++number_);
      const Packet& following = packets_[(next_ + 1) % packets_.size()];
      if (++next_ == packets_.size()) {
        next_ = 0;
        // Shifts the next round behind this one: if the last packet had block 2999, turns_ grows
        // by 3000 and a packet of block 1 counts as 3001.
        turns_ += packet.block + 1;
        // From the last packet to the first the timestamps jump back, so the first gap of the
        // recording stands in for the missing one. This needs at least two packets.
        timestamp_ += packets_[1].timestamp - packets_[0].timestamp;
      } else {
        timestamp_ += following.timestamp - packet.timestamp;
      }
    }
  }

 private:
  const uint32_t uid_;
  const std::vector<Packet>& packets_;
  size_t next_;
  int first_block_ = 0;
  int turns_ = 0;
  uint32_t timestamp_ = 0;
  uint16_t number_ = 0;
};

std::vector<Packet> Encode(const std::string& codec, const std::vector<int16_t>& speech) {
  Engine engine(codec);
  engine.collects = true;
  for (size_t at = 0; at + kBlock <= speech.size(); at += kBlock, ++engine.block) {
    // Time moves before the block is recorded, so the engine sees 10 ms between any two blocks.
    now_ms += 10;
    engine.Record(&speech[at]);
  }
  return engine.sent;
}

void MeasureCallbacks(const std::string& codec, const std::vector<Packet>& packets, uint32_t users,
                      const std::vector<int16_t>& speech) {
  Engine engine(codec);
  std::vector<User> talkers;
  for (uint32_t uid = 1; uid <= users; ++uid) talkers.emplace_back(uid, &packets);
  Figures record, play, receive;
  for (int block = 0; (static_cast<size_t>(block) + 1) * kBlock <= speech.size(); ++block) {
    now_ms += 10;
    // Packets come before playout, so that Play can already use those of this block. All runs on
    // this thread, whose processor time and allocations Figures reads.
    for (User& user : talkers) {
      user.Say(block, [&](uint32_t uid, const Packet& packet, uint32_t timestamp, uint16_t number) {
        // Measured inside the callback, which leaves the bookkeeping of User out of the figure.
        receive.Measure([&] {
          engine.network->ReceivedRawPacket(uid, packet.data.data(),
                                            static_cast<uint32_t>(packet.data.size()),
                                            packet.payload_type, timestamp, number);
        });
      });
    }
    record.Measure([&] { engine.Record(&speech[static_cast<size_t>(block) * kBlock]); });
    play.Measure([&] { engine.Play(); });
  }
  const std::string name = codec + "_" + std::to_string(users) + "_users_";
  play.Print(name + "playout");
  record.Print(name + "capture");
  receive.Print(name + "packet");
}

// Both callbacks every 10 ms on threads of their own, and one thread of the host's that delivers.
void MeasureWaits(const std::string& codec, const std::vector<Packet>& packets,
                  const std::vector<int16_t>& speech) {
  Engine engine(codec);
  const int blocks = static_cast<int>(speech.size()) / kBlock;
  const auto start = std::chrono::steady_clock::now();
  const auto each_block = [&](int offset_ms, const auto& work) {
    for (int block = 0; block < blocks; ++block) {
      // Waits for a fixed moment instead of a length of time: block 7 is due 70 ms after the
      // start, however late block 6 was. All three threads share the start and so keep the same
      // beat.
      std::this_thread::sleep_until(start + std::chrono::milliseconds(10 * block + offset_ms));
      work(block);
    }
  };
  std::thread capture(
      [&] { each_block(0, [&](int block) { engine.Record(&speech[kBlock * block]); }); });
  std::thread playout([&] { each_block(0, [&](int) { engine.Play(); }); });

  std::vector<User> talkers;
  for (uint32_t uid = 1; uid <= 16; ++uid) talkers.emplace_back(uid, &packets);
  std::vector<double> waits;
  each_block(0, [&](int block) {
    for (User& user : talkers) {
      user.Say(block, [&](uint32_t uid, const Packet& packet, uint32_t timestamp, uint16_t number) {
        const int64_t preemptions = Preemptions();
        const double processor_start = CpuMicroseconds();
        const auto call_start = std::chrono::steady_clock::now();
        engine.network->ReceivedRawPacket(uid, packet.data.data(),
                                          static_cast<uint32_t>(packet.data.size()),
                                          packet.payload_type, timestamp, number);
        const std::chrono::duration<double, std::micro> time =
            std::chrono::steady_clock::now() - call_start;
        // If a call lasts 40 us and uses 25 us of processor time, it waited 15 us. The processor
        // clock is read outside the steady one, so the difference can fall slightly below zero and
        // is raised to 0 below.
        const double wait_us = time.count() - (CpuMicroseconds() - processor_start);
        // If another thread took the processor during the call, the lost time says nothing about
        // the engine, and the value is dropped.
        if (Preemptions() == preemptions) waits.push_back(std::max(wait_us, 0.0));
      });
    }
  });
  // The threads use the engine and the lambdas by reference, so they have to end before this
  // method returns.
  capture.join();
  playout.join();
  std::printf("%s_16_users_packet_wait_p99_us: %.0f\n%s_16_users_packet_wait_p999_us: %.0f\n",
              codec.c_str(), Percentile(&waits, 99), codec.c_str(), Percentile(&waits, 99.9));
}

void Measure(int seconds) {
  const std::vector<int16_t> speech = RecordedSpeech("en", seconds);
  for (const char* codec : {"L16", "SILKWB"}) {
    TickTime::SetSource([] { return now_ms.load(); });
    const std::vector<Packet> packets = Encode(codec, speech);
    for (uint32_t users : {1u, 4u, 16u}) MeasureCallbacks(codec, packets, users, speech);
    // Back to the real clock, because nothing moves now_ms in MeasureWaits.
    TickTime::SetSource(nullptr);
    MeasureWaits(codec, packets, speech);
  }
}

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) { OrvanRTC::Measure(argc > 1 ? std::atoi(argv[1]) : 30); }
