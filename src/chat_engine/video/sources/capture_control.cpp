// What the host says of his sources (cameras, the screen, a window), and what he is told of them.
#include <algorithm>
#include <utility>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "engine_profile/engine_profile.h"

namespace OrvanRTC {
namespace {

#define VIDEO_ENGINE "orvan::media::VideoEngine::"

constexpr char kStart[] = VIDEO_ENGINE "startCapture";

// One that is named again may be gone.
bool CanBeShared(intptr_t window) {
  const std::unique_ptr<WindowCapturer> capturer = WindowCapturer::CreateWithDefaultOptions();
  return capturer && capturer->SelectWindow(window);
}

}  // namespace

SourceWish VideoEngineImpl::Wished() const {
  std::lock_guard<std::mutex> guard(source_lock_);
  return wish_;
}

bool VideoEngineImpl::isCapturing() {
  std::lock_guard<std::mutex> guard(source_lock_);
  return wish_.IsSeen();
}

// The host's answer where nothing can start.
std::optional<int32_t> VideoEngineImpl::RefuseStart() {
  if (!CheckInit("startCapture") || ending_) return -1;
  if (!ProfileBool("receiveMode", false)) return {};
  trace_.Info("%s: Receive Only Mode, capture turned off.", kStart);
  PostEvent(kCaptureInAudienceEvent);
  return 0;
}

int32_t VideoEngineImpl::startCapture(const CaptureRequest* wanted) {
  if (const std::optional<int32_t> answer = RefuseStart()) return *answer;
  if (isCapturing()) PostEvent(kCapturesAlreadyEvent);
  const PictureSource chosen = Wished().chosen, found = FindCamera(chosen);
  return ChangeWish([&](SourceWish& wish) {
    if (wish.state != SourceWish::kOn && wish.chosen == chosen) wish.chosen = found;
    wish.Start(wanted);
  });
}

int32_t VideoEngineImpl::stopCapture() {
  if (!CheckInit("stopCapture")) return -1;
  if (!isCapturing()) {
    PostEvent(kNotCapturingEvent);
    trace_.Warning("%s: VideoEngine haven't startCapture", VIDEO_ENGINE "stopCapture");
  }
  return ChangeWish(&SourceWish::Stop);
}

void VideoEngineImpl::TellOfSwitch(bool enable) {
  trace_.Info("%s: enable=%d", VIDEO_ENGINE "EnableLocalVideoCapture", enable);
  PostEvent(enable ? kCaptureSwitchedOnEvent : kCaptureSwitchedOffEvent);
}

int32_t VideoEngineImpl::EnableLocalVideoCapture(bool enable) {
  TellOfSwitch(enable);
  if (enable) return startCapture(nullptr);
  stopLocalRender();
  return stopCapture();
}

// Whoever joins the audience gives the camera away, and has the same one again on the stage. A
// share ends.
void VideoEngineImpl::setReceiveOnly(bool enable) {
  if (enable && isCapturing()) {
    TellOfSwitch(false);
    stopLocalRender();
  }
  if (!enable && Wished().state == SourceWish::kAwaitsStage) TellOfSwitch(true);
  ChangeWish(enable ? &SourceWish::JoinAudience : &SourceWish::EnterStage);
}

int32_t VideoEngineImpl::setCaptureDevice(int32_t index) {
  trace_.Info("%s: index=%d", VIDEO_ENGINE "setCaptureDevice", index);
  return ChooseSource({.device = index, .camera_id = IdAt(index)});
}

int32_t VideoEngineImpl::setCaptureDeviceById(const char* id) {
  if (!id) return setCaptureDevice(0);
  return ChooseSource({.device = PlaceOf(id), .camera_id = id, .is_named = true});
}

int32_t VideoEngineImpl::ChooseSource(const PictureSource& source) {
  if (source.IsCamera() && (source.device < 0 || source.camera_id.empty())) {
    trace_.Error("%s: there is no device %d '%s'", VIDEO_ENGINE "setCaptureDevice", source.device,
                 source.camera_id.c_str());
    return -1;
  }
  return ChangeWish([&](SourceWish& wish) { wish.Choose(source); });
}

int32_t VideoEngineImpl::setScreenCaptureWindow(int32_t window) {
  std::lock_guard<std::mutex> guard(source_lock_);
  wish_.window = window;
  return 0;
}

int32_t VideoEngineImpl::startScreenCapture(bool is_window) {
  if (const std::optional<int32_t> answer = RefuseStart()) return *answer;
  const int32_t device = is_window ? kWindowDevice : kScreenDevice;
  if (is_window && !CanBeShared(Wished().window)) {
    setScreenCaptureWindow(0);
    return RefuseSource(device);
  }
  return ChangeWish([=](SourceWish& wish) { wish.Share(device); });
}

int32_t VideoEngineImpl::stopScreenCapture() {
  SourceWish wish = Wished();
  wish.EndShare();
  if (isCapturing() && !wish.IsSeen()) stopLocalRender();  // nothing follows in the preview
  return ChangeWish(&SourceWish::EndShare);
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
  const SourceWish wish = Wished();
  text = (wish.state == SourceWish::kOn ? wish.chosen : FindCamera(wish.chosen)).camera_id;
  return text.c_str();
}

std::string VideoEngineImpl::IdAt(int32_t place) {
  char name[kCaptureNameLength] = "", id[kCaptureUniqueIdLength] = "";
  return getCaptureDeviceName(place, name, sizeof(name), id, sizeof(id)) == 0 ? id : "";
}

int32_t VideoEngineImpl::PlaceOf(const std::string& id) {
  const int32_t count = inputs_.NumberOfCaptureDevices();
  for (int32_t place = 0; place < count; ++place) {
    if (!id.empty() && IdAt(place) == id) return place;
  }
  return -1;
}

// Another camera stands in for one that is gone only where the host chose a place, and starts the
// source himself: who pulls out a camera must not be filmed by the next.
PictureSource VideoEngineImpl::FindCamera(PictureSource chosen) {
  if (!chosen.IsCamera()) return chosen;
  const int32_t place = PlaceOf(chosen.camera_id);
  if (place >= 0) {
    chosen.device = place;
  } else if (!chosen.is_named) {
    chosen.camera_id = IdAt(chosen.device);
  }
  return chosen;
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

}  // namespace OrvanRTC
