// How a macroblock is predicted: modes, references, vectors, and the record that holds them.
#ifndef VP8_COMMON_VP8_MODES_H_
#define VP8_COMMON_VP8_MODES_H_

#include <cstdint>
#include <cstring>

namespace OrvanRTC {

enum vp8_frame_type : uint8_t { VP8_KEY_FRAME = 0, VP8_INTER_FRAME = 1 };

// Of macroblocks. Chroma uses the first four.
enum vp8_prediction_mode : uint8_t {
  DC_PRED,
  V_PRED,
  H_PRED,
  TM_PRED,
  B_PRED,  // each 4x4 block has its own mode
  NEARESTMV,
  NEARMV,
  ZEROMV,
  NEWMV,
  SPLITMV,
  VP8_MODES
};

// Of 4x4 blocks: intra modes, then those of split vectors.
enum vp8_sub_block_mode : uint8_t {
  B_DC_PRED,
  B_TM_PRED,
  B_VE_PRED,
  B_HE_PRED,
  B_LD_PRED,
  B_RD_PRED,
  B_VR_PRED,
  B_VL_PRED,
  B_HD_PRED,
  B_HU_PRED,
  VP8_INTRA_SUB_BLOCK_MODES,
  LEFT4X4 = VP8_INTRA_SUB_BLOCK_MODES,
  ABOVE4X4,
  ZERO4X4,
  NEW4X4,
};

enum vp8_reference_frame : uint8_t {
  INTRA_FRAME,
  LAST_FRAME,
  GOLDEN_FRAME,
  ALTREF_FRAME,
  VP8_REFERENCE_FRAMES
};

// Which macroblocks' sub-vectors belong together.
enum vp8_partitioning : uint8_t {
  VP8_SPLIT_16X8,
  VP8_SPLIT_8X16,
  VP8_SPLIT_QUARTERS,
  VP8_SPLIT_4X4,
};

// In eighths of a sample (of luma, always even).
struct vp8_mv {
  int16_t row, col;

  uint32_t Word() const {
    uint32_t word;
    std::memcpy(&word, this, sizeof(word));
    return word;
  }
  bool operator==(const vp8_mv& other) const { return Word() == other.Word(); }
  bool IsZero() const { return Word() == 0; }
  // Not a whole number of samples.
  bool HasFraction() const { return (Word() & 0x00070007) != 0; }
};
static_assert(sizeof(vp8_mv) == 4);

union vp8_sub_block_info {
  vp8_mv mv;                // of SPLITMV macroblocks
  vp8_sub_block_mode mode;  // of B_PRED macroblocks
};

// One for each macroblock, and a zeroed one beside each row and above each column.
struct vp8_mode_info {
  vp8_prediction_mode mode;
  vp8_prediction_mode uv_mode;
  vp8_reference_frame ref_frame;
  bool is_4x4;  // B_PRED or SPLITMV: no second-order block
  bool need_to_clamp_mvs;
  bool mb_skip_coeff;  // no coefficients
  uint8_t segment_id;
  vp8_partitioning partitioning;  // of SPLITMV
  vp8_mv mv;                      // zero on intra macroblocks, of block 15 on SPLITMV ones
  vp8_sub_block_info bmi[16];     // of B_PRED and SPLITMV only
};

}  // namespace OrvanRTC

#endif  // VP8_COMMON_VP8_MODES_H_
