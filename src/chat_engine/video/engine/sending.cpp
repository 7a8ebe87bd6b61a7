// One picture's way out: to the encoder, and as packets from it to the host.
#include <optional>
#include <utility>

#include "chat_engine/audio/che_video_sync.h"
#include "chat_engine/video/engine/video_engine_impl.h"
#include "common_video/video_stats.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kLiveStream = 3;
// This and the hardware flag are bits of one field: a single stream from a hardware encoder gives
// 1 | 4 = 5.
constexpr int32_t kSingleStreamFlag = 1;
constexpr int32_t kHardwareFlag = 4;

// Key frames are 0 and special ones 2; whatever else comes is 1.
int32_t FrameKind(int32_t frame_type) {
  return frame_type == kVideoFrameKey ? 0 : frame_type == kVideoFrameSpecial ? 2 : 1;
}

}  // namespace

void VideoEngineImpl::DeliverFrame(I420VideoFrame& frame, std::span<const uint32_t> csrcs) {
  constexpr char kName[] = "orvan::media::VideoEngine::DeliverFrame";
  if (!inited_) return;
  FollowSettings();
  packer_->SetCSRCs(csrcs);
  sent_counts_.OnCaptured();
  // Milliseconds become ticks of the 90 kHz RTP video clock: 1000 ms give 90000. The cast keeps
  // the low 32 bits, so the value starts again from 0 about every 13 hours.
  frame.SetTimestamp(static_cast<uint32_t>(frame.RenderTimeMs() * 90));

  // What the pre-processor hands out is valid until it gets the next picture.
  std::lock_guard<std::mutex> guard(picture_lock_);
  I420VideoFrame* processed = nullptr;
  const int32_t result = processing_->PreprocessFrame(frame, &processed);
  // No error: StartModules switched on temporal decimation, which leaves out pictures above the
  // target rate.
  if (result == kVideoProcessingFrameDropped) return;
  if (result != 0) {
    trace_.Error("%s: Error preprocessing frame %u", kName, frame.Timestamp());
    return;
  }
  // A null result means that the pre-processor made no new picture, and the given one is used.
  const I420VideoFrame& picture = processed ? *processed : frame;
  sent_counts_.OnPicture(picture.Width(), picture.Height());

  // The encoder would take packets that nobody confirms for a way that is full.
  if (!local_send_ || !transport_.IsSet()) {
    VideoStatsSet(local_send_ ? kStatsNoListener : kStatsDisableLocalVidTx, 1);
    return;
  }
  const VideoCodecType type = sending_module_->SendCodecType();
  // A late picture is left out before it is encoded. Dropped afterwards, it would be missing as a
  // reference for later ones.
  if (type == kVideoCodecUnknown || packer_->IsLate()) return;
  // Of one without a camera it may be all that is heard until he gets a picture.
  const uint32_t comers = audio_sync_ ? audio_sync_->CountComers() : 0;
  // The new count is stored and compared with the old one: 0 to 1 changes the mode, 1 to 1 does
  // not. As it stands behind the returns above, a change that comes while nothing is sent is
  // noticed with the next picture that goes out.
  if (std::exchange(comers_, comers) != comers) {
    sending_module_->SetEncoderMode(kEncoderShowsToComers);
  }
  CodecSpecificInfo info;
  info.codec_type = type;
  if (sending_module_->AddVideoFrame(picture, processing_->ContentMetrics(), &info) != 0) {
    trace_.Error("%s: Error encoding frame %u", kName, frame.Timestamp());
  }
}

// Cut to the shape that is sent, as a camera's are.
void VideoEngineImpl::OnPushedPicture(I420VideoFrame& frame) {
  if (ProfileBool("receiveMode", false)) return;  // the audience shows nothing
  if (sent_format_.IsShare()) return;
  if (films_) ChangeWish([](SourceWish&) {});  // for the host pushes now, and no camera films
  const PictureSize size = {frame.Width(), frame.Height()};
  const PictureSize crop = CropSize(size, sent_format_.Size());
  I420VideoFrame cut;
  // Cuts only when the crop is known, differs and fits: from 640x480 one of 640x360 can be cut,
  // one of 640x640 cannot. In all other cases, also when CropCenter fails, the whole picture goes
  // on.
  const bool crops = crop.IsKnown() && crop != size && crop.width <= size.width &&
                     crop.height <= size.height && CropCenter(frame, crop, &cut);
  I420VideoFrame& picture = crops ? cut : frame;
  // The observer gets the picture after the cut, and its refusal ends the way here.
  if (AskFrameObserver(picture)) DeliverFrame(picture, {});
}

bool VideoEngineImpl::OnCapturedFrame(I420VideoFrame& frame) {
  // Only marks the settings as due; the encoder gets them through FollowSettings, which
  // DeliverFrame calls before each picture.
  if (sent_format_.FollowShare({frame.Width(), frame.Height()})) settings_are_due_ = true;
  return AskFrameObserver(frame);
}

bool VideoEngineImpl::AskFrameObserver(I420VideoFrame& frame) {
  // The first argument is the answer when no observer is set: pictures go on.
  return VideoFrameObserverObject().Call(true, [&](VideoFrameObserver& observer) {
    VideoFrameInfo info = DescribeFrame(frame, SendOrientation() * 90);
    return observer.OnCaptureVideoFrame(&info);
  });
}

int32_t VideoEngineImpl::SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                                  int64_t capture_time_ms, std::span<const uint8_t> payload,
                                  const FragmentationHeader* fragmentation,
                                  const RTPVideoHeader* video_header, int32_t frame_number,
                                  int32_t stream) {
  if (!CustomCodecModeFlag) {  // it goes into the packets as they are built
    rtp_rtcp_->SetVideoRotation(static_cast<uint8_t>(SendOrientation()));
  }
  const int32_t result =
      packer_->SendData(frame_type, payload_type, timestamp, capture_time_ms, payload,
                        fragmentation, video_header, frame_number, stream);
  // The frame did not leave, but later ones would refer to it.
  if (result < 0 && CustomCodecModeFlag) sending_module_->SetEncoderMode(kEncoderBeginsAnew);
  return result;
}

int32_t VideoEngineImpl::SendOrientation() const {
  // Device 0 turns against the base, the others with it. With base 90 and a turn of 90, device 0
  // gives (90 - 90 + 360) / 90 = 4, and & 3 makes that 0; another device gives 180 / 90 = 2. The
  // 360 keeps the difference from going below zero for turns up to 270.
  const auto turns = [this](int32_t degrees) {
    const int32_t base = orientation_base_;
    return ((source_device_ != 0 ? base + degrees : base - degrees + 360) / 90) & 3;
  };
  const std::optional<int32_t> pushed = ExternalSourceRotation();
  // The rotation of pushed pictures counts only while no camera films.
  if (pushed && !films_) return (*pushed / 90) & 3;
  if (!ProfileCustomRotation()) return turns(view_orientation_ * 90);
  // A screen or window has no camera to turn, so only the base remains.
  return turns(source_device_ >= kScreenDevice ? 0 : capture_rotation_.load());
}

// Returns 0 for a packet that was taken and also when there is no transport, 1 while sending is
// switched off, and otherwise what the host's transport answered.
int32_t VideoEngineImpl::SendPacket(std::span<uint8_t> packet, int32_t frame_type,
                                    int32_t frame_number, int32_t packet_count,
                                    int32_t packet_index, int32_t stream) {
  if (!transport_.IsSet()) {
    VideoStatsSet(kStatsNoListener, 1);
    return 0;
  }
  if (!local_send_) {
    VideoStatsSet(kStatsDisableLocalVidTx, 1);
    return 1;
  }
  VideoStatsIncrement(stream == 0 ? kStatsToSendVPacksMaster : kStatsToSendVPacksSmall);
  sent_counts_.OnPacket(stream, packet.size(), frame_number);

  const bool custom = CustomCodecModeFlag;
  if (custom && packet.size() > 1) {
    // In custom mode the low two bits of the second byte carry the quarter turns: 0xA6 with 3
    // turns becomes 0xA7. This writes into the caller's buffer, before the host sees it.
    packet[1] = static_cast<uint8_t>((packet[1] & ~3) | SendOrientation());
  }
  // With a channel profile other than 0 the host sees 3 for both streams; the counters go on using
  // the real stream.
  const int32_t stream_code = channel_profile_type_ != 0 ? kLiveStream : stream;
  // The codec number tells the mode too: index 0 and 1 become 3 and 4 in custom mode, 1 and 2 in
  // standard mode. Packet count and index have 8 bits here, so a frame must stay within 255
  // packets.
  const VideoPacketInfo info = {
      packet.data(),
      static_cast<uint16_t>(packet.size()),
      static_cast<uint32_t>(frame_number),
      static_cast<uint8_t>(packet_count),
      static_cast<uint8_t>(packet_index),
      codec_index_ + (custom ? 3 : 1),
      FrameKind(frame_type),
      stream_code,
      (single_stream_ ? kSingleStreamFlag : 0) | (hardware_encoder_ ? kHardwareFlag : 0),
      1};
  // While there is a single stream, packets of another one skip the host unless the live code is
  // set.
  if (stream_code == 0 || stream_code == kLiveStream || !single_stream_) {
    const int32_t result = transport_.Call(
        0, [&](HostVideoTransport& transport) { return transport.SendVideoPacket(&info); });
    // A refused packet returns before the sent counter, so the two counters differ by what the
    // host refused.
    if (result != 0) return result;
  }
  VideoStatsIncrement(stream == 0 ? kStatsSentVPacksMaster : kStatsSentVPacksSmall);
  return 0;
}

void VideoEngineImpl::OnBackChannelManager(uint32_t uid,
                                           const std::shared_ptr<BcManager>& manager) {
  if (manager) {
    // The user may have asked before there was a back channel.
    if (const auto participant = participants_.GetParticipant(uid)) {
      // Set before AddStream, so that the sending module gets the manager with the request already
      // in it.
      manager->SetLowStreamRequest(participant->low_stream_request);
    }
    sending_module_->AddStream(uid, manager);
  } else {
    sending_module_->RemoveStream(uid);
  }
}

int32_t VideoEngineImpl::SendMessage(uint32_t uid, std::span<const uint8_t> message) {
  return transport_.Call(0, [&](HostVideoTransport& transport) {
    return transport.SendVideoMessage(uid, message.data(), static_cast<uint32_t>(message.size()));
  });
}

}  // namespace OrvanRTC
