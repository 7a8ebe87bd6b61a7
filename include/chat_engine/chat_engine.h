// What a host program needs of libchat_engine.so: the exports, the engine object and the trace
// service. Operations answer 0, or a negative code on failure, unless said otherwise.
#ifndef CHAT_ENGINE_CHAT_ENGINE_H_
#define CHAT_ENGINE_CHAT_ENGINE_H_

#include <cstdint>

#include "chat_engine/audio_facade.h"
#include "chat_engine/video_engine.h"
#include "chat_engine/video_renderer.h"

#define CHAT_ENGINE_EXPORT __attribute__((visibility("default")))

namespace OrvanRTC {

// Figures of the process, written by running calls; words 0 to 12 are reserved.
struct ChatEngineStats {
  int32_t reserved[13];
  int32_t render_capture_balance;  // plus 200
  int32_t echo_delay_offset_ms;
  int32_t echo_return_loss_db;
  int32_t echo_return_loss_enhancement_db;
  int32_t poor_echo_delays;
  int32_t echo_delay_quality;
  int32_t capture_level;  // 0 to 127 (full scale), anew every 6 s
  int32_t howling_state;
  int32_t half_capture_callbacks;
  int32_t half_playout_callbacks;
  int32_t silent_frames;
  int32_t audio_route;
  int32_t magic_id;
  int32_t recorded_blocks;
  int32_t playout_requests;
  int32_t sent_frames;
  int32_t sent_packets;  // counts on while muted
  int32_t received_packets;
  int32_t capture_time_ms;  // spent in the capture callback
  int32_t playout_time_ms;  // spent in the playout callback
};
static_assert(sizeof(ChatEngineStats) == 132);

// A text that belongs to the host until it calls Release.
class ParameterResult {
 public:
  virtual bool IsEmpty() const = 0;
  virtual const char* CString() const = 0;
  virtual const char* Text() const = 0;  // the same as CString
  virtual int32_t Length() const = 0;    // bytes, without the terminator
  virtual void Release() = 0;

 protected:
  ~ParameterResult() = default;
};

// One engine. A call needs InitAudio, the audio facade's setTransport, and StartCall, which may
// come again after StopCall. Pictures need EnableVideo, the video engine's setHostVideoTransport,
// and startCapture; each user who shall be seen needs a window (userManagerPendingView, then
// userManagerBindUserView), while a VideoFrameObserver gets everybody's pictures without one. Two
// engines with pictures take two processes. Users have ids of the host's choice above 0, the same
// for voice and pictures.
// Terminate, EnableVideo and destroyChatEngine must not run beside other operations.
class ChatEngine {
 public:
  virtual ~ChatEngine() = default;
  virtual int32_t InitAudio(HostEventHandler* context) = 0;
  virtual int32_t EnableVideo() = 0;  // once in an engine's life, after InitAudio
  // What GetAudioFacade and GetVideoEngine have answered is gone afterwards.
  virtual int32_t Terminate() = 0;
  virtual int32_t StartCall() = 0;
  virtual int32_t StopCall() = 0;  // ends the voice; the camera goes on until stopCapture
  virtual bool IsInCall() = 0;
  // Many settings at once, as in {"audioEngine": {"muteStatus": true}}; parameters.md lists them.
  virtual int32_t setParameters(const char* json) = 0;
  // json names what is wanted, as in {"audioEngine": ["codecs", "recordingDevices"]}. length: room
  // in the buffer, then what the answer needs with its terminator; an answer that has no room is
  // not written.
  virtual int32_t getParameters(const char* json, char* buffer, int32_t* length) = 0;
  virtual AudioFacade* GetAudioFacade() = 0;  // null before InitAudio
  virtual VideoEngine* GetVideoEngine() = 0;  // null before EnableVideo
  virtual int32_t GetStatistics(ChatEngineStats* stats) = 0;
  // Keys such as "che.audio.mute_me": parameters.md, beside this header, lists them with their
  // values. -22 for an unknown key or a bad value, -19 without a video engine: the trace says more.
  // "che.audio.start_file_as_playout" answers the file's length in ms, and
  // "che.universal.specific.mode" always -22, although it is applied.
  virtual int32_t setBoolParameter(const char* key, bool value) = 0;
  virtual int32_t setIntParameter(const char* key, int32_t value) = 0;
  virtual int32_t setInt64Parameter(const char* key, int64_t value) = 0;
  virtual int32_t setStringParameter(const char* key, const char* value) = 0;
  virtual int32_t setObjectParameter(const char* key, const char* json) = 0;
  // *result must be null or an earlier result, which is reused.
  virtual int32_t getParameter(const char* key, const char* argument, ParameterResult** result) = 0;
  virtual int32_t SetChannelProfileType(int32_t type) = 0;  // always -1: the profile chooses
};

class HostTraceReceiver {
 public:
  virtual void Print(int32_t level, const char* text, int32_t length) = 0;

 protected:
  ~HostTraceReceiver() = default;
};

// Switches the process's trace on and off; works without an engine. The filter has a bit for each
// level: 1 information, 2 warnings, 4 errors, 8 fatal errors, 16 calls, 4096 details. A healthy
// start writes some errors, too.
class TraceService {
 public:
  virtual void Release() = 0;  // no line is delivered afterwards
  virtual bool StartTrace(HostTraceReceiver* receiver, uint32_t filter) = 0;
  // max_size: bytes after which a new file is begun; 0 for no limit. Without a receiver the lines
  // also go to standard error.
  virtual bool StartTraceToFile(const char* path, int32_t max_size, uint32_t filter) = 0;
  virtual int32_t StopTrace() = 0;  // the same, also while an engine lives; not from within Print
  virtual int32_t SetTraceFile(const char* path, int32_t max_size) = 0;
  virtual int32_t SetTraceCallback(HostTraceReceiver* receiver) = 0;
  virtual void SetTraceFilter(uint32_t filter) = 0;
  virtual void AddTraceText(int32_t level, int32_t module, int32_t id, const char* text) = 0;
  virtual int32_t Flush() = 0;

 protected:
  ~TraceService() = default;
};

}  // namespace OrvanRTC

extern "C" {
// The profile is a JSON text, such as {"audioEngine": {"applicationMode": 1, "codec": "OPUS"}}. It
// holds for the whole process: the one given last replaces it for every engine. Null is the default
// profile, and so is a text that does not parse or has no "audioEngine", of which InitAudio tells
// in the trace. Its keys are in parameters.md. Answers null when out of memory.
CHAT_ENGINE_EXPORT OrvanRTC::ChatEngine* createChatEngine(const char* profile, void* reserved);
CHAT_ENGINE_EXPORT void destroyChatEngine(OrvanRTC::ChatEngine* engine);
// What a device (manufacturer/product) needs in the profile, or null.
CHAT_ENGINE_EXPORT const char* findChatEngineProfile(const char* device);
CHAT_ENGINE_EXPORT const char* getChatEngineVersion();
CHAT_ENGINE_EXPORT const char* getChatEngineVersionEx(int32_t* build);
CHAT_ENGINE_EXPORT const char* getChatEngineSourceVersion();
CHAT_ENGINE_EXPORT OrvanRTC::TraceService* createTraceService();

// Process-wide registrations; null removes one.
CHAT_ENGINE_EXPORT int32_t registerAudioFrameObserver(OrvanRTC::AudioFrameObserver* observer);
CHAT_ENGINE_EXPORT int32_t registerVideoFrameObserver(OrvanRTC::VideoFrameObserver* observer);
CHAT_ENGINE_EXPORT void registerVideoPreProcessor(OrvanRTC::VideoPreProcessorCallback callback,
                                                  void* context);
CHAT_ENGINE_EXPORT int32_t registerVideoRenderFactory(OrvanRTC::VideoRenderFactory* factory);
CHAT_ENGINE_EXPORT void registerVideoSource(OrvanRTC::ExternalVideoSource* source);

// Which user is drawn in which window; uid 0 is the local one. userManagerPendingView announces a
// window, then userManagerBindUserView binds it: one that was not announced for this user stays as
// it is. Who is drawn already moves there with the next startRemoteRender or restartLocalRender.
// render_mode is that of VideoEngine::setRenderMode.
CHAT_ENGINE_EXPORT int32_t userManagerPendingView(int32_t reserved, void* window, uint32_t uid);
CHAT_ENGINE_EXPORT int32_t userManagerBindUserView(uint32_t uid, void* window, int32_t render_mode,
                                                   int32_t reserved);
CHAT_ENGINE_EXPORT int32_t userManagerClearUserViews(int32_t reserved);
}

// PCM of the host's own at 8000, 16000, 22050, 32000, 44100 or 48000 Hz; count is for each channel,
// volume in tenths. It is kept, and not mixed into a call.
CHAT_ENGINE_EXPORT int32_t pcmCallback(const int16_t* samples, int32_t count,
                                       int32_t sample_rate_hz, int32_t channels, int32_t volume);

#endif  // CHAT_ENGINE_CHAT_ENGINE_H_
