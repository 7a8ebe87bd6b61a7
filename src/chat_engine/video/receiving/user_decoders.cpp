/*
 * Builds a coding module for a remote user, stores it with the participant, and carries payloads
 * into it and pictures out of it. In the custom mode whole frames come from the shared unpacker to
 * OnReceivePayload; in plain RTP an unpacker and a decode thread of the user's own do that work.
 * Decoded pictures return through FrameToRender, which asks the host first and then passes them to
 * the views. The callbacks look the participant up by uid on each call and cope with a missing
 * one.
 */
#include "chat_engine/video/receiving/user_decoders.h"

#include <utility>
#include <vector>

#include "chat_engine/video/host/receiver_counts.h"
#include "chat_engine/video/host/video_registrations.h"
#include "chat_engine/video/users/participant_manager.h"
#include "chat_engine/video/users/video_delay.h"
#include "chat_engine/video/views/render_manager.h"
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

// What a decode thread of plain RTP works with. It enters before every call of the coding module,
// whose callbacks lead here, and ends when nobody lets it in any more.
struct DecodeLoop {
  std::shared_ptr<HostObject<UserDecoders>> entrance;
  std::shared_ptr<VideoCodingModule> coding_module;
  bool live;
};

// The thread repeats this as long as it answers true. Call answers false once Close has emptied
// the entrance, and that ends the thread. Decoding runs inside Call, so the callbacks it triggers
// still find the UserDecoders object, and Close may have to wait for a decoding in progress.
bool DecodeOnce(void* object) {
  const DecodeLoop& loop = *static_cast<DecodeLoop*>(object);
  return loop.entrance->Call(false, [&](UserDecoders&) {
    if (loop.live) {
      loop.coding_module->DecodeNextFrame(kLiveDecodeWaitMs);
    } else {
      loop.coding_module->Decode(kDecodeWaitMs);
    }
    return true;
  });
}

}  // namespace

UserDecoders::UserDecoders(int32_t engine_id, int32_t cores, const Neighbours& neighbours)
    : trace_(kModuleVideoEngine, engine_id),
      engine_id_(engine_id),
      cores_(cores),
      to_(neighbours),
      frames_(-1, engine_id) {
  entrance_->Set(this);
}

std::shared_ptr<VideoCodingModule> UserDecoders::Create(uint32_t uid, int32_t codec_class) {
  UserDecoding decoding;
  decoding.coding_module = VideoCodingModule::Create(static_cast<int32_t>(uid));
  if (!decoding.coding_module) trace_.Error("%s: VCM::Create error", kSetUpName);
  // The order matters: the module is tested before SetUp dereferences it, and a decode thread
  // starts only after SetUp has succeeded. No participant holds the parts yet, so a failure must
  // stop them here.
  if (!decoding.coding_module || !SetUp(decoding.coding_module.get()) ||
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
    const auto participant = ParticipantManager::Instance().AddParticipant(uid);
    faster = participant->decoding.coding_module;
    // The first module stored wins. A rotation of -1 equals none of the angles 0, 90, 180 and 270,
    // so the next SetRotation reaches the renderers even for 0 degrees. A negative codec_class
    // leaves the participant's former value alone.
    if (!faster) {
      participant->decoding = std::exchange(decoding, {});
      participant->rotation = -1;
      if (codec_class >= 0) participant->codec_class = codec_class;
    }
  }
  // The loser stops its own module and thread after letting the participant go, and its caller
  // gets the winner's module.
  if (faster) {
    decoding.RequestStop();
    decoding.Stop();
    return faster;
  }
  last_creation_ms_ = TickTime::NowMs();
  // The unpacker may know the user longer than this module.
  if (const auto manager = to_.unpacker->GetUserBackChannel(uid)) {
    // The module is stored before the manager is looked up, while the unpacker enters the manager
    // in its table before it calls OnBackChannelCreated. So whichever comes second finds the
    // other; if they overlap, the same manager may be set twice.
    coding_module->SetPendingDecoderSetting(manager);
  }
  to_.unpacker->StartReceiving();
  return coding_module;
}

bool UserDecoders::SetUp(VideoCodingModule* coding_module) {
  const auto succeeds = [&](const char* operation, int32_t result) {
    if (result != 0) trace_.Error("%s: VCM::%s failure", kSetUpName, operation);
    return result == 0;
  };
  const auto tries = [&](const char* operation, int32_t result) {
    if (result != 0) trace_.Warning("%s: VCM::%s failure", kSetUpName, operation);
  };
  // The chain stops at the first failure, so no callback is registered on a receiver that could
  // not be initialised.
  if (!succeeds("InitializeReceiver", coding_module->InitializeReceiver()) ||
      !succeeds("SetVideoProtection", coding_module->SetVideoProtection(kProtectionKind, true)) ||
      !succeeds("RegisterReceiveCallback", coding_module->RegisterReceiveCallback(this))) {
    return false;
  }
  tries("RegisterFrameTypeCallback", coding_module->RegisterFrameTypeCallback(this));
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

// In plain RTP a user has an unpacker and a decode thread of its own.
bool UserDecoders::StartOwnReceiving(UserDecoding* decoding) {
  VideoCodingModule& coding_module = *decoding->coding_module;
  const bool live = ProfileApplicationMode() == kLiveApplication;
  coding_module.SetReceiverRobustnessMode(0, 0);
  const int32_t on_stage_ms = live ? kLiveReceiverDelayMs : kReceiverDelayMs;
  const int32_t audience_ms = to_.delay->AudienceMs();
  // A positive audience delay takes precedence: 0 leaves 400 ms in a live profile and 200 ms
  // otherwise, while 1000 gives 1000 ms in both.
  coding_module.SetMinReceiverDelay(audience_ms > 0 ? audience_ms : on_stage_ms);

  decoding->unpacker = std::make_shared<ViEUnpacker>(engine_id_);
  // Payloads of this unpacker reach the same OnReceivePayload as the frames of the shared one.
  // Callback, extension and codecs are set before StartReceiving, so that the first accepted
  // packet finds them in place.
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

  // The thread shares the entrance and the coding module instead of pointing to this object, so
  // both last as long as the loop does.
  const auto loop =
      std::make_shared<DecodeLoop>(DecodeLoop{entrance_, decoding->coding_module, live});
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

int32_t UserDecoders::OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                                       const ReceivedRtpHeader& header, int32_t) {
  constexpr char kName[] = "orvan::media::VideoEngine::OnReceivePayload";
  std::shared_ptr<VideoCodingModule> coding_module;
  {
    // The participant is held just long enough to copy the pointer; the copy keeps the module
    // alive during IncomingPacket even if the user is removed meanwhile.
    const auto participant = ParticipantManager::Instance().GetParticipant(uid);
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
  if (!CustomCodecModeFlag) SetRotation(uid, header.header.videoRotation);
  return coding_module->IncomingPacket(payload, header);
}

void UserDecoders::OnBackChannelCreated(uint32_t uid, const std::shared_ptr<BcManager>& manager) {
  std::shared_ptr<VideoCodingModule> coding_module;
  if (const auto participant = ParticipantManager::Instance().GetParticipant(uid)) {
    coding_module = participant->decoding.coding_module;
  }
  if (coding_module) coding_module->SetPendingDecoderSetting(manager);
}

int32_t UserDecoders::RequestKeyFrame(uint32_t uid) {
  // In plain RTP the shared unpacker has no users, so it traces an error and answers -2.
  return to_.unpacker->RequestRemoteKeyFrame(uid);
}

void UserDecoders::OnFrameDecoded(uint32_t uid, bool succeeded, int32_t decode_ms) {
  to_.counts->OnDecoded(uid, succeeded, decode_ms);
  if (!succeeded) return;
  if (const auto participant = ParticipantManager::Instance().GetParticipant(uid)) {
    participant->decoded_ms = TickTime::NowMs();
  }
}

void UserDecoders::SetRotation(uint32_t uid, uint8_t quarter_turns) {
  // Higher bits are masked off: 5 becomes 1 and gives 90 degrees, 7 becomes 3 and gives 270.
  const int32_t degrees = (quarter_turns & 3) * 90;
  if (const auto participant = ParticipantManager::Instance().GetParticipant(uid)) {
    // An unchanged angle stops here. Without a participant nothing is remembered, so the renderers
    // are told each time.
    if (std::exchange(participant->rotation, degrees) == degrees) return;
  }
  to_.renderers->SetStreamRotation(uid, degrees);
}

bool UserDecoders::ShowToHost(uint32_t uid, I420VideoFrame& frame) {
  // The answer is true when no observer is set, so pictures are shown unless an observer declines
  // them.
  return VideoFrameObserverObject().Call(true, [&](VideoFrameObserver& observer) {
    VideoFrameInfo info = DescribeFrame(frame, ParticipantManager::Instance().GetRotation(uid));
    return observer.OnRenderVideoFrame(uid, &info);
  });
}

int32_t UserDecoders::FrameToRender(uint32_t uid, I420VideoFrame& frame) {
  // The host is asked first: a picture it declines is not counted, does not use up the first-frame
  // notice and does not reach the views.
  if (!ShowToHost(uid, frame)) return -1;
  const int32_t width = frame.Width();
  const int32_t height = frame.Height();
  trace_.Stream("%s(timestamp:%u)", "orvan::media::VideoEngine::FrameToRender", frame.Timestamp());
  to_.counts->OnPicture(uid);
  bool first_frame = false;
  if (const auto participant = ParticipantManager::Instance().GetParticipant(uid)) {
    first_frame = !std::exchange(participant->first_frame_decoded, true);
  }
  if (first_frame) {
    to_.transport->Tell(
        [&](HostVideoTransport& host) { host.OnFirstFrameDecoded(uid, width, height); });
  }
  VideoStatsCountDecoderOutput(uid);

  frame.SetRenderQueueTimeMs(TickTime::NowMs());  // until it is drawn counts as its delay
  std::vector<uint32_t> csrcs = to_.unpacker->CopyCsrcs();
  if (csrcs.empty()) csrcs.push_back(to_.unpacker->RemoteSsrc());
  // Uids above 2147483647 turn negative here, 4294967295 into -1, so the views must register with
  // the same conversion.
  frames_.DeliverFrame(frame, static_cast<int32_t>(uid), csrcs);
  return 0;
}

}  // namespace OrvanRTC
