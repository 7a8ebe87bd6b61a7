// Windows-named calls that a test lets fail.
#ifndef PLATFORM_CALL_FAULTS_H_
#define PLATFORM_CALL_FAULTS_H_

#include <atomic>
#include <initializer_list>
#include <string_view>
#include <vector>

namespace OrvanRTC {

class CallFaults {
 public:
  CallFaults(std::initializer_list<std::string_view> names) : names_(names), left_(names_.size()) {}

  // The next calls of that name fail. -1: there is no such name.
  int Set(const char* name, int times) {
    if (!name || times < 0) return -1;
    for (size_t i = 0; i < names_.size(); ++i) {
      if (names_[i] != name) continue;
      left_[i] = times;
      return 0;
    }
    return -1;
  }

  void Clear() {
    for (auto& left : left_) left = 0;
  }

  // Opens each call that has a name here.
  bool Fails(std::string_view name) {
    for (size_t i = 0; i < names_.size(); ++i) {
      if (left_[i].load(std::memory_order_relaxed) <= 0 || names_[i] != name) continue;
      if (left_[i].fetch_sub(1) > 0) return true;
      ++left_[i];  // another thread took the last one
    }
    return false;
  }

 private:
  const std::vector<std::string_view> names_;
  std::vector<std::atomic<int>> left_;
};

}  // namespace OrvanRTC

#endif  // PLATFORM_CALL_FAULTS_H_
