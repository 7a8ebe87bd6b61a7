// The trace service over the process-wide trace.
#include "chat_engine/trace_service.h"

#include <algorithm>
#include <cstdio>

namespace OrvanRTC {
namespace {

// The service whose callback the trace calls. Several services share one trace, and only the last
// one installed may take its callback out again.
std::mutex installed_lock;
const void* installed_service = nullptr;

uint32_t MaxBytes(int32_t size) { return static_cast<uint32_t>(std::max(size, 0)); }

}  // namespace

void TraceServiceImpl::Release() {
  Trace::Flush();  // what was traced before still arrives
  {
    std::lock_guard<std::mutex> guard(lock_);
    Uninstall();
    LetGo();
  }
  delete this;
}

void TraceServiceImpl::Hold() {
  if (!holds_trace_) Trace::Acquire();
  holds_trace_ = true;
}

void TraceServiceImpl::LetGo() {
  if (holds_trace_) Trace::Release();
  holds_trace_ = false;
}

int32_t TraceServiceImpl::Install() {
  std::lock_guard<std::mutex> guard(installed_lock);
  int32_t result = Trace::SetTraceCallback(this);
  if (result == 0) installed_service = this;
  return result;
}

void TraceServiceImpl::Uninstall() {
  std::lock_guard<std::mutex> guard(installed_lock);
  if (installed_service != this) return;
  Trace::SetTraceCallback(nullptr);
  Trace::SetTraceFile(nullptr, 0);
  installed_service = nullptr;
}

bool TraceServiceImpl::StartTrace(HostTraceReceiver* receiver, uint32_t filter) {
  std::lock_guard<std::mutex> guard(lock_);
  receiver_ = receiver;
  Hold();
  Trace::SetLevelFilter(filter);
  Install();
  return true;
}

bool TraceServiceImpl::StartTraceToFile(const char* path, int32_t max_size, uint32_t filter) {
  std::lock_guard<std::mutex> guard(lock_);
  const bool held_before = holds_trace_;
  Hold();
  if (path && *path && Trace::SetTraceFile(path, MaxBytes(max_size)) != 0) {
    if (!held_before) LetGo();
    return false;
  }
  receiver_ = nullptr;
  Trace::SetLevelFilter(filter);
  Install();
  return true;
}

int32_t TraceServiceImpl::StopTrace() {
  Trace::Flush();  // what was traced before still arrives
  std::lock_guard<std::mutex> guard(lock_);
  if (!holds_trace_) return -1;
  // An engine may hold the trace, too, so it does not end by itself.
  Uninstall();
  LetGo();
  return 0;
}

int32_t TraceServiceImpl::SetTraceFile(const char* path, int32_t max_size) {
  return Trace::SetTraceFile(path, MaxBytes(max_size));
}

int32_t TraceServiceImpl::SetTraceCallback(HostTraceReceiver* receiver) {
  receiver_ = receiver;
  return Install();
}

void TraceServiceImpl::SetTraceFilter(uint32_t filter) { Trace::SetLevelFilter(filter); }

void TraceServiceImpl::AddTraceText(int32_t level, int32_t module, int32_t id, const char* text) {
  Trace::Add(static_cast<uint32_t>(level), module, id, "%s", text ? text : "");
}

int32_t TraceServiceImpl::Flush() {
  Trace::Flush();
  return 0;
}

void TraceServiceImpl::Print(uint32_t level, const char* text, int length) {
  if (HostTraceReceiver* receiver = receiver_) {
    receiver->Print(static_cast<int32_t>(level), text, length);
  } else {
    fprintf(stderr, "%s\n", text);
  }
}

}  // namespace OrvanRTC
