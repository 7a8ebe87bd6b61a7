// Collects what the codec says on the standard streams while a test runs.
#ifndef TESTS_MODULES_AUDIO_CODING_CODECS_HVXC_REPORTS_TEXT_H_
#define TESTS_MODULES_AUDIO_CODING_CODECS_HVXC_REPORTS_TEXT_H_

#include <string>
#include <utility>

#include "modules/audio_coding/codecs/hvxc/reports.h"

namespace OrvanRTC {

class ReportsText {
 public:
  ReportsText() {
    text_.clear();
    HvxcSetTextSink([](HvxcStream, const char* text) { text_ += text; });
  }
  ~ReportsText() { HvxcSetTextSink(nullptr); }

  // What was said since the last call.
  std::string Take() { return std::exchange(text_, {}); }

 private:
  inline static std::string text_;
};

}  // namespace OrvanRTC

#endif  // TESTS_MODULES_AUDIO_CODING_CODECS_HVXC_REPORTS_TEXT_H_
