/*
 * Pictures are copied into a queue by AddVideoFrame, and the encode thread takes them out one by
 * one, drops or encodes them, and gives their buffers back. Settings travel a second way: each
 * becomes a function in operations_, which the same thread runs on its encoder before the next
 * picture. Calls that replace the encoder hold registration_lock_, end the thread, change the
 * database, publish the outcome and start the thread again, in that order. The fields under lock_
 * are what the threads share, so lock_ is released before an encoder is called. Questions about
 * the encoder go through counters_ and wait for neither queue.
 */
#include "modules/video_coding/main/sending/video_sender.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>

#include "common/numbers.h"
#include "common_video/pixel_formats.h"
#include "common_video/video_stats.h"
#include "modules/vbfec/decisions/send_decisions.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kProcessPeriodMs = 1000;
constexpr auto kStopTimeout = std::chrono::milliseconds(2000);
constexpr uint32_t kSmallestSuspensionWindow = 10000;  // bit/s
constexpr int64_t kOldPictureMs = 300;

constexpr char kStartName[] = "OrvanRTC::VideoCodingModuleImpl::StartEncodeThread";
constexpr char kStopName[] = "OrvanRTC::VideoCodingModuleImpl::StopEncodeThread";

// The kinds that SetVideoProtection knows. It ignores other numbers and still reports success.
enum ProtectionKind : int32_t {
  kProtectNack = 0,
  kProtectNackSender = 1,
  kProtectFec = 4,
  kProtectNackFec = 5,
  kProtectPeriodicKeyFrames = 8,
};

// As setMaxBitrate takes it: in the custom mode that of a link on which the video gets so much.
int32_t EncoderRate(int32_t bps) { return bps / (CustomCodecModeFlag ? kVideoShare : 1000); }

}  // namespace

// The id goes into the upper 16 bits of the trace id, so 2 becomes 131072. The first period of the
// timer starts now.
VideoSender::VideoSender(int32_t id, const Clock* clock)
    : trace_(kModuleVideoCoding, id << 16),
      clock_(clock),
      media_optimization_(id, clock),
      encoded_frame_callback_(&media_optimization_),
      last_process_ms_(clock->NowMs()),
      codec_database_(id) {}

// There are two ways on when the thread cannot be waited for: the call comes from the encode
// thread itself, or the thread did not end in time. Both only mark the end and cut the callbacks.
// If the thread did end, nothing is left that could call back, and the early return is enough.
void VideoSender::Close() {
  if (!OnEncodeThread()) {
    std::lock_guard registration(registration_lock_);
    if (StopEncodeThread()) return;
  }
  // The thread ends by itself after its picture.
  {
    std::lock_guard guard(lock_);
    // StopEncodeThread took its own mark back when it gave up waiting, so it has to be set again
    // here.
    ending_ = true;
  }
  work_.notify_all();
  encoded_frame_callback_.packetization.Forget();
  encoded_frame_callback_.observer.Forget();
  codec_observer_.Forget();
  media_optimization_.ForgetCallbacks();
}

// --- The codec ---

int32_t VideoSender::InitializeSender() {
  // On the encode thread this would wait for itself to end. It must not wait for the registration
  // lock either, whose holder may be waiting for this thread.
  if (OnEncodeThread()) return kVcmError;
  std::lock_guard registration(registration_lock_);
  if (!StopEncodeThread()) return kVcmError;
  // Emptied only after the thread has ended: a refused call leaves the old encoder in use, and
  // questions still reach it. From here on they find none until PublishEncoder.
  counters_.Set(nullptr);
  codec_database_.ResetSender();
  PublishEncoder();
  {
    std::lock_guard guard(lock_);
    // Only this setting is forgotten. Streams, maximum bitrate, FEC settings and test films
    // outlast the reset and go to the next new encoder.
    periodic_key_frames_ = false;
  }
  encoded_frame_callback_.packetization.Set(nullptr);
  media_optimization_.SetEncodingData({});
  media_optimization_.Reset();
  return kVcmOk;
}

// Replaces or keeps the encoder and starts the thread last, when the database and the rates are
// ready. After a failure in SetSendCodec no thread runs, and a later successful registration is
// needed to encode again.
int32_t VideoSender::RegisterSendCodec(const VideoCodec* settings, int32_t cores,
                                       uint32_t max_payload_size) {
  if (!settings) return kVcmParameterError;
  if (OnEncodeThread()) return kVcmError;
  std::lock_guard registration(registration_lock_);
  // The encoder in use goes on when the new settings cannot even be tried.
  if (!VCMCodecDatabase::Accepts(*settings, cores)) {
    trace_.Error("Failed to initialize encoder");
    return kVcmCodecError;
  }
  if (!StopEncodeThread()) return kVcmError;
  counters_.Set(nullptr);
  {
    std::lock_guard guard(lock_);
    // Pictures that waited for the former encoder are not shown to the next one.
    pictures_.Clear();
    // The database gets this setting before it makes an encoder, which is why SetUpEncoder does
    // not repeat it.
    codec_database_.SetPeriodicKeyFrames(periodic_key_frames_);
  }
  const auto encoder =
      codec_database_.SetSendCodec(*settings, cores, max_payload_size, &encoded_frame_callback_);
  // Only a new encoder lacks the remembered settings. One that is kept has had them as operations,
  // the last of them in StopEncodeThread.
  if (encoder == VCMCodecDatabase::Encoder::kNew) SetUpEncoder(codec_database_.GetEncoder());
  // Done before the result is looked at, so that has_encoder_ follows the database after a failure
  // too.
  PublishEncoder();
  if (encoder == VCMCodecDatabase::Encoder::kNone) {
    trace_.Error("Failed to initialize encoder");
    return kVcmCodecError;
  }

  const VideoCodec& codec = codec_database_.SendCodec();
  media_optimization_.EnableFrameDropper(false);
  // The codec counts in kbit/s and the rates in bit/s: a maximum of 2500 becomes 2500000. That
  // product is made in 64 bits, so a huge maximum cannot overflow before it is brought into 32
  // bits.
  media_optimization_.SetEncodingData(
      {.codec_type = codec.type,
       .max_bps = SaturateToInt32(int64_t{1000} * codec.max_bitrate),
       .frame_rate = codec.max_frame_rate,
       .target_bps = codec.start_bitrate * 1000,
       .width = codec.width,
       .height = codec.height,
       .layers = codec.type == kVideoCodecVP8 ? codec.vp8.temporal_layers : 1});
  media_optimization_.SetMaxPayloadSize(max_payload_size);
  return StartEncodeThread() ? kVcmOk : kVcmError;
}

// Adding an encoder leaves the thread running. Removing one ends it first, since the one removed
// may be in use.
int32_t VideoSender::RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                             bool internal_source) {
  if (OnEncodeThread()) return kVcmError;
  std::lock_guard registration(registration_lock_);
  if (encoder) {
    codec_database_.RegisterExternalEncoder(encoder, payload_type, internal_source);
    return kVcmOk;
  }
  // Tested before the thread is ended, so that an unknown payload type does not interrupt the
  // encoding.
  if (!codec_database_.IsExternalEncoder(payload_type)) return kVcmError;
  if (!StopEncodeThread()) return kVcmError;
  counters_.Set(nullptr);
  codec_database_.DeregisterExternalEncoder(payload_type);
  PublishEncoder();
  // An encoder that remains was not the one removed and goes on with a new thread. Without one
  // there is nothing to start, which counts as success.
  return codec_database_.GetEncoder() && !StartEncodeThread() ? kVcmError : kVcmOk;
}

// What other threads have noted since the old encoder ended comes after this.
void VideoSender::SetUpEncoder(VCMGenericEncoder* encoder) {
  // The encoder reports to this object, which passes it on through codec_observer_. So the
  // engine's observer can change without the encoder being told.
  encoder->codec().RegisterCodecObserver(this);
  // The copies are made and the operation is put in front under one lock. A setting changed before
  // that is in the copies, and one changed later is queued behind them, so none is lost in
  // between.
  std::lock_guard guard(lock_);
  // Set ahead of PublishEncoder, so that settings made from here on are queued for this encoder.
  has_encoder_ = true;
  const auto set_up = [streams = streams_, max_bps = max_bps_, fec_level = fec_level_,
                       fec_mode = fec_mode_, films = films_, this](VCMGenericEncoder& one) {
    // 0, a negative level and an empty mode mean that nothing was set, and the encoder is then
    // left as it is.
    if (max_bps != 0) one.codec().setMaxBitrate(EncoderRate(max_bps));
    if (fec_level >= 0) one.codec().SetSendFecLevel(fec_level);
    if (fec_mode) one.codec().SetFecMode(fec_mode->mode, fec_mode->interval_ms);
    for (const auto& [uid, manager] : streams) one.codec().AddStream(uid, manager);
    for (const std::string& film : films) one.codec().StartYuvTestInput(film.c_str());
    if (!films.empty()) OnTestInputRestart();
  };
  // In front, because an older remembered value must not overwrite a newer one that is already
  // queued.
  operations_.insert(operations_.begin(), set_up);
}

// Must follow each change of the database's encoder, while the thread is ended.
void VideoSender::PublishEncoder() {
  VCMGenericEncoder* const encoder = codec_database_.GetEncoder();
  counters_.Set(encoder);
  std::lock_guard guard(lock_);
  has_encoder_ = encoder != nullptr;
  if (encoder) {
    send_codec_ = codec_database_.SendCodec();
    // Keeps key frames that were asked for and not yet encoded. Going from one stream to three, a
    // key request becomes key, delta, delta. A codec that gives 0 streams still has one entry.
    next_frame_types_.resize(std::max<size_t>(send_codec_.number_of_streams, 1), kVideoFrameDelta);
  } else {
    // Until now has_encoder_ could still be true for the encoder that is gone. What was noted in
    // that time must not reach a later one.
    operations_.clear();
  }
}

VideoCodecType VideoSender::SendCodecType() const {
  trace_.ApiCall("SendCodec type");
  // Read from the copy under lock_, as the database itself belongs to the encode thread while that
  // runs.
  std::lock_guard guard(lock_);
  return has_encoder_ ? send_codec_.type : kVideoCodecUnknown;
}

int32_t VideoSender::SendCodec(VideoCodec* settings) const {
  trace_.ApiCall("SendCodec");
  if (!settings) return kVcmParameterError;
  std::lock_guard guard(lock_);
  if (!has_encoder_) return kVcmError;
  *settings = send_codec_;
  return kVcmOk;
}

// --- The encode thread ---

bool VideoSender::OnEncodeThread() const { return encode_thread_id_ == CurrentThreadId(); }

bool VideoSender::RunEncodeThread(void* object) {
  // The pointer was turned into void from a VideoSender pointer in StartEncodeThread, so this cast
  // gives back the same object.
  return static_cast<VideoSender*>(object)->EncodeNext();
}

bool VideoSender::StartEncodeThread() {
  {
    std::lock_guard guard(lock_);
    // Marks left from the last stop would end the new thread on its first pass.
    ending_ = ended_ = false;
  }
  // The thread gets a share in this object, so it can outlive the owner's. Dropping thread_ in
  // StopEncodeThread undoes the circle between the two.
  thread_ = ThreadWrapper::Create(RunEncodeThread, std::shared_ptr<void>(shared_from_this()),
                                  kHighPriority, "VideoEncodeThread");
  constexpr Tracer kTrace{kModuleVideoCoding, 0};
  if (!thread_) {
    kTrace.Error("%s: No thread", kStartName);
    return false;
  }
  uint32_t thread_id = 0;
  if (!thread_->Start(thread_id)) {
    kTrace.Error("%s: Could not start send thread", kStartName);
    // With no thread object left, a later StopEncodeThread has nothing to wait for.
    thread_.reset();
    return false;
  }
  kTrace.DebugInfo("%s: thread started: %u", kStartName, thread_id);
  return true;
}

// Asks the thread to end, waits up to 2 s and then runs the operations it left on the caller's
// thread. Without a thread it does only the last part. On false the thread still owns the encoder,
// so the caller must not touch the database.
bool VideoSender::StopEncodeThread() {
  if (thread_) {
    std::unique_lock guard(lock_);
    ending_ = true;
    work_.notify_all();
    // Waiting releases lock_, which the thread needs to finish its picture. The test of ended_
    // covers a wake-up without cause and an end that came before the wait.
    if (!thread_ended_.wait_for(guard, kStopTimeout, [this] { return ended_; })) {
      ending_ = false;  // it goes on with its encoder
      guard.unlock();
      Tracer(kModuleVideoCoding, 0).Warning("%s: Not able to stop thread, leaking", kStopName);
      return false;
    }
    guard.unlock();
    thread_->Stop();
    thread_.reset();
  }
  std::vector<Operation> operations;
  {
    std::lock_guard guard(lock_);
    // Taken out of the list first, since an operation may lock lock_ itself, as that of
    // IntraFrameRequest does, and the mutex cannot be locked twice by one thread.
    operations.swap(operations_);
  }
  if (VCMGenericEncoder* encoder = codec_database_.GetEncoder()) {
    for (const Operation& operation : operations) operation(*encoder);
  }
  return true;
}

// One pass of the thread: wait, run what was noted, encode at most one picture. True asks for
// another pass, false ends the thread.
bool VideoSender::EncodeNext() {
  encode_thread_id_ = CurrentThreadId();
  std::vector<Operation> operations;
  PictureQueue::Picture picture;
  {
    std::unique_lock guard(lock_);
    work_.wait(guard, [this] { return ending_ || !operations_.empty() || !pictures_.empty(); });
    // Ending goes before everything else. Operations still in the list are left to
    // StopEncodeThread, and pictures stay in the queue.
    if (ending_) {
      // The system may give the same id to a later thread, which must not be taken for this one.
      encode_thread_id_ = 0;
      ended_ = true;
      thread_ended_.notify_all();
      return false;
    }
    operations.swap(operations_);
    // After a host that blocked. The engine's own packets have reports, by which they catch up.
    if (!CustomCodecModeFlag) pictures_.LeaveOutBefore(clock_->NowMs() - kOldPictureMs);
    // Empty when only an operation woke the thread, or when the waiting pictures were too old.
    picture = pictures_.TakeOldest();
  }
  VCMGenericEncoder& encoder = *codec_database_.GetEncoder();
  // These apply to the picture just taken, even if they were noted after it was queued.
  for (const Operation& operation : operations) operation(encoder);
  if (picture.empty()) return true;
  // Runs without lock_, so that callers can add pictures and settings during a long encode.
  Encode(picture.front());
  std::lock_guard guard(lock_);
  // AddVideoFrame uses the buffer again and need not allocate one for each picture.
  pictures_.GiveBack(std::move(picture));
  return true;
}

void VideoSender::Encode(const QueuedPicture& picture) {
  // Counted before the decision to drop, so the input rate includes pictures that are not encoded.
  media_optimization_.UpdateIncomingFrameRate();
  // A dropped picture returns before the frame types are taken, and a key request waits for the
  // next one.
  if (media_optimization_.DropFrame()) {
    trace_.Stream("Drop frame due to bitrate");
    return;
  }
  media_optimization_.UpdateContentData(picture.metrics ? &*picture.metrics : nullptr);
  VideoStatsIncrement(kStatsEncInFrames);

  // A request that comes while this frame is encoded counts for the next one.
  {
    std::lock_guard guard(lock_);
    // Copied and cleared under one lock. A request falls either before this and is in the copy, or
    // after it and stays for the next picture.
    encoded_types_ = next_frame_types_;
    std::fill(next_frame_types_.begin(), next_frame_types_.end(), kVideoFrameDelta);
  }
  const int32_t result = codec_database_.GetEncoder()->Encode(
      picture.frame, picture.info ? &*picture.info : nullptr, encoded_types_);
  // Each result other than 0 is counted, but only negative ones go on to put the types back.
  if (result != 0) ++encode_errors_;
  // The film holds each picture that reached the encoder, whatever the result, but not the dropped
  // ones.
  RecordForDebugging(picture.frame);
  if (result >= 0) return;
  PutBackTypes();
  // A withheld frame gets its types back like a failed one but is not reported as an error.
  if (result != kVcmFrameWithheld) trace_.Error("Encode error: %d", result);
}

// Restores what the failed picture should have brought without undoing newer requests. If it had
// key, delta and the list now says delta, key, the result is key, key.
void VideoSender::PutBackTypes() {
  std::lock_guard guard(lock_);
  for (size_t i = 0; i < std::min(encoded_types_.size(), next_frame_types_.size()); ++i) {
    if (next_frame_types_[i] == kVideoFrameDelta) next_frame_types_[i] = encoded_types_[i];
  }
}

// Takes lock_ twice for a moment and copies the picture in between, so a large copy holds up
// neither the encode thread nor other callers. The caller keeps its frame.
int32_t VideoSender::AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                                   const CodecSpecificInfo* info) {
  PictureQueue::Picture picture;
  {
    std::lock_guard guard(lock_);
    picture = pictures_.TakeUnused();
  }
  if (picture.empty()) picture.emplace_back();
  QueuedPicture& copy = picture.front();
  if (copy.frame.CopyFrom(frame) != 0) return kVcmOk;
  copy.metrics = metrics ? std::optional(*metrics) : std::nullopt;
  copy.info = info ? std::optional(*info) : std::nullopt;
  {
    std::lock_guard guard(lock_);
    // Stamped under the same lock as the adding, so that pictures from several threads stand in
    // the queue in the order of their times.
    copy.queued_ms = clock_->NowMs();
    pictures_.Add(std::move(picture));
  }
  work_.notify_one();
  return kVcmOk;
}

// --- What is noted for the encoder ---

int32_t VideoSender::Note(Operation operation) {
  std::lock_guard guard(lock_);
  if (!has_encoder_) return kVcmUninitialized;
  NoteLocked(std::move(operation));
  return kVcmOk;
}

// The caller holds lock_. Without an encoder the operation is dropped, and only settings that are
// also stored in a field reach a later encoder.
void VideoSender::NoteLocked(Operation operation) {
  if (!has_encoder_) return;
  operations_.push_back(std::move(operation));
  work_.notify_one();
}

int32_t VideoSender::SetRates(uint32_t bps, uint32_t frame_rate) {
  // The values are captured by copy, because the function runs after this call has returned.
  return Note([=](VCMGenericEncoder& encoder) { encoder.SetRates(bps, frame_rate); });
}

// In spite of its name it sets a frame rate, and only H.264 takes it.
int32_t VideoSender::SetTargetBitrate(int32_t frame_rate) {
  return Note([=](VCMGenericEncoder& encoder) { encoder.codec().SetTargetBitrate(frame_rate); });
}

int32_t VideoSender::SetMaxBitrate(int32_t bps) {
  std::lock_guard guard(lock_);
  // Kept even when the answer is kVcmUninitialized, as SetUpEncoder hands it to the next new
  // encoder. The same holds for the two FEC settings below.
  max_bps_ = bps;
  NoteLocked([=](VCMGenericEncoder& encoder) { encoder.codec().setMaxBitrate(EncoderRate(bps)); });
  return has_encoder_ ? kVcmOk : kVcmUninitialized;
}

int32_t VideoSender::SetSendFecLevel(int32_t level) {
  std::lock_guard guard(lock_);
  // A negative level is passed to the present encoder, but a later one is not given it.
  fec_level_ = level;
  NoteLocked([=](VCMGenericEncoder& encoder) { encoder.codec().SetSendFecLevel(level); });
  return has_encoder_ ? kVcmOk : kVcmUninitialized;
}

int32_t VideoSender::SetFecMode(int32_t mode, int32_t interval_ms) {
  std::lock_guard guard(lock_);
  fec_mode_ = {mode, interval_ms};
  NoteLocked([=](VCMGenericEncoder& encoder) { encoder.codec().SetFecMode(mode, interval_ms); });
  return has_encoder_ ? kVcmOk : kVcmUninitialized;
}

int32_t VideoSender::SetChannelParameters(uint32_t target_bps, uint8_t fraction_lost,
                                          uint32_t round_trip_ms) {
  // The share for video is worked out at once on the caller's thread. The encoder takes it later,
  // and only if its codec accepted the loss and the round trip.
  const uint32_t video_bps =
      media_optimization_.SetTargetRates(target_bps, fraction_lost, round_trip_ms);
  const uint32_t frame_rate = media_optimization_.InputFrameRate();
  return Note([=](VCMGenericEncoder& encoder) {
    if (encoder.codec().SetChannelParameters(fraction_lost, static_cast<int32_t>(round_trip_ms)) >=
        0) {
      encoder.SetRates(video_bps, frame_rate);
    }
  });
}

int32_t VideoSender::IntraFrameRequest(int32_t stream_index) {
  std::lock_guard guard(lock_);
  // The sign is tested before the cast, which would turn -1 into a huge index. Without an encoder
  // the list still has an entry, so a request for stream 0 can be made early.
  if (stream_index < 0 || static_cast<size_t>(stream_index) >= next_frame_types_.size()) {
    return kVcmError;
  }
  const auto index = static_cast<size_t>(stream_index);
  next_frame_types_[index] = kVideoFrameKey;
  NoteLocked([this, index](VCMGenericEncoder& encoder) {
    if (!encoder.internal_source()) return;  // the next picture brings it
    std::vector<FrameType> types;
    {
      std::lock_guard types_guard(lock_);
      // The types of all streams go along, so one request also brings key frames that other
      // streams are waiting for.
      types = next_frame_types_;
    }
    if (encoder.RequestFrame(types) < 0) return;
    std::lock_guard types_guard(lock_);
    // Withdrawn only after success. The index is tested again because a codec with fewer streams
    // may have been registered since the request.
    if (index < next_frame_types_.size()) next_frame_types_[index] = kVideoFrameDelta;
  });
  return kVcmOk;
}

void VideoSender::AddStream(uint32_t uid, const std::shared_ptr<BcManager>& manager) {
  std::lock_guard guard(lock_);
  streams_[uid] = manager;
  // The function holds its own share of the manager, which thus lives until the encoder has been
  // told, even if the stream is removed meanwhile.
  NoteLocked([=](VCMGenericEncoder& encoder) { encoder.codec().AddStream(uid, manager); });
}

void VideoSender::RemoveStream(uint32_t uid) {
  std::lock_guard guard(lock_);
  streams_.erase(uid);
  NoteLocked([=](VCMGenericEncoder& encoder) { encoder.codec().RemoveStream(uid); });
}

void VideoSender::ClearStreams() {
  std::lock_guard guard(lock_);
  streams_.clear();
  NoteLocked([](VCMGenericEncoder& encoder) { encoder.codec().ClearStreams(); });
}

void VideoSender::SetEncoderMode(int32_t mode) {
  Note([=](VCMGenericEncoder& encoder) { encoder.codec().SetEncoderMode(mode); });
}

void VideoSender::StartYuvTestInput(const char* path) {
  if (!path) return;
  std::lock_guard guard(lock_);
  // A path given twice is remembered once, though the present encoder is told each time.
  if (std::ranges::find(films_, path) == films_.end()) films_.emplace_back(path);
  // Copied into a string, as the caller's characters may be gone when this runs.
  NoteLocked([name = std::string(path)](VCMGenericEncoder& encoder) {
    encoder.codec().StartYuvTestInput(name.c_str());
  });
}

void VideoSender::StopYuvTestInput() {
  std::lock_guard guard(lock_);
  films_.clear();
  NoteLocked([](VCMGenericEncoder& encoder) { encoder.codec().StopYuvTestInput(); });
}

// --- Rates and protection ---

int32_t VideoSender::SetVideoProtection(int32_t kind, bool enable) {
  switch (kind) {
    case kProtectNack:
    case kProtectNackSender:
      media_optimization_.EnableProtectionMethod(enable, kNackMethod);
      break;
    case kProtectFec:
      media_optimization_.EnableProtectionMethod(enable, kFecMethod);
      break;
    case kProtectNackFec:
      media_optimization_.EnableProtectionMethod(enable, kNackFecMethod);
      break;
    case kProtectPeriodicKeyFrames: {
      std::lock_guard guard(lock_);
      // Remembered here for RegisterSendCodec, and sent to the present encoder as well.
      periodic_key_frames_ = enable;
      NoteLocked(
          [=](VCMGenericEncoder& encoder) { encoder.codec().EnablePeriodicKeyFrames(enable); });
      break;
    }
    default:
      break;
  }
  return kVcmOk;
}

// 0 and 1 switch NACK off and on, 2 is refused, and other modes change nothing but count as
// success.
int32_t VideoSender::SetSenderNackMode(int32_t mode) {
  if (mode == 2) return kVcmNotImplemented;
  if (mode == 0 || mode == 1) media_optimization_.EnableProtectionMethod(mode == 1, kNackMethod);
  return kVcmOk;
}

int32_t VideoSender::SetSenderFecMode(bool enable) {
  media_optimization_.EnableProtectionMethod(enable, kFecMethod);
  return kVcmOk;
}

int32_t VideoSender::EnableFrameDropper(bool enable) {
  // In the custom mode the request is accepted without effect. RegisterSendCodec switches the
  // dropper off, so it has to be enabled after each registration.
  if (!CustomCodecModeFlag) media_optimization_.EnableFrameDropper(enable);
  return kVcmOk;
}

void VideoSender::SuspendBelowMinBitrate() {
  VideoCodec codec;
  if (SendCodec(&codec) != kVcmOk) return;
  const uint32_t threshold_bps =
      1000 * (codec.number_of_streams == 0 ? codec.min_bitrate : codec.streams[0].min_bitrate);
  if (threshold_bps == 0) return;
  // The second value is a tenth of the threshold, but at least 10000 bit/s. A minimum of 50 kbit/s
  // gives 50000 and 10000, one of 300 kbit/s gives 300000 and 30000.
  media_optimization_.SuspendBelowMinBitrate(
      threshold_bps, std::max(threshold_bps / 10, kSmallestSuspensionWindow));
}

// --- Questions ---

int32_t VideoSender::Bitrate(uint32_t* bps) {
  return counters_.Call(static_cast<int32_t>(kVcmUninitialized), [&](VCMGenericEncoder& encoder) {
    *bps = encoder.Bitrate();
    return 0;
  });
}

int32_t VideoSender::FrameRate(uint32_t* frame_rate) {
  return counters_.Call(static_cast<int32_t>(kVcmUninitialized), [&](VCMGenericEncoder& encoder) {
    *frame_rate = encoder.FrameRate();
    return 0;
  });
}

int32_t VideoSender::SentFrameCount(VCMFrameCount* count) const {
  *count = media_optimization_.SentFrameCount();
  return kVcmOk;
}

int32_t VideoSender::EncoderStatistics(VideoEncoderStatistics* statistics) {
  return counters_.Call(static_cast<int32_t>(kVcmUninitialized), [&](VCMGenericEncoder& encoder) {
    if (!statistics) return static_cast<int32_t>(kVcmError);
    // Reading and clearing are one step, so each failure is reported once. One that happens
    // meanwhile is in the next answer.
    statistics->encode_errors = encode_errors_.exchange(0);
    return encoder.codec().EncoderStatistics(statistics);
  });
}

int32_t VideoSender::EncoderConfigParameters(uint8_t* buffer, int32_t size) {
  return counters_.Call(static_cast<int32_t>(kVcmUninitialized), [&](VCMGenericEncoder& encoder) {
    return encoder.codec().EncoderConfigParameters(buffer, size);
  });
}

// --- Callbacks ---

int32_t VideoSender::RegisterTransportCallback(VCMPacketizationCallback* callback) {
  encoded_frame_callback_.packetization.Set(callback);
  return kVcmOk;
}

int32_t VideoSender::RegisterQMCallback(VCMQMSettingsCallback* callback) {
  media_optimization_.RegisterVideoQMCallback(callback);
  return kVcmOk;
}

int32_t VideoSender::RegisterProtectionCallback(VCMProtectionCallback* callback) {
  media_optimization_.RegisterProtectionCallback(callback);
  return kVcmOk;
}

void VideoSender::RegisterEncodedDataObserver(EncodedDataObserver* observer) {
  encoded_frame_callback_.observer.Set(observer);
}

void VideoSender::OnSendBitrate(int32_t kbps) {
  codec_observer_.Tell([&](CodecObserver& observer) { observer.OnSendBitrate(kbps); });
}

int32_t VideoSender::onRequestVideoFrameResize(int32_t width, int32_t height) {
  // -1 is the answer when no observer is there to ask.
  return codec_observer_.Call(-1, [&](CodecObserver& observer) {
    return observer.onRequestVideoFrameResize(width, height);
  });
}

void VideoSender::OnTestInputRestart() {
  codec_observer_.Tell([](CodecObserver& observer) { observer.OnTestInputRestart(); });
}

// --- The debug file ---

int32_t VideoSender::StartDebugRecording(const char* path) {
  std::lock_guard guard(debug_lock_);
  // Replacing the pointer closes the former file. A null path therefore ends a recording too, but
  // returns an error.
  debug_file_.reset(path ? fopen(path, "wb") : nullptr);
  return debug_file_ ? kVcmOk : kVcmError;
}

int32_t VideoSender::StopDebugRecording() {
  std::lock_guard guard(debug_lock_);
  debug_file_.reset();
  return kVcmOk;
}

void VideoSender::RecordForDebugging(const I420VideoFrame& frame) {
  // A lock of its own, so that slow writing does not hold up those who need lock_.
  std::lock_guard guard(debug_lock_);
  // The first failed write closes the file, and later pictures are no longer written.
  if (debug_file_ && WriteI420FrameToFile(frame, debug_file_.get()) < 0) debug_file_.reset();
}

// --- Periodic work: there is none but the timer ---

int32_t VideoSender::TimeUntilNextProcess() const {
  // With the last run at 5000 ms, 600 ms are left at 5400. At 6500 the answer is 0 and not
  // negative.
  return static_cast<int32_t>(
      std::max<int64_t>(0, kProcessPeriodMs - (clock_->NowMs() - last_process_ms_)));
}

int32_t VideoSender::Process() {
  if (TimeUntilNextProcess() == 0) last_process_ms_ = clock_->NowMs();
  return kVcmOk;
}

}  // namespace OrvanRTC
