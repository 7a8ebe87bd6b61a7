/*
 * Encodes queued samples as L16, G.722 or Opus packets and moves past them with Consume() whatever
 * the codec answers. L16 keeps no encoder. G.722 uses one encoder a channel and joins their
 * output. Opus builds its encoder at init, when channel count and clock are known, and scales bit
 * rates to the 16 kHz at which it runs.
 */
#include "modules/audio_coding/send/acm_waveform.h"

#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"

namespace OrvanRTC {

int32_t ACMPCM16B::InternalEncode(uint8_t* bitstream, int32_t) {
  const int32_t bytes = Pcm16b_Encode(ReadPosition(), PacketSamples(), bitstream);
  Consume(PacketSamples());
  return bytes;
}

int32_t ACMG722::Add10MsDataSafe(uint32_t timestamp, const int16_t* data,
                                 int32_t samples_per_channel, int32_t channels) {
  // The 160 samples of 10 ms at 16 kHz thus move the stored timestamp by 80.
  return ACMGenericCodec::Add10MsDataSafe(timestamp >> 1, data, samples_per_channel, channels);
}

int32_t ACMG722::InternalCreateEncoder() {
  G722Instance* instance = nullptr;
  if (G722_Create(&instance) < 0) return -1;
  left_.reset(instance);
  return 0;
}

int32_t ACMG722::InternalInitEncode(const ACMCodecParams& params) {
  if (params.codec_inst.channels == 2) {
    // Made at the first stereo init and kept for later ones, which only initialise it again.
    if (!right_) {
      G722Instance* instance = nullptr;
      if (G722_Create(&instance) < 0) return -1;
      right_.reset(instance);
    }
    if (G722_Init(right_.get()) < 0) return -1;
  }
  return G722_Init(left_.get());
}

int32_t ACMG722::InternalEncode(uint8_t* bitstream, int32_t) {
  constexpr int kMaxPacketSamples = 960;
  // Taken before Consume() and read after it, so Consume() must leave these samples in place.
  const int16_t* samples = ReadPosition();
  Consume(PacketSamples());
  if (num_channels_ == 1) return G722_Encode(left_.get(), samples, frame_len_smpl_, bitstream);

  int16_t left[kMaxPacketSamples];
  int16_t right[kMaxPacketSamples];
  for (int i = 0; i < frame_len_smpl_; ++i) {
    left[i] = samples[2 * i];
    right[i] = samples[2 * i + 1];
  }
  // At 64 kbit/s G.722 packs two samples into a byte: 960 make 480.
  uint8_t left_bytes[kMaxPacketSamples / 2];
  uint8_t right_bytes[kMaxPacketSamples / 2];
  const int bytes = G722_Encode(left_.get(), left, frame_len_smpl_, left_bytes);
  G722_Encode(right_.get(), right, frame_len_smpl_, right_bytes);
  G722_JoinStereo(left_bytes, right_bytes, bytes, bitstream);
  // Both channels yield equally many bytes: 320 samples each make 160 + 160.
  return 2 * bytes;
}

// The encoder of every variant runs at 16 kHz, as all peers expect. What is sampled faster seems
// slow to it: it must not take that for speech, and gets more packets a second than it believes.
int32_t ACMOpus::SetRealTimeBitRate(int32_t rate, int32_t clock_hz) {
  // 64000 at 48000 Hz becomes 21333. The product needs 64 bits, as 510000 * 16000 exceeds the
  // int32_t range.
  return Opus_SetBitRate(encoder_.get(), static_cast<int32_t>(int64_t{rate} * 16000 / clock_hz));
}

int32_t ACMOpus::InternalInitEncode(const ACMCodecParams& params) {
  const int32_t clock_hz = params.codec_inst.plfreq;
  // Dropped first, so encoder_ is empty if creation fails.
  encoder_.reset();
  OpusEncInst* instance = nullptr;
  if (Opus_EncoderCreate(&instance, params.codec_inst.channels, clock_hz > 16000 ? 1 : 0) < 0) {
    return Fail("Encoder creation failed for Opus");
  }
  encoder_.reset(instance);
  if (SetRealTimeBitRate(params.codec_inst.rate, clock_hz) < 0) {
    return Fail("Setting initial bitrate failed for Opus");
  }
  return 0;
}

int32_t ACMOpus::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  const int32_t bytes =
      Opus_Encode(encoder_.get(), ReadPosition(), frame_len_smpl_, capacity, bitstream);
  // A packet that can't be encoded must not hold up the ones behind it.
  Consume(PacketSamples());
  return bytes < 0 ? Fail("InternalEncode: Encode error for Opus") : bytes;
}

int32_t ACMOpus::SetBitRateSafe(int32_t rate) {
  // The limits hold for the rate asked for, before scaling to 16 kHz.
  if (rate < 6000 || rate > 510000) return Fail("SetBitRateSafe: Invalid rate Opus");
  encoder_params_.codec_inst.rate = rate;
  return SetRealTimeBitRate(rate, encoder_params_.codec_inst.plfreq) < 0 ? -1 : 0;
}

}  // namespace OrvanRTC
