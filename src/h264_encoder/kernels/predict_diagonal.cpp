// Intra prediction of 4x4 and 8x8 luma blocks: nine directions that both sizes share, and the
// filtered edge of the larger one.
#include <cstring>

#include "h264_encoder/kernels/predict.h"
#include "h264_encoder/kernels/predict_plain.h"
#include "h264_encoder/kernels/variants.h"

namespace OrvanRTC {
namespace {

// Positions in the edge of an 8x8 block.
constexpr int kCorner = 15;
// Directly after the corner, so the edge forms the unbroken line that Diagonal expects.
constexpr int kAbove = 16;

// Weights 1, 2, 1 with rounding: 10, 20 and 40 give (90 + 2) >> 2 = 23.
int Smooth(int a, int b, int c) { return (a + 2 * b + c + 2) >> 2; }

// The neighbours of an n x n block on one line: the left column upwards, the corner, then the row
// above. Place 0 is the corner, so -1 - y is left of row y and 1 + x above column x. A direction's
// rows are pieces of the line's means, each a bit further along.
template <int n>
class Diagonal {
 public:
  // Reads 3 * n + 1 samples, from corner[-n] to corner[2 * n]. All means are computed here, before
  // a direction writes to the block, and the source is not needed afterwards.
  explicit Diagonal(const uint8_t* corner) {
    for (int i = -n; i < 2 * n; ++i) {
      means_[n + i] = static_cast<uint8_t>((corner[i] + corner[i + 1] + 1) >> 1);
    }
    for (int i = 1 - n; i < 2 * n; ++i) {
      smooth_[n + i] = static_cast<uint8_t>(Smooth(corner[i - 1], corner[i], corner[i + 1]));
    }
    // The ends have a neighbour on one side only, so the end sample counts three times in its own
    // mean.
    smooth_[0] = static_cast<uint8_t>(Smooth(corner[1 - n], corner[-n], corner[-n]));
    smooth_[3 * n] = static_cast<uint8_t>(Smooth(corner[2 * n - 1], corner[2 * n], corner[2 * n]));
    last_left_ = corner[-n];
  }

  // Each row starts one place further right. The last one ends at place 2 * n, the repeated end of
  // the line.
  void DownLeft(uint8_t* fdec) const {
    for (int y = 0; y < n; ++y) SetRow(fdec, y, SmoothFrom(2 + y));
  }

  // Each row starts one place further left, which keeps the corner's mean on the main diagonal.
  void DownRight(uint8_t* fdec) const {
    for (int y = 0; y < n; ++y) SetRow(fdec, y, SmoothFrom(-y));
  }

  void VerticalRight(uint8_t* fdec) const {
    // Below the corner's diagonal, every second place of the left column enters a row.
    constexpr int entering = n / 2 - 1;
    // Even and odd rows slide over separate sequences. The first entries come from the left
    // column, the last n from the corner and the row above.
    uint8_t even[entering + n];
    uint8_t odd[entering + n];
    for (int i = 0; i < entering; ++i) {
      // For n = 8, even gets places -5, -3, -1 and odd gets -6, -4, -2.
      even[i] = *SmoothFrom(1 - 2 * (entering - i));
      odd[i] = *SmoothFrom(-2 * (entering - i));
    }
    std::memcpy(even + entering, MeansFrom(0), n);
    std::memcpy(odd + entering, SmoothFrom(0), n);
    for (int y = 0; y < n; y += 2) {
      // The start moves left once every two rows. At y = n - 2 it reaches index 0, so the arrays
      // are used exactly to their beginning.
      SetRow(fdec, y, even + entering - y / 2);
      SetRow(fdec, y + 1, odd + entering - y / 2);
    }
  }

  void HorizontalDown(uint8_t* fdec) const {
    // Pairs of a plain and a smoothed mean climb the left column for 2 * n entries, then n - 2
    // smoothed means follow along the row above.
    uint8_t sequence[3 * n - 2];
    for (int i = 0; i < n; ++i) {
      sequence[2 * i] = *MeansFrom(i - n);
      sequence[2 * i + 1] = *SmoothFrom(i - n + 1);
    }
    std::memcpy(sequence + 2 * n, SmoothFrom(1), n - 2);
    // Going down a row moves two entries back, one pair. Row 0 starts at 2 * n - 2 and ends on the
    // last entry.
    for (int y = 0; y < n; ++y) SetRow(fdec, y, sequence + 2 * (n - 1 - y));
  }

  // Even rows take plain means and odd rows smoothed ones. Both advance one place every two rows,
  // and the left column is not used.
  void VerticalLeft(uint8_t* fdec) const {
    for (int y = 0; y < n; y += 2) {
      SetRow(fdec, y, MeansFrom(1 + y / 2));
      SetRow(fdec, y + 1, SmoothFrom(2 + y / 2));
    }
  }

  void HorizontalUp(uint8_t* fdec) const {
    uint8_t sequence[3 * n - 2];
    for (int i = 0; i < n - 1; ++i) {
      sequence[2 * i] = *MeansFrom(-2 - i);
      sequence[2 * i + 1] = *SmoothFrom(-2 - i);
    }
    // Past the bottom of the left column there is nothing to average, so its last sample goes on.
    // The bottom row starts here and consists of it entirely.
    std::memset(sequence + 2 * n - 2, last_left_, n);
    for (int y = 0; y < n; ++y) SetRow(fdec, y, sequence + 2 * y);
  }

 private:
  static void SetRow(uint8_t* fdec, int y, const uint8_t* samples) {
    std::memcpy(fdec + y * FDEC_STRIDE, samples, n);
  }

  // Of each place and the next one.
  const uint8_t* MeansFrom(int place) const { return means_ + n + place; }
  // Of each place and both beside it; the ends of the line are continued.
  const uint8_t* SmoothFrom(int place) const { return smooth_ + n + place; }

  // Index 0 stands for place -n. The smoothed line is one longer because it also covers place 2 *
  // n.
  uint8_t means_[3 * n];
  uint8_t smooth_[3 * n + 1];
  uint8_t last_left_;
};

template <void (Diagonal<4>::*predict)(uint8_t* fdec) const>
void From4x4Neighbours(uint8_t* fdec) {
  // Gathers the neighbours in line order: row 3 of the left column at 0, row 0 at 3, the corner at
  // 4 and eight samples from above at 5 to 12.
  uint8_t line[13];
  for (int y = 0; y < 4; ++y) line[3 - y] = fdec[y * FDEC_STRIDE - 1];
  std::memcpy(line + 4, fdec - FDEC_STRIDE - 1, 9);
  (Diagonal<4>(line + 4).*predict)(fdec);
}

// The edge already lies in line order, so it is used without a copy. Diagonal<8> reads its bytes 7
// to 31.
template <void (Diagonal<8>::*predict)(uint8_t* fdec) const>
void From8x8Edge(uint8_t* fdec, const uint8_t edge[36]) {
  (Diagonal<8>(edge + kCorner).*predict)(fdec);
}

void Fill(uint8_t* fdec, int size, int value) {
  for (int y = 0; y < size; ++y) std::memset(fdec + y * FDEC_STRIDE, value, size);
}

void Dc4x4Left(uint8_t* fdec) {
  // Starting at 2 rounds the division by 4 to nearest.
  int sum = 2;
  for (int y = 0; y < 4; ++y) sum += fdec[y * FDEC_STRIDE - 1];
  Fill(fdec, 4, sum >> 2);
}

void Dc4x4Above(uint8_t* fdec) {
  int sum = 2;
  for (int x = 0; x < 4; ++x) sum += fdec[x - FDEC_STRIDE];
  Fill(fdec, 4, sum >> 2);
}

void Constant4x4(uint8_t* fdec) { Fill(fdec, 4, 128); }

int SumOf8(const uint8_t* samples) {
  int sum = 0;
  for (int i = 0; i < 8; ++i) sum += samples[i];
  return sum;
}

void Dc8x8Left(uint8_t* fdec, const uint8_t edge[36]) {
  // The eight left samples are at 7 to 14. Their reversed order does not matter to a sum.
  Fill(fdec, 8, (SumOf8(edge + kCorner - 8) + 4) >> 3);
}

void Dc8x8Above(uint8_t* fdec, const uint8_t edge[36]) {
  Fill(fdec, 8, (SumOf8(edge + kAbove) + 4) >> 3);
}

void Constant8x8(uint8_t* fdec, const uint8_t[36]) { Fill(fdec, 8, 128); }

// Smooths the raw neighbours into the edge. Parts not asked for keep their earlier values, so
// callers can add them later. A neighbour missing beyond the end of a run is replaced by the
// nearest sample.
void h264_predict_8x8_filter(const uint8_t* fdec, uint8_t edge[36], int neighbours, int parts) {
  const bool have_corner = neighbours & 8;
  const bool have_above_right = neighbours & 4;
  const uint8_t* const above = fdec - FDEC_STRIDE;
  const auto left = [fdec](int y) { return fdec[y * FDEC_STRIDE - 1]; };
  const auto set = [edge](int i, int value) { edge[i] = static_cast<uint8_t>(value); };
  if (parts & 1) {
    set(kCorner, Smooth(above[0], above[-1], left(0)));
    set(kCorner - 1, Smooth(have_corner ? above[-1] : left(0), left(0), left(1)));
    // Rows 0 and 7 are handled apart because each lacks a left neighbour on one side.
    for (int y = 1; y < 7; ++y) set(kCorner - 1 - y, Smooth(left(y - 1), left(y), left(y + 1)));
    set(kCorner - 8, Smooth(left(6), left(7), left(7)));
    // Repeats the end value at 6, one place before the bytes that Diagonal<8> reads.
    edge[kCorner - 9] = edge[kCorner - 8];
  }
  if (!(parts & 2)) return;
  set(kAbove, Smooth(have_corner ? above[-1] : above[0], above[0], above[1]));
  for (int x = 1; x < 7; ++x) set(kAbove + x, Smooth(above[x - 1], above[x], above[x + 1]));
  set(kAbove + 7, Smooth(above[6], above[7], have_above_right ? above[8] : above[7]));
  if (!(parts & 4)) return;
  if (!have_above_right) {
    // Filtering a row continued with above[7] would return that same value: for 77, (4 * 77 + 2)
    // >> 2 = 77. The ninth byte matches the extra one stored at the end of the full case.
    std::memset(edge + kAbove + 8, above[7], 9);
    return;
  }
  for (int x = 8; x < 15; ++x) set(kAbove + x, Smooth(above[x - 1], above[x], above[x + 1]));
  set(kAbove + 15, Smooth(above[14], above[15], above[15]));
  edge[kAbove + 16] = edge[kAbove + 15];
}

}  // namespace

void h264_predict_8x8_v(uint8_t* fdec, const uint8_t edge[36]) {
  for (int y = 0; y < 8; ++y) std::memcpy(fdec + y * FDEC_STRIDE, edge + kAbove, 8);
}

// The left column is stored upwards, so row 0 reads byte 14 and row 7 byte 7.
void h264_predict_8x8_h(uint8_t* fdec, const uint8_t edge[36]) {
  for (int y = 0; y < 8; ++y) std::memset(fdec + y * FDEC_STRIDE, edge[kCorner - 1 - y], 8);
}

// Sums 16 filtered samples, hence the 8 for rounding and the shift by 4.
void h264_predict_8x8_dc(uint8_t* fdec, const uint8_t edge[36]) {
  Fill(fdec, 8, (SumOf8(edge + kCorner - 8) + SumOf8(edge + kAbove) + 8) >> 4);
}

void h264_predict_8x8_init(h264_predict_8x8_t table[12], h264_predict_8x8_filter_t* filter,
                           CpuFeatures features) {
  table[I_PRED_4x4_V] = h264_predict_8x8_v;
  table[I_PRED_4x4_H] = h264_predict_8x8_h;
  table[I_PRED_4x4_DC] = h264_predict_8x8_dc;
  table[I_PRED_4x4_DDL] = From8x8Edge<&Diagonal<8>::DownLeft>;
  table[I_PRED_4x4_DDR] = From8x8Edge<&Diagonal<8>::DownRight>;
  table[I_PRED_4x4_VR] = From8x8Edge<&Diagonal<8>::VerticalRight>;
  table[I_PRED_4x4_HD] = From8x8Edge<&Diagonal<8>::HorizontalDown>;
  table[I_PRED_4x4_VL] = From8x8Edge<&Diagonal<8>::VerticalLeft>;
  table[I_PRED_4x4_HU] = From8x8Edge<&Diagonal<8>::HorizontalUp>;
  table[I_PRED_4x4_DC_LEFT] = Dc8x8Left;
  table[I_PRED_4x4_DC_TOP] = Dc8x8Above;
  table[I_PRED_4x4_DC_128] = Constant8x8;
  *filter = h264_predict_8x8_filter;
  // Called after all plain entries are set, so that what it writes to the table stays. The filter
  // is not passed on and remains the plain one.
  if (features & kCpuSse2) h264_predict_8x8_init_sse2(table);
}

// The edge modes gather their neighbours from fdec on each call, so unlike 8x8 blocks these need
// no filter step beforehand.
void h264_predict_4x4_init(h264_predict_t table[12], CpuFeatures features) {
  table[I_PRED_4x4_V] = h264_predict_4x4_v;
  table[I_PRED_4x4_H] = h264_predict_4x4_h;
  table[I_PRED_4x4_DC] = h264_predict_4x4_dc;
  table[I_PRED_4x4_DDL] = From4x4Neighbours<&Diagonal<4>::DownLeft>;
  table[I_PRED_4x4_DDR] = From4x4Neighbours<&Diagonal<4>::DownRight>;
  table[I_PRED_4x4_VR] = From4x4Neighbours<&Diagonal<4>::VerticalRight>;
  table[I_PRED_4x4_HD] = From4x4Neighbours<&Diagonal<4>::HorizontalDown>;
  table[I_PRED_4x4_VL] = From4x4Neighbours<&Diagonal<4>::VerticalLeft>;
  table[I_PRED_4x4_HU] = From4x4Neighbours<&Diagonal<4>::HorizontalUp>;
  table[I_PRED_4x4_DC_LEFT] = Dc4x4Left;
  table[I_PRED_4x4_DC_TOP] = Dc4x4Above;
  table[I_PRED_4x4_DC_128] = Constant4x4;
  if (features & kCpuSse2) h264_predict_4x4_init_sse2(table);
}

}  // namespace OrvanRTC
