/*
 * Turns texts such as 5:2:off into changes, keeps them in order of time and tells from them how a
 * user stands at a moment. Add looks a word up in kWords, or checks a setting against kSettings,
 * and stores either as a pair of what and value. StateAt replays a user's changes, and ValueAt and
 * Settled build on it; StaysOf walks through those of presence alone. They rely on the order that
 * Add keeps.
 */
#include "call_changes.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <ranges>
#include <utility>

namespace {

// Those that stand alone.
constexpr struct {
  std::string_view word, what, value;
} kWords[] = {
    {"leave", "presence", "off"},  {"join", "presence", "on"},    {"off", "source", "off"},
    {"on", "source", "camera"},    {"share", "source", "window"}, {"VP8", "codec", "VP8"},
    {"H264", "codec", "H264"},     {"own", "packets", "own"},     {"rtp", "packets", "rtp"},
    {"small", "windows", "small"}, {"large", "windows", "large"},
};

// Those that are followed by = and a value: one of these, or a number in the range.
constexpr struct {
  // With least above most, as in 0 and -1, no number is taken; with empty values nothing but a
  // number is.
  std::string_view what, values;
  int least, most;
} kSettings[] = {
    {"mic", "on still out", 0, -1}, {"speaker", "on still out", 0, -1},
    {"noise", "off", -60, -20},     {"echo", "off", 0, 1000},
    {"cap", "off", 10, 1000000},    {"fps", "", 1, 30},
    {"way", "on still", 0, -1},     {"rate", "off", 10, 1000000},
    {"loss", "", 0, 100},           {"jitter", "", 0, 10000},
    {"delay", "", 0, 10000},
};

// Empty when it is good.
std::string CheckValue(const std::string& what, const std::string& value) {
  const auto* const setting =
      std::ranges::find(kSettings, what, [](const auto& one) { return one.what; });
  if (setting == std::end(kSettings)) return "there is no " + what;
  for (const auto word : std::views::split(setting->values, ' ')) {
    if (!value.empty() && std::ranges::equal(word, value)) return "";
  }
  char* end = nullptr;
  const double number = strtod(value.c_str(), &end);
  // strtod reads an empty text as 0 and stops at its end, so without the first test loss= would
  // pass as 0. NaN fails both comparisons.
  if (!value.empty() && !*end && number >= setting->least && number <= setting->most) return "";
  std::string takes;
  if (!setting->values.empty()) takes = "one of: " + std::string(setting->values);
  if (setting->least <= setting->most) {
    takes += (takes.empty() ? "" : ", or ") + std::string("a number from ") +
             std::to_string(setting->least) + " to " + std::to_string(setting->most);
  }
  return what + " takes " + takes;
}

}  // namespace

double CallChange::Number() const { return atof(value.c_str()); }

std::string CallChanges::Add(const std::string& text) {
  CallChange change;
  char who[4] = "", what[16] = "";
  // The widths leave room for the final zero in who and what. The negated test refuses NaN along
  // with negative times.
  if (sscanf(text.c_str(), "%lf:%3[^:]:%15s", &change.seconds, who, what) != 3 ||
      !(change.seconds >= 0)) {
    return "it has the form SECONDS:USER:WHAT, such as 5:2:off";
  }
  const bool is_all = std::string_view(who) == "all";
  // Text that is no number becomes 0, and -1 becomes 4294967295, so both are refused below.
  change.user = static_cast<uint32_t>(atoi(who));
  if (!is_all && (change.user < 1 || change.user > users_)) {
    return std::string("there is no user ") + who + " in a call of " + std::to_string(users_);
  }
  const auto* const word =
      std::ranges::find(kWords, std::string_view(what), [](const auto& one) { return one.word; });
  if (word != std::end(kWords)) {
    change.what = word->what;
    change.value = word->value;
  } else {
    const std::string setting = what;
    const size_t end = std::min(setting.find('='), setting.size());
    change.what = setting.substr(0, end);
    change.value = setting.substr(std::min(end + 1, setting.size()));
    const std::string problem = CheckValue(change.what, change.value);
    if (!problem.empty()) return problem;
  }
  const uint32_t first = is_all ? 1 : change.user, last = is_all ? users_ : change.user;
  for (change.user = first; change.user <= last; ++change.user) {
    // Goes behind those of the same second, so that of two such changes the one given later wins.
    changes_.insert(std::ranges::upper_bound(changes_, change.seconds, {}, &CallChange::seconds),
                    change);
  }
  return "";
}

std::vector<CallChange> CallChanges::StateAt(double seconds, uint32_t user) const {
  std::vector<CallChange> state;
  for (const CallChange& change : changes_) {
    if (change.user != user || change.seconds > seconds) continue;
    // One entry remains for each what, the latest.
    std::erase_if(state, [&](const CallChange& other) { return other.what == change.what; });
    state.push_back(change);
  }
  return state;
}

std::string CallChanges::ValueAt(double seconds, uint32_t user, std::string_view what) const {
  for (const CallChange& change : StateAt(seconds, user)) {
    if (change.what == what) return change.value;
  }
  return "";
}

std::vector<Stay> CallChanges::StaysOf(uint32_t user, double call_seconds) const {
  std::vector<Stay> stays;
  Stay stay;
  bool is_there = true, is_first = true;
  // A leave at 5 and a join at 8 in a call of 20 seconds give two stays: 0 to 5, which leaves, and
  // 8 to 20, away from 5.
  for (const CallChange& change : changes_) {
    if (change.user != user || change.what != "presence") continue;
    const bool joins = change.value == "on";
    if (std::exchange(is_first, false) && joins) is_there = false;  // comes later
    // A second join or leave in a row changes nothing.
    if (joins == is_there) continue;
    is_there = joins;
    if (joins) {
      stay.from = change.seconds;
    } else {
      stay.until = change.seconds;
      stay.leaves = true;
      // Drops a stay without length, as when somebody leaves at 0.
      if (stay.until > stay.from) stays.push_back(stay);
      stay = {.away_from = change.seconds};
    }
  }
  stay.until = call_seconds;
  if (is_there) stays.push_back(stay);
  return stays;
}

CallChanges CallChanges::Settled() const {
  CallChanges settled(users_);
  for (uint32_t user = 1; user <= users_; ++user) {
    for (CallChange change : StateAt(std::numeric_limits<double>::infinity(), user)) {
      change.seconds = 0;
      // With all times at 0 the list remains in order, although it is filled user by user.
      settled.changes_.push_back(change);
    }
  }
  return settled;
}
