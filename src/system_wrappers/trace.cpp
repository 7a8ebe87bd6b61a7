// Callers put lines into the active one of two banks; the writer thread swaps the banks and
// delivers the lines of the other. Lock order: interface lock, then queue lock.
#include "system_wrappers/trace.h"

#include <sys/time.h>
#include <time.h>

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <utility>

#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/file_wrapper.h"
#include "system_wrappers/sleep.h"
#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {
namespace {

constexpr int kLineBytes = 256;
constexpr int kMaxLineLength = 254;  // visible characters
constexpr int kBankLines = 500;
constexpr int kKeptLines = kBankLines / 4;  // of a full bank that nobody reads
constexpr uint32_t kRowsBetweenChecks = 1000;
constexpr char kMissingLines[] = "WARNING MISSING TRACE MESSAGES\n";

const char* LevelLabel(uint32_t level) {
  switch (level) {
    case kTraceInfo:
      return "INFO    ";
    case kTraceWarning:
      return "WARN    ";
    case kTraceError:
      return "ERROR   ";
    case kTraceFatal:
      return "FATAL   ";
    case kTraceApiCall:
      return "APICALL ";
    case kTraceModuleCall:
      return "MODCALL ";
    case kTraceMemory:
      return "MEMORY  ";
    case kTraceTimer:
      return "TIMER   ";
    case kTraceStream:
      return "STREAM  ";
    case kTraceDebug:
      return "DEBUG   ";
    case kTraceDebugInfo:
      return "DBGINFO ";
    case kTraceUnlabelled:
      return "        ";
    default:
      return "";
  }
}

// "trace.log" gives "trace_1.log"; "my_trace.log" gives "my_1.log".
std::string BackupName(const std::string& name) {
  const size_t first = name.rfind('/') + 1;  // 0 without a directory
  size_t extension = name.rfind('.');
  if (extension == std::string::npos || extension <= first) extension = name.size();
  size_t stem_end = name.rfind('_', extension);
  if (stem_end == std::string::npos || stem_end <= first) stem_end = extension;
  return name.substr(0, stem_end) + "_1" + name.substr(extension);
}

std::string DateTimeInfo() {
  const time_t now = time(nullptr);
  tm local;
  localtime_r(&now, &local);
  char text[80];
  strftime(text, sizeof(text), "Local Date: %b %d %Y Local Time: %H:%M:%S", &local);
  return text;
}

}  // namespace

class TraceImpl {
 public:
  static TraceImpl* Create() {
    const auto trace = std::make_shared<TraceImpl>();
    trace->self_ = trace;
    return trace.get();
  }

  TraceImpl() {
    for (int i = 0; i < 2 * kBankLines; ++i) banks_[i / kBankLines][i % kBankLines] = &lines_[i];
    file_->SetDeferredOpen();
  }

  void StartWriter() {
    thread_ = ThreadWrapper::Create(Run, self_, kLowPriority, "Trace");
    uint32_t thread_id;
    thread_->Start(thread_id);
  }

  // Deletes this, at the latest when the writer thread ends.
  void Destroy() {
    const std::shared_ptr<TraceImpl> self = std::move(self_);
    wake_->Set();
    SleepMs(10);  // the writer delivers what is queued
    thread_->SetNotAlive();
    wake_->Set();
    if (!thread_->Stop()) return;  // it is in a callback, and closes the file when that returns
    SetFile(nullptr, 0);
  }

  void Add(uint32_t level, const char* format, va_list arguments)
      __attribute__((format(printf, 3, 0))) {
    char line[kLineBytes];
    timeval now;
    gettimeofday(&now, nullptr);
    tm local;
    localtime_r(&now.tv_sec, &local);
    int length = std::snprintf(line, sizeof(line), "%s%02d:%02d:%02d:%03d %6u; ", LevelLabel(level),
                               local.tm_hour, local.tm_min, local.tm_sec,
                               static_cast<int>(now.tv_usec / 1000), CurrentThreadId());
    std::vsnprintf(line + length, static_cast<size_t>(kMaxLineLength + 1 - length), format,
                   arguments);
    length += static_cast<int>(std::strlen(line + length));
    Queue(level, line, length + 1);
    if (has_consumer_) wake_->Set();
  }

  int32_t SetCallback(TraceCallback* callback) {
    std::lock_guard guard(*interface_lock_);
    callback_ = callback;
    has_consumer_ = callback_ || file_->Open();
    wake_->Set();  // there may be lines from before
    return 0;
  }

  int32_t SetFile(const char* name, uint32_t max_bytes) {
    std::lock_guard guard(*interface_lock_);
    if (file_->Open()) WriteQueuedLines();  // what was traced until now belongs into it
    file_->Flush();
    file_->CloseFile();
    has_consumer_ = callback_ != nullptr;
    file_name_ = name ? name : "";
    max_file_bytes_ = max_bytes;
    const bool failed = name && !OpenFile();
    wake_->Set();
    return failed ? -1 : 0;
  }

  void Flush() {
    WriteQueuedLines();
    std::lock_guard guard(*interface_lock_);
    file_->Flush();
  }

 private:
  struct Line {
    uint32_t level;
    int length;  // with the terminating zero
    char text[kLineBytes];
  };

  static bool Run(void* object) {
    auto* trace = static_cast<TraceImpl*>(object);
    if (trace->wake_->Wait(1000) == kEventSignaled) {
      trace->WriteQueuedLines();
    } else {
      std::lock_guard guard(*trace->interface_lock_);
      trace->file_->Flush();
    }
    return true;
  }

  void Queue(uint32_t level, const char* text, int length) {
    std::lock_guard guard(*queue_lock_);
    Line** const bank = banks_[active_bank_];
    int& count = line_count_[active_bank_];
    if (count == kBankLines) {
      if (has_consumer_) return;  // the bank ends with the warning
      for (int i = 0; i < kKeptLines; ++i) std::swap(bank[i], bank[kBankLines - kKeptLines + i]);
      count = kKeptLines;
    }
    Store(bank[count++], level, text, length);
    if (count == kBankLines - 1) {
      Store(bank[count++], kTraceWarning, kMissingLines, sizeof(kMissingLines) - 1);
    }
  }

  // The warning's length leaves out the zero, since the text ends its own line.
  static void Store(Line* line, uint32_t level, const char* text, int length) {
    line->level = level;
    line->length = length;
    std::memcpy(line->text, text, static_cast<size_t>(length));
    line->text[length] = '\0';
  }

  void WriteQueuedLines() {
    // Taken before the banks are swapped: otherwise a second call makes the bank active that the
    // first one still writes.
    std::lock_guard guard(*interface_lock_);
    if (writing_) return;        // a callback called Flush
    if (!has_consumer_) return;  // whoever listened has just left: the next one gets the lines
    Line** bank;
    int count;
    {
      std::lock_guard queue_guard(*queue_lock_);
      bank = banks_[active_bank_];
      count = std::exchange(line_count_[active_bank_], 0);
      active_bank_ = 1 - active_bank_;
    }
    writing_ = true;
    for (int i = 0; i < count; ++i) {
      Line& line = *bank[i];
      if (callback_) callback_->Print(line.level, line.text, line.length);
      if (!file_->Open()) continue;
      if (rows_ > kRowsBetweenChecks && !CheckFile()) break;
      if (rows_ == 0) WriteHeader();
      line.text[line.length - 1] = '\n';
      file_->Write(line.text, line.length);
      ++rows_;
    }
    writing_ = false;
  }

  // A file at its limit becomes the backup, and a new one begins.
  bool CheckFile() {
    rows_ = 0;
    file_->Flush();
    if (max_file_bytes_ == 0 || file_->Position() < max_file_bytes_) return true;
    file_->CloseFile();
    const std::string backup = BackupName(file_name_);
    std::remove(backup.c_str());
    std::rename(file_name_.c_str(), backup.c_str());
    return OpenFile();
  }

  bool OpenFile() {
    rows_ = 0;
    const bool open = file_->OpenFile(file_name_.c_str(), false, false, true) == 0;
    if (!open) file_->CloseFile();  // or deferred opening would try again with every line
    has_consumer_ = callback_ || open;
    return open;
  }

  void WriteHeader() {
    const std::string header = DateTimeInfo() + "\nBuild info: " __DATE__ " " __TIME__ "\n\n";
    file_->Write(header.c_str(), static_cast<int>(header.size()));
    rows_ = 3;
  }

  std::shared_ptr<TraceImpl> self_;  // until the last reference is released
  std::unique_ptr<ThreadWrapper> thread_;
  const std::unique_ptr<EventWrapper> wake_ = EventWrapper::Create();

  const std::unique_ptr<CriticalSectionWrapper> interface_lock_ = CriticalSectionWrapper::Create();
  TraceCallback* callback_ = nullptr;
  const std::unique_ptr<FileWrapper> file_ = FileWrapper::Create();
  std::string file_name_;
  uint32_t max_file_bytes_ = 0;  // 0: no limit
  uint32_t rows_ = 0;            // written since the file was opened or checked
  bool writing_ = false;

  std::atomic<bool> has_consumer_ = false;  // a callback or a file

  const std::unique_ptr<CriticalSectionWrapper> queue_lock_ = CriticalSectionWrapper::Create();
  int active_bank_ = 0;
  int line_count_[2] = {0, 0};
  Line* banks_[2][kBankLines];
  Line lines_[2 * kBankLines];
};

namespace {

// The instance lives while the count is above 0; whoever brings it back to 0 destroys it.
std::atomic<int32_t> g_references = 0;
std::atomic<TraceImpl*> g_instance = nullptr;

// Null when there is no instance.
TraceImpl* AddReference() {
  int32_t references = g_references;
  while (references > 0) {
    if (g_references.compare_exchange_weak(references, references + 1)) return g_instance;
  }
  return nullptr;
}

}  // namespace

std::atomic<uint32_t> Trace::level_filter_ = 255;

TraceImpl* Trace::Acquire() {
  while (true) {
    if (TraceImpl* const existing = AddReference()) return existing;
    TraceImpl* expected = nullptr;
    // Another thread may be building or destroying the instance at this moment.
    if (g_instance.load() == nullptr) {
      TraceImpl* const created = TraceImpl::Create();
      created->StartWriter();
      if (g_instance.compare_exchange_strong(expected, created)) {
        g_references = 1;
        return created;
      }
      created->Destroy();
    }
    std::this_thread::yield();
  }
}

void Trace::Release() {
  if (g_references.fetch_sub(1) == 1) g_instance.exchange(nullptr)->Destroy();
}

TraceImpl* Trace::GetInstance(uint32_t level) {
  return (level & LevelFilter()) != 0 ? AddReference() : nullptr;
}

void Trace::Add(uint32_t level, int module, int32_t id, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  AddList(level, module, id, format, arguments);
  va_end(arguments);
}

void Trace::AddList(uint32_t level, int /*module*/, int32_t /*id*/, const char* format,
                    va_list arguments) {
  if (g_references.load(std::memory_order_relaxed) == 0) return;
  TraceImpl* const trace = GetInstance(level);
  if (!trace) return;
  trace->Add(level, format, arguments);
  Release();
}

int32_t Trace::SetTraceCallback(TraceCallback* callback) {
  TraceImpl* const trace = AddReference();
  if (!trace) return -1;
  const int32_t result = trace->SetCallback(callback);
  Release();
  return result;
}

int32_t Trace::SetTraceFile(const char* name_utf8, uint32_t max_bytes) {
  TraceImpl* const trace = AddReference();
  if (!trace) return -1;
  const int32_t result = trace->SetFile(name_utf8, max_bytes);
  Release();
  return result;
}

void Trace::Flush() {
  TraceImpl* const trace = AddReference();
  if (!trace) return;
  trace->Flush();
  Release();
}

}  // namespace OrvanRTC
