/*
 * Encodes packets with a ZELK or DRIM encoder that handles pauses itself, and keeps a state of 0,
 * 1 or 2 for the latest packet. The encoder takes its bit rate at creation, so SetBitRateSafe only
 * stores the value. DTX can be switched on once the encoder exists, and init passes the setting
 * on.
 */
#include "modules/audio_coding/send/acm_zelk.h"

#include "engine_profile/engine_profile.h"
#include "modules/audio_coding/send/codec_database.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMinBitRate = 8000;
constexpr int32_t kMaxBitRate = 40000;

}  // namespace

ACMZelk::ACMZelk(int codec_id) : ACMGenericCodec(codec_id) {
  has_internal_dtx_ = true;
  CodecInst row;
  ACMCodecDB::Codec(codec_id, &row);
  // 9600 bps for ZELK, 18000 for DRIM.
  bit_rate_ = row.rate;
}

int32_t ACMZelk::InternalCreateEncoder() {
  if (Zelk_CreateEncoder(&encoder_, rate_hz_, bit_rate_, ProfileCpuPower()) < 0) {
    return Fail("InternalCreateEncoder: cannot create instance for ZELK encoder");
  }
  Trace::Add(kTraceDebugInfo, kModuleAudioCoding, unique_id_,
             "DRIM encoder is created with bitrate = %d bps", bit_rate_);
  return 0;
}

int32_t ACMZelk::InternalInitEncode(const ACMCodecParams&) {
  return Zelk_SetDtx(encoder_, dtx_enabled_);
}

int32_t ACMZelk::InternalEncode(uint8_t* bitstream, int32_t capacity) {
  int16_t refresh = 0;
  const int32_t bytes =
      Zelk_Encode(encoder_, ReadPosition(), frame_len_smpl_, capacity, bitstream, &refresh);
  Consume(PacketSamples());
  // The refresh flag is looked at first: with it any size gives 2, without it 0 bytes give 1 and
  // the rest 0.
  dtx_state_ = refresh != 0 ? 2 : bytes == 0 ? 1 : 0;
  return bytes < 0 ? Fail("InternalEncode: error in encode for ZELK") : bytes;
}

void ACMZelk::DestructEncoderSafe() {
  Zelk_FreeEncoder(encoder_);
  encoder_ = nullptr;
}

int32_t ACMZelk::SetBitRateSafe(int32_t rate) {
  if (rate < kMinBitRate || rate > kMaxBitRate) {
    return Fail("Unsupported encoding rate for ZELK/DRIM");
  }
  bit_rate_ = rate;
  return 0;
}

int32_t ACMZelk::EnableDTX() {
  if (encoder_ == nullptr) return -1;
  if (Zelk_SetDtx(encoder_, 1) < 0) return Fail("Cannot enable DTX for Zelk");
  // Kept only if the codec agreed; init and DisableDTX go by it.
  dtx_enabled_ = true;
  return 0;
}

int32_t ACMZelk::DisableDTX() {
  if (!dtx_enabled_ || encoder_ == nullptr) return 0;
  if (Zelk_SetDtx(encoder_, 0) < 0) return Fail("Cannot disable DTX for Zelk");
  dtx_enabled_ = false;
  return 0;
}

}  // namespace OrvanRTC
