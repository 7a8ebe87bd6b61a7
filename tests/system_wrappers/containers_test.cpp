// Lists, sorting, aligned memory and the processor queries.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <limits>
#include <random>
#include <vector>

#include "system_wrappers/aligned_malloc.h"
#include "system_wrappers/cpu_info.h"
#include "system_wrappers/list_wrapper.h"
#include "system_wrappers/sort.h"

namespace OrvanRTC {
namespace {

// Powers of two from 1 to 4096 must be honoured. A size of 0, an alignment of 0 and one that is no
// power of two, such as 24, are answered with null.
TEST(AlignedMallocTest, AlignsOrRefuses) {
  for (size_t alignment = 1; alignment <= 4096; alignment *= 2) {
    auto* block = static_cast<uint8_t*>(AlignedMalloc(100, alignment));
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
    // Overwrites the whole block, so that bookkeeping kept within these 100 bytes would be ruined
    // before aligned_free needs it.
    std::fill(block, block + 100, uint8_t{0xFF});
    aligned_free(block);
  }
  EXPECT_EQ(AlignedMalloc(0, 16), nullptr);
  EXPECT_EQ(AlignedMalloc(100, 0), nullptr);
  EXPECT_EQ(AlignedMalloc(100, 24), nullptr);
  // Adding 16 to this size wraps round to 7, so a sum made without a check would ask for a tiny
  // block.
  EXPECT_EQ(AlignedMalloc(SIZE_MAX - 8, 16), nullptr);
  aligned_free(nullptr);
}

TEST(ListTest, LinksFromBothEnds) {
  ListWrapper list;
  int values[4];
  EXPECT_TRUE(list.Empty());
  list.PushFront(&values[1]);
  list.PushBack(&values[2]);
  list.PushFront(&values[0]);
  list.PushBack(&values[3]);
  // The pushes have made the order 0, 1, 2, 3; the second item goes.
  EXPECT_EQ(list.Erase(list.Next(list.First())), 0);
  EXPECT_EQ(list.Erase(nullptr), -1);
  EXPECT_EQ(list.GetSize(), 3u);
  std::vector<void*> found;
  for (ListItem* item = list.First(); item; item = list.Next(item))
    found.push_back(item->GetItem());
  EXPECT_EQ(found, (std::vector<void*>{&values[0], &values[2], &values[3]}));
}

// Compares Sort with std::sort on 5000 values. The fixed seed repeats the same values at each run,
// and the narrow types get many duplicates.
template <typename Element>
void ExpectSorts(SortType type) {
  std::mt19937_64 random(1);
  std::vector<Element> elements(5000);
  for (Element& element : elements) element = static_cast<Element>(random());
  // For floating types min() would be the smallest positive number, hence lowest().
  elements[0] = std::numeric_limits<Element>::lowest();
  elements[1] = std::numeric_limits<Element>::max();
  std::vector<Element> expected = elements;
  std::sort(expected.begin(), expected.end());
  EXPECT_EQ(Sort(elements.data(), 5000, type), 0);
  EXPECT_EQ(elements, expected) << type;
}

TEST(SortTest, SortsEveryType) {
  ExpectSorts<int8_t>(kSortInt8);
  ExpectSorts<uint8_t>(kSortUint8);
  ExpectSorts<int16_t>(kSortInt16);
  ExpectSorts<uint16_t>(kSortUint16);
  ExpectSorts<int32_t>(kSortInt32);
  ExpectSorts<uint32_t>(kSortUint32);
  ExpectSorts<int64_t>(kSortInt64);
  ExpectSorts<uint64_t>(kSortUint64);
  ExpectSorts<float>(kSortFloat32);
  ExpectSorts<double>(kSortFloat64);

  int16_t unsorted[] = {3, -1};
  // Type 10 is no error, but the array stays as it was.
  EXPECT_EQ(Sort(unsorted, 2, 10), 0);
  EXPECT_EQ(unsorted[0], 3);
  EXPECT_EQ(Sort(nullptr, 2, kSortInt8), -1);
}

TEST(CpuInfoTest, KnowsTheProcessor) {
  EXPECT_GE(CpuInfo::NumberOfCores(), 1u);
  // One side may be any non-zero number and the other a bit of a mask, so both are reduced to yes
  // or no.
  EXPECT_EQ(CpuInfo::HasFeature(kFeatureSse2) != 0, (CpuInfo::Features() & kCpuSse2) != 0);
  EXPECT_EQ(CpuInfo::HasFeature(2), 0);
}

}  // namespace
}  // namespace OrvanRTC
