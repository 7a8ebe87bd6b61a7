// Makes the source that runs the one that the host wishes to be seen.
#include <utility>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kNoCameraResult = -1501;

constexpr char kStart[] = "orvan::media::VideoEngine::startCapture";
constexpr char kStop[] = "orvan::media::VideoEngine::stopCapture";

// What a camera is asked for when pictures of this size are sent.
PictureSize CameraSize(PictureSize sent) {
  if (sent.width > 1280 || sent.height > 720) return {1920, 1080};
  return sent.width > 640 || sent.height > 480 ? PictureSize{1280, 720} : PictureSize{640, 480};
}

}  // namespace

// One thread at a time starts and stops sources, which takes a while. Whoever wishes something else
// meanwhile, perhaps from within a callback that the first one waits for, leaves it to that thread.
int32_t VideoEngineImpl::ChangeWish(const std::function<void(SourceWish&)>& change) {
  {
    std::lock_guard<std::mutex> guard(source_lock_);
    change(wish_);
    if (std::exchange(is_wish_followed_, true)) return 0;
  }
  int32_t result = 0;
  std::optional<PictureSource> next;
  while (TakeNextSource(&next)) {
    const int32_t refusal = ReplaceSource(next);
    if (refusal == 0) continue;
    std::lock_guard<std::mutex> guard(source_lock_);
    if (wish_.Seen() != next) continue;  // nobody wants it any more
    wish_.Refuse();
    result = refusal;
  }
  if (!films_) FollowSettings();
  return result;
}

// False: it runs already, and any thread may see to the next wish.
bool VideoEngineImpl::TakeNextSource(std::optional<PictureSource>* next) {
  // A share that ended may have left its format.
  if (!source_ && !isCapturing() && sent_format_.Begin(false, {})) settings_are_due_ = true;
  // Somebody may have joined the audience while another thread started a source.
  const bool may_show = !ending_ && !ProfileBool("receiveMode", false);
  const bool host_pushes = ExternalSourceRotation().has_value();
  std::lock_guard<std::mutex> guard(source_lock_);
  if (host_pushes && may_show) wish_.Push();
  *next = may_show ? wish_.Seen() : std::nullopt;
  if (*next != source_) return true;
  wish_.former.reset();
  is_wish_followed_ = false;
  return false;
}

// 0, or why the next source is refused. Without one the last only stops.
int32_t VideoEngineImpl::ReplaceSource(const std::optional<PictureSource>& next) {
  const bool replaces = source_ && next;
  // With another window the capturer stays, and with it what is known of the way.
  const bool is_next_window =
      replaces && source_->device == kWindowDevice && next->device == kWindowDevice;
  if (is_next_window && inputs_.Capture(capture_id_)->SelectWindow(next->window)) {
    source_ = next;
    return 0;
  }
  if (replaces) stopLocalRender();
  // A camera that was unplugged may come back: it waits until the next source runs.
  const bool waits = replaces && source_->IsCamera() && PlaceOf(source_->camera_id) < 0;
  if (source_ && !waits) StopSource();
  const int32_t refusal = next ? StartSource(*next) : 0;
  if (replaces && source_) doStartLocalRender();
  return refusal;
}

// If it is refused, all stays as it was.
int32_t VideoEngineImpl::StartSource(PictureSource source) {
  if (ExternalSourceRotation()) {
    trace_.Error("[MYDEBUG]: external video source is used. Do not call %s", kStart);
  } else {
    trace_.Error("[MYDEBUG]: external video source is not used");
  }
  const bool local_enabled = participants_.AddParticipant(0)->enabled;
  trace_.Info("%s: device? %d init? %d local enabled? %d capturing? %d rendering? %d", kStart,
              source.device, inited_.load(), local_enabled, isCapturing(), local_rendering_.load());
  int32_t capture_id = -1;
  const int32_t refusal = OpenSource(&source, &capture_id);
  if (refusal != 0) return refusal;
  const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id);
  capturer->RegisterFrameCallback(0, local_frames_);
  const int32_t last_id = capture_id_.exchange(capture_id);
  const int32_t last_device = source_device_.exchange(source.device);
  const int32_t last_orientation = orientation_base_;
  if (sent_format_.Begin(source.IsShare(), capturer->SourceSize())) settings_are_due_ = true;
  if (source.films && !Film(source, *capturer)) {
    capture_id_ = last_id;
    source_device_ = last_device;
    orientation_base_ = last_orientation;
    CloseSource(capture_id);
    return -1;
  }
  CloseSource(last_id);
  source_ = source;
  films_ = source.films;
  trace_.Info("%s: startCapture success", kStart);
  PrepareStreams();
  // H.264 knows a new scene, and codes a page finer without a key picture.
  if (codec_index_ == 0) RequestEncodeKeyFrame();
  sending_module_->RegisterCodecObserver(this);
  unpacker_->ResetAllBackChannels();
  restartLocalRender();
  return 0;
}

// 0, or why there is no such source. A camera gets its place of now.
int32_t VideoEngineImpl::OpenSource(PictureSource* source, int32_t* capture_id) {
  const int32_t device = source->device;
  if (!source->IsCamera()) {
    const int32_t result =
        device == kEngineFedDevice ? inputs_.CreateExternalCaptureDevice(capture_id)
        : device == kScreenDevice  ? inputs_.CreateScreenCaptureDevice(capture_id)
                                   : inputs_.CreateWindowCaptureDevice(capture_id, source->window);
    return result == 0 ? 0 : RefuseSource(device);
  }
  if (inputs_.NumberOfCaptureDevices() < 1) {
    PostEvent(kNoCameraEvent);
    trace_.Error("%s: no video capture devices found on this device", kStart);
    return -1;
  }
  // Only the whole id: its beginning may be another camera's.
  const int32_t place = PlaceOf(source->camera_id);
  const int32_t result = place < 0 ? int32_t{kCaptureDeviceNotFound}
                                   : inputs_.CreateCaptureDevice(source->camera_id, capture_id);
  if (result == 0) {
    source->device = place;
    return 0;
  }
  if (result == kNoCaptureDevicesAvailable) {
    PostEvent(kNoCameraAvailableEvent);
    return kNoCameraResult;
  }
  PostEvent(kCameraNotCreatedEvent);
  trace_.Error("%s: CreateCaptureDevice (%d : %s) failed", kStart, source->device,
               source->camera_id.c_str());
  return -1;
}

int32_t VideoEngineImpl::RefuseSource(int32_t device) {
  PostEvent(kSourceNotCreatedEvent);
  const char* kind = device == kScreenDevice ? "Screen" : device == kWindowDevice ? "Window" : "";
  trace_.Error("%s: Create%sCaptureDevice (%d) failed", kStart, kind, device);
  return -1;
}

bool VideoEngineImpl::Film(const PictureSource& source, ViECapturer& capturer) {
  const PictureSize size = sent_format_.Size();
  ChangeCodec({.size = size});
  UseMaxBitrate();
  capturer.SetTargetSize(size.width, size.height);
  capturer.SetFrameRateCap(true);

  ReadOrientation(source);  // which the first picture needs
  const PictureSize camera_size = CameraSize(size);
  // All pictures that the host may want again.
  const CaptureRequest request = source.request.value_or(
      CaptureRequest{camera_size.width, camera_size.height, capture_frame_rate_});
  trace_.Info("Wanted %dx%d @%d fps", request.width, request.height, request.max_frame_rate);
  if (capturer.Start(request) != 0) {
    PostEvent(kSourceNotStartedEvent);
    trace_.Error("%s: Capture device start failed", kStart);
    return false;
  }
  if (!source.request && source.IsCamera()) {
    capturer.AllowOtherSizes();
    capturer.FollowSize(CameraSize(sent_format_.Size()));  // somebody may have changed it meanwhile
  }
  return true;
}

// A screen stands upright, however the camera before it was held.
void VideoEngineImpl::ReadOrientation(const PictureSource& source) {
  int32_t degrees = orientation_base_;
  if (source.IsShare()) {
    degrees = 0;
  } else if (source.device == kEngineFedDevice) {
    if (ProfileBool("zuapp", false)) degrees = 270;
  } else if (inputs_.GetOrientation(source.camera_id.c_str(), &degrees) != 0) {
    trace_.Error("%s: GetOrientation %d failed", kStart, source.device);
  }
  orientation_base_ = degrees;
}

// What receivers and protection start with when a source does.
void VideoEngineImpl::PrepareStreams() {
  rtp_rtcp_->SetPacedSending(false);
  if (CustomCodecModeFlag) {
    const std::shared_ptr<BcManager>& manager = BcManager::GetInstance();
    manager->Reset();
    ChooseStreamCount();
    trace_.Info("%s: %s", kStart, single_stream_ ? "single stream" : "dual streams");
    manager->SetFecMode(fec_mode_);
  } else if (max_bitrate_supported_ > 0) {
    packer_->pacer()->UpdateBitrate(max_bitrate_supported_ / 1000, 0, 0);
  }
  load_timer_ms_ = -1;
  load_state_ = 1;
}

void VideoEngineImpl::SetTargetSize(PictureSize size) {
  if (!sent_format_.SetSize(size)) return;
  const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id_);
  if (!capturer) return;
  capturer->SetTargetSize(size.width, size.height);
  capturer->FollowSize(CameraSize(size));
}

void VideoEngineImpl::StopSource() {
  if (inputs_.Capture(capture_id_)->Stop() != 0) {
    PostEvent(kSourceNotStoppedEvent);
    trace_.Warning("%s: Capture device stop failed", kStop);
  }
  source_.reset();
  films_ = false;
  CloseSource(capture_id_.exchange(-1));
  trace_.Info("%s: stopCapture success", kStop);
  rtp_rtcp_->SetPacedSending(false);
  sending_module_->ClearStreams();
  unpacker_->ResetAllBackChannels();  // for pictures that the host may push from now on
}

void VideoEngineImpl::CloseSource(int32_t capture_id) {
  const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id);
  if (!capturer) return;
  capturer->DeregisterFrameCallback(local_frames_.get());
  inputs_.DestroyCaptureDevice(capture_id);
}

}  // namespace OrvanRTC
