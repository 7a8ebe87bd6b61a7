// The video coding module: encodes the local pictures on a thread of its own, or turns one remote
// user's packets into pictures.
#ifndef MODULES_VIDEO_CODING_VIDEO_CODING_MODULE_H_
#define MODULES_VIDEO_CODING_VIDEO_CODING_MODULE_H_

#include <cstdint>
#include <memory>
#include <span>

#include "common_video/video_content_metrics.h"
#include "modules/video_coding/video_codec_interface.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

// No lock of the module is held during any of these calls, and replacing one waits for a call in
// progress on another thread.
class VCMPacketizationCallback {
 public:
  // fragmentation and video_header may be null. stream: 0 the main one, else the second one.
  // Negative on failure.
  virtual int32_t SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                           int64_t capture_time_ms, std::span<const uint8_t> payload,
                           const FragmentationHeader* fragmentation,
                           const RTPVideoHeader* video_header, int32_t frame_number,
                           int32_t stream) = 0;

 protected:
  ~VCMPacketizationCallback() = default;
};

class VCMProtectionCallback {
 public:
  // The rates are what was sent, in bit/s.
  virtual int32_t ProtectionRequest(const FecProtectionParams* delta,
                                    const FecProtectionParams* key, uint32_t* video_bps,
                                    uint32_t* nack_bps, uint32_t* fec_bps) = 0;

 protected:
  ~VCMProtectionCallback() = default;
};

class VCMQMSettingsCallback {
 public:
  virtual int32_t SetVideoQMSettings(uint32_t frame_rate, uint16_t width, uint16_t height) = 0;

 protected:
  ~VCMQMSettingsCallback() = default;
};

class VCMSendStatisticsCallback {  // stored, never called
 public:
  virtual int32_t SendStatistics(uint32_t bitrate, uint32_t frame_rate) = 0;

 protected:
  ~VCMSendStatisticsCallback() = default;
};

class VCMReceiveCallback {
 public:
  // May take the frame's planes. Negative on failure.
  virtual int32_t FrameToRender(uint32_t uid, I420VideoFrame& frame) = 0;
  virtual int32_t OnReferenceFrameDecoded(uint64_t picture_id) = 0;
  // The next pictures come from another decoder.
  virtual void IncomingCodecChanged(const VideoCodec& /*codec*/) {}

 protected:
  ~VCMReceiveCallback() = default;
};

class VCMFrameTypeCallback {
 public:
  virtual int32_t RequestKeyFrame(uint32_t uid) = 0;
  virtual int32_t SliceLossIndicationRequest(uint64_t picture_id) = 0;

 protected:
  ~VCMFrameTypeCallback() = default;
};

class VCMReceiveStatisticsCallback {
 public:
  virtual int32_t ReceiveStatistics(uint32_t bitrate, uint32_t frame_rate) = 0;

 protected:
  ~VCMReceiveStatisticsCallback() = default;
};

class VCMDecoderTimingCallback {
 public:
  virtual void OnDecoderTiming(int32_t decode_ms, int32_t max_decode_ms, int32_t current_delay_ms,
                               int32_t target_delay_ms, int32_t jitter_buffer_ms,
                               int32_t min_playout_delay_ms, int32_t render_delay_ms) = 0;

 protected:
  ~VCMDecoderTimingCallback() = default;
};

class VCMPacketRequestCallback {
 public:
  virtual int32_t ResendPackets(std::span<const uint16_t> sequence_numbers) = 0;

 protected:
  ~VCMPacketRequestCallback() = default;
};

class VCMRenderBufferSizeCallback {
 public:
  virtual void RenderBufferSizeMs(int32_t size_ms) = 0;

 protected:
  ~VCMRenderBufferSizeCallback() = default;
};

class EncodedDataObserver {
 public:
  virtual void OnReceivedFrame(uint32_t arrival_ticks, uint8_t payload_type,
                               std::span<const uint8_t> data) = 0;  // 90 kHz
  virtual void OnSentFrame(uint32_t timestamp, uint8_t payload_type,
                           std::span<const uint8_t> data) = 0;

 protected:
  ~EncodedDataObserver() = default;
};

struct VCMFrameCount {
  uint32_t key_frames = 0;
  uint32_t delta_frames = 0;
};

// Any thread may call any operation; none waits for an encoder or a decoder but those that replace
// one. Results are those of VideoCodingResult. An operation whose half of the module is missing
// answers -1 unless it says otherwise.
class VideoCodingModule : public Module {
 public:
  static std::shared_ptr<VideoCodingModule> Create(int32_t id);

  // The built-in codecs, VP8 (0) and H.264 (1), with their defaults; -1 for another one, -4 for
  // null.
  static int32_t CodecCount();
  static int32_t GetCodec(int32_t index, VideoCodec* settings);
  static int32_t GetCodecByType(VideoCodecType type, VideoCodec* settings);
  // The usual picture sizes.
  static int32_t ResolutionProfileCount();
  static int32_t GetResolutionProfile(int32_t index, int32_t* width, int32_t* height);

  // Sending.
  virtual int32_t InitializeSender() = 0;
  // Starts the encode thread anew; frames queued before are lost.
  virtual int32_t RegisterSendCodec(const VideoCodec* settings, int32_t cores,
                                    uint32_t max_payload_size) = 0;
  virtual bool IsEncodeThread() const = 0;     // from which the two above are refused
  virtual VideoCodecType SendCodecType() = 0;  // kVideoCodecUnknown when there is none
  virtual int32_t SendCodec(VideoCodec* settings) = 0;
  virtual int32_t RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                          bool internal_source) = 0;  // null: deregisters
  virtual int32_t EncoderConfigParameters(uint8_t* buffer, int32_t size) = 0;
  virtual int32_t SetRates(uint32_t bps, uint32_t frame_rate) = 0;
  virtual int32_t SetTargetBitrate(int32_t frame_rate) = 0;  // the encoder reads a frame rate
  virtual int32_t SetMaxBitrate(int32_t bps) = 0;
  virtual int32_t SetSendFecLevel(int32_t level) = 0;
  virtual int32_t SetFecMode(int32_t mode, int32_t interval_ms) = 0;
  virtual int32_t Bitrate(uint32_t* bps) = 0;
  virtual int32_t FrameRate(uint32_t* frame_rate) = 0;
  virtual int32_t SetChannelParameters(uint32_t target_bps, uint8_t fraction_lost,
                                       uint32_t round_trip_ms) = 0;
  virtual int32_t SetReceiveChannelParameters(uint32_t round_trip_ms) = 0;
  virtual int32_t RegisterTransportCallback(VCMPacketizationCallback* callback) = 0;
  virtual int32_t RegisterSendStatisticsCallback(VCMSendStatisticsCallback* callback) = 0;
  virtual int32_t RegisterQMCallback(VCMQMSettingsCallback* callback) = 0;
  virtual int32_t RegisterProtectionCallback(VCMProtectionCallback* callback) = 0;
  virtual int32_t SetVideoProtection(int32_t kind, bool enable) = 0;
  // Queues a copy, at most 20; the oldest gives way. Always 0. metrics and info may be null.
  virtual int32_t AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                                const CodecSpecificInfo* info) = 0;
  virtual int32_t IntraFrameRequest(int32_t stream_index) = 0;
  virtual int32_t EnableFrameDropper(bool enable) = 0;
  virtual int32_t SentFrameCount(VCMFrameCount* count) = 0;

  // Receiving; the module's id is the remote user.
  virtual int32_t InitializeReceiver() = 0;
  virtual int32_t RegisterReceiveCodec(const VideoCodec* settings, int32_t cores,
                                       bool require_key_frame) = 0;
  virtual int32_t RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                          bool internal_render_timing) = 0;  // null: deregisters
  virtual int32_t RegisterReceiveCallback(VCMReceiveCallback* callback) = 0;
  virtual int32_t RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback* callback) = 0;
  virtual int32_t RegisterDecoderTimingCallback(VCMDecoderTimingCallback* callback) = 0;
  virtual int32_t RegisterFrameTypeCallback(VCMFrameTypeCallback* callback) = 0;
  virtual int32_t RegisterPacketRequestCallback(VCMPacketRequestCallback* callback) = 0;
  virtual int32_t Decode(uint16_t max_wait_ms) = 0;
  virtual int32_t RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback* callback) = 0;
  virtual int32_t DecodeDualFrame(uint16_t max_wait_ms) = 0;
  virtual int32_t ResetDecoder() = 0;
  virtual VideoCodecType ReceiveCodecType() = 0;
  virtual int32_t ReceiveCodec(VideoCodec* settings) = 0;
  // In the custom codec mode a whole frame, which is decoded before this returns.
  virtual int32_t IncomingPacket(std::span<const uint8_t> payload,
                                 const ReceivedRtpHeader& header) = 0;
  virtual int32_t SetMinimumPlayoutDelay(uint32_t delay_ms) = 0;
  virtual int32_t SetRenderDelay(uint32_t delay_ms) = 0;
  virtual int32_t Delay() = 0;  // ms; 0 without a receiver
  virtual int32_t ReceivedFrameCount(VCMFrameCount* count) = 0;
  virtual uint32_t DiscardedPackets() = 0;

  // Both halves.
  virtual int32_t SetSenderNackMode(int32_t mode) = 0;
  virtual int32_t SetSenderReferenceSelection(bool) { return kVcmNotImplemented; }
  virtual int32_t SetSenderFecMode(bool enable) = 0;
  virtual int32_t SetSenderKeyFramePeriod(int32_t) { return kVcmNotImplemented; }
  virtual int32_t SetReceiverRobustnessMode(int32_t robustness, int32_t error_mode) = 0;
  virtual void SetDecodeErrorMode(int32_t mode) = 0;
  virtual void SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                               int32_t max_incomplete_time_ms) = 0;
  virtual int32_t SetMinReceiverDelay(int32_t delay_ms) = 0;
  virtual int32_t StartDebugRecording(const char* path) = 0;
  virtual int32_t StopDebugRecording() = 0;
  virtual void SuspendBelowMinBitrate() = 0;
  virtual void DisableSuspendBelowMinBitrate() = 0;
  virtual bool VideoSuspended() = 0;  // true without a sender
  virtual void RegisterCodecObserver(CodecObserver* observer) = 0;
  virtual void RegisterEncodedDataObserver(EncodedDataObserver* observer) = 0;
  virtual void StartYuvTestInput(const char* path) = 0;
  virtual void StopYuvTestInput() = 0;
  // The receivers whose reports the encoder follows; a user's later manager replaces the older one.
  virtual void AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) = 0;
  // Of the user whom this module receives.
  virtual void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) = 0;
  virtual void RemoveStream(uint32_t uid) = 0;
  virtual void ClearStreams() = 0;
  virtual void SetEncoderMode(int32_t mode) = 0;  // see EncoderMode
  virtual int32_t EncoderStatistics(VideoEncoderStatistics* statistics) = 0;
  virtual int32_t DecodeNextFrame(uint16_t max_wait_ms) = 0;  // at once, for live pictures
  virtual int32_t NotifyDecoder() = 0;                        // before its thread is stopped
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_VIDEO_CODING_MODULE_H_
