// Evenings that nobody picked: people come and go, share windows, pull plugs and move between good
// and bad ways. Each is judged beside its twin; the worst ones are shown, with the call that plays
// them again.
#include <sched.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "tests/modules/video_coding/codecs/filmed_pictures.h"
#include "tests/stories/story.h"

namespace OrvanRTC {
namespace {

// The twin is compared only in the last 10 s, after 22 s in which the call may recover from the
// last event.
constexpr double kSettledS = 22, kJudgedS = 10;  // after the last event
constexpr int kWidth = 480, kHeight = 288;       // small, but not too small for large windows
const std::string kSize = std::to_string(kWidth) + "x" + std::to_string(kHeight);

// Makes a story out of its number alone: the same number gives the same options, which is what
// lets a story be played again. Each draw moves the generator on, so one more or one fewer changes
// everything that follows it.
class StoryWriter {
 public:
  StoryWriter(uint32_t number, const std::string& film) : random_(number), film_(film) {}

  // The options of ./run call.
  std::string Write() {
    // Drawn evenly, so the repeats are weights: four in ten calls have two users, four have three,
    // and one each has four or five.
    constexpr int kUsers[] = {2, 2, 2, 2, 3, 3, 3, 3, 4, 5};
    users_ = kUsers[random_() % std::size(kUsers)];
    has_pictures_ = Chance(0.7);
    may_be_rtp_ = Chance(0.25);
    WriteBegin();
    const int events = 1 + static_cast<int>(random_() % 5);
    for (int i = 0; i < events; ++i) WriteEvent(Between(2, 10));
    const double seconds = last_ + kSettledS + kJudgedS;
    char text[60];
    snprintf(text, sizeof(text), " --users %d --seconds %.1f --last %.0f", users_, seconds,
             kJudgedS);
    return (has_pictures_ ? "--film " + film_ + " --video " + kSize : "--video off") + text +
           changes_;
  }
  // Of what was written: as --twin takes the time of the last event away.
  std::string OlderTwinSeconds() const { return Number(2 * last_ + kSettledS + kJudgedS); }

 private:
  // What holds from the start. All of it is at time 0, so last_ stays 0 and the call gets no
  // longer.
  void WriteBegin() {
    if (has_pictures_ && Chance(0.3)) Change(0, "all", "VP8");
    if (has_pictures_ && may_be_rtp_ && Chance(0.5)) Change(0, "all", "rtp");
    for (int i = 1; i <= users_; ++i) {
      const std::string user = std::to_string(i);
      // A narrow way is only for calls that can't be in plain RTP, here as in case 7 below.
      if (!may_be_rtp_ && Chance(0.3)) Change(0, user, "rate", Even(100, 3000));
      if (Chance(0.15)) Change(0, user, "loss", Even(1, 8));
      if (Chance(0.2)) Change(0, user, "jitter", Even(10, 80));
      if (Chance(0.2)) Change(0, user, "delay", Even(30, 200));
      if (Chance(0.3)) Change(0, user, "echo=off");
      if (has_pictures_ && users_ > 2 && Chance(0.2))
        Change(0, user, Chance(0.5) ? "small" : "large");
    }
  }

  // Some events last for a while, others stay.
  void WriteEvent(double at) {
    const std::string user = std::to_string(1 + random_() % static_cast<unsigned>(users_));
    // Drawn for every event, even for those that have no end. It may lie behind the beginning of
    // later events, so stories overlap.
    const double ends = at + Even(0.3, 8);
    // For what has to be undone: somebody who left, or whose devices or way stand still, would
    // leave little to judge at the end.
    const auto pass = [&](const std::string& what, const std::string& back) {
      Change(at, user, what);
      Change(ends, user, back);
    };
    // For what a call must be able to live with: in four of ten cases it stays until the end.
    const auto maybe_pass = [&](const std::string& what, const std::string& back) {
      Change(at, user, what);
      if (Chance(0.6)) Change(ends, user, back);
    };
    // The first eight cases also make sense without pictures, the others need them. Doubled cases
    // are twice as likely, so with pictures somebody leaves in 2 of 16 events, without them in 2
    // of 8.
    switch (random_() % (has_pictures_ ? 16 : 8)) {
      case 0:
      case 1:
        return pass("leave", "join");
      case 2:
        return Change(at, user, "join");
      case 3:
        return pass(Chance(0.5) ? "mic=still" : "mic=out", "mic=on");
      case 4:
        return pass(Chance(0.5) ? "speaker=still" : "speaker=out", "speaker=on");
      case 5:
        return Chance(0.5) ? maybe_pass("noise=-40", "noise=off")
                           : Change(at, user, "echo", Even(10, 300));
      case 6:
        return pass("way=still", "way=on");
      case 7:
        return may_be_rtp_ || Chance(0.5)
                   ? maybe_pass("loss=" + Number(Even(10, 50)), "loss=0")
                   : maybe_pass("rate=" + Number(Even(50, 1000)), "rate=3000");
      case 8:
      case 9:
        return maybe_pass("off", "on");
      case 10:
      case 11:
        return maybe_pass("share", "on");
      case 12:
        return maybe_pass("small", "large");
      case 13:
        return Change(at, user, Chance(0.5) ? "VP8" : "H264");
      case 14:
        return maybe_pass("cap=" + Number(Even(50, 500)), "cap=off");
      default:
        // Case 15. Switching between plain RTP and the own format is left to the calls that may
        // have it; the others get fewer pictures per second.
        return may_be_rtp_ ? Change(at, "all", Chance(0.5) ? "rtp" : "own")
                           : maybe_pass("fps=5", "fps=15");
    }
  }

  // Adds one option, such as " --change 3.8:2:loss=20". The options needn't be in the order of
  // time, since an end is written before the next event begins.
  void Change(double at, const std::string& user, const std::string& what) {
    changes_ += " --change " + (at == 0 ? "0" : Number(at)) + ":" + user + ":" + what;
    // The maximum, because an earlier event may end after a later one.
    last_ = std::max(last_, at);
  }
  void Change(double at, const std::string& user, const std::string& what, double value) {
    Change(at, user, what + "=" + Number(value));
  }
  // One decimal below 20, none from there on: 7.26 becomes 7.3 and 187.4 becomes 187.
  static std::string Number(double value) {
    char text[20];
    snprintf(text, sizeof(text), value < 20 ? "%.1f" : "%.0f", value);
    return text;
  }
  bool Chance(double share) { return Between(0, 1) < share; }
  double Between(double least, double most) {
    return std::uniform_real_distribution<>(least, most)(random_);
  }
  // Equal ratios are equally likely, so small values aren't rare: the middle between 100 and 3000
  // is 548, not 1550. Both ends must be above 0.
  double Even(double least, double most) {  // on a logarithmic scale
    return least * std::pow(most / least, Between(0, 1));
  }

  std::mt19937 random_;
  const std::string film_;
  int users_ = 0;
  bool has_pictures_ = true;
  bool may_be_rtp_ = false;  // plain RTP doesn't adapt to narrow ways
  double last_ = 0;          // event, in s
  std::string changes_;
};

struct Told {
  uint32_t number = 0;
  std::string options, older_twin_seconds;
  CallFigures story = {}, twin = {};
  std::vector<Loss> losses = {};

  // Counts on the losses being in order, the worst first. Whoever changes one has to sort them
  // again, as Play does.
  double Worst() const { return losses.empty() ? 0 : losses.front().by; }
};

// Somebody before his camera, for all who have one.
void WriteFilm(const std::string& path) {
  // An existing film is taken as it is, without a look at its size.
  if (std::filesystem::exists(path)) return;
  // Written under another name and renamed when complete, so that a run that was broken off leaves
  // no half film for the next one to find.
  std::ofstream film(path + ".part", std::ios::binary);
  film << "YUV4MPEG2 W" << kWidth << " H" << kHeight << " F15:1\n";
  for (int i = 0; i < 200; ++i) {
    film << "FRAME\n";
    for (const auto& plane : FilmedPicture(Scene::kPerson, kWidth, kHeight, i).plane) {
      film.write(reinterpret_cast<const char*>(plane.data()), std::ssize(plane));
    }
  }
  // Before the renaming, so that the last frames are in the file by then.
  film.close();
  std::filesystem::rename(path + ".part", path);
}

// On narrow ways a call has worse moments by itself, which the twin may have had before or not yet.
// So whatever looks worse is compared with one as old as the story, too.
void Play(Told* told) {
  const auto play = [=](const std::string& more) {
    return PlayCall(told->options + more + " 2>/dev/null");
  };
  told->story = play("");
  told->twin = play(" --twin");
  told->losses = LossesOf(told->story, told->twin);
  // Most of the work can end here: below 1 nothing counts as worse, and the third call is spared.
  if (told->Worst() < 1) return;
  // The options already hold a --seconds; this counts on the later one replacing it.
  const auto others = LossesOf(told->story, play(" --twin --seconds " + told->older_twin_seconds));
  for (Loss& loss : told->losses) {
    const auto other = std::ranges::find(others, loss.figure, &Loss::figure);
    // Only what is worse than both twins remains. A loss of 4 beside the first and 0.5 beside the
    // older one becomes 0.5, and one that the older comparison doesn't have becomes 0.
    loss.by = other == others.end() ? 0 : std::min(loss.by, other->by);
  }
  std::ranges::stable_sort(told->losses, std::greater<>(), &Loss::by);
}

// A call has one thread at work, and stays on the processor on which it begins: each gets its own.
void PlayAll(std::vector<Told>* all) {
  cpu_set_t processors;
  // Only the processors that this process may use get a thread, which can be fewer than the
  // machine has.
  sched_getaffinity(0, sizeof(processors), &processors);
  std::atomic<size_t> next = 0;
  std::vector<std::thread> players;
  for (int processor = 0; processor < CPU_SETSIZE; ++processor) {
    if (!CPU_ISSET(processor, &processors)) continue;
    players.emplace_back([&, processor] {
      cpu_set_t own;
      CPU_ZERO(&own);
      CPU_SET(processor, &own);
      // 0 means the calling thread. Processes started from it inherit the setting, so its calls
      // stay there too.
      sched_setaffinity(0, sizeof(own), &own);
      // Each index goes to one thread only, so no two write to the same story. The vector must not
      // grow meanwhile, as the threads hold pointers into it.
      for (size_t i; (i = next++) < all->size();) Play(&(*all)[i]);
    });
  }
  for (std::thread& player : players) player.join();
}

void PrintFigures(const Told& told) {
  printf("%-50s %12s %12s\n", "", "story", "twin");
  // Goes by the twin's figures: one that the story lacks is shown as "none", one that only the
  // story has is left out.
  for (const auto& [name, was] : told.twin) {
    const auto found = told.story.find(name);
    printf("%-50s %12s %12s\n", name.c_str(),
           found == told.story.end() ? "none" : found->second.c_str(), was.c_str());
  }
}

// Expects the stories sorted, the worst first, since it stops at the first one below 1. Counts are
// over all stories, details over ten at most.
void Print(const std::vector<Told>& all) {
  constexpr size_t kShown = 10, kShownLosses = 3;
  const auto count = [&](double least) {
    return std::ranges::count_if(all, [=](const Told& told) { return told.Worst() >= least; });
  };
  printf("of %zu stories %td end clearly worse than their twins, %td much worse\n", all.size(),
         count(1), count(3));
  for (size_t i = 0; i < std::min(all.size(), kShown) && all[i].Worst() >= 1; ++i) {
    printf("\nstory %u (in brackets its twin)\n", all[i].number);
    for (size_t k = 0; k < std::min(all[i].losses.size(), kShownLosses); ++k) {
      const Loss& loss = all[i].losses[k];
      if (loss.by < 1) break;
      printf("  %s: %s (%s)\n", loss.figure.c_str(), loss.is.c_str(), loss.was.c_str());
    }
    printf("  ./run call %s\n", all[i].options.c_str());
  }
}

int Main(const std::string& film, const std::string& range) {
  uint32_t first = 0, last = 99;
  // "7" gives 1 and means that story alone, "5-9" gives 2. An empty range gives EOF, which is
  // below 1 too, and keeps 0 to 99; so only text that isn't empty is an error.
  const int numbers = sscanf(range.c_str(), "%u-%u", &first, &last);
  if (numbers == 1) last = first;
  if ((numbers < 1 && !range.empty()) || last < first) {
    fprintf(stderr, "random_stories: %s names no stories\n", range.c_str());
    return 2;
  }
  WriteFilm(film);
  std::vector<Told> all;
  for (uint32_t number = first; number <= last; ++number) {
    StoryWriter writer(number, film);
    const std::string options = writer.Write();
    // The seconds are asked for after Write has run, as they depend on the last event.
    all.push_back({number, options, writer.OlderTwinSeconds()});
  }
  PlayAll(&all);
  if (all.size() == 1) PrintFigures(all[0]);
  std::ranges::stable_sort(all, std::greater<>(), &Told::Worst);
  Print(all);
  // Worse stories don't make the run fail; they are only printed.
  return 0;
}

}  // namespace
}  // namespace OrvanRTC

int main(int count, char** words) {
  if (count < 2) {
    fprintf(stderr, "random_stories FILM [FIRST-LAST]; see ./run stories --help\n");
    return 2;
  }
  return OrvanRTC::Main(words[1], count > 2 ? words[2] : "");
}
