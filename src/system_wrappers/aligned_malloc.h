// Heap blocks at addresses that are multiples of a power of two.
#ifndef SYSTEM_WRAPPERS_ALIGNED_MALLOC_H_
#define SYSTEM_WRAPPERS_ALIGNED_MALLOC_H_

#include <cstddef>

namespace OrvanRTC {

// Null for a size of 0, an alignment that is no power of two, or when memory is short.
void* AlignedMalloc(size_t size, size_t alignment);
// The same, zeroed. Large blocks come so from the system and cost nothing until they are touched.
void* AlignedCalloc(size_t size, size_t alignment);
void aligned_free(void* memory);

// std::unique_ptr<float[], AlignedFree> owner(static_cast<float*>(AlignedMalloc(bytes, 16)));
struct AlignedFree {
  void operator()(void* memory) const { aligned_free(memory); }
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_ALIGNED_MALLOC_H_
