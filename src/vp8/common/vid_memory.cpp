/*
 * Hands requests to the aligned allocator, whose size comes before the alignment, and refuses a
 * count times size that would overflow size_t.
 */
#include "vp8/common/vid_memory.h"

#include <cstdint>

#include "system_wrappers/aligned_malloc.h"

namespace OrvanRTC {

void* vid_calloc(size_t count, size_t size) {
  if (size != 0 && count > SIZE_MAX / size) return nullptr;
  return vid_memalign_zeroed(8, count * size);
}

void* vid_memalign(size_t align, size_t size) { return AlignedMalloc(size, align); }

void* vid_memalign_zeroed(size_t align, size_t size) { return AlignedCalloc(size, align); }

void vid_free(void* memory) { aligned_free(memory); }

}  // namespace OrvanRTC
