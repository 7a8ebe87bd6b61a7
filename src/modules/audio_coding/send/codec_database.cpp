/*
 * Keeps the table of codecs and answers questions about them by id, which is simply the row
 * number. CodecId() turns name, clock, channels and rate into that id, and CodecNumber() builds on
 * it to check a full codec setting for sending. The table is constexpr, so lookups share no
 * changing state. Unknown ids give -1, or kNone where a kind is asked for.
 */
#include "modules/audio_coding/send/codec_database.h"

#include <strings.h>

#include <algorithm>
#include <array>

#include "modules/audio_coding/codecs/audio_decoder.h"

namespace OrvanRTC {
namespace {

using PacketSizes = std::array<int, 6>;  // samples per channel; 0 ends the list

struct Row {
  CodecKind kind;
  CodecInst codec;  // with the default packet size
  int decoder_type;
  PacketSizes packet_sizes;
  int basic_block_samples;
  int channel_support;
};

constexpr PacketSizes kG722Packets = {160, 320, 480, 640, 800, 960};
constexpr PacketSizes kOpusFbPackets = {120, 240, 480, 960, 1920, 2880};

using enum CodecKind;
// The position is the codec id, and CodecId() takes the first match, so order counts: G7221c with
// a rate of -1 finds the 48000 row.
constexpr Row kRows[ACMCodecDB::kNumCodecs] = {
    {kL16, {107, "L16", 8000, 80, 1, 128000}, kDecoderPCM16B, {80, 160, 240, 320}, 0, 2},
    {kL16, {108, "L16", 16000, 160, 1, 256000}, kDecoderPCM16Bwb, {160, 320, 480, 640}, 0, 2},
    {kL16, {109, "L16", 32000, 320, 1, 512000}, kDecoderPCM16Bswb32kHz, {320, 640}, 0, 2},
    {kG722, {9, "G722", 16000, 320, 1, 64000}, kDecoderG722, kG722Packets, 0, 2},
    {kG722, {119, "G722", 16000, 320, 2, 64000}, kDecoderG722_2ch, kG722Packets, 0, 2},
    {kG7221c, {89, "G7221c", 32000, 640, 1, 48000}, kDecoderG7221C_48, {640}, 640, 1},
    {kG7221c, {88, "G7221c", 32000, 640, 1, 32000}, kDecoderG7221C_32, {640}, 640, 1},
    {kG7221c, {81, "G7221c", 32000, 640, 1, 24000}, kDecoderG7221C_24, {640}, 640, 1},
    {kOpus, {120, "OPUS", 16000, 320, 1, 16000}, kDecoderOpus, {160, 320, 480, 640}, 0, 1},
    {kOpus, {121, "OPUSSWB", 32000, 640, 1, 25000}, kDecoderOpusSwb, {160, 320, 640}, 0, 1},
    {kOpus, {122, "OPUSFB", 48000, 960, 1, 64000}, kDecoderOpusFb, kOpusFbPackets, 0, 1},
    {kComfortNoise, {13, "CN", 8000, 160, 1, 0}, kDecoderCNGnb, {160}, 160, 1},
    {kComfortNoise, {98, "CN", 16000, 320, 1, 0}, kDecoderCNGwb, {320}, 320, 1},
    {kComfortNoise, {99, "CN", 32000, 640, 1, 0}, kDecoderCNGswb32kHz, {640}, 640, 1},
    {kRedundancy, {127, "red", 8000, 0, 1, 0}, kDecoderRED, {0}, 0, 1},
    {kSilk, {86, "SILK", 8000, 160, 1, 8000}, kDecoderSILK, {160}, 0, 1},
    {kSilk, {83, "SILKWB", 16000, 320, 1, 16000}, kDecoderSILKwb, {320}, 0, 1},
    {kZelk, {82, "ZELK", 16000, 320, 1, 9600}, kDecoderZELK, {320}, 0, 1},
    {kZelk, {85, "DRIM", 32000, 640, 1, 18000}, kDecoderDRIM, {640}, 0, 1},
    {kHvxc, {84, "TALV", 8000, 160, 1, 2000}, kDecoderTALV2k, {160}, 0, 1},
    {kHvxc, {87, "TALV", 8000, 160, 1, 4000}, kDecoderTALV4k, {160}, 0, 1},
};

}  // namespace

bool SamePayloadName(const char* a, const char* b) {
  // Case doesn't matter, so "RED" finds "red"; at most kPayloadNameSize characters are compared.
  return strncasecmp(a, b, kPayloadNameSize) == 0;
}

int ACMCodecDB::Codec(int codec_id, CodecInst* codec) {
  if (!ValidId(codec_id)) return -1;
  *codec = kRows[codec_id].codec;
  return 0;
}

int ACMCodecDB::CodecFreq(int codec_id) {
  return ValidId(codec_id) ? kRows[codec_id].codec.plfreq : -1;
}

int ACMCodecDB::BasicCodingBlock(int codec_id) {
  return ValidId(codec_id) ? kRows[codec_id].basic_block_samples : -1;
}

int ACMCodecDB::ChannelSupport(int codec_id) {
  return ValidId(codec_id) ? kRows[codec_id].channel_support : -1;
}

int ACMCodecDB::DecoderType(int codec_id) {
  return ValidId(codec_id) ? kRows[codec_id].decoder_type : -1;
}

CodecKind ACMCodecDB::Kind(int codec_id) {
  // With kNone for a bad id the two tests below answer false for it.
  return ValidId(codec_id) ? kRows[codec_id].kind : CodecKind::kNone;
}

bool ACMCodecDB::IsComfortNoise(int codec_id) { return Kind(codec_id) == CodecKind::kComfortNoise; }

bool ACMCodecDB::IsRedundancy(int codec_id) { return Kind(codec_id) == CodecKind::kRedundancy; }

int ACMCodecDB::CodecId(const char* name, int frequency, int channels, int rate) {
  // The OPUS row says 1 channel, yet stereo must find it too; OPUSSWB and OPUSFB differ from
  // "opus" and need exactly 1.
  const bool one_or_two_channels = SamePayloadName(name, "opus");
  for (int id = 0; id < kNumCodecs; ++id) {
    const CodecInst& row = kRows[id].codec;
    // -1 stands for any clock or any rate, but not for any channel count.
    if (SamePayloadName(row.plname, name) && (frequency == row.plfreq || frequency == -1) &&
        (one_or_two_channels ? channels == 1 || channels == 2 : channels == row.channels) &&
        (rate == row.rate || rate == -1)) {
      return id;
    }
  }
  return -1;
}

int ACMCodecDB::CodecNumber(const CodecInst& codec) {
  const int id = ReceiverCodecNumber(codec);
  // Each failure has its own code: -10 no such codec, -30 payload type, -40 packet size, -50 rate.
  if (id < 0) return -10;
  if (!ValidPayloadType(codec.pltype)) return -30;
  // These two skip the checks of packet size and rate.
  if (IsComfortNoise(id) || IsRedundancy(id)) return id;

  const Row& row = kRows[id];
  const PacketSizes& sizes = row.packet_sizes;
  // Short lists are padded with zeros, so a size of 0 would be found in {160}; the test for < 1
  // keeps it out. For L16 at 8000 Hz 160 passes and 100 gives -40.
  if (codec.pacsize < 1 || std::find(sizes.begin(), sizes.end(), codec.pacsize) == sizes.end()) {
    return -40;
  }
  // A rate of -1 finds a row, but nothing can be sent with it.
  return codec.rate == row.codec.rate ? id : -50;
}

int ACMCodecDB::ReceiverCodecNumber(const CodecInst& codec) {
  // Payload type and packet size play no part, so this finds settings that CodecNumber() turns
  // down.
  return CodecId(codec.plname, codec.plfreq, codec.channels, codec.rate);
}

}  // namespace OrvanRTC
