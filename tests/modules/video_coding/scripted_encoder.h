// An encoder that notes what it is told, and pictures for it.
#ifndef TESTS_MODULES_VIDEO_CODING_SCRIPTED_ENCODER_H_
#define TESTS_MODULES_VIDEO_CODING_SCRIPTED_ENCODER_H_

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

// Stands in for a real encoder in tests: it writes down the calls it gets as short texts and
// answers a picture through on_encode or, without one, through Deliver, which hands a made-up
// image straight to the registered callback. Only the list of texts is guarded by lock_, so a test
// may take it while another thread encodes; change the public fields only while no picture is
// being encoded. A callback has to be registered before the first Deliver.
class ScriptedEncoder final : public VideoEncoder {
 public:
  // Answers for each picture; without it, every one becomes a frame of `frame_bytes`.
  std::function<int32_t(const I420VideoFrame& frame, const std::vector<VideoFrameType>& types)>
      on_encode;
  size_t frame_bytes = 100;

  int32_t Deliver(const I420VideoFrame& frame, VideoFrameType type) {
    bytes_.resize(frame_bytes);
    EncodedImage image;
    image.encoded_width = static_cast<uint32_t>(frame.Width());
    image.encoded_height = static_cast<uint32_t>(frame.Height());
    image.timestamp = frame.Timestamp();
    image.frame_type = type;
    image.data = bytes_;
    image.packets = packets;
    // The callback's answer becomes the answer of Encode, which lets a test see how the module
    // received the image. An empty info goes out as null, and numbers start at 0.
    return callback_->Encoded(image, info ? &*info : nullptr, nullptr, number_++, 0);
  }
  std::optional<CodecSpecificInfo> info;
  PacketPlan packets;

  // What it was told since the last time, in order.
  std::vector<std::string> TakeCalls() {
    std::lock_guard guard(lock_);
    // Leaves an empty list behind under the same lock as Note, so no text is lost or handed out
    // twice.
    return std::exchange(calls_, {});
  }

  int32_t InitEncode(const VideoCodec*, int32_t, uint32_t) override { return Note("init"); }
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo*,
                 const std::vector<VideoFrameType>& types) override {
    // Noted before on_encode runs, so a test can tell that a picture has come while on_encode is
    // still waiting. What is not kKeyFrame counts as "delta", and types must not be empty.
    if (note_pictures) Note(types[0] == kKeyFrame ? "key" : "delta");
    return on_encode ? on_encode(frame, types) : Deliver(frame, types[0]);
  }
  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) override {
    callback_ = callback;
    return 0;
  }
  int32_t Release() override { return Note("release"); }
  int32_t SetChannelParameters(uint32_t, int32_t) override { return 0; }
  int32_t SetRates(uint32_t kbps, uint32_t) override { return Note("rate", kbps); }
  int32_t SetTargetBitrate(int32_t value) override { return Note("target", value); }
  int32_t setMaxBitrate(int32_t value) override { return Note("max", value); }
  int32_t SetSendFecLevel(int32_t level) override { return Note("fec", level); }
  int32_t SetFecMode(int32_t, int32_t interval_ms) override { return Note("every", interval_ms); }
  int32_t EnablePeriodicKeyFrames(bool) override { return 0; }
  int32_t EncoderConfigParameters(uint8_t*, int32_t) override { return 0; }
  int32_t RegisterCodecObserver(CodecObserver*) override { return 0; }
  int32_t StartYuvTestInput(const char* path) override { return Note(std::string("film ") + path); }
  int32_t StopYuvTestInput() override { return Note("no film"); }
  int32_t AddStream(uint32_t uid, const std::shared_ptr<BcManager>&) override {
    return Note("user", uid);
  }
  int32_t RemoveStream(uint32_t uid) override { return Note("no user", uid); }
  int32_t ClearStreams() override { return Note("no users"); }
  int32_t SetEncoderMode(int32_t) override { return Note("refresh"); }
  int32_t EncoderStatistics(VideoEncoderStatistics*) override { return 0; }

  bool note_pictures = true;

 private:
  int32_t Note(std::string text) {
    std::lock_guard guard(lock_);
    calls_.push_back(std::move(text));
    return 0;
  }
  // Joins name and number with a space: "max" and 900 become "max 900".
  int32_t Note(const std::string& text, int64_t value) {
    return Note(text + ' ' + std::to_string(value));
  }

  EncodedImageCallback* callback_ = nullptr;
  std::vector<uint8_t> bytes_;
  int32_t number_ = 0;
  std::mutex lock_;
  std::vector<std::string> calls_;
};

inline std::unique_ptr<I420VideoFrame> Picture(int width, int height, uint32_t timestamp) {
  auto frame = std::make_unique<I420VideoFrame>();
  // The chroma strides round up, so a width of 5 gives 3.
  frame->AllocateEmpty(width, height, width, (width + 1) / 2, (width + 1) / 2);
  frame->SetTimestamp(timestamp);
  return frame;
}

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_SCRIPTED_ENCODER_H_
