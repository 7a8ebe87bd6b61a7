/*
 * Sorts the packets of one stream into pooled frames and hands these out for decoding.
 * InsertPacket finds or takes a frame, fills it and, once it can follow what was decoded, moves it
 * and its successors to the decodable list and wakes the waiting thread. NextComplete or
 * NextMaybeIncomplete names a timestamp, ExtractFrame takes that frame out and advances the
 * decoding state, and ReleaseFrame returns it to the pool. Between calls a frame is in the free
 * list, in one of the two frame lists or with whoever extracted it.
 */
#include "modules/video_coding/main/jitter_buffer/jitter_buffer.h"

#include <algorithm>

#include "common/wrapping.h"

namespace OrvanRTC {
namespace {

constexpr size_t kStartFrames = 6;
constexpr size_t kMaxFrames = 300;
// One frame may grow by 4 MB beyond this.
constexpr size_t kMaxMemoryBytes = 60000000;
constexpr uint32_t kMaxConsecutiveOldPackets = 300;
constexpr int64_t kMaxOnlyOldPacketsMs = 500;
constexpr uint32_t kDefaultRttMs = 200;
constexpr int64_t kLatePacketsMs = 2000;

}  // namespace

VCMJitterBuffer::VCMJitterBuffer(const Clock* clock, int32_t vcm_id, int32_t receiver_id,
                                 bool master)
    : clock_(clock),
      trace_(kModuleVideoCoding, (vcm_id << 16) + receiver_id),
      master_(master),
      last_rates_ms_(clock->NowMs()),
      jitter_estimator_(vcm_id, receiver_id),
      rtt_ms_(kDefaultRttMs) {
  for (size_t i = 0; i < kStartFrames; ++i) {
    frames_.push_back(std::make_unique<VCMFrameBuffer>());
    free_frames_.push_back(frames_.back().get());
  }
  trace_.Debug("JB(%p): Jitter buffer: start", static_cast<void*>(this));
}

VCMJitterBuffer::~VCMJitterBuffer() {
  trace_.Debug("JB(%p): Jitter buffer: stop", static_cast<void*>(this));
}

void VCMJitterBuffer::Flush() {
  std::lock_guard guard(lock_);
  FlushLocked();
}

// Separate from Flush because GetFrame gets here with the lock held, and a std::mutex must not be
// locked twice by one thread. Extracted frames lie in neither list, so they stay with their
// holder.
void VCMJitterBuffer::FlushLocked() {
  for (FrameList* list : {&decodable_frames_, &incomplete_frames_}) {
    for (VCMFrameBuffer* frame : *list) Free(frame);
    list->Clear();
  }
  last_decoded_.Reset();
  consecutive_old_packets_ = 0;
  only_old_packets_since_ms_ = -1;
  jitter_estimator_.Reset();
  inter_frame_delay_.Reset();
  waiting_sample_ = {};
  first_packet_since_reset_ = true;
  missing_.Clear();
  trace_.Debug("JB(%p): Jitter buffer: flush", static_cast<void*>(this));
}

// The frame that the packet belongs to, and the list that it lies in: none for a new one.
VCMFrameBufferResult VCMJitterBuffer::GetFrame(const VCMPacket& packet, VCMFrameBuffer** frame,
                                               FrameList** list) {
  *frame = nullptr;
  *list = nullptr;
  if (last_decoded_.IsOldPacket(packet)) {
    if (!packet.payload.empty()) {
      ++discarded_packets_;
      ++consecutive_old_packets_;
    }
    last_decoded_.UpdateOldPacket(packet);
    missing_.RemoveUpTo(last_decoded_.sequence_number());
    if (!StreamBeganAnew(packet)) return kOldPacket;
    FlushLocked();
    return kFlushIndicator;
  }
  consecutive_old_packets_ = 0;
  only_old_packets_since_ms_ = -1;
  // Must run before the search: it may recycle the very frame that the packet belongs to.
  LimitMemory();
  for (FrameList* candidate : {&incomplete_frames_, &decodable_frames_}) {
    *frame = candidate->Find(packet.timestamp);
    if (!*frame) continue;
    *list = candidate;
    return kNoError;
  }
  *frame = TakeFreeFrame();
  return *frame ? kNoError : kGeneralError;
}

// Late packets come among new ones, unless the sender counts from elsewhere now.
bool VCMJitterBuffer::StreamBeganAnew(const VCMPacket& old_packet) {
  if (consecutive_old_packets_ > kMaxConsecutiveOldPackets) return true;
  // Stragglers of the frame decoded last do not start the clock. Others do: with the first at 1000
  // ms, one at 1500 ms still counts as late, and one at 1501 ms means a new stream.
  if (old_packet.timestamp == last_decoded_.timestamp()) return false;
  const int64_t now_ms = clock_->NowMs();
  if (only_old_packets_since_ms_ < 0) only_old_packets_since_ms_ = now_ms;
  return now_ms - only_old_packets_since_ms_ > kMaxOnlyOldPacketsMs;
}

VCMFrameBuffer* VCMJitterBuffer::TakeFreeFrame() {
  if (free_frames_.empty() && !GrowPool()) {
    trace_.Info("OrvanRTC::VCMJitterBuffer::GetFrame: Unable to get empty frame; Recycling.");
    RecycleFramesUntilKeyFrame();
    if (free_frames_.empty()) return nullptr;
  }
  VCMFrameBuffer* const frame = free_frames_.back();
  free_frames_.pop_back();
  return frame;
}

bool VCMJitterBuffer::GrowPool() {
  if (frames_.size() == kMaxFrames) return false;
  // Each frame has an allocation of its own, so the raw pointers in the lists stay valid when
  // frames_ grows.
  frames_.push_back(std::make_unique<VCMFrameBuffer>());
  free_frames_.push_back(frames_.back().get());
  trace_.Debug("JB(%p) FB(%p): Jitter buffer  increased to:%d frames", static_cast<void*>(this),
               static_cast<void*>(frames_.back().get()), static_cast<int>(frames_.size()));
  return true;
}

void VCMJitterBuffer::Free(VCMFrameBuffer* frame) {
  frame->Reset();
  free_frames_.push_back(frame);
}

bool VCMJitterBuffer::IsFree(const VCMFrameBuffer* frame) const {
  return std::find(free_frames_.begin(), free_frames_.end(), frame) != free_frames_.end();
}

size_t VCMJitterBuffer::MemoryBytesLocked() const {
  size_t bytes = 0;
  for (const auto& frame : frames_) bytes += frame->MemoryBytes();
  return bytes;
}

void VCMJitterBuffer::LimitMemory() {
  while (MemoryBytesLocked() > kMaxMemoryBytes) {
    // Unused memory goes first, as that costs no frame. Frames recycled below may keep their
    // buffers, which the next round releases here. The loop ends because each recycling drops at
    // least one frame; what extracted frames hold is counted but cannot be released.
    for (VCMFrameBuffer* frame : free_frames_) frame->FreeMemory();
    if (incomplete_frames_.empty() && decodable_frames_.empty()) return;
    if (MemoryBytesLocked() > kMaxMemoryBytes) RecycleFramesUntilKeyFrame();
  }
}

VCMFrameBufferResult VCMJitterBuffer::InsertPacket(const VCMPacket& packet, bool* retransmitted) {
  std::lock_guard guard(lock_);
  *retransmitted = false;
  VCMFrameBuffer* frame;
  FrameList* list;
  VCMFrameBufferResult result = GetFrame(packet, &frame, &list);
  if (!frame) return result;

  const int64_t now_ms = clock_->NowMs();
  if (first_packet_since_reset_) inter_frame_delay_.Reset();
  if (packet.HasMedia()) UpdateWaitingSample(packet, now_ms);
  // Read before the packet goes in, so that a frame that was ready already is not counted or
  // placed a second time.
  const bool was_ready =
      frame->GetState() == kStateComplete || frame->GetState() == kStateDecodable;
  result = frame->InsertPacket(packet, now_ms, error_mode_,
                               {static_cast<int32_t>(rtt_ms_), average_packets_per_frame_});
  if (result == kIncomplete || result == kCompleteSession || result == kDecodableSession) {
    incoming_bits_ += 8 * packet.payload.size();
    if (first_packet_since_reset_) {
      latest_received_ = packet.sequence_number;
      first_packet_since_reset_ = false;
    } else {
      // Asked before UpdateNackList gets the same number, so that the answer cannot depend on what
      // that call does to the list.
      if (missing_.Contains(packet.sequence_number)) frame->IncrementNackCount();
      const bool key_frame_left = UpdateNackList(packet.sequence_number);
      latest_received_ = LatestSequenceNumber(latest_received_, packet.sequence_number);
      if (!key_frame_left) {
        trace_.Info(
            "OrvanRTC::VCMJitterBuffer::InsertPacket: "
            "Requesting key frame due to flushed NACK list.");
        result = kFlushIndicator;
      }
      // The frame may have been recycled while the missing packets were handled. Going on would
      // list or free it again, and a second entry in free_frames_ would hand it out twice.
      if (IsFree(frame)) return key_frame_left ? kNoError : kFlushIndicator;
    }
  }

  const auto take_out = [&] {
    if (list) list->Remove(frame);
    Free(frame);
  };
  switch (result) {
    case kIncomplete:
      // Only packets without media have come for this frame. If the decoding state can pass over
      // it, it goes back to the pool at once.
      if (frame->GetState() == kStateEmpty && last_decoded_.UpdateEmptyFrame(*frame)) {
        take_out();
        return kNoError;
      }
      if (!list) incomplete_frames_.Insert(frame);
      return result;
    case kCompleteSession:
    case kDecodableSession:
      *retransmitted = frame->IsRetransmitted();
      if (!was_ready) {
        if (result == kCompleteSession) CountFrame(*frame);
        // A ready frame that does not follow yet waits in incomplete_frames_, so that list holds
        // complete frames too. InsertDecodable fetches them later.
        if (IsContinuous(*frame)) {
          if (list) list->Remove(frame);
          InsertDecodable(frame);
        } else if (!list) {
          incomplete_frames_.Insert(frame);
        }
      }
      // Also needed when nothing was moved: a frame in the decodable list may just have become
      // complete, which is what NextComplete waits for.
      next_frame_changed_.notify_all();
      return result;
    case kSizeError:
    case kTimeStampError:
      take_out();
      return result;
    default:
      // A known frame stays in its list with what it has; one just taken from the pool would
      // otherwise be lost to it.
      if (!list) Free(frame);
      return result;
  }
}

void VCMJitterBuffer::CountFrame(const VCMFrameBuffer& frame) {
  const FrameType type = frame.session().frame_type();
  if (master_) {
    trace_.Debug("JB(%p) FB(%p): Complete frame added to jitterbuffer, size:%d type %d",
                 static_cast<const void*>(this), static_cast<const void*>(&frame),
                 static_cast<int>(frame.Length()), type);
  }
  ++incoming_frames_;
  if (type >= kVideoFrameKey && type <= kVideoFrameAltRef) ++received_[type];
}

bool VCMJitterBuffer::IsContinuousInState(const VCMFrameBuffer& frame,
                                          const VCMDecodingState& state) const {
  if (error_mode_ == kWithErrors) return true;
  const bool ready = frame.GetState() == kStateComplete || frame.GetState() == kStateDecodable;
  return ready && state.ContinuousFrame(frame);
}

bool VCMJitterBuffer::IsContinuous(const VCMFrameBuffer& frame) const {
  if (IsContinuousInState(frame, last_decoded_)) return true;
  VCMDecodingState state = last_decoded_;
  // Replays the older decodable frames on a copy of the state. With 1000 decoded and 4000 and 7000
  // decodable, a frame at 5000 is tried after 1000 and after 4000, and the search ends at 7000.
  for (const VCMFrameBuffer* decodable : decodable_frames_) {
    if (IsNewerTimestamp(decodable->Timestamp(), frame.Timestamp())) break;
    state.SetState(*decodable);
    if (IsContinuousInState(frame, state)) return true;
  }
  return false;
}

// Whatever comes behind a key frame refers to it, also while packets of it are missing.
bool VCMJitterBuffer::PassesKeyFrame(const VCMFrameBuffer& frame) const {
  if (frame.IsKeyFrame() || error_mode_ == kWithErrors) return false;
  return std::any_of(incomplete_frames_.begin(), incomplete_frames_.end(),
                     [&](const VCMFrameBuffer* other) {
                       return other->IsKeyFrame() && other->GetState() == kStateIncomplete &&
                              !last_decoded_.IsOldFrame(*other) &&
                              IsNewerTimestamp(frame.Timestamp(), other->Timestamp());
                     });
}

// With all those behind it that waited for it.
void VCMJitterBuffer::InsertDecodable(VCMFrameBuffer* new_frame) {
  decodable_frames_.Insert(new_frame);
  VCMDecodingState state = last_decoded_;
  // The copy moves on with every frame found, so one pass picks up a whole chain: if 2000 and 3000
  // waited for 1000, then 2000 fits the state after 1000, and 3000 the state after 2000.
  state.SetState(*new_frame);
  std::vector<VCMFrameBuffer*> continuous;
  for (VCMFrameBuffer* frame : incomplete_frames_) {
    if (IsNewerTimestamp(new_frame->Timestamp(), frame->Timestamp())) continue;
    if (!IsContinuousInState(*frame, state)) continue;
    state.SetState(*frame);
    continuous.push_back(frame);
  }
  // Moved only now, since removing a frame changes the vector that the loop above walks through.
  for (VCMFrameBuffer* frame : continuous) {
    incomplete_frames_.Remove(frame);
    decodable_frames_.Insert(frame);
  }
}

VCMFrameBuffer* VCMJitterBuffer::NextFrame() const {
  // A frame that is held back does not end the search, so a key frame further on can still be the
  // next one.
  const auto next = std::find_if(
      decodable_frames_.begin(), decodable_frames_.end(), [this](const VCMFrameBuffer* frame) {
        // Left from a time when errors were wanted, and nobody will complete it.
        const bool useless = !frame->IsComplete() && error_mode_ == kNoErrors && !nack_;
        return !useless && !PassesKeyFrame(*frame);
      });
  return next == decodable_frames_.end() ? nullptr : *next;
}

VCMNextFrame VCMJitterBuffer::Describe(const VCMFrameBuffer& frame) const {
  return {frame.Timestamp(), frame.LatestPacketTimeMs(), last_decoded_.FollowsDirectly(frame)};
}

std::optional<VCMNextFrame> VCMJitterBuffer::NextComplete(Deadline deadline) {
  std::unique_lock guard(lock_);
  // EndWaiting changes the counter, and a wait compares it with the value at its start. So only
  // waits that have begun are ended, and there is no flag to clear before the next one.
  const uint32_t ended_waits = ended_waits_;
  VCMFrameBuffer* next = nullptr;
  // The condition runs at the start, after each wake-up and once more at the deadline, with the
  // lock held. So next is up to date even after a timeout, and the pointer stays valid until
  // Describe has read it.
  next_frame_changed_.wait_until(guard, deadline, [&] {
    CleanUpOldOrEmptyFrames();
    next = NextFrame();
    if (next && !next->IsComplete()) next = nullptr;
    return next || ended_waits != ended_waits_;
  });
  if (!next) return std::nullopt;
  return Describe(*next);
}

std::optional<VCMNextFrame> VCMJitterBuffer::NextMaybeIncomplete() {
  std::lock_guard guard(lock_);
  if (error_mode_ == kNoErrors) return std::nullopt;
  CleanUpOldOrEmptyFrames();
  const VCMFrameBuffer* const next = decodable_frames_.Front();
  if (!next) return std::nullopt;
  // More of the newest frame may be on its way.
  const bool newest = decodable_frames_.size() == 1 && incomplete_frames_.empty();
  if (newest && !next->IsComplete()) return std::nullopt;
  return Describe(*next);
}

void VCMJitterBuffer::WaitForOtherThan(uint32_t timestamp, Deadline deadline) {
  std::unique_lock guard(lock_);
  const uint32_t ended_waits = ended_waits_;
  next_frame_changed_.wait_until(guard, deadline, [&] {
    const VCMFrameBuffer* const next = NextFrame();
    return !next || next->Timestamp() != timestamp || ended_waits != ended_waits_;
  });
}

void VCMJitterBuffer::EndWaiting() {
  std::lock_guard guard(lock_);
  ++ended_waits_;
  next_frame_changed_.notify_all();
}

VCMFrameBuffer* VCMJitterBuffer::ExtractFrame(uint32_t timestamp) {
  std::lock_guard guard(lock_);
  VCMFrameBuffer* frame = decodable_frames_.Find(timestamp);
  bool continuous = true;
  if (frame) {
    decodable_frames_.Remove(frame);
  } else {
    frame = incomplete_frames_.Find(timestamp);
    if (!frame) return nullptr;
    incomplete_frames_.Remove(frame);
    // Must be asked before SetState below makes this frame the last decoded one.
    continuous = last_decoded_.ContinuousFrame(*frame);
  }

  // The arrival time of such a frame contains the wait for a retransmission, so it gives no delay
  // sample and is only reported as nacked.
  if (frame->IsRetransmitted()) {
    jitter_estimator_.FrameNacked();
  } else if (frame->Length() > 0) {
    if (waiting_sample_.latest_packet_ms >= 0) UpdateJitterEstimate(waiting_sample_, true);
    const WaitingSample sample = {timestamp, static_cast<uint32_t>(frame->Length()),
                                  frame->LatestPacketTimeMs()};
    if (frame->IsComplete()) {
      trace_.Debug(
          "Received complete frame timestamp %u frame type %d frame size %u at time %u, "
          "jitter estimate was %u",
          timestamp, frame->session().frame_type(), sample.frame_bytes,
          static_cast<uint32_t>(sample.latest_packet_ms), jitter_estimator_.GetJitterEstimate(1));
      UpdateJitterEstimate(sample, false);
    } else {
      // Held back instead of estimated now. It is used when a later frame gives a sample, or by
      // UpdateWaitingSample once packets of other frames come long enough after it.
      waiting_sample_ = sample;
    }
  }
  frame->PrepareForDecode(continuous);
  last_decoded_.SetState(*frame);
  missing_.RemoveUpTo(last_decoded_.sequence_number());
  // The packet count of an incomplete frame would pull the average down.
  if (frame->IsComplete()) UpdateAveragePackets(frame->session().num_packets());
  return frame;
}

// The frame must come from this buffer's ExtractFrame and be released once; a second release would
// put it into the pool twice.
void VCMJitterBuffer::ReleaseFrame(VCMFrameBuffer* frame) {
  if (!frame) return;
  std::lock_guard guard(lock_);
  Free(frame);
}

void VCMJitterBuffer::CleanUpOldOrEmptyFrames() {
  CleanUpOldOrEmptyFrames(&decodable_frames_);
  CleanUpOldOrEmptyFrames(&incomplete_frames_);
  ForgetDecodedPackets();
}

void VCMJitterBuffer::CleanUpOldOrEmptyFrames(FrameList* list) {
  while (!list->empty()) {
    const VCMFrameBuffer& oldest = *list->Front();
    // The only frame of a list is kept even if empty, as packets with media may still come for it.
    const bool empty = oldest.GetState() == kStateEmpty && list->size() > 1;
    // UpdateEmptyFrame changes the decoding state, so it is reached only for empty frames. The
    // first frame that must stay ends the cleaning, since those behind it are newer.
    if (!(empty && last_decoded_.UpdateEmptyFrame(oldest)) && !last_decoded_.IsOldFrame(oldest)) {
      return;
    }
    Free(list->TakeFront());
    ++drop_count_;
  }
}

void VCMJitterBuffer::ForgetDecodedPackets() {
  // Before anything is decoded the state's sequence number stands for no packet and must not clear
  // the list.
  if (!last_decoded_.in_initial_state()) missing_.RemoveUpTo(last_decoded_.sequence_number());
}

// False when there is none: then everything has gone.
bool VCMJitterBuffer::RecycleFramesUntilKeyFrame() {
  const VCMFrameBuffer* key_frame = nullptr;
  uint32_t dropped = RecycleFrom(&incomplete_frames_, &key_frame);
  // Decodable frames are touched only if there was no incomplete one to drop.
  if (dropped == 0) dropped = RecycleFrom(&decodable_frames_, &key_frame);
  drop_count_ += dropped;
  if (dropped > 0) trace_.Warning("Jitter buffer drop count:%u", drop_count_);
  if (key_frame) {
    BeginWithKeyFrame(*key_frame);
  } else if (decodable_frames_.empty()) {
    // While decodable frames remain they still go on from last_decoded_, so the state is reset
    // only when they are gone too.
    last_decoded_.Reset();
    missing_.Clear();
  }
  return key_frame != nullptr;
}

void VCMJitterBuffer::BeginWithKeyFrame(const VCMFrameBuffer& key_frame) {
  last_decoded_.Reset();
  const int32_t low = key_frame.session().LowSequenceNumber();
  // The cast makes the subtraction wrap: a low number of 0 without the first packet gives 65535,
  // the one before it.
  missing_.RemoveUpTo(static_cast<uint16_t>(key_frame.session().HaveFirstPacket() ? low : low - 1));
}

uint32_t VCMJitterBuffer::RecycleFrom(FrameList* list, const VCMFrameBuffer** key_frame) {
  uint32_t dropped = 0;
  while (!list->empty() && !*key_frame) {
    // The oldest frame goes even if it is a key frame, so that at least one becomes free. From
    // key, delta, key, delta the first two are dropped, and the second key frame becomes the new
    // start.
    VCMFrameBuffer* const frame = list->TakeFront();
    trace_.Warning("Recycling: type=%s, low seqnum=%u", frame->IsKeyFrame() ? "key" : "delta",
                   static_cast<uint32_t>(frame->session().LowSequenceNumber()));
    Free(frame);
    ++dropped;
    if (!list->empty() && list->Front()->IsKeyFrame()) *key_frame = list->Front();
  }
  return dropped;
}

void VCMJitterBuffer::UpdateWaitingSample(const VCMPacket& packet, int64_t now_ms) {
  WaitingSample& sample = waiting_sample_;
  if (sample.latest_packet_ms < 0) return;
  if (sample.timestamp == packet.timestamp) {
    sample.frame_bytes += static_cast<uint32_t>(packet.payload.size());
    sample.latest_packet_ms = now_ms;
  } else if (now_ms - sample.latest_packet_ms >= kLatePacketsMs) {
    // With the sample's last packet at 5000 ms, a packet of another frame leaves it alone at 6999
    // ms and closes it at 7000 ms.
    UpdateJitterEstimate(sample, true);
    sample = {};
  }
}

void VCMJitterBuffer::UpdateJitterEstimate(const WaitingSample& sample, bool incomplete) {
  if (sample.latest_packet_ms < 0) return;
  const auto arrival = static_cast<uint32_t>(sample.latest_packet_ms);
  if (incomplete) {
    trace_.Debug("Received incomplete frame timestamp %u frame size %u at time %u",
                 sample.timestamp, sample.frame_bytes, arrival);
  }
  trace_.Debug("Packet received and sent to jitter estimate with: timestamp=%u wall_clock=%u",
               sample.timestamp, arrival);
  int64_t delay_ms;
  // Without a delay the estimate stays as it was.
  if (inter_frame_delay_.CalculateDelay(sample.timestamp, &delay_ms, sample.latest_packet_ms)) {
    jitter_estimator_.UpdateEstimate(delay_ms, sample.frame_bytes, incomplete);
  }
}

void VCMJitterBuffer::UpdateAveragePackets(size_t packets) {
  constexpr int32_t kFastFrames = 5;
  // The first frame replaces the initial 0, the next five weigh 0.4 and later ones 0.2. After
  // frames of 10 and 20 packets the average is 0.4 * 20 + 0.6 * 10 = 14.
  const float weight = averaged_frames_ == 0 ? 1.0f : averaged_frames_ <= kFastFrames ? 0.4f : 0.2f;
  average_packets_per_frame_ =
      weight * static_cast<float>(packets) + (1 - weight) * average_packets_per_frame_;
  averaged_frames_ = std::min(averaged_frames_ + 1, kFastFrames + 1);
}

uint32_t VCMJitterBuffer::EstimatedJitterMs() {
  std::lock_guard guard(lock_);
  // The sign is checked before the cast, which would turn -1 into a huge threshold. With a
  // threshold of 100, a round trip of 100 ms already gives 0.
  const bool no_time = low_rtt_nack_ms_ >= 0 && rtt_ms_ >= static_cast<uint32_t>(low_rtt_nack_ms_);
  return jitter_estimator_.GetJitterEstimate(no_time ? 0 : 1);
}

void VCMJitterBuffer::UpdateRtt(uint32_t rtt_ms) {
  std::lock_guard guard(lock_);
  // Kept here too, as InsertPacket passes it to the frames and EstimatedJitterMs compares it with
  // the threshold.
  rtt_ms_ = rtt_ms;
  jitter_estimator_.UpdateRtt(rtt_ms);
}

void VCMJitterBuffer::SetDecodeErrorMode(VCMDecodeErrorMode mode) {
  std::lock_guard guard(lock_);
  // Frames stay in the lists they are in; the new mode counts from the next check on, and
  // NextFrame passes over leftovers that no longer suit it.
  error_mode_ = mode;
}

}  // namespace OrvanRTC
