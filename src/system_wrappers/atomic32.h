// A counter that threads share.
#ifndef SYSTEM_WRAPPERS_ATOMIC32_H_
#define SYSTEM_WRAPPERS_ATOMIC32_H_

#include <atomic>
#include <cassert>
#include <cstdint>

namespace OrvanRTC {

// Each step is a single atomic operation, and its result belongs to that step alone: when two
// threads decrement from 2, exactly one gets 0. A separate Value() call may already see later
// changes by others.
class Atomic32 {
 public:
  explicit Atomic32(int32_t initial_value = 0) : value_(initial_value) { assert(Is32bitAligned()); }
  Atomic32(const Atomic32&) = delete;
  Atomic32& operator=(const Atomic32&) = delete;

  // Both return the new value.
  int32_t operator++() { return value_.fetch_add(1) + 1; }
  int32_t operator--() { return value_.fetch_sub(1) - 1; }
  int32_t Value() const { return value_.load(); }

 private:
  bool Is32bitAligned() const { return reinterpret_cast<uintptr_t>(&value_) % 4 == 0; }

  std::atomic<int32_t> value_;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_ATOMIC32_H_
