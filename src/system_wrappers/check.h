// Checks of the engine's own invariants, also in release builds. Never use them on anything that a
// peer, a file or the host can influence.
#ifndef SYSTEM_WRAPPERS_CHECK_H_
#define SYSTEM_WRAPPERS_CHECK_H_

namespace OrvanRTC {

// Traces and prints the failed condition, then aborts the process.
[[noreturn]] void FatalErrorMessage(const char* file, int line, const char* condition);

}  // namespace OrvanRTC

#define ENGINE_CHECK(condition)       \
  ((condition) ? static_cast<void>(0) \
               : ::OrvanRTC::FatalErrorMessage(__FILE__, __LINE__, #condition))

#endif  // SYSTEM_WRAPPERS_CHECK_H_
