/*
 * Packets are gathered into frames by frame number, and a frame is complete once as many have come
 * as it has data packets, whether data or parity. Add files a packet and starts the gap clock when
 * a complete frame is not the next in line. TakeNext hands out one frame per call and drops those
 * that were passed over, and JoinPackets computes the data packets a frame still lacks. Packet
 * memory circulates: Recycle fills a free list from which Add draws. The collector takes no lock,
 * so its caller has to serialise the calls.
 */
#include "modules/vbfec/decoder/frame_collector.h"

#include <algorithm>
#include <utility>

#include "common/wrapping.h"
#include "modules/vbfec/encoder/packet_code.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kMaxGapMs = 30;  // that complete frames wait for a missing one
constexpr size_t kMaxFrames = 16;
constexpr size_t kMaxFreeBuffers = 512;  // two of the largest frames

}  // namespace

size_t JoinPackets(const ReceivedFrame& frame, std::span<uint8_t> output) {
  const size_t length = frame.packet_length - kFecHeaderSize;
  std::vector<int> missing;
  for (int k = 0; k < frame.n; ++k) {
    if (frame.packets[k]) {
      std::copy_n(frame.packets[k]->data() + kFecHeaderSize, length, &output[k * length]);
    } else {
      missing.push_back(k);
    }
  }
  if (missing.empty()) return frame.n * length;

  // All data packets and as many parity packets as are needed.
  std::array<PacketCode::Packet, kMaxFecPackets> known;
  // Indexes run from data to parity, so parity only fills up what is missing: with n = 4 and
  // packet 1 lost, packets 0, 2, 3 and 4 are taken. Only the count ends this loop, which is why
  // the frame must be complete.
  int count = 0;
  for (int index = 0; count < frame.n; ++index) {
    if (!frame.packets[index]) continue;
    known[count++] = {index, frame.packets[index]->data() + kFecHeaderSize};
  }
  const PacketCode code(frame.g, std::span(known).first(count));
  // Whole blocks may be computed, beyond the payload's end. In the output they would run into the
  // next packet, which may already be in place.
  PacketBuffer computed;
  for (const int k : missing) {
    code.Compute(k, computed.data(), length);
    std::copy_n(computed.begin(), length, &output[k * length]);
  }
  return frame.n * length;
}

// The timestamp and SSRC of the last release stay as they were, so they have a meaning only while
// LastReleased is not -1.
void FrameCollector::Reset() {
  for (auto& frame : frames_) Recycle(std::move(frame));
  frames_.clear();
  last_released_ = -1;
  gap_ = false;
}

FrameCollector::Added FrameCollector::Add(const FecPacketInfo& info,
                                          std::span<const uint8_t> packet, int32_t payload_type,
                                          bool first_frame, int64_t now_ms) {
  const auto number = static_cast<int32_t>(info.frame_number);
  // Finds the frame itself or the place to insert it, so the list stays in ascending order.
  auto place = std::find_if(frames_.begin(), frames_.end(),
                            [number](const auto& frame) { return frame->number >= number; });
  if (place == frames_.end() || (*place)->number != number) {
    auto frame = std::make_unique<ReceivedFrame>();
    frame->number = number;
    frame->ssrc = info.ssrc;
    frame->timestamp = info.timestamp;
    frame->n = info.n;
    frame->g = info.g;
    frame->packet_length = packet.size();
    // Wraps on purpose: number 2 at index 5 gives 65,533 for packet 0.
    frame->first_sequence_number = static_cast<uint16_t>(info.sequence_number - info.index);
    frame->payload_type = payload_type;
    frame->is_first = first_frame;
    frame->packets.resize(info.n + info.g);
    place = frames_.insert(place, std::move(frame));
  }
  ReceivedFrame& frame = **place;
  if (info.n != frame.n || info.g != frame.g || info.timestamp != frame.timestamp ||
      packet.size() != frame.packet_length) {
    return Added::kRefused;
  }
  if (frame.packets[info.index]) return Added::kNothingNew;

  std::unique_ptr<PacketBuffer> buffer;
  if (free_buffers_.empty()) {
    buffer = std::make_unique<PacketBuffer>();
  } else {
    buffer = std::move(free_buffers_.back());
    free_buffers_.pop_back();
  }
  std::copy(packet.begin(), packet.end(), buffer->begin());
  frame.packets[info.index] = std::move(buffer);
  // The first packet to come has none before it to measure from, even if its index is 0.
  if (info.index == frame.last_index + 1 && frame.last_index >= 0) {
    frame.passed_bytes += static_cast<int64_t>(packet.size());
    frame.passed_ms += now_ms - frame.last_ms;
  }
  frame.last_index = info.index;
  frame.last_ms = now_ms;
  ++frame.received;
  // Equality holds for one packet only; surplus ones count as kPacket. The result is kept in a
  // local because the frame itself may be recycled below.
  const bool completed = frame.received == frame.n;
  if (completed) frame.completed_ms = now_ms;
  if (frame.IsComplete() && number != last_released_ + 1 && !gap_) {
    gap_ = true;
    gap_ms_ = now_ms;
  }
  if (frames_.size() > kMaxFrames) {
    Recycle(std::move(frames_.front()));
    frames_.pop_front();
  }
  return completed ? Added::kFrameCompleted : Added::kPacket;
}

bool FrameCollector::IsNewest(const FecPacketInfo& info) const {
  return !frames_.empty() && frames_.back()->number == static_cast<int32_t>(info.frame_number);
}

bool FrameCollector::HasOlderAhead(const FecPacketInfo& info) const {
  return !frames_.empty() && frames_.back()->number >= static_cast<int32_t>(info.frame_number) &&
         frames_.back()->ssrc == info.ssrc &&
         IsNewerTimestamp(info.timestamp, frames_.back()->timestamp);
}

std::unique_ptr<ReceivedFrame> FrameCollector::TakeNext(int64_t now_ms) {
  for (auto place = frames_.begin(); place != frames_.end();) {
    const int32_t number = (*place)->number;
    if (number <= last_released_) {
      Recycle(std::move(*place));
      place = frames_.erase(place);
      continue;
    }
    const bool is_next = number == last_released_ + 1;
    if ((*place)->IsComplete()) {
      // With frame 4 released and 6 complete since 100 ms, 6 has to wait for 5 until 131 ms. If 5
      // is completed earlier, it goes first and closes the gap.
      if (is_next || (gap_ && now_ms - gap_ms_ > kMaxGapMs)) {
        if (is_next) gap_ = false;
        last_released_ = number;
        last_timestamp_ = (*place)->timestamp;
        last_ssrc_ = (*place)->ssrc;
        std::unique_ptr<ReceivedFrame> frame = std::move(*place);
        frames_.erase(place);
        return frame;
      }
      // Closing one gap can uncover another further on, whose wait starts here.
      if (!gap_) {
        gap_ = true;
        gap_ms_ = now_ms;
      }
    }
    ++place;
  }
  return nullptr;
}

const ReceivedFrame* FrameCollector::UnfinishedKeyFrame() const {
  if (frames_.empty() || !frames_.back()->is_first || frames_.back()->IsComplete()) return nullptr;
  return frames_.back().get();
}

bool FrameCollector::HasCompleteFrame() const {
  return std::any_of(frames_.begin(), frames_.end(),
                     [](const auto& frame) { return frame->IsComplete(); });
}

void FrameCollector::Recycle(std::unique_ptr<ReceivedFrame> frame) {
  for (auto& buffer : frame->packets) {
    if (buffer && free_buffers_.size() < kMaxFreeBuffers)
      free_buffers_.push_back(std::move(buffer));
  }
}

}  // namespace OrvanRTC
