/*
 * Replays, in int rather than 16 bits, what a decoder does with the levels in h->dct, from the
 * scaling to the last sums, and notes whether a result left the range of int16_t.
 * h264_residual_fits goes through the planes; LumaFits and ChromaFits first let FitsDc turn DC
 * levels into one DC per block and then hand these to Fits4x4. Nothing in h is written, as the
 * transforms run in place on local arrays, and the first misfit ends the search.
 */
#include "h264_encoder/macroblock/residual_range.h"

#include <algorithm>

#include "h264_encoder/macroblock/coding_steps.h"

namespace OrvanRTC {
namespace {

// Follows the steps of a decoder.
class Range {
 public:
  // Returns the value as it is, not wrapped, so later sums go on with the true number. One misfit,
  // such as 32768, clears the flag for good.
  int operator()(int value) {
    fits_ &= value == static_cast<int16_t>(value);
    return value;
  }
  bool fits() const { return fits_; }

 private:
  bool fits_ = true;
};

// Multiplied by 2^shift, rounded to nearest when the shift is negative.
int Scale(int64_t value, int shift) {
  // At qp 28 an 8x8 block has the shift 28 / 6 - 6 = -2, so 10 becomes (10 + 2) >> 2 = 3.
  const int64_t scaled = shift >= 0 ? value << shift : (value + (1 << (-shift - 1))) >> -shift;
  // The limits are near 2^25. A clamped value is still far outside 16 bits and fails, while two
  // passes of a transform, which grow it less than 64 times, stay within int.
  return static_cast<int>(std::clamp<int64_t>(scaled, INT32_MIN / 64, INT32_MAX / 64));
}

// Step 1 takes neighbours, step 4 every fourth value. Halves round down, -3 >> 1 being -2, so
// shifts and sums can't trade places.
void Inverse4(Range* in, int* x, int step) {
  const int e0 = (*in)(x[0] + x[2 * step]);
  const int e1 = (*in)(x[0] - x[2 * step]);
  const int e2 = (*in)((x[step] >> 1) - x[3 * step]);
  const int e3 = (*in)(x[step] + (x[3 * step] >> 1));
  x[0] = (*in)(e0 + e3);
  x[step] = (*in)(e1 + e2);
  x[2 * step] = (*in)(e1 - e2);
  x[3 * step] = (*in)(e0 - e3);
}

// Even inputs end up in the even places of f, odd ones in the odd places. Outputs i and 7 - i are
// then the sum and the difference of one such pair.
void Inverse8(Range* in, int* x, int step) {
  const auto d = [x, step](int i) { return x[i * step]; };
  const int e0 = (*in)(d(0) + d(4));
  const int e1 = (*in)(d(5) - d(3) - d(7) - (d(7) >> 1));
  const int e2 = (*in)(d(0) - d(4));
  const int e3 = (*in)(d(1) + d(7) - d(3) - (d(3) >> 1));
  const int e4 = (*in)((d(2) >> 1) - d(6));
  const int e5 = (*in)(d(7) - d(1) + d(5) + (d(5) >> 1));
  const int e6 = (*in)(d(2) + (d(6) >> 1));
  const int e7 = (*in)(d(3) + d(5) + d(1) + (d(1) >> 1));
  const int f[8] = {(*in)(e0 + e6), (*in)(e1 + (e7 >> 2)), (*in)(e2 + e4), (*in)(e3 + (e5 >> 2)),
                    (*in)(e2 - e4), (*in)((e3 >> 2) - e5), (*in)(e0 - e6), (*in)(e7 - (e1 >> 2))};
  for (int i = 0; i < 4; ++i) {
    x[i * step] = (*in)(f[2 * i] + f[7 - 2 * i]);
    x[(7 - i) * step] = (*in)(f[2 * i] - f[7 - 2 * i]);
  }
}

// As the coefficients lie in a block, one a sample.
template <int size>
bool Fits(int (&block)[size * size]) {
  Range in;
  // The scaled coefficients must fit before any sum is made.
  for (const int value : block) in(value);
  for (int i = 0; i < size; ++i) (size == 4 ? Inverse4 : Inverse8)(&in, block + i, size);
  for (int i = 0; i < size; ++i) (size == 4 ? Inverse4 : Inverse8)(&in, block + size * i, 1);
  constexpr int kRounding = 32;
  // What a decoder adds before its final shift by 6 counts too: 32740 fits, but 32772 does not.
  for (const int value : block) in(value + kRounding);
  return in.fits();
}

bool IsCoded(const h264_mb_t& mb, int block) {
  return mb.cache.non_zero_count[h264_scan8[block]] != 0;
}

bool Fits8x8(const h264_t* h, int i8, int list, int qp) {
  int block[64];
  for (int i = 0; i < 64; ++i) {
    const int k = h264_zigzag_scan8[i];
    // The table holds the steps for qp % 6; the rest of qp goes into the shift, as six more double
    // the step.
    block[k] = Scale(int64_t{h->dct.luma8x8[i8][i]} * h->dequant8_mf[list][qp % 6][k], qp / 6 - 6);
  }
  return Fits<8>(block);
}

// The DC comes from elsewhere, unless it is null.
bool Fits4x4(const h264_t* h, int number, int list, int qp, const int* dc) {
  int block[16] = {};
  // A block without coded levels stays zero but is still transformed, as its DC alone may be too
  // large.
  for (int i = 0; i < 16 && IsCoded(h->mb, number); ++i) {
    const int k = h264_zigzag_scan4[i];
    block[k] =
        Scale(int64_t{h->dct.luma4x4[number][i]} * h->dequant4_mf[list][qp % 6][k], qp / 6 - 4);
  }
  if (dc) block[0] = *dc;
  return Fits<4>(block);
}

// Two or four DCs.
void Hadamard(Range* in, int* x, int count, int step) {
  // For 1, 2, 3, 4 the sums are 3 and 7, the differences -1 and -1, and the results 10, -4, 0, -2.
  const int s01 = (*in)(x[0] + x[step]);
  const int d01 = (*in)(x[0] - x[step]);
  x[0] = s01;
  x[step] = d01;
  if (count == 2) return;
  const int s23 = (*in)(x[2 * step] + x[3 * step]);
  const int d23 = (*in)(x[2 * step] - x[3 * step]);
  x[0] = (*in)(s01 + s23);
  x[step] = (*in)(s01 - s23);
  x[2 * step] = (*in)(d01 - d23);
  x[3 * step] = (*in)(d01 + d23);
}

// From levels to the DC of each block.
bool FitsDc(const h264_t* h, int* dc, int columns, int rows, int list, int qp, int unit) {
  // The scaled DCs replace the levels in dc, where the callers pick them up by block.
  Range in;
  for (int y = 0; y < rows; ++y) Hadamard(&in, dc + columns * y, columns, 1);
  for (int x = 0; x < columns; ++x) Hadamard(&in, dc + x, rows, columns);
  for (int i = 0; i < columns * rows; ++i)
    dc[i] = in(Scale(int64_t{dc[i]} * h->dequant4_mf[list][qp % 6][0], qp / 6 - unit));
  return in.fits();
}

bool LumaFits(const h264_t* h, int plane) {
  const h264_mb_t& mb = h->mb;
  const int qp = h264_plane_qp(mb, plane);
  const int list = h264_plane_list(is_intra(mb.i_type) ? CQM_4IY : CQM_4PY, plane);
  const bool apart = mb.i_type == I_16x16;
  int dc[16] = {};
  if (apart && IsCoded(mb, LUMA_DC + plane)) {
    for (int i = 0; i < 16; ++i) dc[h264_zigzag_scan4[i]] = h->dct.luma16x16_dc[plane][i];
    if (!FitsDc(h, dc, 4, 4, list, qp, 6)) return false;
  }
  for (int i = 0; i < 16; ++i) {
    // One bit stands for four blocks. I_16x16 passes it by, since a DC can fill a block that has
    // no other levels.
    if (!apart && !(mb.i_cbp_luma & 1 << (i / 4))) continue;
    if (mb.b_transform_8x8) {
      // Looked at once, at the first of the four block numbers that it covers.
      if (i % 4 == 0 && IsCoded(mb, 16 * plane + i) && !Fits8x8(h, 4 * plane + i / 4, list, qp)) {
        return false;
      }
    } else if (!Fits4x4(h, 16 * plane + i, list, qp,
                        apart ? &dc[4 * h264_block_x[i] + h264_block_y[i]] : nullptr)) {
      return false;
    }
  }
  return true;
}

bool ChromaFits(const h264_t* h, int plane) {
  const h264_mb_t& mb = h->mb;
  const int qp = mb.i_chroma_qp;
  const int list = is_intra(mb.i_type) ? CQM_4IC : CQM_4PC;
  const bool tall = mb.i_chroma_format == CHROMA_422;
  const int rows = tall ? 4 : 2;
  int dc[8] = {};
  if (IsCoded(mb, CHROMA_DC + plane - 1)) {
    // In 4:2:2 a qp of 25 counts as 28 here: table 28 % 6 = 4, shift 28 / 6 - 6 = -2. The blocks
    // below stay with 25.
    for (int i = 0; i < 2 * rows; ++i)
      dc[tall ? h264_scan_dc422[i] : i] = h->dct.chroma_dc[plane - 1][i];
    // The longer transform has another scale.
    if (!FitsDc(h, dc, 2, rows, list, tall ? qp + 3 : qp, tall ? 6 : 5)) return false;
  }
  for (int i = 0; i < 2 * rows; ++i) {
    if (!Fits4x4(h, h264_chroma_block(plane, i), list, qp, &dc[i])) return false;
  }
  return true;
}

}  // namespace

bool h264_residual_fits(const h264_t* h) {
  const int planes = h264_luma_planes(h);
  for (int plane = 0; plane < planes; ++plane) {
    if (!LumaFits(h, plane)) return false;
  }
  // With three luma planes the loop above has already covered the chroma.
  return planes == 3 || h->mb.i_cbp_chroma == 0 || (ChromaFits(h, 1) && ChromaFits(h, 2));
}

}  // namespace OrvanRTC
