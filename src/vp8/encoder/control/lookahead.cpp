/*
 * Source pictures are copied into a ring of entries that are allocated once, and handed out in the
 * order they came. Push moves write_index and pop moves read_index, while size tells whether one
 * waits.
 */
#include "vp8/encoder/control/lookahead.h"

#include <new>

namespace OrvanRTC {

vp8_lookahead* vp8_lookahead_init(int width, int height) {
  auto* const queue = new (std::nothrow) vp8_lookahead();
  if (!queue) return nullptr;
  for (vp8_lookahead_entry& entry : queue->entries) {
    // Zero means success. After a failure destroy also runs over the entries not reached yet,
    // which are still zeroed.
    if (vp8_yv12_alloc_frame_buffer(&entry.img, width, height, kVp8BorderInPixels) == 0) continue;
    vp8_lookahead_destroy(queue);
    return nullptr;
  }
  return queue;
}

void vp8_lookahead_destroy(vp8_lookahead* queue) {
  if (!queue) return;
  for (vp8_lookahead_entry& entry : queue->entries) vp8_yv12_de_alloc_frame_buffer(&entry.img);
  delete queue;
}

int vp8_lookahead_push(vp8_lookahead* queue, const yv12_buffer_config* source, int64_t ts_start,
                       int64_t ts_end, uint32_t flags) {
  // With two entries, 1 + 2 > 2: a push is refused while one waits, so it never writes over the
  // entry popped last.
  if (queue->size + 2 > vp8_lookahead::kEntries) return 1;
  vp8_lookahead_entry& entry = queue->entries[queue->write_index];
  queue->write_index = (queue->write_index + 1) % vp8_lookahead::kEntries;
  ++queue->size;
  vp8_copy_and_extend_frame(source, &entry.img);
  entry.ts_start = ts_start;
  entry.ts_end = ts_end;
  entry.flags = flags;
  return 0;
}

vp8_lookahead_entry* vp8_lookahead_pop(vp8_lookahead* queue) {
  if (queue->size == 0) return nullptr;
  vp8_lookahead_entry& entry = queue->entries[queue->read_index];
  queue->read_index = (queue->read_index + 1) % vp8_lookahead::kEntries;
  --queue->size;
  return &entry;
}

}  // namespace OrvanRTC
