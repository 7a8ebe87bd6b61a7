/*
 * Turns the bytes of a compound RTCP packet into a sequence of kinds, one for each call, with the
 * fields in a single record that later calls overwrite. It is a state machine: at the top level it
 * reads a common header and sets the end of that block, and the state then says which items to
 * expect up to this end. A missing or malformed item makes it skip the rest of the block and go on
 * with the next header, while a bad header or a report that is too short ends the walk. Begin
 * starts again from the front at any time.
 */
#include "modules/rtp_rtcp/rtcp/rtcp_packet_parser.h"

#include <algorithm>

namespace OrvanRTC::RTCPUtility {
namespace {

constexpr size_t kHeaderLength = 4;

enum RtcpType : uint8_t {
  kIjType = 195,
  kSrType = 200,
  kRrType = 201,
  kSdesType = 202,
  kByeType = 203,
  kAppType = 204,
  kRtpfbType = 205,
  kPsfbType = 206,
  kXrType = 207,
};

struct CommonHeader {
  // Not valid when there are fewer bytes, or the version is another one.
  explicit CommonHeader(std::span<const uint8_t> data) {
    BigEndianReader reader(data);
    const uint8_t first = reader.Read8();
    type = reader.Read8();
    // The field counts 32-bit words without the first one, so 6 means (6 + 1) * 4 = 28 bytes, and
    // 0 still gives the 4 of the header.
    length = (size_t{reader.Read16()} + 1) * 4;
    count = first & 0x1F;
    valid = !reader.Failed() && first >> 6 == 2;
  }

  bool valid;
  uint8_t count;  // of items, or the format of a feedback message
  uint8_t type;
  size_t length;  // bytes
};

// Rates travel as a short number and how far it is to be shifted, which may be far beyond 32 bits.
uint32_t Rate(uint32_t mantissa, int exponent, uint32_t divisor) {
  if (mantissa == 0) return 0;
  // Even a mantissa of 1, shifted by 46 and divided by 1000, is about 7 * 10^10, too much for 32
  // bits. Up to 45, the widest mantissa used here, 18 bits, stays below 2^63, so the 64-bit shift
  // loses nothing.
  if (exponent > 45) return UINT32_MAX;
  return static_cast<uint32_t>(
      std::min<uint64_t>((uint64_t{mantissa} << exponent) / divisor, UINT32_MAX));
}

}  // namespace

RtcpPacketParser::RtcpPacketParser(std::span<const uint8_t> data, bool reduced_size_allowed)
    : data_(data) {
  // Looks at the first header alone; ParseTopLevel checks the later ones when it gets there.
  const CommonHeader header(data);
  valid_ =
      header.valid && (reduced_size_allowed || header.type == kSrType || header.type == kRrType);
}

PacketKind RtcpPacketParser::Begin() {
  cursor_ = block_end_ = 0;
  state_ = State::kTopLevel;
  return Iterate();
}

// Tries an item first and then the next header. A receiver report with two blocks thus gives kRr,
// kReportBlock, kReportBlock and then whatever follows it. After the end, each further call gives
// kNotValid again.
PacketKind RtcpPacketParser::Iterate() {
  kind_ = PacketKind::kNotValid;
  if (!valid_) return kind_;
  if (state_ != State::kTopLevel) {
    kind_ = ParseItem();
    if (kind_ != PacketKind::kNotValid) return kind_;
    EndBlock();  // no further item, or one that makes no sense
  }
  kind_ = ParseTopLevel();
  return kind_;
}

// Jumps to the announced end, not to where reading stopped, so that unread items or trailing text
// are not taken for a header.
void RtcpPacketParser::EndBlock() {
  cursor_ = block_end_;
  state_ = State::kTopLevel;
}

PacketKind RtcpPacketParser::ParseTopLevel() {
  for (;;) {
    const CommonHeader header(data_.subspan(cursor_));
    // The announced length is held against what is left before block_end_ is set, which keeps the
    // block's reader inside the data. A valid header stands for at least 4 bytes, so each block
    // that is skipped moves the loop ahead.
    if (!header.valid || header.length > LengthLeft()) return PacketKind::kNotValid;
    block_end_ = cursor_ + header.length;
    remaining_count_ = header.count;
    PacketKind kind = PacketKind::kNotValid;
    switch (header.type) {
      case kSrType:
      case kRrType:
        return ParseReport(header.type == kSrType);
      case kIjType:
        cursor_ += kHeaderLength;
        state_ = State::kIj;
        return PacketKind::kIj;
      case kSdesType:
        if (header.length < 8) break;
        cursor_ += kHeaderLength;
        state_ = State::kSdesChunk;
        return PacketKind::kSdes;
      // There is no separate kind for the header of a BYE, so its item is read right away; a count
      // of 0 passes the packet over.
      case kByeType:
        cursor_ += kHeaderLength;
        state_ = State::kBye;
        kind = ParseItem();
        break;
      case kAppType: {
        if (BlockLeft() < 12) break;
        BigEndianReader reader = Block();
        reader.Skip(8);
        packet_.app_sub_type = header.count;
        packet_.app_name = reader.Read32();
        cursor_ += reader.Position();
        state_ = State::kApp;
        return PacketKind::kApp;
      }
      case kRtpfbType:
      case kPsfbType:
        kind = ParseFeedback(header.type, header.count);
        break;
      case kXrType:
        kind = ParseXr();
        break;
      default:
        break;
    }
    if (kind != PacketKind::kNotValid) return kind;
    EndBlock();
  }
}

// One that is too short ends the whole walk.
PacketKind RtcpPacketParser::ParseReport(bool sender_report) {
  BigEndianReader reader = Block();
  reader.Skip(kHeaderLength);
  const uint32_t sender_ssrc = reader.Read32();
  // Held in locals until everything was read, so that a short report leaves the record as it was.
  RtcpSenderInfo info;
  if (sender_report) {
    info.ntp_seconds = reader.Read32();
    info.ntp_fraction = reader.Read32();
    info.rtp_timestamp = reader.Read32();
    info.packet_count = reader.Read32();
    info.octet_count = reader.Read32();
  }
  if (reader.Failed()) {
    cursor_ = data_.size();
    return PacketKind::kNotValid;
  }
  packet_.sender_ssrc = sender_ssrc;
  packet_.sender_info = info;
  packet_.report_block_count = remaining_count_;
  cursor_ += reader.Position();
  state_ = State::kReportBlock;
  return sender_report ? PacketKind::kSr : PacketKind::kRr;
}

PacketKind RtcpPacketParser::ParseFeedback(uint8_t packet_type, uint8_t format) {
  struct Feedback {
    uint8_t packet_type;
    uint8_t format;
    PacketKind kind;
    State state;  // top level: there are no items
  };
  // Type and format choose the kind together, as both feedback types use the same format numbers.
  // A message whose state is the top level is finished after its two SSRCs; the others leave the
  // cursor on the first item.
  constexpr Feedback kKnown[] = {
      {kRtpfbType, 1, PacketKind::kNack, State::kNack},
      {kRtpfbType, 3, PacketKind::kTmmbr, State::kTmmbr},
      {kRtpfbType, 4, PacketKind::kTmmbn, State::kTmmbn},
      {kRtpfbType, 5, PacketKind::kSrRequest, State::kTopLevel},
      {kPsfbType, 1, PacketKind::kPli, State::kTopLevel},
      {kPsfbType, 2, PacketKind::kSli, State::kSli},
      {kPsfbType, 3, PacketKind::kRpsi, State::kRpsi},
      {kPsfbType, 4, PacketKind::kFir, State::kFir},
      {kPsfbType, 15, PacketKind::kPsfbApp, State::kPsfbApp},
  };
  BigEndianReader reader = Block();
  reader.Skip(kHeaderLength);
  const uint32_t sender_ssrc = reader.Read32();
  const uint32_t media_ssrc = reader.Read32();
  const auto known = std::find_if(std::begin(kKnown), std::end(kKnown), [=](const Feedback& one) {
    return one.packet_type == packet_type && one.format == format;
  });
  if (reader.Failed() || known == std::end(kKnown)) return PacketKind::kNotValid;
  packet_.sender_ssrc = sender_ssrc;
  packet_.media_ssrc = media_ssrc;
  // Message and item both come out as kRpsi; empty bits tell a caller that it is still at the
  // message.
  packet_.rpsi_bits = {};
  cursor_ = known->state == State::kTopLevel ? block_end_ : cursor_ + reader.Position();
  state_ = known->state;
  return known->kind;
}

// Only the first block of such a packet counts, and only when it is one of VoIP metrics.
PacketKind RtcpPacketParser::ParseXr() {
  BigEndianReader reader = Block();
  reader.Skip(kHeaderLength + 4);  // with the reporter's SSRC
  const uint32_t block_header = reader.Read32();
  const uint32_t ssrc = reader.Read32();
  RtcpVoipMetrics metrics;
  for (uint8_t* field :
       {&metrics.loss_rate, &metrics.discard_rate, &metrics.burst_density, &metrics.gap_density}) {
    *field = reader.Read8();
  }
  for (uint16_t* field : {&metrics.burst_duration, &metrics.gap_duration, &metrics.round_trip_delay,
                          &metrics.end_system_delay}) {
    *field = reader.Read16();
  }
  for (uint8_t* field : {&metrics.signal_level, &metrics.noise_level, &metrics.rerl, &metrics.gmin,
                         &metrics.r_factor, &metrics.external_r_factor, &metrics.mos_lq,
                         &metrics.mos_cq, &metrics.rx_config}) {
    *field = reader.Read8();
  }
  reader.Skip(1);
  for (uint16_t* field : {&metrics.jb_nominal, &metrics.jb_maximum, &metrics.jb_absolute_maximum}) {
    *field = reader.Read16();
  }
  constexpr uint32_t kVoipMetricsBlock = 0x07000008;  // type 7, 8 words
  if (reader.Failed() || block_header != kVoipMetricsBlock) return PacketKind::kNotValid;
  packet_.ssrc = ssrc;
  packet_.voip_metrics = metrics;
  cursor_ = block_end_;
  return PacketKind::kXrVoipMetrics;
}

// Reads one item at the cursor, according to the state. The cursor moves only past a complete
// item. With kNotValid Iterate leaves the block, so a count that promises more items than there
// are bytes just ends early.
PacketKind RtcpPacketParser::ParseItem() {
  BigEndianReader reader = Block();
  PacketKind kind = PacketKind::kNotValid;
  switch (state_) {
    case State::kReportBlock: {
      if (remaining_count_ == 0) return kind;
      RtcpReportBlock& block = packet_.report_block;
      // The block names only the source it is about; the reporter comes from the report's header.
      block.remote_ssrc = packet_.sender_ssrc;
      block.source_ssrc = reader.Read32();
      block.fraction_lost = reader.Read8();
      block.cumulative_lost = reader.Read24();
      block.extended_highest_sequence_number = reader.Read32();
      block.jitter = reader.Read32();
      block.last_sr = reader.Read32();
      block.delay_since_last_sr = reader.Read32();
      --remaining_count_;
      kind = PacketKind::kReportBlock;
      break;
    }
    case State::kBye: {
      if (remaining_count_ == 0) return kind;
      packet_.ssrc = reader.Read32();
      // Only the first SSRC is handed out; the others are passed over if they are all there. The
      // count becomes 0 so that the next call leaves the block.
      const size_t further = 4 * (size_t{remaining_count_} - 1);
      if (further <= reader.Remaining()) reader.Skip(further);
      remaining_count_ = 0;
      kind = PacketKind::kBye;
      break;
    }
    case State::kIj:
      if (remaining_count_ == 0) return kind;
      packet_.jitter = reader.Read32();
      --remaining_count_;
      kind = PacketKind::kIjItem;
      break;
    case State::kNack:
      packet_.nack_packet_id = reader.Read16();
      packet_.nack_bitmask = reader.Read16();
      kind = PacketKind::kNackItem;
      break;
    case State::kSli: {
      const uint32_t word = reader.Read32();
      // From the top: 13 bits for the first macroblock, 13 for their number, 6 for the picture.
      // 0x00080045 gives 1, 1 and 5.
      packet_.sli_first_macroblock = static_cast<uint16_t>(word >> 19);
      packet_.sli_macroblocks = word >> 6 & 0x1FFF;
      packet_.sli_picture_id = word & 0x3F;
      kind = PacketKind::kSliItem;
      break;
    }
    case State::kFir:
      packet_.ssrc = reader.Read32();
      packet_.fir_sequence_number = reader.Read8();
      reader.Skip(3);
      kind = PacketKind::kFirItem;
      break;
    case State::kPsfbApp:
      // Any other identifier ends the message. Here just these 4 bytes are consumed; ParseRemb
      // reads the rest on the next call.
      if (reader.Read32() != 0x52454D42) return kind;  // "REMB"
      state_ = State::kRemb;
      kind = PacketKind::kRemb;
      break;
    case State::kApp: {
      constexpr size_t kLongestItem = 128;
      // 300 bytes of data come out as pieces of 128, 128 and 44.
      if (BlockLeft() < 4) return kind;
      packet_.app_data = reader.ReadBytes(std::min(BlockLeft(), kLongestItem));
      kind = PacketKind::kAppItem;
      break;
    }
    case State::kSdesChunk:
      return ParseSdesChunk();
    case State::kTmmbr:
      return ParseTmmbr(PacketKind::kTmmbrItem);
    case State::kTmmbn:
      return ParseTmmbr(PacketKind::kTmmbnItem);
    case State::kRpsi:
      return ParseRpsi();
    case State::kRemb:
      return ParseRemb();
    case State::kTopLevel:
      return kind;
  }
  if (reader.Failed()) return PacketKind::kNotValid;
  cursor_ += reader.Position();
  return kind;
}

// Finds the next chunk with a CNAME and passes over those without one in the same call. A chunk is
// read to its terminating 0 even after the name was found, because the cursor has to end up at the
// next chunk.
PacketKind RtcpPacketParser::ParseSdesChunk() {
  constexpr uint8_t kCname = 1;
  if (remaining_count_ == 0) return PacketKind::kNotValid;
  --remaining_count_;
  BigEndianReader reader = Block();
  bool found = false;
  while (!found && reader.Remaining() >= 4) {
    const size_t start = reader.Position();
    const uint32_t ssrc = reader.Read32();
    while (const uint8_t type = reader.Read8()) {  // 0 ends the chunk
      const auto text = reader.ReadBytes(reader.Read8());
      // Behind each item there is another one, or the end.
      if (reader.Failed() || reader.Remaining() == 0) return PacketKind::kNotValid;
      if (type != kCname) continue;
      const bool printable = std::all_of(text.begin(), text.end(), [](uint8_t character) {
        return character >= 32 && character <= 123 && character != '%' && character != '\\';
      });
      if (!printable) return PacketKind::kNotValid;
      // The length is a single byte, so a text has at most 255 and the final 0 still fits into
      // cname.
      std::copy(text.begin(), text.end(), packet_.cname);
      packet_.cname[text.size()] = 0;
      packet_.ssrc = ssrc;
      found = true;
    }
    if (reader.Failed()) return PacketKind::kNotValid;
    // Chunks are filled up to whole words from their start: an SSRC, a CNAME of 5 letters and the
    // final 0 take 4 + 2 + 5 + 1 = 12 bytes and need no padding, while 6 letters take 13 and need
    // 3.
    const size_t padding = (4 - (reader.Position() - start) % 4) % 4;
    reader.Skip(std::min(padding, reader.Remaining()));
  }
  if (!found) return PacketKind::kNotValid;
  cursor_ += reader.Position();
  return PacketKind::kSdesChunk;
}

PacketKind RtcpPacketParser::ParseTmmbr(PacketKind kind) {
  BigEndianReader reader = Block();
  packet_.tmmbr.ssrc = reader.Read32();
  const uint32_t word = reader.Read32();  // 6 bits exponent, 17 mantissa, 9 overhead
  if (reader.Failed()) return PacketKind::kNotValid;
  // Mantissa 64000 and exponent 2 are 256000 bit/s, so 256 kbps.
  packet_.tmmbr.bit_rate_kbps = Rate(word >> 9 & 0x1FFFF, static_cast<int>(word >> 26), 1000);
  packet_.tmmbr.packet_overhead = word & 0x1FF;
  cursor_ += reader.Position();
  return kind;
}

PacketKind RtcpPacketParser::ParseRpsi() {
  const size_t length = BlockLeft();
  if (length < 4 || length > 32) return PacketKind::kNotValid;
  BigEndianReader reader = Block();
  const uint8_t padding_bits = reader.Read8();
  packet_.rpsi_payload_type = reader.Read8();
  packet_.rpsi_bits = reader.ReadBytes(reader.Remaining());
  // Two bytes stand before the bits. An item of 6 bytes with 3 padding bits has 4 * 8 - 3 = 29
  // valid ones.
  const size_t bits = packet_.rpsi_bits.size() * 8;
  if (padding_bits > 7 || bits < 8u + padding_bits) return PacketKind::kNotValid;
  packet_.rpsi_valid_bits = static_cast<uint16_t>(bits - padding_bits);
  cursor_ += reader.Position();
  return PacketKind::kRpsi;
}

PacketKind RtcpPacketParser::ParseRemb() {
  BigEndianReader reader = Block();
  const size_t ssrc_count = reader.Read8();
  const uint32_t rate = reader.Read24();  // 6 bits exponent, 18 mantissa
  // Checked before the resize, so the list never gets longer than what the message holds.
  if (reader.Failed() || 4 * ssrc_count > reader.Remaining()) return PacketKind::kNotValid;
  packet_.remb_bitrate_bps = Rate(rate & 0x3FFFF, static_cast<int>(rate >> 18), 1);
  packet_.remb_ssrcs.resize(ssrc_count);
  for (uint32_t& ssrc : packet_.remb_ssrcs) ssrc = reader.Read32();
  cursor_ += reader.Position();
  return PacketKind::kRembItem;
}

}  // namespace OrvanRTC::RTCPUtility
