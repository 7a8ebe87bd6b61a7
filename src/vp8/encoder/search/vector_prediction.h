// Where a macroblock's search should start: with the vector of the neighbour that looks most like
// it.
#ifndef VP8_ENCODER_SEARCH_VECTOR_PREDICTION_H_
#define VP8_ENCODER_SEARCH_VECTOR_PREDICTION_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

struct vp8_predicted_vector {
  vp8_mv mv;
  int step;  // that the search may begin with; larger is finer
};

class vp8_vector_predictor {
 public:
  // The offset is that of the macroblock in its frame buffers.
  vp8_vector_predictor(const vp8_comp* cpi, const vp8_macroblock* x, int recon_y_offset, int mb_row,
                       int mb_col)
      : cpi_(*cpi), x_(*x), y_offset_(recon_y_offset), mb_row_(mb_row), mb_col_(mb_col) {}

  vp8_predicted_vector Predict(vp8_reference_frame reference);

 private:
  static constexpr int kNeighbours = 8;  // 3 of this frame, 5 of the one before

  void RankNeighbours();

  const vp8_comp& cpi_;
  const vp8_macroblock& x_;
  const int y_offset_;
  const int mb_row_, mb_col_;
  int count_ = 0;  // 0: not ranked yet
  int ranks_[kNeighbours];
};

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_SEARCH_VECTOR_PREDICTION_H_
