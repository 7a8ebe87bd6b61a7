#include "modules/video_coding/codecs/avcodec/decoder/access_unit_syntax.h"

#include <algorithm>
#include <cstddef>

#include "common/byte_order.h"

namespace OrvanRTC {
namespace {

enum NalUnitType { kNalSlice = 1, kNalIdrSlice = 5, kNalSei = 6, kNalSps = 7, kNalPps = 8 };

// Takes the next unit off the front; empty when there is none behind a start code.
std::span<const uint8_t> TakeUnit(std::span<const uint8_t>* rest) {
  const size_t size = rest->size();
  size_t begin = 0;
  while (begin < size && (*rest)[begin] == 0) ++begin;
  if (begin < 2 || begin == size || (*rest)[begin] != 1) return {};
  ++begin;
  constexpr uint8_t kStartCode[] = {0, 0, 1};
  const auto next = std::search(rest->begin() + static_cast<ptrdiff_t>(begin), rest->end(),
                                std::begin(kStartCode), std::end(kStartCode));
  auto end = static_cast<size_t>(next - rest->begin());
  while (end > begin && (*rest)[end - 1] == 0) --end;
  const std::span<const uint8_t> unit = rest->subspan(begin, end - begin);
  *rest = rest->subspan(end);
  return unit;
}

// Removes the bytes that keep start codes out of a unit; false when one is missing or needless.
bool RemoveEmulationPrevention(std::span<const uint8_t> unit, std::vector<uint8_t>* payload) {
  payload->resize(unit.size());
  uint8_t* to = payload->data();
  int zeros = 0;
  for (size_t i = 0; i < unit.size(); ++i) {
    const uint8_t byte = unit[i];
    if (zeros == 2) {
      if (byte < 3) return false;
      zeros = 0;
      if (byte == 3 && i + 1 < unit.size()) {
        if (unit[i + 1] > 3) return false;
        continue;
      }
    }
    zeros = byte == 0 ? zeros + 1 : 0;
    *to++ = byte;
  }
  payload->resize(static_cast<size_t>(to - payload->data()));
  return true;
}

void SkipScalingList(int entries, BitString* bits) {
  int last = 8, next = 8;
  for (int i = 0; i < entries && next != 0; ++i) {
    next = static_cast<int>((last + bits->ReadSigned()) & 0xFF);
    if (next != 0) last = next;
  }
}

// Only the fields behind them count.
void SkipSliceGroups(int groups, BitString* bits) {
  const int map_type = bits->ReadUpTo(6);
  switch (map_type) {
    case 0:
      for (int i = 0; i < groups; ++i) bits->ReadUnsigned();
      break;
    case 2:
      for (int i = 0; i < 2 * (groups - 1); ++i) bits->ReadUnsigned();
      break;
    case 3:
    case 4:
    case 5:
      bits->ReadFlag();
      bits->ReadUnsigned();
      break;
    case 6: {
      const int id_bits = groups > 4 ? 3 : groups > 2 ? 2 : 1;
      bits->Skip((bits->ReadUnsigned() + 1) * static_cast<uint64_t>(id_bits));
      break;
    }
    default:
      break;
  }
}

// There is one active reference, which one operation may replace.
bool ReadReferenceMove(BitString* bits, ReferenceMove* move) {
  *move = {};
  if (!bits->ReadFlag()) return true;
  move->operation = bits->ReadUpTo(3);
  if (move->operation == 3) return true;
  move->number = static_cast<uint32_t>(bits->ReadUnsigned());
  return bits->ReadUpTo(3) == 3;
}

void SkipWeights(const ReceivedSps& sps, int lists, BitString* bits) {
  const bool chroma = !sps.monochrome && !sps.separate_colour_plane;
  bits->ReadUnsigned();
  if (chroma) bits->ReadUnsigned();
  for (int list = 0; list < lists; ++list) {
    for (const int values : {2, 4}) {
      if (values == 4 && !chroma) continue;
      if (!bits->ReadFlag()) continue;
      for (int i = 0; i < values; ++i) bits->ReadSigned();
    }
  }
}

bool ReadMemoryOperations(BitString* bits, ReceivedSlice* slice) {
  slice->memory_operation_count = 0;
  while (const int operation = bits->ReadUpTo(6)) {
    if (slice->memory_operation_count == static_cast<int>(slice->memory_operations.size())) {
      return false;
    }
    MemoryOperation& entry = slice->memory_operations[slice->memory_operation_count++];
    entry.operation = operation;
    if (operation != 5) entry.number = static_cast<uint32_t>(bits->ReadUnsigned());
    if (operation == 3) bits->ReadUnsigned();
  }
  return !bits->Failed();
}

// Type and size of a message are written as a sum of bytes, all but the last 255.
uint64_t ReadSeiNumber(BigEndianReader* reader) {
  uint64_t sum = 0;
  uint8_t byte;
  do {
    byte = reader->Read8();
    sum += byte;
  } while (byte == 255);
  return sum;
}

bool ParseSei(std::span<const uint8_t> payload, ReceivedAccessUnit* unit) {
  constexpr uint64_t kExpectedReferences = 99;
  constexpr uint8_t kStopByte = 0x80;
  size_t position = 0;
  while (position < payload.size() && payload[position] != kStopByte) {
    BigEndianReader reader(payload.subspan(position));
    const uint64_t type = ReadSeiNumber(&reader);
    const uint64_t size = ReadSeiNumber(&reader);
    LittleEndianReader message(reader.ReadBytes(size));
    if (reader.Failed()) return false;
    position += reader.Position();
    if (type != kExpectedReferences) continue;
    for (std::optional<uint32_t>& expected : unit->expected_references) {
      if (message.Remaining() >= sizeof(uint32_t)) expected = message.Read32();
    }
  }
  return position < payload.size();
}

}  // namespace

bool AccessUnitSyntax::Parse(std::span<const uint8_t> data, ReceivedAccessUnit* unit) {
  while (!data.empty() && data.back() == 0) data = data.first(data.size() - 1);
  while (!data.empty()) {
    const std::span<const uint8_t> bytes = TakeUnit(&data);
    if (bytes.empty() || !ParseUnit(bytes, unit)) return false;
  }
  return unit->slice.has_value();
}

bool AccessUnitSyntax::ParseUnit(std::span<const uint8_t> bytes, ReceivedAccessUnit* unit) {
  const bool forbidden_zero_bit = (bytes[0] & 0x80) != 0;
  const int nal_ref_idc = bytes[0] >> 5 & 3;
  const int type = bytes[0] & 0x1F;
  if (forbidden_zero_bit || !RemoveEmulationPrevention(bytes.subspan(1), &payload_)) return false;
  BitString bits(payload_);
  switch (type) {
    case kNalSlice:
    case kNalIdrSlice:
      return ParseSlice(nal_ref_idc, type == kNalIdrSlice, &bits, &unit->slice.emplace());
    case kNalSei:
      return ParseSei(payload_, unit);
    case kNalSps:
      return ParseSps(&bits);
    case kNalPps:
      return ParsePps(&bits);
    default:
      return true;
  }
}

bool AccessUnitSyntax::ParseSps(BitString* bits) {
  ReceivedSps sps;
  const uint32_t profile_idc = bits->ReadBits(8);
  bits->Skip(16);  // constraints and level
  const int id = bits->ReadUpTo(static_cast<int>(sps_.size()) - 1);
  if (bits->Failed()) return false;
  // Slices that name a set beyond the model must not be judged by the one before it.
  sps_[id].reset();

  switch (profile_idc) {
    case 66:
    case 77:
    case 88:
      break;
    case 44:
    case 100:
    case 110:
    case 122:
    case 244: {
      const int chroma_format_idc = bits->ReadUpTo(3);
      sps.monochrome = chroma_format_idc == 0;
      if (chroma_format_idc == 3) sps.separate_colour_plane = bits->ReadFlag();
      for (int i = 0; i < 2; ++i) bits->ReadUpTo(8);  // bit depths, from 8 on
      bits->ReadFlag();                               // qpprime_y_zero_transform_bypass_flag
      if (bits->ReadFlag()) {
        const int lists = chroma_format_idc == 3 ? 12 : 8;
        for (int i = 0; i < lists; ++i) {
          if (bits->ReadFlag()) SkipScalingList(i < 6 ? 16 : 64, bits);
        }
      }
      break;
    }
    default:
      return false;
  }
  sps.log2_max_frame_num = 4 + bits->ReadUpTo(12);
  sps.pic_order_cnt_type = bits->ReadUpTo(2);
  if (sps.pic_order_cnt_type == 1) return false;
  if (sps.pic_order_cnt_type == 0) sps.log2_max_pic_order_cnt_lsb = 4 + bits->ReadUpTo(12);
  sps.max_num_ref_frames = bits->ReadUpTo(kMaxH264References);
  const bool gaps_in_frame_num_allowed = bits->ReadFlag();
  sps.width = 16 * static_cast<int64_t>(bits->ReadUnsigned() + 1);
  sps.height = 16 * static_cast<int64_t>(bits->ReadUnsigned() + 1);
  const bool frame_mbs_only = bits->ReadFlag();
  if (gaps_in_frame_num_allowed || !frame_mbs_only) return false;
  bits->ReadFlag();        // direct_8x8_inference_flag
  if (bits->ReadFlag()) {  // cropping: left, right, top, bottom
    for (int64_t* const side : {&sps.width, &sps.width, &sps.height, &sps.height}) {
      *side -= 2 * static_cast<int64_t>(bits->ReadUnsigned());
    }
  }
  if (bits->Failed()) return false;
  sps_[id] = sps;
  return true;
}

bool AccessUnitSyntax::ParsePps(BitString* bits) {
  ReceivedPps pps;
  const int id = bits->ReadUpTo(static_cast<int>(pps_.size()) - 1);
  pps.seq_parameter_set_id = bits->ReadUpTo(static_cast<int>(sps_.size()) - 1);
  bits->ReadFlag();  // entropy_coding_mode_flag
  pps.bottom_field_pic_order_in_frame_present = bits->ReadFlag();
  const int slice_groups = 1 + bits->ReadUpTo(7);
  if (slice_groups > 1) SkipSliceGroups(slice_groups, bits);
  for (int& active : pps.num_ref_idx_active_minus1) active = bits->ReadUpTo(31);
  pps.weighted_pred = bits->ReadFlag();
  pps.weighted_bipred_idc = static_cast<int>(bits->ReadBits(2));
  for (int i = 0; i < 3; ++i) bits->ReadSigned();  // quantisers
  bits->Skip(2);                                   // deblocking control, constrained intra
  pps.redundant_pic_cnt_present = bits->ReadFlag();
  if (bits->Failed()) return false;
  pps_[id] = pps;
  return true;
}

bool AccessUnitSyntax::ParseSlice(int nal_ref_idc, bool idr, BitString* bits,
                                  ReceivedSlice* slice) {
  bits->ReadUnsigned();  // first_mb_in_slice
  const int type = bits->ReadUpTo(9) % 5;
  const std::optional<ReceivedPps>& pps = pps_[bits->ReadUpTo(static_cast<int>(pps_.size()) - 1)];
  if (bits->Failed() || type > 2 || !pps || !sps_[pps->seq_parameter_set_id]) return false;
  slice->type = static_cast<ReceivedSliceType>(type);
  slice->sps = *sps_[pps->seq_parameter_set_id];
  slice->idr = idr;
  slice->reference = nal_ref_idc != 0;
  const ReceivedSps& sps = slice->sps;
  const int lists = slice->type == ReceivedSliceType::kB   ? 2
                    : slice->type == ReceivedSliceType::kP ? 1
                                                           : 0;
  if (idr && lists > 0) return false;

  if (sps.separate_colour_plane) bits->Skip(2);
  slice->frame_num = static_cast<int>(bits->ReadBits(sps.log2_max_frame_num));
  if (idr) bits->ReadUnsigned();  // idr_pic_id
  if (sps.pic_order_cnt_type == 0) {
    slice->pic_order_cnt_lsb = static_cast<int>(bits->ReadBits(sps.log2_max_pic_order_cnt_lsb));
    if (pps->bottom_field_pic_order_in_frame_present) bits->ReadSigned();
  }
  if (pps->redundant_pic_cnt_present) bits->ReadUnsigned();
  if (lists == 2) bits->ReadFlag();  // direct_spatial_mv_pred_flag
  const bool overridden = lists > 0 && bits->ReadFlag();
  for (int list = 0; list < lists; ++list) {
    if ((overridden ? bits->ReadUpTo(31) : pps->num_ref_idx_active_minus1[list]) > 0) return false;
  }
  for (int list = 0; list < lists; ++list) {
    if (!ReadReferenceMove(bits, &slice->moves[list])) return false;
  }
  if ((lists == 1 && pps->weighted_pred) || (lists == 2 && pps->weighted_bipred_idc == 1)) {
    SkipWeights(sps, lists, bits);
  }
  if (slice->reference && idr) {
    bits->ReadFlag();  // no_output_of_prior_pics_flag
    slice->long_term_reference = bits->ReadFlag();
  } else if (slice->reference) {
    slice->adaptive_marking = bits->ReadFlag();
    if (slice->adaptive_marking && !ReadMemoryOperations(bits, slice)) return false;
  }
  return !bits->Failed();  // nothing behind this bears on references
}

}  // namespace OrvanRTC
