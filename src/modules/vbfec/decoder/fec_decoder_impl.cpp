#include "modules/vbfec/decoder/fec_decoder_impl.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "common/byte_order.h"
#include "common/wrapping.h"
#include "modules/vbfec/reports.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kTicksPerMs = 90;
constexpr int64_t kMaxStallMs = 5000;
constexpr int64_t kMaxOldMs = 1000;     // in which only frames before the last one come
constexpr int32_t kFirstNumbers = 100;  // by which a sender is known that counts anew
constexpr int64_t kMaxHeadWaitMs = 150;
constexpr int64_t kMaxPacketWaitMs = 300;  // the packets of a narrow way are that far apart
constexpr int kLostKeyRepeats = 4;
constexpr int64_t kLostKeyRepeatMs = 250;  // what fills the way back has passed by then
constexpr size_t kMostUnfinished = 2;      // frames without a report, or the way seems full
constexpr double kMuchLoss = 0.1;          // of the packets
constexpr size_t kQueueReleasesAt = 180;   // frames
// A host that holds up the decode thread must not fill the memory.
constexpr size_t kMaxQueuedFrames = 360;
constexpr size_t kMaxQueuedBytes = 16 << 20;
constexpr auto kPollInterval = std::chrono::milliseconds(10);
constexpr size_t kMaxFrameBytes = 512 << 10;
static_assert(kMaxFrameBytes >= kMaxFecPackets * (kMaxReceivedPacket - kFecHeaderSize));

// On the wire the lowest two bits may carry the sender's orientation.
int32_t PayloadTypeClass(uint8_t wire_type) {
  constexpr uint8_t kWithoutOrientation = 0x7C;
  switch (wire_type & kWithoutOrientation) {
    case kOwnPayloadTypeVP8:
    case kPayloadTypeVP8:
      return kPayloadTypeVP8;
    case kOwnPayloadTypeH264:
    case (kPayloadTypeH264 & kWithoutOrientation):
      return kPayloadTypeH264;
    default:
      return wire_type;
  }
}

}  // namespace

std::shared_ptr<FecDecoder> FecDecoder::Create(uint32_t uid, std::shared_ptr<BcManager> manager,
                                               Clock* clock) {
  auto decoder = std::make_shared<FecDecoderImpl>(uid, std::move(manager), clock);
  FecDecoderImpl::StartDecodeThread(decoder);
  // The thread has a share, too, so the users get one of their own, whose end stops the thread.
  FecDecoder* const interface = decoder.get();
  return {interface, [decoder](FecDecoder*) mutable {
            if (decoder->IsWorthWaitingFor()) decoder->StopDecodeThread();
            // The manager's weak pointer keeps this function, and the decoder keeps the manager.
            decoder.reset();
          }};
}

FecDecoderImpl::FecDecoderImpl(uint32_t uid, std::shared_ptr<BcManager> manager, Clock* clock)
    : uid_(uid),
      manager_(std::move(manager)),
      clock_(clock),
      output_(std::make_unique_for_overwrite<uint8_t[]>(kMaxFrameBytes)) {}

FecDecoderImpl::~FecDecoderImpl() = default;

void FecDecoderImpl::StartDecodeThread(const std::shared_ptr<FecDecoderImpl>& decoder) {
  decoder->thread_ = ThreadWrapper::Create(
      [](void* object) { return static_cast<FecDecoderImpl*>(object)->RunDecodeThread(); },
      std::shared_ptr<void>(decoder), kHighestPriority, "videoDecodeThread");
  uint32_t thread_id = 0;
  if (decoder->thread_ && decoder->thread_->Start(thread_id)) return;
  decoder->trace_.Error(decoder->thread_ ? "Could not START video decode thread"
                                         : "Could not create video decode thread");
  decoder->thread_.reset();
  decoder->RequestStop();
}

int32_t FecDecoderImpl::Decode(std::span<const uint8_t> packet, bool first_frame) {
  FecPacketInfo info;
  if (packet.size() <= kFecHeaderSize || packet.size() > kMaxReceivedPacket ||
      !FEC_RTP_get_info(packet, info)) {
    trace_.Error("%s: invalid zoq packet", "OrvanRTC::FecDecoder::GetPacketInfo");
    return kFecPacketRefused;
  }
  Messages messages;
  int32_t result = kFecPacketRefused;
  bool stalled = false;
  bool wake = false;
  {
    std::lock_guard guard(lock_);
    if (stopped_) return kFecPacketRefused;
    const int64_t now_ms = clock_->NowMs();
    if (const auto figures = bandwidth_.OnPacket(now_ms, info, packet.size())) {
      ReportNetwork(*figures, messages);
    }
    has_waited_ |= !bandwidth_.PassesAtOnce();
    result = Insert(info, packet, first_frame, now_ms, messages);
    if (result == kFecPacketAccepted) {
      if (last_progress_ms_ < 0) last_progress_ms_ = now_ms;
      // Old numbers keep new frames out. Where they go on, the way is narrow or loses much.
      stalled = now_ms - last_progress_ms_ > kMaxStallMs && !collector_.IsNewest(info);
      // So does a single packet with a number far ahead.
      const bool misled = old_since_ms_ >= 0 && now_ms - old_since_ms_ > kMaxOldMs;
      if (stalled || misled) Reset();
    }
    wake = wake_;
  }
  if (wake) woken_.notify_one();
  if (stalled) FecPrint("FEC status not updated for 5000 ms, reset\n");
  Send(messages);
  return result;
}

int32_t FecDecoderImpl::Insert(const FecPacketInfo& info, std::span<const uint8_t> packet,
                               bool first_frame, int64_t now_ms, Messages& messages) {
  if (!info.IsValid()) {
    trace_.Error("%s: invalid zoq packet", "OrvanRTC::FecDecoder::GetPacketInfo");
    return kFecPacketRefused;
  }
  payload_type_ = PayloadTypeClass(info.payload_type);
  const auto number = static_cast<int32_t>(info.frame_number);
  const int32_t last = collector_.LastReleased();

  if (number > last) {
    if (number < kFirstNumbers && collector_.HasOlderAhead(info)) Reset();
    if (!pictures_.Covers(info.frame_number)) {
      pictures_.BeginAt(info.frame_number);
      SetIntraRequestPending(now_ms);
      ReportPictures(false, messages);
      return kFecPacketRefused;
    }
    const auto added = collector_.Add(info, packet, payload_type_, first_frame, now_ms);
    if (added == FrameCollector::Added::kRefused) return kFecPacketRefused;
    if (added == FrameCollector::Added::kNothingNew) return kFecPacketAccepted;
    losses_.OnPacket(info.sequence_number, info.index, info.n + info.g);
    last_packet_ms_ = now_ms;
    lost_key_ = {};
    old_since_ms_ = -1;
    const bool queued = QueueNextFrame(now_ms, "OrvanRTC::FecDecoder::Decode", messages);
    // The decode thread also looks after frames that wait for others, and after key frames that
    // wait for packets.
    if (queued || added == FrameCollector::Added::kFrameCompleted || first_frame) wake_ = true;
    if (!queued) ReportLostPictures(info, messages);
    return queued ? kFecFrameCompleted : kFecPacketAccepted;
  }
  // A sender that has begun anew, perhaps a moment after its start. What is only late is older in
  // its timestamp, too, and from the same encoder.
  const bool begins_anew = info.ssrc != collector_.LastSsrc() ||
                           IsNewerTimestamp(info.timestamp, collector_.LastTimestamp());
  if (number == last && !begins_anew) {
    if (!losses_.IsRestarting()) {
      losses_.OnPacket(info.sequence_number, info.index, info.n + info.g);
    }
    return kFecPacketAccepted;
  }
  if (number < kFirstNumbers && (begins_anew || static_cast<int64_t>(last) - number > 60)) {
    trace_.Warning("Fec decoder reset, last output frn %u curr %u", static_cast<uint32_t>(last),
                   info.frame_number);
    Reset();
    return kFecDecoderReset;
  }
  if (number < last && old_since_ms_ < 0) old_since_ms_ = now_ms;
  return kFecPacketAccepted;  // late
}

bool FecDecoderImpl::QueueNextFrame(int64_t now_ms, const char* caller, Messages& messages) {
  std::unique_ptr<ReceivedFrame> frame = collector_.TakeNext(now_ms);
  if (!frame) return false;
  last_progress_ms_ = now_ms;
  has_waited_ = false;
  losses_.OnFrameReleased(frame->first_sequence_number, frame->n + frame->g, frame->g > 0);
  if (frame->number == 0 || frame->is_first) {
    pictures_.MarkDelivered(static_cast<uint32_t>(frame->number));
    FecLog(FecLogCategory::kFecDecode, FecLogLevel::kInfo,
           "%s First frame, call try_good_bad_picture before decode it.", caller);
    ReportPictures(true, messages);
  }
  queued_bytes_ += frame->MemoryBytes();
  queue_.push_back(std::move(frame));
  if (queue_.size() > kMaxQueuedFrames || queued_bytes_ > kMaxQueuedBytes) {
    Reset();
    messages.push_back({kMessageIntraRequest, {}});
  }
  return true;
}

FecDecoderImpl::Next FecDecoderImpl::ProcessDecode() {
  Messages messages;
  std::shared_ptr<FecFrameReceiver> receiver;
  std::unique_ptr<ReceivedFrame> frame;
  int32_t frame_flags = 0;
  Next next = Next::kNow;
  {
    std::lock_guard guard(lock_);
    if (stopped_) return Next::kWhenWoken;
    receiver = receiver_.lock();
    if (!receiver) return Next::kWhenWoken;
    const int64_t now_ms = clock_->NowMs();
    const bool queued = QueueNextFrame(now_ms, "OrvanRTC::FecDecoder::ProcessDecode", messages);
    frame = PickFrame(now_ms);
    frame_flags = scaled_;
    if (!queued && !frame) {
      const bool waiting = !queue_.empty() || collector_.HasCompleteFrame() ||
                           WaitsForPackets(now_ms, messages) || RepeatsReport(now_ms, messages);
      next = waiting ? Next::kSoon : Next::kWhenWoken;
    }
  }
  Send(messages);
  if (!frame) return next;

  ReceivedRtpHeader header;
  header.header.markerBit = true;
  header.header.payloadType = static_cast<uint8_t>(frame->payload_type);
  header.header.timestamp = frame->timestamp;
  header.frame_type = kVideoFrameDelta;
  header.video.isFirstPacket = true;
  header.video.codec = frame->payload_type == kPayloadTypeVP8 ? kRtpVideoVP8 : kRtpVideoH264;
  if (header.video.codec == kRtpVideoH264) {
    header.video.h264.frameNumber = static_cast<uint32_t>(frame->number);
  }
  header.arrival_time_ms = frame->completed_ms;
  const size_t size = JoinPackets(*frame, {output_.get(), kMaxFrameBytes});
  receiver->OnFecFrame(uid_, {output_.get(), size}, header, frame_flags);

  std::lock_guard guard(lock_);
  collector_.Recycle(std::move(frame));
  return next;
}

// What is missing on a way without a queue won't come any more.
void FecDecoderImpl::ReportLostPictures(const FecPacketInfo& info, Messages& messages) {
  if (collector_.Frames() <= kMostUnfinished || has_waited_) return;
  if (!queue_.empty() || collector_.HasCompleteFrame() || !collector_.IsNewest(info)) return;
  if (pictures_.MarkLostBefore(info.frame_number)) ReportPictures(false, messages);
}

// Its sender may wait for a report on a key frame, and send nothing else until then.
bool FecDecoderImpl::WaitsForPackets(int64_t now_ms, Messages& messages) {
  const ReceivedFrame* const frame = collector_.UnfinishedKeyFrame();
  if (!frame || last_packet_ms_ < 0) return false;
  if (now_ms - last_packet_ms_ <= kMaxPacketWaitMs) return true;
  last_packet_ms_ = -1;
  Messages report;
  // How fast the first one came tells its sender how fast the next one may leave.
  if (collector_.LastReleased() < 0 && frame->Kbps() > 0) {
    ReportNetwork({.bandwidth_kbps = frame->Kbps()}, report);
  }
  const auto number = static_cast<uint32_t>(frame->number);
  pictures_.MarkDelivered(number);
  pictures_.MarkUndecodable(number);
  ReportPictures(true, report);
  messages.insert(messages.end(), report.begin(), report.end());
  lost_key_ = {std::move(report), kLostKeyRepeats, now_ms};
  return true;
}

// The way back may be full, too, of a picture that gets lost itself.
bool FecDecoderImpl::RepeatsReport(int64_t now_ms, Messages& messages) {
  if (lost_key_.repeats_left == 0) return false;
  if (now_ms - lost_key_.sent_ms < kLostKeyRepeatMs) return true;
  messages.insert(messages.end(), lost_key_.messages.begin(), lost_key_.messages.end());
  lost_key_.sent_ms = now_ms;
  return --lost_key_.repeats_left > 0;
}

std::unique_ptr<ReceivedFrame> FecDecoderImpl::PickFrame(int64_t now_ms) {
  if (queue_.empty()) return nullptr;
  const bool held_back =
      last_played_timestamp_ &&
      TimestampDifference(queue_.back()->timestamp, *last_played_timestamp_) < jitter_delay_ticks_;
  if (held_back && queue_.size() <= kQueueReleasesAt) {
    if (head_wait_ms_ < 0) head_wait_ms_ = now_ms;
    if (now_ms - head_wait_ms_ <= kMaxHeadWaitMs) return nullptr;
  }
  std::unique_ptr<ReceivedFrame> frame = std::move(queue_.front());
  queue_.pop_front();
  queued_bytes_ -= frame->MemoryBytes();
  head_wait_ms_ = -1;
  last_played_timestamp_ = frame->timestamp;
  last_handed_out_ = frame->number;
  // Not earlier: the report on a frame before it would tell that this one was decoded.
  if (frame->number != 0 && !frame->is_first) {
    pictures_.MarkDelivered(static_cast<uint32_t>(frame->number));
  }
  return frame;
}

bool FecDecoderImpl::RunDecodeThread() {
  const Next next = ProcessDecode();
  std::unique_lock guard(lock_);
  const auto woken = [this] { return wake_ || stopped_; };
  if (next == Next::kSoon) woken_.wait_for(guard, kPollInterval, woken);
  if (next == Next::kWhenWoken) woken_.wait(guard, woken);
  wake_ = false;
  return !stopped_;
}

void FecDecoderImpl::Reset() {
  collector_.Reset();
  for (auto& frame : queue_) collector_.Recycle(std::move(frame));
  queue_.clear();
  queued_bytes_ = 0;
  last_progress_ms_ = -1;
  old_since_ms_ = -1;
  lost_key_ = {};
  head_wait_ms_ = -1;
  last_played_timestamp_.reset();
  pictures_.Reset();
  losses_.Restart();
}

void FecDecoderImpl::OnDecodingResult(bool idr_frame, int32_t result) {
  Messages messages;
  {
    std::lock_guard guard(lock_);
    FecLog(FecLogCategory::kFecDecode, FecLogLevel::kInfo,
           "%s frame_number_dec %d. correct_decoded_flag %d. get_IDR_frame_flag %d.",
           "OrvanRTC::FecDecoder::AfterDecodeAFrame", last_handed_out_, result == 0, idr_frame);
    if (result == 0) {
      intra_request_pending_ = false;
    } else if (!pictures_.MarkUndecodable(static_cast<uint32_t>(last_handed_out_))) {
      SetIntraRequestPending(clock_->NowMs());
    }
    ReportPictures(idr_frame, messages);
  }
  Send(messages);
}

// No request leaves here, whatever the text says: the report on pictures that follows tells the
// sender. The text comes once until a picture can be decoded.
void FecDecoderImpl::SetIntraRequestPending(int64_t now_ms) {
  if (intra_request_pending_) return;
  intra_request_pending_ = true;
  FecLog(FecLogCategory::kFecDecode, FecLogLevel::kInfo, "%s Send intra request at time %u.",
         "OrvanRTC::FecDecoder::Decode", static_cast<uint32_t>(now_ms));
}

bool FecDecoderImpl::ReportsLeave() const { return payload_type_ != kPayloadTypeH264 || !scaled_; }

void FecDecoderImpl::ReportPictures(bool idr_frame, Messages& messages) {
  const Messages reports = pictures_.Take();
  if (!ReportsLeave()) return;
  // So much depends on a key frame that its report must not get lost. Where much gets lost the
  // others must not, either: without reports a way looks full.
  for (int copies = idr_frame ? 3 : loses_much_ ? 2 : 1; copies > 0; --copies) {
    messages.insert(messages.end(), reports.begin(), reports.end());
  }
}

void FecDecoderImpl::ReportNetwork(const BandwidthFigures& figures, Messages& messages) {
  const LossFigures losses = losses_.Report();
  loses_much_ = losses.loss_rate > kMuchLoss;
  const int64_t bandwidth_kbps = static_cast<int64_t>(figures.bandwidth_kbps) * bandwidth_scale_;
  FecLog(FecLogCategory::kBcMessage, FecLogLevel::kInfo,
         "%s bandwidth %d, packet_loss_rate_rec_ %f, max_burst_rec_ %d, most_often_burst %d, "
         "most_often_burst_count %d, indicator %d, accumulated_indicator %d.",
         "OrvanRTC::FecDecoder::ReportNetworkStatistics", static_cast<int>(bandwidth_kbps),
         losses.loss_rate, losses.max_burst, losses.most_often_burst, losses.most_often_burst_count,
         figures.delay_indicator, figures.accumulated_indicator_ms);
  if (!ReportsLeave()) return;
  constexpr uint32_t kZero = 0x80000000;  // of signed values on the wire
  BackChannelMessage message{kMessageNetworkStatistics | 0x80,
                             std::vector<uint8_t>(kNetworkStatisticsSize)};
  BigEndianWriter writer(message.payload);
  writer.Write16(static_cast<uint16_t>(std::clamp<int64_t>(bandwidth_kbps, 0, UINT16_MAX)));
  writer.Write8(kPacketLossRate);
  writer.Write16(static_cast<uint16_t>(losses.loss_rate * 32768));
  writer.Write8(kPacketLossBurst);
  writer.Write8(static_cast<uint8_t>(losses.max_burst));
  writer.Write8(static_cast<uint8_t>(losses.most_often_burst));
  writer.Write8(static_cast<uint8_t>(losses.most_often_burst_count));
  writer.Write8(kBandwidthIndicate);
  writer.Write32(kZero + static_cast<uint32_t>(figures.delay_indicator));
  writer.Write32(kZero + static_cast<uint32_t>(figures.accumulated_indicator_ms));
  if (loses_much_ && bandwidth_.PassesAtOnce()) messages.push_back(message);
  messages.push_back(std::move(message));
}

void FecDecoderImpl::Send(const Messages& messages) {
  for (const BackChannelMessage& message : messages) manager_->SendMessage(message);
}

void FecDecoderImpl::RegisterFrameCallback(std::weak_ptr<FecFrameReceiver> receiver) {
  std::lock_guard guard(lock_);
  receiver_ = std::move(receiver);
  wake_ = true;
  woken_.notify_one();
}

void FecDecoderImpl::SetBandwidthScale(int32_t scale) {
  std::lock_guard guard(lock_);
  bandwidth_scale_ = scale;
  scaled_ = scale != 1;
  bandwidth_.Close();
  Reset();
}

int32_t FecDecoderImpl::SetJitterDelayMs(int32_t ms) {
  if (ms < 0) return -1;
  std::lock_guard guard(lock_);
  jitter_delay_ticks_ =
      static_cast<int32_t>(std::min<int64_t>(ms, INT32_MAX / kTicksPerMs)) * kTicksPerMs;
  return 0;
}

int32_t FecDecoderImpl::GetJitterDelayMs() const {
  std::lock_guard guard(lock_);
  return jitter_delay_ticks_ / kTicksPerMs;
}

void FecDecoderImpl::RequestStop() {
  std::lock_guard guard(lock_);
  stopped_ = true;
  woken_.notify_one();
}

bool FecDecoderImpl::StopDecodeThread() {
  RequestStop();
  if (!thread_ || thread_->Stop()) return true;
  runs_on_alone_ = true;
  trace_.Error("Could not STOP video decode thread");
  return false;
}

void FecDecoderImpl::send_intra_request() { manager_->SendMessage({kMessageIntraRequest, {}}); }

double FecDecoderImpl::UnrepairedLoss() const {
  std::lock_guard guard(lock_);
  return losses_.UnrepairedLoss();
}

}  // namespace OrvanRTC
