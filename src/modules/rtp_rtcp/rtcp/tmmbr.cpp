#include "modules/rtp_rtcp/rtcp/tmmbr.h"

#include <algorithm>
#include <vector>

namespace OrvanRTC {
namespace {

// Packets a second at which the overhead alone uses up the rate.
float MaximumPacketRate(const TmmbrEntry& entry) {
  return static_cast<float>(entry.bit_rate_kbps) * 1000 /
         static_cast<float>(8 * entry.packet_overhead);
}

// Packets a second from which on the second entry, with more overhead, is the stricter one.
float Intersection(const TmmbrEntry& first, const TmmbrEntry& second) {
  return static_cast<float>(int64_t{second.bit_rate_kbps} - first.bit_rate_kbps) * 1000 /
         static_cast<float>(8 * (second.packet_overhead - first.packet_overhead));
}

}  // namespace

TmmbrSet FindBoundingSet(std::span<const TmmbrEntry> candidates) {
  TmmbrSet sorted;
  std::copy_if(
      candidates.begin(), candidates.end(), std::back_inserter(sorted),
      [](const TmmbrEntry& one) { return one.bit_rate_kbps > 0 && one.packet_overhead > 0; });
  std::stable_sort(sorted.begin(), sorted.end(), [](const TmmbrEntry& a, const TmmbrEntry& b) {
    return a.packet_overhead != b.packet_overhead ? a.packet_overhead < b.packet_overhead
                                                  : a.bit_rate_kbps < b.bit_rate_kbps;
  });
  // Of equal overheads only the lowest rate matters.
  sorted.erase(std::unique(sorted.begin(), sorted.end(),
                           [](const TmmbrEntry& a, const TmmbrEntry& b) {
                             return a.packet_overhead == b.packet_overhead;
                           }),
               sorted.end());
  if (sorted.empty()) return {};

  // The lowest rate limits a sender of few packets; of equal ones the last has most overhead.
  auto lowest = sorted.begin();
  for (auto one = sorted.begin(); one != sorted.end(); ++one) {
    if (one->bit_rate_kbps <= lowest->bit_rate_kbps) lowest = one;
  }
  TmmbrSet bounding{*lowest};
  std::vector<float> intersections{0.0f};
  for (auto candidate = lowest + 1; candidate != sorted.end(); ++candidate) {
    float packet_rate = Intersection(bounding.back(), *candidate);
    while (bounding.size() > 1 && packet_rate <= intersections.back()) {
      bounding.pop_back();
      intersections.pop_back();
      packet_rate = Intersection(bounding.back(), *candidate);
    }
    if (packet_rate < MaximumPacketRate(bounding.back())) {
      bounding.push_back(*candidate);
      intersections.push_back(packet_rate);
    }
  }
  return bounding;
}

bool MinimumBitRate(std::span<const TmmbrEntry> candidates, uint32_t* kbps) {
  constexpr uint32_t kLowestUsable = 30;
  if (candidates.empty()) return false;
  *kbps = UINT32_MAX;
  for (const TmmbrEntry& one : candidates) *kbps = std::min(*kbps, one.bit_rate_kbps);
  *kbps = std::max(*kbps, kLowestUsable);
  return true;
}

TmmbrSet LimitBitRates(std::span<const TmmbrEntry> set, uint32_t maximum_kbps) {
  TmmbrSet limited(set.begin(), set.end());
  if (maximum_kbps == 0) return limited;
  for (TmmbrEntry& one : limited) one.bit_rate_kbps = std::min(one.bit_rate_kbps, maximum_kbps);
  return limited;
}

}  // namespace OrvanRTC
