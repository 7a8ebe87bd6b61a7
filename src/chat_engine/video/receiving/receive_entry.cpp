// Where the host's packets and messages enter the video engine, and where they go from there.
#include <utility>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "common_video/video_packet.h"
#include "common_video/video_stats.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr uint16_t kRtpHeaderBytes = 12;
constexpr uint32_t kMessageHeaderBytes = 5;
constexpr int64_t kRenderRetryMs = 1000;
constexpr int64_t kOldCodecMs = 300;
constexpr int64_t kSettledCodecMs = 4000;

bool IsStandardPacket(const VideoPacketInfo& packet) {
  return packet.codec == 1 || packet.codec == 2;
}

// 0 VP8, 1 H.264, -1 unknown.
int32_t CodecClass(uint8_t payload_byte) {
  const int32_t payload_type = payload_byte & 0x7F;
  const int32_t own_type = payload_type & ~3;  // without the picture's rotation
  if (payload_type == kPayloadTypeVP8 || own_type == kOwnPayloadTypeVP8) return 0;
  if (payload_type == kPayloadTypeH264 || own_type == kOwnPayloadTypeH264) return 1;
  return -1;
}

}  // namespace

int32_t VideoEngineImpl::receiveNetPacket(uint32_t uid, const VideoPacketInfo* packet) {
  // uid 0 is the local user, whom nobody would ever clear away.
  if (uid == 0 || !packet || !packet->data || packet->length < kRtpHeaderBytes) return -1;
  return receiving_.Call(-1, [&](VideoEngineImpl&) { return ReceivePacket(uid, *packet); });
}

int32_t VideoEngineImpl::receiveNetMessage(uint32_t uid, const uint8_t* data, uint32_t length) {
  if (uid == 0 || !data || length < kMessageHeaderBytes) return -1;
  return receiving_.Call(-1, [&](VideoEngineImpl&) { return ReceiveMessage(uid, {data, length}); });
}

int32_t VideoEngineImpl::ReceivePacket(uint32_t uid, const VideoPacketInfo& packet) {
  VideoStatsCountReceivedPacket(uid, {packet.data, packet.length});

  const bool custom_mode = CustomCodecModeFlag;
  if (custom_mode == IsStandardPacket(packet)) {
    trace_.Warning(custom_mode
                       ? "%s: recv standard codec pkgs from %u but engine configured for zoq codec"
                       : "%s: recv zoq pkgs from %u but engine configured for standard codec",
                   "orvan::media::VideoEngine::receiveNetPacket", uid);
    return -1;
  }
  receiver_counts_.OnPacket(uid, packet, unpacker_->GetUserLossPercent(uid));

  if (custom_mode) {
    const int32_t result = FollowCodec(uid, packet);
    if (result != 0) return result;
  }
  const int32_t stream_type = packet.stream != 0 ? 1 : 0;
  const std::shared_ptr<VideoCodingModule> coding_module =
      GetCodingModule(uid, true, stream_type, CodecClass(packet.data[1]));
  if (!coding_module) {
    trace_.Error("%s: failed to get video conding module uid %u type %d",
                 "orvan::media::VideoEngine::receiveNetPacket", uid, stream_type);
    return -1;
  }

  const int64_t now_ms = TickTime::NowMs();
  std::shared_ptr<ViEUnpacker> own_unpacker;
  int32_t codec_class = 0;
  bool wants_renderer = false;
  if (const auto participant = participants_.GetParticipant(uid)) {
    participant->last_packet_ms = now_ms;
    own_unpacker = participant->decoding.unpacker;
    codec_class = participant->codec_class;
    wants_renderer = participant->enabled && participant->bound_view &&
                     now_ms - participant->last_render_attempt_ms >= kRenderRetryMs;
    if (wants_renderer) participant->last_render_attempt_ms = now_ms;
  }
  // Once a second is enough to see that a window has no renderer yet, or lost it.
  if (wants_renderer && !doesRendererExists(uid)) {
    trace_.Info("Auto start remote renderer\n");
    startRemoteRender(uid);
  }

  unpacker_->SetUserStreamType(uid, stream_type);
  if (!custom_mode) {
    return own_unpacker ? own_unpacker->ReceivePacket(uid, packet, now_ms, true) : -1;
  }
  decoders_.SetRotation(uid, packet.data[1]);
  WatchWay(uid, packet, now_ms);
  const int32_t result = unpacker_->ReceivePacket(uid, packet, now_ms, true);
  if (result != kFecDecoderReset) return result;
  if (codec_class == 1) coding_module->ResetDecoder();
  return -1;
}

std::shared_ptr<VideoCodingModule> VideoEngineImpl::GetCodingModule(uint32_t uid, bool create,
                                                                    int32_t stream_type,
                                                                    int32_t codec_class) {
  bool comes = false;
  bool stream_changed = false;
  std::shared_ptr<VideoCodingModule> coding_module;
  {
    const auto participant = participants_.AddParticipant(uid, &comes);
    participant->last_activity_ms = TickTime::NowMs();
    if (comes) participant->Come(participant->last_activity_ms);
    participant->KeepLowStream(sent_counts_.pictures());
    coding_module = participant->decoding.coding_module;
    if (stream_type >= 0) {
      stream_changed = coding_module && participant->stream_type != stream_type;
      participant->stream_type = stream_type;
    }
  }
  if (comes) {
    unpacker_->StartReceiving();
    sending_module_->SetEncoderMode(kEncoderBeginsAnew);
    sending_module_->SetEncoderMode(kEncoderShowsToComers);
    sync_.ConfigureSync(uid);
  }
  if (stream_changed) {
    trace_.Info("video stream type (%d) changed, reset decoder, uid %u", stream_type, uid);
    coding_module->ResetDecoder();
  }
  return coding_module || !create ? coding_module : decoders_.Create(uid, codec_class);
}

// Another codec counts its frames anew, so everything that the user's decoder knows goes with the
// old one. Packets of both may be under way for a moment; where the new one's first key frame was
// lost, the old one falls silent.
int32_t VideoEngineImpl::FollowCodec(uint32_t uid, const VideoPacketInfo& packet) {
  const int32_t codec_class = CodecClass(packet.data[1]);
  const int64_t now_ms = TickTime::NowMs();
  bool again = false;
  {
    const auto participant = participants_.GetParticipant(uid);
    if (!participant || !participant->decoding.coding_module || codec_class < 0 ||
        participant->codec_class == codec_class) {
      return 0;
    }
    const bool key_frame = packet.frame_kind == 0;
    const int64_t since_ms = key_frame ? participant->codec_since_ms : participant->last_packet_ms;
    if (now_ms - since_ms < kOldCodecMs) return -1;
    again = now_ms - std::exchange(participant->codec_since_ms, now_ms) < kSettledCodecMs;
  }
  trace_.Info("uid (%u) sends another codec: %d", uid, codec_class);
  RemoveUsers({&uid, 1});
  if (!again) return 0;
  // Nobody comes, or all pictures would begin anew each time.
  participants_.AddParticipant(uid)->last_activity_ms = now_ms;
  sync_.ConfigureSync(uid);
  return 0;
}

int32_t VideoEngineImpl::ReceiveMessage(uint32_t uid, std::span<const uint8_t> message) {
  GetCodingModule(uid, false, -1, -1);
  if (CustomCodecModeFlag) return unpacker_->ReceiveBackChannelData(uid, message);
  std::shared_ptr<ViEUnpacker> own_unpacker;
  if (const auto participant = participants_.GetParticipant(uid)) {
    own_unpacker = participant->decoding.unpacker;
  }
  return own_unpacker ? own_unpacker->ReceiveBackChannelData(uid, message) : 0;
}

int32_t VideoEngineImpl::requestRemoteKeyFrame(uint32_t uid) {
  return unpacker_->RequestRemoteKeyFrame(uid);
}

}  // namespace OrvanRTC
