// Plain scans.
#include "h264_encoder/kernels/zigzag.h"

#include <cstring>

#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {

// Places run down the columns: place p is column p / 4, row p % 4, so the second entry, 4, is the
// right neighbour of the first coefficient. The 8x8 table does the same with 8.
const uint8_t h264_zigzag_scan4[16] = {0, 4, 1, 2, 5, 8, 12, 9, 6, 3, 7, 10, 13, 14, 11, 15};

const uint8_t h264_zigzag_scan8[64] = {
    0,  8,  1,  2,  9,  16, 24, 17, 10, 3,  4,  11, 18, 25, 32, 40, 33, 26, 19, 12, 5,  6,
    13, 20, 27, 34, 41, 48, 56, 49, 42, 35, 28, 21, 14, 7,  15, 22, 29, 36, 43, 50, 57, 58,
    51, 44, 37, 30, 23, 31, 38, 45, 52, 59, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63,
};

namespace {

// The count comes from the size of the table. level must not overlap dct: level[1] is written
// before dct[1] is read for level[2].
template <int count>
void Scan(int16_t* level, const int16_t* dct, const uint8_t (&order)[count]) {
  for (int i = 0; i < count; ++i) level[i] = dct[order[i]];
}

void scan_4x4(int16_t level[16], const int16_t dct[16]) { Scan(level, dct, h264_zigzag_scan4); }
void scan_8x8(int16_t level[64], const int16_t dct[64]) { Scan(level, dct, h264_zigzag_scan8); }

// Samples stand where the coefficients of the same place would.
template <int size>
int SubScan(int16_t* level, const uint8_t* fenc, uint8_t* fdec,
            const uint8_t (&order)[size * size]) {
  int any = 0;
  for (int i = 0; i < size * size; ++i) {
    const int x = order[i] / size;
    const int y = order[i] % size;
    const int difference = fenc[y * FENC_STRIDE + x] - fdec[y * FDEC_STRIDE + x];
    level[i] = static_cast<int16_t>(difference);
    // The OR is zero only if each difference is, whereas a sum could cancel.
    any |= difference;
  }
  // fdec holds the prediction until here, so the copy has to wait until all differences are taken.
  for (int y = 0; y < size; ++y) {
    std::memcpy(fdec + y * FDEC_STRIDE, fenc + y * FENC_STRIDE, size);
  }
  return any != 0;
}

int sub_scan_4x4(int16_t level[16], const uint8_t* fenc, uint8_t* fdec) {
  return SubScan<4>(level, fenc, fdec, h264_zigzag_scan4);
}

int sub_scan_8x8(int16_t level[64], const uint8_t* fenc, uint8_t* fdec) {
  return SubScan<8>(level, fenc, fdec, h264_zigzag_scan8);
}

// The result of the full scan is dropped because it counts the first residual too. That one is
// saved to dc before its level is cleared, and the flag is made anew from levels 1 to 15.
int sub_scan_4x4ac(int16_t level[16], const uint8_t* fenc, uint8_t* fdec, int16_t* dc) {
  sub_scan_4x4(level, fenc, fdec);
  *dc = level[0];
  level[0] = 0;
  int any = 0;
  for (int i = 1; i < 16; ++i) any |= level[i];
  return any != 0;
}

// List 2, for example, takes src 2, 6, ... 62 into dst 32 to 47 and sets nnz[8]. dst and src must
// be separate arrays.
void interleave_8x8_cavlc(int16_t dst[64], const int16_t src[64], uint8_t* nnz) {
  for (int list = 0; list < 4; ++list) {
    int any = 0;
    for (int i = 0; i < 16; ++i) {
      dst[16 * list + i] = src[4 * i + list];
      any |= src[4 * i + list];
    }
    nnz[(list & 1) + 8 * (list >> 1)] = any != 0;
  }
}

}  // namespace

// The plain functions go in first, so that entries without a faster form stay valid. Later calls
// replace only what they have.
void h264_zigzag_init(h264_zigzag_function_t* table, CpuFeatures features) {
  table->scan_8x8 = scan_8x8;
  table->scan_4x4 = scan_4x4;
  table->sub_scan_8x8 = sub_scan_8x8;
  table->sub_scan_4x4 = sub_scan_4x4;
  table->sub_scan_4x4ac = sub_scan_4x4ac;
  table->interleave_8x8_cavlc = interleave_8x8_cavlc;
  if (features & kCpuSse2) h264_zigzag_init_sse2(table);
  if (features & kCpuSsse3) h264_zigzag_init_ssse3(table);
}

}  // namespace OrvanRTC
