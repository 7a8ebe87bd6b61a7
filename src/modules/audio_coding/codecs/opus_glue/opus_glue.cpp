/*
 * Wraps the Opus library in plain functions around two instance types, one that encodes and one
 * that decodes. Each owns its library state and remembers whether the stream is in a pause: the
 * encoder needs this to send one pause byte and then nothing, the decoder to label concealed
 * sound. The decoder also keeps the length of the last output, so that a lost packet is replaced
 * by as much sound. The duration and FEC queries work on the payload bytes alone.
 */
#include "modules/audio_coding/codecs/opus_glue/opus_glue.h"

#include <opus/opus.h>

#include <algorithm>
#include <new>

namespace OrvanRTC {
namespace {

constexpr int kRateHz = 16000;
constexpr int kMaxEncodeSamples = 2880;
constexpr int kMaxDecodeSamples = AudioDecoder::kMaxFrameSize;

// 16 samples a millisecond: 2.5 ms are 40, 120 ms are 1920.
constexpr int Samples(double ms) { return static_cast<int>(kRateHz / 1000 * ms); }
constexpr int kShortestPayload = Samples(2.5);
constexpr int kShortestFec = Samples(10);
constexpr int kLongestPayload = Samples(120);

}  // namespace

struct OpusEncInst {
  OpusEncoder* encoder = nullptr;
  bool in_dtx = false;
  // The encoder is still null when creation fails halfway and the instance is deleted.
  ~OpusEncInst() {
    if (encoder) opus_encoder_destroy(encoder);
  }
};

struct OpusDecInst {
  OpusDecoder* decoder = nullptr;
  // A loss before the first packet is concealed with 20 ms, 320 samples.
  int previous_samples = Samples(20);
  int channels = 1;
  bool in_dtx = false;
  ~OpusDecInst() {
    if (decoder) opus_decoder_destroy(decoder);
  }
};

namespace {

// A payload of one byte says that the sender pauses.
void FollowDtx(OpusDecInst* instance, int length, int16_t* speech_type) {
  instance->in_dtx = length == 1;
  *speech_type = instance->in_dtx ? 2 : 0;
}

}  // namespace

int Opus_EncoderCreate(OpusEncInst** instance, int channels, int application) {
  if (!instance || application < 0 || application > 1) return -1;
  auto* created = new (std::nothrow) OpusEncInst;
  if (!created) return -1;
  created->encoder = opus_encoder_create(
      kRateHz, channels, application == 0 ? OPUS_APPLICATION_VOIP : OPUS_APPLICATION_AUDIO,
      nullptr);
  // The library refuses channel counts other than 1 and 2. The caller's pointer is not written on
  // failure.
  if (!created->encoder) {
    delete created;
    return -1;
  }
  *instance = created;
  return 0;
}

int Opus_Free(OpusEncInst* instance) {
  if (!instance) return -1;
  delete instance;
  return 0;
}

int Opus_Encode(OpusEncInst* instance, const int16_t* samples, int count, int max_bytes,
                uint8_t* output) {
  if (count > kMaxEncodeSamples) return -1;
  const int bytes = opus_encode(instance->encoder, samples, count, output, max_bytes);
  if (bytes <= 0) return -1;
  // Read before in_dtx is overwritten: library results of 40, 1, 1, 40 bytes are returned as 40,
  // 1, 0, 40.
  const bool pause_goes_on = bytes == 1 && instance->in_dtx;
  instance->in_dtx = bytes == 1;
  return pause_goes_on ? 0 : bytes;
}

int Opus_SetBitRate(OpusEncInst* instance, int bit_rate) {
  if (!instance) return -1;
  return opus_encoder_ctl(instance->encoder, OPUS_SET_BITRATE(bit_rate));
}

int Opus_DecoderCreate(OpusDecInst** instance, int channels) {
  if (!instance) return -1;
  auto* created = new (std::nothrow) OpusDecInst;
  if (!created) return -1;
  created->decoder = opus_decoder_create(kRateHz, channels, nullptr);
  if (!created->decoder) {
    delete created;
    return -1;
  }
  created->channels = channels;
  *instance = created;
  return 0;
}

int Opus_Free(OpusDecInst* instance) {
  if (!instance) return -1;
  delete instance;
  return 0;
}

int Opus_DecoderInit(OpusDecInst* instance) {
  // The reset clears the library's signal history; sample rate and channels stay.
  if (!instance || opus_decoder_ctl(instance->decoder, OPUS_RESET_STATE) != OPUS_OK) return -1;
  instance->in_dtx = false;
  return 0;
}

int Opus_Decode(OpusDecInst* instance, const uint8_t* payload, int length, int16_t* output,
                int16_t* speech_type) {
  const bool lost = length == 0;
  // For a null payload Opus fills the whole room it is given, so the room sets the length of the
  // concealment. After a packet of 960 samples a loss gives 960 too.
  const int room =
      lost ? std::min(instance->previous_samples, kMaxDecodeSamples) : kMaxDecodeSamples;
  const int samples =
      opus_decode(instance->decoder, lost ? nullptr : payload, length, output, room, 0);
  if (samples < 1) return -1;
  // A loss says nothing about pauses, so in_dtx stays and a gap inside a pause is still labelled
  // as one.
  if (lost) {
    *speech_type = instance->in_dtx ? 2 : 0;
  } else {
    FollowDtx(instance, length, speech_type);
  }
  instance->previous_samples = samples;
  return samples;
}

int Opus_DecodeFec(OpusDecInst* instance, const uint8_t* payload, int length, int16_t* output,
                   int16_t* speech_type) {
  if (!Opus_PacketHasFec(payload, length)) return 0;
  // The final 1 asks for the copy instead of the packet's own sound. The copy stands for one
  // frame, so the room is that of one frame and not of the whole packet.
  const int samples = opus_decode(instance->decoder, payload, length, output,
                                  opus_packet_get_samples_per_frame(payload, kRateHz), 1);
  if (samples < 1) return -1;
  FollowDtx(instance, length, speech_type);
  return samples;
}

int Opus_DurationEst(const uint8_t* payload, int length) {
  // The length is checked first because the library reads the payload's first byte. A malformed
  // packet gives a negative count and ends as 0. Three frames of 20 ms give 3 * 320 = 960.
  const int frames = length < 1 ? 0 : opus_packet_get_nb_frames(payload, length);
  if (frames <= 0) return 0;
  const int samples = frames * opus_packet_get_samples_per_frame(payload, kRateHz);
  return samples < kShortestPayload || samples > kLongestPayload ? 0 : samples;
}

int Opus_FecDurationEst(const uint8_t* payload, int length) {
  if (!Opus_PacketHasFec(payload, length)) return 0;
  // One frame's samples, however many frames the packet holds, to match what Opus_DecodeFec
  // writes.
  const int samples = opus_packet_get_samples_per_frame(payload, kRateHz);
  return samples < kShortestFec || samples > kLongestPayload ? 0 : samples;
}

bool Opus_PacketHasFec(const uint8_t* payload, int length) {
  constexpr uint8_t kMusicMode = 0x80;  // has no such copies
  if (!payload || length < 1 || (payload[0] & kMusicMode)) return false;

  // The speech layer has a flag for each of its frames and one for the copy, channel by channel.
  int speech_frames;
  // Samples at 48 kHz divided by 48 are milliseconds. The speech layer works in frames of up to 20
  // ms, so 40 ms hold two and 60 ms three.
  switch (opus_packet_get_samples_per_frame(payload, 48000) / 48) {
    case 10:
    case 20:
      speech_frames = 1;
      break;
    case 40:
      speech_frames = 2;
      break;
    case 60:
      speech_frames = 3;
      break;
    default:
      return false;
  }
  const unsigned char* frames[48];
  opus_int16 sizes[48];
  // The pointers in frames lead into the payload. A first frame of 0 or 1 bytes has no coded
  // speech, hence no flags to read.
  if (opus_packet_parse(payload, length, nullptr, frames, sizes, nullptr) < 0 || sizes[0] <= 1) {
    return false;
  }
  for (int channel = 1; channel <= opus_packet_get_nb_channels(payload); ++channel) {
    // Each channel has speech_frames + 1 bits from the top, the copy's flag last. At 20 ms the
    // masks are 0x40 and 0x10; at 60 ms in stereo the second is 0x01, still within the first byte.
    if (frames[0][0] & (0x80 >> (channel * (speech_frames + 1) - 1))) return true;
  }
  return false;
}

}  // namespace OrvanRTC
