/*
 * Keeps elements in a circular byte array, with one position for reading and one for writing.
 * Write and Read limit the request to what is free or readable and split a copy that crosses the
 * end of the storage. Read takes its elements by way of RingBuffer_MoveReadPtr, which can also
 * step back. Both sides change writer_wrapped, so callers on different threads must serialize
 * their calls.
 */
#include "common_audio/ring_buffer.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>

namespace OrvanRTC {

// Positions are below the capacity. They are equal in an empty and in a full buffer; writer_wrapped
// tells the two apart: the writer has begun the next lap and the reader has not.
struct RingBuffer {
  size_t read_position = 0;
  size_t write_position = 0;
  size_t capacity = 0;
  size_t element_size = 0;  // bytes
  bool writer_wrapped = false;
  std::unique_ptr<uint8_t[]> storage;

  uint8_t* At(size_t position) const { return storage.get() + position * element_size; }
};

RingBuffer* RingBuffer_Create(size_t element_count, size_t element_size) {
  // Dividing avoids an overflow in the product of the sizes. The halved limit also lets the
  // capacity fit the signed arithmetic in RingBuffer_MoveReadPtr.
  if (element_count == 0 || element_size == 0 || element_count > SIZE_MAX / 2 / element_size) {
    return nullptr;
  }
  std::unique_ptr<RingBuffer> buffer(new (std::nothrow) RingBuffer);
  if (!buffer) return nullptr;
  buffer->storage.reset(new (std::nothrow) uint8_t[element_count * element_size]);
  if (!buffer->storage) return nullptr;
  buffer->capacity = element_count;
  buffer->element_size = element_size;
  return buffer.release();
}

int RingBuffer_Init(RingBuffer* buffer) {
  if (buffer == nullptr) return -1;
  buffer->read_position = 0;
  buffer->write_position = 0;
  buffer->writer_wrapped = false;
  std::memset(buffer->storage.get(), 0, buffer->capacity * buffer->element_size);
  return 0;
}

void RingBuffer_Free(RingBuffer* buffer) { delete buffer; }

size_t RingBuffer_AvailableRead(const RingBuffer* buffer) {
  if (buffer == nullptr) return 0;
  // With capacity 8, writer at 2 and reader at 6, a wrapped writer gives 8 + 2 - 6 = 4 readable
  // elements.
  return (buffer->writer_wrapped ? buffer->capacity : 0) + buffer->write_position -
         buffer->read_position;
}

size_t RingBuffer_AvailableWrite(const RingBuffer* buffer) {
  return buffer == nullptr ? 0 : buffer->capacity - RingBuffer_AvailableRead(buffer);
}

size_t RingBuffer_Write(RingBuffer* buffer, const void* data, size_t element_count) {
  if (buffer == nullptr || data == nullptr) return 0;
  const size_t count = std::min(element_count, RingBuffer_AvailableWrite(buffer));
  // With capacity 8, position 6 and 5 elements to write, 2 go at the end and 3 at the start; the
  // position then becomes 11 - 8 = 3.
  const size_t before_end = std::min(count, buffer->capacity - buffer->write_position);
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  std::memcpy(buffer->At(buffer->write_position), bytes, before_end * buffer->element_size);
  std::memcpy(buffer->At(0), bytes + before_end * buffer->element_size,
              (count - before_end) * buffer->element_size);
  buffer->write_position += count;
  // Reaching the end exactly counts as wrapping too. One subtraction is enough, as count is at
  // most the capacity.
  if (buffer->write_position >= buffer->capacity) {
    buffer->write_position -= buffer->capacity;
    buffer->writer_wrapped = true;
  }
  return count;
}

size_t RingBuffer_Read(RingBuffer* buffer, void** data_ptr, void* data, size_t element_count) {
  if (buffer == nullptr || data == nullptr) return 0;
  const size_t count = std::min(element_count, RingBuffer_AvailableRead(buffer));
  const size_t before_end = std::min(count, buffer->capacity - buffer->read_position);
  // A read of 0 elements also takes this branch. When the function returns early on a null
  // argument, *data_ptr is left as it was.
  if (data_ptr != nullptr && before_end == count) {
    *data_ptr = buffer->At(buffer->read_position);
  } else {
    uint8_t* bytes = static_cast<uint8_t*>(data);
    std::memcpy(bytes, buffer->At(buffer->read_position), before_end * buffer->element_size);
    std::memcpy(bytes + before_end * buffer->element_size, buffer->At(0),
                (count - before_end) * buffer->element_size);
    if (data_ptr != nullptr) *data_ptr = data;
  }
  // This frees the room at once, though *data_ptr may still point there; that is why the next
  // write can overwrite it.
  RingBuffer_MoveReadPtr(buffer, static_cast<int>(count));
  return count;
}

int RingBuffer_MoveReadPtr(RingBuffer* buffer, int element_count) {
  if (buffer == nullptr) return 0;
  // Stepping back is limited by the free room, because those elements become readable again. With
  // capacity 8, reader at 1 and writer at 5, moving by -3 puts the reader at 6 with the writer
  // wrapped, so 7 are readable.
  const int64_t moved =
      std::clamp<int64_t>(element_count, -static_cast<int64_t>(RingBuffer_AvailableWrite(buffer)),
                          static_cast<int64_t>(RingBuffer_AvailableRead(buffer)));
  const int64_t capacity = static_cast<int64_t>(buffer->capacity);
  int64_t position = static_cast<int64_t>(buffer->read_position) + moved;
  if (position >= capacity) {
    position -= capacity;
    buffer->writer_wrapped = false;
  } else if (position < 0) {
    position += capacity;
    buffer->writer_wrapped = true;
  }
  buffer->read_position = static_cast<size_t>(position);
  return static_cast<int>(moved);
}

}  // namespace OrvanRTC
