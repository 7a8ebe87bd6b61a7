// For tests of what has to happen in time, which a machine that is busy otherwise may spoil.
#ifndef TESTS_ATTEMPTS_H_
#define TESTS_ATTEMPTS_H_

#include <cstdio>
#include <set>
#include <string>

namespace OrvanRTC {

// Whether one of several attempts succeeds; a fault spoils all of them.
template <typename Attempt>
bool SucceedsOnce(Attempt attempt, int attempts = 10) {
  for (int i = 0; i < attempts; ++i) {
    if (attempt()) return true;
  }
  return false;
}

// What is wrong in every one of several attempts, of which each answers all that it found; ends as
// soon as there is nothing left.
template <typename Attempt>
std::set<std::string> AlwaysWrong(Attempt attempt, int attempts = 5) {
  std::set<std::string> always;
  for (int i = 0; i < attempts; ++i) {
    const std::set<std::string> wrong = attempt();
    if (i == 0) always = wrong;
    std::erase_if(always, [&](const std::string& one) { return !wrong.contains(one); });
    if (always.empty()) break;
    for (const std::string& one : wrong) std::printf("not as it should be: %s\n", one.c_str());
  }
  return always;
}

}  // namespace OrvanRTC

#endif  // TESTS_ATTEMPTS_H_
