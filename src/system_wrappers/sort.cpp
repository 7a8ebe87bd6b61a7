#include "system_wrappers/sort.h"

#include <algorithm>
#include <boost/sort/spreadsort/spreadsort.hpp>
#include <cmath>

namespace OrvanRTC {
namespace {

template <typename Element>
void SortIntegers(void* data, uint32_t count) {
  auto* first = static_cast<Element*>(data);
  boost::sort::spreadsort::integer_sort(first, first + count);
}

// The library's sort overflows when 32-bit values lie more than half their range apart; with the
// sign bit turned round they sort as unsigned ones.
void SortInt32(void* data, uint32_t count) {
  auto* first = static_cast<uint32_t*>(data);
  for (uint32_t i = 0; i < count; ++i) first[i] ^= 0x80000000u;
  SortIntegers<uint32_t>(data, count);
  for (uint32_t i = 0; i < count; ++i) first[i] ^= 0x80000000u;
}

template <typename Element>
void SortByComparison(void* data, uint32_t count) {
  auto* first = static_cast<Element*>(data);
  std::sort(first, first + count);
}

// Without an order for "not a number" std::sort may run out of the array; they go to the end.
template <typename Element>
void SortFloats(void* data, uint32_t count) {
  auto* first = static_cast<Element*>(data);
  std::sort(first, std::partition(first, first + count, [](Element e) { return !std::isnan(e); }));
}

}  // namespace

int32_t Sort(void* data, uint32_t count, int type) {
  if (!data) return -1;
  switch (type) {
    case kSortInt8:
      SortIntegers<int8_t>(data, count);
      break;
    case kSortUint8:
      SortIntegers<uint8_t>(data, count);
      break;
    case kSortInt16:
      SortIntegers<int16_t>(data, count);
      break;
    case kSortUint16:
      SortIntegers<uint16_t>(data, count);
      break;
    case kSortInt32:
      SortInt32(data, count);
      break;
    case kSortUint32:
      SortIntegers<uint32_t>(data, count);
      break;
    case kSortInt64:
      SortByComparison<int64_t>(data, count);
      break;
    case kSortUint64:
      SortByComparison<uint64_t>(data, count);
      break;
    case kSortFloat32:
      SortFloats<float>(data, count);
      break;
    case kSortFloat64:
      SortFloats<double>(data, count);
      break;
    default:
      break;
  }
  return 0;
}

}  // namespace OrvanRTC
