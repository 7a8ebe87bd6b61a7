// Which decoder belongs to which RTP payload type, and which two of them are in use.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_DECODER_DATABASE_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_DECODER_DATABASE_H_

#include <cstdint>
#include <map>
#include <memory>

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {

class DecoderDatabase {
 public:
  enum Result {
    kOK = 0,
    kInvalidPayloadType = -1,
    kUnsupportedCodec = -2,
    kBadSampleRate = -3,
    kAlreadyRegistered = -4,
    kNotFound = -5,
    kNullDecoder = -6,
  };

  struct DecoderInfo {
    int codec_type = 0;
    int fs_hz = -1;                       // -1 for types without a rate
    AudioDecoder* decoder = nullptr;      // null until first asked for
    std::unique_ptr<AudioDecoder> owned;  // empty for a decoder from outside
  };

  static constexpr uint8_t kNoPayloadType = 0xFF;

  bool Empty() const { return decoders_.empty(); }
  int Size() const { return static_cast<int>(decoders_.size()); }
  void Reset();

  int RegisterPayload(uint8_t rtp_payload_type, int codec_type);
  // Initialises the decoder, which stays the caller's.
  int InsertExternal(uint8_t rtp_payload_type, int codec_type, int fs_hz, AudioDecoder* decoder);
  int Remove(uint8_t rtp_payload_type);

  const DecoderInfo* GetDecoderInfo(uint8_t rtp_payload_type) const;
  // The lowest payload type of that codec, or kNoPayloadType.
  uint8_t GetRtpPayloadType(int codec_type) const;
  // Creates the decoder on first use; none for RED, telephone events and unknown types.
  AudioDecoder* GetDecoder(uint8_t rtp_payload_type);

  bool IsType(uint8_t rtp_payload_type, int codec_type) const;
  bool IsComfortNoise(uint8_t rtp_payload_type) const;
  bool IsZelk(uint8_t rtp_payload_type) const;
  bool IsDtmf(uint8_t rtp_payload_type) const { return IsType(rtp_payload_type, kDecoderAVT); }
  bool IsRed(uint8_t rtp_payload_type) const { return IsType(rtp_payload_type, kDecoderRED); }

  // The decoder that was active before is deleted; its next use starts a fresh one.
  int SetActiveDecoder(uint8_t rtp_payload_type, bool* new_decoder);
  AudioDecoder* GetActiveDecoder();
  int SetActiveCngDecoder(uint8_t rtp_payload_type);
  AudioDecoder* GetActiveCngDecoder();

  // kNotFound when one of the packets has an unknown payload type.
  int CheckPayloadTypes(const PacketList& packet_list) const;

 private:
  void DropDecoder(int rtp_payload_type);

  std::map<uint8_t, DecoderInfo> decoders_;
  int active_decoder_ = -1;  // payload types, -1 for none
  int active_cng_decoder_ = -1;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_DECODER_DATABASE_H_
