/*
 * Turns a streamed message into one trace entry: the constructor writes the source position, the
 * caller appends, and the destructor passes the text on. The filter check uses the same mapping
 * from severity to trace level.
 */
#include "system_wrappers/log_message.h"

#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

uint32_t TraceLevelOf(int severity) {
  switch (severity) {
    case kLogSensitive:
    case kLogVerbose:
      return kTraceDebugInfo;
    case kLogDebug:
      return kTraceUnlabelled;
    case kLogInfo:
      return kTraceInfo;
    case kLogWarning:
      return kTraceWarning;
    case kLogError:
      return kTraceError;
    default:
      // No bit is set, so Loggable answers false for unknown severities.
      return 0;
  }
}

const char* WithoutDirectory(const char* path) {
  for (const char* c = path; *c; ++c) {
    // "src/audio/mixer.cpp" ends up as "mixer.cpp".
    if (*c == '/' || *c == '\\') path = c + 1;
  }
  return path;
}

}  // namespace

LogMessage::LogMessage(const char* file, int line, int severity) : severity_(severity) {
  stream_ << '(' << WithoutDirectory(file) << ':' << line << "): ";
}

LogMessage::~LogMessage() {
  // Passed as an argument, so percent signs in the message are not taken for a format.
  Trace::Add(TraceLevelOf(severity_), 0, 0, "%s", stream_.str().c_str());
}

bool LogMessage::Loggable(int severity) {
  return (TraceLevelOf(severity) & Trace::LevelFilter()) != 0;
}

}  // namespace OrvanRTC
