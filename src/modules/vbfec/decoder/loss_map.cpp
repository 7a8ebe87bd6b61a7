/*
 * The map has one entry per sequence number, counted from the packet 0 of the frame that started
 * it. OnPacket marks arrivals, OnFrameReleased turns the holes of a released frame into repaired
 * ones, and Report counts both kinds of hole and asks for a new map. The restart is carried out by
 * the next OnPacket; until then the old entries stay, as that packet's frame may still need them.
 */
#include "modules/vbfec/decoder/loss_map.h"

#include <algorithm>

#include "modules/vbfec/reports.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kWrap = 0x10000;
constexpr int kMaxBurst = 1023;

}  // namespace

uint32_t LossMap::Unwrapped(uint16_t sequence_number, int index) const {
  const uint32_t number = sequence_number;
  // With the map starting at 65,000, number 100 becomes 65,636. A number below its index belongs
  // to a frame that began before the wrap: 2 at index 5 becomes 65,538.
  const bool wrapped = number < start_ && start_ - number > kWrap / 2;
  return wrapped || number < static_cast<uint32_t>(index) ? number + kWrap : number;
}

void LossMap::OnPacket(uint16_t sequence_number, int index, int packets_in_frame) {
  uint32_t number = Unwrapped(sequence_number, index);
  uint32_t first = number - index;
  if (restart_) {
    if (first > kWrap) {
      number -= kWrap;
      first -= kWrap;
    }
    // What is known of this frame stays.
    const uint32_t from = first >= start_ ? first - start_ : first + kWrap - start_;
    std::array<Entry, 255> kept = {};
    if (from + packets_in_frame < kEntries) std::copy_n(&map_[from], packets_in_frame, &kept[0]);
    map_.fill(kMissing);
    std::copy_n(&kept[0], packets_in_frame, &map_[0]);
    start_ = newest_ = first;
    restart_ = false;
    FecLog(FecLogCategory::kFecDecode, FecLogLevel::kInfo, "%s reset_stat_flag is 1.",
           "update_stat_info");
  }
  // A packet too far off isn't entered; the one after it starts the new map.
  if (number < start_ || number - start_ >= kEntries) {
    restart_ = true;
  } else {
    map_[number - start_] = kReceived;
    newest_ = std::max(newest_, first);
  }
}

void LossMap::OnFrameReleased(uint16_t first_sequence_number, int packets_in_frame,
                              bool has_parity) {
  if (!has_parity || restart_) return;
  const uint32_t first = Unwrapped(first_sequence_number, 0);
  for (uint32_t number = first; number < first + packets_in_frame; ++number) {
    if (number < start_ || number - start_ >= kEntries) continue;
    Entry& entry = map_[number - start_];
    if (entry != kReceived) entry = kRepaired;
  }
}

LossFigures LossMap::Report() {
  const uint32_t end = std::min(newest_ - start_, kEntries);

  int lost = 0;
  int arrived = 0;
  int unrepaired = 0;
  std::array<int, kMaxBurst + 1> bursts = {};  // by length
  LossFigures figures;
  for (uint32_t i = 0; i < end; ++i) {
    int burst = 0;
    // For received, missing, missing, received, repaired, received, this finds bursts of 2 and 1:
    // 3 of 6 lost, 2 of them unrepaired.
    for (; i < end && map_[i] != kReceived; ++i, ++burst) unrepaired += map_[i] == kMissing;
    arrived += i < end;  // behind the burst
    if (burst == 0) continue;
    lost += burst;
    burst = std::min(burst, kMaxBurst);
    ++bursts[burst];
    figures.max_burst = std::max(figures.max_burst, burst);
  }
  // From the longest down, so the longer burst wins a tie.
  for (int length = figures.max_burst; length > 0; --length) {
    if (bursts[length] <= figures.most_often_burst_count) continue;
    figures.most_often_burst = length;
    figures.most_often_burst_count = bursts[length];
  }

  const double packets = std::max(lost + arrived, 1);  // newer ones are not judged yet
  figures.loss_rate = lost / packets;
  const double share = unrepaired / packets;
  // Rises faster than it falls: a share of 0.8 lifts 0 to 0.3, and a share of 0 then lowers it
  // only to 0.2625.
  unrepaired_loss_ = share >= unrepaired_loss_ ? (5 * unrepaired_loss_ + 3 * share) / 8
                                               : (7 * unrepaired_loss_ + share) / 8;
  restart_ = true;
  return figures;
}

}  // namespace OrvanRTC
