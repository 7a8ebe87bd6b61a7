// The host's smaller wishes: transport, codecs to choose from, switches and rotation.
#include <algorithm>
#include <cstdio>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kCameraKind = 3;
constexpr int32_t kMostFecLevel = 10;

constexpr char kName[] = "orvan::media::VideoEngine::";

}  // namespace

int32_t VideoEngineImpl::setHostVideoTransport(HostVideoTransport* transport) {
  // A null transport has the same effect as clearHostVideoTransport.
  transport_.Set(transport);
  return 0;
}

int32_t VideoEngineImpl::clearHostVideoTransport() {
  transport_.Set(nullptr);
  return 0;
}

int32_t VideoEngineImpl::numOfCodecs() {
  // The -1 before init makes a loop up to this count do nothing.
  return CheckInit("numOfCodecs") ? VideoCodingModule::CodecCount() : -1;
}

int32_t VideoEngineImpl::getCodecInfo(int32_t index, char* text, int32_t size) {
  if (!CheckInit("getCodecInfo") || !text || size < 1) return -1;
  VideoCodec codec;
  if (VideoCodingModule::GetCodec(index, &codec) != 0) {
    trace_.ApiCall("%sgetCodecInfo: Could not get codec for index: %u", kName,
                   static_cast<uint32_t>(index));
    return -1;
  }
  // The size includes the closing zero, and a longer name is cut without an error: with size 3,
  // "VP8" arrives as "VP".
  snprintf(text, static_cast<size_t>(size), "%s", codec.payload_name);
  return 0;
}

int32_t VideoEngineImpl::numOfCodecSizes() {
  return CheckInit("numOfCodecSizes") ? VideoCodingModule::ResolutionProfileCount() : -1;
}

int32_t VideoEngineImpl::getCodecSizeInfo(int32_t index, char* text, int32_t size) {
  if (!CheckInit("getCodecSizeInfo") || !text || size < 1) return -1;
  // Read only after GetResolutionProfile has succeeded, hence no initial values.
  int32_t width, height;
  if (VideoCodingModule::GetResolutionProfile(index, &width, &height) != 0) {
    trace_.ApiCall("%sgetCodecSizeInfo: Could not get codec size for index: %u", kName,
                   static_cast<uint32_t>(index));
    return -1;
  }
  // Writes for example "640*480", which needs a size of 8.
  snprintf(text, static_cast<size_t>(size), "%d*%d", width, height);
  return 0;
}

// Answers 0 rather than -1 before init.
int32_t VideoEngineImpl::getSendTargetBitRate() {
  if (!CheckInit("getSendTargetBitRate")) return 0;
  if (CustomCodecModeFlag) return BcManager::GetInstance()->GetTotalRate();
  const int32_t rate = MaxBitrate();
  // MaxBitrate is in bps, the result in kbps, rounded down: 850999 gives 850. Without a positive
  // maximum the start rate stands in.
  return rate > 0 ? rate / 1000 : kStandardStartKbps;
}

int32_t VideoEngineImpl::RequestEncodeKeyFrame() {
  trace_.Info("%sRequestEncodeKeyFrame", kName);
  // Has no init check, so sending_module_ must already exist. The request concerns stream 0 only.
  return sending_module_->IntraFrameRequest(0);
}

int32_t VideoEngineImpl::setChannelProfileType(int32_t type) {
  // The mode has to stay fixed once the engine runs, because the send path reads the flag for
  // every packet: ViEPacker picks its pacer by it and drops held packets whose mode no longer
  // fits.
  if (inited_) {
    trace_.Error(
        "%ssetChannelProfileType: VideoEngine inited, not supporting set channel profile after "
        "init",
        kName);
    return -1;
  }
  trace_.Info("%ssetChannelProfileType: set to %d", kName, type);
  // Type 0 selects the custom mode, every other value the standard one.
  CustomCodecModeFlag = type == 0;
  channel_profile_type_ = type;
  return 0;
}

int32_t VideoEngineImpl::setSendFecLevel(int32_t level) {
  if (!CheckInit("setSendFecLevel")) return -1;
  // Levels out of range are moved to the nearest limit, not refused: -3 becomes 0 and 25 becomes
  // 10.
  return sending_module_->SetSendFecLevel(std::clamp(level, 0, kMostFecLevel));
}

void VideoEngineImpl::setQoSLogPeriod(int32_t seconds) {
  // Half the seconds, rounded up: 5 gives 2 + 1 = 3, and 1 gives 1. Adding the remainder avoids
  // the overflow that seconds + 1 would have at the largest int. Zero and negative values give 0.
  qos_log_period_ = seconds > 0 ? seconds / 2 + seconds % 2 : 0;
}

void VideoEngineImpl::startVideoFile(const char* path) {
  // Null is tested before the first character is read; neither null nor an empty path reaches the
  // module.
  if (path && *path) sending_module_->StartYuvTestInput(path);
}

void VideoEngineImpl::stopVideoFile() { sending_module_->StopYuvTestInput(); }

int32_t VideoEngineImpl::enableLocalVideoSend(bool enable) {
  trace_.Info("%senableLocalVideoSend: enable=%d", kName, enable);
  // Stored before the event is posted, so whoever handles the event finds the new value.
  local_send_ = enable;
  PostEvent(enable ? kLocalSendOnEvent : kLocalSendOffEvent);
  return 0;
}

int32_t VideoEngineImpl::EnableLocalViewMirror(bool enable) {
  if (!inited_) {
    trace_.Error("VideoEngine::EnableLocalViewMirror() VideoEngine not init");
    return -1;
  }
  local_mirror_ = enable;
  return 0;
}

int32_t VideoEngineImpl::EnableAutoVideoResize(bool enable) {
  trace_.Info("%sEnableAutoVideoResize : enable %d", kName, enable);
  auto_resize_ = enable;
  return 0;
}

int32_t VideoEngineImpl::enableAvSync(bool enable) {
  if (!CheckInit("enableAvSync")) return -1;
  trace_.Info("%senableAvSync %d", kName, enable);
  sync_.EnableSync(enable);
  return 0;
}

int32_t VideoEngineImpl::setFecMode(int32_t mode, int32_t interval_ms) {
  if (!inited_) {
    trace_.Error("VideoEngine::setFecMode() VideoEngine not init");
    return -1;
  }
  fec_mode_ = mode;
  // The interval goes to the module only, while the mode is kept here as well.
  sending_module_->SetFecMode(mode, interval_ms);
  return 0;
}

int32_t VideoEngineImpl::setCaptureRotation(int32_t degrees) {
  trace_.Info("%ssetCaptureRotation: %d", kName, degrees);
  capture_rotation_ = degrees;
  return 0;
}

int32_t VideoEngineImpl::setLayoutType(int32_t type) {
  // The same type again returns early and spares a new choice of streams.
  if (type == participants_.GetLayoutType()) return 0;
  participants_.SetLayoutType(type);
  // Comes after the new type is stored, so that the choice is made under it.
  chooseStreams();
  return 0;
}

int32_t VideoEngineImpl::setDefaultLiveVideoDelay(int32_t delay_ms) {
  // Both limits are allowed: 200 and 10000 pass, 199 is refused. A refused value leaves the
  // earlier delay in force.
  if (delay_ms < 200 || delay_ms > 10000) {
    trace_.Error("%ssetDefaultLiveVideoDelay: invalid default live video delay: %d", kName,
                 delay_ms);
    return -1;
  }
  video_delay_.SetLiveMs(delay_ms);
  return 0;
}

// Only other systems have camera parameters.
int32_t VideoEngineImpl::getCameraParameter(const char*, std::string*) {
  trace_.Error("enter %sgetCameraParameter", kName);
  trace_.Error("should not go to there");
  return 0;
}

int32_t VideoEngineImpl::setCameraParameter(const char*, const char*) {
  trace_.Error("enter %ssetCameraParameter", kName);
  trace_.Error("should not go to there");
  return 0;
}

void VideoEngineImpl::OnVideoDeviceChange(const char* device_unique_id_utf8, int32_t state) {
  // The lambda captures by reference, so it relies on Tell running it before this method returns.
  event_handler_.Tell([&](HostEventHandler& handler) {
    handler.OnDeviceStateChanged(device_unique_id_utf8, kCameraKind, state);
  });
}

}  // namespace OrvanRTC
