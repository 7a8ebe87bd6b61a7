/*
 * Takes one user through a call, from the simulated sound devices to the final figures. TakePart
 * starts the engine, plays the prepared speech and records the speaker on its own thread, while
 * Host passes packets between engine and network and counts them, and a further thread carries out
 * the changes that are due during the call. Counting begins only when TakePart sets judged_from.
 * The order at both ends matters: the devices and the trace exist before the engine does, and the
 * threads that call into the engine end before it is destroyed.
 */
#include "call_user.h"

#include <chat_engine/chat_engine.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/sim_audio.h"

namespace {

constexpr char kMicrophone[] = "call-microphone", kSpeaker[] = "call-speaker";
// The speaker is heard by the microphone, as in every room.
constexpr int kEchoDelayMs = 30;
// The part of the speaker's sound that returns to the microphone, as a factor; an "echo" change to
// "off" sets it to 0.
constexpr float kEchoGain = 0.2f;
// 100 frames of 20 ms are the two seconds of kSecondsInReport, so the two have to change together.
constexpr int kFramesInReport = 100;  // of 20 ms, in the time that a report covers
constexpr double kSecondsInReport = 2;
constexpr double kSettledSeconds = 5;  // a narrow way is known by then
// In the engine's list, but not for speech that is sent.
constexpr std::string_view kNeverSent[] = {"CN", "red", "DRIM"};

// The engine gives packets to SendAudioPacket; a thread brings those of the others.
class Host final : public OrvanRTC::HostAudioTransport,
                   public OrvanRTC::HostStatsObserver,
                   public OrvanRTC::HostEventHandler {
 public:
  Host(uint32_t uid, const NetworkSocket& network) : uid_(uid), network_(network) {}

  // Runs until Receive answers false, which Stop brings about. The thread uses the facade without
  // owning it, so the engine has to live until Stop has returned.
  void ReceiveFor(OrvanRTC::AudioFacade* audio) {
    receiver_ = std::thread([this, audio] {
      NetworkPacket packet;
      while (network_.Receive(&packet)) {
        audio->receivePacket(packet.from, packet.data, packet.length, packet.payload_type,
                             packet.timestamp, packet.sequence_number);
      }
    });
  }
  void Stop() {
    // Receiving has to be ended first, or the join would wait for a thread that is still waiting
    // for packets.
    network_.StopReceiving();
    receiver_.join();
  }

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override {
    NetworkPacket packet;
    if (length == 0) return 0;  // a pause: nothing to tell
    // Checked before the copy, as the packet's buffer has a fixed size.
    if (length > sizeof(packet.data)) return -1;
    packet.from = uid_;
    packet.timestamp = timestamp;
    packet.sequence_number = sequence_number;
    packet.payload_type = payload_type;
    packet.length = length;
    memcpy(packet.data, data, length);
    network_.Send(packet);
    // Noted before the check of the time, so the codec is known even if nothing is sent in the
    // judged part. The packet itself has already gone out: the check holds back the counting, not
    // the sending.
    last_payload_type = payload_type;
    if (SecondsNow() < judged_from) return 0;
    ++packets_sent;
    bytes_sent += static_cast<int32_t>(length);
    return 0;
  }

  // Every two seconds for each of the others.
  int32_t OnReceiveStats(uint32_t, const OrvanRTC::AudioReceiveStats* stats) override {
    if (SecondsNow() < judged_from) return 0;
    packets_late += stats->frame_counts[3];
    missing_frames += stats->lost_frames;
    judged_frames += kFramesInReport;
    // A report looks back over two seconds, so it counts as settled only when that whole span lies
    // after the first five. With judged_from at 100, a report at 106 still covers 104 to 106 and
    // is left out; one at 107.5 covers 105.5 to 107.5 and counts.
    if (SecondsNow() > judged_from + kSettledSeconds + kSecondsInReport) {
      settled_missing_frames += stats->lost_frames;
      settled_judged_frames += kFramesInReport;
    }
    return 0;
  }

  void OnDeviceEvent(int32_t code) override { Tell("device event", code); }
  void OnError(int32_t code) override { Tell("error", code); }
  void OnWarning(int32_t code) override { Tell("warning", code); }

  // Atomic because TakePart reads the counts while the engine is still running and may still be
  // calling in.
  std::atomic<int32_t> packets_sent{0}, bytes_sent{0}, last_payload_type{0};
  std::atomic<int32_t> packets_late{0}, missing_frames{0}, judged_frames{0};
  // So far in the future that nothing is counted until TakePart puts in the real moment.
  std::atomic<double> judged_from{1e18};  // seconds on the machine's clock
  std::atomic<int32_t> settled_missing_frames{0}, settled_judged_frames{0};

 private:
  void Tell(const char* what, int32_t code) const {
    fprintf(stderr, "call: user %u: %s %d\n", uid_, what, code);
  }

  const uint32_t uid_;
  const NetworkSocket& network_;
  std::thread receiver_;
};

// Without a receiver, lines that go to a file are shown on the terminal too.
struct FileOnly final : OrvanRTC::HostTraceReceiver {
  void Print(int32_t, const char*, int32_t) override {}
};

// User and system time of the whole process, with all its threads. Only the difference between two
// calls says something about the call.
double ProcessorSeconds() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
         static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

// The other fields are zero. A text that is longer than the field is cut, which can happen to the
// list of codecs.
CallReport Problem(const std::string& text) {
  CallReport report{};
  snprintf(report.problem, sizeof(report.problem), "%s", text.c_str());
  return report;
}

bool SetUpDevices(int rate) {
  if (SimAudio_Add(kMicrophone, "Microphone of the call", 1, rate, 1) != 0 ||
      SimAudio_Add(kSpeaker, "Speaker of the call", 0, rate, 1) != 0) {
    return false;
  }
  // Both roles get the same devices, so the engine finds them whichever role it asks for.
  for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
    SimAudio_SetDefault(1, role, kMicrophone);
    SimAudio_SetDefault(0, role, kSpeaker);
  }
  return SimAudio_SetEcho(kMicrophone, kSpeaker, kEchoDelayMs, kEchoGain) == 0;
}

// Takes any change and passes over those that are not about sound devices, so callers need not
// sort them.
void ChangeDevices(const CallChange& change) {
  if (change.what == "echo") {
    SimAudio_SetEcho(kMicrophone, kSpeaker, static_cast<int>(change.Number()),
                     change.value == "off" ? 0 : kEchoGain);
  }
  if (change.what != "mic" && change.what != "speaker") return;
  const char* const device = change.what == "mic" ? kMicrophone : kSpeaker;
  // "still" leaves the device active but without events, "out" unplugs it. Any other value undoes
  // both, since the two calls are made each time.
  SimAudio_Fault(device, SIM_NO_EVENTS, change.value == "still");
  SimAudio_SetState(device, change.value == "out" ? SIM_UNPLUGGED : SIM_ACTIVE);
}

// A fan near the microphone, while it runs.
Sound WithNoise(Sound said, uint32_t uid, const CallChanges& changes) {
  constexpr float kSmoothing = 0.2f;  // its high tones are weaker
  // Smoothing also makes the noise weaker, by the root of 0.2 / 1.8, which is a third. Dividing by
  // it restores the level that was asked for: -40 dB is 328 of 32768, so the draws are scaled to
  // 983 and come out at about 328.
  const float loss = std::sqrt(kSmoothing / (2 - kSmoothing));
  // The level is looked up once in 10 ms rather than for each sample: at 16000 samples a second,
  // once in 160.
  const auto block = static_cast<size_t>(said.rate / 100);
  // Seeded with the uid, so a user's noise is the same in each run and differs from that of the
  // others.
  std::minstd_rand random(uid);
  std::normal_distribution<float> draw;
  float noise = 0, level = 0;
  for (size_t i = 0; i < said.samples.size(); ++i) {
    if (i % block == 0) {
      const double seconds = static_cast<double>(i) / said.rate;
      const double db = atof(changes.ValueAt(seconds, uid, "noise").c_str());  // 0: none
      level = db == 0 ? 0 : 32768 * std::pow(10.0f, static_cast<float>(db) / 20) / loss;
    }
    if (level == 0) continue;
    noise += kSmoothing * (level * draw(random) - noise);
    // Loud speech plus noise can pass the range of 16 bits, and converting such a float is
    // undefined, so it is clamped first.
    said.samples[i] = static_cast<int16_t>(
        std::clamp(static_cast<float>(said.samples[i]) + noise, -32768.0f, 32767.0f));
  }
  return said;
}

// The names of all codecs that can be asked for, with a space around each.
std::string CodecNames(OrvanRTC::AudioFacade* audio) {
  // The spaces let a search for " G722 " miss "G7221c", which a search for the bare name would
  // find.
  std::string names = " ";
  for (int32_t i = 0; i < audio->getNumOfCodecs(); ++i) {
    char text[128] = {};
    if (audio->getCodecDescription(i, text, sizeof(text)) != 0) continue;
    // The description's first word is the name. A name that comes up again further down the list
    // is taken once.
    const std::string name(text, strcspn(text, " "));
    if (std::ranges::find(kNeverSent, name) != std::end(kNeverSent)) continue;
    if (names.find(" " + name + " ") == std::string::npos) names += name + " ";
  }
  return names;
}

// -1 stands for "not known", and PrintEngine then prints no line. 5 of 200 frames give 2.5.
double Percent(int part, int whole) { return whole == 0 ? -1 : 100.0 * part / whole; }

// Speaks into the microphone and listens at the speaker. Both sounds begin with the call, in
// seconds on the machine's clock; what is heard is silence until now.
Sound TalkAndListen(const Sound& said, double begin, double end) {
  const auto rate = static_cast<double>(said.rate);
  const size_t block = static_cast<size_t>(said.rate / 10);
  const size_t length =
      std::min(said.samples.size(), static_cast<size_t>(std::lround((end - begin) * rate)));
  std::vector<int16_t> samples(block);
  // Reads without waiting until nothing is left, so that old sound does not shift the recording.
  while (SimAudio_ReadSpeaker(kSpeaker, samples.data(), static_cast<int>(block), 0) > 0) {
  }  // what was played before
  // Whoever starts late skips what should have been said by now. 1.5 s after begin at 16000
  // samples a second, speaking goes on at sample 24000 and the recording starts with 24000 zeros,
  // so both keep the call's time.
  auto spoken = static_cast<size_t>(std::max(0.0, (SecondsNow() - begin) * rate));
  Sound heard{said.rate, std::vector<int16_t>(spoken)};
  while (heard.samples.size() < length) {
    // The microphone's queue stays half a second ahead.
    const size_t due =
        std::min(said.samples.size(), static_cast<size_t>((SecondsNow() - begin + 0.5) * rate));
    if (due > spoken) {
      const int taken =
          SimAudio_WriteMic(kMicrophone, &said.samples[spoken], static_cast<int>(due - spoken));
      // The microphone may take less than it was offered; the rest is offered again in the next
      // round. A negative answer counts as nothing taken.
      spoken += static_cast<size_t>(std::max(taken, 0));
    }
    // This call sets the loop's pace, as it waits for sound. The last block may carry the
    // recording a little past length.
    const int read = SimAudio_ReadSpeaker(kSpeaker, samples.data(), static_cast<int>(block), 200);
    heard.samples.insert(heard.samples.end(), samples.begin(), samples.begin() + std::max(read, 0));
  }
  return heard;
}

// Until the user comes back. What was sent to him meanwhile is lost.
void StayAway(double from, double until, const std::array<const NetworkSocket*, 2>& networks) {
  for (double now = SecondsNow(); now < until; now = SecondsNow()) {
    // One long sleep until the user is away, then steps of at most 0.1 s. Emptying the networks in
    // small steps keeps them from filling up and making the senders wait.
    const double next = now < from ? from : std::min(until, now + 0.1);
    std::this_thread::sleep_for(std::chrono::duration<double>(next - now));
    for (const NetworkSocket* network : networks) network->Discard();
  }
}

// Takes the changes in the order of the list, so one that is still to come holds up those behind
// it.
void MakeChanges(const CallUser& user, double begin, const std::atomic<bool>& stop,
                 CallVideo* video) {
  for (const CallChange& change : user.video.changes.All()) {
    // Those up to the moment of arrival are already in force: TakePart and CallVideo::Begin apply
    // them through StateAt.
    if (change.user != user.uid || change.seconds <= user.stay.from) continue;
    // Short sleeps, so that the end of the call is noticed soon even if the next change is far
    // off.
    while (!stop && SecondsNow() < begin + change.seconds) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    if (stop) return;
    ChangeDevices(change);
    if (user.video.width > 0) video->Change(change);
  }
}

}  // namespace

CallReport TakePart(const CallUser& user, const NetworkSocket& network,
                    const NetworkSocket& video_network, Sound* heard) {
  double begin = 0;
  // One who comes back learns the call's beginning first and sets up nothing until his time has
  // come.
  if (user.stay.from > 0) {
    begin = user.wait_for_others();
    StayAway(begin + user.stay.away_from, begin + user.stay.from, {&network, &video_network});
  }
  if (!SetUpDevices(user.said.rate)) return Problem("the sound devices cannot be set up");
  const CallChanges& changes = user.video.changes;
  const Sound spoken = WithNoise(user.said, user.uid, changes);
  for (const CallChange& change : changes.StateAt(user.stay.from, user.uid)) ChangeDevices(change);
  OrvanRTC::TraceService* trace = createTraceService();
  FileOnly file_only;
  // Comes before the engine is created, so the file also holds what goes wrong while it starts.
  if (!user.trace.empty()) {
    trace->StartTraceToFile(user.trace.c_str(), 0, 0xFFFF);
    trace->SetTraceCallback(&file_only);
  }

  Host host(user.uid, network);
  OrvanRTC::ChatEngine* engine = createChatEngine(user.profile.c_str(), nullptr);
  if (engine->InitAudio(&host) != 0) {
    return Problem("the engine's audio side does not start; --trace FILE tells why");
  }
  OrvanRTC::AudioFacade* audio = engine->GetAudioFacade();
  // The engine would quietly take another codec in place of one that it does not know.
  const std::string codecs = CodecNames(audio);
  if (!user.codec.empty() && codecs.find(" " + user.codec + " ") == std::string::npos) {
    return Problem("no codec " + user.codec + "; there are:" + codecs);
  }
  CallVideo video(user.uid, user.video, video_network, user.trace.empty() ? nullptr : trace,
                  user.folder);
  const bool has_video = user.video.width > 0;
  if (has_video && !video.Enable(engine)) {
    return Problem("the engine's video side does not start; --trace FILE tells why");
  }
  audio->setTransport(&host);
  audio->setStatsObserver(&host);
  if (engine->StartCall() != 0) {
    return Problem("the call does not start; --trace FILE tells why");
  }
  // Packets are read from here on, before the common start, since others may begin a little
  // sooner.
  host.ReceiveFor(audio);
  // Waits only now, with the engine running, so that the time it takes to start does not count as
  // part of the call.
  if (user.stay.from == 0) begin = user.wait_for_others();
  if (has_video && !video.Begin(begin, user.stay.from)) {
    return Problem("the camera or the screen does not start; --trace FILE tells why");
  }

  CallReport report{};
  std::this_thread::sleep_for(std::chrono::duration<double>(begin + user.stay.from - SecondsNow()));
  // This thread plays the part of the speaker and listener, so its time is taken off, here and at
  // the end.
  const double busy = ProcessorSeconds() - ThreadSeconds();
  // For one who comes back the sounds are counted from the call's beginning, with silence for the
  // time he missed, so they can be compared with those of the others.
  report.begin = user.stay.from == 0 ? SecondsNow() : begin;
  host.judged_from = report.begin + user.video.judged_from;
  std::atomic<bool> stop{false};
  std::thread changer([&] { MakeChanges(user, begin, stop, &video); });
  const double start = SecondsNow();
  *heard = TalkAndListen(spoken, report.begin, begin + user.stay.until);
  const double own_time = ProcessorSeconds() - ThreadSeconds() - busy;
  const double length = SecondsNow() - start;
  // Without this the join would wait for changes that lie after this user's end.
  stop = true;
  changer.join();
  report.packets_sent = host.packets_sent;
  report.bytes_sent = host.bytes_sent;
  report.payload_type = host.last_payload_type;
  report.packets_late = host.packets_late;
  report.missing_percent = Percent(host.missing_frames, host.judged_frames);
  report.settled_missing_percent = Percent(host.settled_missing_frames, host.settled_judged_frames);

  host.Stop();  // before the engine ends, nobody may call it any more
  bool written = true;
  if (has_video) {
    // Has to come before Report and WriteFiles, which read what the video threads have gathered.
    video.Stop();
    report.video = video.Report();
    written = video.WriteFiles();  // the windows as they are in the call
    if (user.stay.leaves) video.TellThatLeft();
  }
  // Leaves out the time that the host's own video work took. Without video that time is zero, from
  // the report's initial values.
  report.processor_share = (own_time - report.video.host_seconds) / length;
  engine->StopCall();
  destroyChatEngine(engine);
  // Released last, since the engine can still write to the trace while it is being destroyed.
  trace->Release();
  return written ? report : Problem("the pictures cannot be written to " + user.folder);
}
