// Where source pictures wait to be coded.
#ifndef VP8_ENCODER_CONTROL_LOOKAHEAD_H_
#define VP8_ENCODER_CONTROL_LOOKAHEAD_H_

#include <cstdint>

#include "vp8/common/yv12_buffer.h"

namespace OrvanRTC {

struct vp8_lookahead_entry {
  yv12_buffer_config img;
  int64_t ts_start, ts_end;
  uint32_t flags;
};

// One picture may wait, while the other entry holds the one before it.
struct vp8_lookahead {
  static constexpr uint32_t kEntries = 2;
  uint32_t size = 0;
  uint32_t read_index = 0, write_index = 0;
  vp8_lookahead_entry entries[kEntries] = {};
};

// Null when there is no memory.
vp8_lookahead* vp8_lookahead_init(int width, int height);
void vp8_lookahead_destroy(vp8_lookahead* queue);

// Copies the picture. 1 when the queue is full.
int vp8_lookahead_push(vp8_lookahead* queue, const yv12_buffer_config* source, int64_t ts_start,
                       int64_t ts_end, uint32_t flags);
// Null when the queue is empty. The entry stays until the next but one is pushed.
vp8_lookahead_entry* vp8_lookahead_pop(vp8_lookahead* queue);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_CONTROL_LOOKAHEAD_H_
