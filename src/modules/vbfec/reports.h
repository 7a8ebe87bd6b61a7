// What the frame protection and its back channel say besides the trace: a diagnostic log for
// developers, and printouts for which a host sets a sink.
#ifndef MODULES_VBFEC_REPORTS_H_
#define MODULES_VBFEC_REPORTS_H_

#include <atomic>
#include <cstdint>

namespace OrvanRTC {

enum class FecLogCategory {
  kCapture,
  kEncoder,
  kFecEncode,
  kNetwork,
  kFecDecode,
  kDecoder,
  kRenderer,
  kBcMessage,
  kMisc,
  kVoice,
};

enum class FecLogLevel { kInfo, kWarning, kError, kFatal };

// Off unless somebody who looks for a fault changes it in the code or a debugger.
struct FecLogSettings {
  std::atomic<bool> on = false;
  std::atomic<bool> printing = false;
  std::atomic<uint32_t> categories = 0xFFFF;  // bit n: category n
  std::atomic<FecLogLevel> lowest_level = FecLogLevel::kWarning;
};
inline FecLogSettings fec_log_settings;

// 0, or -1 while the log is off; nothing is formatted then.
[[gnu::format(printf, 3, 4)]] int32_t FecLog(FecLogCategory category, FecLogLevel level,
                                             const char* format, ...);

// Receives every printout in place of the standard output, on any thread; peers can cause them.
// Null restores the standard output.
using FecTextSink = void (*)(const char* text);
void FecSetTextSink(FecTextSink sink);

[[gnu::format(printf, 1, 2)]] void FecPrint(const char* format, ...);

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_REPORTS_H_
