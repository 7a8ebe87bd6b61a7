// Gathers several encoded frames into one payload, in which some may stand again.
#ifndef CHAT_ENGINE_AUDIO_PACKET_ASSEMBLER_H_
#define CHAT_ENGINE_AUDIO_PACKET_ASSEMBLER_H_

#include <cstdint>
#include <vector>

#include "common/byte_order.h"

namespace OrvanRTC {

// What travels beside a payload as its kind.
enum FrameKind : int32_t { kPauseKind = 0, kSpeechKind = 1, kKeepAliveKind = 2 };

FrameKind KindOfFrame(int32_t frame_type);

constexpr int32_t kLongestPackedFrame = 255;  // what a length byte holds

// Guarded by its owner.
class PacketAssembler {
 public:
  // frames in a payload; dropped: how many of them the next one does not repeat; step between
  // packed frames. -1 when one is below 1.
  int32_t Configure(int32_t frames, int32_t dropped, int32_t step);
  void Reset();

  // Copies the frame. -1 when it is too long, and when too many wait; all of them are then gone.
  int32_t Add(int32_t frame_type, uint8_t payload_type, uint32_t timestamp, const uint8_t* data,
              int32_t length);

  // Bytes written; 0 while frames are missing or the codec changed; -1 when they do not fit.
  int32_t Pack(BigEndianWriter* out, uint8_t* payload_type, int32_t* kind, uint32_t* timestamp);

 private:
  struct Frame {
    uint8_t data[kLongestPackedFrame];
    uint8_t length;
    uint8_t payload_type;
    FrameKind kind;
    uint32_t timestamp;
  };

  int32_t frames_ = 1;
  int32_t step_ = 1;
  int32_t dropped_ = 1;
  int32_t previous_kind_ = kSpeechKind;
  std::vector<Frame> queue_;  // keeps its room
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_PACKET_ASSEMBLER_H_
