// What decodes each remote user's video: made with the first packet, fed with frames or payloads,
// and heard when a picture comes out.
#include "chat_engine/video/engine/video_engine_impl.h"
#include "chat_engine/video/host/video_registrations.h"
#include "common_video/video_packet.h"
#include "common_video/video_stats.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kProtectionKind = 6;
constexpr int32_t kRenderDelayMs = 10;
constexpr int32_t kReceiverDelayMs = 200;
constexpr int32_t kLiveReceiverDelayMs = 400;
constexpr uint16_t kDecodeWaitMs = 200;
constexpr uint16_t kLiveDecodeWaitMs = 50;
constexpr int32_t kLiveApplication = 1;
constexpr int32_t kDefaultRotationExtension = 4;

constexpr char kSetUpName[] = "orvan::media::VideoEngine::InitVideoDecodeModule";

// What a decode thread of the standard mode works with. It enters the engine before every call of
// the coding module, whose callbacks lead there, and ends when there is no engine any more.
struct DecodeLoop {
  std::shared_ptr<HostObject<VideoEngineImpl>> engine;
  std::shared_ptr<VideoCodingModule> coding_module;
  bool live;
};

bool DecodeOnce(void* object) {
  const DecodeLoop& loop = *static_cast<DecodeLoop*>(object);
  return loop.engine->Call(false, [&](VideoEngineImpl&) {
    if (loop.live) {
      loop.coding_module->DecodeNextFrame(kLiveDecodeWaitMs);
    } else {
      loop.coding_module->Decode(kDecodeWaitMs);
    }
    return true;
  });
}

}  // namespace

std::shared_ptr<VideoCodingModule> VideoEngineImpl::GetCodingModule(uint32_t uid, bool create,
                                                                    int32_t stream_type,
                                                                    int32_t codec_class) {
  bool added = false;
  bool stream_changed = false;
  std::shared_ptr<VideoCodingModule> coding_module;
  {
    const auto participant = participants_.AddParticipant(uid, &added);
    participant->last_activity_ms = TickTime::NowMs();
    coding_module = participant->decoding.coding_module;
    if (stream_type >= 0) {
      stream_changed = coding_module && participant->stream_type != stream_type;
      participant->stream_type = stream_type;
    }
  }
  if (added) {
    unpacker_->StartReceiving();
    sending_module_->SetEncoderMode(1);
    sync_.ConfigureSync(uid);
  }
  if (stream_changed) {
    trace_.Info("video stream type (%d) changed, reset decoder, uid %u", stream_type, uid);
    coding_module->ResetDecoder();
  }
  return coding_module || !create ? coding_module : CreateDecoding(uid, codec_class);
}

std::shared_ptr<VideoCodingModule> VideoEngineImpl::CreateDecoding(uint32_t uid,
                                                                   int32_t codec_class) {
  UserDecoding decoding;
  decoding.coding_module = VideoCodingModule::Create(static_cast<int32_t>(uid));
  if (!decoding.coding_module) trace_.Error("%s: VCM::Create error", kSetUpName);
  if (!decoding.coding_module || !SetUpCodingModule(decoding.coding_module.get()) ||
      (!CustomCodecModeFlag && !StartOwnReceiving(&decoding))) {
    decoding.RequestStop();
    decoding.Stop();
    trace_.Error("%s: failed to video decode module uid %u",
                 "orvan::media::VideoEngine::GetCodingModule", uid);
    return nullptr;
  }

  const std::shared_ptr<VideoCodingModule> coding_module = decoding.coding_module;
  std::shared_ptr<VideoCodingModule> faster;  // another thread's, with a packet of the same user
  {
    const auto participant = participants_.AddParticipant(uid);
    faster = participant->decoding.coding_module;
    if (!faster) {
      participant->decoding = std::exchange(decoding, {});
      participant->rotation = -1;
      if (codec_class >= 0) participant->codec_class = codec_class;
    }
  }
  if (faster) {
    decoding.RequestStop();
    decoding.Stop();
    return faster;
  }
  last_decoder_creation_ms_ = TickTime::NowMs();
  // The unpacker may know the user longer than this module.
  if (const auto manager = unpacker_->GetUserBackChannel(uid)) {
    coding_module->SetPendingDecoderSetting(manager);
  }
  unpacker_->StartReceiving();
  return coding_module;
}

bool VideoEngineImpl::SetUpCodingModule(VideoCodingModule* coding_module) {
  const auto succeeds = [&](const char* operation, int32_t result) {
    if (result != 0) trace_.Error("%s: VCM::%s failure", kSetUpName, operation);
    return result == 0;
  };
  const auto tries = [&](const char* operation, int32_t result) {
    if (result != 0) trace_.Warning("%s: VCM::%s failure", kSetUpName, operation);
  };
  if (!succeeds("InitializeReceiver", coding_module->InitializeReceiver()) ||
      !succeeds("SetVideoProtection", coding_module->SetVideoProtection(kProtectionKind, true)) ||
      !succeeds("RegisterReceiveCallback", coding_module->RegisterReceiveCallback(this))) {
    return false;
  }
  tries("RegisterFrameTypeCallback", coding_module->RegisterFrameTypeCallback(this));
  tries("RegisterReceiveStatisticsCallback",
        coding_module->RegisterReceiveStatisticsCallback(this));
  tries("RegisterDecoderTimingCallback", coding_module->RegisterDecoderTimingCallback(this));
  tries("SetRenderDelay", coding_module->SetRenderDelay(kRenderDelayMs));

  for (const VideoCodecType type : {kVideoCodecVP8, kVideoCodecH264}) {
    VideoCodec codec;
    if (VideoCodingModule::GetCodecByType(type, &codec) != 0) return false;
    coding_module->RegisterReceiveCodec(&codec, cores_, false);
  }
  coding_module->RegisterCodecObserver(this);
  coding_module->RegisterEncodedDataObserver(nullptr);
  return true;
}

// In the standard mode a user has an unpacker and a decode thread of its own.
bool VideoEngineImpl::StartOwnReceiving(UserDecoding* decoding) {
  VideoCodingModule& coding_module = *decoding->coding_module;
  const bool live = ProfileApplicationMode() == kLiveApplication;
  coding_module.SetReceiverRobustnessMode(0, 0);
  const int32_t on_stage_ms = live ? kLiveReceiverDelayMs : kReceiverDelayMs;
  const int32_t audience_ms = AudienceDelayMs();
  coding_module.SetMinReceiverDelay(audience_ms > 0 ? audience_ms : on_stage_ms);

  decoding->unpacker = std::make_shared<ViEUnpacker>(engine_id_);
  decoding->unpacker->SetDataCallback(this);
  decoding->unpacker->RegisterVideoRotation(
      static_cast<uint8_t>(ProfileInt("cvoID", kDefaultRotationExtension)));
  // The user may change the codec in mid-call.
  for (const VideoCodecType type : {kVideoCodecVP8, kVideoCodecH264}) {
    VideoCodec codec;
    VideoCodingModule::GetCodecByType(type, &codec);
    decoding->unpacker->SetReceivePayload(codec);
  }
  decoding->unpacker->StartReceiving();

  const auto loop =
      std::make_shared<DecodeLoop>(DecodeLoop{decoding_, decoding->coding_module, live});
  decoding->thread =
      ThreadWrapper::Create(DecodeOnce, loop, kHighestPriority, "VideoDecodingThread");
  if (!decoding->thread) {
    trace_.Error("%s: could not create video decode thread", kSetUpName);
    return false;
  }
  uint32_t thread_id = 0;
  if (!decoding->thread->Start(thread_id)) {
    trace_.Error("%s: could not start video decode thread", kSetUpName);
    return false;
  }
  return true;
}

int32_t VideoEngineImpl::OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                                          const ReceivedRtpHeader& header, int32_t) {
  constexpr char kName[] = "orvan::media::VideoEngine::OnReceivePayload";
  std::shared_ptr<VideoCodingModule> coding_module;
  {
    const auto participant = participants_.GetParticipant(uid);
    if (!participant) {
      trace_.Error("%s: failed to get participant for uid %u OnReceivePayload", kName, uid);
      return -1;
    }
    coding_module = participant->decoding.coding_module;
  }
  if (!coding_module) {
    trace_.Error("%s: failed to get video conding module for uid %u OnReceivePayload", kName, uid);
    return -1;
  }
  if (!CustomCodecModeFlag) SetRemoteRotation(uid, header.header.videoRotation);
  return coding_module->IncomingPacket(payload, header);
}

void VideoEngineImpl::OnBackChannelCreated(uint32_t uid,
                                           const std::shared_ptr<BcManager>& manager) {
  std::shared_ptr<VideoCodingModule> coding_module;
  if (const auto participant = participants_.GetParticipant(uid)) {
    coding_module = participant->decoding.coding_module;
  }
  if (coding_module) coding_module->SetPendingDecoderSetting(manager);
}

void VideoEngineImpl::OnBackChannelManager(uint32_t uid,
                                           const std::shared_ptr<BcManager>& manager) {
  if (manager) {
    // The user may have asked before there was a back channel.
    if (const auto participant = participants_.GetParticipant(uid)) {
      manager->SetLowStreamRequest(participant->low_stream_request);
    }
    sending_module_->AddStream(uid, manager);
  } else {
    sending_module_->RemoveStream(uid);
  }
}

int32_t VideoEngineImpl::RequestKeyFrame(uint32_t uid) { return requestRemoteKeyFrame(uid); }

void VideoEngineImpl::OnFrameDecoded(uint32_t uid, bool succeeded, int32_t decode_ms) {
  receiver_counts_.OnDecoded(uid, succeeded, decode_ms);
}

bool VideoEngineImpl::ShowToHost(uint32_t uid, I420VideoFrame& frame) {
  return VideoFrameObserverObject().Call(true, [&](VideoFrameObserver& observer) {
    VideoFrameInfo info = DescribeFrame(frame, participants_.GetRotation(uid));
    return observer.OnRenderVideoFrame(uid, &info);
  });
}

int32_t VideoEngineImpl::FrameToRender(uint32_t uid, I420VideoFrame& frame) {
  if (!ShowToHost(uid, frame)) return -1;
  const int32_t width = frame.Width();
  const int32_t height = frame.Height();
  trace_.Stream("%s(timestamp:%u)", "orvan::media::VideoEngine::FrameToRender", frame.Timestamp());
  receiver_counts_.OnPicture(uid);
  bool first_frame = false;
  if (const auto participant = participants_.GetParticipant(uid)) {
    first_frame = !std::exchange(participant->first_frame_decoded, true);
  }
  if (first_frame) {
    transport_.Tell(
        [&](HostVideoTransport& host) { host.OnFirstFrameDecoded(uid, width, height); });
  }
  VideoStatsCountDecoderOutput(uid);

  frame.SetRenderQueueTimeMs(TickTime::NowMs());  // until it is drawn counts as its delay
  std::vector<uint32_t> csrcs = unpacker_->CopyCsrcs();
  if (csrcs.empty()) csrcs.push_back(unpacker_->RemoteSsrc());
  remote_frames_.DeliverFrame(frame, static_cast<int32_t>(uid), csrcs);
  return 0;
}

}  // namespace OrvanRTC
