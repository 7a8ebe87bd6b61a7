#ifndef MODULES_VBFEC_DECODER_FEC_DECODER_IMPL_H_
#define MODULES_VBFEC_DECODER_FEC_DECODER_IMPL_H_

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "common_video/video_packet.h"
#include "modules/vbfec/back_channel/messages.h"
#include "modules/vbfec/decoder/bandwidth_window.h"
#include "modules/vbfec/decoder/fec_decoder.h"
#include "modules/vbfec/decoder/frame_collector.h"
#include "modules/vbfec/decoder/loss_map.h"
#include "modules/vbfec/decoder/picture_report.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// One lock guards everything that changes. Messages are built under it and sent after its release,
// as frames are handed on.
class FecDecoderImpl final : public FecDecoder {
 public:
  FecDecoderImpl(uint32_t uid, std::shared_ptr<BcManager> manager, Clock* clock);
  ~FecDecoderImpl() override;

  // The thread shares the decoder until it ends. Tests do without and call ProcessDecode.
  static void StartDecodeThread(const std::shared_ptr<FecDecoderImpl>& decoder);

  enum class Next { kNow, kSoon, kWhenWoken };
  // One round of the decode thread; when the next one is due.
  Next ProcessDecode();

  // False after a StopDecodeThread that waited in vain.
  bool IsWorthWaitingFor() const { return !runs_on_alone_; }

  int32_t Decode(std::span<const uint8_t> packet, bool first_frame) override;
  void RegisterFrameCallback(std::weak_ptr<FecFrameReceiver> receiver) override;
  void SetBandwidthScale(int32_t scale) override;
  int32_t SetJitterDelayMs(int32_t ms) override;
  int32_t GetJitterDelayMs() const override;
  void RequestStop() override;
  bool StopDecodeThread() override;
  void send_intra_request() override;
  double UnrepairedLoss() const override;
  void OnDecodingResult(bool idr_frame, int32_t result) override;

 private:
  using Messages = std::vector<BackChannelMessage>;

  bool RunDecodeThread();
  void Send(const Messages& messages);

  // Under the lock.
  void Reset();
  int32_t Insert(const FecPacketInfo& info, std::span<const uint8_t> packet, bool first_frame,
                 int64_t now_ms, Messages& messages);
  bool QueueNextFrame(int64_t now_ms, const char* caller, Messages& messages);
  void ReportLostPictures(const FecPacketInfo& info, Messages& messages);
  bool WaitsForPackets(int64_t now_ms, Messages& messages);
  bool RepeatsReport(int64_t now_ms, Messages& messages);
  std::unique_ptr<ReceivedFrame> PickFrame(int64_t now_ms);
  void ReportPictures(bool idr_frame, Messages& messages);
  void ReportNetwork(const BandwidthFigures& figures, Messages& messages);
  bool ReportsLeave() const;
  void SetIntraRequestPending(int64_t now_ms);

  const uint32_t uid_;
  const std::shared_ptr<BcManager> manager_;
  Clock* const clock_;
  const Tracer trace_{kModuleRtpRtcp, static_cast<int32_t>(uid_)};
  std::unique_ptr<ThreadWrapper> thread_;  // set before the decoder is handed out
  std::atomic<bool> runs_on_alone_ = false;
  const std::unique_ptr<uint8_t[]> output_;  // one joined frame; the decode thread's

  mutable std::mutex lock_;
  std::condition_variable woken_;
  bool wake_ = false;
  bool stopped_ = false;
  std::weak_ptr<FecFrameReceiver> receiver_;

  FrameCollector collector_;
  std::deque<std::unique_ptr<ReceivedFrame>> queue_;  // released, for the decode thread
  size_t queued_bytes_ = 0;
  int64_t last_progress_ms_ = -1;  // a frame was released, or the first packet after a reset
  int64_t old_since_ms_ = -1;      // no frame after the last one has come; -1: one has
  bool has_waited_ = false;        // a packet on the way, since then
  int64_t last_packet_ms_ = -1;    // of the newest frame; -1: that one was reported as lost
  int64_t head_wait_ms_ = -1;      // since when the queue's head has been held back
  std::optional<uint32_t> last_played_timestamp_;  // none: the next frame need not wait
  int32_t last_handed_out_ = 0;                    // frame number, for the decoder's result
  int32_t jitter_delay_ticks_ = 0;                 // 90 kHz
  int32_t payload_type_ = kPayloadTypeVP8;         // class of the last packet
  bool intra_request_pending_ = true;              // see SetIntraRequestPending

  // On a key frame that broke off. Repeated until a packet comes.
  struct LostKeyReport {
    Messages messages;
    int repeats_left = 0;
    int64_t sent_ms = 0;
  };
  LostKeyReport lost_key_;

  PictureReport pictures_;
  LossMap losses_;
  bool loses_much_ = false;  // as of the last window
  BandwidthWindow bandwidth_;
  int32_t bandwidth_scale_ = 3;
  bool scaled_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECODER_FEC_DECODER_IMPL_H_
