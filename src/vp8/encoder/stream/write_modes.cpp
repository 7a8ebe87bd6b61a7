/*
 * Writes the prediction part of a frame: first the probabilities, then for each macroblock in
 * raster order its segment, skip flag, reference, modes and vectors, as far as the frame uses
 * them. Both entry points drive a ModeWriter, which takes ready-made tree paths from kPaths and
 * probabilities from the compressor's state. The values sent ahead must be those the macroblocks
 * are then coded with. The skip count has to cover the whole frame, so tokenizing comes before
 * this.
 */
#include "vp8/encoder/stream/write_modes.h"

#include <algorithm>

#include "vp8/common/vp8_near_vectors.h"
#include "vp8/encoder/stream/frame_probabilities.h"
#include "vp8/encoder/stream/motion_vectors.h"
#include "vp8/encoder/stream/tree_coding.h"

namespace OrvanRTC {
namespace {

struct ModePaths {
  ModePaths() {
    vp8_tree_paths(key_luma, kVp8KeyLumaModeTree);
    vp8_tree_paths(luma, kVp8LumaModeTree);
    vp8_tree_paths(inter, kVp8InterModeTree);
    vp8_tree_paths(chroma, kVp8ChromaModeTree);
    vp8_tree_paths(sub_block, kVp8SubBlockModeTree);
    // Shares the array with the intra sub-block modes. That works because the two trees have no
    // value in common and vp8_tree_paths touches just the leaves of its own tree.
    vp8_tree_paths(sub_block, kVp8SubVectorTree);
    vp8_tree_paths(partitioning, kVp8PartitioningTree);
    vp8_tree_paths(segment, kVp8SegmentTree);
  }
  vp8_tree_path key_luma[VP8_MODES], luma[VP8_MODES], inter[VP8_MODES], chroma[4];
  vp8_tree_path sub_block[NEW4X4 + 1];
  vp8_tree_path partitioning[4], segment[4];
};
const ModePaths kPaths;

vp8_mv Difference(vp8_mv mv, vp8_mv base) {
  return {static_cast<int16_t>(mv.row - base.row), static_cast<int16_t>(mv.col - base.col)};
}

class ModeWriter {
 public:
  ModeWriter(vp8_comp* cpi, vp8_boolean_encoder* bc)
      : cpi_(*cpi), cm_(cpi->common), xd_(cpi->mb.xd), bc_(bc) {}

  void WriteSkipProbability() {
    if (!cm_.mb_no_coeff_skip) return;
    const int coded = cm_.mb_count - static_cast<int>(cpi_.mb.statistics.skip_true);
    // The probability of a 0, that is, of a macroblock with coefficients: 25 skipped out of 100
    // give 75 * 256 / 100 = 192. The clamp turns 0 into 1 and 256 into 255. It is stored because
    // WriteMacroblock codes the flags with it.
    cpi_.prob_skip_false =
        static_cast<uint8_t>(std::clamp<int64_t>(int64_t{coded} * 256 / cm_.mb_count, 1, 255));
    vp8_write_literal(bc_, cpi_.prob_skip_false, 8);
  }

  void WriteMacroblocks() {
    const vp8_partition_info* partitions = cpi_.partition_info;
    const vp8_mode_info* info = cm_.mode_info;
    for (int row = 0; row < cm_.mb_rows; ++row) {
      // Distances to the frame's edges, 128 for each macroblock of 16 samples, so in eighths of a
      // sample. In row 2 of 5 they are -256 and 256. The vector prediction in WriteInterModes
      // depends on them.
      xd_.mb_to_top_edge = -128 * row;
      xd_.mb_to_bottom_edge = 128 * (cm_.mb_rows - 1 - row);
      for (int column = 0; column < cm_.mb_cols; ++column, ++info, ++partitions) {
        xd_.mb_to_left_edge = -128 * column;
        xd_.mb_to_right_edge = 128 * (cm_.mb_cols - 1 - column);
        WriteMacroblock(info, partitions);
      }
      // Both arrays have one more entry per row than there are columns; without this step later
      // rows would read the wrong macroblocks.
      ++info;  // the border
      ++partitions;
    }
  }

 private:
  void WriteMacroblock(const vp8_mode_info* info, const vp8_partition_info* partition) {
    if (xd_.update_mb_segmentation_map) {
      vp8_write_tree(bc_, kVp8SegmentTree, xd_.segment_tree_probs,
                     kPaths.segment[info->segment_id]);
    }
    if (cm_.mb_no_coeff_skip) vp8_write_bool(bc_, info->mb_skip_coeff, cpi_.prob_skip_false);
    if (cm_.frame_type == VP8_KEY_FRAME) {
      WriteKeyFrameModes(info);
      return;
    }
    vp8_write_bool(bc_, info->ref_frame != INTRA_FRAME, cpi_.prob_intra);
    if (info->ref_frame == INTRA_FRAME) {
      WriteIntraModes(info);
      return;
    }
    // In the frame-id mode the reference is not coded per macroblock, and
    // vp8_write_inter_frame_modes leaves out prob_last and prob_golden to match.
    if (!cm_.frame_id_mode) {
      vp8_write_bool(bc_, info->ref_frame != LAST_FRAME, cpi_.prob_last);
      if (info->ref_frame != LAST_FRAME) {
        vp8_write_bool(bc_, info->ref_frame == ALTREF_FRAME, cpi_.prob_golden);
      }
    }
    WriteInterModes(info, partition);
  }

  void WriteKeyFrameModes(const vp8_mode_info* info) {
    vp8_write_tree(bc_, kVp8KeyLumaModeTree, kVp8KeyLumaModeProbs, kPaths.key_luma[info->mode]);
    if (info->mode == B_PRED) {
      for (int i = 0; i < 16; ++i) {
        // In key frames the modes above and to the left choose the probabilities; at the
        // macroblock's edge they belong to its neighbours. WriteIntraModes uses one set for all
        // blocks instead.
        const int above = vp8_above_block_mode(info, i, cm_.mode_info_stride);
        const int left = vp8_left_block_mode(info, i);
        vp8_write_tree(bc_, kVp8SubBlockModeTree, kVp8KeySubBlockModeProbs[above][left],
                       kPaths.sub_block[info->bmi[i].mode]);
      }
    }
    vp8_write_tree(bc_, kVp8ChromaModeTree, kVp8KeyChromaModeProbs, kPaths.chroma[info->uv_mode]);
  }

  void WriteIntraModes(const vp8_mode_info* info) {
    vp8_write_tree(bc_, kVp8LumaModeTree, cm_.fc.luma_mode_probs, kPaths.luma[info->mode]);
    if (info->mode == B_PRED) {
      for (const vp8_sub_block_info& block : info->bmi) {
        vp8_write_tree(bc_, kVp8SubBlockModeTree, cm_.fc.sub_block_mode_probs,
                       kPaths.sub_block[block.mode]);
      }
    }
    vp8_write_tree(bc_, kVp8ChromaModeTree, cm_.fc.chroma_mode_probs, kPaths.chroma[info->uv_mode]);
  }

  void WriteInterModes(const vp8_mode_info* info, const vp8_partition_info* partition) {
    vp8_mv nearest, near, best;
    int counts[4];
    uint8_t probs[4];
    vp8_find_near_mvs(&xd_, info, &nearest, &near, &best, counts, info->ref_frame,
                      cm_.ref_frame_sign_bias);
    vp8_mv_ref_probs(probs, counts);
    // `best` is the base that new vectors are coded against, so it must be clamped before the
    // differences are taken, as a decoder does it.
    vp8_clamp_mv_to_umv_border(&best, &xd_);

    vp8_write_tree(bc_, kVp8InterModeTree, probs, kPaths.inter[info->mode]);
    if (info->mode == NEWMV) {
      vp8_write_mv(bc_, Difference(info->mv, best), cm_.fc.vector_probs);
    } else if (info->mode == SPLITMV) {
      WriteSplitVectors(info, partition, best);
    }
  }

  void WriteSplitVectors(const vp8_mode_info* info, const vp8_partition_info* partition,
                         vp8_mv best) {
    vp8_write_tree(bc_, kVp8PartitioningTree, kVp8PartitioningProbs,
                   kPaths.partitioning[info->partitioning]);
    const uint8_t* const part_of_block = kVp8PartOfBlock[info->partitioning];
    for (int part = 0; part < partition->count; ++part) {
      // The first block of the part in raster order supplies the neighbours for the context. If
      // the parts are an upper and a lower half, part 1 starts at block 8.
      const int first =
          static_cast<int>(std::find(part_of_block, part_of_block + 16, part) - part_of_block);
      const vp8_mv left = vp8_left_block_mv(info, first);
      const vp8_mv above = vp8_above_block_mv(info, first, cm_.mode_info_stride);
      const vp8_sub_block_mode mode = partition->bmi[part].mode;
      vp8_write_tree(bc_, kVp8SubVectorTree, kVp8SubVectorProbs[vp8_mv_cont(left, above)],
                     kPaths.sub_block[mode]);
      // The other modes take the left, the above or the zero vector, so nothing more has to be
      // sent.
      if (mode == NEW4X4) {
        vp8_write_mv(bc_, Difference(partition->bmi[part].mv, best), cm_.fc.vector_probs);
      }
    }
  }

  vp8_comp& cpi_;
  vp8_common& cm_;
  vp8_macroblockd& xd_;
  vp8_boolean_encoder* bc_;
};

}  // namespace

void vp8_write_inter_frame_modes(vp8_comp* cpi, vp8_boolean_encoder* bc) {
  ModeWriter writer(cpi, bc);
  // Must run before prob_intra, prob_last and prob_golden are written. The writer holds
  // references, so it sees these values although it was made earlier.
  vp8_ref_frame_counts_to_probs(cpi);
  writer.WriteSkipProbability();
  vp8_write_literal(bc, cpi->prob_intra, 8);
  if (!cpi->common.frame_id_mode) {
    vp8_write_literal(bc, cpi->prob_last, 8);
    vp8_write_literal(bc, cpi->prob_golden, 8);
  }
  // These updates go ahead of the macroblocks, whose modes and vectors are coded with the
  // probabilities in common.fc.
  vp8_write_intra_mode_prob_updates(cpi, bc);
  vp8_write_mv_probs(cpi, bc);
  writer.WriteMacroblocks();
}

// Key frames use fixed mode probabilities and no references, so the skip probability is all that
// is sent ahead.
void vp8_write_key_frame_modes(vp8_comp* cpi, vp8_boolean_encoder* bc) {
  ModeWriter writer(cpi, bc);
  writer.WriteSkipProbability();
  writer.WriteMacroblocks();
}

}  // namespace OrvanRTC
