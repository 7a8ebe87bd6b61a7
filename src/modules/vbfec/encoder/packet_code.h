// The Reed-Solomon code across the packets of a frame: byte j of all packets is one word of 255
// symbols. Any n packets of a frame with n data packets give all others, and which factors that
// takes is the same for every byte, so whole packets are multiplied.
#ifndef MODULES_VBFEC_ENCODER_PACKET_CODE_H_
#define MODULES_VBFEC_ENCODER_PACKET_CODE_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/vbfec/encoder/galois.h"
#include "modules/vbfec/encoder/multiply_add.h"

namespace OrvanRTC {

class PacketCode {
 public:
  struct Packet {
    int index;             // in the frame: data packets, then parity packets
    const uint8_t* bytes;  // payload
  };

  // `known` are as many packets as the frame has data packets, each once; their bytes stay where
  // they are until the last Compute. `g` is the number of parity packets.
  PacketCode(int g, std::span<const Packet> known);

  // One of the other packets. All packets, this one included, have memory up to the next multiple
  // of kGaloisBlock behind `length`.
  void Compute(int index, uint8_t* bytes, size_t length) const;

 private:
  int Position(int index) const;  // in the word

  const int n_;
  const int g_;
  struct Known {
    int position;
    int weight_log;
    const uint8_t* bytes;
  };
  std::array<Known, kGaloisOrder> known_;
  std::array<uint8_t, kGaloisOrder / 2> unknown_positions_;  // g of them
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_ENCODER_PACKET_CODE_H_
