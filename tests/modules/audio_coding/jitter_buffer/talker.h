// A talker whose speech reaches a jitter buffer as L16 at 16 kHz, and the listener's end of it.
#ifndef TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_TALKER_H_
#define TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_TALKER_H_

#include <algorithm>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "modules/audio_coding/codecs/pcm16b/pcm16b.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

class Talker {
 public:
  static constexpr int kFrame = 320;  // 20 ms
  static constexpr int kBlock = 160;  // 10 ms
  static constexpr uint8_t kPayloadType = 107;

  explicit Talker(std::vector<int16_t> speech, const JitterBuffer::Config& config = {})
      : buffer(JitterBuffer::Create(config, &clock)), speech_(std::move(speech)) {
    buffer->RegisterPayloadType(kDecoderPCM16Bwb, kPayloadType);
    buffer->SetMaximumDelay(0);
  }

  int NumFrames() const { return static_cast<int>(speech_.size()) / kFrame; }
  const std::vector<int16_t>& speech() const { return speech_; }
  const std::vector<int16_t>& heard() const { return heard_; }

  // Sends a packet of some 20 ms frames, again from the start when the speech is over.
  int Send(int frame, int frames = 1) {
    RTPHeader header;
    header.payloadType = kPayloadType;
    header.sequenceNumber = static_cast<uint16_t>(first_number + frame / frames);
    header.timestamp = first_timestamp + static_cast<uint32_t>(frame) * kFrame;
    std::vector<uint8_t> payload(2 * kFrame * frames);
    for (int i = 0; i < frames; ++i) {
      Pcm16b_Encode(speech_.data() + (frame + i) % NumFrames() * kFrame, kFrame,
                    payload.data() + 2 * kFrame * i);
    }
    return buffer->InsertPacket(header, payload.data(), static_cast<int>(payload.size()),
                                header.timestamp);
  }

  // Plays 10 ms; returns what GetAudio returned.
  int Play() {
    clock.AdvanceMs(10);
    int16_t block[3840];
    int samples = 0;
    int channels = 0;
    const int result = buffer->GetAudio(3840, block, &samples, &channels, &output_type);
    heard_.insert(heard_.end(), block, block + samples * channels);
    return result;
  }

  SettableClock clock;
  std::unique_ptr<JitterBuffer> buffer;
  uint16_t first_number = 65000;
  uint32_t first_timestamp = 0xFFFF0000;  // both wrap soon
  JitterBufferOutputType output_type = kOutputNormal;

 private:
  const std::vector<int16_t> speech_;
  std::vector<int16_t> heard_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_CODING_JITTER_BUFFER_TALKER_H_
