// Puts encoded frames into the engine's audio payload: a short header, then one or several frames,
// or a redundancy payload.
#ifndef CHAT_ENGINE_AUDIO_PAYLOAD_WRITER_H_
#define CHAT_ENGINE_AUDIO_PAYLOAD_WRITER_H_

#include <cstdint>
#include <mutex>

#include "chat_engine/audio/packet_assembler.h"
#include "chat_engine/audio/payload_header.h"
#include "modules/common_records.h"

namespace OrvanRTC {

constexpr uint8_t kRedundancyPayloadType = 127;
constexpr uint8_t kSecondStreamBit = 0x80;  // in the payload type byte

struct EncodedFrame {
  int32_t frame_type;
  uint8_t payload_type;
  uint32_t timestamp;
  const uint8_t* data;
  int32_t length;
  const FragmentationHeader* fragmentation;  // needed for redundancy only
  PayloadHeader header;                      // without the layout
};

// Frames come from the capture thread, the layout from any thread.
class PayloadWriter {
 public:
  struct Payload {
    const uint8_t* data;  // the writer's own, until the next frame
    int32_t length;
    uint8_t payload_type;
    int32_t kind;
    uint32_t timestamp;
  };

  // 1..15 frames in a payload, of which the next one repeats `interleave` (below frames, at most
  // 7). -1, and nothing changes, for other values.
  int32_t SetFrameNumberAndInterleave(int32_t frames, int32_t interleave);
  void Reset();

  // 1 when a payload is complete, 0 when frames are still missing, -1 on failure.
  int32_t Write(const EncodedFrame& frame, Payload* payload);

 private:
  struct Stream {
    PacketAssembler assembler;
    bool frames_too_long = false;  // for the length byte, so they go out one by one
  };

  int32_t SetLayout(int32_t frames, int32_t interleave);
  // Behind the header.
  static int32_t WriteRedundancy(const EncodedFrame& frame, BigEndianWriter* out);
  int32_t WriteSeveral(const EncodedFrame& frame, Stream* stream, BigEndianWriter* out,
                       Payload* payload);

  std::mutex lock_;  // guards layout and streams; the buffer belongs to the capture thread
  int32_t frames_ = 1;
  int32_t interleave_ = 0;
  Stream streams_[2];
  uint8_t buffer_[2048];
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_PAYLOAD_WRITER_H_
