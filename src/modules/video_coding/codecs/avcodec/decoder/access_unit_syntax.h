// Takes from the units of an H.264 stream what decides about references: parameter sets, slice
// headers and the numbers of the sender's own SEI message. The names are those of ITU-T H.264.
#ifndef MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_ACCESS_UNIT_SYNTAX_H_
#define MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_ACCESS_UNIT_SYNTAX_H_

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "modules/video_coding/codecs/avcodec/decoder/bit_string.h"

namespace OrvanRTC {

constexpr int kMaxH264References = 16;

struct ReceivedSps {
  bool separate_colour_plane = false;
  bool monochrome = false;
  int log2_max_frame_num = 4;
  int pic_order_cnt_type = 0;  // 0 or 2
  int log2_max_pic_order_cnt_lsb = 4;
  int max_num_ref_frames = 0;
  int64_t width = 0;  // visible
  int64_t height = 0;
};

struct ReceivedPps {
  int seq_parameter_set_id = 0;
  bool bottom_field_pic_order_in_frame_present = false;
  int num_ref_idx_active_minus1[2] = {};
  bool weighted_pred = false;
  int weighted_bipred_idc = 0;
  bool redundant_pic_cnt_present = false;
};

// What moves to the front of a reference list.
struct ReferenceMove {
  int operation = 3;  // 0 subtract, 1 add, 2 long-term, 3 none
  uint32_t number = 0;
};

struct MemoryOperation {
  int operation = 0;
  uint32_t number = 0;
};

enum class ReceivedSliceType { kP = 0, kB = 1, kI = 2 };

struct ReceivedSlice {
  ReceivedSliceType type = ReceivedSliceType::kI;
  ReceivedSps sps;
  bool idr = false;
  bool reference = false;  // others may refer to the picture
  int frame_num = 0;
  int pic_order_cnt_lsb = 0;
  std::array<ReferenceMove, 2> moves;  // of list 0 and list 1
  bool long_term_reference = false;    // IDR pictures only
  bool adaptive_marking = false;
  std::array<MemoryOperation, 2 * kMaxH264References> memory_operations;
  int memory_operation_count = 0;
};

struct ReceivedAccessUnit {
  std::optional<ReceivedSlice> slice;  // the last one; the first slices say the same
  // The sender's numbers of the pictures that must stand first in list 0 and list 1.
  std::array<std::optional<uint32_t>, 2> expected_references;
};

// Keeps the parameter sets from one access unit to the next.
class AccessUnitSyntax {
 public:
  // False when something in it is cut off, out of range or beyond what the reference model covers:
  // fields, several active references, switching slices. A slice is there whenever it is true.
  bool Parse(std::span<const uint8_t> data, ReceivedAccessUnit* unit);

 private:
  bool ParseUnit(std::span<const uint8_t> bytes, ReceivedAccessUnit* unit);
  bool ParseSps(BitString* bits);
  bool ParsePps(BitString* bits);
  bool ParseSlice(int nal_ref_idc, bool idr, BitString* bits, ReceivedSlice* slice);

  std::array<std::optional<ReceivedSps>, 32> sps_;
  std::array<std::optional<ReceivedPps>, 256> pps_;
  std::vector<uint8_t> payload_;  // of the unit in work, without emulation prevention
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_AVCODEC_DECODER_ACCESS_UNIT_SYNTAX_H_
