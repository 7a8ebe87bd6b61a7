#include "modules/rtp_rtcp/protection/packet_masks.h"

#include <algorithm>
#include <array>
#include <bit>
#include <mutex>
#include <random>
#include <set>

namespace OrvanRTC {
namespace {

// Repairs every run of as many lost packets as there are rows.
PacketMask MakeBurstyMask(int media_packets, int fec_packets) {
  PacketMask mask(static_cast<size_t>(fec_packets));
  for (int row = 0; row < fec_packets; ++row) {
    for (int i = row; i < media_packets; i += fec_packets) mask[row] |= MaskBit(i);
    if (row > 0) mask[row] |= MaskBit(row - 1);
  }
  return mask;
}

// Shares media packets out among the rows, so that each lies in a set of rows of its own.
class RowSets {
 public:
  explicit RowSets(int rows) : rows_(rows), random_(static_cast<uint32_t>(rows)) {}

  // The set that keeps the rows most equally full; 0 when all sets of this size are taken.
  uint64_t Take(int size) {
    uint64_t best = 0;
    int lowest_cost = 0;
    uint32_t equals = 0;
    // Each step gives the next larger number with as many bits.
    for (uint64_t set = (uint64_t{1} << size) - 1; size > 0 && set >> rows_ == 0;) {
      const int cost = Cost(set);
      if (!taken_.contains(set)) {
        if (best == 0 || cost < lowest_cost) equals = 0;
        // Of equal ones any may come, which spreads the packets better than the first would.
        if (best == 0 || cost < lowest_cost ||
            (cost == lowest_cost && random_() % (equals + 1) == 0)) {
          best = set;
          lowest_cost = cost;
        }
        if (cost == lowest_cost) ++equals;
      }
      const uint64_t lowest_bit = set & (~set + 1);
      const uint64_t carried = set + lowest_bit;
      set = carried | ((set ^ carried) / lowest_bit >> 2);
    }
    for (uint64_t rest = best; rest; rest &= rest - 1) ++fill_[std::countr_zero(rest)];
    if (best) taken_.insert(best);
    return best;
  }

  void StartOver() { taken_.clear(); }

 private:
  int Cost(uint64_t set) const {
    int cost = 0;
    for (; set; set &= set - 1) {
      const int fill = fill_[std::countr_zero(set)];
      cost += 2 * fill + 1;  // by which the sum of their squares grows
    }
    return cost;
  }

  const int rows_;
  std::minstd_rand random_;
  std::array<int, kMaxMediaPackets> fill_ = {};
  std::set<uint64_t> taken_;
};

// These do not follow from the rule below.
struct FixedMask {
  int media_packets;
  int fec_packets;
  uint16_t rows[4];
};
constexpr FixedMask kFixedMasks[] = {
    {2, 2, {0xC000, 0x8000}},
    {3, 3, {0xC000, 0xA000, 0x6000}},
    {4, 4, {0xC000, 0xA000, 0x3000, 0x5000}},
    {16, 2, {0xAEAE, 0x7979}},
};

PacketMask MakeRandomMask(int media_packets, int fec_packets) {
  for (const FixedMask& fixed : kFixedMasks) {
    if (fixed.media_packets != media_packets || fixed.fec_packets != fec_packets) continue;
    PacketMask mask;
    for (int row = 0; row < fec_packets; ++row) {
      mask.push_back(static_cast<uint64_t>(fixed.rows[row]) << 48);
    }
    return mask;
  }

  PacketMask mask(static_cast<size_t>(fec_packets));
  const int usual_size = fec_packets >= 10 ? 3 : std::min(fec_packets, 2);
  RowSets sets(fec_packets);
  for (int i = 0; i < media_packets; ++i) {
    uint64_t rows = 0;
    if (fec_packets == 2) {
      rows = static_cast<uint64_t>(i % 3 + 1);  // the first, the second, both
    }
    while (rows == 0) {
      for (const int size : {usual_size, usual_size + 1, usual_size - 1}) {
        if (rows == 0) rows = sets.Take(size);
      }
      if (rows == 0) sets.StartOver();
    }
    for (int row = 0; row < fec_packets; ++row) {
      if (rows >> row & 1) mask[row] |= MaskBit(i);
    }
  }
  return mask;
}

}  // namespace

const PacketMask& GetPacketMask(FecMaskType type, int media_packets, int fec_packets) {
  struct Masks {
    std::mutex lock;
    std::array<std::array<std::array<PacketMask, kMaxMediaPackets + 1>, kMaxMediaPackets + 1>, 2>
        made;
  };
  static Masks& masks = *new Masks;
  const bool bursty = type == kFecMaskBursty && media_packets <= kMaxMediaPacketsInBursts;
  std::lock_guard guard(masks.lock);
  PacketMask& mask = masks.made[bursty][media_packets][fec_packets];
  if (mask.empty()) {
    mask = bursty ? MakeBurstyMask(media_packets, fec_packets)
                  : MakeRandomMask(media_packets, fec_packets);
  }
  return mask;
}

}  // namespace OrvanRTC
