// Takes the place of the program's allocator, so that each request for memory can be refused in its
// turn. For one source file of a test that is a program of its own.
#ifndef TESTS_SHORT_MEMORY_H_
#define TESTS_SHORT_MEMORY_H_

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <new>

#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {

class ShortMemory {
 public:
  // The next request after so many.
  static void RefuseAfter(int count) {
    refused_ = false;
    granted_ = count;
  }
  // Answers whether one was refused.
  static bool End() {
    granted_ = -1;
    return refused_;
  }

  static void* Request(size_t alignment, size_t size) {
    if (granted_ >= 0 && granted_-- == 0) {
      refused_ = true;
      return nullptr;
    }
    alignment = std::max(alignment, alignof(std::max_align_t));
    return std::aligned_alloc(alignment, (size + alignment) / alignment * alignment);
  }

 private:
  static inline std::atomic<int> granted_ = -1;  // requests until one is refused; -1: none is
  static inline std::atomic<bool> refused_ = false;
};

void* AlignedMalloc(size_t size, size_t alignment) { return ShortMemory::Request(alignment, size); }
void* AlignedCalloc(size_t size, size_t alignment) {
  void* const memory = ShortMemory::Request(alignment, size);
  return memory ? std::memset(memory, 0, size) : nullptr;
}
void aligned_free(void* memory) { std::free(memory); }

}  // namespace OrvanRTC

void* operator new(size_t size) {
  void* const memory = OrvanRTC::ShortMemory::Request(1, size);
  return memory ? memory : throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return OrvanRTC::ShortMemory::Request(1, size);
}
void* operator new[](size_t size) { return operator new(size); }
void* operator new[](size_t size, const std::nothrow_t& nothrow) noexcept {
  return operator new(size, nothrow);
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory, size_t) noexcept { std::free(memory); }

#endif  // TESTS_SHORT_MEMORY_H_
