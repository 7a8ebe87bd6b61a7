#include "modules/rtp_rtcp/sending/rtp_packet_history.h"

#include <algorithm>

#include "common/byte_order.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleRtpRtcp};

}  // namespace

void RtpPacketHistory::SetStorePacketsStatus(bool enable, uint16_t number) {
  std::lock_guard guard(lock_);
  store_ = enable;
  warned_full_ = false;
  capacity_ = enable ? number : 0;
  if (!enable) packets_.clear();
}

bool RtpPacketHistory::StorePackets() const {
  std::lock_guard guard(lock_);
  return store_;
}

RtpPacketHistory::PutResult RtpPacketHistory::PutPacket(std::span<const uint8_t> packet,
                                                        int64_t capture_time_ms,
                                                        StorageClass storage,
                                                        const FramePosition& position) {
  if (storage == kDontStore) return PutResult::kNotStored;
  std::lock_guard guard(lock_);
  if (!store_ || capacity_ == 0) return PutResult::kNotStored;
  if (packet.size() > kLongestPacket) {
    kTrace.Error("Failed to store RTP packet, length: %d", static_cast<int>(packet.size()));
    return PutResult::kRefused;
  }
  if (packets_.size() >= capacity_) {
    if (!warned_full_) {
      kTrace.Warning("RTP history packet list size(%d) >= %d", static_cast<int>(packets_.size()),
                     static_cast<int>(capacity_));
    }
    warned_full_ = true;
    packets_.erase(packets_.begin(),
                   packets_.begin() + static_cast<ptrdiff_t>(packets_.size() - capacity_ + 1));
  }
  BigEndianReader reader(packet);
  reader.Skip(2);
  const uint16_t sequence_number = reader.Read16();
  FramePosition frame = position;
  frame.packet_count = frame.packet_index = 0;
  packets_.push_back(
      {{packet.begin(), packet.end()},
       sequence_number,
       0,
       {packet.size(), capture_time_ms > 0 ? capture_time_ms : clock_->NowMs(), storage, frame}});
  return PutResult::kStored;
}

bool RtpPacketHistory::GetPacket(uint16_t sequence_number, int64_t minimum_elapsed_ms,
                                 std::span<uint8_t> buffer, Packet* packet) {
  std::lock_guard guard(lock_);
  const StoredPacket* const stored = Find(sequence_number);
  if (!stored) return false;
  if (buffer.size() < stored->data.size()) {
    kTrace.Warning("Input buffer too short for packet %u", sequence_number);
    return false;
  }
  *packet = stored->packet;
  if (minimum_elapsed_ms > 0 && stored->resend_time_ms > 0 &&
      clock_->NowMs() - stored->resend_time_ms < minimum_elapsed_ms) {
    packet->length = 0;
    return true;
  }
  std::copy(stored->data.begin(), stored->data.end(), buffer.begin());
  return true;
}

int32_t RtpPacketHistory::ReplaceHeader(std::span<const uint8_t> header, uint16_t sequence_number) {
  std::lock_guard guard(lock_);
  if (!store_) return 0;
  if (header.size() > kLongestPacket) {
    kTrace.Error("Failed to replace RTP packet, length: %d", static_cast<int>(header.size()));
    return -1;
  }
  StoredPacket* const stored = Find(sequence_number);
  if (!stored || stored->data.size() < header.size()) return -1;
  std::copy(header.begin(), header.end(), stored->data.begin());
  return 0;
}

void RtpPacketHistory::MarkResent(uint16_t sequence_number) {
  std::lock_guard guard(lock_);
  if (!store_) return;
  StoredPacket* const stored = Find(sequence_number);
  if (!stored) {
    kTrace.Warning("Failed to update resend time, seq num: %u.", sequence_number);
    return;
  }
  stored->resend_time_ms = clock_->NowMs();
}

RtpPacketHistory::StoredPacket* RtpPacketHistory::Find(uint16_t sequence_number) {
  const auto found = std::find_if(
      packets_.begin(), packets_.end(),
      [=](const StoredPacket& stored) { return stored.sequence_number == sequence_number; });
  return found == packets_.end() ? nullptr : &*found;
}

}  // namespace OrvanRTC
