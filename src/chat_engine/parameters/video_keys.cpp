// The video keys.
#include "chat_engine/parameters/key_tables.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);

using Video = VideoEngineControl*;

constexpr VideoKey<bool> kBoolKeys[] = {
    {"che.video.local.capture",
     [](Video video, bool value) { return video->EnableLocalVideoCapture(value); }},
    {"che.video.stop_screen_capture",
     [](Video video, bool) {
       video->stopScreenCapture();
       return 0;
     }},
    {"che.video.local.render",
     [](Video video, bool value) {
       video->enableLocalVideoRender(value);
       return 0;
     }},
    {"che.video.peer.stop_all_renders",
     [](Video video, bool value) { return value ? video->stopRemoteRender() : 0; }},
    {"che.video.local.send",
     [](Video video, bool value) {
       video->enableLocalVideoSend(value);
       return 0;
     }},
    {"che.video.stopVideoFile",
     [](Video video, bool) {
       video->stopVideoFile();
       return 0;
     }},
    {"che.video.enableLocalViewMirror",
     [](Video video, bool value) {
       video->EnableLocalViewMirror(value);
       return 0;
     }},
    {"che.video.enableAutoVideoResize",
     [](Video video, bool value) {
       video->EnableAutoVideoResize(value);
       return 0;
     }},
};

constexpr VideoKey<int32_t> kIntKeys[] = {
    {"che.video.local.camera_index",
     [](Video video, int32_t value) { return video->setCaptureDevice(value); }},
    {"che.video.start_screen_capture",
     [](Video video, int32_t window) {
       video->setScreenCaptureWindow(window);
       return video->startScreenCapture(window != 0);
     }},
    {"che.video.local.max_bitrate",
     [](Video video, int32_t value) { return video->setMaxVideoBitrate(value); }},
    {"che.video.capture.rotate",
     [](Video video, int32_t value) { return video->setCaptureRotation(value); }},
    {"che.video.render.rotate",
     [](Video video, int32_t value) { return video->setRenderRotation(value); }},
    {"che.video.peer.stop_render",
     [](Video video, int32_t uid) { return video->stopRemoteVideo(static_cast<uint32_t>(uid)); }},
    {"che.video.window_share.window_id",
     [](Video video, int32_t window) { return video->setScreenCaptureWindow(window); }},
    {"che.video.LogcatVideoQoS",
     [](Video video, int32_t seconds) {
       video->setQoSLogPeriod(seconds);
       return 0;
     }},
    {"che.video.set_send_fec_level",
     [](Video video, int32_t level) { return video->setSendFecLevel(level); }},
    {"che.video.fec.mode",
     [](Video video, int32_t mode) {
       video->setFecMode(mode, 1000);
       return 0;
     }},
    {"che.video.layout.type",
     [](Video video, int32_t type) {
       video->setLayoutType(type);
       return 0;
     }},
    {"che.video.live.default_min_delay",
     [](Video video, int32_t delay_ms) {
       if (delay_ms < 200 || delay_ms > 10000) return kBadValue;
       video->setDefaultLiveVideoDelay(delay_ms);
       return 0;
     }},
    {"che.video.set_screen_capture_window",
     [](Video video, int32_t value) {
       video->setCaptureDevice(value);
       return 0;
     }},
};

constexpr VideoKey<const char*> kStringKeys[] = {
    {"che.video.start_video_file",
     [](Video video, const char* path) {
       video->startVideoFile(path);
       return 0;
     }},
    {"che.video.local.camera_id",
     [](Video video, const char* id) {
       return id && *id ? video->setCaptureDeviceById(id) : kBadValue;
     }},
};

constexpr VideoKey<JsonNode&> kObjectKeys[] = {
    {"che.video.switch_view_by_uid",
     [](Video video, JsonNode& value) {
       uint32_t uid1, uid2;
       if (!value.TryGetUInt("uid1", &uid1) || !value.TryGetUInt("uid2", &uid2)) {
         return kBadValue;
       }
       return video->SwitchViewByUid(uid1, uid2);
     }},
    {"che.video.local.resolution",
     [](Video video, JsonNode& value) {
       int32_t width, height;
       if (!value.TryGetInt("width", &width) || !value.TryGetInt("height", &height)) {
         return kBadValue;
       }
       kTrace.Info("ChatEngineParameterHelper::setResolution %d * %d", width, height);
       return video->setCodecResolution(width, height);
     }},
    {"che.video.local.bitrate",
     [](Video video, JsonNode& value) {
       int32_t bit_rate, frame_rate;
       if (!value.TryGetInt("bitrate", &bit_rate) || !value.TryGetInt("frame_rate", &frame_rate)) {
         return kBadValue;
       }
       kTrace.Info("ChatEngineParameterHelper::setVideoBitrate b/f %d/%d", bit_rate, frame_rate);
       return video->setCodecRates(bit_rate, frame_rate);
     }},
    {"che.video.peer.receive",
     [](Video video, JsonNode& value) {
       bool enabled;
       uint32_t uid;
       if (!value.TryGetBool("enabled", &enabled) || !value.TryGetUInt("uid", &uid)) {
         return kBadValue;
       }
       video->EnableRemoteVideo(uid, enabled);
       return 0;
     }},
    {"che.video.render_mode",
     [](Video video, JsonNode& value) {
       uint32_t uid;
       int32_t mode;
       if (!value.TryGetUInt("uid", &uid) || !value.TryGetInt("mode", &mode)) {
         return kBadValue;
       }
       kTrace.Info("ChatEngineParameterHelper::setRenderMode for uid %u mode %d", uid, mode);
       return video->setRenderMode(uid, mode);
     }},
    {"che.video.view_orientation",
     [](Video video, JsonNode& value) {
       uint32_t uid;
       int32_t orientation;
       if (!value.TryGetUInt("uid", &uid) || !value.TryGetInt("orientation", &orientation)) {
         return kBadValue;
       }
       kTrace.Info("ChatEngineParameterHelper::setViewOrientation for uid %u orientation %d", uid,
                   orientation);
       return video->setViewOrientation(uid, orientation);
     }},
    {"che.video.fec.mode",
     [](Video video, JsonNode& value) {
       int32_t mode, interval;
       if (!value.TryGetInt("mode", &mode) || !value.TryGetInt("interval", &interval)) {
         return kBadValue;
       }
       return video->setFecMode(mode, interval);
     }},
    {"che.video.avsync",
     [](Video video, JsonNode& value) {
       bool enabled;
       if (!value.TryGetBool("enabled", &enabled)) return kBadValue;
       return video->enableAvSync(enabled);
     }},
    {"che.video.setstream",
     [](Video video, JsonNode& value) {
       uint32_t uid;
       int32_t stream;
       if (!value.TryGetUInt("uid", &uid) || !value.TryGetInt("stream", &stream)) {
         return kBadValue;
       }
       video->setRemoteVideoStream(uid, stream);
       return 0;
     }},
};

}  // namespace

std::span<const VideoKey<bool>> VideoBoolKeys() { return kBoolKeys; }
std::span<const VideoKey<int32_t>> VideoIntKeys() { return kIntKeys; }
std::span<const VideoKey<const char*>> VideoStringKeys() { return kStringKeys; }
std::span<const VideoKey<JsonNode&>> VideoObjectKeys() { return kObjectKeys; }

}  // namespace OrvanRTC
