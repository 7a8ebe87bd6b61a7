// How long frames have been impossible to decode. After a while only a key picture helps.
#ifndef MODULES_VIDEO_CODING_MAIN_RECEIVING_DECODE_ERRORS_H_
#define MODULES_VIDEO_CODING_MAIN_RECEIVING_DECODE_ERRORS_H_

#include <cstdint>

#include "modules/video_coding/video_codec_interface.h"

namespace OrvanRTC {

class DecodeErrors {
 public:
  // A frame was decoded, or a key picture asked for.
  void End() { since_ms_ = kNone; }
  // After an error. True: time to ask for a key picture.
  bool LastTooLong(int32_t error, int64_t now_ms) {
    constexpr int64_t kLongestMs = 500, kLongestWithoutReferencesMs = 300;
    if (since_ms_ == kNone) since_ms_ = now_ms;
    return now_ms - since_ms_ >
           (error == kVcmReferencesNotInitialized ? kLongestWithoutReferencesMs : kLongestMs);
  }

 private:
  static constexpr int64_t kNone = -1;
  int64_t since_ms_ = kNone;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_RECEIVING_DECODE_ERRORS_H_
