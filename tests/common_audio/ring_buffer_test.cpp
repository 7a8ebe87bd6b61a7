/*
 * Tests the ring buffer, first by steps that force a wrap and then by a long random run beside a
 * standard queue. Writes and reads take as many elements as they can and return that count, which
 * the tests compare with the free room or the filling.
 */
#include "common_audio/ring_buffer.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <deque>
#include <random>
#include <vector>

namespace OrvanRTC {
namespace {

TEST(RingBuffer, WrapsAndCopies) {
  RingBuffer* buffer = RingBuffer_Create(4, sizeof(int16_t));
  ASSERT_EQ(0, RingBuffer_Init(buffer));
  const int16_t first[] = {1, 2, 3, 4, 5, 6}, second[] = {7, 8};
  int16_t out[4] = {};
  void* place = nullptr;
  EXPECT_EQ(4u, RingBuffer_Write(buffer, first, 6));
  // A full buffer has no room to step back into, so the move is cut to 0.
  EXPECT_EQ(0, RingBuffer_MoveReadPtr(buffer, -10));

  EXPECT_EQ(3u, RingBuffer_Read(buffer, &place, out, 3));
  EXPECT_NE(out, place);  // in one piece: nothing is copied
  EXPECT_EQ(3, static_cast<int16_t*>(place)[2]);
  EXPECT_EQ(0, out[0]);

  EXPECT_EQ(2u, RingBuffer_Write(buffer, second, 2));
  // The unread 4 is in the last slot and 7 and 8 are in the first two, so the read wraps and has
  // to be copied together.
  EXPECT_EQ(3u, RingBuffer_Read(buffer, &place, out, 3));
  EXPECT_EQ(out, place);
  EXPECT_EQ((std::vector<int16_t>{4, 7, 8}), std::vector<int16_t>(out, out + 3));
  // All is read by now, so the pointer can go back by the whole capacity and no further.
  EXPECT_EQ(-4, RingBuffer_MoveReadPtr(buffer, -10));
  EXPECT_EQ(4u, RingBuffer_AvailableRead(buffer));
  RingBuffer_Free(buffer);
}

TEST(RingBuffer, BehavesLikeAQueue) {
  RingBuffer* buffer = RingBuffer_Create(7, sizeof(int32_t));
  ASSERT_EQ(0, RingBuffer_Init(buffer));
  std::deque<int32_t> queue;
  std::mt19937 random(1);
  for (int32_t round = 0; round < 10000; ++round) {
    // 0 to 8 elements against a capacity of 7, so empty and oversized requests occur too.
    const size_t count = random() % 9;
    int32_t data[9];
    for (int32_t& value : data) value = round * 9 + static_cast<int32_t>(&value - data);
    const size_t written = RingBuffer_Write(buffer, data, count);
    ASSERT_EQ(std::min(count, 7 - queue.size()), written);
    queue.insert(queue.end(), data, data + written);

    const size_t wanted = random() % 9;
    const size_t read = RingBuffer_Read(buffer, nullptr, data, wanted);
    ASSERT_EQ(std::min(wanted, queue.size()), read);
    for (size_t i = 0; i < read; ++i, queue.pop_front()) ASSERT_EQ(queue.front(), data[i]);
    ASSERT_EQ(queue.size(), RingBuffer_AvailableRead(buffer));
    ASSERT_EQ(7 - queue.size(), RingBuffer_AvailableWrite(buffer));
  }
  RingBuffer_Free(buffer);
}

TEST(RingBuffer, RefusesSizesThatWrap) {
  EXPECT_EQ(nullptr, RingBuffer_Create(0, 4));
  EXPECT_EQ(nullptr, RingBuffer_Create(4, 0));
  // The byte count would wrap round to 4, a tiny allocation for a huge buffer.
  EXPECT_EQ(nullptr, RingBuffer_Create(SIZE_MAX / 4 + 2, 4));
}

}  // namespace
}  // namespace OrvanRTC
