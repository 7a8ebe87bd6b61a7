// Decodes each remote user's video: made with the first packet, fed with frames or payloads, and
// heard when a picture comes out.
#ifndef CHAT_ENGINE_VIDEO_RECEIVING_USER_DECODERS_H_
#define CHAT_ENGINE_VIDEO_RECEIVING_USER_DECODERS_H_

#include <chat_engine/video_engine.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "chat_engine/video/engine/frame_provider.h"
#include "chat_engine/video/receiving/video_unpacker.h"
#include "common/host_object.h"
#include "modules/video_coding/video_codec_interface.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

class ReceiverCounts;
class ViERenderManager;
class VideoDelay;
struct UserDecoding;

// The decoders themselves belong to the participants. Any thread may call any operation; the
// callbacks come from the users' decode threads and, in plain RTP, from whoever receives.
class UserDecoders final : public ViEPayloadCallback,
                           public VCMReceiveCallback,
                           public VCMFrameTypeCallback,
                           public CodecObserver {
 public:
  struct Neighbours {  // none is owned
    ViEUnpacker* unpacker;
    ViERenderManager* renderers;
    VideoDelay* delay;
    ReceiverCounts* counts;
    HostObject<HostVideoTransport>* transport;
  };
  UserDecoders(int32_t engine_id, int32_t cores, const Neighbours& neighbours);
  // No decode thread of plain RTP comes in from now on. Waits for those who are inside.
  void Close() { entrance_->Set(nullptr); }

  // The user's coding module, made now if there is none. codec_class: 0 VP8, 1 H.264, -1 unknown.
  // Null when it cannot be made.
  std::shared_ptr<VideoCodingModule> Create(uint32_t uid, int32_t codec_class);
  int64_t LastCreationMs() const { return last_creation_ms_; }  // 0: never

  // How the user holds the camera; the low two bits count.
  void SetRotation(uint32_t uid, uint8_t quarter_turns);

  // Pictures on their way to the views; the target is the uid.
  ViEFrameProviderBase& Frames() { return frames_; }

  int32_t OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                           const ReceivedRtpHeader& header, int32_t flags) override;
  void OnBackChannelCreated(uint32_t uid, const std::shared_ptr<BcManager>& manager) override;
  int32_t FrameToRender(uint32_t uid, I420VideoFrame& frame) override;
  int32_t OnReferenceFrameDecoded(uint64_t) override { return 0; }
  int32_t RequestKeyFrame(uint32_t uid) override;
  int32_t SliceLossIndicationRequest(uint64_t) override { return 0; }
  void OnFrameDecoded(uint32_t uid, bool succeeded, int32_t decode_ms) override;

 private:
  class RemoteFrames final : public ViEFrameProviderBase {
   public:
    using ViEFrameProviderBase::ViEFrameProviderBase;

   private:
    void ObserversChanged() override {}
  };

  bool SetUp(VideoCodingModule* coding_module);
  bool StartOwnReceiving(UserDecoding* decoding);
  bool ShowToHost(uint32_t uid, I420VideoFrame& frame);  // false: the host does not want it seen

  const Tracer trace_;
  const int32_t engine_id_;
  const int32_t cores_;
  const Neighbours to_;
  RemoteFrames frames_;
  // The decode threads of plain RTP may outlive this object.
  const std::shared_ptr<HostObject<UserDecoders>> entrance_ =
      std::make_shared<HostObject<UserDecoders>>();
  std::atomic<int64_t> last_creation_ms_{0};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_RECEIVING_USER_DECODERS_H_
