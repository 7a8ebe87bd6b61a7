// The fixed catalogue of the codec settings that can be sent and received. A setting is known by
// its row, the codec id.
#ifndef MODULES_AUDIO_CODING_SEND_CODEC_DATABASE_H_
#define MODULES_AUDIO_CODING_SEND_CODEC_DATABASE_H_

#include <memory>

#include "modules/common_records.h"

namespace OrvanRTC {

class ACMGenericCodec;

// Which encoder serves a row.
enum class CodecKind {
  kNone,
  kL16,
  kG722,
  kG7221c,
  kOpus,
  kComfortNoise,
  kRedundancy,
  kSilk,
  kZelk,
  kHvxc,
};

// Without regard to case; names from a host may fill their array without a closing zero.
bool SamePayloadName(const char* a, const char* b);

class ACMCodecDB {
 public:
  static constexpr int kNumCodecs = 21;

  static constexpr bool ValidId(int codec_id) { return codec_id >= 0 && codec_id < kNumCodecs; }
  static constexpr bool ValidPayloadType(int payload_type) {
    return payload_type >= 0 && payload_type <= 127;
  }

  // -1 for an id outside the catalogue, like the others that take an id.
  static int Codec(int codec_id, CodecInst* codec);
  static int CodecFreq(int codec_id);
  // Samples that the encoder takes in one call; 0 is the whole packet.
  static int BasicCodingBlock(int codec_id);
  static int ChannelSupport(int codec_id);
  static int DecoderType(int codec_id);
  static CodecKind Kind(int codec_id);  // kNone for an id outside the catalogue
  static bool IsComfortNoise(int codec_id);
  static bool IsRedundancy(int codec_id);

  // The first row that matches, or -1. A frequency or rate of -1 matches all.
  static int CodecId(const char* name, int frequency, int channels, int rate);
  // Checks a setting to send with: the row, or -10 no such codec, -30 payload type, -40 packet
  // size, -50 bit rate.
  static int CodecNumber(const CodecInst& codec);
  // The row of a setting to receive; packet size and payload type don't matter.
  static int ReceiverCodecNumber(const CodecInst& codec);

  // A new encoder wrapper for a setting that CodecNumber accepted; none for a codec that has no
  // encoder. Lies in create_codec_instance.cpp, since it needs every codec.
  static std::unique_ptr<ACMGenericCodec> CreateCodecInstance(const CodecInst& codec);
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_SEND_CODEC_DATABASE_H_
