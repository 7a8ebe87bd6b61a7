// The host's switch for the process's trace.
#ifndef CHAT_ENGINE_TRACE_SERVICE_H_
#define CHAT_ENGINE_TRACE_SERVICE_H_

#include <chat_engine/chat_engine.h>

#include <atomic>
#include <mutex>

#include "system_wrappers/trace.h"

namespace OrvanRTC {

// The lock guards the reference; lines arrive on the trace's own thread.
class TraceServiceImpl final : public TraceService, private TraceCallback {
 public:
  void Release() override;
  bool StartTrace(HostTraceReceiver* receiver, uint32_t filter) override;
  bool StartTraceToFile(const char* path, int32_t max_size, uint32_t filter) override;
  int32_t StopTrace() override;
  int32_t SetTraceFile(const char* path, int32_t max_size) override;
  int32_t SetTraceCallback(HostTraceReceiver* receiver) override;
  void SetTraceFilter(uint32_t filter) override;
  void AddTraceText(int32_t level, int32_t module, int32_t id, const char* text) override;
  int32_t Flush() override;

 private:
  ~TraceServiceImpl() override = default;
  void Print(uint32_t level, const char* text, int length) override;
  void Hold();
  void LetGo();
  int32_t Install();
  void Uninstall();  // from now on no line is delivered

  std::mutex lock_;
  bool holds_trace_ = false;
  std::atomic<HostTraceReceiver*> receiver_{nullptr};
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_TRACE_SERVICE_H_
