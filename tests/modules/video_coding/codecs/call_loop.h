// A video encoder and the decoders of its viewers, joined by reports that arrive late, like the
// pictures. Time passes on a clock of its own.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_CALL_LOOP_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_CALL_LOOP_H_

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/codecs/receivers.h"
#include "tests/modules/video_coding/codecs/viewer.h"
#include "tools/drawn_clips/drawn_clips.h"

namespace OrvanRTC {

// One remote user: what is sent arrives after `delay` pictures or never.
class RemoteViewer : public Viewer {
 public:
  // The seed makes the losses the same in every run of a test.
  RemoteViewer(std::unique_ptr<VideoDecoder> viewed, int delay, double loss, unsigned seed)
      : Viewer(std::move(viewed), VideoCodec()), delay_(delay), loss_(loss), random_(seed) {}

  void Send(const EncodedImage& image, int32_t number) {
    // On a way with a limit the sender spreads the packets.
    const int32_t pace_kbps = image.packets.pace_kbps;
    const auto bits = static_cast<int32_t>(8 * image.data.size());
    // Bits divided by kbit/s are milliseconds, and 66 of them are one picture at the loop's
    // default interval: 40000 bits at 200 kbit/s take 200 ms and arrive 3 pictures later.
    const int spread = pace_kbps > 0 ? bits / pace_kbps / 66 : 0;
    // The random number is at least 0 and below 1, so a loss of 0 loses nothing and a loss of 1
    // everything.
    const bool lost = std::uniform_real_distribution()(random_) < loss_;
    // The image only points to its data, so the bytes are copied to outlast this call; Receive
    // points the image to the copy.
    on_the_way_.push_back(
        {sent_pictures_ + spread, number, lost, image, {image.data.begin(), image.data.end()}});
  }

  // After each picture of the sender.
  void Receive() {
    ++sent_pictures_;
    // Without delay a picture arrives in the same round, as the count has just gone up: 0 + 0 < 1.
    // With a delay of 4 it takes until the count is 5. Only the front is looked at, so a picture
    // that is spread out holds up those behind it and the order is kept.
    while (!on_the_way_.empty() && on_the_way_.front().sent + delay_ < sent_pictures_) {
      Frame& frame = on_the_way_.front();
      frame.image.data = frame.bytes;
      CodecSpecificInfo info;
      info.h264.frameNumber = static_cast<uint32_t>(frame.number);
      const bool good = !frame.lost && Decode(frame.image, &info) == kVcmOk;
      arrived += !frame.lost;
      // A lost picture is reported like one that did not decode, and just as late.
      receiver.Report(static_cast<uint32_t>(frame.number), good ? "1" : "0");
      on_the_way_.pop_front();
    }
  }

  int32_t Decoded(int32_t module_id, I420VideoFrame& frame) override {
    Viewer::Decoded(module_id, frame);
    ++shown_pictures;
    // Film stamps each picture with its place in the clip, so the original can be drawn again
    // here, in the size that was shown.
    const DrawnClip clip("pan", shown.width, shown.height);
    worst_psnr = std::min(worst_psnr, LumaPsnr(shown, clip.Draw(static_cast<int>(timestamp))));
    return 0;
  }

  const Receiver receiver;
  int arrived = 0, shown_pictures = 0;
  double worst_psnr = 100;  // for the clip "pan"

 private:
  struct Frame {
    int sent;
    int32_t number;
    bool lost;
    EncodedImage image;
    std::vector<uint8_t> bytes;
  };
  const int delay_;
  const double loss_;
  std::minstd_rand random_;
  std::deque<Frame> on_the_way_;
  int sent_pictures_ = 0;
};

class CallLoop : public EncodedImageCallback, public CodecObserver {
 public:
  using MakeDecoder = std::function<std::unique_ptr<VideoDecoder>()>;
  CallLoop(std::unique_ptr<VideoEncoder> viewed, const VideoCodec& codec, MakeDecoder make_decoder)
      : encoder(std::move(viewed)),
        width(codec.width),
        height(codec.height),
        make_decoder_(std::move(make_decoder)) {
    now_ms_ = 100000;
    // The clock is set before InitEncode, so the encoder never sees the real time in between. The
    // function captures nothing because now_ms_ is static; loops that exist at the same time would
    // share it.
    TickTime::SetSource([] { return now_ms_; });
    EXPECT_EQ(encoder->InitEncode(&codec, 1, 0), kVcmOk);
    encoder->RegisterEncodeCompleteCallback(this);
    encoder->RegisterCodecObserver(this);
  }
  ~CallLoop() override {
    // Comes first, while the viewers, the callbacks and the loop's clock are still there.
    encoder->Release();
    TickTime::SetSource(nullptr);
  }

  // The uid counts from 1 and is also the seed, so viewers lose different pictures. The reference
  // stays valid when more are added, as the vector holds pointers.
  RemoteViewer& AddViewer(int delay, double loss) {
    const auto uid = static_cast<uint32_t>(viewers.size() + 1);
    viewers.push_back(std::make_unique<RemoteViewer>(make_decoder_(), delay, loss, uid));
    encoder->AddStream(uid, viewers.back()->receiver.manager);
    return *viewers.back();
  }

  void Run(int pictures, uint16_t bandwidth_kbps, const char* clip = "pan") {
    for (int i = 0; i < pictures; ++i) {
      // The clip is made anew for each picture because the encoder may have asked for another size
      // during the last one. picture_ runs on from one Run to the next.
      Film(DrawnClip(clip, width, height).Draw(picture_));
      for (const auto& viewer : viewers) {
        // The network is reported before the first picture of a run is received and then after
        // every 15 more.
        if (i % 15 == 0) viewer->receiver.ReportNetwork(bandwidth_kbps, 0);
        viewer->Receive();
      }
    }
  }

  // Only codes it; reports come in Run.
  void Film(const DrawnPicture& drawn) {
    // Time moves on before the picture is coded, so the encoder sees the full interval since the
    // last one.
    now_ms_ += interval_ms;
    const auto size = [&](int plane) { return static_cast<int>(drawn.plane[plane].size()); };
    frame_.AssignPlanes(size(0), drawn.plane[0].data(), size(1), drawn.plane[1].data(), size(2),
                        drawn.plane[2].data(), width, height, width, drawn.ChromaWidth(),
                        drawn.ChromaWidth());
    frame_.SetTimestamp(static_cast<uint32_t>(picture_++));
    encoder->Encode(frame_, nullptr, {});
  }

  int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo* info,
                  const FragmentationHeader*, int32_t number, int32_t stream) override {
    // The second stream goes to its own viewer, if there is one, and adds nothing to bytes or to
    // the frame counters of the main stream.
    if (stream == 1) {
      second_frames += second_viewer && second_viewer->Decode(image) == kVcmOk;
      return 0;
    }
    if (on_frame) on_frame(image, info);
    (image.frame_type == kKeyFrame ? key_frames : other_frames)++;
    bytes += static_cast<int64_t>(image.data.size());
    for (const auto& viewer : viewers) viewer->Send(image, number);
    return 0;
  }
  void OnSendBitrate(int32_t) override {}
  int32_t onRequestVideoFrameResize(int32_t new_width, int32_t new_height) override {
    // Takes effect with the next picture that Run draws; a caller of Film has to draw in the new
    // size itself.
    width = new_width;
    height = new_height;
    sizes += std::to_string(width) + " ";
    return 0;
  }
  void OnTestInputRestart() override {}
  void OnFrameDecoded(uint32_t, bool, int32_t) override {}

  const std::unique_ptr<VideoEncoder> encoder;
  std::function<void(const EncodedImage&, const CodecSpecificInfo*)> on_frame;
  int width, height;
  int interval_ms = 66;  // between pictures
  std::string sizes;     // widths asked for
  std::vector<std::unique_ptr<RemoteViewer>> viewers;
  std::unique_ptr<Viewer> second_viewer;  // of the second stream, without losses
  int key_frames = 0, other_frames = 0, second_frames = 0;
  int64_t bytes = 0;

 private:
  static inline int64_t now_ms_;
  const MakeDecoder make_decoder_;
  I420VideoFrame frame_;
  int picture_ = 0;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_CALL_LOOP_H_
