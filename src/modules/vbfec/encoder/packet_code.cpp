// A word c is a polynomial h of less than 255 - g coefficients, taken at the points y =
// x^-position: c = y^(g + 1) h(y). So n known symbols and the zeros between data and parity
// determine h, and Lagrange's formula gives every other symbol. As the points are all elements but
// 0, its products over the known points come from those over the few unknown ones.
#include "modules/vbfec/encoder/packet_code.h"

#include <algorithm>
#include <bitset>

namespace OrvanRTC {
namespace {

// The logarithm of the difference of the points of two positions.
int LogOfDifference(int position_a, int position_b) {
  const auto point = [](int position) { return kGalois.power[kGaloisOrder - position]; };
  return kGalois.log[point(position_a) ^ point(position_b)];
}

const MultiplyAddTable& Kernels() {
  static const MultiplyAddTable kernels = [] {
    MultiplyAddTable table;
    InitMultiplyAdd(&table, CpuInfo::Features());
    return table;
  }();
  return kernels;
}

int Modulo(int log) {
  const int rest = log % kGaloisOrder;
  return rest < 0 ? rest + kGaloisOrder : rest;
}

}  // namespace

PacketCode::PacketCode(int g, std::span<const Packet> known)
    : n_(static_cast<int>(known.size())), g_(g) {
  std::bitset<kGaloisOrder> is_known;
  for (const Packet& packet : known) is_known.set(packet.index);
  int unknown = 0;
  for (int index = 0; index < n_ + g_; ++index) {
    if (!is_known[index]) unknown_positions_[unknown++] = static_cast<uint8_t>(Position(index));
  }
  for (int i = 0; i < n_; ++i) {
    const int position = Position(known[i].index);
    int log = g_ * position;
    for (int u = 0; u < g_; ++u) log += LogOfDifference(position, unknown_positions_[u]);
    known_[i] = {position, Modulo(log), known[i].bytes};
  }
}

int PacketCode::Position(int index) const {
  return index < n_ ? index : kGaloisOrder - g_ + index - n_;
}

void PacketCode::Compute(int index, uint8_t* bytes, size_t length) const {
  const int position = Position(index);
  int log = -g_ * position;
  for (int u = 0; u < g_; ++u) {
    if (unknown_positions_[u] != position) log -= LogOfDifference(position, unknown_positions_[u]);
  }
  const int weight_log = Modulo(log);
  length = (length + kGaloisBlock - 1) / kGaloisBlock * kGaloisBlock;
  std::fill_n(bytes, length, uint8_t{0});
  for (int i = 0; i < n_; ++i) {
    const Known& known = known_[i];
    const int factor_log =
        weight_log + known.weight_log + kGaloisOrder - LogOfDifference(position, known.position);
    const uint8_t factor = kGalois.power[factor_log % kGaloisOrder];
    Kernels().multiply_add(bytes, known.bytes, length, &GaloisProductsOf(factor));
  }
}

}  // namespace OrvanRTC
