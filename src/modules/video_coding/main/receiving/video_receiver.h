// The receiving half of the module: one remote user's packets become pictures.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_VIDEO_RECEIVER_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_VIDEO_RECEIVER_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "common/host_object.h"
#include "modules/video_coding/main/receiving/decode_errors.h"
#include "modules/video_coding/main/receiving/decoder_database.h"
#include "modules/video_coding/main/receiving/exclusive_use.h"
#include "modules/video_coding/main/receiving/receiver.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Each operation is the module's of the same name.
//
// The decoders belong to the thread that decodes: the one in Decode, DecodeNextFrame or
// DecodeDualFrame, in the custom codec mode the one in IncomingPacket. What others want of them is
// noted and done before the next frame; only what replaces a decoder (InitializeReceiver, taking an
// external one away) waits for that thread, and answers -1 after 2 s or when called from within it.
class VideoReceiver {
 public:
  VideoReceiver(int32_t id, const Clock* clock);
  ~VideoReceiver();

  int32_t InitializeReceiver();
  int32_t RegisterReceiveCodec(const VideoCodec* settings, int32_t cores, bool require_key_frame);
  int32_t RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                  bool internal_render_timing);
  int32_t RegisterReceiveCallback(VCMReceiveCallback* callback);
  int32_t RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback* callback);
  int32_t RegisterDecoderTimingCallback(VCMDecoderTimingCallback* callback);
  int32_t RegisterFrameTypeCallback(VCMFrameTypeCallback* callback);
  int32_t RegisterPacketRequestCallback(VCMPacketRequestCallback* callback);
  int32_t RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback* callback);
  void RegisterCodecObserver(CodecObserver* observer);
  void RegisterEncodedDataObserver(EncodedDataObserver* observer);

  int32_t IncomingPacket(std::span<const uint8_t> payload, const ReceivedRtpHeader& header);
  int32_t Decode(uint16_t max_wait_ms);
  int32_t DecodeNextFrame(uint16_t max_wait_ms);
  int32_t DecodeDualFrame(uint16_t max_wait_ms);
  int32_t ResetDecoder();
  int32_t NotifyDecoder();

  VideoCodecType ReceiveCodecType();
  int32_t ReceiveCodec(VideoCodec* settings);
  int32_t Delay();
  int32_t ReceivedFrameCount(VCMFrameCount* count);
  uint32_t DiscardedPackets();

  int32_t SetMinimumPlayoutDelay(uint32_t delay_ms);
  int32_t SetRenderDelay(uint32_t delay_ms);
  int32_t SetMinReceiverDelay(int32_t delay_ms);
  int32_t SetReceiveChannelParameters(uint32_t round_trip_ms);
  int32_t SetVideoProtection(int32_t kind, bool enable);
  int32_t SetReceiverRobustnessMode(int32_t robustness, int32_t error_mode);
  void SetDecodeErrorMode(int32_t mode);
  void SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                       int32_t max_incomplete_time_ms);
  void SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager);

  int32_t TimeUntilNextProcess();
  int32_t Process();

 private:
  enum KeyRequestMode {
    kKeyOnError,
    kKeyOnKeyLoss,
    kKeyOnLoss,
  };

  int32_t InsertInto(VCMReceiver* receiver, const VCMPacket& packet);
  int32_t DecodeAndRelease(VCMFrameBuffer* frame);
  int32_t DecodeFrame(const VCMEncodedFrame& frame);
  int32_t AnswerDecodeResult(const VCMEncodedFrame& frame, int32_t result);
  VCMGenericDecoder* PrepareDecoder(uint8_t payload_type);
  std::shared_ptr<BcManager> BackChannel() const;
  void ResetWhenWanted();
  void StartDualDecoder();
  bool AcceptsLoss(const VCMEncodedFrame& frame) const;
  template <typename Request>
  int32_t AskSender(Request request);
  int32_t RequestKeyFrame();
  int32_t RequestSliceLossIndication(uint64_t picture_id);
  void SetDecodeErrorModes(int32_t primary);
  int32_t NackList(std::vector<uint16_t>* list);
  void ReportStatistics();
  bool NackIsOn();

  const int32_t id_;
  const Clock* const clock_;
  const Tracer trace_;
  VCMTiming timing_;
  VCMTiming dual_timing_;
  VCMReceiver receiver_;
  VCMReceiver dual_receiver_;

  VCMDecodedFrameCallback decoded_;
  VCMDecodedFrameCallback dual_decoded_;
  HostObject<VCMFrameTypeCallback> frame_type_callback_;
  HostObject<VCMReceiveStatisticsCallback> statistics_callback_;
  HostObject<VCMDecoderTimingCallback> timing_callback_;
  HostObject<VCMPacketRequestCallback> packet_request_callback_;
  HostObject<VCMRenderBufferSizeCallback> buffer_size_callback_;
  HostObject<CodecObserver> codec_observer_;
  HostObject<EncodedDataObserver> data_observer_;

  ExclusiveUse decoders_;  // of what follows
  VCMDecoderDatabase database_;
  std::unique_ptr<VCMGenericDecoder> dual_decoder_;
  DecodeErrors decode_errors_;

  std::atomic<bool> initialized_ = false;
  std::atomic<KeyRequestMode> key_request_mode_ = kKeyOnError;
  std::atomic<size_t> max_nack_list_size_ = 0;
  std::atomic<bool> reset_wanted_ = false;  // by somebody else than the decoding thread
  mutable std::mutex manager_lock_;
  std::shared_ptr<BcManager> manager_;

  // The process thread's.
  std::atomic<int64_t> last_statistics_ms_;
  std::atomic<int64_t> last_nack_ms_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_VIDEO_RECEIVER_H_
