// A story is a call in which things happen: the options of ./run call. It is judged beside its
// twin, a call that begins as the other one ends; what is worse than there the engine never got
// over.
#ifndef TESTS_STORIES_STORY_H_
#define TESTS_STORIES_STORY_H_

#include <map>
#include <string>
#include <vector>

namespace OrvanRTC {

using CallFigures = std::map<std::string, std::string>;  // as the call prints them

// On the virtual clock. None where the call failed, which has then said why.
CallFigures PlayCall(const std::string& options);

struct Loss {
  double by;  // 1: anybody would notice
  std::string figure;
  std::string is, was;  // in the story, in its twin
};

// The greatest first. Without the figures of one of them that is the only one.
std::vector<Loss> LossesOf(const CallFigures& story, const CallFigures& twin);

}  // namespace OrvanRTC

#endif  // TESTS_STORIES_STORY_H_
