// Memory of the video codecs: aligned blocks, null when there is none.
#ifndef VP8_COMMON_VID_MEMORY_H_
#define VP8_COMMON_VID_MEMORY_H_

#include <cstddef>

namespace OrvanRTC {

void* vid_calloc(size_t count, size_t size);           // zeroed, aligned to 8
void* vid_memalign(size_t align, size_t size);         // `align` is a power of two
void* vid_memalign_zeroed(size_t align, size_t size);  // large blocks cost nothing until touched
void vid_free(void* memory);

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VID_MEMORY_H_
