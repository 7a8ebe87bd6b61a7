#include "modules/video_coding/codecs/avcodec/decoder/av_decoder.h"

#include <utility>

#include "modules/video_coding/codecs/copy_picture.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {

AVDecoder::~AVDecoder() { Release(); }

int32_t AVDecoder::InitDecode(const VideoCodec* settings, int32_t) {
  if (!settings) return kVcmParameterError;
  settings_ = *settings;
  Release();
  // A new decoder has none of the references that the parser knows.
  parser_.references.Flush();
  return avdec_open(&decoder_) == 1 ? kVcmOk : kVcmError;
}

int32_t AVDecoder::Release() {
  avdec_close(std::exchange(decoder_, nullptr));
  return kVcmOk;
}

int32_t AVDecoder::Reset() {
  if (!decoder_) return kVcmUninitialized;
  const VideoCodec settings = settings_;
  return InitDecode(&settings, 1);
}

int32_t AVDecoder::Decode(const EncodedImage& image, bool, const FragmentationHeader*,
                          const CodecSpecificInfo* info, int64_t) {
  const int32_t checked = CheckInput(image);
  if (checked != kVcmOk) return Report(false, checked);

  DecodedPicture picture;
  const int64_t start_ms = TickTime::NowMs();
  const bool complete = DecodePicture(image, info ? info->h264.frameNumber : 0, &picture);
  decode_time_ms_ += TickTime::NowMs() - start_ms;
  if (!complete ||
      !CopyPicture(picture.plane, picture.stride, picture.width, picture.height, &decoded_image_)) {
    return Report(false, kVcmError);
  }
  Report(picture.intra, kVcmOk);
  decoded_image_.SetTimestamp(image.timestamp);
  callback_->Decoded(stream_id_, decoded_image_);
  return kVcmOk;
}

int32_t AVDecoder::CheckInput(const EncodedImage& image) const {
  if (!image.data.data()) return kVcmParameterError;
  if (!callback_) return kVcmUninitialized;
  if (image.data.empty() || !image.complete_frame) return kVcmParameterError;
  return decoder_ ? kVcmOk : kVcmUninitialized;
}

// False unless the whole picture is as its sender saw it. What cannot be shown is decoded all the
// same: later pictures may get on with the parts of it that are right.
bool AVDecoder::DecodePicture(const EncodedImage& image, uint32_t frame_number,
                              DecodedPicture* picture) {
  const bool decodable = parser264_parse_access_unit(&parser_, image.data, frame_number) == 1;
  const bool intact = avdec_decode(decoder_, image.data, picture) == 1 && picture->intact;
  if (!intact) parser_.references.MarkDamaged();
  return decodable && intact;
}

int32_t AVDecoder::SetCodecConfigParameters(const uint8_t*, int32_t) { return kVcmOk; }

std::unique_ptr<VideoDecoder> AVDecoder::CloneDecoder() { return nullptr; }

}  // namespace OrvanRTC
