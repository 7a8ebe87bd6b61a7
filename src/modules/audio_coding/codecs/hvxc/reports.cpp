/*
 * Formats the codec's messages into fixed buffers and passes them to one writer, which hands them
 * to the sink if one is set and to the standard streams otherwise. Longer messages are cut at 511
 * characters.
 */
#include "modules/audio_coding/codecs/hvxc/reports.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace OrvanRTC {
namespace {

constexpr int kMaxText = 512;
std::atomic<HvxcTextSink> text_sink{nullptr};

void Write(HvxcStream stream, const char* text) {
  // Loaded once, so the pointer tested is the one called even if another thread changes the sink.
  if (HvxcTextSink sink = text_sink.load()) {
    sink(stream, text);
    return;
  }
  // Keeps earlier output ahead of the error when both streams share a destination.
  if (stream == HvxcStream::kError) std::fflush(stdout);
  FILE* file = stream == HvxcStream::kError ? stderr : stdout;
  std::fputs(text, file);
  std::fflush(file);
}

// The prefix of a report, its message and the line end.
[[gnu::format(printf, 2, 0)]] void Report(const char* prefix, const char* format, va_list args) {
  char message[kMaxText];
  std::vsnprintf(message, sizeof(message), format, args);
  // The extra 64 hold the prefix of at most 47 characters, the line end and the terminator.
  char text[kMaxText + 64];
  std::snprintf(text, sizeof(text), "%s%s\n", prefix, message);
  Write(HvxcStream::kError, text);
}

}  // namespace

void HvxcSetTextSink(HvxcTextSink sink) { text_sink.store(sink); }

void HvxcReportError(int code, const char* format, ...) {
  char prefix[48];
  std::snprintf(prefix, sizeof(prefix), "%s: ERROR[%d]: ", "<progname>", code);
  va_list args;
  va_start(args, format);
  Report(prefix, format, args);
  va_end(args);
}

void HvxcReportWarning(const char* format, ...) {
  va_list args;
  va_start(args, format);
  Report("<progname>: WARNING: ", format, args);
  va_end(args);
}

void HvxcPrint(HvxcStream stream, const char* format, ...) {
  char text[kMaxText];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof(text), format, args);
  va_end(args);
  Write(stream, text);
}

}  // namespace OrvanRTC
