// What stands in front of the frames in a payload of the engine's own format.
#ifndef CHAT_ENGINE_AUDIO_PAYLOAD_HEADER_H_
#define CHAT_ENGINE_AUDIO_PAYLOAD_HEADER_H_

#include <cstdint>

#include "common/byte_order.h"

namespace OrvanRTC {

struct PayloadHeader {
  uint8_t energy = 0;  // of the captured sound; its lowest bit does not travel
  bool is_howling = false;
  uint8_t noise_score = 0;  // of the noise that is left after the sender's suppression
  // Redundancy payloads go on with block headers instead.
  uint8_t frames = 1;      // 0 to 15
  uint8_t interleave = 0;  // how many of them the next payload repeats, 0 to 7

  void Write(BigEndianWriter* writer, bool is_redundancy) const {
    writer->Write8(static_cast<uint8_t>((energy & 0xFE) | (is_howling ? 1 : 0)));
    writer->Write8(noise_score);
    if (!is_redundancy) writer->Write8(static_cast<uint8_t>(frames << 4 | interleave));
  }

  static PayloadHeader Read(BigEndianReader* reader, bool is_redundancy) {
    PayloadHeader header;
    const uint8_t energy_and_howling = reader->Read8();
    header.energy = energy_and_howling & 0xFE;
    header.is_howling = (energy_and_howling & 1) != 0;
    header.noise_score = reader->Read8();
    const uint8_t layout = is_redundancy ? 0x10 : reader->Read8();
    header.frames = layout >> 4;
    header.interleave = layout & 7;
    return header;
  }
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_PAYLOAD_HEADER_H_
