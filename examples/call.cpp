// A call between engines on simulated devices, each engine in a process of its own. Everybody says
// the same sentence in turn; what each one hears is written to a file, and figures are printed.
#include <fcntl.h>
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
#include <filesystem>
#include <fstream>
#include <limits>
#include <string>
#include <thread>
#include <vector>

#include "call_changes.h"
#include "call_options.h"
#include "call_report.h"
#include "call_user.h"
#include "clapperboard.h"
#include "scene.h"
#include "simulated_network.h"
#include "wav_file.h"

namespace {

constexpr int kDeviceRates[] = {8000, 16000, 32000, 44100, 48000, 96000};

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
  // The lock hangs on the open descriptor, which is therefore not closed here: closing it would
  // let a second call in. LOCK_NB makes that second call fail at once instead of waiting.
  if (flock(folder, LOCK_EX | LOCK_NB) == 0) return true;
  Fail("another call writes to " + path + "; give this one a folder of its own with --out");
  return false;
}

// The sound as if it had begun so much earlier, or later when negative.
Sound MoveBegin(Sound sound, double seconds) {
  // Half a second at 16000 samples a second is 8000 samples: 0.5 puts 8000 zeros in front, -0.5
  // cuts the first 8000 off.
  const auto count = static_cast<ptrdiff_t>(std::abs(seconds) * sound.rate);
  auto& samples = sound.samples;
  if (seconds > 0) {
    samples.insert(samples.begin(), static_cast<size_t>(count), 0);
  } else {
    samples.erase(samples.begin(), samples.begin() + std::min(count, std::ssize(samples)));
  }
  return sound;
}

// Each change begins another stretch.
Way WayTo(uint32_t user, const CallChanges& changes) {
  // The first stretch has the defaults. Each later one starts as a copy of the one before, so a
  // setting holds until it is changed again: loss=5 at second 10 and delay=200 at 20 give a last
  // stretch with both. This relies on the changes coming in order of time.
  Way way(1);
  for (const CallChange& change : changes.All()) {
    if (change.user != user) continue;
    Stretch stretch = way.back();
    stretch.from = change.seconds;
    if (change.what == "rate") {
      stretch.rate = static_cast<int>(change.Number());
    } else if (change.what == "loss") {
      stretch.loss_percent = change.Number();
    } else if (change.what == "jitter") {
      stretch.jitter_ms = static_cast<int>(change.Number());
    } else if (change.what == "delay") {
      stretch.delay_ms = static_cast<int>(change.Number());
    } else if (change.what == "way") {
      stretch.stands_still = change.value == "still";
    } else {
      continue;
    }
    // Changes at the same second share one stretch. The copy already has the earlier setting, so
    // the stretch it was copied from can go.
    if (stretch.from == way.back().from) way.pop_back();
    way.push_back(stretch);
  }
  return way;
}

// This side's ends of what connects a user's processes.
struct UserProcesses {
  int network, video_network;
  std::vector<int> reports;
};

// The engine's profile, its state and its observers belong to the process, so each user gets one,
// and each time that he comes back another one.
bool StartUser(CallUser user, const std::vector<Stay>& stays, const std::string& heard_file,
               std::vector<UserProcesses>* started) {
  int network[2], video_network[2], report[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, network) != 0 ||
      socketpair(AF_UNIX, SOCK_SEQPACKET, 0, video_network) != 0) {
    return false;
  }
  // Entered before the first fork, so that the child's loop over all users closes its copies of
  // these ends too.
  started->push_back({network[0], video_network[0], {}});
  for (size_t i = 0; i < stays.size(); ++i) {
    if (pipe(report) != 0) return false;
    const pid_t process = fork();
    if (process < 0) return false;
    if (process == 0) {
      close(report[0]);
      for (const UserProcesses& other : *started) {
        close(other.network);
        close(other.video_network);
      }
      prctl(PR_SET_PDEATHSIG, SIGKILL);  // nobody talks on when the call is ended from outside
      user.stay = stays[i];
      if (i > 0 && !user.trace.empty()) user.trace += "-" + std::to_string(i + 1);
      const bool comes_back = i + 1 < stays.size();
      Sound heard;
      CallReport told = TakePart(user, NetworkSocket(network[1], comes_back),
                                 NetworkSocket(video_network[1], comes_back), &heard);
      if (i > 0) {  // the former stay has silence since its end, and this one until its begin
        const Sound before = ReadWav(heard_file);
        std::copy_n(before.samples.begin(), std::min(before.samples.size(), heard.samples.size()),
                    heard.samples.begin());
      }
      if (!*told.problem && !WriteWav(heard_file, heard)) {
        snprintf(told.problem, sizeof(told.problem), "%s cannot be written", heard_file.c_str());
      }
      // The report crosses the pipe as raw bytes, so CallReport must not hold pointers to memory
      // of its own, such as a std::string: they would mean nothing in main. _exit leaves out exit
      // handlers and the flushing of buffers copied by the fork.
      _exit(write(report[1], &told, sizeof(told)) == sizeof(told) ? 0 : 1);
    }
    // Closed before the next fork can inherit it. Once the child is gone nobody holds a writing
    // end, and main reads 0 bytes instead of waiting forever for a report.
    close(report[1]);
    started->back().reports.push_back(report[0]);
  }
  // As long as main held copies of the children's ends, its own ends would never see that the last
  // process of this user has gone.
  close(network[1]);
  close(video_network[1]);
  return true;
}

}  // namespace

// Checks options and files first, then forks the users' processes, passes their packets on until
// they hang up, collects the reports and prints figures. What the option readers refuse ends it
// with 2, other failures with 1, which is what Fail returns.
int main(int argc, char** argv) {
  CallOptions options;
  std::string profile;
  if (!ReadOptions(argc, argv, &options) || !ReadProfile(options, &profile)) return 2;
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
  Turns turns{static_cast<double>(sentence.samples.size()) / sentence.rate + 0.5, options.users,
              options.seconds};
  if (turns.seconds == 0) turns.seconds = 1 + turns.length * turns.users;
  if (!ReadChanges(turns.seconds, &options)) return 2;
  // The twin begins with what all changes have come to, and lasts as long as the part after the
  // last one: 60 seconds with a last change at 20 become 40.
  if (options.is_twin) {
    turns.seconds -= options.changes.Last();
    options.changes = options.changes.Settled();
  }
  // With 60 seconds and --last 20, the figures are about the stretch from 40 to 60, and the turns
  // begin at 40.
  const double judged = options.last > 0 ? std::min(options.last, turns.seconds) : turns.seconds;
  turns.begin = turns.seconds - judged;
  // A short call has room for a part of the sentence only.
  turns.length = std::max(1.0, std::min(turns.length, (judged - 1) / turns.users));
  if (video.width > 0) video.claps = turns.ClapsAfterTurns();
  video.changes = options.changes;
  video.judged_from = turns.begin;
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
  // Nobody writes to this pipe: it is used for its end alone, which comes when the last copy of
  // starting[1] is closed, even if by the death of a process.
  if (pipe(starting) != 0) return Fail("no pipe");
  // Shared memory stays the same memory after a fork, where an ordinary variable would be copied.
  // It starts as zero bytes, the 0 that means no begin yet.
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
    // The first to arrive sets the begin. For the others the exchange fails, as the value is no
    // longer 0, and all load the same moment.
    begin->compare_exchange_strong(unknown, SecondsNow() + kTimeForCameras);
    return begin->load();
  };
  std::vector<CallUser> users;
  std::vector<UserProcesses> processes;
  for (int user = 1; user <= options.users; ++user) {
    const std::string number = std::to_string(user);
    users.push_back({static_cast<uint32_t>(user),
                     profile,
                     options.codec,
                     options.trace.empty() ? "" : options.trace + "-" + number,
                     turns.Said(user, sentence, video.claps),
                     video,
                     options.out,
                     {},
                     wait_for_others});
    const std::vector<Stay> stays = options.changes.StaysOf(users.back().uid, turns.seconds);
    if (!StartUser(users.back(), stays, heard_file(user), &processes)) {
      return Fail("no process for a user");
    }
  }
  // Comes after the last fork, because the children need to inherit this end; were it left open
  // here, their waiting would never finish.
  close(starting[1]);
  std::vector<int> sockets, video_sockets;
  for (const UserProcesses& process : processes) {
    sockets.push_back(process.network);
    video_sockets.push_back(process.video_network);
  }
  NetworkSettings video_network;
  video_network.waits_for_room = true;
  std::vector<Way> ways;
  for (const CallUser& user : users) ways.push_back(WayTo(user.uid, options.changes));
  // The clock of the lines: 0 until the begin is known, and until it is reached, since it is set
  // half a second ahead.
  HomeLines lines(ways, turns.seconds, [begin] {
    const double moment = *begin;
    return moment == 0 ? 0 : std::max(0.0, SecondsNow() - moment);
  });
  std::thread pictures([&] { RunNetwork(video_sockets, video_network, &lines); });
  // Until all have hung up.
  const std::vector<int> lost = RunNetwork(sockets, {}, &lines);
  pictures.join();

  std::vector<CallReport> reports(processes.size());
  for (size_t i = 0; i < reports.size(); ++i) {
    for (const int report : processes[i].reports) {  // the last one counts
      // The report of each stay overwrites the one before, but a problem in any of them ends the
      // call. Too few bytes mean that the process ended before it could write.
      if (read(report, &reports[i], sizeof(CallReport)) != sizeof(CallReport)) {
        return Fail("the process of user " + std::to_string(i + 1) + " has crashed");
      }
      if (*reports[i].problem) return Fail(reports[i].problem);
    }
  }
  while (wait(nullptr) > 0) {
  }

  // Who leaves and comes back counts, who is gone at the end does not: figures are printed for
  // those who are there at the end.
  const auto is_there = [&](int user) {
    const auto stays = options.changes.StaysOf(static_cast<uint32_t>(user), turns.seconds);
    return !stays.empty() && !stays.back().leaves;
  };
  for (size_t i = 0; i < reports.size(); ++i) {
    const int user = static_cast<int>(i + 1);
    if (!is_there(user)) continue;
    PrintEngine(user, reports[i], judged, lost[i]);
    if (video.width > 0) PrintVideo(user, reports[i].video, judged, options.users);
    PrintWay(user, lines.Use(i));
  }
  bool anybody_understood = false;
  for (int listener = 1; listener <= options.users; ++listener) {
    if (!is_there(listener)) continue;
    const CallReport& listens = reports[static_cast<size_t>(listener - 1)];
    const Sound heard = ReadWav(heard_file(listener));
    for (int talker = 1; talker <= options.users; ++talker) {
      if (talker == listener || !is_there(talker)) continue;
      const size_t i = static_cast<size_t>(talker - 1);
      // Unlike ||, |= calls PrintHearing for the later pairs too. A listener who began 0.2 seconds
      // after the talker gets 0.2 seconds of silence in front, so that both sounds count from the
      // talker's begin.
      anybody_understood |= PrintHearing(turns, listener, talker, users[i].said,
                                         MoveBegin(heard, listens.begin - reports[i].begin),
                                         video.claps, listens.video.seen[i].shown);
    }
    PrintEchoAndNoise(turns, listener, heard);
  }
  printf("listen to: %s\n", heard_file(1).c_str());
  if (video.width > 0) printf("look at: %s/seen-1-2.png\n", options.out.c_str());
  if (options.last > 0) return 0;  // what is missing then may be what somebody looks for
  if (video.width > 0 && reports[0].video.seen[1].pictures == 0) {
    return Fail("user 1 saw no picture of user 2; --trace FILE may tell why");
  }
  if (!anybody_understood) return Fail("nobody understood a word; --trace FILE may tell why");
  return 0;
}
