// Calls of a minute over random ways, with both codecs: a few lines say how they were, and against
// the figures of another state of the engine which means have become worse by more than chance. A
// single way shows what each user got in each second.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <limits>
#include <map>
#include <new>
#include <sstream>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "tests/modules/video_coding/codecs/random_ways.h"

namespace OrvanRTC {
namespace {

// Builds a list of calls from the options, runs them in child processes that leave their figures
// in shared memory, and prints the means and how they differ from earlier figures. Between these
// steps the figures travel as Directions, a sorted map with an entry for what one viewer got of
// one sender in one call. A way follows from its number and the user alone, which is why two runs
// can be compared entry by entry. Main keeps the order: old figures are read and the output file
// is tried before the calls take their time.
constexpr double kLengthS = 60;
// Sizes both sides of Call::figures, so ReadOptions must refuse more: Run writes there at uid - 1
// without a check.
constexpr uint32_t kMostUsers = 6;
constexpr uint32_t kLastWay = 9999;
constexpr const char* kSceneNames[] = {"film", "person", "page"};  // as kScenes

// Both ends of the range count, so the defaults are 120 ways and, with two codecs, 240 calls. An
// empty file name switches its step off.
struct Options {
  uint32_t first = 0, last = 119;
  uint32_t users = 0;
  std::string out, against;
};

[[noreturn]] void Fail(const std::string& reason) {
  fprintf(stderr, "random_ways: %s\n", reason.c_str());
  exit(1);
}

// "./run ways --help" explains them.
Options ReadOptions(const std::vector<std::string>& words) {
  Options options;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    if (isdigit(static_cast<unsigned char>(word[0]))) {
      const int numbers = sscanf(word.c_str(), "%u-%u", &options.first, &options.last);
      if (numbers == 1) options.last = options.first;
      if (options.last < options.first || options.last > kLastWay) Fail(word + " names no way");
      continue;
    }
    if (word != "--users" && word != "--out" && word != "--against") {
      Fail("no option " + word + "; see ./run ways --help");
    }
    if (++i == words.size()) Fail(word + " needs a value");
    if (word == "--out") options.out = words[i];
    if (word == "--against") options.against = words[i];
    if (word != "--users") continue;
    options.users = static_cast<uint32_t>(atoi(words[i].c_str()));
    if (options.users < 2 || options.users > kMostUsers) {
      Fail("2 to " + std::to_string(kMostUsers) + " users take part");
    }
  }
  return options;
}

// Lies in memory shared between processes, so its members must be plain values: a string or vector
// filled by a child would point into memory that the parent does not have.
struct Call {
  uint32_t way = 0;
  VideoCodecType codec = kVideoCodecH264;
  uint32_t users = 2;
  bool has_ended = false;
  WayFigures figures[kMostUsers][kMostUsers] = {};  // by viewer and sender, from 0

  const char* CodecName() const { return codec == kVideoCodecVP8 ? "VP8" : "H264"; }
};

std::vector<Call> CallsOf(const Options& options) {
  std::vector<Call> calls;
  for (uint32_t way = options.first; way <= options.last; ++way) {
    // Without --users, ways 3, 7, 11 and so on are calls of three, the others of two. Ways 0 to
    // 119 thus give 90 pairs and 30 groups, with 2 and 6 directions: 360 for each codec.
    const uint32_t users = options.users ? options.users : way % 4 == 3 ? 3 : 2;
    for (const VideoCodecType codec : {kVideoCodecH264, kVideoCodecVP8}) {
      calls.push_back({.way = way, .codec = codec, .users = users});
    }
  }
  return calls;
}

// The figures are taken inside the callback, while the call still exists. has_ended comes last, so
// a process that dies on the way leaves it false and Main drops the call.
void Run(Call* result, bool shows_seconds) {
  CallOnRandomWay(result->way, result->codec, result->users, kLengthS, [&](CallOnWays& call) {
    if (shows_seconds) ShowSeconds(call);
    for (uint32_t viewer = 1; viewer <= result->users; ++viewer) {
      for (uint32_t of = 1; of <= result->users; ++of) {
        if (viewer == of) continue;
        result->figures[viewer - 1][of - 1] = FiguresOf(call.What(viewer, of), kLengthS);
      }
    }
  });
  result->has_ended = true;
}

// Each call in a process of its own, as engines share some state, and as many as there are
// processors.
void RunAll(std::vector<Call>* calls, bool shows_seconds) {
  const size_t bytes = calls->size() * sizeof(Call);
  // MAP_SHARED lets the parent see what the children write; in a private mapping their figures
  // would end with them.
  void* const memory =
      mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) Fail("not enough memory");
  Call* const shared = static_cast<Call*>(memory);
  std::uninitialized_copy(calls->begin(), calls->end(), shared);
  for (const Scene scene : kScenes) {  // drawn once for all of them
    // Has to come before the first fork, since children inherit what the parent has in memory: 900
    // pictures a scene.
    for (int i = 0; i < 15 * kLengthS; ++i) {
      FilmedPicture(scene, kRandomCallWidth, kRandomCallHeight, i);
    }
  }
  // hardware_concurrency may answer 0; without the 1 no child would ever start.
  const size_t most = std::max(1u, std::thread::hardware_concurrency());
  // started - ended is how many run just now. With room and work left a call is started, otherwise
  // the loop waits for one to end.
  for (size_t started = 0, ended = 0; ended < calls->size();) {
    if (started < calls->size() && started - ended < most) {
      // Text still in the buffer would be copied into the child and printed twice.
      fflush(stdout);
      if (fork() == 0) {
        Run(&shared[started], shows_seconds);
        // _exit does not empty the buffers of stdio, so this is done by hand.
        fflush(stdout);
        _exit(0);
      }
      ++started;
    } else {
      wait(nullptr);
      ++ended;
    }
  }
  std::copy_n(shared, calls->size(), calls->begin());
  munmap(memory, bytes);
}

// What one user got of another one in a call.
struct Direction {
  uint32_t way = 0;
  std::string codec;
  uint32_t users = 0, viewer = 0, of = 0;

  // Compares in the order of declaration, so the map is sorted by way first. As users belongs to
  // the key, figures of a pair never match those of a group.
  auto operator<=>(const Direction&) const = default;
  std::string Name() const {
    return std::to_string(way) + " " + codec + " " + std::to_string(viewer) + "<" +
           std::to_string(of);
  }
};
using Directions = std::map<Direction, WayFigures>;

Directions DirectionsOf(const std::vector<Call>& calls) {
  Directions directions;
  for (const Call& call : calls) {
    for (uint32_t viewer = 1; viewer <= call.users; ++viewer) {
      for (uint32_t of = 1; of <= call.users; ++of) {
        if (viewer == of) continue;
        directions[{call.way, call.CodecName(), call.users, viewer, of}] =
            call.figures[viewer - 1][of - 1];
      }
    }
  }
  return directions;
}

struct Column {
  const char* name;
  int digits;
  double WayFigures::*field;
  bool more_is_better;
};
// Their order is also that of the numbers in a file, which names no columns: after a change here
// older files would be read into the wrong fields.
constexpr Column kColumns[] = {
    {"pictures/s", 2, &WayFigures::pictures, true},
    {"each dB", 2, &WayFigures::psnr, true},
    {"window dB", 2, &WayFigures::window, true},
    {"still s", 2, &WayFigures::still_s, false},
    {"voice lost %", 2, &WayFigures::voice_lost, false},
    {"95 % within ms", 0, &WayFigures::voice_ms, false},
};

// Those of the wanted directions; others may stand beside them.
Directions ReadFigures(const std::string& file, const Directions& wanted) {
  std::ifstream lines(file);
  if (!lines) Fail("can't read " + file);
  Directions directions;
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    Direction direction;
    WayFigures figures;
    words >> direction.way >> direction.codec >> direction.users >> direction.viewer >>
        direction.of;
    for (const Column& column : kColumns) words >> figures.*column.field;
    if (words && wanted.contains(direction)) directions[direction] = figures;
  }
  // ChangesOf and PrintLargestLosses look up with at(), which throws on a missing key, so a gap
  // has to end the run here.
  for (const auto& [direction, unused] : wanted) {
    if (directions.contains(direction)) continue;
    Fail(file + " has no figures of way " + std::to_string(direction.way) + " with " +
         std::to_string(direction.users) +
         " users: keep them first, with --out and the same options");
  }
  return directions;
}

// Appending finds out whether the file can be written, and leaves what it has.
void WriteFigures(const std::string& file, const Directions& directions,
                  std::ios::openmode mode = std::ios::trunc) {
  std::ofstream lines(file, std::ios::out | mode);
  // With this many digits a double comes back from the text as the very same value, so unchanged
  // figures give a change of exactly 0.
  lines.precision(std::numeric_limits<double>::max_digits10);
  for (const auto& [direction, figures] : directions) {
    lines << direction.way << ' ' << direction.codec << ' ' << direction.users << ' '
          << direction.viewer << ' ' << direction.of;
    for (const Column& column : kColumns) lines << ' ' << figures.*column.field;
    lines << '\n';
  }
  if (!lines.flush()) Fail("can't write " + file);
}

Directions ChangesOf(const Directions& now, const Directions& before) {
  Directions changes = now;
  for (auto& [direction, change] : changes) {
    const WayFigures& was = before.at(direction);
    for (const Column& column : kColumns) change.*column.field -= was.*column.field;
  }
  return changes;
}

struct Mean {
  double value = 0;
  double error = 0;  // its standard error; infinite where there is a single way
};

// All directions of a way have the same calls, so the ways are what differs by chance.
Mean MeanOf(const Directions& directions, const Column& column) {
  const auto count = static_cast<double>(directions.size());
  Mean mean;
  for (const auto& [unused, figures] : directions) mean.value += figures.*column.field / count;
  std::map<uint32_t, double> deviations;
  for (const auto& [direction, figures] : directions) {
    // Directions of one way are added up before squaring, so they count as one sample and not as
    // independent ones.
    deviations[direction.way] += (figures.*column.field - mean.value) / count;
  }
  double sum = 0;
  for (const auto& [unused, deviation] : deviations) sum += deviation * deviation;
  const auto ways = static_cast<double>(deviations.size());
  // Two ways with one direction each, at 10 and 14, have the mean 12 and deviations of -1 and 1
  // after the division by count; the sum of squares 2, times 2 / 1, gives an error of 2.
  mean.error = ways > 1 ? std::sqrt(sum * ways / (ways - 1)) : INFINITY;
  return mean;
}

// --- What is printed ---

void PrintMeans(const std::string& name, const Directions& directions) {
  printf("%-22s", name.c_str());
  for (const Column& column : kColumns) {
    const Mean mean = MeanOf(directions, column);
    printf("%9.*f", column.digits, mean.value);
    std::isfinite(mean.error) ? printf(" ±%-5.*f", column.digits, mean.error) : printf("%7s", "");
  }
  printf("%12zu\n", directions.size());
}

// before: may be empty. Answers which means are worse by more than two standard errors.
std::string PrintTable(const Directions& now, const Directions& before) {
  printf("%-22s", "");
  for (const Column& column : kColumns) printf("%16s", column.name);
  printf("%12s\n", "directions");
  std::string worse;
  const auto print = [&](const std::string& name, const auto& counts) {
    const auto counted = [&](Directions directions) {
      std::erase_if(directions, [&](const auto& one) { return !counts(one.first); });
      return directions;
    };
    const Directions these = counted(now);
    if (these.empty()) return;
    if (!before.empty()) PrintMeans(name + ", before", counted(before));
    PrintMeans(name, these);
    if (before.empty()) return;
    // Taking differences within each direction first removes what sets one way apart from another,
    // so the error is that of the change and not of the ways' own spread.
    const Directions changes = ChangesOf(these, before);
    PrintMeans("  change", changes);
    for (const Column& column : kColumns) {
      const Mean change = MeanOf(changes, column);
      // Turned so that a positive loss is worse in any column. Pictures down by 0.5 with an error
      // of 0.2 are listed, as 0.5 > 0.4; with a single way the error is infinite and nothing is.
      const double loss = column.more_is_better ? -change.value : change.value;
      if (loss > 2 * change.error) worse += "  " + name + ": " + column.name + "\n";
    }
  };
  for (size_t scene = 0; scene < std::size(kScenes); ++scene) {
    for (const std::string codec : {"H264", "VP8"}) {
      print(kSceneNames[scene] + (", " + codec), [&](const Direction& one) {
        // What is seen is the sender's scene, hence one.of; the way it comes over is the viewer's,
        // hence one.viewer further down.
        return SceneOf(one.way, one.of) == scene && one.codec == codec;
      });
    }
  }
  print("narrow ways", [](const Direction& one) {
    // A new drawer for each look, as a second Draw on the same one would go on in its random
    // sequence and give another way.
    return RandomWayDrawer(one.way, one.viewer).Draw(kLengthS).is_narrow;
  });
  print("groups", [](const Direction& one) { return one.users > 2; });
  print("all", [](const Direction&) { return true; });
  return worse;
}

// 1 is a large change: 15 % fewer pictures, 2 dB less in the window, 2 points more voice lost, or
// still for 2 s longer.
double WorseBy(const WayFigures& now, const WayFigures& before) {
  // The worst of the four counts, so a gain in one figure does not make up for a loss in another.
  // From 10 pictures to 7 is 0.3 / 0.15 = 2. The floor of 0.1 avoids a division by zero where
  // there were no pictures before.
  return std::max({(before.pictures - now.pictures) / std::max(before.pictures, 0.1) / 0.15,
                   (before.window - now.window) / 2, (now.voice_lost - before.voice_lost) / 2,
                   (now.still_s - before.still_s) / 2});
}

// Which single directions have lost most, as places to look at.
void PrintLargestLosses(const Directions& now, const Directions& before) {
  std::multimap<double, Direction, std::greater<>> losses;
  size_t gains = 0;
  for (const auto& [direction, figures] : now) {
    const WayFigures& was = before.at(direction);
    const double by = WorseBy(figures, was);
    if (by >= 1) losses.emplace(by, direction);
    // The arguments change places, so this asks how much worse it was before. A direction with one
    // figure much better and another much worse counts on both sides.
    gains += WorseBy(was, figures) >= 1;
  }
  printf("single directions, of which one in four changes much by chance: %zu gained, %zu lost\n",
         gains, losses.size());
  for (const auto& [by, direction] : losses) {
    const WayFigures& is = now.at(direction);
    const WayFigures& was = before.at(direction);
    printf(
        "%-12s %-6s pictures %4.1f (%4.1f) window %4.1f (%4.1f) still %4.1f (%4.1f) voice lost "
        "%4.1f (%4.1f)  %s\n",
        direction.Name().c_str(), kSceneNames[SceneOf(direction.way, direction.of)], is.pictures,
        was.pictures, is.window, was.window, is.still_s, was.still_s, is.voice_lost, was.voice_lost,
        RandomWayDrawer(direction.way, direction.viewer).Draw(kLengthS).text.c_str());
  }
}

int Main(const Options& options) {
  std::vector<Call> calls = CallsOf(options);
  Directions before;
  // Read whole before the output is written, so --out may name the same file as --against.
  if (!options.against.empty()) before = ReadFigures(options.against, DirectionsOf(calls));
  if (!options.out.empty()) WriteFigures(options.out, {}, std::ios::app);
  const bool is_single = options.first == options.last;
  RunAll(&calls, is_single);

  const size_t crashed = std::erase_if(calls, [](const Call& call) {
    if (!call.has_ended) printf("%u %s crashed\n", call.way, call.CodecName());
    return !call.has_ended;
  });
  if (is_single) {
    for (uint32_t uid = 1; !calls.empty() && uid <= calls[0].users; ++uid) {
      printf("user %u shows a %s; to him: %s\n", uid, kSceneNames[SceneOf(options.first, uid)],
             RandomWayDrawer(options.first, uid).Draw(kLengthS).text.c_str());
    }
  }
  const Directions now = DirectionsOf(calls);
  // Directions of crashed calls must go from here as well, or the means before and now would be of
  // different calls.
  std::erase_if(before, [&](const auto& one) { return !now.contains(one.first); });
  const std::string worse = PrintTable(now, before);
  if (!options.out.empty()) WriteFigures(options.out, now);
  if (!before.empty()) {
    printf("worse by more than two standard errors:%s%s", worse.empty() ? " nothing\n" : "\n",
           worse.c_str());
    PrintLargestLosses(now, before);
  }
  return crashed > 0 ? 1 : 0;
}

}  // namespace
}  // namespace OrvanRTC

int main(int count, char** words) {
  return OrvanRTC::Main(OrvanRTC::ReadOptions({words + 1, words + count}));
}
