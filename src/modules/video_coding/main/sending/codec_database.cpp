#include "modules/video_coding/main/sending/codec_database.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "modules/video_coding/codecs/video_codecs.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxCores = 32;
constexpr uint32_t kMaxStartBitrate = 1'000'000;  // kbit/s
constexpr uint32_t kDefaultMaxPayloadSize = 1440;

uint32_t MaxBitrateOf(int32_t pixels) {
  if (pixels < 320 * 240) return 360;
  return pixels <= 640 * 480 ? 540 : 900;
}

// Cut to the table's length: the count may come from outside.
std::span<const VideoStream> StreamsOf(const VideoCodec& codec) {
  return std::span(codec.streams)
      .first(std::min<size_t>(codec.number_of_streams, kMaxVideoStreams));
}

bool SameCodecSettings(const VideoCodec& a, const VideoCodec& b) {
  return a.type != kVideoCodecVP8 ? a.h264 == b.h264 : a.vp8 == b.vp8;
}

}  // namespace

bool VCMCodecDatabase::Accepts(const VideoCodec& settings, int32_t cores) {
  return cores >= 1 && cores <= kMaxCores && settings.payload_type != 0 &&
         settings.start_bitrate <= kMaxStartBitrate && settings.type != kVideoCodecUnknown;
}

VCMCodecDatabase::Encoder VCMCodecDatabase::SetSendCodec(const VideoCodec& settings, int32_t cores,
                                                         uint32_t max_payload_size,
                                                         VCMEncodedFrameCallback* callback) {
  if (max_payload_size == 0) max_payload_size = kDefaultMaxPayloadSize;
  bool reset = encoder_reset_pending_;
  reset |= std::exchange(cores_, cores) != cores;
  reset |= std::exchange(max_payload_size_, max_payload_size) != max_payload_size;

  VideoCodec codec = settings;
  codec.payload_name[sizeof(codec.payload_name) - 1] = 0;
  codec.hardware = false;  // there are no hardware codecs on this platform
  if (codec.max_bitrate == 0) codec.max_bitrate = MaxBitrateOf(codec.width * codec.height);
  codec.start_bitrate = std::min(codec.start_bitrate, codec.max_bitrate);
  reset = reset || NeedsNewEncoder(codec);
  send_codec_ = codec;

  callback->SetPayloadType(codec.payload_type);
  if (reset ? !CreateEncoder(callback) : encoder_->RegisterEncodeCallback(callback) < 0) {
    encoder_.reset();
    return Encoder::kNone;
  }
  if (!reset) return Encoder::kKept;
  encoder_->codec().EnablePeriodicKeyFrames(periodic_key_frames_);
  encoder_reset_pending_ = false;
  return Encoder::kNew;
}

bool VCMCodecDatabase::CreateEncoder(VCMEncodedFrameCallback* callback) {
  encoder_.reset();
  if (external_encoder_ && external_payload_type_ == send_codec_.payload_type) {
    encoder_ =
        std::make_unique<VCMGenericEncoder>(external_encoder_, external_has_internal_source_);
  } else if (auto codec = CreateVideoEncoder(send_codec_.type)) {
    encoder_ = std::make_unique<VCMGenericEncoder>(std::move(codec), false);
  } else {
    trace_.Error("Failed to create encoder: %s.", send_codec_.payload_name);
    return false;
  }
  if (encoder_->InitEncode(send_codec_, cores_, max_payload_size_) < 0) {
    trace_.Error("Failed to initialize encoder: %s.", send_codec_.payload_name);
    return false;
  }
  return encoder_->RegisterEncodeCallback(callback) >= 0;
}

// Only the start bit rate may change while an encoder runs. Encoders hold back pictures beyond the
// frame rate that they began with.
bool VCMCodecDatabase::NeedsNewEncoder(const VideoCodec& codec) const {
  const VideoCodec& old = send_codec_;
  return !encoder_ || codec.type != old.type || codec.payload_type != old.payload_type ||
         strcmp(codec.payload_name, old.payload_name) != 0 || codec.width != old.width ||
         codec.height != old.height || codec.max_frame_rate != old.max_frame_rate ||
         codec.max_bitrate != old.max_bitrate || codec.min_bitrate != old.min_bitrate ||
         codec.max_quantiser != old.max_quantiser || codec.mode != old.mode ||
         codec.temporal_layers_factory != old.temporal_layers_factory ||
         !SameCodecSettings(codec, old) || codec.number_of_streams != old.number_of_streams ||
         !std::ranges::equal(StreamsOf(codec), StreamsOf(old));
}

void VCMCodecDatabase::RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                               bool internal_source) {
  external_encoder_ = encoder;
  external_payload_type_ = payload_type;
  external_has_internal_source_ = internal_source;
  encoder_reset_pending_ = true;
}

bool VCMCodecDatabase::IsExternalEncoder(uint8_t payload_type) const {
  return external_encoder_ && external_payload_type_ == payload_type;
}

void VCMCodecDatabase::DeregisterExternalEncoder(uint8_t payload_type) {
  if (!IsExternalEncoder(payload_type)) return;
  if (send_codec_.payload_type == payload_type) {
    encoder_.reset();
    send_codec_ = {};
  }
  external_encoder_ = nullptr;
}

void VCMCodecDatabase::ResetSender() {
  encoder_.reset();
  periodic_key_frames_ = false;
}

}  // namespace OrvanRTC
