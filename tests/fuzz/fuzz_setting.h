// The settings of the fuzz programs, from the environment: FUZZ_PAYLOADS is the number of payloads,
// a short run by default; FUZZ_SEED is the beginning.
#ifndef TESTS_FUZZ_FUZZ_SETTING_H_
#define TESTS_FUZZ_FUZZ_SETTING_H_

#include <cstdint>
#include <cstdlib>

namespace OrvanRTC {

inline uint64_t FuzzSetting(const char* name, uint64_t otherwise) {
  const char* value = std::getenv(name);
  return value != nullptr ? std::strtoull(value, nullptr, 10) : otherwise;
}

}  // namespace OrvanRTC

#endif  // TESTS_FUZZ_FUZZ_SETTING_H_
