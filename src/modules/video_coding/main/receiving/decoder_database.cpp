#include "modules/video_coding/main/receiving/decoder_database.h"

#include "modules/video_coding/codecs/video_codecs.h"

namespace OrvanRTC {
namespace {

VideoCodec NoCodec() {
  VideoCodec codec;
  codec.type = kVideoCodecUnknown;
  return codec;
}

}  // namespace

VCMDecoderDatabase::VCMDecoderDatabase(int32_t id)
    : trace_(kModuleVideoCoding, id << 16), receive_codec_(NoCodec()) {}

bool VCMDecoderDatabase::RegisterReceiveCodec(const VideoCodec& settings, int32_t cores,
                                              bool require_key_frame) {
  if (cores < 0) return false;
  VideoCodec codec = settings;
  codec.payload_name[sizeof(codec.payload_name) - 1] = 0;
  trace_.Info("Codec: %s, Payload type %d, Height %d, Width %d, Bitrate %u,Framerate %d.",
              codec.payload_name, codec.payload_type, codec.height, codec.width,
              codec.start_bitrate, codec.max_frame_rate);
  DeregisterReceiveCodec(codec.payload_type);
  if (codec.type == kVideoCodecUnknown) return false;
  std::lock_guard guard(lock_);
  settings_[codec.payload_type] = {codec, cores, require_key_frame};
  return true;
}

bool VCMDecoderDatabase::DeregisterReceiveCodec(uint8_t payload_type) {
  std::lock_guard guard(lock_);
  if (settings_.erase(payload_type) == 0) return false;
  if (receive_codec_.payload_type == payload_type) receive_codec_ = NoCodec();
  return true;
}

bool VCMDecoderDatabase::RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                                 bool internal_render_timing) {
  std::lock_guard guard(lock_);
  external_decoders_[payload_type] = {decoder, internal_render_timing};
  return true;
}

bool VCMDecoderDatabase::DeregisterExternalDecoder(uint8_t payload_type) {
  bool in_use;
  {
    std::lock_guard guard(lock_);
    if (external_decoders_.erase(payload_type) == 0) return false;
    in_use = receive_codec_.payload_type == payload_type;
  }
  if (in_use) SetCurrent(nullptr, NoCodec());
  DeregisterReceiveCodec(payload_type);
  return true;
}

bool VCMDecoderDatabase::ReceiveCodec(VideoCodec* settings) const {
  std::lock_guard guard(lock_);
  if (has_decoder_) *settings = receive_codec_;
  return has_decoder_;
}

VideoCodecType VCMDecoderDatabase::ReceiveCodecType() const {
  std::lock_guard guard(lock_);
  return has_decoder_ ? receive_codec_.type : kVideoCodecUnknown;
}

bool VCMDecoderDatabase::HasReceiveCodecs() const {
  std::lock_guard guard(lock_);
  return !settings_.empty();
}

VCMGenericDecoder* VCMDecoderDatabase::GetDecoder(uint8_t payload_type,
                                                  VCMDecodedFrameCallback* callback) {
  DecoderSettings settings;
  ExternalDecoder external = {};
  bool known;
  {
    std::lock_guard guard(lock_);
    if (payload_type == 0 || payload_type == receive_codec_.payload_type) return decoder_.get();
    const auto found = settings_.find(payload_type);
    known = found != settings_.end();
    if (known) settings = found->second;
    const auto found_external = external_decoders_.find(payload_type);
    if (found_external != external_decoders_.end()) external = found_external->second;
  }
  SetCurrent(nullptr, NoCodec());
  if (!known) {
    trace_.Error("Unknown payload type: %u", payload_type);
    return nullptr;
  }

  std::unique_ptr<VCMGenericDecoder> decoder;
  if (external.decoder) {
    decoder = std::make_unique<VCMGenericDecoder>(external.decoder);
  } else if (auto own = CreateVideoDecoder(settings.codec.type)) {
    decoder = std::make_unique<VCMGenericDecoder>(std::move(own));
  } else {
    trace_.Error("CreateDecoder failed for payload type: %u", payload_type);
    return nullptr;
  }
  if (decoder->InitDecode(settings.codec, settings.cores) < 0) {
    trace_.Error("InitDecode failed for payload type: %u cores %d", payload_type, settings.cores);
    return nullptr;
  }
  callback->IncomingCodecChanged(settings.codec);
  if (decoder->RegisterDecodeCompleteCallback(callback) < 0) return nullptr;
  SetCurrent(std::move(decoder), settings.codec);
  return decoder_.get();
}

void VCMDecoderDatabase::CopyDecoder(const VCMGenericDecoder& other) {
  if (!decoder_) return;
  std::unique_ptr<VCMGenericDecoder> copy = other.Clone();
  if (!copy) return;
  copy->RegisterDecodeCompleteCallback(decoder_->callback());
  decoder_ = std::move(copy);
}

std::unique_ptr<VCMGenericDecoder> VCMDecoderDatabase::CreateDecoderCopy() const {
  return decoder_ ? decoder_->Clone() : nullptr;
}

bool VCMDecoderDatabase::SupportsRenderScheduling() const {
  if (!decoder_) return true;
  if (!decoder_->External()) return false;
  std::lock_guard guard(lock_);
  const auto external = external_decoders_.find(receive_codec_.payload_type);
  return external == external_decoders_.end() || external->second.internal_render_timing;
}

void VCMDecoderDatabase::ResetReceiver() {
  SetCurrent(nullptr, NoCodec());
  std::lock_guard guard(lock_);
  settings_.clear();
  external_decoders_.clear();
}

void VCMDecoderDatabase::SetCurrent(std::unique_ptr<VCMGenericDecoder> decoder,
                                    const VideoCodec& codec) {
  {
    std::lock_guard guard(lock_);
    has_decoder_ = decoder != nullptr;
    receive_codec_ = codec;
  }
  decoder_ = std::move(decoder);
}

}  // namespace OrvanRTC
