// Half-resolution planes of input frames, and how the lookahead carries costs to references.
#include <algorithm>
#include <cstring>

#include "h264_encoder/kernels/frame_planes.h"
#include "h264_encoder/kernels/mc_plain.h"

namespace OrvanRTC {
namespace {

// Halves input frames for the lookahead and passes the cost of macroblocks on to the frames they
// are predicted from. h264_frame_init_lowres pads the source, builds four planes, three of them
// shifted by half a low-resolution sample, extends their borders and marks costs and searches as
// not done. It calls its kernel through the table that h264_mc_init_lookahead fills, so that comes
// first. mbtree_propagate_cost computes amounts for a run of macroblocks, in the form in which
// mbtree_propagate_list spreads them over ref_costs.
int Mean(int a, int b) { return (a + b + 1) >> 1; }

// Two roundings, which is not the same as the mean of four samples.
uint8_t MeanOfMeans(int a, int b, int c, int d) {
  // Samples 0, 1, 0, 0 give 1, while (1 + 2) >> 2 would give 0.
  return static_cast<uint8_t>(Mean(Mean(a, b), Mean(c, d)));
}

void frame_init_lowres_core(const uint8_t* src, uint8_t* dst0, uint8_t* dst_h, uint8_t* dst_v,
                            uint8_t* dst_c, ptrdiff_t src_stride, ptrdiff_t dst_stride, int width,
                            int height) {
  for (int y = 0; y < height; ++y) {
    const uint8_t* const row0 = src;
    const uint8_t* const row1 = row0 + src_stride;
    const uint8_t* const row2 = row1 + src_stride;
    for (int x = 0; x < width; ++x) {
      const int i = 2 * x;
      // Vertical pairs are averaged first, and the order matters: columns of 0, 1 and 2, 1 give 2,
      // while averaging along the rows first would give 1.
      dst0[x] = MeanOfMeans(row0[i], row1[i], row0[i + 1], row1[i + 1]);
      dst_h[x] = MeanOfMeans(row0[i + 1], row1[i + 1], row0[i + 2], row1[i + 2]);
      dst_v[x] = MeanOfMeans(row1[i], row2[i], row1[i + 1], row2[i + 1]);
      dst_c[x] = MeanOfMeans(row1[i + 1], row2[i + 1], row1[i + 2], row2[i + 2]);
    }
    src += 2 * src_stride;
    dst0 += dst_stride;
    dst_h += dst_stride;
    dst_v += dst_stride;
    dst_c += dst_stride;
  }
}

constexpr int kMaxCost = 32767;

void mbtree_propagate_cost(int16_t* dst, const uint16_t* propagate_in, const uint16_t* intra_costs,
                           const uint16_t* inter_costs, const uint16_t* inv_qscales,
                           const float* fps_factor, int len) {
  constexpr int cost_mask = 0x3fff;
  for (int i = 0; i < len; ++i) {
    const int intra = intra_costs[i];
    if (intra == 0) {
      dst[i] = 0;
      continue;
    }
    // The low 14 bits hold the cost, the upper two the lists used. The minimum keeps the share
    // from going negative.
    const int inter = std::min(intra, inter_costs[i] & cost_mask);
    const uint32_t own = uint32_t{intra_costs[i]} * inv_qscales[i];
    const float amount = static_cast<float>(own) * *fps_factor + propagate_in[i];
    // The part of the amount that inter prediction saved: with intra 400, inter 100 and amount
    // 800, 800 * 300 / 400 + 0.5 is cut to 600.
    const float share = amount * (intra - inter) / intra + 0.5f;
    // Compared as float, since converting a value beyond int16_t is undefined.
    dst[i] = share < kMaxCost ? static_cast<int16_t>(share) : kMaxCost;
  }
}

void mbtree_propagate_list(const h264_mb_size_t* size, uint16_t* ref_costs, const int16_t (*mvs)[2],
                           const int16_t* propagate_amount, const uint16_t* lowres_costs,
                           int bipred_weight, int mb_y, int len, int list) {
  const auto add = [&](int mb_x, int y, int amount) {
    if (mb_x < 0 || mb_x >= size->width || y < 0 || y >= size->height) return;
    uint16_t& cost = ref_costs[y * size->stride + mb_x];
    cost = static_cast<uint16_t>(std::min(cost + amount, kMaxCost));
  };
  for (int i = 0; i < len; ++i) {
    const int lists = lowres_costs[i] >> 14;
    if (!(lists & (1 << list))) continue;
    int amount = propagate_amount[i];
    if (lists == 3) amount = (amount * bipred_weight + 32) >> 6;
    // 32 units are one macroblock, which lands on up to four others.
    const int mb_x = i + (mvs[i][0] >> 5);
    const int y = mb_y + (mvs[i][1] >> 5);
    // The shift above rounds down, so the remainder is never negative: -1 leads one macroblock to
    // the left with dx 31.
    const int dx = mvs[i][0] & 31;
    const int dy = mvs[i][1] & 31;
    // The four areas add up to 1024. With dx 8, dy 0 and amount 100, the shares are 75, 25, 0 and
    // 0.
    const auto share = [amount](int area) { return (area * amount + 512) >> 10; };
    add(mb_x, y, share((32 - dx) * (32 - dy)));
    add(mb_x + 1, y, share(dx * (32 - dy)));
    add(mb_x, y + 1, share((32 - dx) * dy));
    add(mb_x + 1, y + 1, share(dx * dy));
  }
}

constexpr int kBorder = 32;

void ExpandBorder(uint8_t* plane, ptrdiff_t stride, int width, int height) {
  for (int y = 0; y < height; ++y) {
    uint8_t* const row = plane + y * stride;
    std::memset(row - kBorder, row[0], kBorder);
    std::memset(row + width, row[width - 1], kBorder);
  }
  // The sides are filled first, so that the rows copied here carry them along into the corners.
  const uint8_t* const first = plane - kBorder;
  const uint8_t* const last = first + (height - 1) * stride;
  for (int y = 1; y <= kBorder; ++y) {
    std::memcpy(plane - kBorder - y * stride, first, width + 2 * kBorder);
    std::memcpy(plane - kBorder + (height - 1 + y) * stride, last, width + 2 * kBorder);
  }
}

}  // namespace

void h264_mc_init_lookahead(h264_mc_functions_t* table) {
  table->frame_init_lowres_core = frame_init_lowres_core;
  table->mbtree_propagate_cost = mbtree_propagate_cost;
  table->mbtree_propagate_list = mbtree_propagate_list;
}

void h264_frame_expand_border_lowres(const h264_lowres_frame_t& frame) {
  for (uint8_t* const plane : frame.lowres) {
    ExpandBorder(plane, frame.stride_lowres, frame.width_lowres, frame.lines_lowres);
  }
}

void h264_frame_init_lowres(const h264_mc_functions_t* mc, const h264_lowres_frame_t& frame) {
  // The shifted planes reach one sample over the right and the lower edge.
  for (int y = 0; y < frame.lines; ++y) {
    uint8_t* const end = frame.plane + y * frame.stride + frame.width;
    end[0] = end[-1];
  }
  uint8_t* const below = frame.plane + frame.lines * frame.stride;
  // One sample more than the width takes along the corner that the loop above has written.
  std::memcpy(below, below - frame.stride, frame.width + 1);

  mc->frame_init_lowres_core(frame.plane, frame.lowres[0], frame.lowres[1], frame.lowres[2],
                             frame.lowres[3], frame.stride, frame.stride_lowres, frame.width_lowres,
                             frame.lines_lowres);
  h264_frame_expand_border_lowres(frame);

  std::fill_n(&frame.cost_est[0][0], 18 * 18, -1);
  // The first entry alone marks a list of costs as missing. The array sizes limit bframes to 16.
  for (int y = 0; y < frame.bframes + 2; ++y) {
    for (int x = 0; x < frame.bframes + 2; ++x) frame.row_satds[y][x][0] = -1;
  }
  // With bframes 0 a single entry is marked, with 3 four entries in each of two rows.
  for (int y = 0; y <= (frame.bframes > 0); ++y) {
    for (int x = 0; x <= frame.bframes; ++x) frame.lowres_mvs[y][x][0][0] = 32767;
  }
}

}  // namespace OrvanRTC
