// From the host's packets to whole frames and payloads, user by user.
#ifndef CHAT_ENGINE_VIDEO_RECEIVING_VIDEO_UNPACKER_H_
#define CHAT_ENGINE_VIDEO_RECEIVING_VIDEO_UNPACKER_H_

#include <chat_engine/video_engine.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "common/host_object.h"
#include "modules/vbfec/decoder/fec_decoder.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class ReceiveStatistics;
class RtpReceiving;
class RtpRtcp;
struct VideoCodec;

// Called with no lock held, from the host's network threads and the users' decode threads.
class ViEPayloadCallback {
 public:
  // A whole frame in the custom mode, one media payload in the standard mode.
  virtual int32_t OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                                   const ReceivedRtpHeader& header, int32_t flags) = 0;
  // The user has a frame decoder now; whoever decodes its frames reports to this manager.
  virtual void OnBackChannelCreated(uint32_t uid, const std::shared_ptr<BcManager>& manager) = 0;

 protected:
  ~ViEPayloadCallback() = default;
};

// Called with no lock held.
class ViEBackChannelObserver {
 public:
  // The user's manager is new or was reset; null: the user has none any more.
  virtual void OnBackChannelManager(uint32_t uid, const std::shared_ptr<BcManager>& manager) = 0;

 protected:
  ~ViEBackChannelObserver() = default;
};

// The engine has one for all users, which keeps their frame decoders and back channels in the
// custom mode. In the standard mode every user has another one, which takes the user's RTP packets.
// Any thread may call any operation. Make it with std::make_shared: a decode thread that did not
// end in time holds on to it.
class ViEUnpacker : public FecFrameReceiver, public std::enable_shared_from_this<ViEUnpacker> {
 public:
  explicit ViEUnpacker(int32_t engine_id);
  ~ViEUnpacker();
  ViEUnpacker(const ViEUnpacker&) = delete;
  ViEUnpacker& operator=(const ViEUnpacker&) = delete;

  // These three wait for calls in progress on other threads; afterwards the former object may go.
  void SetDataCallback(ViEPayloadCallback* callback);
  void SetBackChannelObserver(ViEBackChannelObserver* observer);
  void SetRtpRtcpModule(RtpRtcp* module);  // without one, back-channel data are refused

  void StartReceiving() { receiving_ = true; }
  void StopReceiving() { receiving_ = false; }  // packets are refused from now on

  // For the standard mode.
  void RegisterVideoRotation(uint8_t extension_id);
  bool SetReceivePayload(const VideoCodec& codec);
  ReceiveStatistics* GetReceiveStatistics();  // lives as long as the unpacker
  uint32_t RemoteSsrc() const;
  std::vector<uint32_t> CopyCsrcs() const;

  // `has_coding_module`: somebody decodes the user's frames. 0 or 1, or -1 for a refused packet and
  // -4 when the user's frames are counted anew and the frame decoder has begun anew with them.
  int32_t ReceivePacket(uint32_t uid, const VideoPacketInfo& packet, int64_t arrival_ms,
                        bool has_coding_module);
  int32_t ReceiveBackChannelData(uint32_t uid, std::span<const uint8_t> data);

  // What follows is of the custom mode; in the standard mode every user is unknown.

  // 0, -2 for an unknown user, -3 for one without frame decoder.
  int32_t RequestRemoteKeyFrame(uint32_t uid);
  int32_t SetUserStreamType(uint32_t uid, int32_t type);  // 1: the sender's low stream
  // Of the sender's low stream, in pictures a second; holds for some seconds.
  void AskForFrameRate(uint32_t uid, int32_t frame_rate);

  // Forgets the users and ends their decode threads. All are told before the first is waited for.
  // Answers those whose thread did not end within 2 s; it goes on alone with what it uses.
  std::vector<uint32_t> RemoveUsers(std::span<const uint32_t> uids);
  std::vector<uint32_t> ListUsers() const;

  // 0 for an unknown user or one without frame decoder.
  int32_t GetUserJitterDelayMs(uint32_t uid) const;
  int32_t SetUserJitterDelayMs(uint32_t uid, int32_t delay_ms);
  int32_t GetUserLossPercent(uint32_t uid) const;

  std::shared_ptr<BcManager> GetUserBackChannel(uint32_t uid) const;  // null for unknown
  int32_t ResetUserBackChannel(uint32_t uid);
  int32_t SetUserLowStreamRequest(uint32_t uid, int32_t value);
  int32_t ResetAllBackChannels();

  void OnFecFrame(uint32_t uid, std::span<const uint8_t> frame, const ReceivedRtpHeader& header,
                  int32_t frame_flags) override;

 private:
  struct User {
    std::shared_ptr<BcManager> back_channel;  // never null in the table
    std::shared_ptr<FecDecoder> decoder;      // from the first packet with a coding module on
    int32_t stream_type = -1;                 // that the decoder was told last
  };

  User FindUser(uint32_t uid) const;  // empty for an unknown one
  std::shared_ptr<FecDecoder> AddUser(uint32_t uid, bool create_decoder, int32_t stream_type);
  std::shared_ptr<FecDecoder> AddDecoder(uint32_t uid, const std::shared_ptr<BcManager>& manager,
                                         int32_t stream_type);
  int32_t ReceiveOwnPacket(uint32_t uid, const VideoPacketInfo& packet, bool has_coding_module);
  void TellBackChannel(uint32_t uid);

  const Tracer trace_;
  std::atomic<bool> receiving_{false};
  HostObject<ViEPayloadCallback> data_callback_;
  HostObject<ViEBackChannelObserver> back_channel_observer_;
  HostObject<RtpRtcp> rtp_rtcp_;
  const std::unique_ptr<RtpReceiving> rtp_;

  mutable std::mutex users_lock_;  // for the table alone; the shared objects are used without it
  std::map<uint32_t, User> users_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_RECEIVING_VIDEO_UNPACKER_H_
