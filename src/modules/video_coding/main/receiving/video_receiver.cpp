/*
 * Takes packets in, has frames decoded and asks the sender for what is missing. IncomingPacket
 * fills receiver_, and dual_receiver_ while that is awake; Decode and DecodeNextFrame take a frame
 * out and pass it through DecodeAndRelease to DecodeFrame, and its picture leaves through
 * decoded_. After damage, DecodeDualFrame runs a second decoder on repaired frames until it can
 * replace the first. Decoding needs a Turn on decoders_, while waiting for frames is done without
 * one. InitializeReceiver has to come before the decode calls, and Process is to be called
 * regularly for statistics and retransmission requests.
 */
#include "modules/video_coding/main/receiving/video_receiver.h"

#include <algorithm>

#include "common_video/video_stats.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kStatisticsPeriodMs = 1000;
constexpr int64_t kNackPeriodMs = 10;
constexpr uint32_t kTicksPerMs = 90;

// Kinds of SetVideoProtection that concern the receiving side.
constexpr int32_t kProtectNack = 0;
constexpr int32_t kProtectNackReceiver = 2;
constexpr int32_t kProtectDualDecoder = 3;
constexpr int32_t kProtectNackFec = 5;
constexpr int32_t kProtectKeyOnLoss = 6;
constexpr int32_t kProtectKeyOnKeyLoss = 7;

constexpr int32_t kNackFecLowRttMs = 20;

// Of SetReceiverRobustnessMode; 2 and 4 do not exist here.
enum Robustness : int32_t {
  kNone = 0,
  kHardNack = 1,
  kSoftNack = 2,
  kDualDecoder = 3,
  kReference = 4
};

}  // namespace

// Both periods start now, so the first statistics come one second after construction and not with
// the first Process call.
VideoReceiver::VideoReceiver(int32_t id, const Clock* clock)
    : id_(id),
      clock_(clock),
      trace_(kModuleVideoCoding, id << 16),
      timing_(clock, id, 1),
      dual_timing_(clock, id, 2, &timing_),
      receiver_(&timing_, clock, id, 1, true),
      dual_receiver_(&dual_timing_, clock, id, 2, false),
      decoded_(&timing_, clock),
      dual_decoded_(&dual_timing_, clock),
      database_(id),
      last_statistics_ms_(clock->NowMs()),
      last_nack_ms_(clock->NowMs()) {}

VideoReceiver::~VideoReceiver() = default;

// Without the turn it fails before anything has changed. The callbacks are cleared after the turn
// has ended: SetReceiveCallback waits for calls in progress, and such a call might itself be
// waiting for the turn.
int32_t VideoReceiver::InitializeReceiver() {
  {
    const ExclusiveUse::Turn turn(&decoders_);
    if (!turn) return kVcmError;
    receiver_.Initialize();
    dual_receiver_.Initialize();
    dual_decoder_.reset();
    database_.ResetReceiver();
    timing_.Reset();
    initialized_ = true;
  }
  decoded_.SetReceiveCallback(nullptr);
  frame_type_callback_.Set(nullptr);
  statistics_callback_.Set(nullptr);
  timing_callback_.Set(nullptr);
  packet_request_callback_.Set(nullptr);
  key_request_mode_ = kKeyOnError;
  return kVcmOk;
}

int32_t VideoReceiver::RegisterReceiveCodec(const VideoCodec* settings, int32_t cores,
                                            bool require_key_frame) {
  if (!settings) return kVcmParameterError;
  return database_.RegisterReceiveCodec(*settings, cores, require_key_frame) ? kVcmOk : kVcmError;
}

// A null decoder takes the registration away. That needs the turn, since another thread may be
// decoding with it at this moment; without the turn the registration stays and the caller gets
// kVcmError.
int32_t VideoReceiver::RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                               bool internal_render_timing) {
  if (decoder) {
    return database_.RegisterExternalDecoder(decoder, payload_type, internal_render_timing)
               ? kVcmOk
               : kVcmError;
  }
  const ExclusiveUse::Turn turn(&decoders_);
  return turn && database_.DeregisterExternalDecoder(payload_type) ? kVcmOk : kVcmError;
}

// Only decoded_ gets the callback. Pictures of the dual decoder end in dual_decoded_ and are not
// shown while it catches up.
int32_t VideoReceiver::RegisterReceiveCallback(VCMReceiveCallback* callback) {
  decoded_.SetReceiveCallback(callback);
  return kVcmOk;
}

int32_t VideoReceiver::RegisterReceiveStatisticsCallback(VCMReceiveStatisticsCallback* callback) {
  statistics_callback_.Set(callback);
  return kVcmOk;
}

int32_t VideoReceiver::RegisterDecoderTimingCallback(VCMDecoderTimingCallback* callback) {
  timing_callback_.Set(callback);
  return kVcmOk;
}

int32_t VideoReceiver::RegisterFrameTypeCallback(VCMFrameTypeCallback* callback) {
  frame_type_callback_.Set(callback);
  return kVcmOk;
}

int32_t VideoReceiver::RegisterPacketRequestCallback(VCMPacketRequestCallback* callback) {
  packet_request_callback_.Set(callback);
  return kVcmOk;
}

int32_t VideoReceiver::RegisterRenderBufferSizeCallback(VCMRenderBufferSizeCallback* callback) {
  buffer_size_callback_.Set(callback);
  return kVcmOk;
}

void VideoReceiver::RegisterCodecObserver(CodecObserver* observer) {
  codec_observer_.Set(observer);
}

void VideoReceiver::RegisterEncodedDataObserver(EncodedDataObserver* observer) {
  data_observer_.Set(observer);
}

// Normally a packet goes into the jitter buffer and is decoded later by another call. With
// CustomCodecModeFlag the payload is taken as a whole frame and decoded right here, past the
// buffer and the timing, with the present time as its render time.
int32_t VideoReceiver::IncomingPacket(std::span<const uint8_t> payload,
                                      const ReceivedRtpHeader& header) {
  if (!CustomCodecModeFlag) {
    const VCMPacket packet(payload, header);
    // An awake dual receiver gets the packet first, and an error there ends the call. A passive
    // one needs none, as it starts with a copy of the primary one's buffer.
    if (dual_receiver_.State() != kPassive) {
      const int32_t result = InsertInto(&dual_receiver_, packet);
      if (result < 0) return result;
    }
    return InsertInto(&receiver_, packet);
  }
  VCMEncodedFrame frame;
  frame.image.encoded_width = header.video.width;
  frame.image.encoded_height = header.video.height;
  frame.image.timestamp = header.header.timestamp;
  frame.image.data = payload;
  frame.image.complete_frame = true;
  frame.render_time_ms = clock_->NowMs();
  frame.payload_type = header.header.payloadType;
  if (header.video.codec == kRtpVideoH264) {
    frame.codec_info.h264.frameNumber = header.video.h264.frameNumber;
  }
  const ExclusiveUse::Turn turn(&decoders_);
  // The caller learns nothing of the decode result, and a frame that gets no turn is dropped.
  if (turn) DecodeFrame(frame);
  return kVcmOk;
}

// A flush has broken the chain of frames, so the decoder cannot go on without a key frame. Once
// that is asked for and the reset is noted, the flush counts as dealt with and the caller sees
// kVcmOk.
int32_t VideoReceiver::InsertInto(VCMReceiver* receiver, const VCMPacket& packet) {
  const int32_t result = receiver->InsertPacket(packet);
  if (result != kVcmFlushIndicator) return result;
  RequestKeyFrame();
  ResetDecoder();
  return kVcmOk;
}

int32_t VideoReceiver::Decode(uint16_t max_wait_ms) {
  if (!initialized_) return kVcmUninitialized;
  if (!database_.HasReceiveCodecs()) return kVcmNoCodecRegistered;
  bool render_timing;
  {
    // Held for this question only. Kept during the wait below, it would make other users of the
    // decoders fail after 2 s.
    const ExclusiveUse::Turn turn(&decoders_);
    if (!turn) return kVcmError;
    render_timing = database_.SupportsRenderScheduling();
  }
  // Read before FrameForDecoding, which may wake the dual receiver. Idle before and kReceiving
  // after means that the frame in hand is the first damaged one.
  const bool dual_was_idle =
      dual_receiver_.State() != kReceiving && dual_receiver_.jitter_buffer().NackEnabled();
  VCMFrameBuffer* const frame =
      receiver_.FrameForDecoding(max_wait_ms, render_timing, &dual_receiver_);
  if (!frame) return kVcmFrameNotReady;
  // Has to come before DecodeAndRelease, because the copy would otherwise contain the damage
  // already.
  if (dual_was_idle && dual_receiver_.State() == kReceiving) StartDualDecoder();
  return DecodeAndRelease(frame);
}

// Leaves the dual receiver alone: the paced way neither copies the buffer to it nor updates its
// state.
int32_t VideoReceiver::DecodeNextFrame(uint16_t max_wait_ms) {
  if (!initialized_) return kVcmUninitialized;
  if (!database_.HasReceiveCodecs()) return kVcmNoCodecRegistered;
  VCMFrameBuffer* const frame = receiver_.PacedFrameForDecoding(max_wait_ms);
  return frame ? DecodeAndRelease(frame) : kVcmFrameNotReady;
}

int32_t VideoReceiver::DecodeAndRelease(VCMFrameBuffer* frame) {
  int32_t result = kVcmError;
  {
    const ExclusiveUse::Turn turn(&decoders_);
    if (turn) result = DecodeFrame(frame->frame());
  }
  // The frame goes back to the jitter buffer even when no turn was granted and nothing was
  // decoded.
  receiver_.ReleaseFrame(frame);
  return result;
}

// The caller must hold the turn on decoders_.
int32_t VideoReceiver::DecodeFrame(const VCMEncodedFrame& frame) {
  const auto uid = static_cast<uint32_t>(id_);
  VideoStatsCountDecoderInput(uid);
  VCMGenericDecoder* const decoder = PrepareDecoder(frame.payload_type);
  if (!decoder) return kVcmNoCodecRegistered;
  const int64_t now_ms = clock_->NowMs();
  data_observer_.Tell([&](EncodedDataObserver& observer) {
    // Milliseconds become 90 kHz ticks, so 1000 gives 90000. The arithmetic is unsigned 32-bit and
    // wraps around as RTP timestamps do.
    observer.OnReceivedFrame(static_cast<uint32_t>(now_ms) * kTicksPerMs, frame.payload_type,
                             frame.image.data);
  });
  if (ProfileBool("videoRecording", false)) {
    // Nothing is decoded, but the sender has to know that it came.
    if (const auto manager = BackChannel()) manager->ReportDecodeResult(false, kVcmOk);
    return kVcmOk;
  }

  const int32_t result = decoder->Decode(frame.image, frame.missing_frame, &frame.codec_info,
                                         frame.render_time_ms, now_ms);
  codec_observer_.Tell([&](CodecObserver& observer) {
    observer.OnFrameDecoded(uid, result == kVcmOk, decoder->TakeDecodeTime());
  });
  // Called even when the loss is accepted, because the requests to the sender are made in there;
  // the next line only replaces the return value.
  const int32_t answer = AnswerDecodeResult(frame, result);
  return AcceptsLoss(frame) ? kVcmOk : answer;
}

// Null when there is none for this payload type.
VCMGenericDecoder* VideoReceiver::PrepareDecoder(uint8_t payload_type) {
  // Comes first, so that the reset reaches the decoder used so far, before GetDecoder may choose
  // another.
  ResetWhenWanted();
  const bool scheduled = database_.SupportsRenderScheduling();
  VCMGenericDecoder* const decoder = database_.GetDecoder(payload_type, &decoded_);
  // Decode times measured with a decoder that schedules rendering do not compare with those of one
  // that doesn't, so a change between the two starts the measurement anew.
  if (scheduled != database_.SupportsRenderScheduling()) timing_.ResetDecodeTime();
  if (!decoder) return nullptr;
  decoder->SetStreamId(id_);
  if (const auto manager = BackChannel()) decoder->SetPendingDecoderSetting(manager);
  return decoder;
}

// Gives out a shared pointer of its own, so the manager lives on while in use even if
// SetPendingDecoderSetting replaces it meanwhile.
std::shared_ptr<BcManager> VideoReceiver::BackChannel() const {
  std::lock_guard guard(manager_lock_);
  return manager_;
}

// Called with the turn held. The exchange reads and clears the flag in one step, so a wish that
// arrives during the reset is kept for the next frame. The dual decoder goes too, as its state
// belongs to the stream before the reset.
void VideoReceiver::ResetWhenWanted() {
  if (!reset_wanted_.exchange(false)) return;
  if (database_.CurrentDecoder()) database_.CurrentDecoder()->Reset();
  dual_decoder_.reset();
}

// Sorts the codec's result into three cases. Success is returned as it is. Lost slices, reported
// by one negative and one non-negative code, become a request naming the picture after the last
// decoded one: 42 when that was 41. Other errors are returned unchanged until they have lasted too
// long, and then a key frame is requested.
int32_t VideoReceiver::AnswerDecodeResult(const VCMEncodedFrame& frame, int32_t result) {
  const uint64_t next_picture_id = decoded_.LastReceivedPictureId() + 1;
  if (result >= 0 || result == kVcmSliceLossIndicationRequired) {
    decode_errors_.End();
    const bool slice_lost = result < 0 || result == kVcmRequestSliceLossIndication;
    return slice_lost ? RequestSliceLossIndication(next_picture_id) : result;
  }
  const auto uid = static_cast<uint32_t>(id_);
  trace_.Error("Failed to decode frame %u, return error code is %d uid (%u)", frame.image.timestamp,
               result, uid);
  if (!decode_errors_.LastTooLong(result, clock_->NowMs())) return result;
  if (result == kVcmReferencesNotInitialized) {
    trace_.Info("For bcm uninit err, Intra Request for uid (%u)", uid);
  } else {
    trace_.Info("For other decode err, Intra Request for uid (%u)", uid);
  }
  const int32_t request = RequestKeyFrame();
  // After a failed request the run of errors stays open, so the next error can lead to another
  // request.
  if (request == kVcmOk) decode_errors_.End();
  return request;
}

// A frame is damaged when it is incomplete or one before it is missing. Under kKeyOnKeyLoss a
// damaged delta frame still gives false.
bool VideoReceiver::AcceptsLoss(const VCMEncodedFrame& frame) const {
  if (frame.image.complete_frame && !frame.missing_frame) return false;
  const KeyRequestMode mode = key_request_mode_;
  return mode == kKeyOnLoss || (mode == kKeyOnKeyLoss && frame.image.frame_type == kKeyFrame);
}

// It goes on from where the primary one is now, before the first damage.
void VideoReceiver::StartDualDecoder() {
  const ExclusiveUse::Turn turn(&decoders_);
  if (turn) dual_decoder_ = database_.CreateDecoderCopy();
  if (turn && dual_decoder_) {
    dual_decoder_->RegisterDecodeCompleteCallback(&dual_decoded_);
  } else {
    // Without a copy the dual receiver goes back to sleep and loses its NACK mode. Decode then no
    // longer sees it as idle with NACK on and does not try again until the mode is set anew.
    dual_receiver_.Initialize();
  }
}

// Returns 0 when nothing was decoded, 1 for a decoded frame and kVcmCodecError when the codec
// failed.
int32_t VideoReceiver::DecodeDualFrame(uint16_t max_wait_ms) {
  if (dual_receiver_.State() != kReceiving || !dual_receiver_.jitter_buffer().NackEnabled()) {
    return 0;
  }
  dual_receiver_.jitter_buffer().SetDecodeErrorMode(kNoErrors);
  // Frames that follow directly are due at once, which lets the dual decoder gain on the primary
  // one. There is no further receiver to steer, hence the null.
  VCMFrameBuffer* const frame = dual_receiver_.FrameForDecoding(max_wait_ms, true, nullptr);
  if (!frame) return 0;
  int32_t decoded = 0;
  {
    const ExclusiveUse::Turn turn(&decoders_);
    // May drop dual_decoder_, so the check for it has to come afterwards.
    if (turn) ResetWhenWanted();
    if (turn && dual_decoder_) {
      trace_.Stream("Decoding frame %u with dual decoder", frame->Timestamp());
      decoded = 1;
      const VCMEncodedFrame& encoded = frame->frame();
      if (dual_decoder_->Decode(encoded.image, encoded.missing_frame, &encoded.codec_info,
                                encoded.render_time_ms, clock_->NowMs()) != kVcmOk) {
        trace_.Warning("Failed to decode frame with dual decoder");
        decoded = kVcmCodecError;
      } else if (receiver_.DualDecoderCaughtUp(*frame, &dual_receiver_)) {
        trace_.Stream("Dual decoder caught up");
        // The primary side continues with this undamaged state, so the copy is made before the
        // dual decoder is dropped.
        database_.CopyDecoder(*dual_decoder_);
        dual_decoder_.reset();
      }
    }
  }
  dual_receiver_.ReleaseFrame(frame);
  return decoded;
}

// Packets that come from now on are kept; the codec is reset before its next frame.
int32_t VideoReceiver::ResetDecoder() {
  VideoCodec codec;
  // Only asks whether there is a receive codec; the settings are not used. Without one the primary
  // buffer and the timing stay as they are.
  if (database_.ReceiveCodec(&codec)) {
    receiver_.Initialize();
    timing_.Reset();
  }
  if (dual_receiver_.State() != kPassive) dual_receiver_.Initialize();
  // Set after the buffers are emptied. If set earlier, the decoding thread could reset the codec
  // and then still take an old frame from the buffer.
  reset_wanted_ = true;
  return kVcmOk;
}

int32_t VideoReceiver::NotifyDecoder() {
  receiver_.EndWaiting();
  return kVcmOk;
}

VideoCodecType VideoReceiver::ReceiveCodecType() { return database_.ReceiveCodecType(); }

int32_t VideoReceiver::ReceiveCodec(VideoCodec* settings) {
  if (!settings) return kVcmParameterError;
  return database_.ReceiveCodec(settings) ? kVcmOk : kVcmError;
}

int32_t VideoReceiver::Delay() { return static_cast<int32_t>(timing_.TargetVideoDelay()); }

// count must not be null.
int32_t VideoReceiver::ReceivedFrameCount(VCMFrameCount* count) {
  *count = receiver_.jitter_buffer().FrameStatistics();
  return kVcmOk;
}

uint32_t VideoReceiver::DiscardedPackets() { return receiver_.jitter_buffer().DiscardedPackets(); }

// Goes straight to the timing. Unlike SetMinReceiverDelay it checks no range and does not raise
// the receiver's delay limit.
int32_t VideoReceiver::SetMinimumPlayoutDelay(uint32_t delay_ms) {
  timing_.set_min_playout_delay(delay_ms);
  return kVcmOk;
}

int32_t VideoReceiver::SetRenderDelay(uint32_t delay_ms) {
  timing_.set_render_delay(delay_ms);
  return kVcmOk;
}

int32_t VideoReceiver::SetMinReceiverDelay(int32_t delay_ms) {
  return receiver_.SetMinReceiverDelay(delay_ms);
}

int32_t VideoReceiver::SetReceiveChannelParameters(uint32_t round_trip_ms) {
  receiver_.jitter_buffer().UpdateRtt(round_trip_ms);
  return kVcmOk;
}

void VideoReceiver::SetDecodeErrorModes(int32_t primary) {
  receiver_.jitter_buffer().SetDecodeErrorMode(static_cast<VCMDecodeErrorMode>(primary));
  // Whatever the primary receiver may let through, the dual one exists to deliver frames without
  // errors.
  dual_receiver_.jitter_buffer().SetDecodeErrorMode(kNoErrors);
}

int32_t VideoReceiver::SetVideoProtection(int32_t kind, bool enable) {
  // Leaving a mode of key-frame requests only works while it is on.
  const auto set_key_requests = [&](KeyRequestMode mode) -> int32_t {
    if (!enable && key_request_mode_ != mode) return kVcmParameterError;
    key_request_mode_ = enable ? mode : kKeyOnError;
    return kVcmOk;
  };
  // Each call starts from kNoErrors, and only some kinds allow errors again. Enabling
  // kProtectDualDecoder and then kProtectNack thus leaves the primary receiver at kNoErrors.
  SetDecodeErrorModes(kNoErrors);
  switch (kind) {
    case kProtectNack:
    case kProtectNackReceiver:
      receiver_.SetNackMode(enable, -1, -1);
      return kVcmOk;
    case kProtectDualDecoder:
      // The primary receiver must let damaged frames through, or the dual one would have no
      // occasion to wake. Disabling puts only the dual receiver to sleep; the primary one keeps
      // its NACK mode.
      if (enable) {
        receiver_.SetNackMode(true, 0, 0);
        SetDecodeErrorModes(kWithErrors);
      }
      dual_receiver_.SetNackMode(enable, -1, -1);
      return kVcmOk;
    case kProtectNackFec:
      receiver_.SetNackMode(enable, enable ? kNackFecLowRttMs : -1, -1);
      return kVcmOk;
    case kProtectKeyOnLoss:
      if (enable) SetDecodeErrorModes(kWithErrors);
      return set_key_requests(kKeyOnLoss);
    case kProtectKeyOnKeyLoss:
      return set_key_requests(kKeyOnKeyLoss);
    // Other kinds are accepted, but the decode error modes are back at kNoErrors all the same.
    default:
      return kVcmOk;
  }
}

int32_t VideoReceiver::SetReceiverRobustnessMode(int32_t robustness, int32_t error_mode) {
  switch (robustness) {
    case kNone:
      receiver_.SetNackMode(false, -1, -1);
      dual_receiver_.SetNackMode(false, -1, -1);
      key_request_mode_ = error_mode == kNoErrors ? kKeyOnLoss : kKeyOnError;
      break;
    case kHardNack:
      receiver_.SetNackMode(true, -1, -1);
      dual_receiver_.SetNackMode(false, -1, -1);
      key_request_mode_ = kKeyOnError;
      break;
    case kSoftNack:
    case kReference:
      return kVcmNotImplemented;
    case kDualDecoder:
      // Refused before anything is changed: the dual receiver wakes when the primary one takes a
      // damaged frame, which kNoErrors is meant to prevent.
      if (error_mode == kNoErrors) return kVcmParameterError;
      receiver_.SetNackMode(true, 0, 0);
      dual_receiver_.SetNackMode(true, -1, -1);
      key_request_mode_ = kKeyOnError;
      break;
    default:
      break;
  }
  SetDecodeErrorModes(error_mode);
  return kVcmOk;
}

void VideoReceiver::SetDecodeErrorMode(int32_t mode) {
  receiver_.jitter_buffer().SetDecodeErrorMode(static_cast<VCMDecodeErrorMode>(mode));
}

void VideoReceiver::SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                                    int32_t max_incomplete_time_ms) {
  // Zero keeps the present limit of NackList, while both jitter buffers are given the zero as it
  // is.
  if (max_list_size != 0) max_nack_list_size_ = max_list_size;
  for (VCMReceiver* receiver : {&receiver_, &dual_receiver_}) {
    receiver->jitter_buffer().SetNackSettings(max_list_size, max_packet_age,
                                              max_incomplete_time_ms);
  }
}

void VideoReceiver::SetPendingDecoderSetting(const std::shared_ptr<BcManager>& manager) {
  std::lock_guard guard(manager_lock_);
  manager_ = manager;
}

bool VideoReceiver::NackIsOn() {
  return receiver_.jitter_buffer().NackEnabled() || dual_receiver_.State() != kPassive;
}

// With the last statistics at 5000, the last NACK at 5400 and now at 5404, the statistics are due
// at 6000 and the NACK at 5410, so the answer is 6. What is overdue gives 0.
int32_t VideoReceiver::TimeUntilNextProcess() {
  const int64_t now_ms = clock_->NowMs();
  int64_t next_ms = last_statistics_ms_ + kStatisticsPeriodMs;
  if (NackIsOn()) next_ms = std::min(next_ms, last_nack_ms_ + kNackPeriodMs);
  return static_cast<int32_t>(std::max<int64_t>(next_ms - now_ms, 0));
}

int32_t VideoReceiver::Process() {
  const int64_t now_ms = clock_->NowMs();
  if (now_ms - last_statistics_ms_ >= kStatisticsPeriodMs) {
    // Counts from now, not from when it was due: a call that comes 300 ms late moves the later
    // reports by as much.
    last_statistics_ms_ = now_ms;
    ReportStatistics();
  }
  if (now_ms - last_nack_ms_ < kNackPeriodMs) return kVcmOk;
  last_nack_ms_ = now_ms;
  // Without this callback the list is not even made, so no key frame is requested from here
  // either.
  if (!packet_request_callback_.IsSet()) return kVcmOk;
  std::vector<uint16_t> missing;
  const int32_t result = NackList(&missing);
  if (!missing.empty()) {
    packet_request_callback_.Tell(
        [&](VCMPacketRequestCallback& callback) { callback.ResendPackets(missing); });
  }
  return result;
}

void VideoReceiver::ReportStatistics() {
  // The figures are gathered inside the calls, so nothing is computed for a callback that is not
  // set.
  statistics_callback_.Tell([&](VCMReceiveStatisticsCallback& callback) {
    uint32_t frame_rate, bitrate;
    receiver_.jitter_buffer().IncomingRateStatistics(&frame_rate, &bitrate);
    callback.ReceiveStatistics(bitrate, frame_rate);
  });
  timing_callback_.Tell([&](VCMDecoderTimingCallback& callback) {
    const VCMTimings t = timing_.GetTimings();
    callback.OnDecoderTiming(t.last_decode, t.max_decode, t.current_delay, t.target_delay,
                             t.jitter_delay, t.min_playout_delay, t.render_delay);
  });
  buffer_size_callback_.Tell([&](VCMRenderBufferSizeCallback& callback) {
    callback.RenderBufferSizeMs(receiver_.RenderBufferSizeMs());
  });
}

int32_t VideoReceiver::NackList(std::vector<uint16_t>* list) {
  bool key_frame_needed = false;
  *list = receiver_.jitter_buffer().GetNackList(&key_frame_needed);
  // The dual receiver's gaps are asked about only when the primary one misses nothing, so one list
  // never mixes both.
  if (list->empty() && dual_receiver_.State() != kPassive) {
    *list = dual_receiver_.jitter_buffer().GetNackList(&key_frame_needed);
  }
  // A list of exactly the limit still passes. A longer one is emptied, so Process sends nothing
  // and returns kVcmMemory.
  if (list->size() > max_nack_list_size_) {
    list->clear();
    trace_.Error("Out of memory");
    return kVcmMemory;
  }
  if (!key_frame_needed) return kVcmOk;
  trace_.Warning("Failed to get NACK list, requesting key frame");
  // The list stays filled, so Process can ask for packets as well as the key frame.
  return RequestKeyFrame();
}

// Shared by both kinds of request. Non-negative answers of the callback all become kVcmOk, which
// lets AnswerDecodeResult compare with that one value; negative ones are passed on.
template <typename Request>
int32_t VideoReceiver::AskSender(Request request) {
  if (!frame_type_callback_.IsSet()) {
    trace_.Warning("No frame type request callback registered");
    return kVcmMissingCallback;
  }
  const int32_t result = frame_type_callback_.Call<int32_t>(kVcmOk, request);
  if (result >= 0) return kVcmOk;
  trace_.Error("Failed to request key frame");
  return result;
}

int32_t VideoReceiver::RequestKeyFrame() {
  return AskSender([this](VCMFrameTypeCallback& callback) {
    return callback.RequestKeyFrame(static_cast<uint32_t>(id_));
  });
}

int32_t VideoReceiver::RequestSliceLossIndication(uint64_t picture_id) {
  return AskSender([=](VCMFrameTypeCallback& callback) {
    return callback.SliceLossIndicationRequest(picture_id);
  });
}

}  // namespace OrvanRTC
