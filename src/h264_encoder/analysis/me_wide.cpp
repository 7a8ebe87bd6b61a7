// The search over growing hexagons, far from the start where that promises something.
#include <cstdlib>

#include "h264_encoder/analysis/me_search.h"

namespace OrvanRTC {
namespace {

constexpr Vector kStep[4] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}};
// Multiplied by the number of the ring: in ring 3, {2, -3} becomes {6, -9}.
constexpr Vector kRing[16] = {{0, -4},  {0, 4},  {-2, -3}, {2, -3}, {-4, -2}, {4, -2},
                              {-4, -1}, {4, -1}, {-4, 0},  {4, 0},  {-4, 1},  {4, 1},
                              {-4, 2},  {4, 2},  {-2, 3},  {2, 3}};

// Smaller blocks have smaller costs.
constexpr uint8_t kSizeShift[7] = {0, 1, 1, 2, 3, 3, 4};

int Apart(const int16_t a[2], const int16_t b[2]) {
  return std::abs(a[0] - b[0]) + std::abs(a[1] - b[1]);
}

// 0 below the first bound, 3 from the last on.
int Class(int value, int first, int shift = 0) {
  // With first 1000 and shift 1 the bounds are 500, 1000 and 2000, so a value of 1200 gives 2.
  return (value >= first >> shift) + (value >= 2 * first >> shift) + (value >= 4 * first >> shift);
}

}  // namespace

void MotionSearch::Cross(Vector centre, int from, int across, int along) {
  for (int i = from; i < across; i += 2) {
    const Vector sides[2] = {{i, 0}, {-i, 0}};
    TryAround(centre, sides, 2);
  }
  for (int i = from; i < along; i += 2) {
    const Vector ends[2] = {{0, i}, {0, -i}};
    TryAround(centre, ends, 2);
  }
}

// The more the candidates disagree and the worse the best fits, the farther it is worth looking.
int MotionSearch::AdaptedRange(const int16_t (*mvc)[2], int i_mvc) const {
  const int range = h_->param.analyse.i_me_range;
  if (i_mvc == 0) return range;
  constexpr uint8_t kQuarters[4][4] = {{3, 3, 4, 4}, {3, 4, 4, 4}, {4, 4, 4, 5}, {4, 4, 5, 6}};
  const bool whole = m_->i_pixel == PIXEL_16x16;
  int apart = 0;
  int pairs = i_mvc - 1;
  for (int i = 0; i < i_mvc - 1; ++i) apart += Apart(mvc[i], mvc[i + 1]);
  if (!whole) {
    apart += Apart(m_->mvp, mvc[0]);
    ++pairs;
  } else if (i_mvc == 1) {
    // A single candidate makes no pair, and with 0 pairs all bounds would be 0 and the class 3.
    // One pair 25 apart meets the bounds 10, 20 and 40 and gives class 2.
    apart = 25;
    pairs = 1;
  }
  const int misfit = Class(cost_, 1000, kSizeShift[m_->i_pixel]);
  // From three to six quarters of the range. Two pairs 32 apart in sum are class 1 by the bounds
  // 20, 40 and 80; with a misfit of 0 that gives 3 quarters, so a range of 16 becomes 12.
  return range * kQuarters[Class(apart, 10 * pairs)][misfit] >> 2;
}

// Continues from the best_ and cost_ of the earlier stage, in full samples. Comparing cost_ with
// first and second tells whether anything was gained since, which decides between stopping early
// and going on to the cross, the rings and Hexagon.
void MotionSearch::MultiHexagon(const int16_t (*mvc)[2], int i_mvc) {
  const int range = h_->param.analyse.i_me_range;
  const Vector prediction = ClipFull(ToFull({m_->mvp[0], m_->mvp[1]}));
  const auto below = [this](int cost) { return cost_ < cost >> kSizeShift[m_->i_pixel]; };
  const int first = cost_;
  TryAround(prediction, kStep, 4);
  if (prediction != kZero) TryAround(kZero, kStep, 4);
  if (m_->i_pixel == PIXEL_4x4) return Hexagon(range);

  const int second = cost_;
  if (best_ != kZero && best_ != prediction) TryAround(Vector(best_), kStep, 4);
  // If nothing improved, the places next to the best were already tried and the cross can begin at
  // 3. After a move they are new, so it begins at 1.
  int cross_from = cost_ == second ? 3 : 1;
  Vector centre = best_;
  // Where it fits already, a short look around is enough.
  if (cost_ == second && below(2000)) {
    constexpr Vector kNear[8] = {{0, -2}, {-1, -1}, {1, -1}, {-2, 0},
                                 {2, 0},  {-1, 1},  {1, 1},  {0, 2}};
    TryAround(centre, kNear, 8);
    if (cost_ == first && below(500)) return;
    if (cost_ == second) {
      constexpr Vector kNext[8] = {{-1, -2}, {1, -2}, {-2, -1}, {2, -1},
                                   {-2, 1},  {2, 1},  {-1, 2},  {1, 2}};
      const int half = (range >> 1) | 1;
      Cross(centre, 3, half, half);
      TryAround(centre, kNext, 8);
      if (cost_ == second) return;
      cross_from = half + 2;
    }
  }

  const int adapted = AdaptedRange(mvc, i_mvc);
  constexpr Vector kCorners[4] = {{-2, -2}, {-2, 2}, {2, -2}, {2, 2}};
  Cross(centre, cross_from, adapted, adapted >> 1);
  TryAround(centre, kCorners, 4);
  centre = best_;
  // The rings reach no farther than the adapted range: with 16 there are four, the last 16 samples
  // out.
  for (int ring = 1; ring <= adapted >> 2; ++ring) {
    Vector offsets[16];
    for (int i = 0; i < 16; ++i) offsets[i] = {ring * kRing[i].x, ring * kRing[i].y};
    TryAround(centre, offsets, 16);
  }
  // Places tried above passed InRange, so this test concerns the vector the search came in with.
  if (InRange(best_)) Hexagon(adapted);
}

}  // namespace OrvanRTC
