// Reads how each macroblock of a frame is predicted.
#include <algorithm>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/decoder/vp8_decoder.h"

namespace OrvanRTC {
namespace {

int ReadVectorComponent(vp8_bool_decoder& decoder, const uint8_t* p) {
  int value = 0;
  if (decoder.Read(p[kVp8VectorIsLong])) {
    const auto read_bit = [&](int bit) { value += decoder.Read(p[kVp8VectorLong + bit]) << bit; };
    for (int bit = 0; bit < 3; ++bit) read_bit(bit);
    // Bit 3 is left for last, because the bits above it decide whether it is in the stream at all.
    // If bits 0..2 give 5 and no higher one is set, the magnitude is 5 + 8 = 13.
    for (int bit = kVp8VectorLongBits - 1; bit > 3; --bit) read_bit(bit);
    // Without a higher bit it must be set, or the short form would have done.
    if (value > 15) {
      read_bit(3);
    } else {
      value += 8;
    }
  } else {
    value = decoder.ReadTree(kVp8ShortVectorTree, p + kVp8VectorShort);
  }
  // A zero has no sign bit, so none may be read for it.
  return value && decoder.Read(p[kVp8VectorSign]) ? -value : value;
}

vp8_mv ReadVector(vp8_bool_decoder& decoder, const vp8_frame_context& fc, vp8_mv base) {
  // The row comes first in the stream. Components are coded at half their value: a 3 that is read
  // adds 6 to the base.
  const int row = 2 * ReadVectorComponent(decoder, fc.vector_probs[0]);
  const int col = 2 * ReadVectorComponent(decoder, fc.vector_probs[1]);
  return {static_cast<int16_t>(base.row + row), static_cast<int16_t>(base.col + col)};
}

// The edges count 128 to a macroblock, or 8 to a sample, so a vector may reach one macroblock
// beyond the frame. In column 2 the left edge is at -256, and a column component below -384 is
// outside.
bool LeavesMargins(vp8_mv mv, const vp8_macroblockd& xd) {
  return mv.col < xd.mb_to_left_edge - 128 || mv.col > xd.mb_to_right_edge + 128 ||
         mv.row < xd.mb_to_top_edge - 128 || mv.row > xd.mb_to_bottom_edge + 128;
}

// Goes on in header_bool_decoder where the frame header ended. ReadHeader must come first, as it
// sets the probabilities that ReadMacroblock uses. The macroblocks must then follow row by row,
// since modes and vectors are read in the context of those above and to the left.
class ModeReader {
 public:
  explicit ModeReader(vp8d_comp* pbi)
      : pbi_(*pbi), cm_(pbi->common), xd_(pbi->mb), decoder_(pbi->header_bool_decoder) {}

  void ReadHeader() {
    cm_.mb_no_coeff_skip = decoder_.ReadBit();
    pbi_.prob_skip_false = cm_.mb_no_coeff_skip ? decoder_.ReadLiteral(8) : 0;
    if (cm_.frame_type == VP8_KEY_FRAME) return;

    pbi_.prob_intra = decoder_.ReadLiteral(8);
    if (!cm_.frame_id_mode) {
      pbi_.prob_last = decoder_.ReadLiteral(8);
      pbi_.prob_gf = decoder_.ReadLiteral(8);
    }
    if (decoder_.ReadBit()) {
      for (uint8_t& p : cm_.fc.luma_mode_probs) p = static_cast<uint8_t>(decoder_.ReadLiteral(8));
    }
    if (decoder_.ReadBit()) {
      for (uint8_t& p : cm_.fc.chroma_mode_probs) p = static_cast<uint8_t>(decoder_.ReadLiteral(8));
    }
    for (int component = 0; component < 2; ++component) {
      for (int i = 0; i < kVp8VectorProbs; ++i) {
        if (!decoder_.Read(kVp8VectorUpdateProbs[component][i])) continue;
        const int x = decoder_.ReadLiteral(7);
        // Seven bits stand for an eight-bit probability: 5 becomes 10, and 0 becomes 1 so that no
        // probability is 0.
        cm_.fc.vector_probs[component][i] = static_cast<uint8_t>(x ? x << 1 : 1);
      }
    }
  }

  void ReadMacroblock(vp8_mode_info* info) {
    if (xd_.update_mb_segmentation_map) {
      info->segment_id =
          static_cast<uint8_t>(decoder_.ReadTree(kVp8SegmentTree, xd_.segment_tree_probs));
    } else if (cm_.frame_type == VP8_KEY_FRAME) {
      // An inter frame without a new map skips this, and the macroblock keeps its segment from
      // earlier frames.
      info->segment_id = 0;
    }
    info->mb_skip_coeff = cm_.mb_no_coeff_skip && decoder_.Read(pbi_.prob_skip_false);
    // `info` still holds an earlier frame's values. ReadInterModes relies on this reset, for
    // instance when ZEROMV leaves the vector alone.
    info->need_to_clamp_mvs = false;
    info->ref_frame = INTRA_FRAME;
    info->mv = {};

    if (cm_.frame_type == VP8_KEY_FRAME) {
      ReadKeyFrameModes(info);
    } else if (decoder_.Read(pbi_.prob_intra)) {
      ReadInterModes(info);
    } else {
      ReadIntraModes(info);
    }
    info->is_4x4 = info->mode == B_PRED || info->mode == SPLITMV;
  }

 private:
  template <typename Mode>
  Mode ReadMode(const int8_t* tree, const uint8_t* probs) {
    return static_cast<Mode>(decoder_.ReadTree(tree, probs));
  }

  void ReadKeyFrameModes(vp8_mode_info* info) {
    info->mode = ReadMode<vp8_prediction_mode>(kVp8KeyLumaModeTree, kVp8KeyLumaModeProbs);
    if (info->mode == B_PRED) {
      for (int i = 0; i < 16; ++i) {
        const int above = vp8_above_block_mode(info, i, cm_.mode_info_stride);
        const int left = vp8_left_block_mode(info, i);
        // Stored at once, as the blocks to the right and below take this mode as context.
        info->bmi[i].mode = ReadMode<vp8_sub_block_mode>(kVp8SubBlockModeTree,
                                                         kVp8KeySubBlockModeProbs[above][left]);
      }
    }
    info->uv_mode = ReadMode<vp8_prediction_mode>(kVp8ChromaModeTree, kVp8KeyChromaModeProbs);
  }

  void ReadIntraModes(vp8_mode_info* info) {
    info->mode = ReadMode<vp8_prediction_mode>(kVp8LumaModeTree, cm_.fc.luma_mode_probs);
    if (info->mode == B_PRED) {
      for (vp8_sub_block_info& block : info->bmi) {
        block.mode =
            ReadMode<vp8_sub_block_mode>(kVp8SubBlockModeTree, cm_.fc.sub_block_mode_probs);
      }
    }
    info->uv_mode = ReadMode<vp8_prediction_mode>(kVp8ChromaModeTree, cm_.fc.chroma_mode_probs);
  }

  void ReadInterModes(vp8_mode_info* info) {
    info->ref_frame = LAST_FRAME;
    if (!cm_.frame_id_mode && decoder_.Read(pbi_.prob_last)) {
      info->ref_frame = decoder_.Read(pbi_.prob_gf) ? ALTREF_FRAME : GOLDEN_FRAME;
    }
    vp8_mv nearest, near, best;
    int counts[4];
    uint8_t probs[4];
    vp8_find_near_mvs(&xd_, info, &nearest, &near, &best, counts, info->ref_frame,
                      cm_.ref_frame_sign_bias);
    vp8_mv_ref_probs(probs, counts);
    // All three are clamped before the mode is read, so a new vector, whole or split, is added to
    // the clamped `best`.
    for (vp8_mv* const mv : {&nearest, &near, &best}) vp8_clamp_mv_to_umv_border(mv, &xd_);

    info->uv_mode = DC_PRED;
    info->mode = ReadMode<vp8_prediction_mode>(kVp8InterModeTree, probs);
    switch (info->mode) {
      case NEARESTMV:
        info->mv = nearest;
        break;
      case NEARMV:
        info->mv = near;
        break;
      case NEWMV:
        info->mv = ReadVector(decoder_, cm_.fc, best);
        break;
      case SPLITMV:
        ReadSplitVectors(info, best);
        // The split vectors have set need_to_clamp_mvs themselves, part by part.
        return;
      default:  // ZEROMV
        return;
    }
    info->need_to_clamp_mvs = LeavesMargins(info->mv, xd_);
  }

  void ReadSplitVectors(vp8_mode_info* info, vp8_mv best) {
    static constexpr int kParts[4] = {2, 2, 4, 16};
    info->partitioning = ReadMode<vp8_partitioning>(kVp8PartitioningTree, kVp8PartitioningProbs);
    const uint8_t* const part_of_block = kVp8PartOfBlock[info->partitioning];
    for (int part = 0; part < kParts[info->partitioning]; ++part) {
      // A part is coded once, at its first block in raster order, and that block's neighbours give
      // the context.
      const int first =
          static_cast<int>(std::find(part_of_block, part_of_block + 16, part) - part_of_block);
      const vp8_mv left = vp8_left_block_mv(info, first);
      const vp8_mv above = vp8_above_block_mv(info, first, cm_.mode_info_stride);
      vp8_mv mv = {};
      switch (decoder_.ReadTree(kVp8SubVectorTree, kVp8SubVectorProbs[vp8_mv_cont(left, above)])) {
        case LEFT4X4:
          mv = left;
          break;
        case ABOVE4X4:
          mv = above;
          break;
        case NEW4X4:
          mv = ReadVector(decoder_, cm_.fc, best);
          break;
        default:  // ZERO4X4
          break;
      }
      // One part outside the margins is enough to mark the whole macroblock.
      info->need_to_clamp_mvs |= LeavesMargins(mv, xd_);
      // Every block of the part gets the vector before the next part is read, which may look at it
      // as its left or above neighbour.
      for (int i = first; i < 16; ++i) {
        if (part_of_block[i] == part) info->bmi[i].mv = mv;
      }
    }
    // The last block's vector stands for the whole macroblock.
    info->mv = info->bmi[15].mv;
  }

  vp8d_comp& pbi_;
  vp8_common& cm_;
  vp8_macroblockd& xd_;
  vp8_bool_decoder& decoder_;
};

}  // namespace

void vp8_decode_mode_mvs(vp8d_comp* pbi) {
  vp8_common& cm = pbi->common;
  vp8_macroblockd& xd = pbi->mb;
  ModeReader reader(pbi);
  reader.ReadHeader();
  for (int row = 0; row < cm.mb_rows; ++row) {
    // Distances from this macroblock to the frame edges, for LeavesMargins and the clamping: in
    // row 2 of 9, -256 to the top and 128 * 6 = 768 to the bottom.
    xd.mb_to_top_edge = -128 * row;
    xd.mb_to_bottom_edge = 128 * (cm.mb_rows - 1 - row);
    // Found anew for each row, as the stride may differ from the number of columns.
    vp8_mode_info* info = cm.mode_info + row * cm.mode_info_stride;
    for (int column = 0; column < cm.mb_cols; ++column) {
      xd.mb_to_left_edge = -128 * column;
      xd.mb_to_right_edge = 128 * (cm.mb_cols - 1 - column);
      reader.ReadMacroblock(info++);
    }
  }
}

}  // namespace OrvanRTC
