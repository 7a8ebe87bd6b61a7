// A packet or message of an engine that comes back to it.
#ifndef TESTS_CHAT_ENGINE_VIDEO_LOOPED_PACKET_H_
#define TESTS_CHAT_ENGINE_VIDEO_LOOPED_PACKET_H_

#include <chat_engine/video_engine.h>

#include <cstdint>
#include <vector>

namespace OrvanRTC {

struct LoopedPacket {
  uint32_t uid;  // who sent it
  bool is_message;
  VideoPacketInfo info;
  std::vector<uint8_t> data;
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_LOOPED_PACKET_H_
