/*
 * Prints what a call yielded and lays out the speech that was played into it. Turns::Said builds a
 * user's whole microphone track from one sentence, and the same timetable of turns later tells
 * PrintHearing and PrintEchoAndNoise which stretches to measure. The comparisons therefore hold
 * only when the Turns and Claps used for playing are also used for judging. The other functions
 * turn finished counts into lines on standard output, most of them as rates over the seconds that
 * the caller passes.
 */
#include "call_report.h"

#include <cmath>
#include <cstdio>
#include <limits>
#include <string>

#include "call_figures.h"

namespace {

// Several payload types share a name, so this table runs from type to name and cannot be turned
// round. A type that is not listed, such as 0 when nothing was sent, gives "none".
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

// By the flashes that were seen and the clicks that were heard.
void PrintLipSync(const char* who, const Claps& claps, uint32_t talker, const Sound& heard,
                  const ShownVideo& shown) {
  // A click is looked for from the moment of its clap until this many seconds later.
  constexpr double kLongestDelay = 1.5;
  double behind = 0;
  int count = 0;
  for (int i = 0; i < kMostClaps; ++i) {
    // 0 marks a flash that was not seen. A clap counts only when both its flash and its click were
    // found, since one of them alone gives no difference.
    if (shown.flashes[i] == 0) continue;
    const double clap = claps.Time(talker, i);
    const double click = FindClick(heard, clap, clap + kLongestDelay);
    if (click < 0) continue;
    // Both are moments in the same sound's time. Clicks that come 40 ms and 60 ms after their
    // flashes give a mean of 50 ms.
    behind += click - static_cast<double>(shown.flashes[i]);
    ++count;
  }
  if (count > 0) {  // negative: the sound comes first
    printf("%s sound behind picture: %.0f ms\n", who, 1000 * behind / count);
  }
}

}  // namespace

// Starts from silence for the whole call and copies the sentence into this user's turns, so the
// track has the call's length whatever the sentence's length is.
Sound Turns::Said(int user, const Sound& sentence, const Claps& claps) const {
  Sound said{sentence.rate, std::vector<int16_t>(static_cast<size_t>(seconds * sentence.rate))};
  // Whole rounds that fit before the judged part. With begin 10, turns of 4 s and 2 users this is
  // 1, so user 1 starts at turn -2, which begins at 2.5 s. Rounding down keeps the first turn from
  // lying before the call.
  const int rounds_before = static_cast<int>(begin / (length * users));
  for (int turn = user - 1 - rounds_before * users; Begin(turn) < seconds; turn += users) {
    const size_t from = static_cast<size_t>(Begin(turn) * sentence.rate);
    // The shortest of three limits: the sentence itself, the room left in the track, and the turn
    // without its last half second, which stays free as the pause.
    const size_t count = std::min({sentence.samples.size(), said.samples.size() - from,
                                   static_cast<size_t>((length - 0.5) * sentence.rate)});
    std::copy_n(sentence.samples.begin(), count,
                said.samples.begin() + static_cast<ptrdiff_t>(from));
  }
  // Clicks come after the speech, so they are added to a track that is otherwise complete. A Claps
  // without users means that there are none.
  for (int i = 0; claps.users > 0 && claps.Time(static_cast<uint32_t>(user), i) < seconds; ++i) {
    AddClick(claps.Time(static_cast<uint32_t>(user), i), &said);
  }
  return said;
}

void PrintEngine(int user, const CallReport& report, double seconds, int packets_lost) {
  printf("user %d codec: %s\n", user, CodecName(report.payload_type));
  printf("user %d packets a second: %.1f\n", user, report.packets_sent / seconds);
  printf("user %d bytes a second: %.0f\n", user, report.bytes_sent / seconds);
  printf("user %d packets lost on the way here: %d\n", user, packets_lost);
  printf("user %d packets late: %d\n", user, report.packets_late);
  // A negative share means that no report was counted, so the line is left out rather than printed
  // as a perfect 0.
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
    // Without a picture there is no size, and a difference of zero would read as a perfect match.
    if (seen.pictures > 0) {
      printf("%s size: %dx%d\n", who, seen.width, seen.height);
      printf("%s PSNR: %.1f dB\n", who, Psnr(seen.difference));
      printf("%s sharpness: %.1f dB\n", who, Psnr(seen.enlarged_difference));
      printf("%s PSNR, worst picture: %.1f dB\n", who, Psnr(seen.greatest_difference));
    }
    // Pictures that were received and pictures that were shown are counted apart, so one group of
    // lines can be there without the other.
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

bool PrintHearing(const Turns& turns, int listener, int talker, const Sound& said,
                  const Sound& heard, const Claps& claps, const ShownVideo& shown) {
  if (!turns.IsHeard(talker - 1)) return true;  // the call was too short for this one
  // most stays -1 until a turn is understood, which is how the lines below tell whether there is
  // anything to print.
  int least = std::numeric_limits<int>::max(), most = -1, latest = 0, gap = 0;
  double said_level = 0, heard_level = 0;
  bool understood = true;
  for (int turn = talker - 1; turns.IsHeard(turn); turn += turns.users) {
    const double begin = turns.Begin(turn);
    // The pause is left out, and the last turn may be cut by the end of the call: with turns of 4
    // s, one that begins 2.5 s before the end is compared over 2 s.
    const double length = std::min(turns.length, turns.seconds - begin) - 0.5;
    const Hearing hearing = CompareSpeech(said, heard, begin, length);
    // One turn that is not understood makes the answer "no", but the figures of the others are
    // still gathered and printed.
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

void PrintEchoAndNoise(const Turns& turns, int user, const Sound& heard) {
  constexpr double kOthersEnd = 0.5;  // their last words may come late
  double echo = -100, noise = -100;
  // Takes the loudest stretch of the user's own turns. When no turn is long enough, -100 is
  // printed.
  for (int turn = user - 1; turns.IsHeard(turn); turn += turns.users) {
    const double begin = turns.Begin(turn) + kOthersEnd;
    // With turns of 4 s, one that begins at 0.5 s is measured from 1.0 s to 4.0 s, clear of the
    // speakers before and after.
    const double end = std::min(turns.Begin(turn + 1), turns.seconds) - 0.5;
    if (end <= begin) continue;
    echo = std::max(echo, SpeechLevel(heard, begin, end - begin));
    noise = std::max(noise, NoiseLevel(heard, begin, end - begin));
  }
  printf("user %d echo: %.0f dBFS\n", user, echo);
  printf("user %d noise: %.0f dBFS\n", user, noise);
}
