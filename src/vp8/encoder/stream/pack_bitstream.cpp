/*
 * Lays out a compressed frame in the caller's buffer: a tag, for some frames a start code and the
 * dimensions, the first partition with header and modes, a table of sizes, and the token
 * partitions. The tag is filled in late, because it holds the size of the first partition. Writing
 * the header also changes the frame context, with which modes and tokens are then coded, so the
 * order of these steps is fixed. A buffer that is too small raises an error through the frame's
 * error info.
 */
#include "vp8/encoder/stream/pack_bitstream.h"

#include <cstdlib>
#include <initializer_list>

#include "vp8/encoder/stream/frame_probabilities.h"
#include "vp8/encoder/stream/tree_coding.h"
#include "vp8/encoder/stream/write_modes.h"

namespace OrvanRTC {
namespace {

constexpr size_t kTagSize = 3;
constexpr size_t kStartCodeAndSizeSize = 7;
// The tag has 24 bits, of which type, version and visibility take 5; 19 remain for the size.
constexpr size_t kLargestFirstPartition = (1 << 19) - 1;

// Doesn't check for room, so callers do that beforehand. Bits beyond `bytes` are dropped.
void WriteLittleEndian(uint8_t* dest, size_t value, int bytes) {
  for (int i = 0; i < bytes; ++i) dest[i] = static_cast<uint8_t>(value >> (8 * i));
}

// Writes the parts of the header in the order in which the decoder reads them. It also updates
// state on the way: the loop filter deltas last sent, and the copy of the context to be restored.
class HeaderWriter {
 public:
  HeaderWriter(vp8_comp* cpi, vp8_boolean_encoder* bc)
      : cpi_(*cpi), cm_(cpi->common), xd_(cpi->mb.xd), bc_(bc) {}

  void WriteFrameIds() {
    Literal(static_cast<uint32_t>(cm_.frame_id) & 0xfffffff, 28);
    if (cm_.frame_type == VP8_KEY_FRAME) return;
    // Distances are at least 1, so one less is sent and eight bits reach 256 frames back: from
    // frame 100, reference 99 is sent as 0. Key frames refer to nothing.
    Literal(static_cast<uint8_t>(cm_.frame_id - cm_.last_ref_frame_id - 1), 8);
    Literal(static_cast<uint8_t>(cm_.frame_id - cm_.ref2_frame_id - 1), 8);
  }

  void WriteSegmentation() {
    Bit(xd_.segmentation_enabled);
    if (!xd_.segmentation_enabled) return;
    Bit(xd_.update_mb_segmentation_map);
    Bit(xd_.update_mb_segmentation_data);
    if (xd_.update_mb_segmentation_data) {
      Bit(xd_.segment_data_absolute);
      for (const int value : xd_.segment_quantiser) Optional(value, 7);
      for (const int value : xd_.segment_filter_level) Optional(value, 6);
    }
    if (xd_.update_mb_segmentation_map) {
      for (const uint8_t p : xd_.segment_tree_probs) {
        // The decoder assumes 255 for a probability that isn't sent.
        Bit(p != 255);
        if (p != 255) Literal(p, 8);
      }
    }
  }

  void WriteLoopFilter() {
    Bit(cm_.filter_type == VP8_SIMPLE_LOOPFILTER);
    Literal(static_cast<uint32_t>(cm_.filter_level), 6);
    Literal(static_cast<uint32_t>(cm_.sharpness_level), 3);
    Bit(xd_.mode_ref_lf_delta_enabled);
    if (!xd_.mode_ref_lf_delta_enabled) return;
    // In the frame-id mode every frame has them all, as the one before may be lost.
    const bool resilient = cpi_.config.error_resilient_mode != 0;
    if (!cm_.frame_id_mode) {
      const bool update = xd_.mode_ref_lf_delta_update || resilient;
      Bit(update);
      if (!update) return;
    }
    const auto write = [&](const int8_t(&deltas)[4], int8_t(&last_sent)[4]) {
      for (int i = 0; i < 4; ++i) {
        if (!cm_.frame_id_mode) {
          const bool changed = deltas[i] != last_sent[i] || resilient;
          Bit(changed);
          if (!changed) continue;
        }
        // Remembered so that the next frame sends only what differs from it.
        last_sent[i] = deltas[i];
        Literal(static_cast<uint32_t>(std::abs(deltas[i])) & 63, 6);
        // Zero gets the negative sign, which has no effect on a magnitude of 0.
        Bit(deltas[i] <= 0);
      }
    };
    write(xd_.ref_lf_deltas, xd_.last_ref_lf_deltas);
    write(xd_.mode_lf_deltas, xd_.last_mode_lf_deltas);
  }

  void WriteQuantisers() {
    Literal(static_cast<uint32_t>(cm_.base_qindex), 7);
    for (const int delta : {cm_.y1_dc_delta_q, cm_.y2_dc_delta_q, cm_.y2_ac_delta_q,
                            cm_.uv_dc_delta_q, cm_.uv_ac_delta_q}) {
      Optional(delta, 4);
    }
  }

  void WriteReferenceUpdates() {
    if (cm_.frame_type == VP8_KEY_FRAME || cm_.frame_id_mode) return;
    Bit(cm_.refresh_golden_frame);
    Bit(cm_.refresh_alt_ref_frame);
    // A buffer that this frame refreshes can't also be a copy of another one, so the copy choice
    // is sent only without a refresh.
    if (!cm_.refresh_golden_frame) Literal(static_cast<uint32_t>(cm_.copy_buffer_to_gf), 2);
    if (!cm_.refresh_alt_ref_frame) Literal(static_cast<uint32_t>(cm_.copy_buffer_to_arf), 2);
    Bit(cm_.ref_frame_sign_bias[GOLDEN_FRAME]);
    Bit(cm_.ref_frame_sign_bias[ALTREF_FRAME]);
  }

  // What follows may change the context, which comes back after a frame that doesn't keep it.
  void WriteRefreshFlags() {
    // Only key frames leave lasting probabilities here, so the loss of an inter frame doesn't
    // spoil the decoder's context for later ones.
    if (cpi_.config.error_resilient_mode & VP8_INDEPENDENT_PARTITIONS) {
      cm_.refresh_entropy_probs = cm_.frame_type == VP8_KEY_FRAME;
    }
    Bit(cm_.refresh_entropy_probs);
    if (cm_.frame_type != VP8_KEY_FRAME) Bit(cm_.refresh_last_frame);
    if (!cm_.refresh_entropy_probs) {
      cm_.saved_fc = cm_.fc;
      cpi_.saved_context_valid = true;
    }
  }

  void Bit(bool bit) { vp8_write_bool(bc_, bit, 128); }
  void Literal(uint32_t value, int bits) { vp8_write_literal(bc_, value, bits); }

 private:
  // A flag, the magnitude, then the sign: -3 in 4 bits becomes 1, 0011, 1, and zero is a single 0.
  // The magnitude must fit into `bits`, as higher ones would be lost.
  void Optional(int value, int bits) {
    Bit(value != 0);
    if (value == 0) return;
    Literal(static_cast<uint32_t>(std::abs(value)), bits);
    Bit(value < 0);
  }

  vp8_comp& cpi_;
  vp8_common& cm_;
  vp8_macroblockd& xd_;
  vp8_boolean_encoder* bc_;
};

void WriteFrameHeader(vp8_comp* cpi, vp8_boolean_encoder* bc) {
  const vp8_common& cm = cpi->common;
  HeaderWriter header(cpi, bc);
  if (cm.frame_type == VP8_KEY_FRAME) {
    header.Bit(false);  // colour space
    header.Bit(cm.clamp_type != 0);
  }
  if (cm.frame_id_mode) header.WriteFrameIds();
  header.WriteSegmentation();
  header.WriteLoopFilter();
  header.Literal(static_cast<uint32_t>(cm.log2_token_partitions), 2);
  header.WriteQuantisers();
  header.WriteReferenceUpdates();
  // Has to come before the coefficient updates, which overwrite the very probabilities that it may
  // save.
  header.WriteRefreshFlags();
  vp8_write_coef_prob_updates(cpi, bc);
  header.Bit(cm.mb_no_coeff_skip);
}

// The branches from the root to each token, worked out once at start-up so that WriteTokens needs
// no search of the tree.
struct TokenPaths {
  TokenPaths() { vp8_tree_paths(of, kVp8TokenTree); }
  vp8_tree_path of[VP8_TOKENS];
};
const TokenPaths kTokenPaths;

// The coder works on a copy, which the compiler can keep in registers.
void WriteTokens(vp8_boolean_encoder* shared, const vp8_token_probs& all_probs,
                 const vp8_token_list& list) {
  vp8_boolean_encoder bc = *shared;
  // Flattens type, band and context into the single index that a record holds. With 8 bands and 3
  // contexts, type 1, band 2 and context 1 are at (1 * 8 + 2) * 3 + 1 = 31.
  const auto* const probs_of =
      reinterpret_cast<const uint8_t(*)[kVp8TokenNodes]>(&all_probs[0][0][0][0]);
  for (const vp8_token_record* record = list.start; record != list.stop; ++record) {
    const uint8_t* const probs = probs_of[record->context];
    const vp8_tree_path path = kTokenPaths.of[record->token];
    // Where no end of block is possible, its decision at the root is left out. The walk then
    // starts at the second node, and the path is one bit shorter.
    int node = record->skip_end_of_block ? 2 : 0;
    for (int i = path.length - 1 - node / 2; i >= 0; --i) {
      const int bit = (path.bits >> i) & 1;
      vp8_write_bool(&bc, bit != 0, probs[node >> 1]);
      node = kVp8TokenTree[node + bit];
    }
    // Neither has extra bits or a sign.
    if (record->token == ZERO_TOKEN || record->token == END_OF_BLOCK_TOKEN) continue;
    if (record->token >= CATEGORY1_TOKEN) {
      const int category = record->token - CATEGORY1_TOKEN;
      static constexpr int kExtraBits[6] = {1, 2, 3, 4, 5, 11};
      const uint8_t* const extra_probs = kVp8ExtraBitProbs[category];
      // Bit 0 of `extra` is the sign, so the extra bits lie above it and go out from the highest
      // down. With two extra bits, 101 in binary writes 1 and 0, and leaves 1 as the sign.
      for (int i = 0, bit = kExtraBits[category]; bit > 0; ++i, --bit) {
        vp8_write_bool(&bc, ((record->extra >> bit) & 1) != 0, extra_probs[i]);
      }
    }
    // The same split as that of vp8_write_bool with a probability of 128, without the
    // multiplication: a range of 200 gives 100 either way.
    vp8_write_split(&bc, (record->extra & 1) != 0, (bc.range + 1) >> 1);
  }
  *shared = bc;
}

// Every `partitions`-th macroblock row. Answers the partition's size.
size_t WritePartition(vp8_comp* cpi, int partition, int partitions, uint8_t* dest,
                      uint8_t* dest_end) {
  // The first encoder belongs to the header and modes, so those of the tokens are shifted by one,
  // as are their sizes.
  vp8_boolean_encoder* const bc = &cpi->boolean_encoders[partition + 1];
  vp8_start_encode(bc, dest, dest_end, &cpi->common.error);
  // With 4 partitions, partition 1 takes rows 1, 5, 9 and so on. A partition beyond the last row
  // gets no tokens but is still started and stopped, so it has a valid size.
  for (int row = partition; row < cpi->common.mb_rows; row += partitions) {
    WriteTokens(bc, cpi->common.fc.token_probs, cpi->tplist[row]);
  }
  vp8_stop_encode(bc);
  return cpi->partition_sizes[partition + 1] = bc->position;
}

}  // namespace

size_t vp8_pack_bitstream(vp8_comp* cpi, uint8_t* dest, uint8_t* dest_end) {
  vp8_common& cm = cpi->common;
  const bool key_frame = cm.frame_type == VP8_KEY_FRAME;
  vp8_check_room(dest, kTagSize, dest_end, &cm.error);
  size_t size = kTagSize;
  // Inter frames carry their dimensions only where the frame-id mode lets them be resized.
  if (key_frame || (cm.frame_id_mode && cm.resize_inter_frames)) {
    uint8_t* const start = dest + size;
    vp8_check_room(start, kStartCodeAndSizeSize, dest_end, &cm.error);
    WriteLittleEndian(start, 0x2a019d, 3);
    // The dimension has the lower 14 bits and the scale the upper two: 640 with scale 1 is 640 +
    // 16384 = 17024.
    WriteLittleEndian(start + 3, static_cast<size_t>(cm.width | cm.horizontal_scale << 14), 2);
    WriteLittleEndian(start + 5, static_cast<size_t>(cm.height | cm.vertical_scale << 14), 2);
    size += kStartCodeAndSizeSize;
  }

  vp8_boolean_encoder* const bc = &cpi->boolean_encoders[0];
  vp8_start_encode(bc, dest + size, dest_end, &cm.error);
  WriteFrameHeader(cpi, bc);
  if (key_frame) {
    vp8_write_key_frame_modes(cpi, bc);
  } else {
    vp8_write_inter_frame_modes(cpi, bc);
  }
  vp8_stop_encode(bc);
  const size_t first_partition = bc->position;
  if (first_partition > kLargestFirstPartition) {
    vid_internal_error(&cm.error, VID_CODEC_CORRUPT_FRAME, "First partition too large");
  }
  // From the lowest bit: frame type, three bits of version, visibility, size. A visible key frame
  // of version 0 with 100 bytes gives 16 + 3200 = 3216. The size excludes the tag and the start
  // code.
  WriteLittleEndian(dest,
                    static_cast<size_t>(cm.frame_type) | static_cast<size_t>(cm.version & 7) << 1 |
                        static_cast<size_t>(cm.show_frame) << 4 | first_partition << 5,
                    kTagSize);
  size += first_partition;

  const int partitions = 1 << cm.log2_token_partitions;
  uint8_t* size_bytes = dest + size;
  // The last partition has no entry, as it reaches to the end of the frame.
  const size_t table_size = 3 * static_cast<size_t>(partitions - 1);
  if (table_size > 0) vp8_check_room(size_bytes, table_size, dest_end, &cm.error);
  size += table_size;
  // Counts everything ahead of the token partitions, the tag and this table included, unlike the
  // size in the tag.
  cpi->partition_sizes[0] = size;
  for (int i = 0; i < partitions; ++i, size_bytes += 3) {
    const size_t partition = WritePartition(cpi, i, partitions, dest + size, dest_end);
    // Known only once the partition is written, which is why room for the table was set aside
    // before.
    if (i + 1 < partitions) WriteLittleEndian(size_bytes, partition, 3);
    size += partition;
  }
  return size;
}

}  // namespace OrvanRTC
