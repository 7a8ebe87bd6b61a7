// A video call on a clock of its own: one user's encoder and packets, a way to each receiver with a
// queue as home lines have it, decoders and reports. A minute takes a second or two, and every run
// is the same.
#ifndef TESTS_MODULES_VIDEO_CODING_CODECS_CALL_ON_WAYS_H_
#define TESTS_MODULES_VIDEO_CODING_CODECS_CALL_ON_WAYS_H_

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <utility>
#include <vector>

#include "common_video/video_packet.h"
#include "modules/video_coding/codecs/video_codecs.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/vbfec/receiving_end.h"
#include "tests/modules/video_coding/codecs/viewer.h"

namespace OrvanRTC {

// How a way is until the next stretch of it begins.
struct Stretch {
  double from_s = 0;
  double kbps = 100000;
  double delay_ms = 20;  // in each direction
  double jitter_ms = 0;  // up to this much more, drawn for each packet
  double loss_percent = 0;
  bool stands_still = false;  // what comes waits until the next stretch; nothing is lost
};

// From the sender to one receiver, and back for the reports. They share their direction with what
// the receiver sends: as much as he gets, a moment later.
class Way {
 public:
  Way(std::vector<Stretch> stretches, unsigned seed)
      : stretches_(std::move(stretches)), random_(seed) {}

  // Arrival of what is sent now, in ms, or -1: what would wait for more than 300 ms is lost.
  double Pass(size_t bytes, double now_ms) {
    others_.emplace_back(now_ms + 30, bytes);
    return Deliver(Queue(&there_free_ms_, bytes, now_ms), now_ms);
  }
  double PassBack(size_t bytes, double now_ms) {
    for (; !others_.empty() && others_.front().first <= now_ms; others_.pop_front()) {
      Queue(&back_free_ms_, others_.front().second, others_.front().first);
    }
    return Deliver(Queue(&back_free_ms_, bytes, now_ms), now_ms);
  }

 private:
  const Stretch& Now(double now_ms) const {
    size_t i = 0;
    while (i + 1 < stretches_.size() && 1000 * stretches_[i + 1].from_s <= now_ms) ++i;
    return stretches_[i];
  }
  // When it has left, or -1.
  double Queue(double* free_ms, size_t bytes, double now_ms) const {
    constexpr double kQueueMs = 300, kHeaders = 28;
    const Stretch& stretch = Now(now_ms);
    *free_ms = std::max(*free_ms, now_ms);
    if (stretch.stands_still) {
      *free_ms = std::max(*free_ms, 1000 * (&stretch + 1)->from_s);
    } else if (*free_ms - now_ms > kQueueMs) {
      return -1;
    }
    return *free_ms += 8 * (static_cast<double>(bytes) + kHeaders) / stretch.kbps;
  }
  double Deliver(double left_ms, double now_ms) {
    const Stretch& stretch = Now(now_ms);
    const double loss = std::uniform_real_distribution<>(0, 100)(random_);
    const double jitter = std::uniform_real_distribution<>(0, 1)(random_) * stretch.jitter_ms;
    const bool lost = left_ms < 0 || loss < stretch.loss_percent;
    return lost ? -1 : left_ms + stretch.delay_ms + jitter;
  }

  const std::vector<Stretch> stretches_;
  std::minstd_rand random_;
  double there_free_ms_ = 0, back_free_ms_ = 0;
  std::deque<std::pair<double, size_t>> others_;  // packets of the receiver, by time
};

class CallOnWays : public EncodedImageCallback, public CodecObserver {
 public:
  struct Second {
    int shown = 0;
    double psnr = 0;   // a sum
    size_t bytes = 0;  // of pictures that arrived
    int voice = 0, voice_lost = 0;
    double voice_late_ms = 0;  // a sum
  };

  // One remote user.
  class Receiver : public Viewer {
   public:
    Receiver(CallOnWays* call, uint32_t uid, std::vector<Stretch> way, SettableClock* clock)
        : Viewer(CreateVideoDecoder(call->type_), VideoCodec()),
          manager(std::make_shared<BcManager>(BcManager(clock), static_cast<int32_t>(uid))),
          call_(*call),
          way_(std::move(way), uid + call->seed),
          end_(ReceivingEnd::Create(uid, clock)) {
      end_->decoder->SetBandwidthScale(1);
      end_->on_frame = [this](const HandedOnFrame& frame) {
        EncodedImage image;
        image.data = frame.bytes;
        image.timestamp = frame.header.header.timestamp;
        image.complete_frame = true;
        CodecSpecificInfo info;
        info.h264 = frame.header.video.h264;
        const int32_t result = records ? kVcmOk : Decode(image, &info);
        if (records) end_->manager->ReportDecodeResult(false, result);
        end_->frames.clear();
        return result;
      };
    }

    void Send(const Bytes& packet, bool first) {
      const double at_ms = way_.Pass(packet.size(), call_.now_ms_);
      if (at_ms < 0 || gets_nothing) return;
      call_.under_way_.emplace(at_ms, [this, packet, first] {
        Now().bytes += packet.size();
        if (end_->decoder->Decode(packet, first) == kFecDecoderReset) decoder->Reset();
        end_->Work();
      });
    }
    void SendVoice() {
      constexpr size_t kBytes = 30;
      const double at_ms = way_.Pass(kBytes, call_.now_ms_);
      ++Now().voice;
      Now().voice_lost += at_ms < 0;
      Now().voice_late_ms += at_ms < 0 ? 0 : at_ms - call_.now_ms_;
    }
    void Report(std::span<const uint8_t> message) {
      const double at_ms = way_.PassBack(message.size(), call_.now_ms_);
      if (at_ms < 0 || reports_nothing) return;
      call_.under_way_.emplace(at_ms, [this, copy = Bytes(message.begin(), message.end())] {
        manager->OnReceivedBackChannelData(copy);
      });
    }
    void Work() { end_->Work(); }
    // As the engine does when the sender's packets are of another stream.
    void TakeStream(int32_t stream) {
      takes_stream = stream;
      end_->decoder->SetBandwidthScale(stream == 0 ? 1 : 5);
    }
    // Nothing is decoded, and pictures wait for the voice.
    void Record() {
      records = true;
      end_->decoder->SetJitterDelayMs(130);
    }
    void AskForKeyFrame() { end_->decoder->send_intra_request(); }

    int32_t Decoded(int32_t id, I420VideoFrame& frame) override {
      Viewer::Decoded(id, frame);
      shown_ms.push_back(call_.now_ms_);
      ++Now().shown;
      const auto original = call_.originals_.find(timestamp);
      if (original != call_.originals_.end() && original->second->width == shown.width) {
        Now().psnr += LumaPsnr(shown, *original->second);
      }
      return 0;
    }
    void OnDecodingResult(bool key_frame, int32_t result) override {
      end_->manager->ReportDecodeResult(key_frame, result);
    }

    // Between two moments in s; each end counts as a picture.
    double LongestStillS(double from_s, double to_s) const {
      double last_ms = 1000 * from_s, longest_ms = 0;
      for (const double ms : shown_ms) {
        if (ms < 1000 * from_s || ms > 1000 * to_s) continue;
        longest_ms = std::max(longest_ms, ms - std::exchange(last_ms, ms));
      }
      return std::max(longest_ms, 1000 * to_s - last_ms) / 1000;
    }
    Second Sum(double from_s, double to_s) const {
      Second sum;
      for (auto i = static_cast<size_t>(from_s); i < std::min<size_t>(seconds.size(), to_s); ++i) {
        sum.shown += seconds[i].shown;
        sum.psnr += seconds[i].psnr;
        sum.bytes += seconds[i].bytes;
        sum.voice += seconds[i].voice;
        sum.voice_lost += seconds[i].voice_lost;
        sum.voice_late_ms += seconds[i].voice_late_ms;
      }
      return sum;
    }

    const std::shared_ptr<BcManager> manager;  // of the sender
    int32_t takes_stream = 0;                  // 1: the small one
    bool gets_nothing = false, reports_nothing = false, records = false;
    std::vector<double> shown_ms;  // since the call began
    std::vector<Second> seconds;

   private:
    Second& Now() {
      const auto second = static_cast<size_t>(call_.now_ms_ / 1000);
      if (seconds.size() <= second) seconds.resize(second + 1);
      return seconds[second];
    }

    CallOnWays& call_;
    Way way_;
    const std::shared_ptr<ReceivingEnd> end_;
  };

  CallOnWays(VideoCodecType type, int width, int height)
      : type_(type), width_(width), height_(height) {
    clock_.SetMs(kStartMs);
    TickTime::SetSource([] { return clock_.NowMs(); });
    CustomCodecModeFlag = true;
    BcManager::GetInstance()->Reset();
    StartEncoder();
  }
  ~CallOnWays() override {
    encoder_->Release();
    CustomCodecModeFlag = false;
    BcManager::SetDualStreamMode(false);
    TickTime::SetSource(nullptr);
  }

  // As after a change of size or frame rate.
  void StartEncoder() {
    VideoCodec codec;
    EXPECT_EQ(VideoCodingModule::GetCodecByType(type_, &codec), kVcmOk);
    codec.width = static_cast<uint16_t>(width_);
    codec.height = static_cast<uint16_t>(height_);
    codec.max_bitrate = 540;
    EXPECT_EQ(encoder_->InitEncode(&codec, 1, 0), kVcmOk);
    encoder_->RegisterEncodeCompleteCallback(this);
    encoder_->RegisterCodecObserver(this);
    for (const auto& [uid, receiver] : receivers) {
      receiver->manager->Reset();
      encoder_->AddStream(uid, receiver->manager);
    }
  }

  Receiver& Join(uint32_t uid, std::vector<Stretch> way) {
    auto& receiver = receivers[uid];
    receiver = std::make_unique<Receiver>(this, uid, std::move(way), &clock_);
    encoder_->SetEncoderMode(1);
    encoder_->AddStream(uid, receiver->manager);
    return *receiver;
  }
  // The figures of who left stay.
  void Leave(uint32_t uid) {
    encoder_->RemoveStream(uid);
    receivers[uid]->gets_nothing = true;
  }

  // A receiver asks for the small stream (1) or the large one (0).
  void AskForStream(uint32_t uid, int32_t stream) {
    receivers[uid]->TakeStream(stream);
    receivers[uid]->manager->SetLowStreamRequest(stream);
    if (stream == 1) BcManager::SetDualStreamMode(true);
  }

  void RunUntil(double end_s) {
    constexpr double kPictureMs = 1000.0 / 15;
    for (; now_ms_ < 1000 * end_s; ++now_ms_, clock_.AdvanceMs(1)) {
      while (!under_way_.empty() && under_way_.begin()->first <= now_ms_) {
        under_way_.extract(under_way_.begin()).mapped()();
      }
      const auto ms = static_cast<int64_t>(now_ms_);
      for (const auto& [uid, receiver] : receivers) {
        if (ms % 10 == 0) receiver->Work();
        if (ms % 20 == 0) receiver->SendVoice();
      }
      if (now_ms_ >= next_picture_ms_) {
        next_picture_ms_ += kPictureMs;
        Film();
      }
    }
  }

  unsigned seed = 0;  // another one draws other jitter and losses
  int page_s = 0;     // shows a page of text for so long, then another; 0: a camera's pictures
  std::map<uint32_t, std::unique_ptr<Receiver>> receivers;  // by user
  std::vector<double> key_pictures_s;                       // of the main stream, when they left
  std::vector<size_t> sent_bytes;                           // in each second, both streams

 private:
  static constexpr int64_t kStartMs = 100000;

  const DrawnPicture& NextPicture() {
    constexpr int kPictures = 100;  // forth and back
    auto& clip = clips_[{width_, height_}];
    int index = picture_++ % (2 * kPictures);
    if (index >= kPictures) index = 2 * kPictures - 1 - index;
    if (clip.empty()) clip.resize(kPictures);
    if (clip[index].plane[0].empty()) clip[index] = DrawnClip("pan", width_, height_).Draw(index);
    return clip[index];
  }
  // Lines of small letters.
  const DrawnPicture& Page(int number) {
    DrawnPicture& page = pages_[number];
    if (!page.plane[0].empty()) return page;
    page = DrawnPicture(width_, height_);
    for (auto& plane : page.plane) std::ranges::fill(plane, uint8_t{128});
    std::ranges::fill(page.plane[0], uint8_t{235});
    std::minstd_rand random(static_cast<unsigned>(number + 1));
    for (int top = 20; top + 9 < height_; top += 17) {
      for (int left = 20; left + 6 < width_ - 20; left += 7) {
        uint32_t strokes = static_cast<uint32_t>(random() & random()) >> 4;
        if (random() % 5 == 0) continue;
        for (int i = 0; i < 15; ++i, strokes >>= 1) {
          if ((strokes & 1) == 0) continue;
          for (int dot = 0; dot < 4; ++dot) {
            const int x = left + 2 * (i % 3) + dot % 2, y = top + 2 * (i / 3) + dot / 2;
            page.plane[0][static_cast<size_t>(y * width_ + x)] = 16;
          }
        }
      }
    }
    return page;
  }

  void Film() {
    const DrawnPicture& drawn =
        page_s ? Page(static_cast<int>(now_ms_ / 1000) / page_s) : NextPicture();
    const auto size = [&](int plane) { return static_cast<int>(drawn.plane[plane].size()); };
    frame_.AssignPlanes(size(0), drawn.plane[0].data(), size(1), drawn.plane[1].data(), size(2),
                        drawn.plane[2].data(), width_, height_, width_, drawn.ChromaWidth(),
                        drawn.ChromaWidth());
    const auto timestamp = static_cast<uint32_t>(90 * clock_.NowMs());
    originals_[timestamp] = &drawn;
    if (originals_.size() > 100) originals_.erase(originals_.begin());
    frame_.SetTimestamp(timestamp);
    encoder_->Encode(frame_, nullptr, {kDeltaFrame});
  }

  int32_t Encoded(const EncodedImage& image, const CodecSpecificInfo*, const FragmentationHeader*,
                  int32_t number, int32_t stream) override {
    const bool first = image.frame_type == kKeyFrame;
    if (first && stream == 0) key_pictures_s.push_back(now_ms_ / 1000);
    sent_bytes.resize(static_cast<size_t>(now_ms_ / 1000) + 1);
    int level = BcManager::GetInstance()->GetFecRatioLevel();
    if (stream == 1 && type_ == kVideoCodecH264) level = first ? 1 : 0;
    FecRtpEncoder& packer = packers_[stream];
    int pace = stream == 0 ? BcManager::GetInstance()->GetPace() : 0;
    const int count =
        packer.Encode(image.data, image.timestamp, static_cast<uint32_t>(number), level, pace);
    int index = 0;
    for (Bytes& packet : Packets(packer, count)) {
      if (stream == 0) pace = BcManager::GetInstance()->GetPace(0, index++);
      packet[1] = (packet[1] & 0x80) | (type_ == kVideoCodecVP8 ? 36 : 40);
      sent_bytes.back() += packet.size();
      const auto send = [this, stream, first, packet] {
        for (const auto& [uid, receiver] : receivers) {
          if (receiver->takes_stream == stream) receiver->Send(packet, first);
        }
      };
      if (pace == 0) {
        send();
      } else {  // as the engine spreads them
        free_ms_ = std::max(free_ms_, now_ms_) +
                   static_cast<double>(8 * (packet.size() + kUdpHeaders)) / pace;
        under_way_.emplace(free_ms_, send);
      }
    }
    return 0;
  }
  void OnSendBitrate(int32_t) override {}
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override {
    width_ = width;
    height_ = height;
    if (type_ == kVideoCodecH264) encoder_->SetEncoderMode(1);
    return 0;
  }
  void OnTestInputRestart() override {}
  void OnFrameDecoded(uint32_t, bool, int32_t) override {}

  static inline SettableClock clock_{0};
  static inline std::map<std::pair<int, int>, std::vector<DrawnPicture>> clips_;
  std::map<int, DrawnPicture> pages_;

  const VideoCodecType type_;
  int width_, height_;
  const std::unique_ptr<VideoEncoder> encoder_ = CreateVideoEncoder(type_);
  FecRtpEncoder packers_[2];                                // by stream
  double now_ms_ = 0;                                       // since the call began
  std::multimap<double, std::function<void()>> under_way_;  // by time of arrival
  MessageOutlet outlet_{[this](int32_t uid, std::span<const uint8_t> message) {
    const auto receiver = receivers.find(static_cast<uint32_t>(uid));
    if (receiver != receivers.end()) receiver->second->Report(message);
  }};
  I420VideoFrame frame_;
  int picture_ = 0;
  double next_picture_ms_ = 0;
  double free_ms_ = 0;                                 // when the next packet may leave
  std::map<uint32_t, const DrawnPicture*> originals_;  // by timestamp
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_VIDEO_CODING_CODECS_CALL_ON_WAYS_H_
