// Stands between the network's estimate and the encoder: measures what comes in and goes out,
// leaves out pictures, sets bits aside for protection, and suspends the video when too few are
// left.
#ifndef MODULES_VIDEO_CODING_MAIN_RATES_MEDIA_OPTIMIZATION_H_
#define MODULES_VIDEO_CODING_MAIN_RATES_MEDIA_OPTIMIZATION_H_

#include <array>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

#include "common/host_object.h"
#include "modules/video_coding/main/rates/content_metrics_processing.h"
#include "modules/video_coding/main/rates/frame_dropper.h"
#include "modules/video_coding/main/rates/loss_protection.h"
#include "modules/video_coding/main/rates/qm_resolution.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Any thread; no lock is held during a callback.
class MediaOptimization {
 public:
  struct EncodingData {
    VideoCodecType codec_type = kVideoCodecUnknown;
    int32_t max_bps = 0;  // 0: no cap
    uint32_t frame_rate = 0;
    uint32_t target_bps = 0;
    uint16_t width = 0;
    uint16_t height = 0;
    int32_t layers = 0;  // temporal ones
  };

  MediaOptimization(int32_t id, const Clock* clock);

  int32_t SetEncodingData(const EncodingData& data);
  void SetMaxPayloadSize(uint32_t bytes);
  // Returns the bit rate that is left for the video.
  uint32_t SetTargetRates(uint32_t target_bps, uint8_t fraction_lost, uint32_t round_trip_ms);

  // For every picture, in this order.
  void UpdateIncomingFrameRate();
  bool DropFrame();
  void UpdateContentData(const VideoContentMetrics* metrics);  // null: there are none any more
  void UpdateWithEncodedData(uint32_t bytes, uint32_t timestamp, FrameType type);

  uint32_t InputFrameRate();
  uint32_t SentFrameRate();
  uint32_t SentBitRate();  // bit/s
  VCMFrameCount SentFrameCount() const;

  void EnableProtectionMethod(bool enable, ProtectionMethodType type);
  void EnableFrameDropper(bool enable);
  void SuspendBelowMinBitrate(uint32_t threshold_bps, uint32_t window_bps);
  void DisableSuspendBelowMinBitrate();  // a suspended video resumes
  bool IsVideoSuspended() const;

  void RegisterVideoQMCallback(VCMQMSettingsCallback* callback);
  void RegisterProtectionCallback(VCMProtectionCallback* callback);
  void ForgetCallbacks();

  // The cap, the callbacks, the protection method and the suspension settings stay.
  void Reset();

 private:
  struct EncodedFrameSample {
    uint32_t bytes;
    uint32_t timestamp;
    int64_t time_ms;
  };
  struct SentRates {
    uint32_t video_bps = 0;
    uint32_t nack_bps = 0;
    uint32_t fec_bps = 0;
  };

  SentRates RequestProtection(const FecProtectionParams& delta, const FecProtectionParams& key);

  // Under the lock.
  void MeasureIncomingFrameRate(int64_t now_ms);
  void ForgetIncomingFrames();
  void MeasureSentRates(int64_t now_ms);
  void PurgeSamples(int64_t now_ms);
  bool UsesQualityMode() const { return has_qm_callback_ && has_content_metrics_; }
  std::optional<VCMResolutionScale> SelectQuality(int64_t now_ms);
  void CheckSuspension();

  const Tracer trace_;
  const Clock* const clock_;
  HostObject<VCMProtectionCallback> protection_callback_;
  HostObject<VCMQMSettingsCallback> qm_callback_;

  mutable std::mutex lock_;  // of all that follows
  int32_t max_bps_ = 0;
  uint32_t target_bps_ = 0;  // for the video, without protection
  uint16_t width_ = 0;
  uint16_t height_ = 0;
  uint32_t max_payload_size_ = 1460;
  int32_t layers_ = 1;

  FrameDropper frame_dropper_;
  VCMLossProtectionLogic loss_protection_;
  VCMContentMetricsProcessing content_;
  VCMQmResolution qm_resolution_;
  bool has_qm_callback_ = false;
  bool has_content_metrics_ = true;
  int64_t last_qm_update_ms_ = 0;
  int64_t last_change_ms_ = 0;

  float incoming_frame_rate_ = 0;
  std::array<int64_t, 90> incoming_frame_times_;  // ms, newest first; -1: none
  std::deque<EncodedFrameSample> samples_;        // of the last second, oldest first
  uint32_t sent_bps_ = 0;
  uint32_t sent_frame_rate_ = 0;
  VCMFrameCount sent_frames_;

  bool suspension_enabled_ = false;
  bool suspended_ = false;
  uint32_t suspension_threshold_bps_ = 0;
  uint32_t suspension_window_bps_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RATES_MEDIA_OPTIMIZATION_H_
