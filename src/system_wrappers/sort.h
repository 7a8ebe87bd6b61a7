// Sorts arrays whose element type is known only at run time.
#ifndef SYSTEM_WRAPPERS_SORT_H_
#define SYSTEM_WRAPPERS_SORT_H_

#include <cstdint>

namespace OrvanRTC {

enum SortType : int {
  kSortInt8 = 0,
  kSortUint8 = 1,
  kSortInt16 = 2,
  kSortUint16 = 3,
  kSortInt32 = 4,
  kSortUint32 = 5,
  kSortInt64 = 6,
  kSortUint64 = 7,
  kSortFloat32 = 8,
  kSortFloat64 = 9,
};

// Ascending, in place. -1 for null data; an unknown type changes nothing and answers 0.
int32_t Sort(void* data, uint32_t count, int type);

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_SORT_H_
