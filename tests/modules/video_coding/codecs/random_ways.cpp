// Calls of a minute over random ways, with both codecs: one line says how they were, and against
// the figures of another state of the engine a list names the ways that have become worse. A single
// way shows what each user got in each second.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <new>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "tests/modules/video_coding/codecs/random_ways.h"

namespace OrvanRTC {
namespace {

constexpr double kLengthS = 60;
constexpr uint32_t kMostUsers = 6;
constexpr VideoCodecType kCodecs[] = {kVideoCodecH264, kVideoCodecVP8};

struct Options {
  uint32_t first = 0, last = 119;
  uint32_t users = 2;
  std::string out, against;
};

[[noreturn]] void ShowUsage(FILE* out, int status) {
  fprintf(out,
          "./run ways [FIRST-LAST] [--users N] [--out FILE] [--against FILE]\n"
          "  FIRST-LAST      which ways (0-119); a single one shows its seconds\n"
          "  --users N       2 to %u in each call (2)\n"
          "  --out FILE      keeps the figures of each way\n"
          "  --against FILE  figures that were kept: lists the ways that are clearly worse now\n",
          kMostUsers);
  exit(status);
}

Options ReadOptions(const std::vector<std::string>& words) {
  Options options;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    const std::string value = i + 1 < words.size() ? words[i + 1] : "";
    if (const int numbers = sscanf(word.c_str(), "%u-%u", &options.first, &options.last);
        numbers > 0) {
      if (numbers == 1) options.last = options.first;
    } else if (word == "--help") {
      ShowUsage(stdout, 0);
    } else {
      if (value.empty()) ShowUsage(stderr, 2);
      ++i;
      if (word == "--users") {
        options.users = static_cast<uint32_t>(atoi(value.c_str()));
      } else if (word == "--out") {
        options.out = value;
      } else if (word == "--against") {
        options.against = value;
      } else {
        ShowUsage(stderr, 2);
      }
    }
  }
  if (options.last < options.first || options.users < 2 || options.users > kMostUsers) {
    ShowUsage(stderr, 2);
  }
  return options;
}

struct Call {
  bool has_ended = false;
  WayFigures figures[kMostUsers][kMostUsers];  // by viewer and sender, from 0
};

void Run(uint32_t way, VideoCodecType codec, const Options& options, Call* result) {
  CallOnRandomWay(way, codec, options.users, kLengthS, [&](CallOnWays& call) {
    if (options.first == options.last) ShowSeconds(call);
    for (uint32_t viewer = 1; viewer <= options.users; ++viewer) {
      for (uint32_t of = 1; of <= options.users; ++of) {
        if (viewer == of) continue;
        result->figures[viewer - 1][of - 1] = FiguresOf(call.What(viewer, of), kLengthS);
      }
    }
  });
  result->has_ended = true;
}

// Each call in a process of its own, as engines share some state, and as many as there are
// processors.
void RunAll(const Options& options, Call* calls, size_t count) {
  for (int i = 0; i < 100; ++i) {  // once for all of them
    FilmedPicture(kRandomCallWidth, kRandomCallHeight, i);
  }
  const size_t most = std::max(1u, std::thread::hardware_concurrency());
  for (size_t started = 0, ended = 0; ended < count;) {
    if (started < count && started - ended < most) {
      fflush(stdout);
      if (fork() == 0) {
        const uint32_t way = options.first + static_cast<uint32_t>(started / std::size(kCodecs));
        Run(way, kCodecs[started % std::size(kCodecs)], options, &calls[started]);
        fflush(stdout);
        _exit(0);
      }
      ++started;
    } else {
      wait(nullptr);
      ++ended;
    }
  }
}

// A direction of a call: "17 H264 1<2", what user 1 got of user 2 on way 17.
using Directions = std::map<std::string, WayFigures>;

Directions ReadFigures(const std::string& file) {
  std::ifstream lines(file);
  if (!lines) {
    fprintf(stderr, "random_ways: can't read %s\n", file.c_str());
    exit(1);
  }
  Directions directions;
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string way, codec, pair;
    WayFigures figures;
    words >> way >> codec >> pair >> figures.pictures >> figures.psnr >> figures.still_s >>
        figures.voice_lost >> figures.voice_ms;
    if (words) directions[way + " " + codec + " " + pair] = figures;
  }
  return directions;
}

void WriteFigures(const std::string& file, const Directions& directions) {
  std::ofstream lines(file);
  for (const auto& [name, figures] : directions) {
    lines << name << ' ' << figures.pictures << ' ' << figures.psnr << ' ' << figures.still_s << ' '
          << figures.voice_lost << ' ' << figures.voice_ms << '\n';
  }
  if (lines.flush()) return;
  fprintf(stderr, "random_ways: can't write %s\n", file.c_str());
  exit(1);
}

void PrintMeans(const char* name, const Directions& directions) {
  WayFigures sum;
  for (const auto& [unused, figures] : directions) {
    sum.pictures += figures.pictures;
    sum.psnr += figures.psnr;
    sum.still_s += figures.still_s;
    sum.voice_lost += figures.voice_lost;
    sum.voice_ms += figures.voice_ms;
  }
  const auto count = static_cast<double>(std::max<size_t>(directions.size(), 1));
  printf(
      "%s: %5.2f pictures a second, %.2f dB, still for %.2f s, voice %.2f %% lost, 95 %% of it "
      "within %.0f ms (%zu directions)\n",
      name, sum.pictures / count, sum.psnr / count, sum.still_s / count, sum.voice_lost / count,
      sum.voice_ms / count, directions.size());
}

// 1 is clearly worse: 15 % fewer pictures, 2 points more voice lost, or still for 2 s longer.
double WorseBy(const WayFigures& now, const WayFigures& before) {
  return std::max({(before.pictures - now.pictures) / std::max(before.pictures, 0.1) / 0.15,
                   (now.voice_lost - before.voice_lost) / 2, (now.still_s - before.still_s) / 2});
}

void Compare(const Directions& now, const Directions& before) {
  Directions same_before;
  std::multimap<double, std::string, std::greater<>> worse;
  size_t better = 0;
  for (const auto& [name, figures] : now) {
    const auto other = before.find(name);
    if (other == before.end()) continue;
    same_before.insert(*other);
    const double by = WorseBy(figures, other->second);
    if (by >= 1) worse.emplace(by, name);
    better += WorseBy(other->second, figures) >= 1;
  }
  PrintMeans("before", same_before);
  printf("clearly better: %zu, clearly worse: %zu\n", better, worse.size());
  for (const auto& [by, name] : worse) {
    const WayFigures& is = now.at(name);
    const WayFigures& was = before.at(name);
    uint32_t way = 0, viewer = 0;
    sscanf(name.c_str(), "%u %*s %u", &way, &viewer);
    printf("%-12s pictures %4.1f (%4.1f) still %4.1f (%4.1f) voice lost %4.1f (%4.1f)  %s\n",
           name.c_str(), is.pictures, was.pictures, is.still_s, was.still_s, is.voice_lost,
           was.voice_lost, RandomWayDrawer(way, viewer).Draw(kLengthS).text.c_str());
  }
}

int Main(const Options& options) {
  const size_t count = std::size(kCodecs) * (options.last - options.first + 1);
  void* const shared = mmap(nullptr, count * sizeof(Call), PROT_READ | PROT_WRITE,
                            MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (shared == MAP_FAILED) return 1;
  Call* const calls = new (shared) Call[count];
  RunAll(options, calls, count);

  Directions directions;
  int failed = 0;
  for (size_t i = 0; i < count; ++i) {
    const std::string name =
        std::to_string(options.first + i / std::size(kCodecs)) +
        (kCodecs[i % std::size(kCodecs)] == kVideoCodecVP8 ? " VP8 " : " H264 ");
    if (!calls[i].has_ended) {
      printf("%scrashed\n", name.c_str());
      ++failed;
      continue;
    }
    for (uint32_t viewer = 0; viewer < options.users; ++viewer) {
      for (uint32_t of = 0; of < options.users; ++of) {
        if (viewer == of) continue;
        directions[name + std::to_string(viewer + 1) + "<" + std::to_string(of + 1)] =
            calls[i].figures[viewer][of];
      }
    }
  }
  if (options.first == options.last) {
    for (uint32_t uid = 1; uid <= options.users; ++uid) {
      printf("to user %u: %s\n", uid,
             RandomWayDrawer(options.first, uid).Draw(kLengthS).text.c_str());
    }
  }
  PrintMeans("   now", directions);
  if (!options.out.empty()) WriteFigures(options.out, directions);
  if (!options.against.empty()) Compare(directions, ReadFigures(options.against));
  return failed > 0 ? 1 : 0;
}

}  // namespace
}  // namespace OrvanRTC

int main(int count, char** words) {
  return OrvanRTC::Main(OrvanRTC::ReadOptions({words + 1, words + count}));
}
