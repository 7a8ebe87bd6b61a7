// The object behind a host's video calls. Its operations lie in the folders beside this one:
// engine/ life, sending and codec settings, receiving/ and users/ the remote users, host/ the rest.
#ifndef CHAT_ENGINE_VIDEO_ENGINE_VIDEO_ENGINE_IMPL_H_
#define CHAT_ENGINE_VIDEO_ENGINE_VIDEO_ENGINE_IMPL_H_

#include <chat_engine/audio_facade.h>
#include <chat_engine/video_engine.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "chat_engine/video/engine/video_packer.h"
#include "chat_engine/video/host/receiver_counts.h"
#include "chat_engine/video/host/sent_counts.h"
#include "chat_engine/video/host/video_registrations.h"
#include "chat_engine/video/receiving/user_decoders.h"
#include "chat_engine/video/receiving/video_unpacker.h"
#include "chat_engine/video/sources/input_manager.h"
#include "chat_engine/video/sources/local_frame_observer.h"
#include "chat_engine/video/sources/sent_format.h"
#include "chat_engine/video/sources/source_wish.h"
#include "chat_engine/video/users/participant_manager.h"
#include "chat_engine/video/users/picture_requests.h"
#include "chat_engine/video/users/receive_rate_observer.h"
#include "chat_engine/video/users/sync_module.h"
#include "chat_engine/video/users/video_delay.h"
#include "chat_engine/video/views/render_manager.h"
#include "chat_engine/video/views/stream_choice.h"
#include "chat_engine/video_engine_control.h"
#include "common/host_object.h"
#include "modules/bitrate_controller/bitrate_controller.h"
#include "modules/remote_bitrate_estimator/remote_bitrate_estimator.h"
#include "modules/rtp_rtcp/rtp_rtcp.h"
#include "modules/video_capture/monitor/video_device_monitor.h"
#include "modules/video_coding/video_coding_module.h"
#include "modules/video_processing/video_processing.h"
#include "system_wrappers/process_thread.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

constexpr int32_t kVideoEngineId = 0;        // there is one engine with video in a process
constexpr int32_t kMostFrameRate = 30;       // that leaves the pre-processing
constexpr int32_t kLeastMaxBitrate = 10000;  // bit/s; below it somebody means kbit/s

// Any thread may call any operation. No lock but codec_lock_ is held while the host or a module is
// called; members that several threads use are atomics, host objects or belong to a lock named
// beside them.
class VideoEngineImpl final : public VideoEngineControl,
                              public VCMPacketizationCallback,
                              public VCMQMSettingsCallback,
                              public CodecObserver,
                              public PushedPictureReceiver,
                              public ViEPacketSink,
                              public ViEBackChannelObserver,
                              public VideoRenderObserver,
                              public VideoDeviceChangeCallback {
 public:
  // The event handler may be null. A counted audio interface is released at the engine's end; it
  // may be null, too.
  VideoEngineImpl(HostEventHandler* event_handler, ChEVideoSync* audio_sync);
  ~VideoEngineImpl() override;

  // --- engine/: life ---
  int32_t init() override;
  int32_t terminate() override;

  // --- engine/: sending ---
  // One picture of the local source; its planes may be taken. Not before init nor after terminate.
  void DeliverFrame(I420VideoFrame& frame, std::span<const uint32_t> csrcs);
  void OnPushedPicture(I420VideoFrame& frame) override;
  // What the host's observer says to a captured picture; false: do not send it.
  bool OnCapturedFrame(I420VideoFrame& frame);
  int32_t SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                   int64_t capture_time_ms, std::span<const uint8_t> payload,
                   const FragmentationHeader* fragmentation, const RTPVideoHeader* video_header,
                   int32_t frame_number, int32_t stream) override;
  int32_t SendPacket(std::span<uint8_t> packet, int32_t frame_type, int32_t frame_number,
                     int32_t packet_count, int32_t packet_index, int32_t stream) override;
  int32_t SendMessage(uint32_t uid, std::span<const uint8_t> message) override;
  void OnBackChannelManager(uint32_t uid, const std::shared_ptr<BcManager>& manager) override;

  // --- engine/: codec settings ---
  int32_t setCodec(int32_t index) override;
  int32_t setCodec(int32_t index, int32_t width, int32_t height) override;
  int32_t setCodecResolution(int32_t width, int32_t height) override;
  int32_t setCodecRates(int32_t bit_rate, int32_t frame_rate) override;
  int32_t setMaxVideoBitrate(int32_t bits_per_second) override;
  int32_t setRemoteLowStreamRequest(uint32_t uid, int32_t value) override;
  int32_t SetVideoQMSettings(uint32_t frame_rate, uint16_t width, uint16_t height) override;
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override;
  void OnSendBitrate(int32_t kbps) override;
  void OnTestInputRestart() override;

  // --- receiving/ and users/ ---
  int32_t receiveNetPacket(uint32_t uid, const VideoPacketInfo* packet) override;
  int32_t receiveNetMessage(uint32_t uid, const uint8_t* data, uint32_t length) override;
  int32_t checkRemoteUsers() override;
  int32_t requestRemoteKeyFrame(uint32_t uid) override;
  int32_t setVideoDelay(uint32_t uid, int32_t delay_ms) override {
    return video_delay_.Set(uid, delay_ms);
  }
  int32_t stopRemoteVideo(uint32_t uid) override;
  void onCallStart() override;

  // --- views/ ---
  int32_t startRemoteRender(uint32_t uid) override;
  int32_t stopRemoteRender() override;
  int32_t stopRemoteRenderWithUid(uint32_t uid) override;
  int32_t restartLocalRender() override;
  int32_t stopLocalRender() override;
  int32_t enableLocalVideoRender(bool enable) override;
  int32_t EnableRemoteVideo(uint32_t uid, bool enable) override;
  int32_t SwitchViewByUid(uint32_t uid1, uint32_t uid2) override;
  int32_t setRenderMode(uint32_t uid, int32_t mode) override;
  int32_t setRenderRotation(int32_t degrees) override;
  int32_t setViewOrientation(uint32_t uid, int32_t orientation) override;
  int32_t setRemoteVideoStream(uint32_t uid, int32_t stream) override;
  void OnFirstFrameRendered(uint32_t stream_id, int32_t width, int32_t height) override;
  void OnFrameDelay(uint32_t stream_id, int32_t width, int32_t height, int32_t delay_ms) override;
  void OnViewSizeChanged(uint32_t uid, int32_t width, int32_t height) override;
  void OnFrameRendered(uint32_t uid, int32_t width, int32_t height) override;
  void OnIncomingFrame(uint32_t stream_id) override;

  // --- host/ ---
  int32_t setHostVideoTransport(HostVideoTransport* transport) override;
  int32_t clearHostVideoTransport() override;
  int32_t numOfCodecs() override;
  int32_t getCodecInfo(int32_t index, char* text, int32_t size) override;
  int32_t numOfCodecSizes() override;
  int32_t getCodecSizeInfo(int32_t index, char* text, int32_t size) override;
  int32_t getSendTargetBitRate() override;
  int32_t RequestEncodeKeyFrame() override;
  int32_t setChannelProfileType(int32_t type) override;
  int32_t setSendFecLevel(int32_t level) override;
  int32_t incomingSendSidePacket(const uint8_t*, uint32_t, const void*) override { return -1; }
  void setPreferCaptureSize(bool prefer) override { prefer_capture_size_ = prefer; }
  void setQoSLogPeriod(int32_t seconds) override;
  void startVideoFile(const char* path) override;
  void stopVideoFile() override;
  int32_t setVideoRotation(int32_t, int32_t) override { return 0; }
  bool isRemoteRendering() override { return renderers_.HasRemoteStreams(); }
  bool isLocalRendering() override { return local_rendering_; }
  int32_t enableLocalVideoSend(bool enable) override;
  int32_t EnableLocalViewMirror(bool enable) override;
  int32_t EnableAutoVideoResize(bool enable) override;
  int32_t enableAvSync(bool enable) override;
  int32_t setFecMode(int32_t mode, int32_t interval_ms) override;
  int32_t setCaptureRotation(int32_t degrees) override;
  int32_t setLayoutType(int32_t type) override;
  int32_t setDefaultLiveVideoDelay(int32_t delay_ms) override;
  int32_t getCameraParameter(const char* name, std::string* value) override;
  int32_t setCameraParameter(const char* name, const char* value) override;
  void OnVideoDeviceChange(const char* device_unique_id_utf8, int32_t state) override;

  // --- sources/ ---
  int32_t startCapture(const CaptureRequest* wanted) override;
  int32_t stopCapture() override;
  bool isCapturing() override;
  void setReceiveOnly(bool enable) override;
  int32_t getCaptureDeviceCount() override;
  int32_t getCaptureDeviceName(int32_t index, char* name, int32_t name_size, char* id,
                               int32_t id_size) override;
  int32_t setCaptureDeviceById(const char* id) override;
  int32_t setCaptureDevice(int32_t index) override;
  int32_t EnableLocalVideoCapture(bool enable) override;
  int32_t setScreenCaptureWindow(int32_t window) override;
  int32_t startScreenCapture(bool is_window) override;
  int32_t stopScreenCapture() override;
  const char* getCurrentCameraId() override;
  // What the capturer asks: the size and rate that the encoder takes. 0 or -1.
  int32_t GetPreferedFrameSettings(int32_t* width, int32_t* height, int32_t* frame_rate);

  // --- host/statistics.cpp ---
  void reportStatistics() override;
  int32_t setLargeGroupVideoMode(bool enable) override;
  const char* getUserVideoStatus(uint32_t uid) override;
  const char* getStatusText() override;

 private:
  // --- engine/ ---
  bool StartModules();
  bool RegisterFirstCodec();
  void PrepareRtpForMode();
  int32_t SwitchCodecMode(bool custom, int32_t index);
  // What is left out stays as it is, whatever another thread has just set.
  struct CodecChange {
    std::optional<int32_t> index = {};
    std::optional<PictureSize> size = {};
    std::optional<int32_t> frame_rate = {};
  };
  int32_t ChangeSize(std::optional<int32_t> index, const PictureSize& size);  // for the host
  int32_t ChangeCodec(const CodecChange& change);
  int32_t ChangeCodecLocked(const CodecChange& change);
  // False: refused, and what was sent before goes on. `current` is null when nothing was.
  bool ReplaceCodec(int32_t index, const VideoCodec& codec, const VideoCodec* current);
  // Before each picture, and when none follow a share: makes up for a change that was refused, and
  // gives the encoder what a share has changed or left.
  void FollowSettings();
  void SetTargetSize(PictureSize size);
  int32_t MaxBitrate() const;  // of what is sent, in bit/s; 0 or less: no limit
  int32_t UseMaxBitrate();
  void ChooseStreamCount();  // one or two, as somebody takes the low one
  bool AskFrameObserver(I420VideoFrame& frame);
  int32_t SendOrientation() const;  // in quarter turns
  void PostEvent(int32_t code);
  // Traces and answers false.
  bool CheckInit(const char* operation) const;

  // --- receiving/ and users/ ---
  // Tells all decode threads first, then waits, and removes the users everywhere.
  void RemoveUsers(std::span<const uint32_t> uids);
  void StopUsers(std::span<const uint32_t> uids);  // and what is drawn of them
  // Takes notice of the user first: with a new one the encoder begins anew, and another stream of
  // the user, if it is not -1, resets the decoder.
  std::shared_ptr<VideoCodingModule> GetCodingModule(uint32_t uid, bool create, int32_t stream_type,
                                                     int32_t codec_class);
  int32_t ReceivePacket(uint32_t uid, const VideoPacketInfo& packet);
  int32_t ReceiveMessage(uint32_t uid, std::span<const uint8_t> message);
  int32_t FollowCodec(uint32_t uid, const VideoPacketInfo& packet);  // 0: the packet is of use
  void RequestPeriodicKeyFrames(int64_t now_ms);
  std::vector<uint32_t> ListSilentUsers(int64_t now_ms);
  void TellIdleUsers(int64_t now_ms);

  // --- views/ ---
  int32_t doStartLocalRender();
  int32_t doStartRemoteRender(uint32_t uid);
  void stopInvisibleRenderers();
  void StopForgottenRenderers();
  void StopOthersIn(const void* view, uint32_t uid);
  bool doesRendererExists(uint32_t uid);
  void TellRotation(uint32_t uid);  // to what draws the user's pictures
  void switchStream(uint32_t uid, int32_t stream);
  std::optional<bool> IsGroup();  // several others are here; none: nobody could tell
  std::vector<StreamChoice::Sender> ListSenders() const;
  void chooseStreams();
  void Ask(std::span<const StreamChoice::Wish> wishes);
  void WatchWay(uint32_t uid, const VideoPacketInfo& packet, int64_t now_ms);
  void ForgetWay();  // of a call that is over
  void LeaveStreamsToRules(bool leave);

  // --- sources/ ---
  std::optional<int32_t> RefuseStart();
  int32_t RefuseSource(int32_t device);  // a screen or a window
  int32_t ChooseSource(const PictureSource& source);
  void TellOfSwitch(bool enable);
  std::string IdAt(int32_t place);         // of a camera; empty when there is none
  int32_t PlaceOf(const std::string& id);  // or -1
  PictureSource FindCamera(PictureSource chosen);
  SourceWish Wished() const;
  // Returns when the wished source runs, or leaves that to another thread. 0, or why a source was
  // refused.
  int32_t ChangeWish(const std::function<void(SourceWish&)>& change);
  // All that follows is for the thread that makes the wish true.
  bool TakeNextSource(std::optional<PictureSource>* next);
  int32_t ReplaceSource(const std::optional<PictureSource>& next);
  int32_t StartSource(PictureSource source);
  int32_t OpenSource(PictureSource* source, int32_t* capture_id);
  bool Film(const PictureSource& source, ViECapturer& capturer);
  void StopSource();
  void CloseSource(int32_t capture_id);
  void ReadOrientation(const PictureSource& source);
  void PrepareStreams();

  // --- host/ ---
  // All counts start anew. interval_ms: since the last round of housekeeping, or 0. The encoder's
  // answer.
  int32_t TakeStatistics(bool report, int32_t interval_ms);
  void LogQuality(const VideoSendStats& sent, const std::vector<VideoReceiverStats>& received);
  std::string UserStatus(uint32_t uid, int32_t Participant::*rendered_frames);

  const Tracer trace_{kModuleVideoEngine, kVideoEngineId};
  const int32_t cores_;

  // Host objects.
  HostObject<HostEventHandler> event_handler_;
  HostObject<HostVideoTransport> transport_;
  // Set while packets are accepted. Whoever receives enters through it, so that taking it away
  // waits for them.
  HostObject<VideoEngineImpl> receiving_;

  ChEVideoSync* const audio_sync_;
  ParticipantManager& participants_ = ParticipantManager::Instance();

  // Modules, in the order in which they are made. The members of the second group are set by init.
  const std::shared_ptr<VideoCodingModule> sending_module_;
  const std::unique_ptr<VideoProcessingModule, void (*)(VideoProcessingModule*)> processing_;
  const std::unique_ptr<ProcessThread, void (*)(ProcessThread*)> process_thread_;
  std::unique_ptr<ViEPacker> packer_;
  std::shared_ptr<ViEUnpacker> unpacker_;
  ViERenderManager renderers_{kVideoEngineId};
  VideoDelay video_delay_;
  UserDecoders decoders_;
  ViESyncModule sync_;
  PictureRequests picture_requests_;
  ViEInputManager inputs_{kVideoEngineId, process_thread_.get()};
  const std::shared_ptr<LocalFrameObserver<VideoEngineImpl>> local_frames_ =
      std::make_shared<LocalFrameObserver<VideoEngineImpl>>();
  std::unique_ptr<VideoDeviceMonitor> device_monitor_;

  std::unique_ptr<BitrateController> bitrate_controller_;
  ReceiveRateObserver receive_rate_observer_;
  std::unique_ptr<RemoteBitrateEstimator> receive_rate_estimator_;
  std::unique_ptr<RtpRtcp> rtp_rtcp_;

  // Life.
  std::atomic<bool> inited_{false};
  std::atomic<bool> ending_{false};
  bool init_tried_ = false;  // of the thread that starts and ends the engine
  std::atomic<bool> switching_mode_{false};

  // Codec settings.
  std::mutex codec_lock_;  // one change at a time, so that pictures have the encoder's size
  SentFormat sent_format_;
  std::atomic<bool> settings_are_due_{false};  // the encoder may not have these
  std::atomic<int32_t> codec_index_{-1};       // 0 VP8, 1 H.264
  std::atomic<bool> hardware_encoder_{false};
  std::atomic<int32_t> capture_frame_rate_{15};
  std::atomic<int32_t> target_frame_rate_{15};
  std::atomic<int32_t> max_bitrate_supported_{0};  // bit/s, 0: no limit
  std::atomic<int32_t> channel_profile_type_{0};
  std::atomic<int32_t> fec_mode_{0};
  std::atomic<bool> single_stream_{true};
  std::atomic<bool> auto_resize_{true};
  std::atomic<bool> large_group_{false};

  // Sending.
  std::mutex picture_lock_;  // one picture at a time on the way to the encode queue
  uint32_t comers_ = 0;      // whose voice was heard; guarded by it
  std::atomic<bool> local_send_{true};
  std::atomic<int32_t> view_orientation_{0};  // quarter turns, of the host's window
  std::atomic<int32_t> capture_rotation_{0};  // degrees
  std::atomic<int32_t> load_state_{1};        // 0: little can be sent
  std::atomic<int64_t> load_timer_ms_{-1};    // since when; -1: not running

  // Sources. One thread at a time makes the wish true.
  mutable std::mutex source_lock_;  // guards the next two; taken alone
  SourceWish wish_;
  bool is_wish_followed_ = false;        // there is such a thread
  std::optional<PictureSource> source_;  // that runs; of that thread
  std::atomic<int32_t> capture_id_{-1};
  std::atomic<bool> films_{false};             // not while the host pushes pictures in its place
  std::atomic<int32_t> source_device_{0};      // of the source that started last
  std::atomic<int32_t> orientation_base_{90};  // degrees, of the same
  std::atomic<bool> prefer_capture_size_{true};

  // Views.
  std::atomic<bool> remote_video_started_{false};
  std::atomic<bool> local_rendering_{false};
  std::atomic<bool> local_mirror_{true};
  std::atomic<bool> remote_mirror_{false};
  std::mutex way_lock_;  // taken alone; guards the next one
  StreamChoice stream_choice_;

  // Receiving.
  std::atomic<int64_t> last_periodic_key_frame_ms_{0};
  std::atomic<int64_t> last_housekeeping_ms_{0};

  // Statistics for the host.
  std::atomic<int32_t> qos_log_period_{0};  // reports from one log line to the next; 0: none
  std::atomic<uint32_t> qos_log_counter_{0};
  SentCounts sent_counts_;
  ReceiverCounts receiver_counts_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_ENGINE_VIDEO_ENGINE_IMPL_H_
