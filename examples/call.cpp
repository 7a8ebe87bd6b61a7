// A call between engines on simulated devices, each engine in a process of its own. Everybody says
// the same sentence in turn; what each one hears is written to a file, and figures are printed.
#include <cjson/cJSON.h>
#include <fcntl.h>
#include <getopt.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <span>
#include <sstream>
#include <string>
#include <thread>
#include <type_traits>
#include <vector>

#include "call_figures.h"
#include "call_user.h"
#include "clapperboard.h"
#include "scene.h"
#include "simulated_network.h"
#include "wav_file.h"

namespace {

// "./run call --help" explains them.
struct Options {
  std::string in;
  std::string out = "call";
  std::string codec;    // empty: the engine's choice
  std::string profile;  // a file
  std::string trace;    // a file; each user gets one with its number
  double seconds = 0;   // 0: until everybody has spoken
  int users = 2;
  std::string video;   // WxH, "off", or empty for the default
  std::string film;    // a file
  std::string source;  // of user 1, user 2, ...; the last one holds for the rest
  std::vector<VideoChange> changes;
  std::vector<Way> ways;  // to user 1, user 2, ...
};

constexpr int kMostUsers = kMostCallUsers, kMostSeconds = 3600, kMostJitterMs = 10000;
constexpr int kLeastRate = 10, kMostRate = 1000000, kMostRates = 8;
constexpr int kUsualWidth = 640, kUsualHeight = 360;
constexpr int kMostVideoUsers = 4;  // by default: each more is a heavy load for one machine
constexpr int kDeviceRates[] = {8000, 16000, 32000, 44100, 48000, 96000};

int Fail(const std::string& message) {
  fprintf(stderr, "call: %s\n", message.c_str());
  return 1;
}

// A number that fills the whole text and lies in the range.
template <typename Number>
bool ReadNumber(const char* option, const char* text, int least, int most, Number* number) {
  char* end = nullptr;
  const double value = strtod(text, &end);
  if (end != text && !*end && value >= least && value <= most) {
    *number = static_cast<Number>(value);
    if (*number == value) return true;
  }
  Fail(std::string("--") + option + " takes a " + (std::is_integral_v<Number> ? "whole " : "") +
       "number from " + std::to_string(least) + " to " + std::to_string(most));
  return false;
}

std::vector<std::string> SplitList(const std::string& list) {
  std::vector<std::string> items;
  std::istringstream text(list);
  for (std::string item; std::getline(text, item, ',');) items.push_back(item);
  return items;
}

// Whether the user that an option names takes part.
bool IsUser(const std::string& option, const char* text, size_t user, size_t users) {
  if (user >= 1 && user <= users) return true;
  Fail("--" + option + " " + text + ": there is no user " + std::to_string(user) +
       " in a call of " + std::to_string(users));
  return false;
}

// Such as 5:2:off.
bool ReadChange(const char* option, const char* text, size_t users, VideoChange* change) {
  constexpr const char* kChanges[] = {"off", "on", "VP8", "H264"};
  char what[8] = "";
  if (sscanf(text, "%lf:%u:%7s", &change->seconds, &change->user, what) == 3) {
    change->what = what;
    if (std::ranges::find(kChanges, change->what) != std::end(kChanges) && change->seconds >= 0) {
      return IsUser(option, text, change->user, users);
    }
  }
  Fail("--change takes seconds, a user and off, on, VP8 or H264, such as 5:2:off");
  return false;
}

// Loss, jitter or rates of the way to each user; a text such as 3:200 is for user 3 alone.
bool ReadWay(const char* option, const char* text, std::vector<Way>* ways) {
  unsigned user = 0;
  int length = 0;
  sscanf(text, "%u:%n", &user, &length);
  std::span<Way> chosen = *ways;
  if (length > 0) {
    if (!IsUser(option, text, user, ways->size())) return false;
    chosen = chosen.subspan(user - 1, 1);
    text += length;
  }
  Way read;
  bool good = true;
  switch (*option) {
    case 'l':
      good = ReadNumber(option, text, 0, 100, &read.loss_percent);
      for (Way& way : chosen) way.loss_percent = read.loss_percent;
      break;
    case 'j':
      good = ReadNumber(option, text, 0, kMostJitterMs, &read.jitter_ms);
      for (Way& way : chosen) way.jitter_ms = read.jitter_ms;
      break;
    default:
      for (const std::string& rate : SplitList(text)) {
        good = good &&
               ReadNumber(option, rate.c_str(), kLeastRate, kMostRate, &read.rates.emplace_back());
      }
      if (read.rates.empty() || read.rates.size() > kMostRates) {
        Fail("--rate takes one to eight rates");
        return false;
      }
      for (Way& way : chosen) way.rates = read.rates;
  }
  return good;
}

bool ParseOptions(int argc, char** argv, Options* options) {
  const option names[] = {
      {"in", 1, nullptr, 'i'},      {"seconds", 1, nullptr, 's'}, {"users", 1, nullptr, 'u'},
      {"codec", 1, nullptr, 'c'},   {"loss", 1, nullptr, 'l'},    {"jitter", 1, nullptr, 'j'},
      {"profile", 1, nullptr, 'p'}, {"trace", 1, nullptr, 't'},   {"out", 1, nullptr, 'o'},
      {"video", 1, nullptr, 'v'},   {"source", 1, nullptr, 'f'},  {"film", 1, nullptr, 'm'},
      {"rate", 1, nullptr, 'r'},    {"change", 1, nullptr, 'g'},  {nullptr, 0, nullptr, 0}};
  static char program[] = "call";
  argv[0] = program;  // begins the line in which getopt reports an unknown option
  std::vector<std::pair<const char*, const char*>> of_users;  // whose number may come last
  bool good = true;
  for (int name, i = 0; good && (name = getopt_long(argc, argv, "", names, &i)) != -1;) {
    switch (name) {
      case 'i':
        options->in = optarg;
        break;
      case 's':
        good = ReadNumber(names[i].name, optarg, 1, kMostSeconds, &options->seconds);
        break;
      case 'u':
        good = ReadNumber(names[i].name, optarg, 2, kMostUsers, &options->users);
        break;
      case 'c':
        options->codec = optarg;
        break;
      case 'l':
      case 'j':
      case 'r':
      case 'g':
        of_users.emplace_back(names[i].name, optarg);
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
      case 'v':
        options->video = optarg;
        break;
      case 'f':
        options->source = optarg;
        break;
      case 'm':
        options->film = optarg;
        break;
      default:
        Fail("./run call --help lists the options");
        good = false;
    }
  }
  if (good && optind < argc) {
    Fail(std::string(argv[optind]) + " stands alone; ./run call --help lists the options");
    return false;
  }
  options->ways.resize(static_cast<size_t>(options->users));
  for (const auto& [option, text] : of_users) {
    good = good && (option == std::string("change") ? ReadChange(option, text, options->ways.size(),
                                                                 &options->changes.emplace_back())
                                                    : ReadWay(option, text, &options->ways));
  }
  return good;
}

// What the users send. False, and said why, when that is not possible.
bool ReadVideo(const Options& options, const Film& film, VideoSettings* settings) {
  VideoSettings& video = *settings;
  video.film = &film;
  video.users = options.users;
  video.changes = options.changes;
  std::ranges::stable_sort(video.changes, {}, &VideoChange::seconds);
  if (options.video.empty()) {
    video.width = options.users <= kMostVideoUsers ? kUsualWidth : 0;
    video.height = kUsualHeight;
  } else if (options.video != "off") {
    char rest;
    if (sscanf(options.video.c_str(), "%dx%d%c", &video.width, &video.height, &rest) != 2 ||
        std::min(video.width, video.height) < 32 || std::max(video.width, video.height) > 4096 ||
        video.width % 2 != 0 || video.height % 2 != 0) {
      Fail("--video takes a size with even sides such as 640x360, or off");
      return false;
    }
  }
  if (video.width == 0 &&
      !(options.source.empty() && options.film.empty() && options.changes.empty())) {
    Fail("--source, --film and --change are about pictures, and nobody sends any; see --video");
    return false;
  }
  const std::vector<std::string> sources = SplitList(options.source);
  if (!sources.empty() &&
      !IsUser("source", options.source.c_str(), sources.size(), options.ways.size())) {
    return false;
  }
  for (size_t i = 0; i < static_cast<size_t>(options.users); ++i) {
    if (!sources.empty()) {
      const std::string& source = sources[std::min(i, sources.size() - 1)];
      if (source != "camera" && source != "screen") {
        Fail("--source takes camera or screen, or a list such as screen,camera");
        return false;
      }
      if (source == "screen") video.screens |= 1u << i;
    }
  }
  return true;
}

// Empty when the file is no JSON object.
std::string ReadProfile(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  cJSON* document = cJSON_Parse(text.str().c_str());
  const bool is_object = cJSON_IsObject(document);
  cJSON_Delete(document);
  return is_object ? text.str() : "";
}

// Makes the folder where it is missing, and keeps it for this call until the process ends: two
// calls at once would write the same files.
bool TakeFolder(const std::string& path) {
  std::error_code error;
  std::filesystem::create_directories(path, error);
  const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY);
  if (folder < 0 || access(path.c_str(), W_OK) != 0) {
    Fail("--out " + path + " is no folder that can be written to");
    return false;
  }
  if (flock(folder, LOCK_EX | LOCK_NB) == 0) return true;
  Fail("another call writes to " + path + "; give this one a folder of its own with --out");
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
  // In the pause after each turn.
  Claps ClapsAfterTurns() const { return {users, Begin(0) + length - 0.4, length}; }

  Sound Said(int user, const Sound& sentence, const Claps& claps) const {
    Sound said{sentence.rate, std::vector<int16_t>(static_cast<size_t>(seconds * sentence.rate))};
    for (int turn = user - 1; Begin(turn) < seconds; turn += users) {
      const size_t begin = static_cast<size_t>(Begin(turn) * sentence.rate);
      const size_t count = std::min({sentence.samples.size(), said.samples.size() - begin,
                                     static_cast<size_t>((length - 0.5) * sentence.rate)});
      std::copy_n(sentence.samples.begin(), count,
                  said.samples.begin() + static_cast<ptrdiff_t>(begin));
    }
    for (int i = 0; claps.users > 0 && claps.Time(static_cast<uint32_t>(user), i) < seconds; ++i) {
      AddClick(claps.Time(static_cast<uint32_t>(user), i), &said);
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

void PrintEngine(int user, const CallReport& report, double seconds, int packets_lost) {
  printf("user %d codec: %s\n", user, CodecName(report.payload_type));
  printf("user %d packets a second: %.1f\n", user, report.packets_sent / seconds);
  printf("user %d bytes a second: %.0f\n", user, report.bytes_sent / seconds);
  printf("user %d packets lost on the way here: %d\n", user, packets_lost);
  printf("user %d packets late: %d\n", user, report.packets_late);
  if (report.missing_percent >= 0) {
    printf("user %d sound missing when due: %.1f %%\n", user, report.missing_percent);
  }
  if (report.settled_missing_percent >= 0) {
    printf("user %d sound missing after five seconds: %.1f %%\n", user,
           report.settled_missing_percent);
  }
  printf("user %d processor share: %.1f %%\n", user, 100 * report.processor_share);
}

void PrintVideo(int user, const VideoReport& video, double seconds, int users) {
  printf("user %d video codec: %s\n", user, video.codec);
  printf("user %d pictures sent a second: %.1f\n", user, video.pictures_sent / seconds);
  printf("user %d video kbit/s: %.0f\n", user, video.kbit_per_second);
  for (int other = 1; other <= users; ++other) {
    if (other == user) continue;
    const SeenVideo& seen = video.seen[other - 1];
    char who[60];
    snprintf(who, sizeof(who), "user %d from user %d", user, other);
    printf("%s pictures received a second: %.1f\n", who, seen.pictures / seconds);
    if (seen.pictures > 0) {
      printf("%s PSNR: %.1f dB\n", who, Psnr(seen.difference));
      printf("%s PSNR, worst picture: %.1f dB\n", who, Psnr(seen.greatest_difference));
    }
    if (seen.shown.pictures == 0) continue;
    printf("%s first picture after: %.0f ms\n", who, seen.shown.first_after_ms);
    printf("%s pictures shown a second: %.1f\n", who, seen.shown.pictures / seconds);
    printf("%s glass to glass: %.0f ms\n", who, seen.shown.delay_ms);
    printf("%s glass to glass, most: %.0f ms\n", who, seen.shown.most_delay_ms);
    printf("%s longest standstill: %.0f ms\n", who, seen.shown.standstill_ms);
  }
}

void PrintWay(int user, const std::vector<HomeLines::Part>& parts) {
  for (const HomeLines::Part& part : parts) {
    printf("way to user %d at %d kbit/s, used: %.0f %%\n", user, part.rate, part.used_percent);
    printf("way to user %d at %d kbit/s, wait: %.0f ms\n", user, part.rate, part.wait_ms);
  }
}

// The sound as if it had begun so much earlier, or later when negative.
Sound MoveBegin(Sound sound, double seconds) {
  const auto count = static_cast<ptrdiff_t>(std::abs(seconds) * sound.rate);
  auto& samples = sound.samples;
  if (seconds > 0) {
    samples.insert(samples.begin(), static_cast<size_t>(count), 0);
  } else {
    samples.erase(samples.begin(), samples.begin() + std::min(count, std::ssize(samples)));
  }
  return sound;
}

// By the flashes that were seen and the clicks that were heard.
void PrintLipSync(const char* who, const Claps& claps, uint32_t talker, const Sound& heard,
                  const ShownVideo& shown) {
  constexpr double kLongestDelay = 1.5;
  double behind = 0;
  int count = 0;
  for (int i = 0; i < kMostClaps; ++i) {
    if (shown.flashes[i] == 0) continue;
    const double clap = claps.Time(talker, i);
    const double click = FindClick(heard, clap, clap + kLongestDelay);
    if (click < 0) continue;
    behind += click - static_cast<double>(shown.flashes[i]);
    ++count;
  }
  if (count > 0) {  // negative: the sound comes first
    printf("%s sound behind picture: %.0f ms\n", who, 1000 * behind / count);
  }
}

// How one user heard another one: levels of the last turn, the delay and the worst gap of all.
// False when nothing was understood. Both sounds begin at the same moment.
bool PrintHearing(const Turns& turns, int listener, int talker, const Sound& said,
                  const Sound& heard, const Claps& claps, const ShownVideo& shown) {
  if (!turns.IsHeard(talker - 1)) return true;  // the call was too short for this one
  int least = kMostSeconds * 1000, most = -1, latest = 0, gap = 0;
  double said_level = 0, heard_level = 0;
  bool understood = true;
  for (int turn = talker - 1; turns.IsHeard(turn); turn += turns.users) {
    const double begin = turns.Begin(turn);
    const double length = std::min(turns.length, turns.seconds - begin) - 0.5;
    const Hearing hearing = CompareSpeech(said, heard, begin, length);
    if (!hearing.is_understood) {
      understood = false;
      continue;
    }
    least = std::min(least, hearing.least_delay_ms);
    most = std::max(most, hearing.most_delay_ms);
    latest = hearing.most_delay_ms;
    gap = std::max(gap, hearing.longest_gap_ms);
    said_level = SpeechLevel(said, begin, length);
    heard_level = hearing.level;
  }
  char who[60];
  snprintf(who, sizeof(who), "user %d from user %d", listener, talker);
  printf("%s understood: %s\n", who, understood && most >= 0 ? "yes" : "no");
  if (most < 0) return false;
  printf("%s mouth to ear: %d ms\n", who, most);
  printf("%s mouth to ear, least: %d ms\n", who, least);
  printf("%s mouth to ear, last turn: %d ms\n", who, latest);
  printf("%s longest gap: %d ms\n", who, gap);
  PrintLipSync(who, claps, static_cast<uint32_t>(talker), heard, shown);
  printf("%s level said: %.0f dBFS\n", who, said_level);
  printf("%s level heard: %.0f dBFS\n", who, heard_level);
  return true;
}

// The engine's profile, its state and its observers belong to the process, so each user gets one.
struct UserProcess {
  int network, video_network, report;  // this side's ends
};

bool StartUser(const CallUser& user, const std::string& heard_file,
               std::vector<UserProcess>* started) {
  int network[2], video_network[2], report[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, network) != 0 ||
      socketpair(AF_UNIX, SOCK_SEQPACKET, 0, video_network) != 0 || pipe(report) != 0) {
    return false;
  }
  const pid_t process = fork();
  if (process < 0) return false;
  if (process == 0) {
    close(network[0]);
    close(video_network[0]);
    close(report[0]);
    for (const UserProcess& other : *started) {
      close(other.network);
      close(other.video_network);
    }
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // nobody talks on when the call is ended from outside
    Sound heard;
    CallReport told =
        TakePart(user, NetworkSocket(network[1]), NetworkSocket(video_network[1]), &heard);
    if (!*told.problem && !WriteWav(heard_file, heard)) {
      snprintf(told.problem, sizeof(told.problem), "%s cannot be written", heard_file.c_str());
    }
    _exit(write(report[1], &told, sizeof(told)) == sizeof(told) ? 0 : 1);
  }
  close(network[1]);
  close(video_network[1]);
  close(report[1]);
  started->push_back({network[0], video_network[0], report[0]});
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  Options options;
  if (!ParseOptions(argc, argv, &options)) return 2;
  const Sound sentence = ReadWav(options.in);
  if (sentence.samples.empty()) {
    return Fail(options.in + " is no WAV file with 16-bit samples that can be read");
  }
  if (std::ranges::find(kDeviceRates, sentence.rate) == std::end(kDeviceRates)) {
    return Fail(options.in + " has " + std::to_string(sentence.rate) +
                " samples a second; sound devices take 8000, 16000, 32000, 44100, 48000 or 96000");
  }
  Film film;
  if (!options.film.empty() && !film.Open(options.film)) {
    return Fail(options.film + " is no YUV4MPEG2 film with 4:2:0 pictures");
  }
  VideoSettings video;
  if (!ReadVideo(options, film, &video)) return 2;
  std::string profile = "{}";
  if (!options.profile.empty()) {
    if (!options.codec.empty()) return Fail("a profile names its codec itself; leave --codec out");
    profile = ReadProfile(options.profile);
    if (profile.empty()) return Fail(options.profile + " is no file with a JSON object");
  } else if (!options.codec.empty()) {
    // Only application mode 1 leaves the codec to the host.
    profile = R"({"audioEngine": {"applicationMode": 1, "codec": ")" + options.codec + "\"}}";
  }
  Turns turns{static_cast<double>(sentence.samples.size()) / sentence.rate + 0.5, options.users,
              options.seconds};
  if (turns.seconds == 0) turns.seconds = 1 + turns.length * turns.users;
  // A short call has room for a part of the sentence only.
  turns.length = std::max(1.0, std::min(turns.length, (turns.seconds - 1) / turns.users));
  for (const VideoChange& change : video.changes) {
    if (change.seconds < turns.seconds) continue;
    return Fail("a --change comes after the end of the call, which lasts " +
                std::to_string(static_cast<int>(turns.seconds)) + " seconds; see --seconds");
  }
  if (video.width > 0) video.claps = turns.ClapsAfterTurns();
  if (!options.trace.empty() && !std::ofstream(options.trace + "-1")) {
    return Fail("--trace " + options.trace + "-1 cannot be written");
  }
  if (!TakeFolder(options.out)) return 1;
  signal(SIGPIPE, SIG_IGN);

  const auto heard_file = [&](int user) {
    return options.out + "/heard-" + std::to_string(user) + ".wav";
  };
  // Who is ready, or has given up, closes the end for writing; reading ends when all have.
  int starting[2];
  if (pipe(starting) != 0) return Fail("no pipe");
  auto* const begin = static_cast<std::atomic<double>*>(mmap(nullptr, sizeof(std::atomic<double>),
                                                             PROT_READ | PROT_WRITE,
                                                             MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  if (begin == MAP_FAILED) return Fail("no memory");
  const auto wait_for_others = [starting, begin] {
    close(starting[1]);
    char none;
    while (read(starting[0], &none, 1) > 0) {
    }
    constexpr double kTimeForCameras = 0.5;
    double unknown = 0;
    begin->compare_exchange_strong(unknown, SecondsNow() + kTimeForCameras);
    return begin->load();
  };
  std::vector<CallUser> users;
  std::vector<UserProcess> processes;
  for (int user = 1; user <= options.users; ++user) {
    const std::string number = std::to_string(user);
    users.push_back({static_cast<uint32_t>(user), profile, options.codec,
                     options.trace.empty() ? "" : options.trace + "-" + number,
                     turns.Said(user, sentence, video.claps), video, options.out, wait_for_others});
    if (!StartUser(users.back(), heard_file(user), &processes))
      return Fail("no process for a user");
  }
  close(starting[1]);
  std::vector<int> sockets, video_sockets;
  for (const UserProcess& process : processes) {
    sockets.push_back(process.network);
    video_sockets.push_back(process.video_network);
  }
  NetworkSettings video_network;
  video_network.waits_for_room = true;
  HomeLines lines(options.ways, turns.seconds);
  std::thread pictures([&] { RunNetwork(video_sockets, video_network, &lines); });
  // Until all have hung up.
  const std::vector<int> lost = RunNetwork(sockets, {}, &lines);
  pictures.join();

  std::vector<CallReport> reports(processes.size());
  for (size_t i = 0; i < reports.size(); ++i) {
    if (read(processes[i].report, &reports[i], sizeof(CallReport)) != sizeof(CallReport)) {
      return Fail("the process of user " + std::to_string(i + 1) + " has crashed");
    }
    if (*reports[i].problem) return Fail(reports[i].problem);
  }
  while (wait(nullptr) > 0) {
  }

  for (size_t i = 0; i < reports.size(); ++i) {
    PrintEngine(static_cast<int>(i + 1), reports[i], turns.seconds, lost[i]);
    if (video.width > 0) {
      PrintVideo(static_cast<int>(i + 1), reports[i].video, turns.seconds, options.users);
    }
    PrintWay(static_cast<int>(i + 1), lines.Use(i));
  }
  bool anybody_understood = false;
  for (int listener = 1; listener <= options.users; ++listener) {
    const Sound heard = ReadWav(heard_file(listener));
    for (int talker = 1; talker <= options.users; ++talker) {
      if (talker == listener) continue;
      const size_t i = static_cast<size_t>(talker - 1);
      const double apart = reports[static_cast<size_t>(listener - 1)].begin - reports[i].begin;
      anybody_understood |=
          PrintHearing(turns, listener, talker, users[i].said, MoveBegin(heard, apart), video.claps,
                       reports[static_cast<size_t>(listener - 1)].video.seen[i].shown);
    }
  }
  printf("listen to: %s\n", heard_file(1).c_str());
  if (video.width > 0) {
    if (reports[0].video.seen[1].pictures == 0) {
      return Fail("user 1 saw no picture of user 2; --trace FILE may tell why");
    }
    printf("look at: %s/seen-1-2.png\n", options.out.c_str());
  }
  if (!anybody_understood) return Fail("nobody understood a word; --trace FILE may tell why");
  return 0;
}
