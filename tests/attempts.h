// For tests of what has to happen in time that also run in real time: under the thread sanitizer,
// or because they need the system's own clocks. A machine that is busy otherwise may spoil them
// there.
#ifndef TESTS_ATTEMPTS_H_
#define TESTS_ATTEMPTS_H_

namespace OrvanRTC {

#ifdef VIRTUAL_TIME
constexpr bool kIsRealTime = false;
#else
constexpr bool kIsRealTime = true;
#endif

// Whether an attempt succeeds: in real time one of several, as a fault spoils all of them.
template <typename Attempt>
bool SucceedsOnce(Attempt attempt, int attempts = 10) {
  for (int i = 0; i < (kIsRealTime ? attempts : 1); ++i) {
    if (attempt()) return true;
  }
  return false;
}

}  // namespace OrvanRTC

#endif  // TESTS_ATTEMPTS_H_
