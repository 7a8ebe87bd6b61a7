// A call on devices that keep their pace, are pulled out, or belong to the host.
#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <numbers>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "loop_host.h"
#include "platform/sim_audio.h"
#include "tests/attempts.h"
#include "tests/platform/tone.h"

namespace OrvanRTC {
namespace {

constexpr char kProfile[] = R"({"audioEngine":{"applicationMode":1,"codec":"L16"}})";
// With these stages off, tones and noise come through unaltered enough to be measured or found
// again.
constexpr char kPlainProfile[] = R"({"audioEngine":{"applicationMode":1,"codec":"L16",
    "aecOn":false,"nsOn":false,"agcOn":false}})";

// An engine on simulated devices that hears itself as user 2.
class DeviceHost final : public HostAudioTransport,
                         public HostEventHandler,
                         public HostTraceReceiver {
 public:
  // The trace starts before the audio does, so messages from the initialisation are received, too.
  // Callbacks may come from here on; the members that they use exist before the body runs.
  explicit DeviceHost(const char* profile)
      : engine(createChatEngine(profile, nullptr)), trace_(createTraceService()) {
    constexpr uint32_t kWarningsAndErrors = 2 | 4 | 8;
    trace_->StartTrace(this, kWarningsAndErrors);
    engine->InitAudio(this);
    engine->GetAudioFacade()->setTransport(this);
    engine->GetAudioFacade()->setCodec(1);
  }
  // The engine goes first, as its callbacks use the lock and the lists of this object. The trace
  // is released last and so still reports threads that hang while the engine closes down.
  ~DeviceHost() {
    engine->StopCall();
    destroyChatEngine(engine);
    trace_->Release();
  }

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override {
    // Handing the packet straight back under another user's number makes the engine play its own
    // recording.
    return engine->GetAudioFacade()->receivePacket(2, data, length, payload_type, timestamp,
                                                   sequence_number);
  }
  void OnAudioDeviceChanged(const char* device_id, int32_t kind, int32_t state) override {
    std::lock_guard<std::mutex> guard(lock_);
    // One line of text for a change, such as "sim-microphone 1 " and the state, so that tests can
    // compare whole lists.
    changes_.push_back(std::string(device_id) + " " + std::to_string(kind) + " " +
                       std::to_string(state));
    changed_.notify_one();
  }
  void Print(int32_t, const char* text, int32_t) override {
    // Other messages are dropped before the lock is taken.
    if (std::string_view(text).find("failed to close down") == std::string_view::npos) return;
    std::lock_guard<std::mutex> guard(lock_);
    hanging_.push_back(text);
  }

  // Waits for the first one.
  std::vector<std::string> TakeChanges() {
    std::unique_lock<std::mutex> guard(lock_);
    // The condition also holds for a change that came before the wait. After 30 s without one the
    // result is empty, which the callers' comparisons report.
    changed_.wait_for(guard, std::chrono::seconds(30), [this] { return !changes_.empty(); });
    // Leaves an empty list, so the next call returns what came after this one.
    return std::exchange(changes_, {});
  }
  std::vector<std::string> hanging_threads() {
    std::lock_guard<std::mutex> guard(lock_);
    return hanging_;
  }

  // Owned by this object, though it is a plain pointer.
  ChatEngine* const engine;

 private:
  TraceService* const trace_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::vector<std::string> changes_, hanging_;
};

// The statistics at a time that is known this well on a busy machine.
struct Reading {
  // The initializer of the member earliest runs before this body, and latest is set after the
  // statistics are there. The moment that the figures belong to therefore lies between the two.
  explicit Reading(const DeviceHost& host) {
    host.engine->GetStatistics(&stats);
    latest = Clock::now();
  }
  const Clock::time_point earliest = Clock::now();
  Clock::time_point latest;
  ChatEngineStats stats;
};

// Blocks that a call missed or had too many of, beside the five that the readings may differ by.
int64_t WrongBlocks(int seconds) {
  int64_t wrong = 0;
  {
    // The braces end the host before the devices are reset.
    DeviceHost host(kProfile);
    EXPECT_EQ(host.engine->StartCall(), 0);
    // Lets the call settle, so that starting up counts neither as missing blocks nor as memory
    // that grows.
    Sleep(1000);
    SimAudio_Gaps("sim-speakers");
    const size_t memory = mallinfo2().uordblks;
    const Reading before(host);
    Sleep(seconds * 1000);
    const Reading after(host);
    constexpr std::chrono::milliseconds kBlock(10);
    // The shortest and the longest time that may lie between the two sets of figures. If readings
    // take 2 ms and the pause 3000 ms, the first is 3000 ms and the second 3004 ms: between 295
    // and 305 blocks are right.
    const int64_t least = (after.earliest - before.latest) / kBlock - 5;
    const int64_t most = (after.latest - before.earliest) / kBlock + 5;
    // Both directions are held to the same limits, through pointers to the two counters.
    for (const auto word :
         {&ChatEngineStats::recorded_blocks, &ChatEngineStats::playout_requests}) {
      const int64_t blocks = after.stats.*word - before.stats.*word;
      // The distance from the permitted range, or 0 within it: with limits of 295 and 305, 290
      // blocks add 5 and so do 310.
      wrong += std::max<int64_t>({least - blocks, blocks - most, 0});
    }
    wrong += SimAudio_Gaps("sim-speakers");
    // The limit does not grow with the length of the call, so a small leak with each block shows
    // up in a long one.
    EXPECT_LT(mallinfo2().uordblks, memory + 1000000);
  }
  EXPECT_EQ(SimAudio_Reset(), 0);
  return wrong;
}

TEST(DeviceCall, KeepsPace) {
  EXPECT_TRUE(SucceedsOnce([] { return WrongBlocks(kIsRealTime ? 3 : 60) == 0; }));
}

// The time until the tone comes out of the speaker, or -1 after 3 s.
int64_t MsUntilHeard(int hz) {
  constexpr int kFrames = 2400;  // 50 ms of both channels
  const auto begin = Clock::now();
  while (MsSince(begin) < 3000) {
    int16_t heard[2 * kFrames];
    const int frames = SimAudio_ReadSpeaker("sim-speakers", heard, kFrames, 100);
    // Measures a single frequency by correlating the sound with a cosine and a sine. Using both
    // makes the result independent of where in its cycle the tone begins.
    double re = 0, im = 0;
    for (int i = 0; i < frames; ++i) {
      const double phase = 2 * std::numbers::pi * hz * i / 48000;
      // The two channels alternate; the first one is enough.
      re += heard[2 * i] * std::cos(phase);
      im += heard[2 * i] * std::sin(phase);
    }
    // This is the amplitude of the tone, about 4000 for a full block of the tones used here.
    // Reaching 1500 thus takes roughly 19 of the 50 ms. Dividing by the full block size also makes
    // a short read count for less.
    if (2 * std::hypot(re, im) / kFrames > 1500) return MsSince(begin);
  }
  return -1;
}

// Whether each was heard in time.
bool ChangeMicrophones(int times) {
  // Both make whole cycles in 50 ms, 25 and 85 of them, so a full block of one tone adds nothing
  // to the measure of the other.
  constexpr int kFirstHz = 500, kSecondHz = 1700;
  bool in_time;
  // The second microphone runs at another rate than the first, so a change of device is a change
  // of rate as well.
  SimAudio_Add("headset", "Headset", 1, 44100, 1);
  {
    DeviceHost host(kPlainProfile);
    EXPECT_EQ(host.engine->StartCall(), 0);
    // The tones must last through all changes. One round has two of them, which take up to 3 s if
    // they are in time, and 4 s are reckoned for it.
    const int seconds = 10 + 4 * times;
    const std::vector<int16_t> first = Tone(kFirstHz, 48000, seconds * 48000, 4000);
    const std::vector<int16_t> second = Tone(kSecondHz, 44100, seconds * 44100, 4000);
    SimAudio_WriteMic("sim-microphone", first.data(), static_cast<int>(first.size()));
    SimAudio_WriteMic("headset", second.data(), static_cast<int>(second.size()));
    in_time = MsUntilHeard(kFirstHz) >= 0;
    for (int i = 0; i < times; ++i) {
      // Pulling out the first microphone must bring the headset's tone, and plugging it in again
      // must bring back the first tone.
      for (const int state : {SIM_UNPLUGGED, SIM_ACTIVE}) {
        SimAudio_SetState("sim-microphone", state);
        const int64_t ms = MsUntilHeard(state == SIM_ACTIVE ? kFirstHz : kSecondHz);
        // One late change makes the result false for good, but the loop goes on and still checks
        // the notifications of the others.
        in_time &= ms >= 0 && ms <= 1500;
        const std::vector<std::string> expected = {"sim-microphone 1 " + std::to_string(state)};
        // Exactly one notification is expected for a change. Taking it here also empties the list
        // for the next.
        EXPECT_EQ(host.TakeChanges(), expected);
      }
    }

    host.engine->StopCall();
    // The host is still told of the device after the call, but that must not start a recording. In
    // 200 ms a running one would add about 20 blocks.
    SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
    EXPECT_EQ(host.TakeChanges().size(), 1u);
    const Reading before(host);
    Sleep(200);
    EXPECT_EQ(Reading(host).stats.recorded_blocks, before.stats.recorded_blocks)
        << "nobody is in a call";
    EXPECT_EQ(host.hanging_threads(), std::vector<std::string>());
  }
  EXPECT_EQ(SimAudio_Reset(), 0);
  return in_time;
}

TEST(DeviceCall, GoesOnWithAnotherMicrophone) {
  EXPECT_TRUE(SucceedsOnce([] { return ChangeMicrophones(kIsRealTime ? 1 : 10); }));
}

// Somebody else, who hums on and on whatever the host does.
class Hummer {
 public:
  // The listener must outlive this object, as the thread uses it until it is joined.
  explicit Hummer(AudioFacade* listener) : thread_([this, listener] { Hum(listener); }) {}
  ~Hummer() {
    stop_ = true;
    thread_.join();
  }
  // Atomic, because the test changes the pitch while the thread hums.
  std::atomic<int> hz{500};

 private:
  void Hum(AudioFacade* listener) {
    constexpr int kBlock = 160;  // 10 ms
    constexpr uint8_t kL16 = 108;
    const auto begin = Clock::now();
    double phase = 0;
    // The inner loop follows the clock, not the number of sleeps, so late wake-ups do not slow the
    // hum down. If the thread wakes at 50 ms and has sent two packets, it sends the three that are
    // due at once.
    for (uint32_t sent = 0; !stop_; Sleep(5)) {
      for (; sent < MsSince(begin) / 10; ++sent) {
        std::vector<uint8_t> packet = {0, 0, 0x10};  // no level, no noise, one frame
        // The phase runs on across packets and changes of pitch, so the wave has no jump where
        // they meet.
        for (int i = 0; i < kBlock; ++i, phase += 2 * std::numbers::pi * hz / 16000) {
          const int sample = static_cast<int>(4000 * std::sin(phase));
          // The high byte goes first, as L16 has it.
          packet.push_back(static_cast<uint8_t>(sample >> 8));
          packet.push_back(static_cast<uint8_t>(sample));
        }
        // Timestamps count samples, 160 for a packet. The sequence number wraps after 65536
        // packets, as the cast to 16 bits makes it do.
        listener->receivePacket(3, packet.data(), static_cast<uint32_t>(packet.size()), kL16,
                                sent * kBlock, static_cast<uint16_t>(sent));
      }
    }
  }
  std::atomic<bool> stop_{false};
  // Declared last, so that the pitch and the stop flag are initialised before the thread reads
  // them.
  std::thread thread_;
};

enum class Pause { kBeforeTheCall, kBetweenCalls, kWithoutSpeakers };

// Whether one hears in time what is said once there is sound again.
bool HearsThePresentAfter(Pause pause) {
  constexpr char kSpeakers[] = "sim-speakers";
  // The host is declared before the hummer and so destroyed after it, when no thread calls its
  // engine any more.
  DeviceHost host(kPlainProfile);
  Hummer hummer(host.engine->GetAudioFacade());
  if (pause != Pause::kBeforeTheCall) {
    EXPECT_EQ(host.engine->StartCall(), 0);
    if (MsUntilHeard(hummer.hz) < 0) return false;
  }
  if (pause == Pause::kBetweenCalls) host.engine->StopCall();
  if (pause == Pause::kWithoutSpeakers) SimAudio_SetState(kSpeakers, SIM_UNPLUGGED);
  // The hum goes on meanwhile, some 80 packets of it. Were they kept and played later, the change
  // of pitch below would be heard too late.
  Sleep(800);
  int16_t played_before[9600];
  // Empties the speaker of what was played before the pause. Otherwise the old tone would pass for
  // the return of sound.
  while (SimAudio_ReadSpeaker(kSpeakers, played_before, 4800, 0) > 0) {
  }
  if (pause == Pause::kWithoutSpeakers) {
    SimAudio_SetState(kSpeakers, SIM_ACTIVE);
  } else {
    EXPECT_EQ(host.engine->StartCall(), 0);
  }
  // Waits for the old pitch first, so that the time measured next is the delay of a running call
  // and not that of its start.
  if (MsUntilHeard(hummer.hz) < 0) return false;
  hummer.hz = 1700;
  const int64_t ms = MsUntilHeard(hummer.hz);
  printf("heard after %d ms\n", static_cast<int>(ms));
  return ms >= 0 && ms <= 350;
}

TEST(DeviceCall, AfterAPauseOneHearsWhatIsSaidThen) {
  for (const Pause pause : {Pause::kBeforeTheCall, Pause::kBetweenCalls, Pause::kWithoutSpeakers}) {
    EXPECT_TRUE(SucceedsOnce([pause] { return HearsThePresentAfter(pause); }, 5))
        << static_cast<int>(pause);
  }
  // One reset is enough for all cases, as the speakers are plugged in wherever the function above
  // returns.
  EXPECT_EQ(SimAudio_Reset(), 0);
}

// Whether the host's noise is asked for in time and comes back as it was.
bool HostIsTheDevice() {
  // Noise does not repeat as a tone does, so a piece of it that is found again can be taken for
  // the same piece.
  LoopHost host(kPlainProfile, LoopHost::Voice::kNoise);
  EXPECT_EQ(host.engine->InitAudio(&host), 0);
  EXPECT_EQ(host.engine->setBoolParameter("che.audio.external_device", true), 0);
  EXPECT_EQ(host.engine->GetAudioFacade()->setCodec(2), 0);
  EXPECT_TRUE(host.Begin());
  Sleep(500);
  const int before = host.recorded_frames;
  const auto begin = Clock::now();
  Sleep(3000);
  const int blocks = host.recorded_frames - before;
  const auto expected = static_cast<int>(MsSince(begin) / 10);
  // 10 ms at 32 kHz, the rate by which a piece of 1600 samples below is 50 ms long.
  EXPECT_EQ(host.frame_samples, 320);
  host.End();

  // Twenty pieces of 50 ms; where the delay changes, sound is stretched.
  constexpr size_t kPiece = 1600;
  const std::vector<int16_t> said = host.Said(), heard = host.Heard();
  // The pieces reach up to 3 s into the sound; with less of it the search would run past the end.
  if (heard.size() < 60 * kPiece) return false;
  int equal = 0;
  // Leaves out the first second and takes every other piece after it.
  for (size_t i = 20; i < 60; i += 2) {
    const auto piece = heard.begin() + i * kPiece;
    // A piece counts only if all of its samples are found in a row in what was said.
    equal += std::search(said.begin(), said.end(), piece, piece + kPiece) != said.end();
  }
  printf("%d of %d blocks, %d of 20 pieces equal\n", blocks, expected, equal);
  // Half of the pieces may differ, which leaves room for places where sound is stretched.
  return std::abs(blocks - expected) <= 3 && equal >= 10;
}

TEST(DeviceCall, HostIsTheDevice) { EXPECT_TRUE(SucceedsOnce(HostIsTheDevice)); }

TEST(DeviceCall, ChangesToTheHostsDeviceAndBack) {
  {
    LoopHost host(kPlainProfile, LoopHost::Voice::kNoise);
    ASSERT_EQ(host.engine->InitAudio(&host), 0);
    ASSERT_TRUE(host.Begin());
    // Several rounds, so that each device is also returned to after the other was in use.
    for (int round = 0; round < 3; ++round) {
      for (const bool external : {true, false}) {
        EXPECT_EQ(host.engine->setBoolParameter("che.audio.external_device", external), 0);
        SCOPED_TRACE(external ? "the host's device" : "a device of the machine");
        // Throws away the packets of the device before, which would otherwise count for the new
        // one.
        host.TakeSent();
        const int received = host.heard_frames;
        size_t sent = 0;
        // Waits up to 10 s for more than 20 packets and more than 20 played frames, and goes on as
        // soon as both are there. Both directions must survive the change.
        for (int i = 0; i < 1000 && (sent <= 20 || host.heard_frames <= received + 20); ++i) {
          Sleep(10);
          sent += host.TakeSent().size();
        }
        EXPECT_GT(sent, 20u);
        EXPECT_GT(host.heard_frames, received + 20);
      }
    }
  }
  EXPECT_EQ(SimAudio_Reset(), 0);
}

// The microphone gets well while somebody who was in the audience is on stage.
TEST(DeviceCall, ListenerIsHeardOnStageOnceHisMicrophoneWorks) {
  constexpr char kMode[] = "che.universal.specific.mode";
  constexpr int kOnStage = 0, kInTheAudience = 2;
  constexpr char kMicrophone[] = "sim-microphone";
  const struct {
    const char* name;
    int start_ms, state;
  } kCases[] = {{"hangs", 4000, SIM_ACTIVE}, {"is not plugged in", 0, SIM_UNPLUGGED}};
  // In the first case the microphone is present but takes 4 s to start; in the second it starts
  // without delay but is unplugged.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    {
      DeviceHost host(kPlainProfile);
      // Half a second holds about 50 blocks of 10 ms, so more than 20 new ones tell a running
      // recording from none.
      const auto records = [&host] {
        const int32_t before = Reading(host).stats.recorded_blocks;
        Sleep(500);
        return Reading(host).stats.recorded_blocks > before + 20;
      };
      // Mending undoes both kinds of trouble, whichever case is running.
      const auto break_microphone = [&](bool broken) {
        SimAudio_Fault(kMicrophone, SIM_START_DELAY, broken ? c.start_ms : 0);
        SimAudio_SetState(kMicrophone, broken ? c.state : SIM_ACTIVE);
      };
      break_microphone(true);
      // The call fails on the broken microphone. Mending it afterwards must not bring recording to
      // life, however long one waits.
      EXPECT_EQ(host.engine->StartCall(), -1);
      break_microphone(false);
      Sleep(kIsRealTime ? 3000 : 8000);
      EXPECT_FALSE(records()) << "there is no call";

      host.engine->setIntParameter(kMode, kInTheAudience);
      EXPECT_EQ(host.engine->StartCall(), 0);
      // The second round starts from what the first one left behind, so a recovery that works just
      // once does not pass.
      for (int round = 0; round < 2; ++round) {
        break_microphone(true);
        // Going on stage asks for the microphone while it is still broken. It is mended without
        // any further request, and recording must then begin by itself.
        host.engine->setIntParameter(kMode, kOnStage);
        EXPECT_FALSE(records());
        break_microphone(false);
        Sleep(kIsRealTime ? 5000 : 8000);
        EXPECT_TRUE(records());
        host.engine->setIntParameter(kMode, kInTheAudience);
        Sleep(kIsRealTime ? 3000 : 8000);
        EXPECT_FALSE(records()) << "nobody wants it any more";
      }
    }
    // Gives a start that still hangs its 4 s to end before the devices are reset.
    Sleep(c.start_ms);
    EXPECT_EQ(SimAudio_Reset(), 0);
  }
}

}  // namespace
}  // namespace OrvanRTC
