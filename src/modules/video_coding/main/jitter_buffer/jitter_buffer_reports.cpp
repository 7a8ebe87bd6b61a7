// What the jitter buffer tells others: the packets to send again, rates and counters, and its whole
// self for a second decoder.
#include <algorithm>

#include "common/numbers.h"
#include "common/wrapping.h"
#include "modules/video_coding/main/jitter_buffer/jitter_buffer.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kUnknownRttMs = 200;  // the value before the first measurement
constexpr uint32_t kTicksPerMs = 90;

}  // namespace

// Turning NACK off also drops the missing numbers gathered so far, so none are left over when it
// is turned on again. A negative high_rtt_ms means no upper limit.
void VCMJitterBuffer::SetNackMode(bool enabled, int32_t low_rtt_ms, int32_t high_rtt_ms) {
  std::lock_guard guard(lock_);
  nack_ = enabled;
  if (!enabled) missing_.Clear();
  low_rtt_nack_ms_ = low_rtt_ms;
  high_rtt_nack_ms_ = high_rtt_ms;
  // A round-trip time still at its starting value must not count as measured: against a limit of
  // 150 the assumed 200 would reset the NACK count below, while 0 does not.
  if (rtt_ms_ == kUnknownRttMs && high_rtt_ms != -1) rtt_ms_ = 0;
  if (!enabled || (high_rtt_ms >= 0 && rtt_ms_ >= static_cast<uint32_t>(high_rtt_ms))) {
    jitter_estimator_.ResetNackCount();
  }
}

bool VCMJitterBuffer::NackEnabled() const {
  std::lock_guard guard(lock_);
  return nack_;
}

void VCMJitterBuffer::SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                                      int32_t max_incomplete_time_ms) {
  std::lock_guard guard(lock_);
  max_nack_list_size_ = max_list_size;
  max_packet_age_ = max_packet_age;
  max_incomplete_time_ms_ = max_incomplete_time_ms;
}

// False when the list had to be thrown away and no key frame was left.
bool VCMJitterBuffer::UpdateNackList(uint16_t number) {
  // With NACK off no gaps are kept, and the caller sees success.
  if (!nack_) return true;
  // What the decoder has already passed is no longer worth asking for. With 10 as the latest
  // received, 14 as the last decoded and 17 arriving, just 15 and 16 are added.
  if (!last_decoded_.in_initial_state()) {
    latest_received_ = LatestSequenceNumber(latest_received_, last_decoded_.sequence_number());
  }
  // A number that is not newer is a late or repeated packet, so it can only fill a gap.
  if (!IsNewerSequenceNumber(number, latest_received_)) {
    missing_.Remove(number);
    return true;
  }
  // This does not move latest_received_ on to number; unless that happens before the next newer
  // packet, the same gap is added again.
  missing_.AddBetween(latest_received_, number);
  if (missing_.size() > max_nack_list_size_ && !HandleTooLargeNackList()) return false;
  return PacketAge(number) <= max_packet_age_ || HandleTooOldPackets(number);
}

// The cast keeps the distance right across the wrap: from 65534 to 3 it is 5.
int32_t VCMJitterBuffer::PacketAge(uint16_t latest) const {
  return missing_.empty() ? 0 : static_cast<uint16_t>(latest - missing_.Oldest());
}

// Call this only with a list over the limit: otherwise the loop does not run and the result reads
// as if no key frame had been found. The result is that of the last recycling, and the loop ends
// only because recycling shortens the list.
bool VCMJitterBuffer::HandleTooLargeNackList() {
  trace_.Info(
      "OrvanRTC::VCMJitterBuffer::HandleTooLargeNackList: "
      "NACK list has grown too large: %zu > %zu",
      missing_.size(), max_nack_list_size_);
  bool key_frame_found = false;
  while (missing_.size() > max_nack_list_size_) key_frame_found = RecycleFramesUntilKeyFrame();
  return key_frame_found;
}

bool VCMJitterBuffer::HandleTooOldPackets(uint16_t latest) {
  trace_.Info(
      "OrvanRTC::VCMJitterBuffer::HandleTooOldPackets: "
      "NACK list contains too old sequence numbers: %d > %d",
      PacketAge(latest), max_packet_age_);
  bool key_frame_found = false;
  // Dropping frames moves the oldest missing number forward, so the age is worked out anew in each
  // round.
  while (!missing_.empty() && PacketAge(latest) > max_packet_age_) {
    key_frame_found = RecycleFramesUntilKeyFrame();
  }
  return key_frame_found;
}

// Matters only until something has been decoded. A key frame whose first packet is absent does not
// count, nor does a buffer without frames.
bool VCMJitterBuffer::StartsWithoutKeyFrame() const {
  if (!last_decoded_.in_initial_state()) return false;
  const VCMFrameBuffer* const next =
      decodable_frames_.empty() ? incomplete_frames_.Front() : decodable_frames_.Front();
  return !next || !next->IsKeyFrame() || !next->session().HaveFirstPacket();
}

// The time the decoder cannot get through yet: from the newest decodable frame or, without one,
// from the oldest incomplete frame, up to the newest incomplete one.
uint32_t VCMJitterBuffer::UndecodableTicks() const {
  if (incomplete_frames_.empty()) return 0;
  const VCMFrameBuffer* const start =
      decodable_frames_.empty() ? incomplete_frames_.Front() : decodable_frames_.Back();
  return incomplete_frames_.Back()->Timestamp() - start->Timestamp();
}

// Before handing out the list this checks three things in turn: a start without a key frame, a
// list that is too long, and too long a stretch that cannot be decoded. An empty result with the
// request set means that a key frame is wanted instead of packets.
std::vector<uint16_t> VCMJitterBuffer::GetNackList(bool* request_key_frame) {
  std::lock_guard guard(lock_);
  *request_key_frame = false;
  if (!nack_) return {};
  if (StartsWithoutKeyFrame()) {
    const auto has_data = [](const FrameList& list) {
      return std::any_of(list.begin(), list.end(), [](const VCMFrameBuffer* frame) {
        return frame->GetState() != kStateEmpty;
      });
    };
    // Looked up before the recycling, which takes frames away. Frames without any data do not
    // justify a request for a key frame, since perhaps nothing has been sent yet.
    const bool have_data = has_data(incomplete_frames_) || has_data(decodable_frames_);
    if (have_data) {
      trace_.Info("OrvanRTC::VCMJitterBuffer::GetNackList: First frame is not key; Recycling.");
    }
    if (!RecycleFramesUntilKeyFrame()) {
      *request_key_frame = have_data;
      return {};
    }
  }
  // The limit may have been lowered since the last packet. A failure here does not end the method,
  // so the shortened list can go out together with the request.
  if (missing_.size() > max_nack_list_size_) *request_key_frame = !HandleTooLargeNackList();

  // Worked out in 64 bits, as a large limit times 90 would not fit in 32; 500 ms give 45000 ticks.
  // A limit of 0 or less turns the check off.
  const int64_t max_ticks = int64_t{kTicksPerMs} * max_incomplete_time_ms_;
  const uint32_t ticks = UndecodableTicks();
  if (max_incomplete_time_ms_ > 0 && ticks > max_ticks) {
    trace_.Info("OrvanRTC::VCMJitterBuffer::GetNackList: Too long non-decodable duration: %u > %d",
                ticks, static_cast<int32_t>(max_ticks));
    const VCMFrameBuffer* key_frame = nullptr;
    // There is no early exit, so the last key frame in the list wins and the fewest frames stay
    // waiting.
    for (const VCMFrameBuffer* frame : incomplete_frames_) {
      if (frame->IsKeyFrame()) key_frame = frame;
    }
    if (!key_frame) {
      *request_key_frame = true;
      return {};
    }
    BeginWithKeyFrame(*key_frame);
  }
  // A copy, so the caller can read it after the lock is released.
  return {missing_.begin(), missing_.end()};
}

// Works out new rates at most once a second as long as both stored rates are above 0; a stored 0
// leads to a new calculation at once. The bitrate is rounded down to a multiple of 10: 123456 bits
// in 1000 ms give 123450.
void VCMJitterBuffer::IncomingRateStatistics(uint32_t* frame_rate, uint32_t* bitrate) {
  std::lock_guard guard(lock_);
  const int64_t now_ms = clock_->NowMs();
  const int64_t elapsed_ms = now_ms - last_rates_ms_;
  if (elapsed_ms < 1000 && incoming_frame_rate_ > 0 && incoming_bitrate_ > 0) {
    *frame_rate = incoming_frame_rate_;
    *bitrate = incoming_bitrate_;
    return;
  }
  last_rates_ms_ = now_ms;
  if (incoming_frames_ == 0) {
    *frame_rate = *bitrate = incoming_frame_rate_ = incoming_bitrate_ = 0;
    return;
  }
  // Two calls in the same millisecond, or a clock that went back, must not lead to a division by
  // zero or a huge interval.
  const auto interval_ms = static_cast<uint64_t>(std::max<int64_t>(elapsed_ms, 1));
  const float exact =
      0.5f + 1000.0f * static_cast<float>(incoming_frames_) / static_cast<float>(interval_ms);
  const uint32_t rate = std::max(FloatTo<uint32_t>(exact), 1u);
  *frame_rate = (incoming_frame_rate_ + rate) / 2;
  // The new rate itself is stored, not the mean handed out: after 20, a rate of 30 reports 25 now.
  incoming_frame_rate_ = rate;
  *bitrate = incoming_bitrate_ = static_cast<uint32_t>(10 * (100 * incoming_bits_ / interval_ms));
  incoming_frames_ = 0;
  incoming_bits_ = 0;
}

// Golden frames count as key frames, and alternate reference frames as delta frames.
VCMFrameCount VCMJitterBuffer::FrameStatistics() const {
  std::lock_guard guard(lock_);
  return {received_[kVideoFrameKey] + received_[kVideoFrameGolden],
          received_[kVideoFrameDelta] + received_[kVideoFrameAltRef]};
}

uint32_t VCMJitterBuffer::DiscardedPackets() const {
  std::lock_guard guard(lock_);
  return discarded_packets_;
}

// With nothing decodable, up to one incomplete frame still passes as an unbroken sequence; two or
// more do not.
bool VCMJitterBuffer::CompleteSequenceWithNextFrame() {
  std::lock_guard guard(lock_);
  CleanUpOldOrEmptyFrames();
  if (!decodable_frames_.empty()) return decodable_frames_.Front()->IsComplete();
  return incomplete_frames_.size() <= 1;
}

// Covers decodable frames only, and both ends are 0 when there are none.
void VCMJitterBuffer::RenderBufferSize(uint32_t* start, uint32_t* end) {
  std::lock_guard guard(lock_);
  CleanUpOldOrEmptyFrames();
  *start = decodable_frames_.empty() ? 0 : decodable_frames_.Front()->Timestamp();
  *end = decodable_frames_.empty() ? 0 : decodable_frames_.Back()->Timestamp();
}

uint32_t VCMJitterBuffer::LastDecodedTimestamp() const {
  std::lock_guard guard(lock_);
  return last_decoded_.timestamp();
}

size_t VCMJitterBuffer::MemoryBytes() const {
  std::lock_guard guard(lock_);
  return MemoryBytesLocked();
}

// Both locks are taken together, so two buffers copying from each other cannot deadlock. The other
// buffer must not be this one, whose frames are freed before the copying. The NACK mode and its
// limits stay as they are here.
void VCMJitterBuffer::CopyFrom(const VCMJitterBuffer& other) {
  std::scoped_lock guard(lock_, other.lock_);
  incoming_frame_rate_ = other.incoming_frame_rate_;
  incoming_frames_ = other.incoming_frames_;
  last_rates_ms_ = other.last_rates_ms_;
  incoming_bits_ = other.incoming_bits_;
  incoming_bitrate_ = other.incoming_bitrate_;
  drop_count_ = other.drop_count_;
  consecutive_old_packets_ = other.consecutive_old_packets_;
  discarded_packets_ = other.discarded_packets_;
  std::copy(std::begin(other.received_), std::end(other.received_), received_);
  jitter_estimator_.CopyFrom(other.jitter_estimator_);
  inter_frame_delay_ = other.inter_frame_delay_;
  waiting_sample_ = other.waiting_sample_;
  rtt_ms_ = other.rtt_ms_;
  first_packet_since_reset_ = other.first_packet_since_reset_;
  last_decoded_ = other.last_decoded_;
  error_mode_ = other.error_mode_;
  missing_ = other.missing_;
  latest_received_ = other.latest_received_;
  average_packets_per_frame_ = other.average_packets_per_frame_;
  averaged_frames_ = other.averaged_frames_;

  const auto copy = [this](const FrameList& from, FrameList* to) {
    // Giving back the old frames first lets the pool serve the copies before it has to grow.
    for (VCMFrameBuffer* frame : *to) Free(frame);
    to->Clear();
    for (const VCMFrameBuffer* frame : from) {
      // When the pool cannot grow, the rest of this list is left out.
      if (free_frames_.empty() && !GrowPool()) return;
      VCMFrameBuffer* const own = free_frames_.back();
      free_frames_.pop_back();
      *own = *frame;
      to->Insert(own);
    }
  };
  copy(other.decodable_frames_, &decodable_frames_);
  copy(other.incomplete_frames_, &incomplete_frames_);
}

}  // namespace OrvanRTC
