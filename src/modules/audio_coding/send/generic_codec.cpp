#include "modules/audio_coding/send/generic_codec.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include "modules/audio_coding/send/codec_database.h"

namespace OrvanRTC {
namespace {

constexpr int kSidIntervalMs = 100;
constexpr int kComfortNoiseOrder = 8;

}  // namespace

ACMGenericCodec::ACMGenericCodec(int codec_id)
    : codec_id_(codec_id),
      rate_hz_(ACMCodecDB::CodecFreq(codec_id)),
      codec_wrapper_lock_(RWLockWrapper::Create()) {
  encoder_params_.codec_inst.pltype = -1;
}

int32_t ACMGenericCodec::Fail(const char* message) const {
  trace_.Error("%s", message);
  return -1;
}

// ---- The store of 10 ms blocks

int32_t ACMGenericCodec::Add10MsData(uint32_t timestamp, const int16_t* data,
                                     int32_t samples_per_channel, int32_t channels) {
  std::lock_guard guard(*codec_wrapper_lock_);
  return Add10MsDataSafe(timestamp, data, samples_per_channel, channels);
}

int32_t ACMGenericCodec::Add10MsDataSafe(uint32_t timestamp, const int16_t* data,
                                         int32_t samples_per_channel, int32_t channels) {
  if (samples_per_channel != rate_hz_ / 100) return -1;
  const int32_t samples = samples_per_channel * channels;

  if (any_timestamp_ && timestamp == last_timestamp_) {
    if (in_audio_ix_write_ >= samples && in_timestamp_ix_write_ > 0) {
      in_audio_ix_write_ -= samples;
      --in_timestamp_ix_write_;
      trace_.Debug("Adding 10ms with previous timestamp, overwriting the previous 10ms");
    } else {
      trace_.Debug("Adding 10ms with previous timestamp, this will sound bad");
    }
  }
  last_timestamp_ = timestamp;
  any_timestamp_ = true;

  // When there is no room, the oldest audio goes.
  const int32_t missed = std::max(0, in_audio_ix_write_ + samples - kAudioBufferSamples);
  if (missed > 0) {
    std::copy(in_audio_ + missed, in_audio_ + in_audio_ix_write_, in_audio_);
    in_audio_ix_write_ -= missed;
    DropTimestamps(missed / channels * 100 / rate_hz_);
  }
  if (in_timestamp_ix_write_ == kTimestampBufferSize) DropTimestamps(1);

  std::copy_n(data, samples, in_audio_ + in_audio_ix_write_);
  in_audio_ix_write_ += samples;
  in_timestamp_[in_timestamp_ix_write_++] = timestamp;
  return -missed;
}

void ACMGenericCodec::DropTimestamps(int32_t count) {
  count = std::min(count, in_timestamp_ix_write_);
  std::copy(in_timestamp_ + count, in_timestamp_ + in_timestamp_ix_write_, in_timestamp_);
  in_timestamp_ix_write_ -= count;
}

void ACMGenericCodec::DropConsumed() {
  const int32_t consumed = std::min(in_audio_ix_read_, in_audio_ix_write_);
  DropTimestamps(consumed / num_channels_ * 100 / rate_hz_);
  std::copy(in_audio_ + consumed, in_audio_ + in_audio_ix_write_, in_audio_);
  in_audio_ix_write_ -= consumed;
  in_audio_ix_read_ = 0;
}

void ACMGenericCodec::ClearStore() {
  in_audio_ix_write_ = 0;
  in_audio_ix_read_ = 0;
  in_timestamp_ix_write_ = 0;
  in_timestamp_[0] = 0;
  any_timestamp_ = false;
}

bool ACMGenericCodec::HasFrameToEncode() const {
  std::shared_lock guard(*codec_wrapper_lock_);
  return in_audio_ix_write_ >= PacketSamples();
}

int32_t ACMGenericCodec::SamplesLeftToEncode() const {
  std::shared_lock guard(*codec_wrapper_lock_);
  return std::max(0, frame_len_smpl_ - in_audio_ix_write_);
}

uint32_t ACMGenericCodec::EarliestTimestamp() const {
  std::shared_lock guard(*codec_wrapper_lock_);
  return in_timestamp_[0];
}

// ---- Encoding

int32_t ACMGenericCodec::Encode(uint8_t* bitstream, uint32_t* timestamp,
                                AudioEncodingType* encoding_type) {
  std::lock_guard guard(*codec_wrapper_lock_);
  *timestamp = 0;
  *encoding_type = kNotEncoded;
  if (in_audio_ix_write_ < PacketSamples()) return 0;
  if (!encoder_exist_ || !encoder_initialized_) {
    return Fail("EncodeSafe: error, basic coding sample block is negative");
  }

  in_audio_ix_read_ = 0;
  int32_t length = 0;
  int32_t samples_taken = 0;
  // What can't be classified stays in the store.
  if (ProcessFrameVADDTX(bitstream, &length, &samples_taken) < 0) return -1;
  *timestamp = in_timestamp_[0];
  if (samples_taken > 0) {
    Consume(samples_taken);
    length = NoteDtx(length, encoding_type);
  } else {
    sent_cn_previous_ = false;
    length = EncodePacket(bitstream, encoding_type);
  }
  DropConsumed();
  return length;
}

int32_t ACMGenericCodec::EncodePacket(uint8_t* bitstream, AudioEncodingType* encoding_type) {
  const int32_t basic_block = ACMCodecDB::BasicCodingBlock(codec_id_);
  int32_t length = 0;
  do {
    const int32_t before = in_audio_ix_read_;
    const int32_t bytes = InternalEncode(bitstream + length, kMaxPayloadBytes - length);
    if (bytes < 0) {
      return Fail(basic_block == 0 ? "EncodeSafe: error in internal_encode"
                                   : "EncodeSafe: error in InternalEncode");
    }
    length += bytes;
    if (in_audio_ix_read_ == before) break;
  } while (basic_block > 0 && in_audio_ix_read_ < PacketSamples());

  if (length == 0 && in_audio_ix_read_ >= in_audio_ix_write_) {
    *encoding_type = kNotEncoded;  // the codec pauses; the other side is to hear of it
    return 1;
  }
  *encoding_type = first_block_active_ ? kActiveNormalEncoded : kInactiveNormalEncoded;
  return length;
}

int32_t ACMGenericCodec::NoteDtx(int32_t length, AudioEncodingType* encoding_type) {
  switch (rate_hz_) {
    case 8000:
      *encoding_type = kDtxNb;
      break;
    case 16000:
      *encoding_type = kDtxWb;
      break;
    case 32000:
      *encoding_type = kDtxSwb;
      break;
    default:
      *encoding_type = kDtxFb;
      break;
  }
  if (length == 0 && (sent_cn_previous_ || in_audio_ix_read_ >= in_audio_ix_write_)) {
    *encoding_type = kNotEncoded;
    length = 1;
  }
  sent_cn_previous_ = true;
  return length;
}

// Never runs on stereo, for which SetVADSafe keeps the detector off.
int32_t ACMGenericCodec::ProcessFrameVADDTX(uint8_t* bitstream, int32_t* length,
                                            int32_t* samples_taken) {
  first_block_active_ = true;
  if (!ptr_vad_inst_) return 0;

  // The detector takes 10, 20 or 30 ms at a time.
  const int32_t samples_10ms = rate_hz_ / 100;
  const int32_t packet_ms = frame_len_smpl_ * 1000 / rate_hz_;
  const int32_t first_block = packet_ms == 40   ? 2 * samples_10ms
                              : packet_ms <= 30 ? frame_len_smpl_
                                                : 3 * samples_10ms;
  const int first = RtcVad_Process(ptr_vad_inst_.get(), rate_hz_, in_audio_, first_block);
  if (first < 0) return -1;
  first_block_active_ = first == 1;
  if (!first_block_active_ && dtx_enabled_ && !has_internal_dtx_) {
    return EncodeComfortNoise(in_audio_, first_block, bitstream, length, samples_taken);
  }
  prev_frame_cng_ = false;

  // The rest is heard as well, since the detector learns from all audio.
  const int32_t rest = frame_len_smpl_ - first_block;
  if (rest == 0) return 0;
  return RtcVad_Process(ptr_vad_inst_.get(), rate_hz_, in_audio_ + first_block, rest) < 0 ? -1 : 0;
}

int32_t ACMGenericCodec::EncodeComfortNoise(const int16_t* block, int32_t samples,
                                            uint8_t* bitstream, int32_t* length,
                                            int32_t* samples_taken) {
  const int32_t samples_10ms = rate_hz_ / 100;
  for (int32_t i = 0; i < samples; i += samples_10ms) {
    int bytes = 0;  // at most one piece in 100 ms yields any
    if (Cng_Encode(ptr_dtx_inst_.get(), block + i, samples_10ms, bitstream, &bytes,
                   !prev_frame_cng_) < 0) {
      return -1;
    }
    prev_frame_cng_ = true;
    *length += bytes;
  }
  *samples_taken = samples;
  return 0;
}

// ---- Settings

int32_t ACMGenericCodec::InitEncoder(ACMCodecParams* params, bool force_initialization) {
  std::lock_guard guard(*codec_wrapper_lock_);
  if (ACMCodecDB::CodecNumber(params->codec_inst) != codec_id_) {
    return Fail("InitEncoderSafe: current codec is not the same as the one given by codec_params");
  }
  if (encoder_initialized_ && !force_initialization) return 0;
  if (!encoder_exist_) {
    if (InternalCreateEncoder() < 0) {
      Fail("CreateEncoder: error in internal create encoder");
      return Fail("InitEncoderSafe: cannot create encoder");
    }
    encoder_exist_ = true;
  }
  frame_len_smpl_ = params->codec_inst.pacsize;
  num_channels_ = params->codec_inst.channels;
  if (InternalInitEncode(*params) < 0) {
    encoder_initialized_ = false;
    return Fail("InitEncoderSafe: error in init encoder");
  }
  encoder_params_ = *params;
  encoder_initialized_ = true;
  ClearStore();
  return SetVADSafe(&params->enable_dtx, &params->enable_vad, &params->vad_mode);
}

int32_t ACMGenericCodec::ResetEncoder() {
  std::lock_guard guard(*codec_wrapper_lock_);
  if (!encoder_exist_ || !encoder_initialized_) return 0;
  ClearStore();
  if (InternalResetEncoder() < 0) return Fail("ResetEncoderSafe: error in reset encoder");

  bool enable_dtx = dtx_enabled_;
  bool enable_vad = ptr_vad_inst_ != nullptr;
  int32_t mode = vad_mode_;
  DisableDTX();
  DisableVAD();
  return SetVADSafe(&enable_dtx, &enable_vad, &mode);
}

void ACMGenericCodec::DestructEncoder() {
  std::lock_guard guard(*codec_wrapper_lock_);
  DisableVAD();
  vad_mode_ = 0;
  ptr_dtx_inst_.reset();
  dtx_enabled_ = false;
  sent_cn_previous_ = false;
  prev_frame_cng_ = false;
  DestructEncoderSafe();
  encoder_exist_ = false;
  encoder_initialized_ = false;
}

int32_t ACMGenericCodec::EncoderParams(ACMCodecParams* params) const {
  std::shared_lock guard(*codec_wrapper_lock_);
  if (!encoder_initialized_) {
    params->codec_inst.pltype = -1;
    params->codec_inst.plname[0] = 0;
    params->codec_inst.pacsize = 0;
    params->codec_inst.rate = 0;
    return Fail("EncoderParamsSafe: error, encoder not initialized");
  }
  *params = encoder_params_;
  CurrentRate(&params->codec_inst.rate);
  return 0;
}

int32_t ACMGenericCodec::SetBitRate(int32_t rate) {
  std::lock_guard guard(*codec_wrapper_lock_);
  return SetBitRateSafe(rate);
}

int32_t ACMGenericCodec::SetBitRateSafe(int32_t rate) {
  CodecInst row;
  if (ACMCodecDB::Codec(codec_id_, &row) < 0) {
    return Fail("SetBitRateSafe: error in ACMCodecDB::Codec");
  }
  return rate == row.rate ? 0 : Fail("SetBitRateSafe: rate value is not acceptable");
}

int32_t ACMGenericCodec::ReplaceInternalDTX(bool replace) {
  std::lock_guard guard(*codec_wrapper_lock_);
  return ReplaceInternalDTXSafe(replace);
}

int32_t ACMGenericCodec::IsInternalDTXReplaced(bool* replaced) {
  std::lock_guard guard(*codec_wrapper_lock_);
  return IsInternalDTXReplacedSafe(replaced);
}

int32_t ACMGenericCodec::IsInternalDTXReplacedSafe(bool* replaced) {
  *replaced = false;
  return 0;
}

int32_t ACMGenericCodec::ConfigAWBBandwidthEstimator(int32_t, int32_t, bool) {
  trace_.Warning("The send-codec is not AWB, failed to config AWB bandwidth estimator.");
  return -1;
}

int32_t ACMGenericCodec::SetAWBMaxPayloadSize(int32_t) {
  trace_.Warning("The send-codec is not AWB, failed to set AWB max payload-size.");
  return -1;
}

int32_t ACMGenericCodec::SetAWBMaxRate(int32_t) {
  trace_.Warning("The send-codec is not AWB, failed to set AWB max rate.");
  return -1;
}

int32_t ACMGenericCodec::SetOpusMaxBandwidth(int32_t) {
  trace_.Warning("The send-codec is not Opus, failed to set maximum bandwidth.");
  return -1;
}

// ---- Voice detection and comfort noise

int32_t ACMGenericCodec::SetVAD(bool* enable_dtx, bool* enable_vad, int32_t* mode) {
  std::lock_guard guard(*codec_wrapper_lock_);
  return SetVADSafe(enable_dtx, enable_vad, mode);
}

int32_t ACMGenericCodec::SetVADSafe(bool* enable_dtx, bool* enable_vad, int32_t* mode) {
  const CodecInst& codec = encoder_params_.codec_inst;
  if (SamePayloadName(codec.plname, "OPUS") || codec.channels == 2) {
    DisableDTX();
    DisableVAD();
    *enable_dtx = false;
    *enable_vad = false;
    return 0;
  }
  // Comfort noise needs a payload type of the codec's own rate.
  if (!has_internal_dtx_ && ACMCodecDB::CodecId("CN", rate_hz_, 1, -1) < 0) *enable_dtx = false;

  if (*enable_dtx) {
    if (EnableDTX() < 0) {
      *enable_dtx = false;
      *enable_vad = ptr_vad_inst_ != nullptr;
      return Fail("SetVADSafe: error in enable DTX");
    }
    if (!has_internal_dtx_) *enable_vad = true;
  } else {
    DisableDTX();
  }
  if (!*enable_vad) {
    DisableVAD();
    return 0;
  }
  if (EnableVAD(*mode) < 0) {
    DisableDTX();
    *enable_dtx = false;
    *enable_vad = false;
    return Fail("SetVADSafe: error in enable VAD");
  }
  return 0;
}

int32_t ACMGenericCodec::EnableVAD(int32_t mode) {
  if (mode < 0 || mode > 3) return Fail("EnableVAD: error in VAD mode range");
  if (!ptr_vad_inst_) {
    VadInst* instance = nullptr;
    if (RtcVad_Create(&instance) < 0) return Fail("EnableVAD: error in create VAD");
    ptr_vad_inst_.reset(instance);
    if (RtcVad_Init(instance) < 0) {
      ptr_vad_inst_.reset();
      return Fail("EnableVAD: error in init VAD");
    }
  }
  RtcVad_SetMode(ptr_vad_inst_.get(), mode);  // can't fail for an initialised detector
  vad_mode_ = mode;
  return 0;
}

void ACMGenericCodec::DisableVAD() { ptr_vad_inst_.reset(); }

int32_t ACMGenericCodec::EnableDTX() {
  if (has_internal_dtx_) return -1;
  if (dtx_enabled_) return 0;
  CngEncoder* instance = nullptr;
  if (Cng_CreateEncoder(&instance) < 0) return -1;
  ptr_dtx_inst_.reset(instance);
  if (Cng_InitEncoder(instance, rate_hz_, kSidIntervalMs, kComfortNoiseOrder) < 0) {
    ptr_dtx_inst_.reset();
    return -1;
  }
  dtx_enabled_ = true;
  return 0;
}

int32_t ACMGenericCodec::DisableDTX() {
  if (has_internal_dtx_) return -1;
  ptr_dtx_inst_.reset();
  dtx_enabled_ = false;
  return 0;
}

}  // namespace OrvanRTC
