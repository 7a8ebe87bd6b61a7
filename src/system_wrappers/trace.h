// The process-wide trace: every part of the engine reports through Trace::Add; a writer thread
// delivers the lines to a callback and to a file.
#ifndef SYSTEM_WRAPPERS_TRACE_H_
#define SYSTEM_WRAPPERS_TRACE_H_

#include <atomic>
#include <cstdarg>
#include <cstdint>

namespace OrvanRTC {

// Single bits; the filter is an "or" of them.
enum TraceLevel : uint32_t {
  kTraceInfo = 1,
  kTraceWarning = 2,
  kTraceError = 4,
  kTraceFatal = 8,
  kTraceApiCall = 16,
  kTraceModuleCall = 32,
  kTraceMemory = 256,
  kTraceTimer = 512,
  kTraceStream = 1024,
  kTraceDebug = 2048,
  kTraceDebugInfo = 4096,
  kTraceUnlabelled = 8192,
  kTraceAll = 65535,
};

// Who traces; the number does not appear in the line.
enum TraceModule : int {
  kModuleAudioEngine = 1,
  kModuleVideoEngine = 2,
  kModulePlatform = 3,
  kModuleRtpRtcp = 4,
  kModuleAudioCoding = 7,
  kModuleVideoCoding = 16,
  kModuleAudioDevice = 18,
  kModuleVideoRender = 19,
  kModuleVideoCapture = 20,
  kModuleRemoteBitrateEstimator = 21,
  kModuleVideoProcessing = 22,
  kModuleChatEngine = 257,
};

class TraceCallback {
 public:
  // length counts the terminating zero. Runs on the writer thread, or in Flush and SetTraceFile.
  // Must not call Trace::SetTraceCallback or Trace::SetTraceFile.
  virtual void Print(uint32_t level, const char* text, int length) = 0;
  virtual ~TraceCallback() = default;
};

class TraceImpl;

class Trace {
 public:
  // One line; the message is cut so that the line has at most 254 characters.
  static void Add(uint32_t level, int module, int32_t id, const char* format, ...)
      __attribute__((format(printf, 4, 5)));
  static void AddList(uint32_t level, int module, int32_t id, const char* format, va_list arguments)
      __attribute__((format(printf, 4, 0)));

  // The trace exists while somebody holds a reference; without one every line is dropped.
  static TraceImpl* Acquire();
  static void Release();

  // Null removes the callback. 0, or -1 when no trace exists. No call of the previous callback is
  // in progress when this returns.
  static int32_t SetTraceCallback(TraceCallback* callback);

  // Continues an existing file. Null closes the current one. At max_bytes (0: no limit) the file
  // moves to its backup name and a new one begins. 0, or -1.
  static int32_t SetTraceFile(const char* name_utf8, uint32_t max_bytes);

  // Delivers all queued lines now, in the calling thread.
  static void Flush();

  static void SetLevelFilter(uint32_t levels) {
    level_filter_.store(levels, std::memory_order_relaxed);
  }
  static uint32_t LevelFilter() { return level_filter_.load(std::memory_order_relaxed); }

 private:
  static TraceImpl* GetInstance(uint32_t level);

  static std::atomic<uint32_t> level_filter_;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_TRACE_H_
