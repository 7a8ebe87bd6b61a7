#include "modules/video_coding/main/sending/generic_encoder.h"

#include <algorithm>

#include "modules/video_coding/main/rates/media_optimization.h"

namespace OrvanRTC {
namespace {

// False for frames that need no header of their own.
bool FillHeader(const CodecSpecificInfo& info, RTPVideoHeader* header) {
  switch (info.codec_type) {
    case kVideoCodecVP8:
      header->codec = kRtpVideoVP8;
      header->streamIndex = info.vp8.stream_index;
      header->vp8.pictureId = info.vp8.picture_id;
      header->vp8.nonReference = info.vp8.non_reference;
      header->vp8.temporalIdx = info.vp8.temporal_index;
      header->vp8.layerSync = info.vp8.layer_sync;
      header->vp8.tl0PicIdx = static_cast<int16_t>(info.vp8.tl0_pic_index);
      header->vp8.keyIdx = info.vp8.key_index;
      return true;
    case kVideoCodecGeneric:
      header->codec = kRtpVideoGeneric;
      header->streamIndex = info.generic_stream_index;
      return true;
    default:
      return false;
  }
}

uint8_t SizeCode(const EncodedImage& image) {
  const uint32_t width = image.encoded_width >> 4 & 0xFF;
  const uint32_t height = image.encoded_height >> 4 & 0xFF;
  return static_cast<uint8_t>(height + width + (width >> 1));
}

}  // namespace

int32_t VCMEncodedFrameCallback::Encoded(const EncodedImage& image, const CodecSpecificInfo* info,
                                         const FragmentationHeader* fragmentation,
                                         int32_t frame_number, int32_t stream) {
  const FrameType type = ToSendFrameType(image.frame_type);
  observer.Tell([&](EncodedDataObserver& listener) {
    listener.OnSentFrame(image.timestamp, payload_type_, image.data);
  });

  RTPVideoHeader header;
  header.packets = image.packets;
  const bool has_header = (info && FillHeader(*info, &header)) || image.packets.data_packets > 0 ||
                          image.packets.pace_kbps > 0;
  if (has_header && payload_type_ == kPayloadTypeVP8) {
    header.vp8.sizeCode = SizeCode(image);
  }
  const int32_t result = packetization.Call(
      static_cast<int32_t>(kVcmUninitialized), [&](VCMPacketizationCallback& callback) {
        return callback.SendData(type, payload_type_, image.timestamp, image.capture_time_ms,
                                 image.data, fragmentation, has_header ? &header : nullptr,
                                 frame_number, stream);
      });
  if (result < 0) return result;

  media_optimization_->UpdateWithEncodedData(static_cast<uint32_t>(image.data.size()),
                                             image.timestamp, type);
  // An encoder with a source of its own skips its next picture itself.
  return internal_source_ && media_optimization_->DropFrame() ? 1 : 0;
}

VCMGenericEncoder::VCMGenericEncoder(std::unique_ptr<VideoEncoder> encoder, bool internal_source)
    : own_encoder_(std::move(encoder)),
      encoder_(own_encoder_.get()),
      internal_source_(internal_source) {}

VCMGenericEncoder::VCMGenericEncoder(VideoEncoder* external_encoder, bool internal_source)
    : encoder_(external_encoder), internal_source_(internal_source) {}

VCMGenericEncoder::~VCMGenericEncoder() { encoder_->Release(); }

int32_t VCMGenericEncoder::InitEncode(const VideoCodec& settings, int32_t cores,
                                      uint32_t max_payload_size) {
  bps_ = settings.start_bitrate * 1000;
  frame_rate_ = settings.max_frame_rate;
  return encoder_->InitEncode(&settings, cores, max_payload_size);
}

int32_t VCMGenericEncoder::RegisterEncodeCallback(VCMEncodedFrameCallback* callback) {
  callback->SetInternalSource(internal_source_);
  return encoder_->RegisterEncodeCompleteCallback(callback);
}

int32_t VCMGenericEncoder::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                                  std::span<const FrameType> types) {
  types_.resize(types.size());
  std::transform(types.begin(), types.end(), types_.begin(), ToEncoderFrameType);
  return encoder_->Encode(frame, info, types_);
}

int32_t VCMGenericEncoder::RequestFrame(std::span<const FrameType> types) {
  return Encode(I420VideoFrame(), nullptr, types);
}

int32_t VCMGenericEncoder::SetRates(uint32_t bps, uint32_t frame_rate) {
  const int32_t result = encoder_->SetRates(
      static_cast<uint32_t>((static_cast<uint64_t>(bps) + 500) / 1000), frame_rate);
  if (result < 0) return result;
  bps_ = bps;
  frame_rate_ = frame_rate;
  return result;
}

}  // namespace OrvanRTC
