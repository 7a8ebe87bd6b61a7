#include "system_wrappers/aligned_malloc.h"

#include <cstdint>
#include <cstdlib>

namespace OrvanRTC {
namespace {

void* Allocate(size_t size, size_t alignment, bool zeroed) {
  if (size == 0 || alignment == 0 || (alignment & (alignment - 1)) != 0) return nullptr;
  // The word before the returned address holds the block's own address.
  const size_t extra = sizeof(void*) + alignment - 1;
  if (size > SIZE_MAX - extra) return nullptr;
  void* const block = zeroed ? std::calloc(1, size + extra) : std::malloc(size + extra);
  if (!block) return nullptr;
  const uintptr_t first = reinterpret_cast<uintptr_t>(block) + sizeof(void*);
  const uintptr_t aligned = (first + alignment - 1) & ~(uintptr_t{alignment} - 1);
  __builtin_memcpy(reinterpret_cast<char*>(aligned) - sizeof(void*), &block, sizeof(void*));
  return reinterpret_cast<void*>(aligned);
}

}  // namespace

void* AlignedMalloc(size_t size, size_t alignment) { return Allocate(size, alignment, false); }

void* AlignedCalloc(size_t size, size_t alignment) { return Allocate(size, alignment, true); }

void aligned_free(void* memory) {
  if (!memory) return;
  void* block;
  __builtin_memcpy(&block, static_cast<char*>(memory) - sizeof(void*), sizeof(void*));
  std::free(block);
}

}  // namespace OrvanRTC
