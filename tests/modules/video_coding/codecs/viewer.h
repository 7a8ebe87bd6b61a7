// Looks at what a video decoder shows and reports.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_VIEWER_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_VIEWER_H_

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/video_coding/video_codec_interface.h"
#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {

// Takes the place of the application behind a decoder: it registers itself for the pictures and,
// through a manager, for the reports, and keeps both for the test to look at.
class Viewer : public DecodeCompleteCallback, public DecodeResultObserver {
 public:
  // The other constructor runs first, so the callbacks are in place before the decoder is
  // initialised.
  Viewer(std::unique_ptr<VideoDecoder> viewed, const VideoCodec& settings)
      : Viewer(std::move(viewed)) {
    EXPECT_EQ(decoder->InitDecode(&settings, 1), kVcmOk);
  }
  // Of a decoder that is initialised.
  explicit Viewer(std::unique_ptr<VideoDecoder> viewed) : decoder(std::move(viewed)) {
    // Reports end with this object, which owns nothing of itself.
    manager_->SetFecDecoder(std::shared_ptr<Viewer>(self_, this));
    decoder->RegisterDecodeCompleteCallback(this);
    // An arbitrary number that has to come back with each picture; Decoded checks it.
    decoder->SetStreamId(77);
    decoder->SetPendingDecoderSetting(manager_);
  }

  int32_t Decode(const EncodedImage& image, const CodecSpecificInfo* info = nullptr,
                 bool missing_frames = false) {
    // Emptied before each frame, so that a picture found afterwards can't be a leftover of an
    // earlier one.
    shown = {};
    return decoder->Decode(image, missing_frames, nullptr, info, 0);
  }

  int32_t Decoded(int32_t module_id, I420VideoFrame& frame) override {
    EXPECT_EQ(module_id, 77);
    timestamp = frame.Timestamp();
    frame_kind = frame.FrameKind();
    shown = DrawnPicture(frame.Width(), frame.Height());
    for (const PlaneType type : {kYPlane, kUPlane, kVPlane}) {
      const int width = type == kYPlane ? shown.width : shown.ChromaWidth();
      const int height = type == kYPlane ? shown.height : shown.ChromaHeight();
      for (int y = 0; y < height; ++y) {
        // Copied row by row, because rows in the frame may be further apart than they are wide,
        // while those in shown follow each other directly. At a width of 640 and a stride of 704,
        // row 2 is read from 1408 and written to 1280.
        std::memcpy(&shown.plane[type][static_cast<size_t>(y) * width],
                    frame.Buffer(type) + static_cast<ptrdiff_t>(y) * frame.Stride(type), width);
      }
    }
    return 0;
  }
  int32_t OnReferenceFrameDecoded(uint64_t picture_id) override {
    references.push_back(picture_id);
    return 0;
  }
  int32_t OnFrameDecoded(uint64_t picture_id) override {
    frames.push_back(picture_id);
    return 0;
  }
  void OnDecodingResult(bool key_frame, int32_t result) override {
    reports.emplace_back(key_frame, result);
  }

  using Report = std::pair<bool, int32_t>;  // key frame, result

  const std::unique_ptr<VideoDecoder> decoder;
  DrawnPicture shown;  // empty when the last frame gave none
  uint32_t timestamp = 0;
  int32_t frame_kind = 0;
  std::vector<Report> reports;
  // These two only grow, as do the reports; a test that wants those of one frame alone has to
  // clear them before.
  std::vector<uint64_t> references, frames;  // picture ids of the feedback mode

 private:
  const std::shared_ptr<BcManager> manager_ = std::make_shared<BcManager>();
  // Only lends its count to the pointer given to the manager. Being the last member, it is
  // destroyed first.
  const std::shared_ptr<int> self_ = std::make_shared<int>();
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_VIEWER_H_
