/*
 * Finds a scale and an offset per plane that make a reference resemble a frame whose brightness
 * has changed, as in a fade. h264_weights_analyse compares sums over the planes for a first guess,
 * Measure lays out the reference compensated for motion, and FindWeight tries candidates around
 * the guess against the cost without a weight. A plane counts as weighted when its weight_fn isn't
 * null, and later steps go by that. The planes share the scratch buffer h->mb.p_weight_buf, so
 * each must be prepared and measured before the next one that needs it.
 */
#include "h264_encoder/analysis/weights.h"

#include <algorithm>
#include <cmath>

#include "common/numbers.h"
#include "h264_encoder/analysis/lowres.h"
#include "h264_encoder/macroblock/frames.h"

namespace OrvanRTC {
namespace {

constexpr int kLargestScale = 127;
constexpr int kFinestDenominator = 7;

int ClipOffset(int offset) { return std::clamp(offset, -128, 127); }

// One plane in numbers: how light and how contrasty it is beside the reference.
struct Guess {
  float frame_mean;
  float ref_mean;
  float scale;

  // Half a level of brightness and one step of the finest denominator count as no change: means of
  // 100 and 100.3 with a scale of 1.005 need no weight.
  bool Unchanged() const {
    return std::abs(ref_mean - frame_mean) < 0.5f && std::abs(1 - scale) < 1 / 128.0f;
  }
};

Guess Compare(const h264_frame_t* frame, const h264_frame_t* ref, int plane) {
  // One is added to both sums when the reference is flat, which avoids a division by zero. A frame
  // sum of 99 then gives a scale of 10.
  const uint64_t flat = ref->i_pixel_ssd[plane] == 0;
  // Both chroma planes have the same size, so they share index 1.
  const int kind = plane > 0;
  const auto pixels = static_cast<float>(frame->i_width[kind]) * frame->i_lines[kind];
  return {static_cast<float>(frame->i_pixel_sum[plane]) / pixels,
          static_cast<float>(ref->i_pixel_sum[plane]) / pixels,
          std::sqrt(static_cast<float>(frame->i_pixel_ssd[plane] + flat) /
                    static_cast<float>(ref->i_pixel_ssd[plane] + flat))};
}

void SetWeight(const h264_t* h, h264_weight_t* weight, int scale, int denominator, int offset) {
  weight->scale = scale;
  weight->denominator = denominator;
  weight->offset = offset;
  // Has to follow every change of the three numbers: it sets up the functions that Measure calls
  // through the weight.
  h->mc.weight_cache(&h->mc, weight);
}

// Clearing the functions is what marks the plane as unweighted. A scale of 1 over a denominator of
// 0 leaves samples as they are.
void SetNone(h264_weight_t* weight) {
  *weight = {};
  weight->scale = 1;
}

// Bits that the weight takes in the slice header, in units of the cost that it saves.
int HeaderCost(const h264_weight_t& weight, bool chroma) {
  // The chroma planes share one denominator, so each bears half of it. For luma with denominator
  // 6, scale 70 and offset 2 the codes take 5, 15 and 5 bits, which makes 10 + 10 + 40 = 60.
  const int lambda = chroma ? 4 : 1;
  return lambda * (10 + bs_size_ue(static_cast<uint32_t>(weight.denominator)) * (chroma ? 1 : 2) +
                   2 * (bs_size_se(weight.scale) + bs_size_se(weight.offset)));
}

// Measures the candidates for one frame against one reference, compensated for motion once the
// half-resolution vectors are known.
class Measure {
 public:
  // The distance counts from 1, the vectors from 0.
  Measure(h264_t* h, h264_frame_t* frame, h264_frame_t* ref, int distance)
      : h_(h), frame_(frame), ref_(ref), mvs_(frame->lowres_mvs[0][distance - 1]) {}

  // Must run before Cost for the same plane. Outside 4:4:4 both chroma planes are laid out at
  // once, so the second call finds its work done.
  void Prepare(int plane);
  // Null: unweighted.
  uint32_t Cost(int plane, const h264_weight_t* weight) const {
    return plane == 0 ? LumaCost(weight) : ChromaCost(plane, weight);
  }

 private:
  // The first vector holds this mark as long as no motion search was done for this distance.
  bool Searched() const { return mvs_[0][0] != 0x7fff; }
  // Each has half of every row, as the frame's own chroma stands to the right of the reference.
  uint8_t* ChromaPlane(int plane) const {
    // The second plane lies a full plane of rows behind the first.
    return h_->mb.p_weight_buf + (plane - 1) * ptrdiff_t{frame_->i_stride[1]} * frame_->i_lines[1];
  }
  ptrdiff_t OwnChroma() const { return frame_->i_stride[1] / 2; }
  void PrepareLuma();
  void PrepareChroma();
  void PrepareChroma444(int plane);
  uint32_t LumaCost(const h264_weight_t* weight) const;
  uint32_t ChromaCost(int plane, const h264_weight_t* weight) const;
  uint32_t ChromaCost444(int plane, const h264_weight_t* weight) const;

  h264_t* const h_;
  h264_frame_t* const frame_;
  h264_frame_t* const ref_;
  const int16_t (*const mvs_)[2];  // at half resolution
  const uint8_t* luma_ = nullptr;
  const uint8_t* chroma444_ = nullptr;
  bool chroma_ready_ = false;
};

void Measure::Prepare(int plane) {
  if (plane == 0) {
    PrepareLuma();
  } else if (h_->mb.i_chroma_format == CHROMA_444) {
    PrepareChroma444(plane);
  } else if (!chroma_ready_) {
    PrepareChroma();
    chroma_ready_ = true;
  }
}

void Measure::PrepareLuma() {
  // Called for the intra costs of the blocks, which LumaCost uses as an upper limit.
  h264_slicetype_frame_cost(h_, &frame_, 0, 0, 0);
  // Without vectors the reference is measured in place and the buffer stays untouched.
  luma_ = ref_->lowres[0];
  if (!Searched()) return;
  const ptrdiff_t stride = frame_->i_stride_lowres;
  const int16_t(*mv)[2] = mvs_;
  for (int y = 0; y < frame_->i_lines_lowres; y += 8) {
    for (int x = 0; x < frame_->i_width_lowres; x += 8, ++mv) {
      // Positions are in quarter samples: at x = 16 a vector of 6 gives 70, which is 17.5 samples.
      // No weight is applied here, so one prediction serves all candidates.
      h_->mc.mc_luma(h_->mb.p_weight_buf + x + y * stride, stride, ref_->lowres, stride,
                     (*mv)[0] + 4 * x, (*mv)[1] + 4 * y, 8, 8, h264_weight_none);
    }
  }
  luma_ = h_->mb.p_weight_buf;
}

void Measure::PrepareChroma() {
  const ptrdiff_t stride = frame_->i_stride[1];
  const int width = frame_->i_width[1];
  const int lines = frame_->i_lines[1];
  uint8_t* const u = ChromaPlane(1);
  uint8_t* const v = ChromaPlane(2);
  if (Searched()) {
    // Vectors may point beyond the edge of the picture, so the border has to be filled before the
    // prediction reads it.
    h264_frame_expand_border_chroma(ref_);
    const int16_t(*mv)[2] = mvs_;
    const int shift = h_->mb.chroma_v_shift;
    // One vector covers 8x8 samples at half resolution, which is 16x16 in luma. In chroma that is
    // 8 wide and 8 rows high for 4:2:0, or 16 rows for 4:2:2.
    const int block_rows = 16 >> shift;
    for (int y = 0; y < lines; y += block_rows) {
      for (int x = 0; x < width; x += 8, ++mv) {
        // The source offset doubles x, because the two chroma planes are interleaved there. A
        // vector of 6 is 1.5 samples at half resolution and becomes 12 eighths across, again 1.5
        // chroma samples.
        const ptrdiff_t at = x + y * stride;
        // Vectors of half the size are twice as long here.
        h_->mc.mc_chroma(u + at, v + at, stride, ref_->plane[1] + 2 * x + y * stride, stride,
                         2 * (*mv)[0], 4 * (*mv)[1] >> shift, 8, block_rows);
      }
    }
  } else {
    h_->mc.plane_copy_deinterleave(u, stride, v, stride, ref_->plane[1], stride, width, lines);
  }
  // An interleaved row holds both planes, so half a stride is wide enough for one of them.
  // ChromaCost then finds both blocks in the same row.
  h_->mc.plane_copy_deinterleave(u + OwnChroma(), stride, v + OwnChroma(), stride, frame_->plane[1],
                                 stride, width, lines);
}

// One plane at a time, moved by whole samples: input pictures have no others.
void Measure::PrepareChroma444(int plane) {
  chroma444_ = ref_->plane[plane];
  if (!Searched()) return;
  // The border serves both planes and is filled once; chroma_ready_ says no more than that here.
  // The samples themselves are laid out anew for each plane.
  if (!chroma_ready_) h264_frame_expand_border_chroma(ref_);
  chroma_ready_ = true;
  const ptrdiff_t stride = frame_->i_stride[plane];
  const int16_t(*mv)[2] = mvs_;
  for (int y = 0; y < frame_->i_lines[plane]; y += 16) {
    for (int x = 0; x < frame_->i_width[plane]; x += 16, ++mv) {
      // Quarter samples at half resolution are half samples here, and the shift drops the
      // remainder downwards: 6 moves by 3, 5 by 2 and -5 by -3.
      const ptrdiff_t from = x + ((*mv)[0] >> 1) + (y + ((*mv)[1] >> 1)) * stride;
      h_->mc.copy_16x16_unaligned(h_->mb.p_weight_buf + x + y * stride, stride,
                                  ref_->plane[plane] + from, stride, 16);
    }
  }
  chroma444_ = h_->mb.p_weight_buf;
}

uint32_t Measure::LumaCost(const h264_weight_t* weight) const {
  const ptrdiff_t stride = frame_->i_stride_lowres;
  const uint16_t* intra = frame_->i_intra_cost;
  alignas(16) uint8_t buffer[8 * 8];
  uint32_t cost = 0;
  for (int y = 0; y < frame_->i_lines_lowres; y += 8) {
    for (int x = 0; x < frame_->i_width_lowres; x += 8, ++intra) {
      const uint8_t* block = luma_ + x + y * stride;
      ptrdiff_t block_stride = stride;
      if (weight) {
        // The functions are indexed by width in units of 4. The result goes to a small buffer, so
        // the prediction stays intact for the next candidate.
        weight->weight_fn[8 / 4](buffer, 8, block, stride, weight, 8);
        block = buffer;
        block_stride = 8;
      }
      const int metric = h_->pixf.mbcmp_unaligned[PIXEL_8x8](
          block, block_stride, frame_->lowres[0] + x + y * stride, stride);
      // A block that is cheaper to code as intra won't use the reference. Its cost is capped, so
      // that blocks without a match don't sway the choice: 900 against an intra cost of 400 counts
      // as 400.
      cost += std::min<int>(metric, *intra);
    }
  }
  // A weight must save more than its header bits cost.
  return cost + (weight ? HeaderCost(*weight, false) : 0);
}

// The sum of each block decides, rather than its detail.
uint32_t Measure::ChromaCost(int plane, const h264_weight_t* weight) const {
  if (h_->mb.i_chroma_format == CHROMA_444) return ChromaCost444(plane, weight);
  const ptrdiff_t stride = frame_->i_stride[1];
  const uint8_t* const reference = ChromaPlane(plane);
  const int rows = 16 >> h_->mb.chroma_v_shift;
  // Has room for the 16 rows of a 4:2:2 block.
  alignas(16) uint8_t buffer[8 * 16];
  uint32_t cost = 0;
  for (int y = 0; y < frame_->i_lines[1]; y += rows) {
    for (int x = 0; x < frame_->i_width[1]; x += 8) {
      const uint8_t* block = reference + x + y * stride;
      // Taken before `block` is redirected to the buffer, where the frame's own samples aren't at
      // hand.
      const uint8_t* const own = block + OwnChroma();
      ptrdiff_t block_stride = stride;
      if (weight) {
        weight->weight_fn[8 / 4](buffer, 8, block, stride, weight, rows);
        block = buffer;
        block_stride = 8;
      }
      cost += h_->pixf.asd8(block, block_stride, own, stride, rows);
    }
  }
  return cost + (weight ? HeaderCost(*weight, true) : 0);
}

// These planes have full resolution, so they are compared in detail like luma, though in 16x16
// blocks and without the intra limit.
uint32_t Measure::ChromaCost444(int plane, const h264_weight_t* weight) const {
  const ptrdiff_t stride = frame_->i_stride[plane];
  alignas(16) uint8_t buffer[16 * 16];
  uint32_t cost = 0;
  for (int y = 0; y < frame_->i_lines[plane]; y += 16) {
    for (int x = 0; x < frame_->i_width[plane]; x += 16) {
      const uint8_t* block = chroma444_ + x + y * stride;
      ptrdiff_t block_stride = stride;
      if (weight) {
        weight->weight_fn[16 / 4](buffer, 16, block, stride, weight, 16);
        block = buffer;
        block_stride = 16;
      }
      cost += h_->pixf.mbcmp_unaligned[PIXEL_16x16](block, block_stride,
                                                    frame_->plane[plane] + x + y * stride, stride);
    }
  }
  return cost + (weight ? HeaderCost(*weight, true) : 0);
}

// How far around the guess to look.
struct Distance {
  int scale, offset;
};
// Indexed by i_subpel_refine, which must be 0 to 11. Level 7 tries up to 3 scales with 3 offsets
// each, level 11 up to 9 scales with 5 offsets.
constexpr Distance kDistances[12] = {{0, 0}, {0, 0}, {0, 1}, {0, 1}, {0, 1}, {0, 1},
                                     {0, 1}, {1, 1}, {1, 1}, {2, 1}, {2, 1}, {4, 2}};

// Keeps the best weight if it is worth having. `weight` comes with the guess. Returns what share of
// the cost it leaves, or 0 without a weight.
float FindWeight(const h264_t* h, const Measure& measure, const Guess& guess, int plane,
                 bool b_lookahead, h264_weight_t* weight) {
  const uint32_t unweighted = measure.Cost(plane, nullptr);
  // There is nothing to save, and the share computed at the end would divide by zero.
  if (unweighted == 0) return 0;

  int denominator = weight->denominator;
  const int one = 1 << denominator;
  const int guessed = weight->scale;
  const Distance distance =
      b_lookahead ? Distance{0, 0} : kDistances[h->param.analyse.i_subpel_refine];
  uint32_t best = unweighted;
  int best_scale = guessed;
  int best_offset = 0;
  bool found = false;
  for (int k = std::max(guessed - distance.scale, 0);
       k <= std::min(guessed + distance.scale, kLargestScale); ++k) {
    int scale = k;
    // For each scale the offset follows from the means: a frame mean of 60, a reference mean of
    // 100 and a scale of 64/128 give 10.
    int offset = FloatToInt32(guess.frame_mean - guess.ref_mean * static_cast<float>(scale) / one +
                              (b_lookahead ? 0.5f : 0.0f));
    // An offset out of range is cut, and the scale is worked out again so that the means still
    // meet. With means of 20 and 200 and a scale of 127/128 the offset would be about -178. It
    // becomes -128, and the scale (20 + 128) * 128 / 200, about 95.
    if (offset != ClipOffset(offset)) {
      offset = ClipOffset(offset);
      // A black reference has no mean to scale.
      scale =
          guess.ref_mean > 0
              ? std::clamp(FloatToInt32((guess.frame_mean - offset) * one / guess.ref_mean + 0.5f),
                           0, kLargestScale)
              : 0;
    }
    const int first = ClipOffset(offset - distance.offset);
    for (int f = first; f <= ClipOffset(offset + distance.offset); ++f) {
      SetWeight(h, weight, scale, denominator, f);
      const uint32_t cost = measure.Cost(plane, weight);
      if (cost < best) {
        best = cost;
        best_scale = scale;
        best_offset = f;
        found = true;
      }
      if (best_offset == first && f != first) break;  // It only gets worse.
    }
  }
  // Shortens the fraction for luma, so 96/128 becomes 3/4 with denominator 2. Chroma keeps its
  // denominator until both planes are known.
  if (plane == 0) {
    for (; denominator > 0 && best_scale % 2 == 0; --denominator) best_scale /= 2;
  }
  // The weight still holds the last candidate tried, which needn't be the best one.
  SetWeight(h, weight, best_scale, denominator, best_offset);
  const bool identity = best_scale == 1 << denominator && best_offset == 0;
  const float left = static_cast<float>(best) / static_cast<float>(unweighted);
  // At least 0.2 percent must be saved: a share of 0.99 is kept, 0.999 isn't.
  return found && !identity && left <= 0.998f ? left : 0;
}

// False when the contrast grows more than a weight can say.
bool GuessWeight(const Guess& guess, int plane, int chroma_denominator, h264_weight_t* weight) {
  weight->denominator = plane == 0 ? kFinestDenominator : chroma_denominator;
  // A luma scale of 1.5 starts as 192/128, too large to send, and is halved to 96/64 below. Chroma
  // can't adjust by itself, since its other plane relies on the same denominator.
  weight->scale = FloatToInt32(std::round(guess.scale * (1 << weight->denominator)));
  if (plane > 0) return weight->scale <= kLargestScale;
  for (; weight->denominator > 0 && weight->scale > kLargestScale; --weight->denominator) {
    weight->scale >>= 1;
  }
  weight->scale = std::min(weight->scale, kLargestScale);
  return true;
}

// Both chroma planes share a denominator in the stream. With only one weighted, the other is sent
// with a scale of 1, which the finest denominator can't express.
void ShareChromaDenominator(const h264_t* h, h264_weight_t weights[3]) {
  h264_weight_t* used[2];
  int count = 0;
  for (int plane = 1; plane < 3; ++plane) {
    if (weights[plane].weight_fn) used[count++] = &weights[plane];
  }
  if (count == 0) return;
  // Both weights still have the denominator they started with, so either one will do.
  int denominator = used[0]->denominator;
  const auto all_even = [&] {
    return std::all_of(used, used + count, [](const auto* w) { return w->scale % 2 == 0; });
  };
  // Scales of 96 and 80 over 128 become 6 and 5 over 8, where the odd one ends it. A single weight
  // gives up the finest denominator even when its scale is odd and loses the last bit.
  while ((count == 1 && denominator == kFinestDenominator) || (denominator > 0 && all_even())) {
    --denominator;
    for (int i = 0; i < count; ++i) used[i]->scale >>= 1;
  }
  for (int i = 0; i < count; ++i) {
    SetWeight(h, used[i], used[i]->scale, denominator, used[i]->offset);
  }
}

void WeightHalfResolution(const h264_t* h, h264_frame_t* frame, const h264_frame_t* ref) {
  const int stride = ref->i_stride_lowres;
  // The padding is weighted too, because vectors may reach into it. The origin leads from the
  // corner of the padded plane to its first real sample.
  const ptrdiff_t origin = PADH + PADV * ptrdiff_t{stride};
  h264_weight_scale_plane(h->mb.p_weight_buf, stride, ref->lowres[0] - origin, stride,
                          ref->i_width_lowres + 2 * PADH, ref->i_lines_lowres + 2 * PADV,
                          &frame->weight[0][0]);
  // Points into the scratch buffer, so it holds only until that is written again. This is why it
  // comes after all measuring.
  frame->weighted[0] = h->mb.p_weight_buf + origin;
}

}  // namespace

void h264_weights_analyse(h264_t* h, h264_frame_t* frame, h264_frame_t* ref, int distance,
                          bool b_lookahead) {
  h264_weight_t* const weights = frame->weight[0];
  for (int plane = 0; plane < 3; ++plane) SetNone(&weights[plane]);
  const int planes = b_lookahead ? 1 : 3;
  Guess guesses[3];
  for (int plane = 0; plane < planes; ++plane) guesses[plane] = Compare(frame, ref, plane);
  int chroma_denominator = kFinestDenominator;
  if (!b_lookahead) {
    // The steeper of the two planes sets the denominator for both. A scale of 1.5 doesn't fit
    // below 127/128 but does below 127/64, which gives 6.
    const float steepest = std::max(guesses[1].scale, guesses[2].scale);
    while (chroma_denominator > 0 &&
           !(steepest < static_cast<float>(kLargestScale) / (1 << chroma_denominator))) {
      --chroma_denominator;
    }
  }

  Measure measure(h, frame, ref, distance);
  for (int plane = 0; plane < planes; ++plane) {
    // Chroma follows light: without a change in luma there is none to look for.
    if (plane > 0 && !weights[0].weight_fn) break;
    // Leaves the plane without a weight; for luma this also ends the search before chroma.
    if (guesses[plane].Unchanged()) continue;
    h264_weight_t* const weight = &weights[plane];
    if (!GuessWeight(guesses[plane], plane, chroma_denominator, weight)) {
      // Both go, even if the first was found already, as neither can use a denominator that the
      // other can't.
      SetNone(&weights[1]);
      SetNone(&weights[2]);
      break;
    }
    measure.Prepare(plane);
    const float left = FindWeight(h, measure, guesses[plane], plane, b_lookahead, weight);
    // Undoes the candidate that was left in the weight, so that the checks of weight_fn see none.
    if (left == 0) SetNone(weight);
    if (plane == 0 && h->param.analyse.i_weighted_pred == H264_WEIGHTP_FAKE)
      frame->f_weighted_cost_delta[distance - 1] = left;
  }
  ShareChromaDenominator(h, weights);
  if (b_lookahead && weights[0].weight_fn) WeightHalfResolution(h, frame, ref);
}

}  // namespace OrvanRTC
