/*
 * Plays a call by running an outside command and reads its printed lines into a map of figures,
 * then measures how far one such map falls behind another. A run that fails yields an empty map,
 * which LossesOf reports as a single loss instead of comparing nothing.
 */
#include "tests/stories/story.h"

#include <stdlib.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

namespace OrvanRTC {
namespace {

// What everybody sees and hears. A change by `step` is a clear one.
constexpr struct {
  const char* name;
  double step;
  bool more_is_better;
  double from = 0;       // below that nobody notices
  double excused = 1e9;  // above that a twin is no better than it should be
} kFigures[] = {
    {"pictures shown a second", 2, true},
    {"sharpness", 2, true},
    {"glass to glass", 150, false},
    {"longest standstill", 1000, false},
    {"mouth to ear, last turn", 150, false},
    {"longest gap", 150, false},
    {"echo", 6, false, -60},
    {"noise", 6, false, -60, -60},
};
// Weighs as much as ten clear steps, for what cannot be measured as a difference.
constexpr double kMissing = 10;

}  // namespace

CallFigures PlayCall(const std::string& options) {
  std::string folder = std::filesystem::temp_directory_path() / "story-XXXXXX";
  if (!mkdtemp(folder.data())) return {};
  const std::string sentence = folder + "/sentence.wav";
  const std::string command = WRITE_SENTENCE " " + sentence + " && " CALL " --in " + sentence +
                              " --out " + folder + " " + options;
  CallFigures figures;
  if (FILE* const output = popen(command.c_str(), "r")) {
    char line[300];
    while (fgets(line, sizeof(line), output)) {
      const std::string text = line;
      // The last ": " parts name from value, so a name may hold a colon itself. The 3 taken off
      // are the separator and the newline: "echo: -40\n" has 10 characters and its colon at 4,
      // which leaves 3 for "-40".
      const size_t colon = text.rfind(": ");
      if (colon != text.npos) {
        figures[text.substr(0, colon)] = text.substr(colon + 2, text.size() - colon - 3);
      }
    }
    // Figures already read are dropped when the command fails, so that half a call is never
    // judged.
    if (pclose(output) != 0) figures.clear();
  }
  std::filesystem::remove_all(folder);
  return figures;
}

std::vector<Loss> LossesOf(const CallFigures& story, const CallFigures& twin) {
  if (story.empty() || twin.empty()) {
    return {{kMissing, "figures", story.empty() ? "none" : "some", twin.empty() ? "none" : "some"}};
  }
  std::vector<Loss> losses;
  for (const auto& [name, was] : twin) {
    const auto found = story.find(name);
    const std::string is = found == story.end() ? "none" : found->second;
    if (name.ends_with("understood") && is != was) losses.push_back({kMissing, name, is, was});
    for (const auto& figure : kFigures) {
      if (!name.ends_with(figure.name)) continue;
      const auto number = [&](const std::string& text) {
        return std::max(atof(text.c_str()), figure.from);
      };
      if (found == story.end()) {
        if (figure.more_is_better) losses.push_back({kMissing, name, is, was});
        continue;
      }
      // Glass to glass of 300 against 150 gives 1. Noise of -48 gives 2 whatever the twin had,
      // since both its bounds are -60.
      const double change = (number(is) - std::min(number(was), figure.excused)) / figure.step;
      losses.push_back({figure.more_is_better ? -change : change, name, is, was});
    }
  }
  // Stable, so equal losses stay in the order of their names.
  std::ranges::stable_sort(losses, std::greater<>(), &Loss::by);
  return losses;
}

}  // namespace OrvanRTC
