// A decoder that answers what it is told and remembers what it got.
#ifndef TESTS_MODULES_VIDEO_CODING_RECEIVING_SCRIPTED_DECODER_H_
#define TESTS_MODULES_VIDEO_CODING_RECEIVING_SCRIPTED_DECODER_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

// Pictures have no content but their time. A copy has the same past.
class ScriptedDecoder final : public VideoDecoder {
 public:
  struct Frame {
    uint32_t timestamp;
    bool whole;
    bool operator==(const Frame&) const = default;
  };

  int32_t init_result = 0;
  int32_t answer = 0;                                // 0: a picture comes out
  std::function<void(const ScriptedDecoder&)> note;  // called with each frame
  // Every frame given to Decode, even one that fails, in order. A copy starts with the same list.
  std::vector<Frame> past;
  int resets = 0, releases = 0;

  int32_t InitDecode(const VideoCodec*, int32_t) override { return init_result; }
  int32_t Decode(const EncodedImage& image, bool, const FragmentationHeader*,
                 const CodecSpecificInfo*, int64_t) override {
    past.push_back({image.timestamp, image.complete_frame});
    if (note) note(*this);
    // A failing answer ends here, after the frame was recorded and noted but before a picture
    // comes out.
    if (answer != 0) return answer;
    I420VideoFrame frame;
    frame.SetTimestamp(image.timestamp);
    // The picture is handed over within this call, on the caller's thread, and the callback's
    // answer becomes the decoder's. A callback has to be registered before a frame can succeed.
    return callback_->Decoded(stream_id_, frame);
  }
  int32_t RegisterDecodeCompleteCallback(DecodeCompleteCallback* callback) override {
    callback_ = callback;
    return 0;
  }
  int32_t Release() override {
    ++releases;
    return 0;
  }
  int32_t Reset() override {
    ++resets;
    return 0;
  }
  int32_t SetCodecConfigParameters(const uint8_t*, int32_t) override { return 0; }
  // The copy takes over the note and the past, but not the scripted answers, the counters, the
  // callback or the stream id. It answers 0 at first and needs its own callback before it can give
  // out a picture.
  std::unique_ptr<VideoDecoder> CloneDecoder() override {
    auto copy = std::make_unique<ScriptedDecoder>();
    copy->note = note;
    copy->past = past;
    return copy;
  }
  void SetStreamId(int32_t module_id) override { stream_id_ = module_id; }
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>&) override {}
  void NotifyDecoder() override {}
  int32_t TakeDecodeTime() override { return 0; }

 private:
  DecodeCompleteCallback* callback_ = nullptr;
  int32_t stream_id_ = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_RECEIVING_SCRIPTED_DECODER_H_
