// The motion search of one block, in its parts.
#ifndef H264_ENCODER_ANALYSIS_ME_SEARCH_H_
#define H264_ENCODER_ANALYSIS_ME_SEARCH_H_

#include <algorithm>

#include "h264_encoder/analysis/me.h"

namespace OrvanRTC {

struct Vector {
  int x, y;
  bool operator==(const Vector&) const = default;
};
inline constexpr Vector kZero = {0, 0};

inline Vector operator+(Vector a, Vector b) { return {a.x + b.x, a.y + b.y}; }
inline Vector ToQuarter(Vector full) { return {4 * full.x, 4 * full.y}; }
inline Vector ToFull(Vector quarter) { return {(quarter.x + 2) >> 2, (quarter.y + 2) >> 2}; }

// Steps between samples by sub-sample level: of half and of quarter samples.
struct Steps {
  int half, quarter;
};
// What a motion search knows about its block, and the best vector so far. Everything is compared
// strictly, so what was tried first wins a tie.
class MotionSearch {
 public:
  MotionSearch(const h264_t* h, h264_me_t* m)
      : h_(h),
        m_(m),
        level_(h->mb.i_subpel_refine),
        width_(h264_pixel_width[m->i_pixel]),
        height_(h264_pixel_height[m->i_pixel]),
        chroma_(h->mb.b_chroma_me &&
                (m->i_pixel <= PIXEL_8x8 || h->mb.i_chroma_format == CHROMA_444)),
        cost_x_(m->p_cost_mv - m->mvp[0]),
        cost_y_(m->p_cost_mv - m->mvp[1]) {}

  void FullSamples(const int16_t (*mvc)[2], int i_mvc);
  // From m->mv on. What was searched has its cost from full samples; what was chosen is refined
  // once more; what was taken over has none yet.
  enum Start { kSearched, kChosen, kTakenOver };
  void BetweenSamples(Steps steps, Start start, int* threshold);

 private:
  int VectorCost(Vector quarter) const { return cost_x_[quarter.x] + cost_y_[quarter.y]; }

  Vector ClipToQuarter(Vector quarter) const {
    const auto& limit = h_->mb.mv_limit_fpel;
    return {std::clamp(quarter.x, 4 * limit[0][0], 4 * limit[1][0]),
            std::clamp(quarter.y, 4 * limit[0][1], 4 * limit[1][1])};
  }
  Vector ClipFull(Vector full) const {
    const auto& limit = h_->mb.mv_limit_fpel;
    return {std::clamp<int>(full.x, limit[0][0], limit[1][0]),
            std::clamp<int>(full.y, limit[0][1], limit[1][1])};
  }
  bool InRange(Vector full) const { return full == ClipFull(full); }

  const uint8_t* At(Vector full) const {
    return m_->p_fref_w + full.x + full.y * ptrdiff_t{m_->i_stride};
  }
  int Distortion(Vector full) const {
    return h_->pixf.fpelcmp[m_->i_pixel](m_->p_fenc[0], FENC_STRIDE, At(full), m_->i_stride);
  }
  void TryFull(Vector full) { Take(full, Distortion(full) + VectorCost(ToQuarter(full))); }
  bool Take(Vector vector, int cost) {
    if (cost >= cost_) return false;
    best_ = vector;
    cost_ = cost;
    return true;
  }
  // Three or four places around the centre at once: the index of the one that became best, or -1.
  int TryThree(Vector centre, const Vector* offsets);
  int TryFour(Vector centre, const Vector* offsets);

  // As the full-sample search measures, or as mode decisions do.
  int CostBetween(Vector quarter, const h264_pixel_cmp_t* metric) const;

  // What chroma adds to a cost; stops where that reaches the best.
  int WithChroma(Vector quarter, int cost) const;

  void StartOnFullSamples(const int16_t (*mvc)[2], int i_mvc);
  void StartBetweenSamples(const int16_t (*mvc)[2], int i_mvc);
  void Diamond();
  // Wider searches, from the best vector so far.
  void MultiHexagon(const int16_t (*mvc)[2], int i_mvc);
  void Exhaustive();
  void ExhaustiveByTransform();
  void TryAround(Vector centre, const Vector* offsets, int count) {
    for (int i = 0; i < count; ++i) {
      const Vector full = centre + offsets[i];
      if (InRange(full)) TryFull(full);
    }
  }
  void Cross(Vector centre, int from, int across, int along);
  int AdaptedRange(const int16_t (*mvc)[2], int i_mvc) const;
  void Hexagon(int range);
  bool HalfStep();
  void QuarterSteps(int steps, bool refine);
  void QuarterStepAtOnce();

  const h264_t* const h_;
  h264_me_t* const m_;
  const int level_;
  const int width_, height_;
  const bool chroma_;  // counts between samples
  const uint16_t* const cost_x_;
  const uint16_t* const cost_y_;
  Vector best_ = kZero;  // In full samples during the first stage, then in quarters.
  int cost_ = COST_MAX;
  // The best of the predictions where it points exactly, at the higher levels.
  Vector exact_ = kZero;
  int exact_cost_ = COST_MAX;
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_ANALYSIS_ME_SEARCH_H_
