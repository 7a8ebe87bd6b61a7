#include "system_wrappers/aligned_malloc.h"

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

namespace OrvanRTC {
namespace {

#if defined(__SANITIZE_ADDRESS__)
constexpr size_t kOwnMapping = SIZE_MAX;  // the sanitizer watches the heap only
#else
// Pictures and frame stores. The heap would keep them for each thread that ever had one.
constexpr size_t kOwnMapping = 256 << 10;
#endif

// Lies before the returned address.
struct Block {
  void* begin;
  size_t mapped;  // bytes; 0: it is the heap's
};

void* Allocate(size_t size, size_t alignment, bool zeroed) {
  if (size == 0 || alignment == 0 || (alignment & (alignment - 1)) != 0) return nullptr;
  const size_t extra = sizeof(Block) + alignment - 1;
  if (size > SIZE_MAX - extra) return nullptr;
  Block block = {nullptr, size + extra >= kOwnMapping ? size + extra : 0};
  if (block.mapped > 0) {
    block.begin =
        mmap(nullptr, block.mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (block.begin == MAP_FAILED) return nullptr;
  } else {
    block.begin = zeroed ? std::calloc(1, size + extra) : std::malloc(size + extra);
    if (!block.begin) return nullptr;
  }
  const uintptr_t first = reinterpret_cast<uintptr_t>(block.begin) + sizeof(Block);
  const uintptr_t aligned = (first + alignment - 1) & ~(uintptr_t{alignment} - 1);
  __builtin_memcpy(reinterpret_cast<char*>(aligned) - sizeof(Block), &block, sizeof(Block));
  return reinterpret_cast<void*>(aligned);
}

}  // namespace

void* AlignedMalloc(size_t size, size_t alignment) { return Allocate(size, alignment, false); }

void* AlignedCalloc(size_t size, size_t alignment) { return Allocate(size, alignment, true); }

void aligned_free(void* memory) {
  if (!memory) return;
  Block block;
  __builtin_memcpy(&block, static_cast<char*>(memory) - sizeof(Block), sizeof(Block));
  if (block.mapped > 0) {
    munmap(block.begin, block.mapped);
  } else {
    std::free(block.begin);
  }
}

}  // namespace OrvanRTC
