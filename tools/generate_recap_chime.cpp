// Prints src/modules/audio_coding/jitter_buffer/recap_chime.cpp: 2.1 kHz under a smooth envelope.
#include <cmath>
#include <cstdio>
#include <numbers>

#include "modules/audio_coding/jitter_buffer/recap_chime.h"

int main() {
  using OrvanRTC::kRecapChimeLength;
  constexpr double kPeak = 16000;
  constexpr double kToneHz = 2100;
  std::printf(
      "// Made by tools/generate_recap_chime.cpp.\n"
      "#include \"modules/audio_coding/jitter_buffer/recap_chime.h\"\n\n"
      "namespace OrvanRTC {\n\n"
      "// clang-format off\n"
      "const int16_t kRecapChime[kRecapChimeLength] = {");
  for (int i = 0; i < kRecapChimeLength; ++i) {
    // The half step makes the envelope symmetric, so samples i and kRecapChimeLength - 1 - i get
    // the same rise.
    const double rise = std::sin(std::numbers::pi * (i + 0.5) / kRecapChimeLength);
    const double tone = std::sin(2 * std::numbers::pi * kToneHz * i / OrvanRTC::kRecapChimeRateHz);
    // Squaring the rise lets the tone start and end with almost no slope, which avoids clicks, and
    // the peak of 16000 stays well inside int16_t.
    std::printf("%s%ld,", i % 16 == 0 ? "\n    " : " ", std::lround(kPeak * rise * rise * tone));
  }
  std::printf("\n};\n// clang-format on\n\n}  // namespace OrvanRTC\n");
}
