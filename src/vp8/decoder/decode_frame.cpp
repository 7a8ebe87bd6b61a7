// Reads the frame header and finds the partitions.
#include <algorithm>
#include <cstring>

#include "vp8/common/vp8_prediction.h"
#include "vp8/common/vp8_quant.h"
#include "vp8/decoder/row_threads.h"
#include "vp8/decoder/vp8_decoder.h"

namespace OrvanRTC {
namespace {

constexpr size_t kTagSize = 3;
// The tag, three bytes of start code, and two each for width and height.
constexpr size_t kTagAndSizeSize = 10;

// Looks at bytes 3 to 5 without knowing the length. The caller's array is filled with zeros, so a
// short packet does not match.
bool HasStartCode(const uint8_t* bytes) {
  return bytes[3] == 0x9d && bytes[4] == 0x01 && bytes[5] == 0x2a;
}

// Frames may be encrypted from end to end.
void CopyPlain(const vp8d_comp& pbi, const uint8_t* source, uint8_t* dst, int count) {
  if (pbi.decrypt_cb) {
    pbi.decrypt_cb(pbi.decrypt_state, source, dst, count);
  } else {
    std::memcpy(dst, source, count);
  }
}

// What the stream starts anew with.
void ResetForKeyFrame(vp8d_comp* pbi) {
  vp8_common* const cm = &pbi->common;
  vp8_macroblockd* const xd = &pbi->mb;
  std::memcpy(cm->fc.vector_probs, kVp8DefaultVectorProbs, sizeof(cm->fc.vector_probs));
  vp8_init_mbmode_probs(cm);
  vp8_default_coef_probs(cm);

  // These values outlive a frame, and an inter frame may leave them unsent, so nothing from before
  // the key frame may remain.
  std::fill_n(xd->segment_quantiser, 4, int8_t{0});
  std::fill_n(xd->segment_filter_level, 4, int8_t{0});
  xd->segment_data_absolute = false;
  std::fill_n(xd->ref_lf_deltas, 4, int8_t{0});
  std::fill_n(xd->mode_lf_deltas, 4, int8_t{0});

  // A key frame replaces every reference. ReadReferenceUpdates returns at once for it and relies
  // on these values.
  cm->refresh_golden_frame = cm->refresh_alt_ref_frame = true;
  cm->copy_buffer_to_gf = cm->copy_buffer_to_arf = 0;
  std::fill_n(cm->ref_frame_sign_bias, VP8_REFERENCE_FRAMES, false);
}

// Each method takes its bits from the same header_bool_decoder, so the calls must come in the
// order of the stream. StartTokenDecoders reads its two bits from it as well, between
// ReadLoopFilter and ReadQuantisers.
class HeaderReader {
 public:
  explicit HeaderReader(vp8d_comp* pbi)
      : pbi_(*pbi), cm_(pbi->common), xd_(pbi->mb), decoder_(pbi->header_bool_decoder) {}

  // False when the frame builds on one that is gone.
  bool ReadFrameId() {
    cm_.frame_id = decoder_.ReadLiteral(28);
    cm_.yv12_fb[cm_.new_fb_idx].frame_id = cm_.frame_id;
    if (cm_.frame_type == VP8_KEY_FRAME) {
      cm_.key_frame_id = cm_.ref2_frame_id = cm_.frame_id;
      // Nothing after a key frame may refer to older frames, so all buffers but the one being
      // decoded are released.
      for (int i = 0; i < kVp8FrameBuffers; ++i) {
        if (i != cm_.new_fb_idx) cm_.fb_idx_ref_cnt[i] = 0;
      }
      return true;
    }
    // The stream holds the distance minus 1: for frame 100, a 4 means frame 95.
    cm_.last_ref_frame_id = cm_.frame_id - decoder_.ReadLiteral(8) - 1;
    cm_.ref2_frame_id = cm_.frame_id - decoder_.ReadLiteral(8) - 1;
    for (int i = 0; i < kVp8FrameBuffers; ++i) {
      // A released buffer still carries its old id, so the count has to be checked too.
      if (cm_.fb_idx_ref_cnt[i] == 0 || cm_.yv12_fb[i].frame_id != cm_.last_ref_frame_id) continue;
      cm_.lst_fb_idx = i;
      pbi_.frames[LAST_FRAME] = &cm_.yv12_fb[i];
      return true;
    }
    return false;
  }

  void ReadSegmentation() {
    xd_.segmentation_enabled = decoder_.ReadBit();
    // Without segmentation neither flag is in the stream, so the short circuit also keeps the
    // reading position right.
    xd_.update_mb_segmentation_map = xd_.segmentation_enabled && decoder_.ReadBit();
    xd_.update_mb_segmentation_data = xd_.segmentation_enabled && decoder_.ReadBit();
    if (xd_.update_mb_segmentation_data) {
      xd_.segment_data_absolute = decoder_.ReadBit();
      // A value that is not sent becomes 0; it does not keep its earlier one, as the deltas of
      // ReadLoopFilter do.
      for (int8_t& value : xd_.segment_quantiser) value = ReadOptional(7);
      for (int8_t& value : xd_.segment_filter_level) value = ReadOptional(6);
    }
    if (xd_.update_mb_segmentation_map) {
      for (uint8_t& p : xd_.segment_tree_probs) {
        // Probabilities that are not sent go back to 255 with each new map.
        p = static_cast<uint8_t>(decoder_.ReadBit() ? decoder_.ReadLiteral(8) : 255);
      }
    }
  }

  void ReadLoopFilter() {
    cm_.filter_type = decoder_.ReadBit() ? VP8_SIMPLE_LOOPFILTER : VP8_NORMAL_LOOPFILTER;
    cm_.filter_level = decoder_.ReadLiteral(6);
    cm_.sharpness_level = decoder_.ReadLiteral(3);
    xd_.mode_ref_lf_delta_enabled = decoder_.ReadBit();
    if (!xd_.mode_ref_lf_delta_enabled) return;
    // In the frame-id mode every frame has them all, as the one before may be lost.
    const bool always = cm_.frame_id_mode;
    if (!always && !decoder_.ReadBit()) return;
    for (auto* const deltas : {&xd_.ref_lf_deltas, &xd_.mode_lf_deltas}) {
      for (int8_t& delta : *deltas) {
        // A delta without an update keeps its value from earlier frames. Six bits and a sign give
        // -63..63.
        if (always || decoder_.ReadBit()) delta = static_cast<int8_t>(decoder_.ReadSigned(6));
      }
    }
  }

  void ReadQuantisers() {
    cm_.base_qindex = decoder_.ReadLiteral(7);
    bool changed = false;
    for (int32_t* const delta : {&cm_.y1_dc_delta_q, &cm_.y2_dc_delta_q, &cm_.y2_ac_delta_q,
                                 &cm_.uv_dc_delta_q, &cm_.uv_ac_delta_q}) {
      const int value = ReadOptional(4);
      changed |= value != *delta;
      *delta = value;
    }
    // The tables depend on the deltas and not on this frame's base_qindex, so a new index alone
    // does not rebuild them.
    if (changed) vp8cx_init_de_quantizer(&cm_);
    vp8_mb_init_dequantizer(&cm_, &xd_);
  }

  void ReadReferenceUpdates() {
    if (cm_.frame_type == VP8_KEY_FRAME) return;
    cm_.refresh_golden_frame = cm_.refresh_alt_ref_frame = false;
    cm_.copy_buffer_to_gf = cm_.copy_buffer_to_arf = 0;
    if (cm_.frame_id_mode) return;  // LAST is the only reference there
    cm_.refresh_golden_frame = decoder_.ReadBit();
    cm_.refresh_alt_ref_frame = decoder_.ReadBit();
    // A copy is only coded for a buffer that this frame does not refresh; otherwise the 0 from
    // above stands.
    if (!cm_.refresh_golden_frame) cm_.copy_buffer_to_gf = decoder_.ReadLiteral(2);
    if (!cm_.refresh_alt_ref_frame) cm_.copy_buffer_to_arf = decoder_.ReadLiteral(2);
    cm_.ref_frame_sign_bias[GOLDEN_FRAME] = decoder_.ReadBit();
    cm_.ref_frame_sign_bias[ALTREF_FRAME] = decoder_.ReadBit();
  }

  void ReadProbabilities() {
    cm_.refresh_entropy_probs = decoder_.ReadBit();
    // Must precede every probability update, here and in vp8_decode_mode_mvs, as vp8_decode_frame
    // restores this copy after the rows. On a key frame it already holds the defaults.
    if (!cm_.refresh_entropy_probs) cm_.saved_fc = cm_.fc;
    cm_.refresh_last_frame = cm_.frame_type == VP8_KEY_FRAME || decoder_.ReadBit();
    uint8_t* p = &cm_.fc.token_probs[0][0][0][0];
    const uint8_t* update = &kVp8TokenUpdateProbs[0][0][0][0];
    // Walks the four dimensions as one run of 4 * 8 * 3 * 11 = 1056 probabilities; at one byte
    // each, sizeof is also their count.
    for (size_t i = 0; i < sizeof(vp8_token_probs); ++i) {
      if (decoder_.Read(update[i])) p[i] = static_cast<uint8_t>(decoder_.ReadLiteral(8));
    }
  }

 private:
  // 0 when it is absent.
  int8_t ReadOptional(int bits) {
    // The widest use, 7 bits and a sign, gives -127..127 and so fits int8_t.
    return static_cast<int8_t>(decoder_.ReadBit() ? decoder_.ReadSigned(bits) : 0);
  }

  vp8d_comp& pbi_;
  vp8_common& cm_;
  vp8_macroblockd& xd_;
  vp8_bool_decoder& decoder_;
};

// `first_partition_end` lies in the first fragment. The sizes of all token partitions but the last
// follow there; the partitions come after them and may go on in further fragments, none of them
// over the end of one.
void StartTokenDecoders(vp8d_comp* pbi, const uint8_t* first_partition_end) {
  vp8_common* const cm = &pbi->common;
  const vp8_fragments& fragments = pbi->fragments;
  const int log2_partitions = pbi->header_bool_decoder.ReadLiteral(2);
  // Past the end of the data the two bits are mere padding, so the previous number of partitions
  // stays.
  if (!pbi->header_bool_decoder.HasOverrun()) cm->log2_token_partitions = log2_partitions;
  const int partitions = 1 << cm->log2_token_partitions;

  int fragment = 0;
  const uint8_t* end = fragments.ptrs[0] + fragments.sizes[0];
  // Three bytes for each partition but the last: 9 for four partitions, none for a single one.
  const int table_size = 3 * (partitions - 1);
  if (end - first_partition_end < table_size) {
    vid_internal_error(&cm->error, VID_CODEC_CORRUPT_FRAME, "Truncated partition size data");
  }
  uint8_t table[3 * kVp8MaxTokenPartitions] = {};
  CopyPlain(*pbi, first_partition_end, table, table_size);
  const uint8_t* size_bytes = table;
  const uint8_t* data = first_partition_end + table_size;

  for (int i = 0; i < partitions; ++i, size_bytes += 3) {
    // Moves on only when the fragment is used up, and passes over empty ones.
    while (data == end && fragment + 1 < fragments.count) {
      ++fragment;
      data = fragments.ptrs[fragment];
      end = data + fragments.sizes[fragment];
    }
    const size_t left = static_cast<size_t>(end - data);
    // Sizes have their low byte first: 0x10, 0x02, 0x00 is 528. The last partition takes whatever
    // its fragment has left.
    const size_t size =
        i == partitions - 1 ? left : size_bytes[0] | size_bytes[1] << 8 | size_bytes[2] << 16;
    if (size == 0 || size > left) {
      vid_internal_error(&cm->error, VID_CODEC_CORRUPT_FRAME,
                         "Truncated packet or corrupt partition %d length", i + 1);
    }
    pbi->token_bool_decoders[i].Start(data, size, pbi->decrypt_cb, pbi->decrypt_state);
    data += size;
  }
}

}  // namespace

// Leaves the decoder as it is and writes only `error` and `tag`. The dimensions and scales are set
// only when has_size is.
bool vp8_read_frame_tag(const vp8d_comp* pbi, vid_internal_error_info* error, vp8_frame_tag* tag) {
  const uint8_t* const data = pbi->fragments.ptrs[0];
  const size_t size = pbi->fragments.sizes[0];
  const auto refuse = [error](vid_codec_err_t code, const char* text) {
    vid_internal_error(error, code, "%s", text);
    return false;
  };
  if (size < kTagSize) return refuse(VID_CODEC_CORRUPT_FRAME, "Truncated packet");

  uint8_t bytes[kTagAndSizeSize] = {};
  const int there = static_cast<int>(std::min(size, sizeof(bytes)));
  CopyPlain(*pbi, data, bytes, there);
  // From the lowest bit: 1 for the frame type, 3 for the version, 1 for showing, 19 for the size.
  // Bytes 0x50, 0x01, 0x00 make 336: a key frame of version 0, shown, with a first partition of 10
  // bytes.
  const uint32_t word = bytes[0] | bytes[1] << 8 | bytes[2] << 16;
  tag->key_frame = (word & 1) == 0;
  tag->version = word >> 1 & 7;
  tag->show_frame = word >> 4 & 1;
  tag->first_partition_size = word >> 5;
  // In the frame-id mode an inter frame may carry its dimensions too, and the start code tells.
  tag->has_size = tag->key_frame || (pbi->common.frame_id_mode && HasStartCode(bytes));
  tag->length = tag->has_size ? kTagAndSizeSize : kTagSize;
  if (size < tag->length) return refuse(VID_CODEC_CORRUPT_FRAME, "Truncated packet");
  // The check above ensures that the subtraction cannot wrap around.
  if (tag->first_partition_size > size - tag->length) {
    return refuse(VID_CODEC_CORRUPT_FRAME, "Truncated packet or corrupt partition 0 length");
  }
  if (tag->has_size) {
    if (!HasStartCode(bytes)) return refuse(VID_CODEC_UNSUP_BITSTREAM, "Invalid frame sync code");
    const int width = bytes[6] | bytes[7] << 8;
    const int height = bytes[8] | bytes[9] << 8;
    // The low 14 bits are the size and the top 2 the scale: 0x4280 is 640 with scale 1.
    tag->width = width & 0x3fff;
    tag->height = height & 0x3fff;
    tag->horizontal_scale = width >> 14;
    tag->vertical_scale = height >> 14;
  }
  return true;
}

int vp8_decode_frame(vp8d_comp* pbi, const vp8_frame_tag& tag) {
  vp8_common* const cm = &pbi->common;
  vp8_macroblockd* const xd = &pbi->mb;
  // Without a key frame there is nothing to predict from.
  if (!tag.key_frame && !pbi->decoded_key_frame) return -1;

  cm->last_frame_type = cm->frame_type;
  cm->frame_type = xd->frame_type = tag.key_frame ? VP8_KEY_FRAME : VP8_INTER_FRAME;
  cm->version = tag.version;
  cm->show_frame = tag.show_frame;
  if (tag.has_size) {
    cm->horizontal_scale = tag.horizontal_scale;
    cm->vertical_scale = tag.vertical_scale;
  }
  vp8_setup_version(cm);
  vp8_choose_predictors(*cm, xd);
  // Comes before the header is read, since the header's updates are applied on top of these
  // defaults.
  if (tag.key_frame) ResetForKeyFrame(pbi);
  xd->mode_info_context = cm->mode_info;
  xd->mode_info_stride = cm->mode_info_stride;
  xd->corrupted = false;

  const uint8_t* const first_partition = pbi->fragments.ptrs[0] + tag.length;
  // The decoder gets the rest of the fragment, not just the first partition, so HasOverrun speaks
  // of the fragment's end.
  pbi->header_bool_decoder.Start(first_partition, pbi->fragments.sizes[0] - tag.length,
                                 pbi->decrypt_cb, pbi->decrypt_state);
  HeaderReader header(pbi);
  if (tag.key_frame) {
    // Read only to get past it.
    pbi->header_bool_decoder.ReadBit();  // colour space
    cm->clamp_type = pbi->header_bool_decoder.ReadBit();
  }
  if (cm->frame_id_mode && !header.ReadFrameId()) return -11;
  header.ReadSegmentation();
  header.ReadLoopFilter();
  StartTokenDecoders(pbi, first_partition + tag.first_partition_size);
  header.ReadQuantisers();
  header.ReadReferenceUpdates();
  header.ReadProbabilities();
  vp8_decode_mode_mvs(pbi);

  // Modes that ended too early damage the picture. Where that means that nobody will see it, or
  // build on it, it is not even built.
  bool damaged = pbi->header_bool_decoder.HasOverrun();
  // A damaged frame is still built once a key frame has been decoded, except in the frame-id mode.
  if (!damaged || (pbi->decoded_key_frame && !cm->frame_id_mode)) {
    vp8_start_rows(pbi);
    // The threads are used only with more than one token partition.
    damaged |= pbi->row_threads && cm->log2_token_partitions > 0 ? pbi->row_threads->DecodeRows()
                                                                 : vp8_decode_mb_rows(pbi);
  }
  pbi->frames[0]->corrupted = damaged;
  // Only now, as the rows are decoded with this frame's own probabilities.
  if (!cm->refresh_entropy_probs) cm->fc = cm->saved_fc;

  // Concerns the first key frame alone. Later damaged frames are just marked as corrupted, and the
  // call still returns 0.
  if (!pbi->decoded_key_frame) {
    if (pbi->frames[0]->corrupted) {
      vid_internal_error(&cm->error, VID_CODEC_CORRUPT_FRAME,
                         "A stream must start with a complete key frame");
    }
    pbi->decoded_key_frame = true;
  }
  return 0;
}

}  // namespace OrvanRTC
