// What the video encoders of a call have in common: who takes their frames, and who reports on
// them.
#ifndef MODULES_VIDEO_CODING_CODECS_CALL_ENCODER_H_
#define MODULES_VIDEO_CODING_CODECS_CALL_ENCODER_H_

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "modules/video_coding/codecs/encoder_counters.h"
#include "modules/video_coding/codecs/gradual_detail.h"
#include "modules/video_coding/codecs/picture_control.h"
#include "modules/video_coding/codecs/receiver_feedback_set.h"
#include "modules/video_coding/video_codec_interface.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {

// Belongs to the encode thread; only EncoderStatistics may be called on any other beside it.
class CallEncoder : public VideoEncoder {
 public:
  // small_stream_reports: see ReceiverFeedbackSet.
  CallEncoder(bool small_stream_reports, const PictureControl::Traits& traits)
      : receivers_(small_stream_reports), pictures_(&receivers_, traits) {}

  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) final {
    callback_ = callback;
    return kVcmOk;
  }
  int32_t RegisterCodecObserver(CodecObserver* observer) final {
    observer_ = observer;
    return kVcmOk;
  }
  int32_t AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) final {
    receivers_.AddStream(uid, manager);
    return kVcmOk;
  }
  int32_t RemoveStream(uint32_t uid) final {
    receivers_.RemoveStream(uid);
    if (receivers_.HasNobody()) pictures_.OnLastReceiverLeft();
    return kVcmOk;
  }
  int32_t ClearStreams() final {
    receivers_.ClearStreams();
    return kVcmOk;
  }
  int32_t EncoderStatistics(VideoEncoderStatistics* statistics) final {
    if (!initialised_) return kVcmError;
    counters_.Take(statistics);
    return kVcmOk;
  }

 protected:
  // Before each picture. False: nobody would see it in the main stream. One every few seconds is
  // for those who watch and never report: a key picture. For whoever has just come the stream
  // begins anew; his reports ask for more.
  bool BeginMainPicture() {
    constexpr int64_t kIntervalMs = 10000;
    constexpr int64_t kIntervalOfComersMs = 1000;
    // Other pictures may leave meanwhile, from which he can't begin.
    constexpr int64_t kComerWaitsMs = 3000;
    const int64_t now_ms = TickTime::NowMs();
    const bool is_for_comer = somebody_came_ms_ && now_ms - *somebody_came_ms_ < kComerWaitsMs &&
                              now_ms - last_seen_main_ms_ >= kIntervalOfComersMs;
    if (receivers_.AllTakeSmallStream()) {
      if (!is_for_comer && now_ms - last_seen_main_ms_ < kIntervalMs) return false;
      // Nobody could confirm those before, so they say nothing of his way.
      if (is_for_comer) pictures_.BeginAnew(true);
      somebody_came_ms_.reset();
    }
    last_seen_main_ms_ = now_ms;
    return true;
  }

  void ChangeMode(int32_t mode) {
    if (mode == kEncoderShowsToComers) {
      somebody_came_ms_ = TickTime::NowMs();
      return;
    }
    const bool force_key_frame = mode != 0;
    if (force_key_frame && pictures_.IsKeyUnderWay(TickTime::NowMs())) return;
    pictures_.BeginAnew(force_key_frame);
  }

  // Of a picture that was coded in the main stream, before it leaves.
  PacketPlan PlanMainStream(const PictureControl::CodedPicture& picture, size_t bytes) {
    const PacketPlan plan = pictures_.OnSending(picture, bytes, TickTime::NowMs());
    detail_.OnPlanned(plan, pictures_.BeginsAnew());
    return plan;
  }

  // Whether the small stream gets this picture. If so, that was its turn, and the next picture
  // waits for another one.
  bool TakeSmallStreamTurn() {
    constexpr int64_t kShortIntervalMs = 200;
    const int64_t now_ms = TickTime::NowMs();
    const int64_t interval_ms = small_interval_ms_ = receivers_.SmallStreamIntervalMs();
    small_stream_is_sparing_ = receivers_.IsSmallStreamTooMuch();
    small_stream_floods_ = receivers_.DoesSmallStreamFlood();
    // Whoever begins to take it gets the large one until then, for which he may have no room.
    small_stream_begins_ = receivers_.SmallStreamBeganMs() > last_small_ms_;
    const int64_t wait_ms =
        small_stream_begins_ ? std::min(interval_ms, kShortIntervalMs) : interval_ms;
    // Behind a key picture that leaves slowly it would come late, as if the way were full.
    if (now_ms - last_small_ms_ < wait_ms || now_ms < small_left_ms_) return false;
    // As many as were asked for, although the camera's pictures don't fall on these times.
    last_small_ms_ = small_stream_begins_
                         ? now_ms
                         : std::max(last_small_ms_ + interval_ms, now_ms - interval_ms / 4);
    return true;
  }
  // Before a picture of a small stream on which nobody reports. Whoever has lost one asks for a key
  // picture. Where there is hardly room for the voices, those of all senders together would take
  // it, and get lost again. The request that it follows is used up.
  bool TakeSmallKeyTurn() {
    constexpr int64_t kShortestMs = 1000;
    constexpr int64_t kLongestMs = 8000;  // for those whose requests get lost
    constexpr int64_t kKbpsOfAllKeys = 30;
    const int64_t since_last_ms = TickTime::NowMs() - small_key_ms_;
    const bool is_rare = small_interval_ms_ > kShortestMs;
    if (is_rare || since_last_ms >= kLongestMs) return true;
    const bool leaves_room = since_last_ms * kKbpsOfAllKeys >= small_key_bits_ * receivers_.Count();
    return since_last_ms >= kShortestMs && receivers_.TakeSmallStreamRequest(leaves_room);
  }
  // after_lost: a key picture that follows one which somebody has lost. At once it would overflow a
  // short queue each time.
  PacketPlan PlanSmallStream(size_t bytes, bool key_frame, int32_t fec_level, bool after_lost) {
    if (key_frame) {
      small_key_ms_ = TickTime::NowMs();
      small_key_bits_ = static_cast<int64_t>(8 * bytes);
    }
    constexpr int32_t kLeastKbps = 10, kSlowKbps = 50, kSparingKbps = 100, kAfterLostKbps = 200;
    if (small_interval_ms_ == 0) {
      return PlanPackets(bytes, fec_level,
                         small_stream_is_sparing_ ? kSparingKbps
                         : after_lost             ? kAfterLostKbps
                                                  : 0);
    }
    // Those of others arrive beside it, often at the same time, and the voice. So each picture
    // takes most of the time that there is until the next one.
    PacketPlan plan = PlanPackets(bytes, fec_level, kSlowKbps);
    const auto bits = static_cast<int64_t>(8 * (plan.packet_length + kUdpHeaders)) *
                      (plan.data_packets + plan.parity_packets);
    const auto kbps = static_cast<int32_t>(bits * 10 / (7 * small_interval_ms_));
    plan.pace_kbps = std::clamp(kbps, kLeastKbps, kSlowKbps);
    small_left_ms_ = TickTime::NowMs() + bits / plan.pace_kbps;
    return plan;
  }

  std::atomic<bool> initialised_{false};
  ReceiverFeedbackSet receivers_;
  PictureControl pictures_;  // of the main stream; counts in the custom codec mode
  GradualDetail detail_;     // the same
  int64_t last_seen_main_ms_ = 0;
  std::optional<int64_t> somebody_came_ms_;  // whom no key picture has been sent for
  int64_t last_small_ms_ = 0;
  int64_t small_left_ms_ = 0;  // when its last packet leaves, where it has few pictures
  int64_t small_key_ms_ = 0;   // when it last had a key picture
  int64_t small_key_bits_ = 0;
  int64_t small_interval_ms_ = 0;         // 0: it has all pictures
  bool small_stream_begins_ = false;      // for somebody, with this picture
  bool small_stream_is_sparing_ = false;  // leaves room on somebody's narrow way
  bool small_stream_floods_ = false;      // has more pictures than fit there, for others
  EncodedImageCallback* callback_ = nullptr;
  CodecObserver* observer_ = nullptr;
  EncoderCounters counters_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_CALL_ENCODER_H_
