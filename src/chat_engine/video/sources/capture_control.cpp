// Starts, stops and changes the local source: cameras, the screen, a window.
#include <algorithm>
#include <cstring>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "common/numbers.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kNoCameraResult = -1501;
constexpr int32_t kEngineFedDevice = 1024;
constexpr int32_t kScreenDevice = 2048;
constexpr int32_t kWindowDevice = 2049;

bool IsShare(int32_t device) { return device == kScreenDevice || device == kWindowDevice; }

constexpr int32_t kLongestSide = 1280;  // of a share, as it is sent

PictureSize InFours(PictureSize size) {
  return {std::max(size.width & ~3, 4), std::max(size.height & ~3, 4)};
}

PictureSize FitShare(PictureSize size) {
  int32_t& longer = size.width < size.height ? size.height : size.width;
  int32_t& shorter = size.width < size.height ? size.width : size.height;
  if (longer > kLongestSide) {
    shorter = FloatToInt32(static_cast<float>(shorter) / static_cast<float>(longer) * kLongestSide);
    longer = kLongestSide;
  }
  return InFours(size);
}

// The same picture where it has to be smaller.
PictureSize FitInto(const PictureSize& limit, const PictureSize& size) {
  return InFours({std::min({size.width, limit.width, size.width * limit.height / size.height}),
                  std::min({size.height, limit.height, size.height * limit.width / size.width})});
}

int32_t ShareBitrate(PictureSize size) { return size.width * size.height / 230400 * 300000; }

// What a camera is asked for when pictures of this size are sent.
PictureSize CameraSize(int32_t width, int32_t height) {
  if (width > 1280 || height > 720) return {1920, 1080};
  return width > 640 || height > 480 ? PictureSize{1280, 720} : PictureSize{640, 480};
}

// Of one size, after which somebody has probably stopped dragging the window's edge.
constexpr int32_t kSettledPictures = 5;

#define VIDEO_ENGINE "orvan::media::VideoEngine::"

}  // namespace

int32_t VideoEngineImpl::startCapture(const CaptureRequest* wanted) { return Start(wanted, false); }

int32_t VideoEngineImpl::Start(const CaptureRequest* wanted, bool same_camera) {
  constexpr char kName[] = VIDEO_ENGINE "startCapture";
  const bool host_pushes = ExternalSourceRotation().has_value();
  if (host_pushes) {
    trace_.Error("[MYDEBUG]: external video source is used. Do not call %s", kName);
  } else {
    trace_.Error("[MYDEBUG]: external video source is not used");
  }
  const bool local_enabled = participants_.AddParticipant(0)->enabled;
  trace_.Info("%s: device? %d init? %d local enabled? %d capturing? %d rendering? %d", kName,
              capture_device_index_.load(), inited_.load(), local_enabled, isCapturing(),
              local_rendering_.load());
  if (!CheckInit("startCapture") || ending_) return -1;
  if (ProfileBool("receiveMode", false)) {
    trace_.Info("%s: Receive Only Mode, capture turned off.", kName);
    PostEvent(kCaptureInAudienceEvent);
    return 0;
  }
  if (!source_state_.BeginStart()) {
    PostEvent(kCapturesAlreadyEvent);
    return 0;
  }
  int32_t capture_id = -1;
  int32_t result = CreateSource(same_camera, &capture_id);
  if (result == 0) {
    capture_id_ = capture_id;
    if (!host_pushes || IsShare(capture_device_index_)) result = StartSource(capture_id, wanted);
  }
  if (result != 0) {
    DestroySource();
    const bool again = source_state_.EndStart(false) == SourceState::Next::kStartAnew;
    return again ? startCapture(nullptr) : result;
  }
  trace_.Info("%s: startCapture success", kName);
  PrepareStreams();
  RequestEncodeKeyFrame();
  sending_module_->RegisterCodecObserver(this);
  unpacker_->ResetAllBackChannels();
  restartLocalRender();
  const SourceState::Next next = source_state_.EndStart(true);
  if (next == SourceState::Next::kNothing) return 0;
  stopLocalRender();
  result = stopCapture();
  return next == SourceState::Next::kStartAnew ? startCapture(nullptr) : result;
}

int32_t VideoEngineImpl::CreateSource(bool same_camera, int32_t* capture_id) {
  constexpr char kName[] = VIDEO_ENGINE "startCapture";
  int32_t device = capture_device_index_;
  const auto check = [&](int32_t result, const char* operation) {
    if (result == 0) return 0;
    PostEvent(kSourceNotCreatedEvent);
    trace_.Error("%s: %s (%d) failed", kName, operation, device);
    return -1;
  };
  if (device == kEngineFedDevice) {
    return check(inputs_.CreateExternalCaptureDevice(capture_id), "CreateCaptureDevice");
  }
  if (device == kScreenDevice) {
    return check(inputs_.CreateScreenCaptureDevice(capture_id), "CreateScreenCaptureDevice");
  }
  if (device == kWindowDevice) {
    return check(inputs_.CreateWindowCaptureDevice(capture_id, shared_window_),
                 "CreateWindowCaptureDevice");
  }
  if (inputs_.NumberOfCaptureDevices() < 1) {
    PostEvent(kNoCameraEvent);
    trace_.Error("%s: no video capture devices found on this device", kName);
    return -1;
  }
  const WantedCamera wanted = camera_.Wanted();
  int32_t place = device;
  const std::string id = camera_.Find(wanted, same_camera, &place);
  const int32_t result =
      id.empty() ? int32_t{kCaptureDeviceNotFound} : inputs_.CreateCaptureDevice(id, capture_id);
  if (result == 0) {
    // Unless another thread has chosen meanwhile.
    capture_device_index_.compare_exchange_strong(device, place);
    camera_.SetOpened(wanted, id);
    return 0;
  }
  if (result == kNoCaptureDevicesAvailable) {
    PostEvent(kNoCameraAvailableEvent);
    return kNoCameraResult;
  }
  PostEvent(kCameraNotCreatedEvent);
  trace_.Error("%s: CreateCaptureDevice (%d : %s) failed", kName, device, id.c_str());
  return -1;
}

int32_t VideoEngineImpl::StartSource(int32_t capture_id, const CaptureRequest* wanted) {
  constexpr char kName[] = VIDEO_ENGINE "startCapture";
  const int32_t device = capture_device_index_;
  const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id);
  if (!capturer) {
    PostEvent(kStartFindsNoSourceEvent);
    trace_.Error("%s: Capture device %d doesn't exist", kName, capture_id);
    return -1;
  }
  if (capturer->RegisterFrameCallback(0, local_frames_) != 0) {
    PostEvent(kSourceNotObservedEvent);
    trace_.Error("%s: Capture device RegisterFrameCallback failed", kName);
    return -1;
  }
  if (IsShare(device)) {
    const PictureSize size = FitShare(capturer->SourceSize());
    std::lock_guard<std::mutex> guard(source_lock_);
    if (!camera_settings_) {
      camera_settings_ = {target_width_, target_height_, max_bitrate_};
      share_limit_ = {kLongestSide, kLongestSide};
    }
    share_size_ = size;
    share_pictures_ = kSettledPictures;
    UseShareSettings();
  }
  const int32_t width = target_width_;
  const int32_t height = target_height_;
  ChangeCodec({.size = PictureSize{width, height}});
  SetMaxBitrate(max_bitrate_);
  capturer->SetTargetSize(width, height);
  capturer->SetFrameRateCap(true);

  CaptureRequest request;
  if (wanted) {
    request = *wanted;
  } else {
    const PictureSize size = CameraSize(width, height);
    request.width = size.width;
    request.height = size.height;
    request.max_frame_rate = capture_frame_rate_;  // the host may want them all again
    trace_.Info("Wanted %dx%d @%d fps", request.width, request.height, request.max_frame_rate);
  }
  ReadOrientation();  // which the first picture needs
  const int32_t result = capturer->Start(request);
  if (result == 0) {
    if (!wanted && device < kEngineFedDevice) {
      capturer->AllowOtherSizes();
      // Somebody may have changed it meanwhile.
      capturer->FollowSize(CameraSize(target_width_, target_height_));
    }
    return 0;
  }
  PostEvent(kSourceNotStartedEvent);
  trace_.Error("%s: Capture device start failed", kName);
  return -1;
}

// A window or a screen that got another shape would be sent squeezed.
void VideoEngineImpl::FollowShare(PictureSize captured) {
  if (!IsShare(capture_device_index_)) return;
  const PictureSize size = FitShare(captured);
  std::lock_guard<std::mutex> guard(source_lock_);
  if (size != share_size_) share_pictures_ = 0;
  share_size_ = size;
  if (share_pictures_ == kSettledPictures || ++share_pictures_ < kSettledPictures) return;
  if (!camera_settings_) return;  // it has just ended
  UseShareSettings();
}

// Plain RTP leaves at the host's own rate, if there is one, as nobody reports how much arrives. So
// does a share for which the host has set it.
void VideoEngineImpl::UseShareSettings() {
  FitShareIntoLimit();
  const bool takes_hosts = !CustomCodecModeFlag || camera_settings_->rate_is_new;
  max_bitrate_ = takes_hosts && host_bitrate_ > 0 ? host_bitrate_ : ShareBitrate(share_size_);
}

void VideoEngineImpl::FitShareIntoLimit() {
  const PictureSize size = FitInto(share_limit_, share_size_);
  target_width_ = size.width;
  target_height_ = size.height;
  settings_are_due_ = true;
}

bool VideoEngineImpl::IsSharing() {
  std::lock_guard<std::mutex> guard(source_lock_);
  return camera_settings_.has_value();
}

void VideoEngineImpl::LimitShare(const PictureSize& limit) {
  std::lock_guard<std::mutex> guard(source_lock_);
  if (!camera_settings_ || limit == share_limit_) return;
  share_limit_ = limit;
  FitShareIntoLimit();
}

// A screen stands upright, however the camera before it was held.
void VideoEngineImpl::ReadOrientation() {
  const int32_t device = capture_device_index_;
  sends_share_ = IsShare(device);
  if (device == kEngineFedDevice) {
    if (ProfileBool("zuapp", false)) orientation_base_ = 270;
    return;
  }
  if (sends_share_) {
    orientation_base_ = 0;
    return;
  }
  int32_t degrees = orientation_base_;
  if (inputs_.GetOrientation(camera_.Wanted().id.c_str(), &degrees) == 0) {
    orientation_base_ = degrees;
  } else {
    trace_.Error("%s: GetOrientation %d failed", VIDEO_ENGINE "startCapture", device);
  }
}

// What receivers and protection start with when a source does.
void VideoEngineImpl::PrepareStreams() {
  rtp_rtcp_->SetPacedSending(false);
  if (CustomCodecModeFlag) {
    const std::shared_ptr<BcManager>& manager = BcManager::GetInstance();
    manager->Reset();
    ChooseStreamCount();
    trace_.Info("%s: %s", VIDEO_ENGINE "startCapture",
                single_stream_ ? "single stream" : "dual streams");
    manager->SetFecMode(fec_mode_);
    if (max_bitrate_supported_ > 0 && max_bitrate_ < 1) SetMaxBitrate(max_bitrate_supported_);
  } else if (max_bitrate_supported_ > 0) {
    packer_->pacer()->UpdateBitrate(max_bitrate_supported_ / 1000, 0, 0);
  }
  load_timer_ms_ = -1;
  load_state_ = 1;
}

void VideoEngineImpl::DestroySource() {
  const int32_t capture_id = capture_id_.exchange(-1);
  if (const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id)) {
    if (capturer->IsFrameCallbackRegistered(local_frames_.get())) {
      capturer->DeregisterFrameCallback(local_frames_.get());
    }
    inputs_.DestroyCaptureDevice(capture_id);
  }
}

int32_t VideoEngineImpl::stopCapture() {
  capture_in_audience_ = false;
  const int32_t result = StopSource();
  if (result == 0 && !isCapturing()) {
    EndShare();
    FollowSettings();
  }
  return result;
}

int32_t VideoEngineImpl::StopSource() {
  constexpr char kName[] = VIDEO_ENGINE "stopCapture";
  if (!CheckInit("stopCapture")) return -1;
  if (!source_state_.BeginStop()) {
    const bool is_off = !isCapturing();
    PostEvent(is_off ? kNotCapturingEvent : kStopFindsNoSourceEvent);
    trace_.Warning("%s: %s", kName,
                   is_off ? "VideoEngine haven't startCapture" : "another thread will do it");
    return 0;
  }
  const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id_);
  if (capturer && capturer->Stop() != 0) {
    PostEvent(kSourceNotStoppedEvent);
    trace_.Warning("%s: Capture device stop failed", kName);
  }
  DestroySource();
  trace_.Info("%s: stopCapture success", kName);
  rtp_rtcp_->SetPacedSending(false);
  sending_module_->ClearStreams();
  unpacker_->ResetAllBackChannels();  // for pictures that the host may push from now on
  if (source_state_.EndStop() == SourceState::Next::kStartAnew) startCapture(nullptr);
  return 0;
}

int32_t VideoEngineImpl::EnableLocalVideoCapture(bool enable) {
  trace_.Info("%s: enable=%d", VIDEO_ENGINE "EnableLocalVideoCapture", enable);
  PostEvent(enable ? kCaptureSwitchedOnEvent : kCaptureSwitchedOffEvent);
  if (enable) return startCapture(nullptr);
  stopLocalRender();
  return stopCapture();
}

int32_t VideoEngineImpl::ChangeDevice(int32_t index) {
  const bool was_capturing = isCapturing();
  if (was_capturing) stopLocalRender();
  // Before the source stops, since another thread may start the next one.
  if (!IsShare(index)) EndShare();
  capture_device_index_ = index;
  if (!was_capturing) return 0;
  StopSource();
  const int32_t result = startCapture(nullptr);
  if (result == 0) doStartLocalRender();
  return result;
}

int32_t VideoEngineImpl::setCaptureDevice(int32_t index) {
  trace_.Info("%s: index=%d", VIDEO_ENGINE "setCaptureDevice", index);
  if (index == kEngineFedDevice || IsShare(index)) return ChooseDevice(index, camera_.Wanted());
  const std::string id = camera_.IdAt(index);
  return id.empty() ? -1 : ChooseDevice(index, {id, false});
}

int32_t VideoEngineImpl::setCaptureDeviceById(const char* id) {
  const int32_t place = id ? camera_.PlaceOf(id) : 0;
  const std::string found = camera_.IdAt(place);
  return found.empty() || (id && found != id) ? -1 : ChooseDevice(place, {found, id != nullptr});
}

int32_t VideoEngineImpl::ChooseDevice(int32_t index, const WantedCamera& camera) {
  const bool was_capturing = isCapturing();
  const WantedCamera camera_before = camera_.Wanted();
  const int32_t device = capture_device_index_;
  const int32_t before = IsShare(device) ? BeforeShare().device : device;
  const bool same = CapturesCamera() && index < kEngineFedDevice ? camera.id == camera_before.id
                                                                 : index == device;
  camera_.Set(camera);
  if (same) {
    capture_device_index_ = index;
    return 0;
  }
  const int32_t result = ChangeDevice(index);
  if (result != 0 && was_capturing) {  // the former one goes on
    EndShare();
    capture_device_index_ = before;
    camera_.Set(camera_before);
    Start(nullptr, true);
  }
  return result;
}

int32_t VideoEngineImpl::getCaptureDeviceCount() { return inputs_.NumberOfCaptureDevices(); }

int32_t VideoEngineImpl::getCaptureDeviceName(int32_t index, char* name, int32_t name_size,
                                              char* id, int32_t id_size) {
  if (index < 0 || !name || !id || name_size < 1 || id_size < 1) return -1;
  return inputs_.GetDeviceName(static_cast<uint32_t>(index), name, static_cast<uint32_t>(name_size),
                               id, static_cast<uint32_t>(id_size));
}

const char* VideoEngineImpl::getCurrentCameraId() {
  static thread_local std::string text;
  int32_t place = capture_device_index_;
  text = CapturesCamera() ? camera_.Wanted().id : camera_.Find(camera_.Wanted(), false, &place);
  return text.c_str();
}

int32_t VideoEngineImpl::setScreenCaptureWindow(int32_t window) {
  shared_window_ = window;
  return 0;
}

int32_t VideoEngineImpl::startScreenCapture(bool is_window) {
  const int32_t device = is_window ? kWindowDevice : kScreenDevice;
  if (!BeforeShare().runs) {
    std::lock_guard<std::mutex> guard(source_lock_);
    before_share_ = {true, capture_device_index_, isCapturing()};
  } else if (device == capture_device_index_ && isCapturing()) {
    if (!is_window) return 0;
    const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id_);
    if (capturer && capturer->SelectWindow(shared_window_)) return 0;
    PostEvent(kSourceNotCreatedEvent);
    return -1;
  }
  const bool was_capturing = isCapturing();
  int32_t result = ChangeDevice(device);
  if (!was_capturing) result = startCapture(nullptr);
  if (result != 0) stopScreenCapture();  // back to what was sent before
  return result;
}

int32_t VideoEngineImpl::stopScreenCapture() {
  const SavedSource before = BeforeShare();
  if (!before.runs) return 0;
  const bool was_capturing = isCapturing();
  if (was_capturing) stopLocalRender();
  EndShare();
  if (was_capturing) StopSource();
  if (!before.was_capturing) {
    FollowSettings();
    return 0;
  }
  const int32_t result = Start(nullptr, true);
  if (result == 0) doStartLocalRender();
  return result;
}

VideoEngineImpl::SavedSource VideoEngineImpl::BeforeShare() {
  std::lock_guard<std::mutex> guard(source_lock_);
  return before_share_;
}

// The settings of the former source come back.
void VideoEngineImpl::EndShare() {
  std::lock_guard<std::mutex> guard(source_lock_);
  if (camera_settings_) {
    target_width_ = camera_settings_->width;
    target_height_ = camera_settings_->height;
    max_bitrate_ = camera_settings_->max_bitrate;
    camera_settings_.reset();
    settings_are_due_ = true;
  }
  if (!std::exchange(before_share_.runs, false)) return;
  capture_device_index_ = before_share_.device;
  shared_window_ = 0;
}

int32_t VideoEngineImpl::GetPreferedFrameSettings(int32_t* width, int32_t* height,
                                                  int32_t* frame_rate) {
  constexpr char kName[] = VIDEO_ENGINE "GetPreferedFrameSettings";
  trace_.DebugInfo("%s", kName);
  VideoCodec codec;
  if (sending_module_->SendCodec(&codec) != 0) {
    trace_.Error("%s: Could not get VCM send codec", kName);
    return -1;
  }
  *width = codec.width;
  *height = codec.height;
  *frame_rate = capture_frame_rate_;
  // Many cameras have no wide formats of these sizes.
  const auto is = [&](int32_t longer, int32_t shorter) {
    return std::max(*width, *height) == longer && std::min(*width, *height) == shorter;
  };
  if (prefer_capture_size_ && (is(640, 360) || is(512, 320))) {
    *width = 640;
    *height = 480;
  }
  return 0;
}

std::shared_ptr<ViEFrameProviderBase> VideoEngineImpl::LocalFrames() {
  return inputs_.Capture(capture_id_);
}

void VideoEngineImpl::SetTargetSize(int32_t width, int32_t height) {
  {
    std::lock_guard<std::mutex> guard(source_lock_);
    if (camera_settings_) return;  // a share has begun, which sets its own
    target_width_ = width;
    target_height_ = height;
  }
  const auto capturer = inputs_.Capture(capture_id_);
  if (!capturer) return;
  capturer->SetTargetSize(width, height);
  capturer->FollowSize(CameraSize(width, height));
}

void VideoEngineImpl::GetCapturedSize(int32_t* width, int32_t* height) {
  const auto capturer = inputs_.Capture(capture_id_);
  const PictureSize size = capturer ? capturer->CapturedSize() : PictureSize();
  *width = std::max(size.width, 0);
  *height = std::max(size.height, 0);
}

}  // namespace OrvanRTC
