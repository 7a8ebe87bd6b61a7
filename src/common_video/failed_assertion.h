// Reports a programming error that the caller survives: the operation then answers with a failure.
#ifndef COMMON_VIDEO_FAILED_ASSERTION_H_
#define COMMON_VIDEO_FAILED_ASSERTION_H_

#include "system_wrappers/trace.h"

namespace OrvanRTC {

inline void ReportFailedAssertion(const char* function, const char* condition) {
  Trace::Add(kTraceError, kModulePlatform, -1, "%s: assertion failed: %s", function, condition);
}

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_FAILED_ASSERTION_H_
