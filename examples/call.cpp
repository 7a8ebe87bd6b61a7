// A call between engines on simulated devices, each engine in a process of its own. Everybody says
// the same sentence in turn; what each one hears is written to a file, and figures are printed.
#include <chat_engine/chat_engine.h>
#include <getopt.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "call_figures.h"
#include "platform/sim_audio.h"
#include "simulated_network.h"
#include "wav_file.h"

namespace {

using Clock = std::chrono::steady_clock;

struct Options {
  std::string in = "sentence.wav";
  std::string out = "call";
  std::string codec;    // empty: the engine's choice
  std::string profile;  // a file
  std::string trace;    // a file; each user gets one with its number
  double seconds = 0;   // 0: until everybody has spoken
  int users = 2;
  int echo_delay_ms = 60;
  NetworkSettings network;
};

constexpr char kUsage[] = R"(./run call [OPTIONS]: everybody says a sentence in turn
  --in FILE.wav       what is said (8000 to 96000 Hz, 16 bit; default: a recorded sentence)
  --seconds N         length of the call
  --users N           2 to 16
  --codec NAME        such as SILKWB, OPUS, G722, L16, TALV
  --loss PERCENT      packets lost on each way
  --jitter MS         packets come up to this much later
  --profile FILE.json engine profile
  --trace FILE        what the engines report
  --out DIR           where heard-N.wav are written (default: call)
)";

// What a user's process tells at its end.
struct Report {
  double start;  // seconds on the common clock, of the first sample heard
  int32_t packets_sent, bytes_sent, packets_received;
  int32_t lost_frames, late_frames, payload_type;
  double processor_share;
  bool ok;
};

const char* CodecName(int payload_type) {
  static const struct {
    int type;
    const char* name;
  } kCodecs[] = {{107, "L16"},    {108, "L16"},   {109, "L16"},   {9, "G722"},   {119, "G722"},
                 {89, "G7221c"},  {88, "G7221c"}, {81, "G7221c"}, {120, "OPUS"}, {121, "OPUSSWB"},
                 {122, "OPUSFB"}, {86, "SILK"},   {83, "SILKWB"}, {82, "ZELK"},  {85, "DRIM"},
                 {84, "TALV"},    {87, "TALV"}};
  for (const auto& codec : kCodecs) {
    if (codec.type == payload_type) return codec.name;
  }
  return "none";
}

double Now() { return std::chrono::duration<double>(Clock::now().time_since_epoch()).count(); }

// The turns: user 1 begins after half a second, each next one when the last has finished.
struct Turns {
  double length;  // of one turn, pause included
  int users;

  double Begin(int turn) const { return 0.5 + turn * length; }

  Sound Said(int user, const Sound& sentence, double seconds) const {
    Sound said{sentence.rate, std::vector<int16_t>(static_cast<size_t>(seconds * sentence.rate))};
    for (int turn = user - 1; Begin(turn) < seconds; turn += users) {
      const size_t begin = static_cast<size_t>(Begin(turn) * sentence.rate);
      const size_t room =
          std::min(static_cast<size_t>(length * sentence.rate), said.samples.size() - begin);
      std::copy_n(sentence.samples.begin(), std::min(room, sentence.samples.size()),
                  said.samples.begin() + static_cast<ptrdiff_t>(begin));
    }
    return said;
  }
};

// The host's side of one engine: packets go to the network and come from it.
class Host final : public OrvanRTC::HostAudioTransport,
                   public OrvanRTC::HostStatsObserver,
                   public OrvanRTC::HostEventHandler {
 public:
  Host(uint32_t uid, int socket) : uid_(uid), socket_(socket) {}

  void ReceiveFrom(OrvanRTC::AudioFacade* audio) {
    receiver_ = std::thread([this, audio] {
      NetworkPacket packet;
      while (!stop_) {
        if (!socket_.Receive(&packet, 50)) continue;
        audio->receivePacket(packet.from, packet.data, packet.length, packet.payload_type,
                             packet.timestamp, packet.sequence_number);
        ++packets_received;
      }
    });
  }

  void Stop() {
    stop_ = true;
    if (receiver_.joinable()) receiver_.join();
  }

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type,
                          int32_t frame_kind, uint32_t timestamp,
                          uint16_t sequence_number) override {
    NetworkPacket packet{uid_, timestamp, sequence_number, payload_type, length, {}};
    if (length > sizeof(packet.data)) return -1;
    if (frame_kind == 0 && length == 0) return 0;  // a pause: nothing to tell
    memcpy(packet.data, data, length);
    socket_.Send(packet);
    ++packets_sent;
    bytes_sent += static_cast<int32_t>(length);
    type = payload_type;
    return 0;
  }

  int32_t OnReceiveStats(uint32_t, const OrvanRTC::AudioReceiveStats* stats) override {
    lost_frames += stats->lost_frames;
    late_frames += stats->frame_counts[3];
    return 0;
  }
  int32_t OnRecapAvailability(const uint8_t*, int32_t) override { return 0; }
  int32_t OnPlayout(uint32_t, int64_t, int32_t) override { return 0; }
  int32_t OnVolumes(const OrvanRTC::UserVolume*, int32_t, int32_t) override { return 0; }

  void OnDeviceEvent(int32_t code) override { Tell("device event", code); }
  void OnError(int32_t code) override { Tell("error", code); }
  void OnWarning(int32_t code) override { Tell("warning", code); }
  void OnEvent(int32_t) override {}
  void OnAudioDeviceChanged(const char*, int32_t, int32_t) override {}
  void OnDeviceStateChanged(const char*, int32_t, int32_t) override {}

  std::atomic<int32_t> packets_sent{0}, bytes_sent{0}, packets_received{0};
  std::atomic<int32_t> lost_frames{0}, late_frames{0}, type{0};

 private:
  void Tell(const char* what, int32_t code) const {
    fprintf(stderr, "user %u: %s %d\n", uid_, what, code);
  }

  const uint32_t uid_;
  const NetworkSocket socket_;
  std::atomic<bool> stop_{false};
  std::thread receiver_;
};

// Without a receiver, lines that go to a file are shown on the terminal too.
struct FileOnly final : OrvanRTC::HostTraceReceiver {
  void Print(int32_t, const char*, int32_t) override {}
};

// A microphone and a speaker in one room, at the rate of the spoken file.
bool SetUpDevices(int rate, int echo_delay_ms) {
  if (SimAudio_Add("call-microphone", "Microphone of the call", 1, rate, 1) != 0 ||
      SimAudio_Add("call-speaker", "Speaker of the call", 0, rate, 1) != 0) {
    fprintf(stderr, "call: no sound device runs at %d Hz; take a file with 16000 or 48000\n", rate);
    return false;
  }
  for (int role : {SIM_ROLE_CONSOLE, SIM_ROLE_COMMUNICATIONS}) {
    SimAudio_SetDefault(1, role, "call-microphone");
    SimAudio_SetDefault(0, role, "call-speaker");
  }
  return SimAudio_SetEcho("call-microphone", "call-speaker", echo_delay_ms, 0.3f) == 0;
}

// Speaks into the microphone and listens at the speaker until the call is over.
Sound TalkAndListen(const Sound& said, double* start) {
  const int block = said.rate / 100;
  Sound heard{said.rate, {}};
  heard.samples.reserve(said.samples.size() + static_cast<size_t>(said.rate));
  std::vector<int16_t> samples(static_cast<size_t>(10 * block));
  size_t spoken = 0;
  *start = 1e18;
  const double begin = Now();
  while (heard.samples.size() < said.samples.size() &&
         Now() < begin + 5 + said.samples.size() / said.rate) {
    // The microphone's queue stays half a second ahead.
    const size_t due = static_cast<size_t>((Now() - begin + 0.5) * said.rate);
    if (spoken < std::min(due, said.samples.size())) {
      const size_t count = std::min(due, said.samples.size()) - spoken;
      const int taken =
          SimAudio_WriteMic("call-microphone", &said.samples[spoken], static_cast<int>(count));
      if (taken > 0) spoken += static_cast<size_t>(taken);
    }
    const int read = SimAudio_ReadSpeaker("call-speaker", samples.data(), 10 * block, 20);
    if (read <= 0) continue;
    heard.samples.insert(heard.samples.end(), samples.begin(), samples.begin() + read);
    // A block is read after it was played, at times later: the earliest reading tells the start.
    *start = std::min(*start, Now() - static_cast<double>(heard.samples.size()) / said.rate);
  }
  return heard;
}

std::string ReadText(const std::string& path) {
  std::string text;
  if (FILE* file = fopen(path.c_str(), "rb")) {
    for (int c; (c = fgetc(file)) != EOF;) text += static_cast<char>(c);
    fclose(file);
  }
  return text;
}

Report RunUser(const Options& options, int user, int socket, const Sound& said) {
  Report report{};
  if (!SetUpDevices(said.rate, options.echo_delay_ms)) return report;
  OrvanRTC::TraceService* trace = createTraceService();
  FileOnly file_only;
  if (!options.trace.empty()) {
    trace->StartTraceToFile((options.trace + "-" + std::to_string(user)).c_str(), 0, 0xFFFF);
    trace->SetTraceCallback(&file_only);
  }
  std::string profile = options.profile.empty() ? "{}" : ReadText(options.profile);
  // Only application mode 1 leaves the codec to the host.
  if (!options.codec.empty()) {
    profile = "{\"audioEngine\":{\"applicationMode\":1,\"codec\":\"" + options.codec + "\"}}";
  }

  Host host(static_cast<uint32_t>(user), socket);
  OrvanRTC::ChatEngine* engine = createChatEngine(profile.c_str(), nullptr);
  if (engine->InitAudio(&host) != 0) {
    fprintf(stderr, "call: the engine's audio side does not start; --trace FILE tells why\n");
    return report;
  }
  OrvanRTC::AudioFacade* audio = engine->GetAudioFacade();
  audio->setTransport(&host);
  audio->setStatsObserver(&host);
  if (engine->StartCall() != 0) {
    fprintf(stderr, "call: the call does not start; --trace FILE tells why\n");
    return report;
  }
  host.ReceiveFrom(audio);

  const double begin = Now();
  const Sound heard = TalkAndListen(said, &report.start);
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  const double busy = static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
                      static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
  report.processor_share = busy / (Now() - begin);

  host.Stop();
  engine->StopCall();
  destroyChatEngine(engine);
  trace->Release();
  report.packets_sent = host.packets_sent;
  report.bytes_sent = host.bytes_sent;
  report.packets_received = host.packets_received;
  report.lost_frames = host.lost_frames;
  report.late_frames = host.late_frames;
  report.payload_type = host.type;
  report.ok = WriteWav(options.out + "/heard-" + std::to_string(user) + ".wav", heard);
  return report;
}

bool ParseOptions(int argc, char** argv, Options* options) {
  const option names[] = {
      {"in", 1, nullptr, 'i'},      {"seconds", 1, nullptr, 's'}, {"users", 1, nullptr, 'u'},
      {"codec", 1, nullptr, 'c'},   {"loss", 1, nullptr, 'l'},    {"jitter", 1, nullptr, 'j'},
      {"profile", 1, nullptr, 'p'}, {"trace", 1, nullptr, 't'},   {"out", 1, nullptr, 'o'},
      {"help", 0, nullptr, 'h'},    {nullptr, 0, nullptr, 0}};
  for (int name; (name = getopt_long(argc, argv, "", names, nullptr)) != -1;) {
    switch (name) {
      case 'i':
        options->in = optarg;
        break;
      case 's':
        options->seconds = atof(optarg);
        break;
      case 'u':
        options->users = atoi(optarg);
        break;
      case 'c':
        options->codec = optarg;
        break;
      case 'l':
        options->network.loss_percent = atof(optarg);
        break;
      case 'j':
        options->network.jitter_ms = std::max(0, atoi(optarg));
        break;
      case 'p':
        options->profile = optarg;
        break;
      case 't':
        options->trace = optarg;
        break;
      case 'o':
        options->out = optarg;
        break;
      default:
        fputs(kUsage, stderr);
        return false;
    }
  }
  if (options->users < 2 || options->users > 16 || optind < argc) {
    fputs(kUsage, stderr);
    return false;
  }
  return true;
}

// How one user heard the one who spoke in a turn.
void PrintTurns(const Turns& turns, const Options& options, const std::vector<Report>& reports,
                const std::vector<Sound>& said) {
  for (int user = 1; user <= options.users; ++user) {
    const Report& report = reports[static_cast<size_t>(user - 1)];
    const Sound heard = ReadWav(options.out + "/heard-" + std::to_string(user) + ".wav");
    for (int turn = 0; turns.Begin(turn) + 1 < options.seconds; ++turn) {
      const int talker = turn % options.users + 1;
      if (talker == user || heard.samples.empty()) continue;
      const double begin = turns.Begin(turn), length = turns.length;
      const Sound& speech = said[static_cast<size_t>(talker - 1)];
      // Both devices start a little apart on the common clock.
      const double apart = 1000 * (report.start - reports[static_cast<size_t>(talker - 1)].start);
      const double delay = FindDelay(speech, heard, begin, length);
      printf("user %d heard user %d: ", user, talker);
      if (delay < 0) {
        printf("nothing that resembles the speech\n");
        continue;
      }
      printf("%.0f ms later, said at %.0f dBFS, heard at %.0f dBFS\n", delay + apart,
             SpeechLevel(speech, begin, length), SpeechLevel(heard, begin + delay / 1000, length));
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  Options options;
  if (!ParseOptions(argc, argv, &options)) return 2;
  const Sound sentence = ReadWav(options.in);
  if (sentence.samples.empty()) {
    fprintf(stderr, "call: %s is no 16-bit WAV file\n", options.in.c_str());
    return 1;
  }
  const double spoken = static_cast<double>(sentence.samples.size()) / sentence.rate;
  Turns turns{spoken + 0.5, options.users};
  if (options.seconds <= 0) options.seconds = 1 + turns.length * options.users;
  turns.length = std::min(turns.length, (options.seconds - 1) / options.users);
  mkdir(options.out.c_str(), 0777);
  signal(SIGPIPE, SIG_IGN);

  std::vector<int> network_ends, report_ends;
  std::vector<Sound> said;
  for (int user = 1; user <= options.users; ++user) {
    said.push_back(turns.Said(user, sentence, options.seconds));
    int sockets[2], reports[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, sockets) != 0 || pipe(reports) != 0) {
      perror("call");
      return 1;
    }
    if (fork() == 0) {
      close(sockets[0]);
      close(reports[0]);
      for (int end : network_ends) close(end);
      const Report report = RunUser(options, user, sockets[1], said.back());
      const bool told = write(reports[1], &report, sizeof(report)) == sizeof(report);
      _exit(told && report.ok ? 0 : 1);
    }
    close(sockets[1]);
    close(reports[1]);
    network_ends.push_back(sockets[0]);
    report_ends.push_back(reports[0]);
  }
  RunNetwork(network_ends, options.network);

  std::vector<Report> reports(static_cast<size_t>(options.users));
  bool ok = true;
  for (size_t i = 0; i < reports.size(); ++i) {
    if (read(report_ends[i], &reports[i], sizeof(Report)) != sizeof(Report)) reports[i] = {};
    ok = ok && reports[i].ok;
  }
  while (wait(nullptr) > 0) {
  }
  if (!ok) {
    fprintf(stderr, "call: not everybody could take part\n");
    return 1;
  }
  for (size_t i = 0; i < reports.size(); ++i) {
    const Report& report = reports[i];
    printf("user %zu codec: %s\n", i + 1, CodecName(report.payload_type));
    printf("user %zu packets sent: %d\n", i + 1, report.packets_sent);
    printf("user %zu bytes a second: %.0f\n", i + 1, report.bytes_sent / options.seconds);
    printf("user %zu packets received: %d\n", i + 1, report.packets_received);
    printf("user %zu frames lost: %d\n", i + 1, report.lost_frames);
    printf("user %zu frames late: %d\n", i + 1, report.late_frames);
    printf("user %zu processor share: %.1f %%\n", i + 1, 100 * report.processor_share);
  }
  PrintTurns(turns, options, reports, said);
  printf("listen to: %s/heard-1.wav\n", options.out.c_str());
  return 0;
}
