// A call between engines on simulated devices, each engine in a process of its own. Everybody says
// the same sentence in turn; what each one hears is written to a file, and figures are printed.
#include <getopt.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "call_figures.h"
#include "call_user.h"
#include "simulated_network.h"
#include "wav_file.h"

namespace {

struct Options {
  std::string in = "sentence.wav";
  std::string out = "call";
  std::string codec;    // empty: the engine's choice
  std::string profile;  // a file
  std::string trace;    // a file; each user gets one with its number
  double seconds = 0;   // 0: until everybody has spoken
  int users = 2;
  NetworkSettings network;
};

constexpr char kUsage[] = R"(./run call [OPTIONS]: everybody says a sentence in turn
  --in FILE.wav       what is said (16 bit; default: a recorded sentence)
  --seconds N         length of the call (default: until everybody has spoken)
  --users N           2 to 16
  --codec NAME        such as SILKWB, OPUS, G722, L16, TALV
  --loss PERCENT      packets lost on each way
  --jitter MS         packets come up to this much later
  --profile FILE.json engine profile
  --trace FILE        what the engines report, in FILE-1, FILE-2, ...
  --out DIR           where heard-N.wav are written (default: call)
)";

int Fail(const std::string& message) {
  fprintf(stderr, "call: %s\n", message.c_str());
  return 1;
}

// A number that fills the whole text and lies in the range.
bool ReadNumber(const char* text, double least, double most, double* number) {
  char* end = nullptr;
  const double value = strtod(text, &end);
  if (end == text || *end || !(value >= least && value <= most)) return false;
  *number = value;
  return true;
}

bool ParseOptions(int argc, char** argv, Options* options) {
  const option names[] = {
      {"in", 1, nullptr, 'i'},      {"seconds", 1, nullptr, 's'}, {"users", 1, nullptr, 'u'},
      {"codec", 1, nullptr, 'c'},   {"loss", 1, nullptr, 'l'},    {"jitter", 1, nullptr, 'j'},
      {"profile", 1, nullptr, 'p'}, {"trace", 1, nullptr, 't'},   {"out", 1, nullptr, 'o'},
      {"help", 0, nullptr, 'h'},    {nullptr, 0, nullptr, 0}};
  double users = options->users, jitter = 0;
  bool good = true;
  for (int name; good && (name = getopt_long(argc, argv, "", names, nullptr)) != -1;) {
    switch (name) {
      case 'i':
        options->in = optarg;
        break;
      case 's':
        good = ReadNumber(optarg, 1, 86400, &options->seconds);
        break;
      case 'u':
        good = ReadNumber(optarg, 2, 16, &users);
        break;
      case 'c':
        options->codec = optarg;
        break;
      case 'l':
        good = ReadNumber(optarg, 0, 100, &options->network.loss_percent);
        break;
      case 'j':
        good = ReadNumber(optarg, 0, 10000, &jitter);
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
      case 'h':
        fputs(kUsage, stdout);
        exit(0);
      default:
        good = false;
    }
  }
  options->users = static_cast<int>(users);
  options->network.jitter_ms = static_cast<int>(jitter);
  if (good && optind == argc) return true;
  fputs(kUsage, stderr);
  return false;
}

// User 1 begins after half a second, each next one when the last has finished, then user 1 again.
struct Turns {
  double length;  // of one turn, pause included
  int users;
  double seconds;  // of the call

  double Begin(int turn) const { return 0.5 + turn * length; }
  // The last words need a moment to arrive.
  bool IsHeard(int turn) const { return Begin(turn) + std::min(length, 2.0) < seconds; }

  Sound Said(int user, const Sound& sentence) const {
    Sound said{sentence.rate, std::vector<int16_t>(static_cast<size_t>(seconds * sentence.rate))};
    for (int turn = user - 1; Begin(turn) < seconds; turn += users) {
      const size_t begin = static_cast<size_t>(Begin(turn) * sentence.rate);
      const size_t count = std::min({sentence.samples.size(), said.samples.size() - begin,
                                     static_cast<size_t>((length - 0.5) * sentence.rate)});
      std::copy_n(sentence.samples.begin(), count,
                  said.samples.begin() + static_cast<ptrdiff_t>(begin));
    }
    return said;
  }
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

void PrintEngine(int user, const CallReport& report, double seconds) {
  printf("user %d codec: %s\n", user, CodecName(report.payload_type));
  printf("user %d packets a second: %.1f\n", user, report.packets_sent / seconds);
  printf("user %d bytes a second: %.0f\n", user, report.bytes_sent / seconds);
  printf("user %d packets lost: %d\n", user, report.packets_lost);
  printf("user %d packets late: %d\n", user, report.packets_late);
  printf("user %d processor share: %.1f %%\n", user, 100 * report.processor_share);
}

// How one user heard another one: levels of the last turn, the delay and the worst gap of all.
void PrintHearing(const Turns& turns, int listener, int talker, const Sound& said,
                  const Sound& heard, double apart_ms) {
  double least = 1e9, most = -1, said_level = 0, heard_level = 0;
  int gap = 0;
  bool understood = true;
  for (int turn = talker - 1; turns.IsHeard(turn); turn += turns.users) {
    const double begin = turns.Begin(turn);
    const double length = std::min(turns.length, turns.seconds - begin) - 0.5;
    const double delay = FindDelay(said, heard, begin, length);
    if (delay < 0) {
      understood = false;
      continue;
    }
    least = std::min(least, delay + apart_ms);
    most = std::max(most, delay + apart_ms);
    gap = std::max(gap, LongestGap(said, heard, begin, length, delay));
    said_level = SpeechLevel(said, begin, length);
    heard_level = SpeechLevel(heard, begin + delay / 1000, length);
  }
  char who[60];
  snprintf(who, sizeof(who), "user %d from user %d", listener, talker);
  printf("%s understood: %s\n", who, understood && most >= 0 ? "yes" : "no");
  if (most < 0) return;
  printf("%s mouth to ear: %.0f ms\n", who, most);
  printf("%s mouth to ear, least: %.0f ms\n", who, least);
  printf("%s longest gap: %d ms\n", who, gap);
  printf("%s level said: %.0f dBFS\n", who, said_level);
  printf("%s level heard: %.0f dBFS\n", who, heard_level);
}

// The engine's profile, its state and its observers belong to the process, so each user gets one.
struct UserProcess {
  int network, report;  // this side's ends
};

bool StartUser(const CallUser& user, const std::string& heard_file,
               std::vector<UserProcess>* started) {
  int network[2], report[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, network) != 0 || pipe(report) != 0) return false;
  const pid_t process = fork();
  if (process < 0) return false;
  if (process == 0) {
    close(network[0]);
    close(report[0]);
    for (const UserProcess& other : *started) close(other.network);
    Sound heard;
    CallReport told = TakePart(user, NetworkSocket(network[1]), &heard);
    if (told.ok && !WriteWav(heard_file, heard)) {
      fprintf(stderr, "call: %s cannot be written\n", heard_file.c_str());
      told.ok = false;
    }
    _exit(write(report[1], &told, sizeof(told)) == sizeof(told) ? 0 : 1);
  }
  close(network[1]);
  close(report[1]);
  started->push_back({network[0], report[0]});
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  Options options;
  if (!ParseOptions(argc, argv, &options)) return 2;
  const Sound sentence = ReadWav(options.in);
  if (sentence.samples.empty()) return Fail(options.in + " is no 16-bit WAV file");
  std::string profile = "{}";
  if (!options.profile.empty()) {
    if (!options.codec.empty()) return Fail("a profile names its codec itself; leave --codec out");
    std::ifstream file(options.profile);
    if (!file) return Fail(options.profile + " cannot be read");
    profile.assign(std::istreambuf_iterator<char>(file), {});
  } else if (!options.codec.empty()) {
    // Only application mode 1 leaves the codec to the host.
    profile = R"({"audioEngine": {"applicationMode": 1, "codec": ")" + options.codec + "\"}}";
  }
  Turns turns{static_cast<double>(sentence.samples.size()) / sentence.rate + 0.5, options.users,
              options.seconds};
  if (turns.seconds == 0) turns.seconds = 1 + turns.length * turns.users;
  // A short call has room for a part of the sentence only.
  turns.length = std::max(1.0, std::min(turns.length, (turns.seconds - 1) / turns.users));
  mkdir(options.out.c_str(), 0777);
  signal(SIGPIPE, SIG_IGN);

  const auto heard_file = [&](int user) {
    return options.out + "/heard-" + std::to_string(user) + ".wav";
  };
  std::vector<CallUser> users;
  std::vector<UserProcess> processes;
  for (int user = 1; user <= options.users; ++user) {
    const std::string number = std::to_string(user);
    users.push_back({static_cast<uint32_t>(user), profile, options.codec,
                     options.trace.empty() ? "" : options.trace + "-" + number,
                     turns.Said(user, sentence)});
    if (!StartUser(users.back(), heard_file(user), &processes))
      return Fail("no process for a user");
  }
  std::vector<int> sockets;
  for (const UserProcess& process : processes) sockets.push_back(process.network);
  RunNetwork(sockets, options.network);  // until everybody has hung up

  std::vector<CallReport> reports(processes.size());
  bool ok = true;
  for (size_t i = 0; i < reports.size(); ++i) {
    if (read(processes[i].report, &reports[i], sizeof(CallReport)) != sizeof(CallReport)) {
      reports[i] = {};
    }
    ok = ok && reports[i].ok;
  }
  while (wait(nullptr) > 0) {
  }
  if (!ok) return Fail("not everybody could take part");

  for (int user = 1; user <= options.users; ++user) {
    PrintEngine(user, reports[static_cast<size_t>(user - 1)], turns.seconds);
  }
  for (int listener = 1; listener <= options.users; ++listener) {
    const Sound heard = ReadWav(heard_file(listener));
    for (int talker = 1; talker <= options.users; ++talker) {
      if (talker == listener) continue;
      const size_t i = static_cast<size_t>(talker - 1);
      const double apart = reports[static_cast<size_t>(listener - 1)].begin - reports[i].begin;
      PrintHearing(turns, listener, talker, users[i].said, heard, 1000 * apart);
    }
  }
  printf("listen to: %s\n", heard_file(1).c_str());
  return 0;
}
