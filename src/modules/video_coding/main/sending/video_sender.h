// The sending half of the module: pictures queue up, are encoded on a thread of their own and leave
// as frames.
#ifndef MODULES_VIDEO_CODING_MAIN_SENDING_VIDEO_SENDER_H_
#define MODULES_VIDEO_CODING_MAIN_SENDING_VIDEO_SENDER_H_

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/host_object.h"
#include "modules/video_coding/main/rates/media_optimization.h"
#include "modules/video_coding/main/sending/codec_database.h"
#include "modules/video_coding/main/sending/generic_encoder.h"
#include "modules/video_coding/main/sending/picture_queue.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {

// Each public operation is the module's of the same name. What only changes the encoder is noted in
// order and done by "VideoEncodeThread" before its next picture; what replaces the encoder ends
// that thread first, and is refused on it and when it does not end within 2 s.
class VideoSender final : public std::enable_shared_from_this<VideoSender>, private CodecObserver {
 public:
  VideoSender(int32_t id, const Clock* clock);

  // Ends the encode thread. One that does not end in time keeps this object alive and reaches no
  // callback any more.
  void Close();

  int32_t InitializeSender();
  int32_t RegisterSendCodec(const VideoCodec* settings, int32_t cores, uint32_t max_payload_size);
  int32_t RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                  bool internal_source);
  bool OnEncodeThread() const;
  VideoCodecType SendCodecType() const;
  int32_t SendCodec(VideoCodec* settings) const;

  int32_t AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                        const CodecSpecificInfo* info);
  int32_t IntraFrameRequest(int32_t stream_index);

  int32_t SetRates(uint32_t bps, uint32_t frame_rate);
  int32_t SetTargetBitrate(int32_t frame_rate);
  int32_t SetMaxBitrate(int32_t bps);
  int32_t SetSendFecLevel(int32_t level);
  int32_t SetFecMode(int32_t mode, int32_t interval_ms);
  int32_t SetChannelParameters(uint32_t target_bps, uint8_t fraction_lost, uint32_t round_trip_ms);
  int32_t SetVideoProtection(int32_t kind, bool enable);
  int32_t SetSenderNackMode(int32_t mode);
  int32_t SetSenderFecMode(bool enable);
  int32_t EnableFrameDropper(bool enable);
  void SuspendBelowMinBitrate();
  void DisableSuspendBelowMinBitrate() { media_optimization_.DisableSuspendBelowMinBitrate(); }
  bool VideoSuspended() const { return media_optimization_.IsVideoSuspended(); }

  int32_t Bitrate(uint32_t* bps);
  int32_t FrameRate(uint32_t* frame_rate);
  int32_t SentFrameCount(VCMFrameCount* count) const;
  int32_t EncoderStatistics(VideoEncoderStatistics* statistics);
  int32_t EncoderConfigParameters(uint8_t* buffer, int32_t size);

  int32_t RegisterTransportCallback(VCMPacketizationCallback* callback);
  int32_t RegisterQMCallback(VCMQMSettingsCallback* callback);
  int32_t RegisterProtectionCallback(VCMProtectionCallback* callback);
  void RegisterCodecObserver(CodecObserver* observer) { codec_observer_.Set(observer); }
  void RegisterEncodedDataObserver(EncodedDataObserver* observer);

  // Remembered for every later encoder.
  void AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager);
  void RemoveStream(uint32_t uid);
  void ClearStreams();
  void SetEncoderMode(int32_t mode);

  int32_t StartDebugRecording(const char* path);
  int32_t StopDebugRecording();
  void StartYuvTestInput(const char* path);
  void StopYuvTestInput();

  int32_t TimeUntilNextProcess() const;
  int32_t Process();

 private:
  using Operation = std::function<void(VCMGenericEncoder& encoder)>;

  // CodecObserver, between the encoder and the engine's object, which may change meanwhile.
  void OnSendBitrate(int32_t kbps) override;
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override;
  void OnTestInputRestart() override;

  // 0, or -7 without an encoder.
  int32_t Note(Operation operation);
  void NoteLocked(Operation operation);

  static bool RunEncodeThread(void* object);
  bool EncodeNext();
  void Encode(const QueuedPicture& picture);
  void PutBackTypes();
  void RecordForDebugging(const I420VideoFrame& frame);

  // Under the registration lock, like what follows. The encoder is the caller's afterwards, with
  // all noted operations done.
  bool StopEncodeThread();
  bool StartEncodeThread();
  void SetUpEncoder(VCMGenericEncoder* encoder);  // a new one, with what was set before
  void PublishEncoder();                          // tells the other threads what the database has

  const Tracer trace_;
  const Clock* const clock_;
  MediaOptimization media_optimization_;
  VCMEncodedFrameCallback encoded_frame_callback_;
  HostObject<CodecObserver> codec_observer_;
  HostObject<VCMGenericEncoder> counters_;  // the encoder, for questions from any thread
  std::atomic<int32_t> encode_errors_{0};
  std::atomic<int64_t> last_process_ms_;

  // Held while the encode thread is ended, and never taken on it. It guards the thread object and,
  // while there is no thread, the database with its encoder.
  std::mutex registration_lock_;
  std::unique_ptr<ThreadWrapper> thread_;
  VCMCodecDatabase codec_database_;
  std::atomic<uint32_t> encode_thread_id_{0};
  std::vector<FrameType> encoded_types_;  // of the encode thread

  std::mutex debug_lock_;
  std::unique_ptr<FILE, int (*)(FILE*)> debug_file_{nullptr, fclose};

  mutable std::mutex lock_;  // of all that follows; taken for moments only
  std::condition_variable work_;
  std::condition_variable thread_ended_;
  PictureQueue pictures_;
  std::vector<Operation> operations_;
  bool ending_ = false;
  bool ended_ = false;
  bool has_encoder_ = false;
  VideoCodec send_codec_;  // counts while there is an encoder
  std::vector<FrameType> next_frame_types_{kVideoFrameDelta};
  std::map<uint32_t, std::shared_ptr<BcManager>> streams_;
  std::vector<std::string> films_;  // in the camera's place: the first one that can be read
  int32_t max_bps_ = 0;             // 0: none
  int32_t fec_level_ = -1;          // -1: none
  struct FecMode {
    int32_t mode, interval_ms;
  };
  std::optional<FecMode> fec_mode_;
  bool periodic_key_frames_ = false;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_SENDING_VIDEO_SENDER_H_
