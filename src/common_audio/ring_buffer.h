// A queue of fixed capacity for elements of one size. It takes no lock.
#ifndef COMMON_AUDIO_RING_BUFFER_H_
#define COMMON_AUDIO_RING_BUFFER_H_

#include <cstddef>

namespace OrvanRTC {

struct RingBuffer;

// Null when a size is 0 or memory is short. Call RingBuffer_Init before the first use.
RingBuffer* RingBuffer_Create(size_t element_count, size_t element_size);
int RingBuffer_Init(RingBuffer* buffer);  // empties it and clears the storage
void RingBuffer_Free(RingBuffer* buffer);

// In elements.
size_t RingBuffer_AvailableRead(const RingBuffer* buffer);
size_t RingBuffer_AvailableWrite(const RingBuffer* buffer);

// Writes what fits and returns the number of elements written.
size_t RingBuffer_Write(RingBuffer* buffer, const void* data, size_t element_count);

// Takes up to element_count elements. Without data_ptr they are copied to data. With it, *data_ptr
// tells where they lie: inside the buffer when they are in one piece there (valid until the next
// write), else in data. data must always have room for all of them.
size_t RingBuffer_Read(RingBuffer* buffer, void** data_ptr, void* data, size_t element_count);

// Skips elements, or with a negative count takes back elements that were read already. Returns the
// number of elements moved, with its sign.
int RingBuffer_MoveReadPtr(RingBuffer* buffer, int element_count);

}  // namespace OrvanRTC

#endif  // COMMON_AUDIO_RING_BUFFER_H_
