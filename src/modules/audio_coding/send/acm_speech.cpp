/*
 * Drives the speech encoders behind the generic codec's hooks: create, initialise, encode, free.
 * Encoding reads at ReadPosition() and calls Consume() before the codec's result is judged, so a
 * packet the codec rejects isn't offered again. The bit rate takes different ways in: SILK gets it
 * at creation, HVXC and G.722.1C at init, while ZELK, which also takes it at creation, is rebuilt
 * at init when the rate has changed. Freeing nulls encoder_, and the DTX switches of ZELK rely on
 * that.
 */
#include "modules/audio_coding/send/acm_speech.h"

#include <algorithm>

#include "engine_profile/engine_profile.h"
#include "modules/audio_coding/send/codec_database.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMinZelkBitRate = 8000;
constexpr int32_t kMaxZelkBitRate = 40000;

}  // namespace

int32_t ACMG722_1C::InternalInitEncode(const ACMCodecParams&) {
  CodecInst row;
  ACMCodecDB::Codec(codec_id_, &row);
  // The rate comes from the table row, not from the params: 24000, 32000 or 48000 bps, by codec
  // id.
  return G7221C_EncoderInit(encoder_, row.rate) < 0
             ? Fail("InternalInitEncode: Wrong rate for G722_1c.")
             : 0;
}

// Two calls make a frame: the first one answers 0 bytes.
int32_t ACMG722_1C::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  constexpr int kSamples = kG7221CFrameSamples / 2;
  if (capacity < kG7221CMaxFrameBytes) return -1;
  const int32_t bytes = G7221C_Encode(encoder_, ReadPosition(), kSamples, bitstream);
  Consume(kSamples);
  return bytes;
}

void ACMG722_1C::DestructEncoderSafe() {
  G7221C_FreeEncoder(encoder_);
  encoder_ = nullptr;
}

int32_t ACMSILK::InternalCreateEncoder() {
  CodecInst row;
  ACMCodecDB::Codec(codec_id_, &row);
  return Silk_CreateEncoder(&encoder_, row.plfreq, row.rate) < 0
             ? Fail("InternalCreateEncoder: cannot create instance for SILK encoder")
             : 0;
}

int32_t ACMSILK::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  int32_t primary_bytes = 0;
  const int32_t bytes =
      Silk_Encode(encoder_, ReadPosition(), frame_len_smpl_, capacity, &primary_bytes, bitstream);
  Consume(PacketSamples());
  redundant_bytes_ = std::max(0, bytes - primary_bytes);
  return bytes < 0 ? Fail("InternalEncode: error in encode for SILK") : bytes;
}

void ACMSILK::DestructEncoderSafe() {
  if (encoder_) Silk_Free(encoder_);
  encoder_ = nullptr;
}

ACMZelk::ACMZelk(int codec_id) : ACMGenericCodec(codec_id) {
  has_internal_dtx_ = true;
  CodecInst row;
  ACMCodecDB::Codec(codec_id, &row);
  // Starts at the row's rate, 9600 bps for ZELK and 18000 for DRIM, until SetBitRateSafe changes
  // it.
  bit_rate_ = row.rate;
}

int32_t ACMZelk::InternalCreateEncoder() {
  if (Zelk_CreateEncoder(&encoder_, rate_hz_, bit_rate_, ProfileCpuPower()) < 0) {
    return Fail("InternalCreateEncoder: cannot create instance for ZELK encoder");
  }
  trace_.DebugInfo("DRIM encoder is created with bitrate = %d bps", bit_rate_);
  // Noted only after success; a failed rebuild leaves 0 here, which differs from any valid rate,
  // so the next init tries again.
  encoder_rate_ = bit_rate_;
  return 0;
}

int32_t ACMZelk::InternalInitEncode(const ACMCodecParams&) {
  // Set 12000 on an encoder made with 9600 and the two differ, so it is freed and made anew; with
  // equal rates it is kept.
  if (encoder_rate_ != bit_rate_) {  // it takes its rate only when it is created
    DestructEncoderSafe();
    if (InternalCreateEncoder() < 0) return -1;
  }
  // A new encoder knows nothing of an earlier EnableDTX, so the setting is passed again.
  return Zelk_SetDtx(encoder_, dtx_enabled_);
}

int32_t ACMZelk::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  int16_t refresh = 0;
  const int32_t bytes =
      Zelk_Encode(encoder_, ReadPosition(), frame_len_smpl_, capacity, bitstream, &refresh);
  Consume(PacketSamples());
  // A refresh wins over the size: 7 bytes with refresh 1 give 2, 0 bytes without it give 1, and 40
  // bytes without it 0.
  dtx_state_ = refresh != 0 ? 2 : bytes == 0 ? 1 : 0;
  return bytes < 0 ? Fail("InternalEncode: error in encode for ZELK") : bytes;
}

void ACMZelk::DestructEncoderSafe() {
  Zelk_FreeEncoder(encoder_);
  encoder_ = nullptr;
  encoder_rate_ = 0;
}

int32_t ACMZelk::SetBitRateSafe(int32_t rate) {
  if (rate < kMinZelkBitRate || rate > kMaxZelkBitRate) {
    return Fail("Unsupported encoding rate for ZELK/DRIM");
  }
  bit_rate_ = rate;
  return 0;
}

int32_t ACMZelk::EnableDTX() {
  if (encoder_ == nullptr) return -1;
  if (Zelk_SetDtx(encoder_, 1) < 0) return Fail("Cannot enable DTX for Zelk");
  // Recorded only after the codec has agreed, as init hands this flag on.
  dtx_enabled_ = true;
  return 0;
}

int32_t ACMZelk::DisableDTX() {
  if (!dtx_enabled_ || encoder_ == nullptr) return 0;
  if (Zelk_SetDtx(encoder_, 0) < 0) return Fail("Cannot disable DTX for Zelk");
  dtx_enabled_ = false;
  return 0;
}

int32_t ACMHVXC::InternalCreateEncoder() {
  return Hvxc_CreateEncoder(&encoder_) < 0
             ? Fail("InternalCreateEncoder: cannot create instance for HVXC encoder")
             : 0;
}

int32_t ACMHVXC::InternalInitEncode(const ACMCodecParams& params) {
  return Hvxc_EncoderInit(encoder_, params.codec_inst.rate);
}

int32_t ACMHVXC::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  const int32_t bytes = Hvxc_Encode(encoder_, ReadPosition(), frame_len_smpl_, capacity, bitstream);
  Consume(PacketSamples());
  return bytes < 0 ? Fail("InternalEncode: error in encode for HVXC") : bytes;
}

void ACMHVXC::DestructEncoderSafe() {
  Hvxc_FreeEncoder(encoder_);
  encoder_ = nullptr;
}

}  // namespace OrvanRTC
