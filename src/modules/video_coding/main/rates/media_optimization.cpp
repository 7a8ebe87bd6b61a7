/*
 * Splits the network's bit rate between video and protection, and decides which pictures reach the
 * encoder. SetTargetRates works in two locked halves with the protection callback between them:
 * the first feeds loss, delay and measured rates to the protection method, the second takes the
 * reported overhead off the target and passes the rest to the frame dropper, the quality selection
 * and the suspension check. The calls made for a picture supply the measurements: arrival times
 * give the incoming frame rate, samples of encoded frames the sent rates.
 */
#include "modules/video_coding/main/rates/media_optimization.h"

#include <algorithm>

#include "common/numbers.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kIncomingWindowMs = 2000;
constexpr int64_t kSentWindowMs = 1000;
constexpr int64_t kQmIntervalMs = 10000;

uint32_t Rounded(double value) { return FloatTo<uint32_t>(value + 0.5); }

}  // namespace

MediaOptimization::MediaOptimization(int32_t id, const Clock* clock)
    : trace_(kModuleVideoCoding, id << 16), clock_(clock), loss_protection_(clock->NowMs()) {
  incoming_frame_times_.fill(-1);
}

void MediaOptimization::Reset() {
  std::lock_guard guard(lock_);
  ForgetIncomingFrames();
  incoming_frame_rate_ = 0;
  frame_dropper_.Reset();
  frame_dropper_.SetRates(0, 0);
  content_.Reset();
  qm_resolution_.Reset();
  loss_protection_.UpdateFrameRate(0);
  loss_protection_.Reset(clock_->NowMs());
  target_bps_ = 0;
  width_ = height_ = 0;
  sent_frames_ = {};
  last_qm_update_ms_ = last_change_ms_ = 0;
  sent_bps_ = 0;
  samples_.clear();
  layers_ = 1;
}

int32_t MediaOptimization::SetEncodingData(const EncodingData& data) {
  std::lock_guard guard(lock_);
  // Holds SelectQuality back for the next ten seconds.
  last_change_ms_ = clock_->NowMs();
  content_.Reset();
  content_.SetFrameRate(data.frame_rate);
  max_bps_ = data.max_bps;
  target_bps_ = data.target_bps;
  width_ = data.width;
  height_ = data.height;
  layers_ = std::max(data.layers, 1);

  const auto frame_rate = static_cast<float>(data.frame_rate);
  const float kbps = static_cast<float>(data.target_bps) / 1000;
  loss_protection_.UpdateBitRate(kbps);
  loss_protection_.UpdateFrameRate(frame_rate);
  loss_protection_.UpdateFrameSize(data.width, data.height);
  loss_protection_.UpdateNumLayers(data.layers);
  frame_dropper_.Reset();
  frame_dropper_.SetRates(kbps, frame_rate);
  return qm_resolution_.Initialize(kbps, frame_rate, data.width, data.height, layers_);
}

void MediaOptimization::SetMaxPayloadSize(uint32_t bytes) {
  std::lock_guard guard(lock_);
  max_payload_size_ = bytes;
}

// --- The network's estimate ---

uint32_t MediaOptimization::SetTargetRates(uint32_t target_bps, uint8_t fraction_lost,
                                           uint32_t round_trip_ms) {
  FecProtectionParams delta, key;
  bool has_method;
  {
    std::lock_guard guard(lock_);
    // Tested before the cast, as a negative cap would turn into a huge one.
    if (max_bps_ > 0) target_bps = std::min(target_bps, static_cast<uint32_t>(max_bps_));
    const int64_t now_ms = clock_->NowMs();
    loss_protection_.UpdateBitRate(static_cast<float>(target_bps) / 1000);
    loss_protection_.UpdateRtt(round_trip_ms);
    loss_protection_.UpdateResidualPacketLoss(fraction_lost);
    MeasureSentRates(now_ms);
    // At least 1, because ComputeFactors gives no protection at a frame rate of 0, which is what
    // is measured when no frame was sent in the last second.
    loss_protection_.UpdateFrameRate(static_cast<float>(std::max(sent_frame_rate_, 1u)));
    // The maximum keeps protection up for a while after a burst of loss. A fraction_lost of 51
    // becomes a loss of 51 / 255 = 0.2.
    loss_protection_.UpdateFilteredLossPr(loss_protection_.FilteredLoss(
        now_ms, VCMLossProtectionLogic::kMaximumFilter, fraction_lost));
    loss_protection_.UpdateMethod();
    const VCMProtectionMethod* method = loss_protection_.SelectedMethod();
    // The settings are copied out here, since another thread may replace the method once the lock
    // is released.
    has_method = method != nullptr;
    if (has_method) {
      delta = {.fec_rate = method->DeltaFactor(),
               .use_uep_protection = method->DeltaUnequalProtection(),
               .max_fec_frames = method->MaxFramesFec()};
      key = {.fec_rate = method->KeyFactor(),
             .use_uep_protection = method->KeyUnequalProtection(),
             .max_fec_frames = method->MaxFramesFec()};
    }
  }
  const SentRates sent = has_method ? RequestProtection(delta, key) : SentRates();

  std::optional<VCMResolutionScale> quality;
  uint32_t video_bps;
  {
    std::lock_guard guard(lock_);
    const double protection_bps = double{1} * sent.nack_bps + sent.fec_bps;
    const double sum = protection_bps + sent.video_bps;
    // The share that protection had in what was sent is taken off the new target: with 800 kbit/s
    // of video and 200 of protection, a target of 1000 leaves 800. If nothing was sent, nothing is
    // taken, and the next line limits protection to half.
    const uint32_t overhead = sum > 0 ? Rounded(target_bps * protection_bps / sum) : 0;
    video_bps = target_bps_ = target_bps - std::min(overhead, target_bps / 2);
    const float video_kbps = static_cast<float>(video_bps) / 1000;
    frame_dropper_.SetRates(video_kbps, incoming_frame_rate_);
    if (UsesQualityMode()) {
      qm_resolution_.UpdateRates(video_kbps, static_cast<float>(sent.video_bps) / 1000,
                                 incoming_frame_rate_, fraction_lost);
      quality = SelectQuality(clock_->NowMs());
    }
    // Needs the target_bps_ set above: it is the rate without protection that is held against the
    // threshold.
    CheckSuspension();
  }
  if (quality) {
    qm_callback_.Tell([&](VCMQMSettingsCallback& callback) {
      callback.SetVideoQMSettings(FloatTo<uint32_t>(quality->frame_rate), quality->codec_width,
                                  quality->codec_height);
    });
  }
  return video_bps;
}

MediaOptimization::SentRates MediaOptimization::RequestProtection(const FecProtectionParams& delta,
                                                                  const FecProtectionParams& key) {
  // The rates start at 0, so what the callback leaves unwritten counts as not sent. Call this
  // without the lock.
  SentRates sent;
  protection_callback_.Tell([&](VCMProtectionCallback& callback) {
    callback.ProtectionRequest(&delta, &key, &sent.video_bps, &sent.nack_bps, &sent.fec_bps);
  });
  return sent;
}

// Two limits keep the video from flickering on and off: with a threshold of 100000 and a window of
// 20000 it stops below 100000 and resumes only above 120000. The sum is 64 bits wide so that it
// can't wrap.
void MediaOptimization::CheckSuspension() {
  if (!suspension_enabled_) return;
  if (suspended_) {
    suspended_ = target_bps_ <= uint64_t{suspension_threshold_bps_} + suspension_window_bps_;
  } else {
    suspended_ = target_bps_ < suspension_threshold_bps_;
  }
}

std::optional<VCMResolutionScale> MediaOptimization::SelectQuality(int64_t now_ms) {
  if (now_ms - last_qm_update_ms_ < kQmIntervalMs || now_ms - last_change_ms_ < kQmIntervalMs) {
    return std::nullopt;
  }
  VCMResolutionScale scale;
  qm_resolution_.ResetQM();
  qm_resolution_.UpdateContent(content_.LongTermAverage());
  // A failed selection leaves last_qm_update_ms_ alone, so the next SetTargetRates may try again
  // at once.
  if (qm_resolution_.SelectResolution(&scale) < 0) return std::nullopt;
  const bool changed = scale.change_spatial || scale.change_temporal;
  if (scale.change_temporal) {
    // Old arrival times would still measure the old rate. With them gone, MeasureIncomingFrameRate
    // leaves the chosen rate in place until new pictures arrive.
    incoming_frame_rate_ = scale.frame_rate;
    ForgetIncomingFrames();
  }
  if (scale.change_spatial) {
    width_ = scale.codec_width;
    height_ = scale.codec_height;
  }
  if (changed) {
    trace_.Debug("Resolution change from QM select: W = %d, H = %d, FR = %f", scale.codec_width,
                 scale.codec_height, static_cast<double>(scale.frame_rate));
    content_.SetFrameRate(FloatTo<uint32_t>(scale.frame_rate));
    qm_resolution_.UpdateCodecParameters(scale.frame_rate, width_, height_);
  }
  // Also done without a change, so that the next selection rests on what is gathered from here on.
  qm_resolution_.ResetRates();
  last_qm_update_ms_ = now_ms;
  content_.Reset();
  return changed ? std::optional(scale) : std::nullopt;
}

// --- Pictures ---

void MediaOptimization::UpdateIncomingFrameRate() {
  std::lock_guard guard(lock_);
  const int64_t now_ms = clock_->NowMs();
  std::shift_right(incoming_frame_times_.begin(), incoming_frame_times_.end(), 1);
  incoming_frame_times_[0] = now_ms;
  MeasureIncomingFrameRate(now_ms);
}

void MediaOptimization::MeasureIncomingFrameRate(int64_t now_ms) {
  // Counts the intervals that reach back at most two seconds, walking from the newest arrival
  // until an empty slot. Pictures 40 ms apart give 50 intervals in 2000 ms, so 25 frames/s. The
  // span ends now, not at the newest picture, so the rate sinks while the next one is late.
  size_t count = 0;
  while (count + 2 < incoming_frame_times_.size() && incoming_frame_times_[count + 1] > 0 &&
         now_ms - incoming_frame_times_[count + 1] <= kIncomingWindowMs) {
    ++count;
  }
  // Without a second arrival in the window the last rate stays.
  if (count == 0) return;
  const int64_t span_ms = now_ms - incoming_frame_times_[count];
  incoming_frame_rate_ =
      span_ms > 0 ? static_cast<float>(count) * 1000 / static_cast<float>(span_ms) : 1;
}

void MediaOptimization::ForgetIncomingFrames() { incoming_frame_times_.fill(-1); }

uint32_t MediaOptimization::InputFrameRate() {
  std::lock_guard guard(lock_);
  MeasureIncomingFrameRate(clock_->NowMs());
  return FloatTo<uint32_t>(incoming_frame_rate_ + 0.5f);
}

bool MediaOptimization::DropFrame() {
  std::lock_guard guard(lock_);
  MeasureIncomingFrameRate(clock_->NowMs());
  // The bucket leaks for suspended pictures too, but the dropper's own DropFrame is not called for
  // them.
  frame_dropper_.Leak(FloatTo<uint32_t>(incoming_frame_rate_ + 0.5f));
  return suspended_ || frame_dropper_.DropFrame();
}

void MediaOptimization::UpdateContentData(const VideoContentMetrics* metrics) {
  std::lock_guard guard(lock_);
  has_content_metrics_ = metrics != nullptr;
  if (metrics) {
    content_.Update(*metrics);
  } else {
    qm_resolution_.Reset();
  }
}

void MediaOptimization::UpdateWithEncodedData(uint32_t bytes, uint32_t timestamp, FrameType type) {
  std::lock_guard guard(lock_);
  const int64_t now_ms = clock_->NowMs();
  PurgeSamples(now_ms);
  // Parts of one frame share a timestamp and are joined into one sample, or each would count as a
  // frame. Its time moves to that of the last part; as only the newest sample changes, samples_
  // stays sorted by time, which PurgeSamples relies on.
  if (!samples_.empty() && samples_.back().timestamp == timestamp) {
    samples_.back().bytes += bytes;
    samples_.back().time_ms = now_ms;
  } else {
    samples_.push_back({bytes, timestamp, now_ms});
  }
  MeasureSentRates(now_ms);
  // An empty frame has its sample, and so counts in the sent frame rate, but it reaches neither
  // the dropper nor the averages and frame counts.
  if (bytes == 0) return;

  const bool delta_frame = type != kVideoFrameKey && type != kVideoFrameGolden;
  frame_dropper_.Fill(bytes, delta_frame);
  if (max_payload_size_ > 0) {
    const float packets = static_cast<float>(bytes) / static_cast<float>(max_payload_size_);
    if (delta_frame) {
      loss_protection_.UpdatePacketsPerFrame(packets, now_ms);
    } else {
      loss_protection_.UpdatePacketsPerFrameKey(packets, now_ms);
    }
    if (UsesQualityMode()) qm_resolution_.UpdateEncodedSize(bytes);
  }
  if (delta_frame) {
    ++sent_frames_.delta_frames;
  } else {
    loss_protection_.UpdateKeyFrameSize(static_cast<float>(bytes));
    ++sent_frames_.key_frames;
  }
}

// --- What was sent ---

void MediaOptimization::PurgeSamples(int64_t now_ms) {
  while (!samples_.empty() && now_ms - samples_.front().time_ms > kSentWindowMs) {
    samples_.pop_front();
  }
}

void MediaOptimization::MeasureSentRates(int64_t now_ms) {
  PurgeSamples(now_ms);
  const auto count = static_cast<uint32_t>(samples_.size());
  sent_frame_rate_ = count;
  sent_bps_ = 0;
  if (count == 0) return;
  double bytes = 0;
  for (const EncodedFrameSample& sample : samples_) bytes += sample.bytes;
  const int64_t span_ms = now_ms - samples_.front().time_ms;
  // Bytes times 8000 over milliseconds is bit/s: 12500 bytes in 500 ms make 200000. A sample taken
  // just now has no span yet and is spread over a second.
  sent_bps_ = Rounded(bytes * 8000 / static_cast<double>(span_ms > 0 ? span_ms : 1000));
  // The signed difference stays right when the timestamp wraps around. 31 frames 3000 ticks apart
  // span 90000 ticks, which gives 30 * 90000 / 90000 = 30 frames/s; half the span is added to
  // round. If the timestamps don't advance, the number of samples stands as the rate.
  const auto ticks = static_cast<int32_t>(samples_.back().timestamp - samples_.front().timestamp);
  if (count > 1 && ticks > 0) {
    const auto span = static_cast<uint32_t>(ticks);
    sent_frame_rate_ = ((count - 1) * 90000 + span / 2) / span;
  }
}

uint32_t MediaOptimization::SentFrameRate() {
  std::lock_guard guard(lock_);
  MeasureSentRates(clock_->NowMs());
  return sent_frame_rate_;
}

uint32_t MediaOptimization::SentBitRate() {
  std::lock_guard guard(lock_);
  MeasureSentRates(clock_->NowMs());
  return sent_bps_;
}

VCMFrameCount MediaOptimization::SentFrameCount() const {
  std::lock_guard guard(lock_);
  return sent_frames_;
}

// --- Settings ---

void MediaOptimization::EnableProtectionMethod(bool enable, ProtectionMethodType type) {
  std::lock_guard guard(lock_);
  if (!enable) {
    loss_protection_.RemoveMethod(type);
  } else if (loss_protection_.SetMethod(type)) {
    loss_protection_.UpdateMethod();
  }
}

void MediaOptimization::EnableFrameDropper(bool enable) {
  std::lock_guard guard(lock_);
  frame_dropper_.Enable(enable);
}

void MediaOptimization::SuspendBelowMinBitrate(uint32_t threshold_bps, uint32_t window_bps) {
  std::lock_guard guard(lock_);
  suspension_threshold_bps_ = threshold_bps;
  suspension_window_bps_ = window_bps;
  suspension_enabled_ = true;
}

void MediaOptimization::DisableSuspendBelowMinBitrate() {
  std::lock_guard guard(lock_);
  suspension_enabled_ = false;
  // CheckSuspension returns early once this is disabled, so it would not clear the flag itself.
  suspended_ = false;
}

bool MediaOptimization::IsVideoSuspended() const {
  std::lock_guard guard(lock_);
  return suspended_;
}

void MediaOptimization::RegisterVideoQMCallback(VCMQMSettingsCallback* callback) {
  qm_callback_.Set(callback);
  std::lock_guard guard(lock_);
  has_qm_callback_ = callback != nullptr;
}

void MediaOptimization::RegisterProtectionCallback(VCMProtectionCallback* callback) {
  protection_callback_.Set(callback);
}

void MediaOptimization::ForgetCallbacks() {
  qm_callback_.Forget();
  protection_callback_.Forget();
}

}  // namespace OrvanRTC
