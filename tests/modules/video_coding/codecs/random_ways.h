// Ways that nobody picked: each has a width, a length, jitter and losses by chance, and every few
// seconds something happens on it. Who calls over them shows a film, sits still or shares a page.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_RANDOM_WAYS_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_RANDOM_WAYS_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <random>
#include <string>
#include <vector>

#include "tests/modules/video_coding/codecs/call_on_ways.h"

namespace OrvanRTC {

struct RandomWay {
  bool is_narrow = false;  // usually
  std::vector<Stretch> stretches;
  std::string text;  // what it is like, and what happens when
};

class RandomWayDrawer {
 public:
  // to: the user who has it.
  RandomWayDrawer(uint32_t way, uint32_t to) {
    std::seed_seq seed{way, to};
    random_.seed(seed);
  }

  RandomWay Draw(double length_s) {
    constexpr double kFreeKbps = 20000;
    constexpr double kQueuesMs[] = {100, 200, 300, 500, 1000};
    RandomWay way;
    Stretch usual;
    const double width = Between(0, 1);
    way.is_narrow = width >= 0.9;
    usual.kbps = way.is_narrow ? Between(45, 120) : width < 0.3 ? kFreeKbps : Between(120, 5000);
    usual.delay_ms = Between(5, 150);
    usual.queue_ms = kQueuesMs[random_() % std::size(kQueuesMs)];
    const double jitter = Between(0, 1);
    if (jitter < 0.45) {
      usual.jitter_ms = Between(10, 80);
      usual.keeps_order = jitter >= 0.2;
    }
    if (Chance(0.25)) usual.loss_percent = Between(0.5, 10);
    Note(&way, "%.0f kbit/s, %.0f ms, queue %.0f ms", usual.kbps, usual.delay_ms, usual.queue_ms);
    if (usual.jitter_ms > 0) {
      Note(&way, usual.keeps_order ? ", jitter %.0f ms" : ", jitter %.0f ms in disorder",
           usual.jitter_ms);
    }
    if (usual.loss_percent > 0) Note(&way, ", %.1f %% lost", usual.loss_percent);
    way.stretches.push_back(usual);
    for (double s = Between(3, 10); s < length_s; s += Between(3, 10)) {
      Stretch stretch = usual;
      stretch.from_s = s;
      Note(&way, "; %.1f s: ", s);
      s += Happen(&stretch, &usual, &way);
      way.stretches.push_back(stretch);
      usual.from_s = s;
      way.stretches.push_back(usual);
    }
    return way;
  }

 private:
  // Answers for how long, in s.
  double Happen(Stretch* stretch, Stretch* usual, RandomWay* way) {
    double lasts_s = Between(2, 12);
    switch (random_() % 8) {
      case 0:
        stretch->kbps *= Between(0.2, 0.8);
        Note(way, "%.1f s of %.0f kbit/s", lasts_s, stretch->kbps);
        break;
      case 1: {
        const double longer_ms = Between(20, 150);
        const bool for_good = Chance(0.5);
        stretch->delay_ms += longer_ms;
        if (for_good) usual->delay_ms += longer_ms;
        Note(way, for_good ? "%.0f ms longer for good" : "%.0f ms longer for %.1f s", longer_ms,
             lasts_s);
        break;
      }
      case 2:
        stretch->others_kbps = stretch->kbps * Between(0.2, 0.7);
        Note(way, "%.1f s with a flow of %.0f kbit/s", lasts_s, stretch->others_kbps);
        break;
      case 3:
        stretch->has_download = true;
        Note(way, "%.1f s with a download", lasts_s);
        break;
      case 4:
        lasts_s = Between(0.15, 1.2);
        stretch->stands_still = true;
        Note(way, "%.2f s pause", lasts_s);
        break;
      case 5:
        lasts_s = Between(0.5, 4);
        stretch->loss_percent = Between(15, 45);
        Note(way, "%.1f s with %.0f %% lost", lasts_s, stretch->loss_percent);
        break;
      case 6:
        lasts_s = Between(0.3, 5);
        stretch->loss_percent = 100;
        Note(way, "%.1f s of nothing", lasts_s);
        break;
      default:
        stretch->jitter_ms = Between(50, 250);
        stretch->keeps_order = true;
        Note(way, "%.1f s with jitter of %.0f ms", lasts_s, stretch->jitter_ms);
    }
    return lasts_s;
  }

  template <typename... Values>
  static void Note(RandomWay* way, const char* format, Values... values) {
    char text[100];
    snprintf(text, sizeof(text), format, values...);
    way->text += text;
  }
  bool Chance(double share) { return Even() < share; }
  // Even on a logarithmic scale; from 0 on an even one.
  double Between(double least, double most) {
    return least > 0 ? least * std::pow(most / least, Even()) : most * Even();
  }
  double Even() { return std::uniform_real_distribution<>(0, 1)(random_); }

  std::mt19937 random_;
};

// What one user saw and heard of another one.
struct WayFigures {
  double pictures = 0;  // a second
  double psnr = 0;      // of each, in dB
  double window = 0;    // dB: what stands there against what the other one's camera sees just then
  double still_s = 0;   // the longest time without a picture
  double voice_lost = 0;  // percent
  double voice_ms = 0;    // after which 95 % of what came was there
};

inline WayFigures FiguresOf(const Seen& seen, double length_s) {
  const Seen::Second sum = seen.Sum(0, length_s);
  WayFigures figures = {.pictures = sum.shown / length_s,
                        .psnr = sum.psnr / std::max(sum.shown, 1),
                        .window = sum.sharp / std::max(sum.looks, 1),
                        .still_s = seen.LongestStillS(0, length_s),
                        .voice_lost = 100.0 * sum.voice_lost / std::max(sum.voice, 1)};
  std::vector<double> late_ms = seen.voice_late_ms;
  if (late_ms.empty()) return figures;
  const auto at = late_ms.begin() + static_cast<ptrdiff_t>(late_ms.size() * 95 / 100);
  std::ranges::nth_element(late_ms, at);
  figures.voice_ms = *at;
  return figures;
}

// Small, so that many calls take little time.
constexpr int kRandomCallWidth = 416, kRandomCallHeight = 240;

constexpr Scene kScenes[] = {Scene::kFilm, Scene::kPerson, Scene::kPage};
inline size_t SceneOf(uint32_t way, uint32_t uid) { return (way + uid) % std::size(kScenes); }

// Each of the users has a way and a scene of his own.
inline void CallOnRandomWay(uint32_t way, VideoCodecType codec, uint32_t users, double length_s,
                            const std::function<void(CallOnWays&)>& judge) {
  CallOnWays call(codec, kRandomCallWidth, kRandomCallHeight);
  call.seed = way;
  for (uint32_t uid = 1; uid <= users; ++uid) {
    call.scenes[uid] = kScenes[SceneOf(way, uid)];
    call.Join(uid, RandomWayDrawer(way, uid).Draw(length_s).stretches);
  }
  call.RunUntil(length_s);
  judge(call);
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_RANDOM_WAYS_H_
