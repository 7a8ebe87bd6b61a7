// From creation to the end: what the engine consists of, and in which order it comes and goes.
#include <cstring>

#include "chat_engine/audio/che_video_sync.h"
#include "chat_engine/engine_parts.h"
#include "chat_engine/video/engine/video_engine_impl.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/vbfec/reports.h"
#include "system_wrappers/cpu_info.h"

namespace OrvanRTC {
namespace {

constexpr char kInit[] = "orvan::media::VideoEngine::init";
constexpr char kTerminate[] = "orvan::media::VideoEngine::terminate";
constexpr int32_t kNackAndFec = 6;  // kind of protection
constexpr int32_t kControlType = 1;
constexpr uint32_t kMinReceiveBps = 100000;

// What packets meet until the host gives a transport: everything is taken.
class SilentTransport final : public HostVideoTransport {
 public:
  int32_t SendVideoPacket(const VideoPacketInfo*) override { return 0; }
  int32_t SendVideoMessage(uint32_t, const uint8_t*, uint32_t) override { return 0; }
};
// The constructor puts this into transport_, so a packet sent before the host sets its own
// transport gets 0 back, and SendPacket counts it as sent.
SilentTransport silent_transport;

constexpr Tracer kTrace(kModuleVideoEngine, kVideoEngineId);

// A value that means nothing must not cost the call its pictures.
int32_t ReadCodecIndex() {
  constexpr int32_t kDefault = 1;
  const int32_t index = ProfileInt("videoCodecIndex", kDefault);
  // The number goes to GetCodec in RegisterFirstCodec, and a failure there ends the engine for
  // good. So a 5 in the profile is traced and becomes 1, H.264.
  if (index == 0 || index == 1) return index;
  kTrace.Error("%s: no videoCodecIndex %d in the profile, only 0 and 1", kInit, index);
  return kDefault;
}

int32_t ReadFrameRate() {
  constexpr int32_t kDefault = 15;
  const int32_t rate = ProfileInt("maxVideoFrameRate", kDefault);
  if (rate >= 1 && rate <= kMostFrameRate) return rate;
  kTrace.Error("%s: maxVideoFrameRate %d in the profile, only 1 to %d", kInit, rate,
               kMostFrameRate);
  // Too much is cut to the limit, too little falls back to the default: 60 gives 30, but 0 gives
  // 15 and not 1. StartModules relies on this range when it casts the rate to uint8_t.
  return rate < 1 ? kDefault : kMostFrameRate;
}

int32_t ReadMaxBitrate() {
  const int32_t bits_per_second = ProfileInt("maxBitRateSupported", -1);
  // Two kinds of value pass: below 1 there is no limit, and init skips UseMaxBitrate; from 10000
  // on it is a limit in bit/s. What lies between, such as 500, is traced and becomes -1, no limit.
  if (bits_per_second < 1 || bits_per_second >= kLeastMaxBitrate) return bits_per_second;
  kTrace.Error("%s: maxBitRateSupported %d in the profile, only bit/s from %d", kInit,
               bits_per_second, kLeastMaxBitrate);
  return -1;
}

// What belongs to the process outlives each engine.
void ForgetFormerEngine() {
  // These objects are shared by the whole process, so settings of an earlier call would hold for
  // this one. It runs in the constructor, before the host can set anything through the new engine.
  ParticipantManager::Instance().SetLayoutType(0);
  BcManager& own = *BcManager::GetInstance();
  own.Reset();
  own.SetMaxVideoBitrate(0);
  own.SetFecLevel(0);
  own.SetFecMode(0);
  BcManager::SetDualStreamMode(false);
}

// Peers can cause these lines, which would otherwise appear on the host's standard output.
void TraceTransportText(const char* text) {
  // The precision ends the text at its first line break: "abc\ndef" gives 3 and so "abc"; without
  // a break strcspn gives the full length. The text is an argument and not the format, so a
  // percent sign in it does no harm.
  Trace::Add(kTraceDebug, kModuleVideoEngine, kVideoEngineId, "%.*s",
             static_cast<int>(strcspn(text, "\n")), text);
}

}  // namespace

// Null when there is no memory for the object itself, so the caller has to check. No constructor
// has run then, and audio_sync has not been released.
VideoEngineControl* CreateVideoEngine(HostEventHandler* context, ChEVideoSync* audio_sync) {
  return new (std::nothrow) VideoEngineImpl(context, audio_sync);
}

// Members are made in the order in which the class declares them, whatever this list says:
// process_thread_ before packer_, unpacker_ and renderers_ before video_delay_, and these before
// decoders_. Moving a declaration can hand a member a pointer that is not set yet.
VideoEngineImpl::VideoEngineImpl(HostEventHandler* event_handler, ChEVideoSync* audio_sync)
    : cores_(static_cast<int32_t>(CpuInfo::NumberOfCores())),
      audio_sync_(audio_sync),
      sending_module_(VideoCodingModule::Create(kVideoEngineId)),
      processing_(VideoProcessingModule::Create(kVideoEngineId), VideoProcessingModule::Destroy),
      process_thread_(ProcessThread::Create("VideoProcessThread"), ProcessThread::Destroy),
      packer_(std::make_unique<ViEPacker>(kVideoEngineId, process_thread_.get(), sending_module_)),
      unpacker_(std::make_shared<ViEUnpacker>(kVideoEngineId)),
      video_delay_(kVideoEngineId, audio_sync, unpacker_.get(), &renderers_),
      decoders_(kVideoEngineId, cores_,
                {unpacker_.get(), &renderers_, &video_delay_, &receiver_counts_, &transport_}),
      sync_(&video_delay_, audio_sync),
      device_monitor_(VideoDeviceMonitor::Create(&inputs_, this)) {
  FecSetTextSink(TraceTransportText);
  event_handler_.Set(event_handler);
  transport_.Set(&silent_transport);
  ParticipantManager::Instance().SetVideoEngineAlive(true);
  ForgetFormerEngine();
  // From here on others can reach the engine, so this comes after the members and the process-wide
  // settings are ready. A picture that arrives before init ends at the first test in DeliverFrame.
  local_frames_->SetEngine(this);
  RenderEventReceiver().Set(this);
  SetPushedPictureReceiver(this);
}

int32_t VideoEngineImpl::init() {
  if (inited_) {
    trace_.Warning("VideoEngine::Init() VideoEngine have already init");
    return 0;
  }
  // Modules are registered and owned once; an engine that was ended, or failed to start, is over.
  if (std::exchange(init_tried_, true)) return -1;

  trace_.Info(ProfileCustomRotation() ? "%s: custom rotation" : "%s: no custom rotation", kInit);
  CustomCodecModeFlag = !ProfileBool("standardVP8", false);
  trace_.Info("Orvan Engine video codec set to %s mode",
              CustomCodecModeFlag ? "custom" : "standard");
  codec_index_ = ReadCodecIndex();
  trace_.Info("Orvan Engine video codec index %d", codec_index_.load());
  VideoStreamType = ProfileInt("videoStreamType", 0);
  trace_.Info("Orvan Engine video stream type = %d", VideoStreamType.load());
  if (!StartModules()) return -1;
  // Now DeliverFrame lets pictures in and terminate has something to end. After a failed start it
  // stays false, and the terminate in the destructor returns at once.
  inited_ = true;

  max_bitrate_supported_ = ReadMaxBitrate();
  if (max_bitrate_supported_ > 0) UseMaxBitrate();
  // RegisterFirstCodec took the codec as GetCodec filled it in; this call brings in the size that
  // is to be sent.
  setCodec(codec_index_, sent_format_.Size().width, sent_format_.Size().height);
  local_mirror_ = ProfileBool("localVideoMirroring", true);
  remote_mirror_ = ProfileBool("remoteVideoMirroring", false);
  // Last, so that packets are accepted only when codec, limit and mirroring are set.
  receiving_.Set(this);
  trace_.ApiCall("%s", kInit);
  return 0;
}

// Stops at the first failure and leaves in place what was made so far. As init cannot be tried
// again, the destructor clears that away.
bool VideoEngineImpl::StartModules() {
  const auto fail = [this](const char* format) {
    Trace::Add(kTraceError, kModuleVideoEngine, kVideoEngineId, "%s%s", kInit, format);
    return false;
  };
  if (sending_module_->InitializeSender() != 0) return fail(" VCM::InitializeSender failure");
  processing_->EnableTemporalDecimation(true);
  processing_->EnableContentAnalysis(false);
  if (sending_module_->SetVideoProtection(kNackAndFec, true) != 0) {
    return fail(": VCM::SetVideoProtection failure");
  }

  bitrate_controller_ = BitrateController::Create(Clock::SystemClock(), false);
  receive_rate_estimator_ = RemoteBitrateEstimatorFactory::Create(
      &receive_rate_observer_, Clock::SystemClock(), kControlType, kMinReceiveBps);
  RtpRtcpConfig configuration;
  configuration.id = kVideoEngineId;
  // The transport and the pacer belong to packer_, the receive statistics come from unpacker_.
  // That is why the destructor ends rtp_rtcp_ before these two.
  configuration.outgoing_transport = packer_.get();
  configuration.bandwidth_observer = bitrate_controller_->CreateRtcpBandwidthObserver();
  configuration.receive_statistics = unpacker_->GetReceiveStatistics();
  configuration.remote_bitrate_estimator = receive_rate_estimator_.get();
  configuration.paced_sender = packer_->pacer();
  rtp_rtcp_ = RtpRtcp::CreateRtpRtcp(std::move(configuration));
  rtp_rtcp_->SetREMBStatus(false);
  PrepareRtpForMode();
  // Closes a circle: rtp_rtcp_ is built with packer_ as its transport, and packer_ needs
  // rtp_rtcp_, so it gets it only now.
  if (!packer_->Init(rtp_rtcp_.get(), bitrate_controller_.get())) return false;
  sending_module_->RegisterEncodedDataObserver(nullptr);

  if (!RegisterFirstCodec()) return false;
  packer_->SetPacketSink(this);
  unpacker_->SetDataCallback(&decoders_);
  unpacker_->SetBackChannelObserver(this);
  unpacker_->SetRtpRtcpModule(rtp_rtcp_.get());

  capture_frame_rate_ = target_frame_rate_ = ReadFrameRate();
  if (processing_->SetTargetResolution(static_cast<uint32_t>(sent_format_.Size().width),
                                       static_cast<uint32_t>(sent_format_.Size().height),
                                       static_cast<uint8_t>(capture_frame_rate_.load())) != 0) {
    return fail(" :Could not set VPM target dimensions");
  }
  // This joins the way out: encoded data comes back to SendData, goes on to packer_, and returns
  // as packets to SendPacket, for which the sink was set above.
  if (sending_module_->RegisterTransportCallback(this) != 0) {
    return fail(": VCM::RegisterTransportCallback failure");
  }
  if (sending_module_->RegisterQMCallback(this) != 0) {
    return fail(": VCM::RegisterQMCallback failure");
  }
  if (process_thread_->RegisterModule(&sync_) != 0) {
    return fail(": VSM::RegisterModule(vsm) failure");
  }
  process_thread_->RegisterModule(&picture_requests_);
  // A failure here is only traced and init goes on. It is also the last step, so no later failure
  // can leave the thread running.
  if (process_thread_->Start() != 0) {
    trace_.Warning("%s: ModuleProcessThread::Start failure", kInit);
  }
  return true;
}

bool VideoEngineImpl::RegisterFirstCodec() {
  VideoCodec codec;
  // Only an unknown index makes this fail; the results of the registrations below are not looked
  // at.
  if (VideoCodingModule::GetCodec(codec_index_, &codec) != 0) return false;
  sending_module_->RegisterSendCodec(&codec, cores_, packer_->MaxPayloadLength());
  packer_->RegisterSendPayload(codec, true);
  unpacker_->SetReceivePayload(codec);
  return true;
}

int32_t VideoEngineImpl::terminate() {
  if (!inited_) {
    trace_.Warning("%s: VideoEngine haven't init", kTerminate);
    return 0;
  }
  // The order matters: first no more packets are accepted, which waits for those still inside,
  // then sending stops, then drawing, then capture, and the process thread comes last.
  ending_ = true;
  receiving_.Set(nullptr);
  local_send_ = false;
  stopLocalRender();
  stopRemoteRender();
  // A host that is in a renderer just now may have started again what was stopped, and still uses
  // this engine.
  for (const auto& renderer : renderers_.RemoveAll()) {
    decoders_.Frames().DeregisterFrameCallback(renderer.get());
  }
  AwaitHostRenderers();
  stopCapture();
  process_thread_->DeRegisterModule(&sync_);
  process_thread_->DeRegisterModule(&picture_requests_);
  if (process_thread_->Stop() != 0) {
    trace_.Warning("%s: failed to stop module process thread", kTerminate);
  }
  sending_module_->RegisterQMCallback(nullptr);
  // Until here pictures still pass the first test in DeliverFrame; local_send_ is what keeps them
  // from the encoder.
  inited_ = false;
  trace_.ApiCall("%s", kTerminate);
  return 0;
}

// First nobody comes in any more, then those go who use others.
VideoEngineImpl::~VideoEngineImpl() {
  // Pushed pictures enter from outside the engine, so this way is shut before anything they use is
  // taken apart.
  RemovePushedPictureReceiver(this);
  terminate();
  // Done here as well because terminate returns early when the engine is not running. Nobody may
  // be receiving when the decoders close.
  receiving_.Set(nullptr);
  decoders_.Close();
  // The observer is held by shared_ptr and may outlive the engine, so it has to forget the
  // pointer.
  local_frames_->SetEngine(nullptr);
  RenderEventReceiver().Remove(this);
  unpacker_->SetDataCallback(nullptr);
  unpacker_->SetBackChannelObserver(nullptr);
  ParticipantManager::Instance().SetVideoEngineAlive(false);
  device_monitor_.reset();
  sending_module_->RegisterTransportCallback(nullptr);
  sending_module_->RegisterCodecObserver(nullptr);
  packer_->SetPacketSink(nullptr);
  unpacker_->SetRtpRtcpModule(nullptr);
  packer_->Disconnect();
  // Users go before what they use: rtp_rtcp_ was built with parts of packer_ and unpacker_, and
  // every link between them is cut above.
  rtp_rtcp_.reset();
  packer_.reset();
  unpacker_.reset();
  // The constructor adds no count of its own, so this gives back the one that came with the
  // pointer.
  if (audio_sync_) audio_sync_->Release();
}

bool VideoEngineImpl::CheckInit(const char* operation) const {
  if (inited_) return true;
  trace_.Error("orvan::media::VideoEngine::%s: VideoEngine haven't init", operation);
  return false;
}

void VideoEngineImpl::PostEvent(int32_t code) {
  event_handler_.Tell([&](HostEventHandler& handler) { handler.OnEvent(code); });
}

}  // namespace OrvanRTC
