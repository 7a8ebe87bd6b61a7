// What the host wishes to be seen, as a plain value: each operation makes the next wish out of the
// present one. source_runner.cpp makes it true.
#ifndef CHAT_ENGINE_VIDEO_SOURCES_SOURCE_WISH_H_
#define CHAT_ENGINE_VIDEO_SOURCES_SOURCE_WISH_H_

#include <chat_engine/video_engine.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace OrvanRTC {

// Devices as the host counts them; smaller numbers are places in the list of cameras.
constexpr int32_t kEngineFedDevice = 1024;  // black pictures
constexpr int32_t kScreenDevice = 2048;
constexpr int32_t kWindowDevice = 2049;

struct PictureSource {
  int32_t device = 0;
  std::string camera_id = {};
  bool is_named = false;  // by the camera's id, so that no other one may stand in
  intptr_t window = 0;
  bool films = true;                           // false: the host pushes pictures in its place
  std::optional<CaptureRequest> request = {};  // none: what the sent size and rate ask for

  bool IsShare() const { return device == kScreenDevice || device == kWindowDevice; }
  bool IsCamera() const { return device != kEngineFedDevice && !IsShare(); }
};

// Cameras are known by their ids, as those that come or go change the places of the others.
inline bool operator==(const PictureSource& one, const PictureSource& other) {
  if (one.films != other.films || one.IsCamera() != other.IsCamera()) return false;
  if (one.IsCamera()) return one.camera_id == other.camera_id;
  return one.device == other.device && (one.device != kWindowDevice || one.window == other.window);
}

struct SourceWish {
  enum State { kOff, kOn, kAwaitsStage };  // the last: it was on as the user joined the audience

  PictureSource chosen;
  State state = kOff;                        // of the chosen source
  std::optional<PictureSource> share;        // covers the chosen source until it ends
  intptr_t window = 0;                       // that device 2049 is from its next start on
  std::shared_ptr<const SourceWish> former;  // to go back to when a new source is refused

  bool IsSeen() const { return share || state == kOn; }
  std::optional<PictureSource> Seen() const {
    return share || state != kOn ? share : std::optional(chosen);
  }

  // The chosen source, also below a share.
  void Start(const CaptureRequest* request) {
    chosen.films = true;
    if (state == kOn) return;
    state = kOn;
    chosen.window = window;
    chosen.request = request ? std::optional(*request) : std::nullopt;
  }

  void Stop() {
    EndShare();
    state = kOff;
  }

  // If anything is seen, it changes at once.
  void Choose(const PictureSource& source) {
    if (share && source.IsShare()) return Share(source.device);
    KeepFormer();
    if (share) state = kOn;
    share.reset();
    const std::string last_camera = chosen.camera_id;  // of which the host may still ask
    chosen = source;
    chosen.window = window;
    if (!source.IsCamera()) chosen.camera_id = last_camera;
  }

  void Share(int32_t device) {
    KeepFormer();
    share = PictureSource{.device = device, .window = window};
  }

  // Also a screen or a window that was chosen as the device.
  void EndShare() {
    former.reset();
    if (share) window = 0;
    share.reset();
    if (chosen.IsShare()) state = kOff;
  }

  // The host pushes pictures. A camera comes back when he starts it again.
  void Push() {
    if (state == kOn && !share) chosen.films = chosen.IsShare();
  }

  void JoinAudience() {
    EndShare();
    state = state == kOn ? kAwaitsStage : kOff;
  }

  void EnterStage() {
    if (state == kAwaitsStage) state = kOn;
  }

  // What shall be seen can't be. Whatever only came back is off then.
  void Refuse() {
    if (former) {
      *this = SourceWish(*former);
    } else if (share) {
      share.reset();
    } else {
      state = kOff;
    }
  }

 private:
  void KeepFormer() {
    if (IsSeen() && !former) former = std::make_shared<const SourceWish>(*this);
  }
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_SOURCES_SOURCE_WISH_H_
