// Hostile packets and messages for a video engine: random ones, and recorded ones with changed
// bytes.
#ifndef TESTS_FUZZ_HOSTILE_VIDEO_H_
#define TESTS_FUZZ_HOSTILE_VIDEO_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <random>
#include <utility>
#include <vector>

#include "tests/chat_engine/video/looped_packet.h"

namespace OrvanRTC {

// Feeds a video engine one hostile packet or message per Send call. A quarter start out as random
// bytes, the others as a copy of a recorded packet; Change then alters bytes, length and fields of
// either sort. The choices draw on one generator, so the same seed, recording and number of calls
// give the same sequence.
class HostileVideo {
 public:
  HostileVideo(VideoEngine* engine, std::vector<LoopedPacket> recorded, uint64_t seed)
      : engine_(engine), recorded_(std::move(recorded)), random_(seed) {}

  void Send(uint32_t uid) {
    // The recording must not be empty, as Below(0) would divide by zero.
    LoopedPacket packet = OneIn(4) ? Random() : recorded_[Below(recorded_.size())];
    // Swapping the kind sends media bytes to the message parser and message bytes to the packet
    // parser.
    if (OneIn(8)) packet.is_message = !packet.is_message;
    Change(&packet);
    // Memory of its own size, so that sanitizers see every overrun.
    const std::unique_ptr<uint8_t[]> bytes(new uint8_t[packet.data.size()]);
    std::copy(packet.data.begin(), packet.data.end(), bytes.get());
    // The info has to describe the copy, not the vector. Lengths drawn in this class end at 3000,
    // which fits 16 bits.
    packet.info.data = bytes.get();
    packet.info.length = static_cast<uint16_t>(packet.data.size());
    if (packet.is_message) {
      engine_->receiveNetMessage(uid, bytes.get(), static_cast<uint32_t>(packet.data.size()));
    } else {
      engine_->receiveNetPacket(uid, &packet.info);
    }
  }

 private:
  static constexpr int kLongest = 3000;

  size_t Below(size_t limit) { return random_() % limit; }
  bool OneIn(size_t count) { return Below(count) == 0; }

  LoopedPacket Random() {
    LoopedPacket packet{0, OneIn(3), {}, std::vector<uint8_t>(Below(kLongest + 1))};
    for (uint8_t& byte : packet.data) byte = static_cast<uint8_t>(random_());
    packet.info.codec = static_cast<int32_t>(Below(6));
    packet.info.frame_kind = static_cast<int32_t>(Below(3));
    packet.info.stream = static_cast<int32_t>(Below(2));
    return packet;
  }

  void Change(LoopedPacket* packet) {
    std::vector<uint8_t>& data = packet->data;
    if (OneIn(10)) data.resize(Below(kLongest + 1));
    // Comes after the first resize and may override it, so that lengths of 0 to 29, around the
    // size of a header, turn up too.
    if (OneIn(100)) data.resize(Below(30));
    // The header: sequence number, time, then frame number, n, g and index in bytes 12 to 18.
    for (size_t changes = Below(4); changes > 0 && !data.empty(); --changes) {
      data[OneIn(5) ? Below(data.size()) : Below(std::min<size_t>(data.size(), 20))] =
          OneIn(2) ? static_cast<uint8_t>(random_()) : static_cast<uint8_t>(Below(3));
    }
    if (OneIn(50)) packet->info.stream = static_cast<int32_t>(Below(4));
    if (OneIn(200)) packet->info.codec = static_cast<int32_t>(Below(7));
  }

  // Not owned; it has to outlive this object.
  VideoEngine* const engine_;
  const std::vector<LoopedPacket> recorded_;
  std::mt19937_64 random_;
};

}  // namespace OrvanRTC

#endif  // TESTS_FUZZ_HOSTILE_VIDEO_H_
