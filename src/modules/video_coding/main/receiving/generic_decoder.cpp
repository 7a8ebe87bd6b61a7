/*
 * Files the times of a frame when it goes into a codec and fetches them again when its picture
 * comes out. Decode calls Map before the codec runs, because the codec may call Decoded before it
 * returns; Decoded then pops the entry by timestamp, stamps the picture and passes it on. Frames
 * that give no picture are taken out by Unmap.
 */
#include "modules/video_coding/main/receiving/generic_decoder.h"

#include <optional>
#include <utility>

#include "modules/video_coding/main/timing/timing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};

}  // namespace

int32_t VCMDecodedFrameCallback::Decoded(int32_t module_id, I420VideoFrame& frame) {
  std::optional<VCMFrameInformation> information;
  {
    // Covers the map alone, so the receive callback below runs without the lock.
    std::lock_guard guard(lock_);
    information = frames_.Pop(frame.Timestamp());
  }
  if (!information) return kVcmError;
  timing_->StopDecodeTimer(frame.Timestamp(), information->decode_start_ms, clock_->NowMs());
  frame.SetRenderTimeMs(information->render_time_ms);
  const int32_t result = receiver_.Call<int32_t>(kVcmOk, [&](VCMReceiveCallback& receiver) {
    return receiver.FrameToRender(static_cast<uint32_t>(module_id), frame);
  });
  // A failed render is only logged; the codec still gets kVcmOk.
  if (result < 0) kTrace.Debug("Render callback returned error: %d", result);
  return kVcmOk;
}

int32_t VCMDecodedFrameCallback::OnReferenceFrameDecoded(uint64_t picture_id) {
  return receiver_.Call<int32_t>(kVcmError, [&](VCMReceiveCallback& receiver) {
    return receiver.OnReferenceFrameDecoded(picture_id);
  });
}

int32_t VCMDecodedFrameCallback::OnFrameDecoded(uint64_t picture_id) {
  last_picture_id_ = picture_id;
  return kVcmOk;
}

void VCMDecodedFrameCallback::Map(uint32_t timestamp, const VCMFrameInformation& information) {
  std::lock_guard guard(lock_);
  frames_.Add(timestamp, information);
}

void VCMDecodedFrameCallback::Unmap(uint32_t timestamp) {
  std::lock_guard guard(lock_);
  frames_.Pop(timestamp);
}

VCMGenericDecoder::VCMGenericDecoder(std::unique_ptr<VideoDecoder> decoder)
    : own_decoder_(std::move(decoder)), decoder_(own_decoder_.get()) {}

VCMGenericDecoder::VCMGenericDecoder(VideoDecoder* external_decoder) : decoder_(external_decoder) {}

// Runs for an external decoder too; an own one is destroyed only after this call.
VCMGenericDecoder::~VCMGenericDecoder() { decoder_->Release(); }

int32_t VCMGenericDecoder::Decode(const EncodedImage& image, bool missing_frames,
                                  const CodecSpecificInfo* info, int64_t render_time_ms,
                                  int64_t now_ms) {
  if (callback_) callback_->Map(image.timestamp, {render_time_ms, now_ms});
  kTrace.Debug("Decoding timestamp %u", image.timestamp);
  const int32_t result = decoder_->Decode(image, missing_frames, nullptr, info, render_time_ms);
  // The engine's own decoders hand over a picture before they return, or never.
  const bool no_picture = own_decoder_ || result < 0 || result == kVcmNoOutput ||
                          result == kVcmRequestSliceLossIndication;
  // Changes nothing when the picture has come out already: its entry is gone, and Pop stops at
  // newer ones.
  if (no_picture && callback_) callback_->Unmap(image.timestamp);
  return result;
}

int32_t VCMGenericDecoder::RegisterDecodeCompleteCallback(VCMDecodedFrameCallback* callback) {
  callback_ = callback;
  return decoder_->RegisterDecodeCompleteCallback(callback);
}

std::unique_ptr<VCMGenericDecoder> VCMGenericDecoder::Clone() const {
  // The clone owns its copy even when this decoder is external, so External() is false for it.
  std::unique_ptr<VideoDecoder> copy = decoder_->CloneDecoder();
  return copy ? std::make_unique<VCMGenericDecoder>(std::move(copy)) : nullptr;
}

}  // namespace OrvanRTC
