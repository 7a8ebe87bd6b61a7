// The one face that all audio decoders show to the jitter buffer, and the table of decoder types.
#ifndef MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_H_
#define MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

// Values are fixed: hosts and codec tables store them.
enum DecoderType {
  kDecoderPCMu = 0,
  kDecoderPCMa = 1,
  kDecoderPCMu_2ch = 2,
  kDecoderPCMa_2ch = 3,
  kDecoderPCM16B = 8,
  kDecoderPCM16Bwb = 9,
  kDecoderPCM16Bswb32kHz = 10,
  kDecoderPCM16Bswb48kHz = 11,
  kDecoderPCM16B_2ch = 12,
  kDecoderPCM16Bwb_2ch = 13,
  kDecoderPCM16Bswb32kHz_2ch = 14,
  kDecoderPCM16Bswb48kHz_2ch = 15,
  kDecoderPCM16B_5ch = 16,
  kDecoderG722 = 17,
  kDecoderG722_2ch = 18,
  kDecoderRED = 19,  // a container; it has no decoder object
  kDecoderAVT = 20,  // telephone events; no decoder object either
  kDecoderG7221C_48 = 21,
  kDecoderG7221C_32 = 22,
  kDecoderG7221C_24 = 23,
  kDecoderCNGnb = 25,
  kDecoderCNGwb = 26,
  kDecoderCNGswb32kHz = 27,
  kDecoderCNGswb48kHz = 28,
  kDecoderArbitrary = 29,  // only with a decoder object from outside
  kDecoderOpus = 30,
  kDecoderOpus_2ch = 31,
  kDecoderOpusSwb = 32,
  kDecoderOpusFb = 33,
  kDecoderSILK = 36,
  kDecoderSILKwb = 37,
  kDecoderZELK = 38,
  kDecoderDRIM = 39,
  kDecoderTALV2k = 40,
  kDecoderTALV4k = 41,
};

struct CngDecoder;

class AudioDecoder {
 public:
  enum SpeechType { kSpeech = 1, kComfortNoise = 2 };

  // The most samples per channel that one payload may decode to.
  static constexpr int kMaxFrameSize = 5760;

  explicit AudioDecoder(int codec_type, int channels = 1)
      : codec_type_(codec_type), channels_(channels) {}
  AudioDecoder(const AudioDecoder&) = delete;
  AudioDecoder& operator=(const AudioDecoder&) = delete;
  virtual ~AudioDecoder() = default;

  // Decodes one payload into interleaved samples; returns their number over all channels or a
  // negative value. There is room for PacketDuration() samples per channel, or for kMaxFrameSize
  // where the duration is not known; never write more.
  virtual int Decode(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                     SpeechType* speech_type) = 0;
  // Decodes the copy of the previous frame that a payload carries.
  virtual int DecodeRedundant(const uint8_t* encoded, int encoded_len, int16_t* decoded,
                              SpeechType* speech_type) {
    return Decode(encoded, encoded_len, decoded, speech_type);
  }

  virtual bool HasPlc() const { return false; }
  virtual int DecodePlc(int /*num_frames*/, int16_t* /*decoded*/) { return -1; }

  // Brings the codec back to its first state; 0 on success.
  virtual int Init() = 0;

  virtual int IncomingPacket(const uint8_t* /*payload*/, int /*payload_len*/,
                             uint16_t /*rtp_sequence_number*/, uint32_t /*rtp_timestamp*/,
                             uint32_t /*arrival_timestamp*/) {
    return 0;
  }
  virtual int ErrorCode() { return 0; }

  // Samples per channel in a payload, in its redundant part; negative when the codec can't tell.
  virtual int PacketDuration(const uint8_t* /*encoded*/, int /*encoded_len*/) { return -2; }
  virtual int RedundantDuration(const uint8_t* /*encoded*/, int /*encoded_len*/) { return -2; }
  virtual bool PacketHasFec(const uint8_t* /*encoded*/, int /*encoded_len*/) { return false; }

  // Samples that wait to be emitted before the next decode.
  virtual bool HasPendingOutput() { return false; }
  virtual int TakePendingOutput(int16_t* /*decoded*/) { return 0; }

  // Only comfort-noise decoders have one.
  virtual CngDecoder* cng_state() { return nullptr; }

  int codec_type() const { return codec_type_; }
  int channels() const { return channels_; }

 private:
  const int codec_type_;
  const int channels_;
};

// Types with a place in the table, those without a decoder object included.
bool CodecSupported(int codec_type);
// Hz; -1 for types without a rate.
int CodecSampleRateHz(int codec_type);
// None for types without a decoder object.
std::unique_ptr<AudioDecoder> CreateAudioDecoder(int codec_type);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_AUDIO_DECODER_H_
