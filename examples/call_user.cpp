#include "call_user.h"

#include <chat_engine/chat_engine.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <thread>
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

// The engine gives packets to SendAudioPacket; a thread brings those of the others.
class Host final : public OrvanRTC::HostAudioTransport,
                   public OrvanRTC::HostStatsObserver,
                   public OrvanRTC::HostEventHandler {
 public:
  Host(uint32_t uid, const NetworkSocket& network) : uid_(uid), network_(network) {}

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
    network_.StopReceiving();
    receiver_.join();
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
    ++packets_sent;
    bytes_sent += static_cast<int32_t>(length);
    last_payload_type = payload_type;
    return 0;
  }

  // Every two seconds for each of the others.
  int32_t OnReceiveStats(uint32_t, const OrvanRTC::AudioReceiveStats* stats) override {
    packets_late += stats->frame_counts[3];
    missing_frames += stats->lost_frames;
    judged_frames += kFramesInReport;
    if (SecondsNow() > settled) {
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
  std::atomic<double> settled{1e18};  // reports from then on tell nothing of the call's start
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

double ProcessorSeconds() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
         static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
}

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
  for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
    SimAudio_SetDefault(1, role, kMicrophone);
    SimAudio_SetDefault(0, role, kSpeaker);
  }
  return SimAudio_SetEcho(kMicrophone, kSpeaker, kEchoDelayMs, kEchoGain) == 0;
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

}  // namespace

CallReport TakePart(const CallUser& user, const NetworkSocket& network,
                    const NetworkSocket& video_network, Sound* heard) {
  if (!SetUpDevices(user.said.rate)) return Problem("the sound devices cannot be set up");
  OrvanRTC::TraceService* trace = createTraceService();
  FileOnly file_only;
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
  host.ReceiveFor(audio);
  const double begin = user.wait_for_others();
  if (has_video && !video.Begin(begin)) {
    return Problem("the camera or the screen does not start; --trace FILE tells why");
  }

  CallReport report{};
  std::this_thread::sleep_for(std::chrono::duration<double>(begin - SecondsNow()));
  host.packets_sent = host.bytes_sent = 0;  // without those of the start
  const double busy = ProcessorSeconds() - ThreadSeconds();
  report.begin = SecondsNow();
  host.settled = report.begin + kSettledSeconds + kSecondsInReport;
  *heard = TalkAndListen(user.said, report.begin);
  const double own_time = ProcessorSeconds() - ThreadSeconds() - busy;
  const double length = SecondsNow() - report.begin;
  report.packets_sent = host.packets_sent;
  report.bytes_sent = host.bytes_sent;
  report.payload_type = host.last_payload_type;
  report.packets_late = host.packets_late;
  report.missing_percent = Percent(host.missing_frames, host.judged_frames);
  report.settled_missing_percent = Percent(host.settled_missing_frames, host.settled_judged_frames);

  host.Stop();  // before the engine ends, nobody may call it any more
  bool written = true;
  if (has_video) {
    video.Stop();
    report.video = video.Report();
    written = video.WriteFiles();  // the windows as they are in the call
  }
  report.processor_share = (own_time - report.video.host_seconds) / length;
  engine->StopCall();
  destroyChatEngine(engine);
  trace->Release();
  return written ? report : Problem("the pictures cannot be written to " + user.folder);
}
