/*
 * Decodes VP8 frames through the codec library and passes each picture to a callback. Decode needs
 * a successful InitDecode and a callback first; it then runs the library, stores key frames,
 * checks for damage and delivers. Without the feedback mode a counter limits how long damage may
 * spread; with it the callback learns which frames and references arrived. CloneDecoder builds on
 * the stored key frame and the size of the last picture.
 */
#include "modules/video_coding/codecs/vp8/decoder/vp8_decoder_impl.h"

#include "modules/video_coding/codecs/copy_picture.h"
#include "system_wrappers/tick_time.h"
#include "system_wrappers/tracer.h"
#include "vp8/decoder/vp8_dx.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};
constexpr int32_t kMaxPropagation = 30;  // frames after a loss, then a key frame must come

// To a multiple of 16, the side of a VP8 macroblock: 360 plus 15 is 375, and clearing the low four
// bits leaves 368; 640 stays 640.
uint32_t RoundedUp(int32_t side) { return static_cast<uint32_t>(side + 15) & ~15u; }

}  // namespace

VP8DecoderImpl::~VP8DecoderImpl() { Release(); }

// Null settings leave a running decoder as it is. The library gets one thread whatever cores says,
// and the feedback mode keeps its earlier value unless the settings are for VP8.
int32_t VP8DecoderImpl::InitDecode(const VideoCodec* settings, int32_t cores) {
  if (!settings) return kVcmParameterError;
  settings_ = *settings;
  const int32_t released = Release();
  if (released < 0) {
    kTrace.Error("%s Release failed settings %p cores %d", "OrvanRTC::VP8DecoderImpl::InitDecode",
                 static_cast<const void*>(settings), cores);
    return released;
  }
  if (settings_.type == kVideoCodecVP8) feedback_mode_ = settings_.vp8.feedback_mode;
  const vid_codec_dec_cfg_t config = {.threads = 1};
  const uint32_t mode = CustomCodecModeFlag ? VID_CODEC_FRAME_ID_MODE : VID_CODEC_STANDARD_MODE;
  const vid_codec_err_t error = vid_codec_dec_init(&decoder_, vid_codec_vp8_dx(), &config, mode);
  if (error != VID_CODEC_OK) {
    kTrace.Error("%s vid_codec_dec_init failed, error %d", "OrvanRTC::VP8DecoderImpl::InitDecode",
                 error);
    return kVcmMemory;
  }
  // -1 means that no damage is known.
  propagation_count_ = -1;
  return kVcmOk;
}

int32_t VP8DecoderImpl::Release() {
  last_key_frame_ = {};
  last_key_frame_data_.clear();
  // A null iface marks a context that isn't set up, so there is nothing to destroy.
  if (decoder_.iface && vid_codec_destroy(&decoder_) != VID_CODEC_OK) return kVcmMemory;
  return kVcmOk;
}

int32_t VP8DecoderImpl::Reset() {
  if (!decoder_.iface) return kVcmUninitialized;
  const VideoCodec settings = settings_;
  return InitDecode(&settings, 1);
}

int32_t VP8DecoderImpl::Decode(const EncodedImage& image, bool missing_frames,
                               const FragmentationHeader*, const CodecSpecificInfo* info, int64_t) {
  if (!decoder_.iface || !callback_) {
    kTrace.Error("Decoder: uninited");
    return Report(false, kVcmUninitialized);
  }
  if (!feedback_mode_) CountPropagation(image, missing_frames);
  int32_t result = DecodeData(image);
  if (result != kVcmOk) return Fail(result);
  if (image.frame_type == kKeyFrame && !image.data.empty()) {
    // CloneDecoder reads the key frame long after this call, so the bytes are copied and the
    // stored image is pointed at the copy.
    last_key_frame_data_.assign(image.data.begin(), image.data.end());
    last_key_frame_ = image;
    last_key_frame_.data = last_key_frame_data_;
  }
  if (feedback_mode_) result = ReportReferences(image, info);
  if (propagation_count_ > kMaxPropagation) result = kVcmError;
  if (result != kVcmOk) return Fail(result);

  bool key_frame = image.frame_type == kKeyFrame;
  if (CustomCodecModeFlag) {
    // In this mode the decoder's own frame type decides, not the one that the image states.
    key_frame = decoder_.extra.frame_type == 0 || decoder_.extra.frame_id == 1;
    Report(key_frame, kVcmOk);
  }
  return Deliver(image, key_frame);
}

// Only a complete key frame ends the count. The first damaged frame takes it from -1 through 0 to
// 1, intact ones go on counting, and the 31st frame exceeds kMaxPropagation, so Decode fails.
void VP8DecoderImpl::CountPropagation(const EncodedImage& image, bool missing_frames) {
  const bool key_frame = image.frame_type == kKeyFrame;
  if (key_frame && image.complete_frame) {
    propagation_count_ = -1;
    return;
  }
  const bool damaged = !image.complete_frame || missing_frames;
  if (damaged && propagation_count_ == -1) propagation_count_ = 0;
  if (propagation_count_ >= 0) ++propagation_count_;
}

int32_t VP8DecoderImpl::DecodeData(const EncodedImage& image) {
  const int64_t start_ms = TickTime::NowMs();
  const uint8_t* const data = image.data.empty() ? nullptr : image.data.data();
  const vid_codec_err_t error = vid_codec_decode(&decoder_, data, image.data.size(), nullptr, 0);
  decode_time_ms_ += TickTime::NowMs() - start_ms;
  switch (error) {
    case VID_CODEC_OK:
      return kVcmOk;
    case VID_CODEC_NO_INSTANCE:
      kTrace.Warning("Decoder: failed to decode one frame, decoder uninitialized");
      return kVcmReferencesNotInitialized;
    case VID_CODEC_LOST_REFERENCE:
      kTrace.Warning("Decoder: failed to decode one frame, reference lost");
      return kVcmError;
    default:
      kTrace.Warning("Decoder: failed to decode one frame, code %d", error);
      return kVcmError;
  }
}

// In the feedback mode the sender learns which references stand here.
int32_t VP8DecoderImpl::ReportReferences(const EncodedImage& image, const CodecSpecificInfo* info) {
  constexpr int kGoldenOrAltRef = 2 | 4;
  if (image.frame_type == kKeyFrame && !image.complete_frame) return kVcmError;
  int updates = 0, corrupted = 0;
  if (vid_codec_control(&decoder_, VP8D_GET_LAST_REF_UPDATES, &updates) != VID_CODEC_OK ||
      vid_codec_control(&decoder_, VP8D_GET_FRAME_CORRUPTED, &corrupted) != VID_CODEC_OK) {
    return kVcmError;
  }
  if (info && info->vp8.picture_id >= 0) {
    const auto picture_id = static_cast<uint64_t>(info->vp8.picture_id);
    // One bit for each replaced reference: updates of 5 masked with 6 gives 4 and is reported, 1
    // gives 0 and is not. A corrupted frame is still told as decoded, but Decode then ends in Fail
    // without delivering it.
    if ((updates & kGoldenOrAltRef) && !corrupted) callback_->OnReferenceFrameDecoded(picture_id);
    callback_->OnFrameDecoded(picture_id);
  }
  return corrupted ? kVcmRequestSliceLossIndication : kVcmOk;
}

int32_t VP8DecoderImpl::Deliver(const EncodedImage& image, bool key_frame) {
  vid_codec_iter_t iterator = nullptr;
  // A decoded frame need not yield a picture; then the callback isn't called.
  const vid_image_t* const picture = vid_codec_get_frame(&decoder_, &iterator);
  if (!picture || !CopyPicture(picture->planes, picture->stride, static_cast<int>(picture->d_w),
                               static_cast<int>(picture->d_h), &decoded_image_)) {
    return kVcmNoOutput;
  }
  decoded_image_.SetTimestamp(image.timestamp);
  decoded_image_.SetFrameKind(key_frame ? 1 : 2);
  const int32_t result = callback_->Decoded(stream_id_, decoded_image_);
  // Back to 0 and not -1, as the damage lasts until a complete key frame comes.
  if (result < 0 && propagation_count_ > 0) propagation_count_ = 0;
  return result;
}

// Every error asks for a key frame, so the count begins anew.
int32_t VP8DecoderImpl::Fail(int32_t result) {
  if (result < 0 && propagation_count_ > 0) propagation_count_ = 0;
  return Report(false, result);
}

std::unique_ptr<VideoDecoder> VP8DecoderImpl::CloneDecoder() {
  if (!decoder_.iface || last_key_frame_data_.empty() || decoded_image_.IsZeroSize()) {
    return nullptr;
  }
  auto copy = std::make_unique<VP8DecoderImpl>();
  // The order matters: InitDecode clears the stored key frame, decoding it gives the new decoder
  // its buffers, and only then can the current references replace those of the key frame. The
  // callback isn't carried over, and Decode refuses to work without one.
  if (copy->InitDecode(&settings_, 1) != kVcmOk || copy->DecodeData(last_key_frame_) != kVcmOk ||
      !CopyReferences(copy.get())) {
    return nullptr;
  }
  copy->last_key_frame_data_ = last_key_frame_data_;
  copy->last_key_frame_ = last_key_frame_;
  copy->last_key_frame_.data = copy->last_key_frame_data_;
  return copy;
}

bool VP8DecoderImpl::CopyReferences(VP8DecoderImpl* to) {
  constexpr int32_t kLast = 1, kGolden = 2, kAltRef = 4;
  vid_ref_frame_t reference = {};
  if (!vid_img_alloc(&reference.img, VID_IMG_FMT_I420, RoundedUp(decoded_image_.Width()),
                     RoundedUp(decoded_image_.Height()), 16)) {
    return false;
  }
  bool copied = true;
  for (const int32_t type : {kLast, kGolden, kAltRef}) {
    reference.frame_type = type;
    // After one failure the remaining references are skipped, but the loop still runs out so that
    // the image is freed below.
    copied = copied &&
             vid_codec_control(&decoder_, VP8_COPY_REFERENCE, &reference) == VID_CODEC_OK &&
             vid_codec_control(&to->decoder_, VP8_SET_REFERENCE, &reference) == VID_CODEC_OK;
  }
  vid_img_free(&reference.img);
  return copied;
}

// VP8 carries what a decoder needs in its key frames, so separate parameters are refused.
int32_t VP8DecoderImpl::SetCodecConfigParameters(const uint8_t*, int32_t) { return kVcmError; }

}  // namespace OrvanRTC
