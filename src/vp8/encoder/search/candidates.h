// What the mode decisions try, and what they share.
#ifndef VP8_ENCODER_SEARCH_CANDIDATES_H_
#define VP8_ENCODER_SEARCH_CANDIDATES_H_

#include <cstdint>
#include <limits>

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// In the order of trial. Numbers name reference slots: the first, second and third reference that
// the frame may use.
enum vp8_candidate : uint8_t {
  VP8_ZERO1,
  VP8_DC,
  VP8_NEAREST1,
  VP8_NEAR1,
  VP8_ZERO2,
  VP8_NEAREST2,
  VP8_ZERO3,
  VP8_NEAREST3,
  VP8_NEAR2,
  VP8_NEAR3,
  VP8_V,
  VP8_H,
  VP8_TM,
  VP8_NEW1,
  VP8_NEW2,
  VP8_NEW3,
  VP8_SPLIT1,
  VP8_SPLIT2,
  VP8_SPLIT3,
  VP8_B,
};

struct vp8_candidate_mode {
  vp8_prediction_mode mode;
  uint8_t slot;  // 0: intra
};
extern const vp8_candidate_mode kVp8CandidateTable[kVp8CandidateModes];

constexpr int kVp8WorstCost = std::numeric_limits<int32_t>::max();

// Rate in 1/256 bit, distortion in squared samples. Hopeless candidates reach the worst cost, no
// further.
inline int vp8_rd_cost(const vp8_macroblock* x, int64_t rate, int64_t distortion) {
  const int64_t cost = ((128 + rate * x->rdmult) >> 8) + x->rddiv * distortion;
  return static_cast<int>(cost < kVp8WorstCost ? cost : kVp8WorstCost);
}

// What the temporal denoiser may compensate one macroblock's motion with.
struct vp8_denoiser_vectors {
  // The candidate that `info` holds, with its squared error.
  void Note(vp8_macroblock* x, const vp8_mode_info& info, uint32_t sse);
  // Once all are tried: without a searched vector, that of the decision serves.
  void Settle(vp8_macroblock* x, const vp8_mode_info& decision, uint32_t sse);

  uint32_t zero_mv_sse = std::numeric_limits<uint32_t>::max();
  uint32_t best_sse = std::numeric_limits<uint32_t>::max();
};

// The vectors that one macroblock may start from.
struct vp8_macroblock_candidates {
  vp8_macroblock_candidates(vp8_comp* cpi, vp8_macroblock* x, int recon_y_offset,
                            int recon_uv_offset);

  // Points the prediction at the reference.
  void UseReference(vp8_reference_frame reference);
  vp8_mv& Vector(vp8_prediction_mode mode) { return vectors[sign_bias][mode]; }
  vp8_mv Best() const { return best[sign_bias]; }

  vp8_comp& cpi;
  vp8_macroblock& x;
  const int y_offset, uv_offset;
  int8_t references[VP8_REFERENCE_FRAMES];  // by slot; -1: there is none
  vp8_mv vectors[2][VP8_MODES] = {};        // by sign bias
  vp8_mv best[2] = {};
  bool sign_bias = false;
  int counts[4] = {};
};

// Candidates that seldom win are tried less often. False: not this time.
bool vp8_candidate_is_due(const vp8_comp* cpi, vp8_macroblock* x, int candidate);
void vp8_reward_candidate(const vp8_comp* cpi, vp8_macroblock* x, int candidate);
void vp8_punish_candidate(const vp8_comp* cpi, vp8_macroblock* x, int candidate);
// After the macroblock; `shift` says by how much.
void vp8_favour_best_candidate(const vp8_comp* cpi, vp8_macroblock* x, int candidate, int shift);

// Of an inter mode, from the near-vector counts.
int vp8_cost_mv_ref(vp8_prediction_mode mode, const int counts[4]);
// Within the limits of the macroblock.
bool vp8_is_reachable(const vp8_macroblock* x, vp8_mv mv);
// The variance of the luma's difference at a vector.
uint32_t vp8_inter_mb_prediction_error(const vp8_macroblock* x, vp8_mv mv, uint32_t* sse);
// At the mode info's vector.
uint32_t vp8_chroma_sse(const vp8_macroblock* x);

// The costs of a 4x4 block's intra modes, for which its neighbours count on key frames.
const int32_t* vp8_sub_block_mode_costs(const vp8_macroblock* x, int block);

void vp8_set_mode(vp8_mode_info* info, vp8_prediction_mode mode, vp8_reference_frame reference,
                  vp8_mv mv);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_SEARCH_CANDIDATES_H_
