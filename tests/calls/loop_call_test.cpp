// One engine that talks to itself: packets, sound, mute, frames per packet, starts without end.
#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <filesystem>
#include <optional>
#include <string>
#include <unordered_set>

#include "loop_host.h"
#include "platform/sim_audio.h"

namespace OrvanRTC {
namespace {

// With aecOn, nsOn and agcOn false and an L16 codec, the samples can be compared one by one at the
// other end, which CarriesItsSoundBitByBit depends on.
constexpr char kLoopProfile[] =
    R"({"audioEngine":{"applicationMode":1,"codec":"L16","useAudioExternalDevice":true,
        "audioSampleRate":16000,"aecOn":false,"nsOn":false,"agcOn":false}})";

// 10 ms at 16000 Hz; also the step from one packet's timestamp to the next under kLoopProfile.
constexpr size_t kBlock = 160;

// One number for the samples from every position on; equal blocks have equal numbers.
std::vector<uint64_t> HashBlocks(const std::vector<int16_t>& samples) {
  // A rolling hash: each new sample multiplies the old sum by kFactor, and unsigned arithmetic
  // wraps modulo 2^64, so no overflow has to be handled.
  constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
  uint64_t leaving = 1, hash = 0;
  // Becomes kFactor to the power of 160, the weight a sample has gained by the time it is 160
  // steps old.
  for (size_t i = 0; i < kBlock; ++i) leaving *= kFactor;
  std::vector<uint64_t> hashes;
  for (size_t i = 0; i < samples.size(); ++i) {
    // The cast gives negative samples one fixed unsigned value, -1 becoming 65535; line for line
    // it must match the cast that takes the sample out again.
    hash = hash * kFactor + static_cast<uint16_t>(samples[i]);
    // At i = 160 the sum still holds samples[0] with the weight `leaving`; taking that away leaves
    // samples 1 to 160.
    if (i >= kBlock) hash -= leaving * static_cast<uint16_t>(samples[i - kBlock]);
    // The first full block ends at i = 159, so hashes[k] stands for samples k to k + 159. 161
    // samples give two hashes, and fewer than 160 give none.
    if (i + 1 >= kBlock) hashes.push_back(hash);
  }
  return hashes;
}

// The share of spoken blocks that are heard somewhere, sample by sample. Where the delay changes,
// speech is stretched, and some are not.
double ShareOfEqualBlocks(const std::vector<int16_t>& said, const std::vector<int16_t>& heard) {
  const std::vector<uint64_t> said_hashes = HashBlocks(said), all_heard = HashBlocks(heard);
  // Holds the hash of each starting position, not just of each 160th, so a block is found whatever
  // the delay and however the heard sound is cut into frames.
  const std::unordered_set<uint64_t> heard_hashes(all_heard.begin(), all_heard.end());
  int equal = 0, all = 0;
  // Steps over whole blocks, so each spoken sample is judged at most once. A tail shorter than a
  // block has no hash and is left out.
  for (size_t i = 0; i < said_hashes.size(); i += kBlock) {
    // One sample in the middle stands for the block. The index is within `said`, because a hash at
    // i means that i + 160 samples exist.
    if (std::abs(said[i + kBlock / 2]) < 200) continue;  // silence is equal anywhere
    ++all;
    equal += heard_hashes.count(said_hashes[i]) > 0;
  }
  // Without a single loud block the share is 0, so a run in which nothing was said fails the test
  // instead of dividing by zero.
  return all ? static_cast<double>(equal) / all : 0;
}

// Checks the same call from three sides: the packets as they were sent, the engine's own counts
// against the clock, and the spoken sound against the heard sound.
TEST(LoopCall, CarriesItsSoundBitByBit) {
  LoopHost host(kLoopProfile);
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  ASSERT_EQ(host.engine->GetAudioFacade()->setCodec(1), 0);
  const auto begin = Clock::now();
  ASSERT_TRUE(host.Begin());
  Sleep(4000);
  // Statistics and elapsed time are read next to each other and before End, whose waiting would
  // add time in which no packets are counted.
  ChatEngineStats stats;
  host.engine->GetStatistics(&stats);
  // One packet is due each 10 ms, so 4000 ms stand for 400.
  const int64_t blocks = MsSince(begin) / 10;
  host.End();

  const std::vector<SentPacket> sent = host.TakeSent();
  for (size_t i = 0; i < sent.size(); ++i) {
    const SentPacket& packet = sent[i];
    // 160 samples of 16 bits are 320 bytes; the other 3 belong to the packet itself, and the third
    // of them is checked next.
    ASSERT_EQ(packet.data.size(), 323u);
    ASSERT_EQ(packet.data[2], 0x10);
    ASSERT_EQ(packet.payload_type, 108);
    ASSERT_EQ(packet.kind, 1);
    // The first packet has no predecessor to compare with.
    if (i == 0) continue;
    ASSERT_EQ(packet.timestamp, sent[i - 1].timestamp + 160);
    // The sum is an int, so without the cast the step from 65535 to 0 would be compared with
    // 65536.
    ASSERT_EQ(packet.sequence_number, static_cast<uint16_t>(sent[i - 1].sequence_number + 1));
  }
  // LoopHost hands packets in under user 2, and the frames must come out under the same number.
  EXPECT_EQ(host.last_uid, 2u);
  EXPECT_EQ(stats.recorded_blocks, 0) << "nothing passes the processing";
  EXPECT_GT(ShareOfEqualBlocks(host.Said(), host.Heard()), 0.9);
  for (const int64_t count : {static_cast<int64_t>(sent.size()), int64_t{stats.sent_packets},
                              int64_t{stats.received_packets}}) {
    // Nothing is lost on the way, so sent and received must both keep pace with the clock: for 400
    // blocks, 397 to 403.
    EXPECT_NEAR(count, blocks, 3);
  }
}

TEST(LoopCall, SendsSilkByDefaultAndRepeatsFrames) {
  LoopHost host(R"({"audioEngine":{"useAudioExternalDevice":true,"audioSampleRate":16000}})");
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  int received = 0;
  // Loses packets 3, 6, 9 and so on. The lambda runs on the loop's thread, so `received` has to
  // live until End has joined it.
  ASSERT_TRUE(host.Begin([&received](const SentPacket&) { return ++received % 3 == 0; }));
  Sleep(500);
  // Looks at the packets under default settings; taking them also empties the list for the later
  // counts.
  for (const SentPacket& packet : host.TakeSent()) {
    ASSERT_EQ(packet.payload_type, 83);
    ASSERT_EQ(packet.data[2], 0x10);
  }
  EXPECT_EQ(host.engine->setIntParameter("che.audio.frame.number", 3), 0);
  EXPECT_EQ(host.engine->setIntParameter("che.audio.interleave.number", 2), 0);
  Sleep(200);
  // Throws away what was sent before the two settings took hold, so that the second that follows
  // holds new packets alone.
  host.TakeSent();
  Sleep(1000);
  const std::vector<SentPacket> sent = host.TakeSent();
  EXPECT_NEAR(sent.size(), 50, 1) << "one new frame each 20 ms";
  host.End();
  for (size_t i = 1; i < sent.size(); ++i) {
    // The two numbers set above appear as the hexadecimal digits of this byte, 3 and 2; before, it
    // was 0x10.
    ASSERT_EQ(sent[i].data[2], 0x32);
    // 320 samples are 20 ms at 16000 Hz. The time moves on by one frame although three are asked
    // for per packet, because the others are repeated.
    ASSERT_EQ(sent[i].timestamp, sent[i - 1].timestamp + 320);
  }
}

// The packets that come next, within 10 s.
std::vector<SentPacket> NextSent(LoopHost& host) {
  std::vector<SentPacket> sent;
  for (int i = 0; i < 1000 && sent.empty(); ++i) {
    Sleep(10);
    // Takes the packets out of the host, so a second call returns later ones. After 1000 empty
    // rounds the result is empty, which callers must check before using front().
    sent = host.TakeSent();
  }
  return sent;
}

// The restart while muted matters here: it must neither open the microphone nor begin a new count
// of sequence numbers.
TEST(LoopCall, MutesAndGoesOnWithTheNextNumber) {
  LoopHost host(kLoopProfile);
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  ASSERT_TRUE(host.Begin());
  Sleep(200);
  host.engine->setBoolParameter("che.audio.mute_me", true);
  Sleep(50);  // for what was under way
  // Taken after the pause, so that its last element is the last packet before the silence.
  const std::vector<SentPacket> before = host.TakeSent();
  Sleep(200);
  // At 10 ms per packet, about 20 would have come in this time without the mute.
  EXPECT_TRUE(host.TakeSent().empty());
  EXPECT_EQ(host.engine->setBoolParameter("che.audio.restart", true), 0);
  Sleep(200);
  EXPECT_TRUE(host.TakeSent().empty()) << "still muted after a restart";
  host.engine->setBoolParameter("che.audio.mute_me", false);
  const std::vector<SentPacket> after = NextSent(host);
  // front() and back() have no meaning on an empty vector, so the test stops here in that case.
  ASSERT_FALSE(before.empty() || after.empty());
  // No number is used up while muted, so the receiver sees no gap that looks like loss.
  EXPECT_EQ(after.front().sequence_number, before.back().sequence_number + 1);
}

// Nobody may be heard who chose not to be, also before the call.
TEST(LoopCall, KeepsAMicrophoneOffThatWasOffBefore) {
  // Two ways of not being heard: muting, and mode 2, which the later tests use for the audience.
  const std::function<int32_t(ChatEngine*)> kChoices[] = {
      [](ChatEngine* engine) { return engine->setBoolParameter("che.audio.mute_me", true); },
      [](ChatEngine* engine) { return engine->setIntParameter("che.universal.specific.mode", 2); }};
  for (const auto& choose : kChoices) {
    LoopHost host(kLoopProfile);
    ASSERT_EQ(host.engine->InitAudio(&host), 0);
    // Comes after InitAudio but before Begin, so the start of the call must take over a choice
    // made earlier.
    choose(host.engine);
    ASSERT_TRUE(host.Begin());
    Sleep(200);
    EXPECT_TRUE(host.TakeSent().empty());
    // Restarts the engine's call alone. The loop thread goes on and keeps bringing packets back; a
    // second Begin would assign to a thread that is still joinable, which ends the program.
    host.engine->StopCall();
    ASSERT_EQ(host.engine->StartCall(), 0);
    EXPECT_FALSE(NextSent(host).empty()) << "the choice held for one call";
  }
}

// To separate talkers, video starts the sound anew.
TEST(LoopCall, KeepsMuteAndMicrophoneWhenVideoIsEnabled) {
  // Is not made the default device, so finding it again below proves that the choice itself was
  // kept.
  SimAudio_Add("chosen", "Chosen", 1, 16000, 1);
  {
    LoopHost host(R"({"audioEngine":{"bssOn":true}})");
    ASSERT_EQ(host.engine->InitAudio(&host), 0);
    AudioFacade* const audio = host.engine->GetAudioFacade();
    ASSERT_EQ(audio->setRecordingDevice("chosen"), 0);
    host.engine->setBoolParameter("che.audio.mute_me", true);
    ASSERT_EQ(host.engine->EnableVideo(), 0);
    ASSERT_TRUE(host.Begin());
    Sleep(200);
    EXPECT_TRUE(host.TakeSent().empty());
    // Filled with zeros, so the comparison fails cleanly if nothing is written into it.
    char id[kAudioDeviceNameSize] = {};
    EXPECT_EQ(audio->getCurrentRecordingDevice(id), 0);
    EXPECT_STREQ(id, "chosen");
  }
  // Stands outside the inner block, so the host and its engine are gone before the simulated
  // devices are.
  SimAudio_Reset();
}

// The first packet of a call with this profile.
std::optional<SentPacket> FirstSent(const std::string& members) {
  // Puts the members into the object, so they need no comma at either end: "codec":"opus" gives
  // {"audioEngine":{"useAudioExternalDevice":true,"codec":"opus"}}.
  LoopHost host((R"({"audioEngine":{"useAudioExternalDevice":true,)" + members + "}}").c_str());
  // Both a failed start and ten seconds without a packet end as nullopt, so the caller cannot tell
  // them apart.
  if (host.engine->InitAudio(&host) != 0 || !host.Begin()) return std::nullopt;
  const std::vector<SentPacket> sent = NextSent(host);
  return sent.empty() ? std::nullopt : std::optional(sent.front());
}

TEST(LoopCall, SendsWhatTheProfileNamesOrTheDefault) {
  constexpr uint8_t kSilkWideband = 83, kOpus = 120;
  // The expected type follows the exact name: "OPUS" gives kOpus, even with a sample rate of 7,
  // while "AAC", "CN" and "red" fall back to kSilkWideband instead of stopping the call.
  const struct {
    const char* members;
    uint8_t payload_type;
  } kCases[] = {{R"("codec":"opus")", kSilkWideband},
                {R"("codec":"")", kSilkWideband},
                {R"("applicationMode":1,"codec":"OPUS")", kOpus},
                {R"("applicationMode":1,"codec":"AAC")", kSilkWideband},
                {R"("applicationMode":1,"codec":"CN")", kSilkWideband},
                {R"("applicationMode":1,"codec":"red")", kSilkWideband},
                {R"("applicationMode":1,"codec":"OPUS","audioSampleRate":7)", kOpus}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.members);
    const std::optional<SentPacket> packet = FirstSent(test.members);
    // Reading an empty optional is undefined, so the test must stop here.
    ASSERT_TRUE(packet);
    EXPECT_EQ(packet->payload_type, test.payload_type);
  }
}

// A refused name must answer -1 and leave the earlier choice in force; the payload type of the
// first packet shows which codec was really used.
TEST(LoopCall, KeepsItsCodecWhenAnotherIsRefused) {
  {
    LoopHost host(R"({"audioEngine":{"applicationMode":0}})");  // which chooses by itself
    ASSERT_EQ(host.engine->InitAudio(&host), 0);
    EXPECT_EQ(host.engine->setStringParameter("che.audio.codec.name", "OPUS"), 0);
    EXPECT_EQ(host.engine->setStringParameter("che.audio.codec.name", "CN"), -1);
  }
  LoopHost host(kLoopProfile);
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  ASSERT_EQ(host.engine->setStringParameter("che.audio.codec.name", "OPUS"), 0);
  // "opus" is refused where "OPUS" was accepted, so upper and lower case count.
  for (const char* name : {"opus", "CN", "red"}) {
    EXPECT_EQ(host.engine->setStringParameter("che.audio.codec.name", name), -1) << name;
  }
  EXPECT_EQ(host.engine->GetAudioFacade()->setCodec(99), -1);
  ASSERT_TRUE(host.Begin());
  const std::vector<SentPacket> sent = NextSent(host);
  ASSERT_FALSE(sent.empty());
  // The profile names L16, so this type can come only from the name set by hand before the
  // refusals.
  EXPECT_EQ(sent.front().payload_type, 120);
}

TEST(LoopCall, TakesTheHostsCodecAlsoUnderAnotherProfile) {
  LoopHost host(kLoopProfile);
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  // The new profile names L16 again; the name set after it must win.
  host.engine->setObjectParameter("che.profile", kLoopProfile);
  ASSERT_EQ(host.engine->setStringParameter("che.audio.codec.name", "OPUS"), 0);
  ASSERT_TRUE(host.Begin());
  const std::vector<SentPacket> sent = NextSent(host);
  ASSERT_FALSE(sent.empty());
  EXPECT_EQ(sent.front().payload_type, 120);
}

// Each rate holds for one call.
TEST(LoopCall, SendsAtTheRateOfTheProfile) {
  // Bounds in bits per second. The zeros follow 40000 and 20000 on purpose of order: if a rate
  // outlived its call, the next one would exceed 11000.
  const struct {
    int zelk_bit_rate, least, most;
  } kCalls[] = {{40000, 20000, 40000}, {0, 8000, 11000}, {20000, 16000, 20000}, {0, 8000, 11000}};
  LoopHost host(kLoopProfile);
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  ASSERT_EQ(host.engine->setStringParameter("che.audio.codec.name", "ZELK"), 0);
  // Starts the loop thread once; the rounds below stop and start just the engine's call.
  ASSERT_TRUE(host.Begin());
  for (const auto& call : kCalls) {
    host.engine->StopCall();
    host.engine->setObjectParameter("che.profile",
                                    (R"({"audioEngine":{"useAudioExternalDevice":true,
                                         "audioSampleRate":16000,"zelkBitRate":)" +
                                     std::to_string(call.zelk_bit_rate) + "}}")
                                        .c_str());
    ASSERT_EQ(host.engine->StartCall(), 0);
    // Drops packets left from the call before, which had another rate.
    host.TakeSent();
    Sleep(5000);
    size_t bits = 0;
    // Counts whole packets, with whatever precedes the coded sound. For 20000, the 5 s must bring
    // between 80000 and 100000 bits.
    for (const SentPacket& packet : host.TakeSent()) bits += 8 * packet.data.size();
    EXPECT_GT(bits / 5, call.least) << call.zelk_bit_rate;
    EXPECT_LT(bits / 5, call.most) << call.zelk_bit_rate;
  }
}

// Also where the profile had put the user into the audience.
TEST(LoopCall, SpeaksAgainOnceBackOnStage) {
  for (const char* members : {R"("applicationMode":0)", R"("applicationMode":1)",
                              R"("applicationMode":1,"receiveMode":true)"}) {
    SCOPED_TRACE(members);
    LoopHost host(
        (std::string(R"({"audioEngine":{"useAudioExternalDevice":true,)") + members + "}}")
            .c_str());
    ASSERT_EQ(host.engine->InitAudio(&host), 0);
    ASSERT_TRUE(host.Begin());
    // Each round first goes to mode 2 and then to one of the two speaking modes, so both ways back
    // are tried in the same call.
    for (const int32_t stage : {1, 0}) {
      host.engine->setIntParameter("che.universal.specific.mode", 2);
      Sleep(100);
      host.TakeSent();  // was under way
      Sleep(200);
      EXPECT_TRUE(host.TakeSent().empty());
      host.engine->setIntParameter("che.universal.specific.mode", stage);
      EXPECT_FALSE(NextSent(host).empty()) << stage;
    }
  }
}

// Counts pictures instead of sending them. The counter is atomic because the test resets and reads
// it while the engine is sending.
class PacketCounter final : public HostVideoTransport {
 public:
  int32_t SendVideoPacket(const VideoPacketInfo*) override { return ++packets, 0; }
  int32_t SendVideoMessage(uint32_t, const uint8_t*, uint32_t length) override {
    return static_cast<int32_t>(length);
  }
  std::atomic<int> packets{0};
};

TEST(LoopCall, StaysInTheAudienceUnderAnotherProfile) {
  LoopHost host(kLoopProfile);
  PacketCounter pictures;
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  ASSERT_EQ(host.engine->EnableVideo(), 0);
  VideoEngine* const video = host.engine->GetVideoEngine();
  video->setHostVideoTransport(&pictures);
  // Tells whether pictures leave now: it waits out older ones, sets the count to zero and watches
  // for one second.
  const auto leave = [&] {
    Sleep(500);  // what was under way
    pictures.packets = 0;
    Sleep(1000);
    return pictures.packets > 0;
  };
  ASSERT_EQ(video->startCapture(nullptr), 0);
  ASSERT_TRUE(host.Begin());
  EXPECT_TRUE(leave());
  host.engine->setIntParameter("che.universal.specific.mode", 2);
  // The order is the point: the profile arrives after mode 2 was chosen and must not put the user
  // back on stage, even when capture is started again.
  host.engine->setObjectParameter("che.profile", kLoopProfile);
  video->startCapture(nullptr);
  EXPECT_FALSE(leave());
  host.engine->setIntParameter("che.universal.specific.mode", 0);
  EXPECT_TRUE(leave());
  // `pictures` is declared after `host` and so is destroyed first; the engine must let go of it
  // before that.
  video->clearHostVideoTransport();
}

class LineCounter final : public HostTraceReceiver {
 public:
  void Print(int32_t, const char*, int32_t) override { ++lines; }
  std::atomic<int> lines{0};
};

// The host deletes its receiver after that.
TEST(LoopCall, TracesNothingAfterItsTraceWasStopped) {
  LoopHost host(kLoopProfile);
  ASSERT_EQ(host.engine->InitAudio(&host), 0);
  LineCounter counter;
  TraceService* const trace = createTraceService();
  ASSERT_TRUE(trace->StartTrace(&counter, 0xFFFF));
  ASSERT_TRUE(host.Begin());
  // Waits up to 10 s for more than ten lines, to be sure that tracing worked before its silence is
  // tested.
  for (int i = 0; i < 1000 && counter.lines <= 10; ++i) Sleep(10);
  EXPECT_EQ(trace->StopTrace(), 0);
  // Read after StopTrace has returned; from here on the number must stand still.
  const int lines = counter.lines;
  EXPECT_GT(lines, 10);
  // Ending the call and flushing both give late lines a chance to reach the counter, which would
  // show in the comparison.
  host.engine->StopCall();
  trace->Flush();
  EXPECT_EQ(counter.lines, lines);
  trace->Release();
}

TEST(LoopCall, StartsOnceThereAreDevices) {
  // Without these two, the profile below has no device to open, as it does not ask for an external
  // one.
  SimAudio_SetState("sim-speakers", SIM_UNPLUGGED);
  SimAudio_SetState("sim-microphone", SIM_UNPLUGGED);
  {
    LoopHost host(R"({"audioEngine":{"applicationMode":1,"codec":"L16"}})");
    // The result is not checked, because the test is about the start of the call.
    host.engine->InitAudio(&host);
    EXPECT_FALSE(host.Begin());
    EXPECT_FALSE(host.engine->IsInCall());
    SimAudio_SetState("sim-speakers", SIM_ACTIVE);
    SimAudio_SetState("sim-microphone", SIM_ACTIVE);
    // Can be tried again on the same host, since a failed Begin returns before it creates the loop
    // thread.
    EXPECT_TRUE(host.Begin());
    size_t sent = 0;
    for (int i = 0; i < 100 && sent <= 20; ++i) sent += NextSent(host).size();
    EXPECT_GT(sent, 20u);
  }
  // Must come after the host's block, or its streams would still be open.
  EXPECT_EQ(SimAudio_Reset(), 0) << "a stream or a listener was left open";
}

TEST(LoopCall, EndsWhereItBegan) {
  // A whole life of a host: its destructor at the end of the lambda stops the call and destroys
  // the engine.
  const auto round = [] {
    LoopHost host(kLoopProfile);
    ASSERT_EQ(host.engine->InitAudio(&host), 0);
    ASSERT_TRUE(host.Begin());
    Sleep(60);
  };
  const auto threads = [] {
    // On Linux this folder has one entry for each thread of the process.
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  };
  // Warms up, so that memory and threads created once and then kept are not taken for growth.
  for (int i = 0; i < 3; ++i) round();
  const size_t memory = mallinfo2().uordblks;
  const auto threads_before = threads();
  for (int i = 0; i < 20; ++i) round();
  for (int i = 0; i < 500 && threads() > threads_before; ++i) Sleep(10);  // some still end
  EXPECT_LE(threads(), threads_before);
  // Allows 200000 bytes for 20 rounds, that is 10000 for each, so a larger leak per call is
  // noticed.
  EXPECT_LT(mallinfo2().uordblks, memory + 200000) << "grown in 20 calls";
}

}  // namespace
}  // namespace OrvanRTC
