// A stream in front of the trace: ENGINE_LOG(kLogWarning) << "late by " << ms;
#ifndef SYSTEM_WRAPPERS_LOG_MESSAGE_H_
#define SYSTEM_WRAPPERS_LOG_MESSAGE_H_

#include <sstream>

namespace OrvanRTC {

enum LogSeverity : int {
  kLogSensitive = 0,
  kLogVerbose = 1,
  kLogDebug = 2,
  kLogInfo = 3,
  kLogWarning = 4,
  kLogError = 5,
};

// Collects one message and traces it when it is destroyed.
class LogMessage {
 public:
  LogMessage(const char* file, int line, int severity);
  ~LogMessage();
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;

  // Ask before building a message: it may be dropped.
  static bool Loggable(int severity);

  std::ostream& stream() { return stream_; }

 private:
  std::ostringstream stream_;
  const int severity_;
};

}  // namespace OrvanRTC

// Nothing behind it is evaluated when the severity is filtered out.
#define ENGINE_LOG(severity)                         \
  if (!::OrvanRTC::LogMessage::Loggable(severity)) { \
  } else /* NOLINT */                                \
    ::OrvanRTC::LogMessage(__FILE__, __LINE__, severity).stream()

#endif  // SYSTEM_WRAPPERS_LOG_MESSAGE_H_
