/*
 * Turns the command line into CallOptions and what follows from them, and reports what is wrong
 * through Fail. ReadOptions comes first and holds back options about users until their number is
 * known. --change then goes straight into the changes, while loss, jitter and rate wait in ways
 * for ReadChanges, which needs the length of the call and turns them into changes as well.
 * ReadVideo and ReadProfile work from the options that have been read and fill results of their
 * own.
 */
#include "call_options.h"

#include <cjson/cJSON.h>
#include <getopt.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <type_traits>
#include <vector>

namespace {

constexpr int kMostUsers = kMostCallUsers, kMostSeconds = 3600;
constexpr int kUsualWidth = 640, kUsualHeight = 360;
constexpr int kMostVideoUsers = 4;  // by default: each more is a heavy load for one machine

// A number that fills the whole text and lies in the range.
template <typename Number>
bool ReadNumber(const char* option, const char* text, int least, int most, Number* number) {
  char* end = nullptr;
  const double value = strtod(text, &end);
  // When end equals text nothing was read; a rest after the number, as in 5x, is refused too. The
  // range is tested before the cast, which is undefined for a value that does not fit.
  if (end != text && !*end && value >= least && value <= most) {
    *number = static_cast<Number>(value);
    // For a whole number 2.5 becomes 2, which no longer equals 2.5 and is refused.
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
bool IsUser(const std::string& option, const std::string& text, size_t user, int users) {
  if (user >= 1 && user <= static_cast<size_t>(users)) return true;
  Fail("--" + option + " " + text + ": there is no user " + std::to_string(user) +
       " in a call of " + std::to_string(users));
  return false;
}

// A text such as 3:200 is for user 3 alone.
bool ReadWay(const std::string& option, const std::string& text, CallOptions* options) {
  uint32_t user = 0;
  int length = 0;
  // %n is reached after a colon alone, so length tells whether a user was named: 3:200 sets user
  // to 3 and length to 2, while 200 leaves length at 0 and goes to everybody, whatever user has
  // become.
  sscanf(text.c_str(), "%u:%n", &user, &length);
  if (length > 0 && !IsUser(option, text, user, options->users)) return false;
  const auto users = static_cast<uint32_t>(options->users);
  for (uint32_t i = length > 0 ? user : 1; i <= (length > 0 ? user : users); ++i) {
    // Replaces what an earlier option has set, so --loss 5 followed by --loss 3:20 gives 20 to
    // user 3 and 5 to the others.
    options->ways[{i, option}] = text.substr(static_cast<size_t>(length));
  }
  return true;
}

}  // namespace

// Returns 1 so that main can return it as exit status. A function that answers bool must return
// false itself, since 1 would mean success.
int Fail(const std::string& message) {
  fprintf(stderr, "call: %s\n", message.c_str());
  return 1;
}

bool ReadOptions(int argc, char** argv, CallOptions* options) {
  const option names[] = {
      {"in", 1, nullptr, 'i'},     {"seconds", 1, nullptr, 's'}, {"users", 1, nullptr, 'u'},
      {"codec", 1, nullptr, 'c'},  {"loss", 1, nullptr, 'w'},    {"jitter", 1, nullptr, 'w'},
      {"rate", 1, nullptr, 'w'},   {"change", 1, nullptr, 'g'},  {"profile", 1, nullptr, 'p'},
      {"trace", 1, nullptr, 't'},  {"out", 1, nullptr, 'o'},     {"video", 1, nullptr, 'v'},
      {"source", 1, nullptr, 'f'}, {"film", 1, nullptr, 'm'},    {"last", 1, nullptr, 'l'},
      {"twin", 0, nullptr, 'n'},   {nullptr, 0, nullptr, 0}};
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
      case 'l':
        good = ReadNumber(names[i].name, optarg, 1, kMostSeconds, &options->last);
        break;
      case 'n':
        options->is_twin = true;
        break;
      case 'u':
        good = ReadNumber(names[i].name, optarg, 2, kMostUsers, &options->users);
        break;
      case 'c':
        options->codec = optarg;
        break;
      case 'w':
      case 'g':
        of_users.emplace_back(names[i].name, optarg);
        break;
      case 'p':
        options->profile_file = optarg;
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
  // Made anew with the final number of users, because Add checks against it and spreads "all" over
  // it.
  options->changes = CallChanges(static_cast<uint32_t>(options->users));
  for (const auto& [name, text] : of_users) {
    if (!good) break;
    if (name != std::string("change")) {
      good = ReadWay(name, text, options);
      continue;
    }
    const std::string problem = options->changes.Add(text);
    good = problem.empty();
    if (!good) Fail(std::string("--change ") + text + ": " + problem);
  }
  return good;
}

bool ReadChanges(double seconds, CallOptions* options) {
  for (const auto& [way, list] : options->ways) {
    const auto& [user, option] = way;
    const std::vector<std::string> values = SplitList(list);
    for (size_t i = 0; i < std::max<size_t>(values.size(), 1); ++i) {
      // --rate 100,50 in a call of 60 seconds gives 100 from 0 and 50 from 30. For an empty list
      // this is 0 / 0, but then 0 is used instead, and Add refuses the empty value with a message.
      const double from = seconds * static_cast<double>(i) / static_cast<double>(values.size());
      const std::string problem = options->changes.Add(std::to_string(values.empty() ? 0 : from) +
                                                       ":" + std::to_string(user) + ":" + option +
                                                       "=" + (values.empty() ? "" : values[i]));
      if (problem.empty()) continue;
      Fail("--" + option + " " + list + ": " + problem);
      return false;
    }
  }
  if (options->changes.Last() < seconds) return true;
  Fail("a --change comes after the end of the call, which lasts " +
       std::to_string(static_cast<int>(seconds)) + " seconds; see --seconds");
  return false;
}

bool ReadVideo(const CallOptions& options, const Film& film, VideoSettings* settings) {
  VideoSettings& video = *settings;
  // Keeps a pointer, so film must outlive settings.
  video.film = &film;
  video.users = options.users;
  if (options.video.empty()) {
    video.width = options.users <= kMostVideoUsers ? kUsualWidth : 0;
    video.height = kUsualHeight;
  } else if (options.video != "off") {
    char rest;
    // rest catches text after the size: 640x360p fills three values instead of two and is refused.
    if (sscanf(options.video.c_str(), "%dx%d%c", &video.width, &video.height, &rest) != 2 ||
        std::min(video.width, video.height) < 32 || std::max(video.width, video.height) > 4096 ||
        video.width % 2 != 0 || video.height % 2 != 0) {
      Fail("--video takes a size with even sides such as 640x360, or off");
      return false;
    }
  }
  if (video.width == 0 && !(options.source.empty() && options.film.empty())) {
    Fail("--source and --film are about pictures, and nobody sends any; see --video");
    return false;
  }
  const std::vector<std::string> sources = SplitList(options.source);
  // The length of the list serves as the number of its last user, so three sources in a call of
  // two are refused.
  if (!sources.empty() && !IsUser("source", options.source, sources.size(), options.users)) {
    return false;
  }
  for (size_t i = 0; i < static_cast<size_t>(options.users); ++i) {
    if (!sources.empty()) {
      // The last source goes for all users after it: screen,camera with four users gives one
      // screen and three cameras.
      const std::string& source = sources[std::min(i, sources.size() - 1)];
      if (source != "camera" && source != "screen") {
        Fail("--source takes camera or screen, or a list such as screen,camera");
        return false;
      }
      // Bit 0 is user 1; the shift needs the number of users to stay within the 32 bits of 1u.
      if (source == "screen") video.screens |= 1u << i;
    }
  }
  return true;
}

bool ReadProfile(const CallOptions& options, std::string* profile) {
  *profile = "{}";
  if (options.profile_file.empty()) {
    if (options.codec.empty()) return true;
    // Only application mode 1 leaves the codec to the host.
    *profile = R"({"audioEngine": {"applicationMode": 1, "codec": ")" + options.codec + "\"}}";
    return true;
  }
  if (!options.codec.empty()) {
    Fail("a profile names its codec itself; leave --codec out");
    return false;
  }
  std::ostringstream text;
  // A file that cannot be opened leaves the text empty, which is no JSON object, so it ends in the
  // same message as a malformed one.
  text << std::ifstream(options.profile_file).rdbuf();
  cJSON* const document = cJSON_Parse(text.str().c_str());
  const bool is_object = cJSON_IsObject(document);
  // The tree served as a check alone; the profile is handed on as the text of the file.
  cJSON_Delete(document);
  *profile = text.str();
  if (!is_object) Fail(options.profile_file + " is no file with a JSON object");
  return is_object;
}
