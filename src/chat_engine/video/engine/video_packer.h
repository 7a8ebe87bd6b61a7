// Between the sending coding module and the RTP module: encoded frames go in, packets and messages
// come out, and the standard mode's rate decisions pass by.
#ifndef CHAT_ENGINE_VIDEO_ENGINE_VIDEO_PACKER_H_
#define CHAT_ENGINE_VIDEO_ENGINE_VIDEO_PACKER_H_

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "common/host_object.h"
#include "modules/bitrate_controller/bitrate_controller.h"
#include "modules/pacing/paced_sender.h"
#include "modules/pacing/picture_pacer.h"
#include "modules/rtp_rtcp/rtcp_records.h"
#include "modules/rtp_rtcp/transport.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class ProcessThread;
class RtpRtcp;

// Takes what leaves. Called with no lock held.
class ViEPacketSink {
 public:
  // May write into the packet. Arguments as in Transport.
  virtual int32_t SendPacket(std::span<uint8_t> packet, int32_t frame_type, int32_t frame_number,
                             int32_t packet_count, int32_t packet_index, int32_t stream) = 0;
  virtual int32_t SendMessage(uint32_t uid, std::span<const uint8_t> message) = 0;

 protected:
  ~ViEPacketSink() = default;
};

// The rate of each stream, in stream order, until nothing is left; one entry without streams.
std::vector<uint32_t> AllocateStreamBitrates(uint32_t bitrate_bps,
                                             std::span<const VideoStream> streams);

class ViEPacker final : public Transport,
                        public RtcpIntraFrameObserver,
                        public VCMProtectionCallback,
                        private BitrateObserver,
                        private PacedSenderCallback {
 public:
  // The process thread outlives the packer.
  ViEPacker(int32_t engine_id, ProcessThread* process_thread,
            std::shared_ptr<VideoCodingModule> sending_module);
  ~ViEPacker() override;

  // Both outlive the packer's use: Disconnect comes before they go.
  bool Init(RtpRtcp* rtp_rtcp, BitrateController* bitrate_controller);
  // Afterwards nothing reaches the two any more.
  void Disconnect();

  // Null waits for calls in progress on other threads.
  void SetPacketSink(ViEPacketSink* sink) { sink_.Set(sink); }
  PacedSender* pacer() { return &pacer_; }
  // The host takes plain RTP so slowly that another picture would be old when it leaves.
  bool IsLate() const { return rtp_pacer_.IsLate(); }
  uint16_t MaxPayloadLength() const;
  int32_t RegisterSendPayload(const VideoCodec& codec, bool restart_sending);
  int32_t SetCSRCs(std::span<const uint32_t> csrcs);  // at most 15; 1 stands for the own SSRC

  // As VCMPacketizationCallback has it.
  int32_t SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                   int64_t capture_time_ms, std::span<const uint8_t> payload,
                   const FragmentationHeader* fragmentation, const RTPVideoHeader* video_header,
                   int32_t frame_number, int32_t stream);

  int32_t SendPacket(int32_t channel, void* data, int32_t length, int32_t frame_type,
                     int32_t frame_number, int32_t packet_count, int32_t packet_index,
                     int32_t stream, int32_t pace_kbps) override;
  int32_t SendRTCPPacket(int32_t channel, const void* data, int32_t length) override;

  void OnReceivedIntraFrameRequest(uint32_t ssrc) override;
  void OnReceivedSLI(uint32_t ssrc, uint8_t picture_id) override;
  void OnReceivedRPSI(uint32_t ssrc, uint64_t picture_id) override;
  void OnLocalSsrcChanged(uint32_t old_ssrc, uint32_t new_ssrc) override;
  // Which stream an SSRC stands for in key-frame requests.
  void SetStreamIndex(uint32_t ssrc, int32_t index);

  int32_t ProtectionRequest(const FecProtectionParams* delta, const FecProtectionParams* key,
                            uint32_t* video_bps, uint32_t* nack_bps, uint32_t* fec_bps) override;

 private:
  void OnNetworkChanged(uint32_t bitrate_bps, uint8_t fraction_lost,
                        uint32_t round_trip_ms) override;
  bool TimeToSendPacket(uint32_t ssrc, uint16_t sequence_number, int64_t capture_time_ms) override;
  int32_t TimeToSendPadding(int32_t bytes) override;

  const Tracer trace_;
  ProcessThread* const process_thread_;
  const std::shared_ptr<VideoCodingModule> sending_module_;
  HostObject<ViEPacketSink> sink_;
  RtpRtcp* rtp_rtcp_ = nullptr;  // set before frames come, like the next one
  BitrateController* bitrate_controller_ = nullptr;
  PacedSender pacer_;  // of the standard mode
  void SendPaced(PicturePacer::Packet& packet, int32_t stream, bool custom_mode);
  int32_t SendToHost(std::span<uint8_t> packet, const PicturePacer::Packet& position,
                     int32_t stream);
  PicturePacer picture_pacer_{[this](PicturePacer::Packet& packet) { SendPaced(packet, 0, true); }};
  PicturePacer second_pacer_{[this](PicturePacer::Packet& packet) { SendPaced(packet, 1, true); }};
  PicturePacer rtp_pacer_{[this](PicturePacer::Packet& packet) { SendPaced(packet, 0, false); },
                          PicturePacer::Pace::kOfTheHost};
  int32_t last_number_[2] = {};  // of each stream's pictures; the encode thread's
  static constexpr int32_t kNone = -1;
  std::atomic<int32_t> given_up_{kNone};  // a picture in plain RTP, until a key picture has left
  std::atomic<int64_t> last_frame_ms_{0};
  std::atomic<bool> send_padding_{false};
  std::atomic<bool> auto_muted_{false};

  std::mutex lock_;                                 // taken alone
  std::map<uint32_t, int64_t> last_intra_request_;  // ms, by SSRC
  std::map<uint32_t, int32_t> stream_index_;        // by SSRC
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_ENGINE_VIDEO_PACKER_H_
