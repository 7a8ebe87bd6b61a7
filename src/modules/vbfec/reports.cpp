/*
 * Formats diagnostic text into fixed buffers on the stack and hands it to the sink that a host has
 * set, or else to the standard output. FecLog filters by the shared settings and adds a prefix,
 * whereas FecPrint passes everything on; both end in Write.
 */
#include "modules/vbfec/reports.h"

#include <cstdarg>
#include <cstdio>

namespace OrvanRTC {
namespace {

constexpr int kMaxText = 512;
std::atomic<FecTextSink> text_sink{nullptr};

void Write(const char* text) {
  // Loaded once, so that a concurrent FecSetTextSink can't make it null between the test and the
  // call.
  if (FecTextSink sink = text_sink.load()) {
    sink(text);
    return;
  }
  std::fputs(text, stdout);
  std::fflush(stdout);
}

}  // namespace

int32_t FecLog(FecLogCategory category, FecLogLevel level, const char* format, ...) {
  // Indexed by the enum values, so the order must be that of FecLogCategory.
  static constexpr const char* kCategoryNames[] = {"Capture",   "Encoder", "FecEncode", "Network",
                                                   "FecDecode", "Decoder", "Renderer",  "BcMessage",
                                                   "Misc",      "Voice"};
  static constexpr const char* kLevelNames[] = {"Info", "Warning", "Error", "Fatal"};
  const FecLogSettings& settings = fec_log_settings;
  if (!settings.on.load(std::memory_order_relaxed)) return -1;
  if (!settings.printing || !(settings.categories >> static_cast<int>(category) & 1) ||
      level < settings.lowest_level) {
    return 0;
  }
  char message[kMaxText];
  va_list args;
  va_start(args, format);
  std::vsnprintf(message, sizeof(message), format, args);
  va_end(args);
  // Prefix and line end take at most 27 bytes, so a message of full length still fits.
  char line[kMaxText + 64];
  std::snprintf(line, sizeof(line), "== %s = %s == %s\n",
                kCategoryNames[static_cast<int>(category)], kLevelNames[static_cast<int>(level)],
                message);
  Write(line);
  return 0;
}

void FecSetTextSink(FecTextSink sink) { text_sink.store(sink); }

void FecPrint(const char* format, ...) {
  char text[kMaxText];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof(text), format, args);
  va_end(args);
  Write(text);
}

}  // namespace OrvanRTC
