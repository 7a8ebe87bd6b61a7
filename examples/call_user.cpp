#include "call_user.h"

#include <chat_engine/chat_engine.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <random>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "platform/sim_audio.h"

namespace {

constexpr char kMicrophone[] = "call-microphone", kSpeaker[] = "call-speaker";
// The speaker is heard by the microphone, as in every room.
constexpr int kEchoDelayMs = 30;
constexpr float kEchoGain = 0.2f;
constexpr int kFramesInReport = 100;  // of 20 ms, in the time that a report covers
constexpr double kSecondsInReport = 2;
constexpr double kSettledSeconds = 5;  // a narrow way is known by then
// In the engine's list, but not for speech that is sent.
constexpr std::string_view kNeverSent[] = {"CN", "red", "DRIM"};

// The engine gives packets to SendAudioPacket; a thread brings those of the others, and goes on
// when the user leaves, who may come back with another engine.
class Host final : public OrvanRTC::HostAudioTransport,
                   public OrvanRTC::HostStatsObserver,
                   public OrvanRTC::HostEventHandler {
 public:
  Host(uint32_t uid, const NetworkSocket& network) : uid_(uid), network_(network) {}

  void Receive() {
    receiver_ = std::thread([this] {
      NetworkPacket packet;
      while (network_.Receive(&packet)) {
        const std::lock_guard guard(engine_lock_);
        if (!audio_) continue;
        audio_->receivePacket(packet.from, packet.data, packet.length, packet.payload_type,
                              packet.timestamp, packet.sequence_number);
      }
    });
  }
  void ReceiveFor(OrvanRTC::AudioFacade* audio) {  // null: nobody
    const std::lock_guard guard(engine_lock_);
    audio_ = audio;
  }
  void Stop() {
    network_.StopReceiving();
    if (receiver_.joinable()) receiver_.join();
  }

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t,
                          uint32_t timestamp, uint16_t sequence_number) override {
    NetworkPacket packet;
    if (length == 0) return 0;  // a pause: nothing to tell
    if (length > sizeof(packet.data)) return -1;
    packet.from = uid_;
    packet.timestamp = timestamp;
    packet.sequence_number = sequence_number;
    packet.payload_type = payload_type;
    packet.length = length;
    memcpy(packet.data, data, length);
    network_.Send(packet);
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
    if (SecondsNow() > judged_from + kSettledSeconds + kSecondsInReport) {
      settled_missing_frames += stats->lost_frames;
      settled_judged_frames += kFramesInReport;
    }
    return 0;
  }

  void OnDeviceEvent(int32_t code) override { Tell("device event", code); }
  void OnError(int32_t code) override { Tell("error", code); }
  void OnWarning(int32_t code) override { Tell("warning", code); }

  std::atomic<int32_t> packets_sent{0}, bytes_sent{0}, last_payload_type{0};
  std::atomic<int32_t> packets_late{0}, missing_frames{0}, judged_frames{0};
  std::atomic<double> judged_from{1e18};
  std::atomic<int32_t> settled_missing_frames{0}, settled_judged_frames{0};

 private:
  void Tell(const char* what, int32_t code) const {
    fprintf(stderr, "call: user %u: %s %d\n", uid_, what, code);
  }

  const uint32_t uid_;
  const NetworkSocket& network_;
  std::thread receiver_;
  std::mutex engine_lock_;
  OrvanRTC::AudioFacade* audio_ = nullptr;
};

// Without a receiver, lines that go to a file are shown on the terminal too.
struct FileOnly final : OrvanRTC::HostTraceReceiver {
  void Print(int32_t, const char*, int32_t) override {}
};

double ProcessorSeconds() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
         static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

bool SetUpDevices(int rate) {
  if (SimAudio_Add(kMicrophone, "Microphone of the call", 1, rate, 1) != 0 ||
      SimAudio_Add(kSpeaker, "Speaker of the call", 0, rate, 1) != 0) {
    return false;
  }
  for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
    SimAudio_SetDefault(1, role, kMicrophone);
    SimAudio_SetDefault(0, role, kSpeaker);
  }
  return SimAudio_SetEcho(kMicrophone, kSpeaker, kEchoDelayMs, kEchoGain) == 0;
}

void ChangeDevices(const CallChange& change) {
  if (change.what == "echo") {
    SimAudio_SetEcho(kMicrophone, kSpeaker, static_cast<int>(change.Number()),
                     change.value == "off" ? 0 : kEchoGain);
  }
  if (change.what != "mic" && change.what != "speaker") return;
  const char* const device = change.what == "mic" ? kMicrophone : kSpeaker;
  SimAudio_Fault(device, SIM_NO_EVENTS, change.value == "still");
  SimAudio_SetState(device, change.value == "out" ? SIM_UNPLUGGED : SIM_ACTIVE);
}

// A fan near the microphone, while it runs.
Sound WithNoise(Sound said, uint32_t uid, const CallChanges& changes) {
  constexpr float kSmoothing = 0.2f;  // its high tones are weaker
  const float loss = std::sqrt(kSmoothing / (2 - kSmoothing));
  const auto block = static_cast<size_t>(said.rate / 100);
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
    said.samples[i] = static_cast<int16_t>(
        std::clamp(static_cast<float>(said.samples[i]) + noise, -32768.0f, 32767.0f));
  }
  return said;
}

// The names of all codecs that can be asked for, with a space around each.
std::string CodecNames(OrvanRTC::AudioFacade* audio) {
  std::string names = " ";
  for (int32_t i = 0; i < audio->getNumOfCodecs(); ++i) {
    char text[128] = {};
    if (audio->getCodecDescription(i, text, sizeof(text)) != 0) continue;
    const std::string name(text, strcspn(text, " "));
    if (std::ranges::find(kNeverSent, name) != std::end(kNeverSent)) continue;
    if (names.find(" " + name + " ") == std::string::npos) names += name + " ";
  }
  return names;
}

double Percent(int part, int whole) { return whole == 0 ? -1 : 100.0 * part / whole; }

// Speaks into the microphone and listens at the speaker until all is said.
Sound TalkAndListen(const Sound& said, double begin) {
  const size_t block = static_cast<size_t>(said.rate / 10);
  std::vector<int16_t> samples(block);
  Sound heard{said.rate, {}};
  while (SimAudio_ReadSpeaker(kSpeaker, samples.data(), static_cast<int>(block), 0) > 0) {
  }  // what was played before
  size_t spoken = 0;
  while (heard.samples.size() < said.samples.size()) {
    // The microphone's queue stays half a second ahead.
    const size_t due = std::min(
        said.samples.size(),
        static_cast<size_t>((SecondsNow() - begin + 0.5) * static_cast<double>(said.rate)));
    if (due > spoken) {
      const int taken =
          SimAudio_WriteMic(kMicrophone, &said.samples[spoken], static_cast<int>(due - spoken));
      spoken += static_cast<size_t>(std::max(taken, 0));
    }
    const int read = SimAudio_ReadSpeaker(kSpeaker, samples.data(), static_cast<int>(block), 200);
    heard.samples.insert(heard.samples.end(), samples.begin(), samples.begin() + std::max(read, 0));
  }
  return heard;
}

// Somebody who comes and goes, each time with an engine of his own.
class Member {
 public:
  Member(const CallUser& user, const NetworkSocket& network, const NetworkSocket& video_network)
      : user_(user),
        trace_(createTraceService()),
        host_(user.uid, network),
        video_(user.uid, user.video, video_network, user.trace.empty() ? nullptr : trace_,
               user.folder) {
    if (user.trace.empty()) return;
    trace_->StartTraceToFile(user.trace.c_str(), 0, 0xFFFF);
    trace_->SetTraceCallback(&file_only_);
  }
  ~Member() {
    Leave();
    video_.End();
    host_.Stop();
    trace_->Release();
  }

  // Both: empty, or why it doesn't work.
  std::string Join();
  std::string StartVideo(double seconds) {
    if (!has_video_ || video_.Start(seconds)) return "";
    return "the camera or the screen does not start; --trace FILE tells why";
  }
  void Leave();
  // From the begin of the call until it ends; only what happens later than that.
  void MakeChanges(double begin, const std::atomic<bool>& stop);

  Host& host() { return host_; }
  CallVideo& video() { return video_; }

 private:
  const CallUser& user_;
  const bool has_video_ = user_.video.width > 0;
  OrvanRTC::TraceService* const trace_;
  FileOnly file_only_;
  Host host_;
  CallVideo video_;
  OrvanRTC::ChatEngine* engine_ = nullptr;  // null: not there
};

std::string Member::Join() {
  engine_ = createChatEngine(user_.profile.c_str(), nullptr);
  if (engine_->InitAudio(&host_) != 0) {
    return "the engine's audio side does not start; --trace FILE tells why";
  }
  OrvanRTC::AudioFacade* const audio = engine_->GetAudioFacade();
  // The engine would quietly take another codec in place of one that it does not know.
  const std::string codecs = CodecNames(audio);
  if (!user_.codec.empty() && codecs.find(" " + user_.codec + " ") == std::string::npos) {
    return "no codec " + user_.codec + "; there are:" + codecs;
  }
  if (has_video_ && !video_.Join(engine_)) {
    return "the engine's video side does not start; --trace FILE tells why";
  }
  audio->setTransport(&host_);
  audio->setStatsObserver(&host_);
  if (engine_->StartCall() != 0) return "the call does not start; --trace FILE tells why";
  host_.ReceiveFor(audio);
  return "";
}

void Member::Leave() {
  if (!engine_) return;
  host_.ReceiveFor(nullptr);  // before the engine ends, nobody may call it any more
  if (has_video_) video_.Leave();
  engine_->StopCall();
  destroyChatEngine(std::exchange(engine_, nullptr));
}

void Member::MakeChanges(double begin, const std::atomic<bool>& stop) {
  for (const CallChange& change : user_.video.changes.All()) {
    if (change.user != user_.uid || change.seconds == 0) continue;
    while (!stop && SecondsNow() < begin + change.seconds) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    if (stop) return;
    ChangeDevices(change);
    if (change.Is("presence", "off")) {
      Leave();
      if (has_video_) video_.TellThatLeft();
    } else if (change.Is("presence", "on") && !engine_) {
      std::string problem = Join();
      if (problem.empty()) problem = StartVideo(change.seconds);
      if (!problem.empty()) fprintf(stderr, "call: user %u: %s\n", user_.uid, problem.c_str());
    } else if (engine_ && has_video_) {
      video_.Change(change);
    }
  }
}

}  // namespace

CallReport TakePart(const CallUser& user, const NetworkSocket& network,
                    const NetworkSocket& video_network, Sound* heard) {
  CallReport report{};
  const auto fail = [&report](const std::string& problem) {
    snprintf(report.problem, sizeof(report.problem), "%s", problem.c_str());
    return report;
  };
  const CallChanges& changes = user.video.changes;
  const bool has_video = user.video.width > 0, is_there = changes.IsThere(0, user.uid);
  if (!SetUpDevices(user.said.rate)) return fail("the sound devices cannot be set up");
  for (const CallChange& change : changes.StateAt(0, user.uid)) ChangeDevices(change);
  const Sound spoken = WithNoise(user.said, user.uid, changes);

  Member member(user, network, video_network);
  if (has_video && !member.video().SetUp()) return fail("there is no camera or no window");
  if (is_there) {
    const std::string problem = member.Join();
    if (!problem.empty()) return fail(problem);
  }
  member.host().Receive();
  const double begin = user.wait_for_others();
  if (has_video) member.video().Begin(begin);
  if (is_there) {
    const std::string problem = member.StartVideo(0);
    if (!problem.empty()) return fail(problem);
  }

  std::this_thread::sleep_for(std::chrono::duration<double>(begin - SecondsNow()));
  const double busy = ProcessorSeconds() - ThreadSeconds();
  report.begin = SecondsNow();
  member.host().judged_from = report.begin + user.video.judged_from;
  std::atomic<bool> stop{false};
  std::thread changer([&] { member.MakeChanges(begin, stop); });
  *heard = TalkAndListen(spoken, report.begin);
  const double own_time = ProcessorSeconds() - ThreadSeconds() - busy;
  const double length = SecondsNow() - report.begin;
  stop = true;
  changer.join();
  const Host& host = member.host();
  report.packets_sent = host.packets_sent;
  report.bytes_sent = host.bytes_sent;
  report.payload_type = host.last_payload_type;
  report.packets_late = host.packets_late;
  report.missing_percent = Percent(host.missing_frames, host.judged_frames);
  report.settled_missing_percent = Percent(host.settled_missing_frames, host.settled_judged_frames);

  bool written = true;
  if (has_video) {
    member.video().End();
    report.video = member.video().Report();
    written = member.video().WriteFiles();  // the windows as they are in the call
  }
  report.processor_share = (own_time - report.video.host_seconds) / length;
  return written ? report : fail("the pictures cannot be written to " + user.folder);
}
