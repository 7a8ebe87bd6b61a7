// A call with the default profile on simulated devices, in real time, with 1, 4, 16 and 50 remote
// users who all talk: what the playout thread needs for each 10 ms block, and what the whole engine
// needs of one core. Arguments: the codec (SILKWB) and the seconds of each measurement (20).
//
// Times are processor time, so that other programs on the machine don't count.
#include <chat_engine/chat_engine.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "bench/allocations.h"
#include "platform/sim_audio.h"
#include "tools/recorded_speech.h"

namespace {

using namespace OrvanRTC;
using Clock = std::chrono::steady_clock;

// Record makes one call and keeps the packets that the engine sends for a known recording. Measure
// then starts a fresh call for each number of users and, on the main thread, hands in these
// packets as if every user had sent them. Meanwhile Host notes on the playout thread what each
// block cost, and EngineMilliseconds reads the time of the engine's threads from the system. Flags
// in Host open and close the measurement, and its plain vectors are read only after a flag is
// cleared and a short pause has passed.
constexpr char kMicrophone[] = "bench-microphone", kSpeaker[] = "bench-speaker";
constexpr int kRate = 16000;

// With the clock of a thread, a difference makes sense only between two readings made on the same
// thread.
double Milliseconds(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return 1e3 * static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_nsec);
}

// Of all threads but the host's and those of the simulated machine.
double EngineMilliseconds() {
  // Adds up the threads alive at this moment, so the difference of two sums fits threads that live
  // through the whole measurement.
  double sum = 0;
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name, skipped;
    std::ifstream(task.path() / "comm") >> name;
    // The main thread's id equals that of the process, which is how the delivering thread is left
    // out.
    if (task.path().filename() == std::to_string(getpid()) || name.starts_with("sim_")) continue;
    std::ifstream stat(task.path() / "stat");
    // The name stands in parentheses and can contain spaces, so fields are counted only after it.
    // Eleven are skipped, from the state on, and the next two are user and system time.
    std::getline(stat, skipped, ')');
    for (int i = 0; i < 11; ++i) stat >> skipped;
    // If the thread ends before its file is read, these stay 0 and it adds nothing.
    double user = 0, system = 0;
    stat >> user >> system;
    // The system counts in ticks: at 100 per second, 7 ticks are 70 ms. This is coarse, but enough
    // for measurements of many seconds.
    sum += (user + system) * 1000 / static_cast<double>(sysconf(_SC_CLK_TCK));
  }
  return sum;
}

struct Packet {
  double ms;  // since the first one
  std::vector<uint8_t> data;
  uint8_t payload_type;
  uint32_t timestamp;
};

class Host final : public HostAudioTransport, public HostEventHandler, public AudioFrameObserver {
 public:
  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t) override {
    // The time is left at 0 here; Record works it out from the timestamps.
    if (collects) sent.push_back({0, {data, data + length}, payload_type, timestamp});
    return 0;
  }

  // Once a block, on the playout thread.
  bool OnPlayoutFrame(AudioFrameInfo&) override {
    const double now = Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    if (measures) {
      // The processor time from one callback to the next on this thread is the work of one whole
      // block. The last readings are updated even while nothing is measured, so the first measured
      // block has a proper start.
      block_ms.push_back(now - last_ms_);
      block_allocations += allocations - last_allocations_;
    }
    last_ms_ = now;
    last_allocations_ = allocations;
    return true;
  }
  bool OnRecordedFrame(AudioFrameInfo&) override { return true; }
  bool OnUserFrame(uint32_t, AudioFrameInfo&) override { return true; }

  // Set by the main thread while the engine's threads read them, hence atomic.
  std::atomic<bool> collects{false}, measures{false};
  std::vector<Packet> sent;  // read after the call
  std::vector<double> block_ms;
  int64_t block_allocations = 0;

 private:
  double last_ms_ = 0;
  int64_t last_allocations_ = 0;
};

class Call {
 public:
  explicit Call(const std::string& profile) {
    // Room for 100000 blocks, or 1000 s, is made in advance and swapped into the host. Adding a
    // time then doesn't allocate on the playout thread, which would count as the engine's
    // allocation.
    block_room_.reserve(100000);
    host.block_ms.swap(block_room_);
    engine_ = createChatEngine(profile.c_str(), nullptr);
    engine_->InitAudio(&host);
    audio = engine_->GetAudioFacade();
    audio->setTransport(&host);
    audio->setRecordingDevice(kMicrophone);
    audio->setPlayoutDevice(kSpeaker);
    registerAudioFrameObserver(&host);
    if (engine_->StartCall() != 0) {
      fprintf(stderr, "bench_call: the call does not start\n");
      exit(1);
    }
  }
  ~Call() {
    // The call stops before the observer is removed and the engine destroyed. The host is a member
    // and so still exists while this runs.
    engine_->StopCall();
    registerAudioFrameObserver(nullptr);
    destroyChatEngine(engine_);
  }

  Host host;
  AudioFacade* audio;

 private:
  ChatEngine* engine_;
  std::vector<double> block_room_;
};

std::vector<Packet> Record(const std::string& profile, const std::vector<int16_t>& speech) {
  SimAudio_WriteMic(kMicrophone, speech.data(), static_cast<int>(speech.size()));
  Call call(profile);
  call.host.collects = true;
  std::this_thread::sleep_for(std::chrono::seconds(speech.size() / kRate));
  call.host.collects = false;
  // Three blocks' time for a callback that still saw the flag set to finish, before the vector is
  // moved away.
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  std::vector<Packet> packets = std::move(call.host.sent);
  // Derives the timestamp rate from the recording, so the codec's clock needn't be known: 160000
  // ticks in 10 s are 16 per ms, and a gap of 320 ticks is 20 ms. Needs packets with different
  // timestamps.
  const double ticks_per_ms =
      static_cast<double>(packets.back().timestamp - packets.front().timestamp) /
      (static_cast<double>(speech.size()) * 1000 / kRate);
  for (Packet& packet : packets) {
    packet.ms = static_cast<double>(packet.timestamp - packets[0].timestamp) / ticks_per_ms;
  }
  return packets;
}

// Sorts a copy, so the caller's values keep their order. Of 2000 values, 99.9 percent gives index
// 1997, with two behind it. There must be at least one value.
double Percentile(std::vector<double> values, double percent) {
  std::sort(values.begin(), values.end());
  return values[static_cast<size_t>(static_cast<double>(values.size() - 1) * percent / 100)];
}

// Each user begins at another place of the recording and goes round in it.
void Measure(const std::string& profile, const std::vector<Packet>& packets, uint32_t users,
             double seconds, const std::vector<int16_t>& speech) {
  SimAudio_WriteMic(kMicrophone, speech.data(), static_cast<int>(speech.size()));
  Call call(profile);
  // The first two packets set the beat for the whole run: each user sends one packet per turn,
  // without the pauses of the recording.
  const uint32_t step = packets[1].timestamp - packets[0].timestamp;
  const double packet_ms = packets[1].ms;
  const auto begin = Clock::now();
  const double settling_ms = 2000;
  double delivery_ms = 0, start_ms = 0;
  for (size_t turn = 0;; ++turn) {
    const double now = packet_ms * static_cast<double>(turn);
    // The first two seconds only settle the call. The engine's time and the delivery time both
    // start afresh here, so that they cover the same span as the blocks.
    if (now >= settling_ms && !call.host.measures) {
      call.host.measures = true;
      start_ms = EngineMilliseconds();
      delivery_ms = 0;
    }
    if (now >= settling_ms + 1000 * seconds) break;
    const double delivery_start = Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    for (uint32_t user = 1; user <= users; ++user) {
      // Dividing by 51 keeps up to 50 users apart: of 510 packets, user 1 begins at 10 and user 50
      // at 500. The remainder leads back to the start.
      const Packet& packet = packets[(turn + user * packets.size() / 51) % packets.size()];
      call.audio->receivePacket(user, packet.data.data(), static_cast<uint32_t>(packet.data.size()),
                                packet.payload_type, static_cast<uint32_t>(turn) * step,
                                static_cast<uint16_t>(turn));
    }
    delivery_ms += Milliseconds(CLOCK_THREAD_CPUTIME_ID) - delivery_start;
    // Counted from the beginning of the run, so a late turn doesn't push back the ones after it.
    std::this_thread::sleep_until(
        begin + std::chrono::microseconds(static_cast<int64_t>(1000 * (now + packet_ms))));
  }
  call.host.measures = false;
  // Read before the pause below, which would otherwise add its time to the engine's share.
  const double all_ms = EngineMilliseconds() - start_ms;
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  const std::vector<double>& blocks = call.host.block_ms;
  double sum = 0;
  for (double block : blocks) sum += block;
  const double count = static_cast<double>(blocks.size());
  // A block lasts 10 ms, so a mean of 0.25 ms is 2.5 percent.
  printf("%u_users_playout_share_percent: %.2f\n", users, 10 * sum / count);
  printf("%u_users_playout_block_p50_ms: %.3f\n", users, Percentile(blocks, 50));
  printf("%u_users_playout_block_p999_ms: %.3f\n", users, Percentile(blocks, 99.9));
  printf("%u_users_playout_block_allocations: %.3f\n", users,
         static_cast<double>(call.host.block_allocations) / count);
  // The number of turns is the measured time over packet_ms. With 20 s, packets of 20 ms, 4 users
  // and 40 ms spent on delivery, 1000 turns carry 4000 packets at 10 us each.
  printf("%u_users_packet_us: %.1f\n", users,
         1000 * delivery_ms * packet_ms / seconds / 1000 / users);
  // 3000 ms of processor time in 20 s are 15 percent of one core.
  printf("%u_users_engine_share_percent: %.1f\n", users, all_ms / seconds / 10);
  fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const std::string codec = argc > 1 ? argv[1] : "SILKWB";
  const double seconds = argc > 2 ? atof(argv[2]) : 20;
  const std::string profile =
      codec == "SILKWB" ? "{}"
                        : R"({"audioEngine": {"applicationMode": 1, "codec": ")" + codec + "\"}}";
  // Both devices have to exist before the first Call selects them by these ids.
  SimAudio_Add(kMicrophone, "Microphone", 1, kRate, 1);
  SimAudio_Add(kSpeaker, "Speaker", 0, kRate, 1);
  SimAudio_SetEcho(kMicrophone, kSpeaker, 10, 0.1f);
  const std::vector<Packet> packets = Record(profile, RecordedSpeech("en", 10));
  // The two extra seconds cover the settling time, so the microphone has speech until the end.
  const std::vector<int16_t> speech = RecordedSpeech("it", seconds + 2);
  for (uint32_t users : {1u, 4u, 16u, 50u}) Measure(profile, packets, users, seconds, speech);
}
