// Counts where the played blocks of a call came from.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_CALL_STATISTICS_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_CALL_STATISTICS_H_

#include <cstdint>

#include "common_audio/audio_frame.h"

namespace OrvanRTC {

// calls_to_jitter_buffer counts the blocks passed to CountJitterBufferOutput, the four decoded_
// fields split it by kind, and silence blocks are kept out of both.
struct DecodingCallStats {
  int32_t calls_to_silence_generator = 0;
  int32_t calls_to_jitter_buffer = 0;
  int32_t decoded_normal = 0;
  int32_t decoded_plc = 0;
  int32_t decoded_cng = 0;
  int32_t decoded_plc_cng = 0;
};

// Plain counters without a lock or a reset: they run for as long as the object lives.
class CallStatistics {
 public:
  // speech_type: AudioFrame::SpeechType of the block.
  void CountJitterBufferOutput(int speech_type) {
    ++stats_.calls_to_jitter_buffer;
    // A speech type without a case here raises the total alone, so the four kinds may add up to
    // less than it.
    switch (speech_type) {
      case AudioFrame::kNormalSpeech:
        ++stats_.decoded_normal;
        break;
      case AudioFrame::kConcealment:
        ++stats_.decoded_plc;
        break;
      case AudioFrame::kComfortNoise:
        ++stats_.decoded_cng;
        break;
      case AudioFrame::kConcealmentAndComfortNoise:
        ++stats_.decoded_plc_cng;
        break;
    }
  }
  void CountSilenceOutput() { ++stats_.calls_to_silence_generator; }
  const DecodingCallStats& GetDecodingStatistics() const { return stats_; }

 private:
  DecodingCallStats stats_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_CALL_STATISTICS_H_
