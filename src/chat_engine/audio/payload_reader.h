// Splits received payloads of the engine's format into codec frames for the user's player.
#ifndef CHAT_ENGINE_AUDIO_PAYLOAD_READER_H_
#define CHAT_ENGINE_AUDIO_PAYLOAD_READER_H_

#include <bitset>
#include <cstdint>
#include <map>
#include <mutex>

namespace OrvanRTC {

class AudioProcessing;
class OutputMixer;

// The host's packet threads may call it side by side.
class PayloadReader {
 public:
  PayloadReader(OutputMixer* mixer, AudioProcessing* near_end)
      : mixer_(mixer), near_end_(near_end) {}

  // length: at least 3. The mixer's answer; 1 for a payload without frames; -1 when it is cut.
  int32_t Read(uint32_t uid, const uint8_t* payload, int32_t length, uint8_t payload_type,
               uint32_t timestamp, uint16_t sequence_number);

 private:
  // Samples in a frame of the codec that the user speaks; comfort noise does not change it.
  int32_t FrameSamples(uint32_t uid, uint8_t payload_type);
  void TellHowling(bool far_end_howls);

  OutputMixer* const mixer_;
  AudioProcessing* const near_end_;

  struct Format {
    uint8_t payload_type = 255;
    uint16_t frame_samples = 640;
  };
  std::mutex lock_;
  std::map<uint32_t, Format> formats_;
  std::bitset<128> unknown_types_;  // of which the trace tells already
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_PAYLOAD_READER_H_
