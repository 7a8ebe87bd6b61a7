/*
 * Puts a lock around a stdio stream, the name it was opened by and its mode. Opening stores the
 * name first and then goes through one shared routine, which reopening and deferred writes use as
 * well. Read and write failures also meet in one helper, which closes the stream and, without
 * deferred opening, forgets the name. The private helpers take no lock themselves: their callers
 * hold it exclusively, since it is not re-entrant.
 */
#include "system_wrappers/file_wrapper.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

#include "system_wrappers/rw_lock_wrapper.h"

namespace OrvanRTC {
namespace {

class FileWrapperImpl final : public FileWrapper {
 public:
  // Takes no lock, so no other thread may still be using the object.
  ~FileWrapperImpl() override {
    if (file_) std::fclose(file_);
  }

  int Read(void* buffer, int length) override {
    std::lock_guard guard(*lock_);
    if (!buffer || length < 0 || !file_) return -1;
    const size_t count = std::fread(buffer, 1, static_cast<size_t>(length), file_);
    // The end of the file counts as a short read too: the bytes that were read are still returned,
    // and the next Read answers -1.
    if (count < static_cast<size_t>(length) && !looping_) CloseAfterFailure();
    return static_cast<int>(count);
  }

  int Rewind() override {
    std::lock_guard guard(*lock_);
    if (!file_ || (read_only_ && !looping_)) return -1;
    bytes_written_ = 0;
    return std::fseek(file_, 0, SEEK_SET);
  }

  bool Open() const override {
    std::shared_lock guard(*lock_);
    return deferred_open_ ? !name_.empty() : file_ != nullptr;
  }

  int Reopen() override {
    std::lock_guard guard(*lock_);
    return OpenStoredName();
  }

  int OpenFile(const char* name_utf8, bool read_only, bool looping, bool text) override {
    std::lock_guard guard(*lock_);
    // Refused before anything is stored, so the previous name and stream stay in use.
    if (!name_utf8 || std::strlen(name_utf8) > kMaxNameLength) return -1;
    name_ = name_utf8;
    read_only_ = read_only;
    looping_ = looping;
    text_ = text;
    return OpenStoredName();
  }

  int CloseFile() override {
    std::lock_guard guard(*lock_);
    name_.clear();
    Close();
    return 0;
  }

  int SetMaxFileSize(uint32_t bytes) override {
    std::lock_guard guard(*lock_);
    max_bytes_ = bytes;
    return 0;
  }

  int Flush() override {
    std::lock_guard guard(*lock_);
    return file_ ? std::fflush(file_) : -1;
  }

  int FileName(char* name_utf8, uint32_t size) const override {
    std::shared_lock guard(*lock_);
    if (name_.empty() || !name_utf8 || size == 0) return -1;
    // copy returns how many bytes it took, at most size - 1, so the zero always fits: "trace.txt"
    // with size 6 gives "trace".
    name_utf8[name_.copy(name_utf8, size - 1)] = '\0';
    return 0;
  }

  int WriteText(const char* format, ...) override {
    std::lock_guard guard(*lock_);
    if (!format || !ReadyToWrite()) return -1;
    va_list arguments;
    va_start(arguments, format);
    const int count = std::vfprintf(file_, format, arguments);
    va_end(arguments);
    if (count >= 0) return count;
    CloseAfterFailure();
    return -1;
  }

  int64_t Position() override {
    std::lock_guard guard(*lock_);
    // With deferred opening, asking for the position may itself open the file.
    if (!file_ && !(deferred_open_ && OpenStoredName() == 0)) return 0;
    if (!read_only_) fseeko(file_, 0, SEEK_END);  // where the next write goes
    return ftello(file_);
  }

  void SetDeferredOpen() override { deferred_open_ = true; }

  bool Write(const void* buffer, int length) override {
    std::lock_guard guard(*lock_);
    if (!buffer || length < 0 || !ReadyToWrite()) return false;
    const auto size = static_cast<size_t>(length);
    // A block is written whole or not at all. With a limit of 100 and 90 bytes written, 20 more
    // are refused, but 10 still fit. The flush hands on what was accepted so far.
    if (max_bytes_ != 0 && bytes_written_ + size > max_bytes_) {
      std::fflush(file_);
      return false;
    }
    // The error flag tells of an earlier write that failed only when the buffer was emptied.
    if (std::fwrite(buffer, 1, size, file_) < size || std::ferror(file_)) {
      CloseAfterFailure();
      return false;
    }
    bytes_written_ += size;
    return true;
  }

 private:
  int OpenStoredName() {
    // "e": programs that the host starts do not inherit the file.
    const char* mode = read_only_ ? (text_ ? "rte" : "rbe") : (text_ ? "ate" : "abe");
    // The old stream is closed only after the new one is open, so a failed attempt leaves it
    // usable.
    FILE* const file = name_.empty() ? nullptr : std::fopen(name_.c_str(), mode);
    if (!file) return -1;
    Close();
    file_ = file;
    return 0;
  }

  bool ReadyToWrite() {
    return !read_only_ && (file_ || (deferred_open_ && OpenStoredName() == 0));
  }

  void Close() {
    if (file_) std::fclose(file_);
    file_ = nullptr;
  }

  // A deferred file keeps its name and is opened again by the next write.
  void CloseAfterFailure() {
    Close();
    if (!deferred_open_) name_.clear();
  }

  // Only the pointer is const, so const methods such as Open can still take the lock.
  const std::unique_ptr<RWLockWrapper> lock_ = RWLockWrapper::Create();
  FILE* file_ = nullptr;
  bool looping_ = false;
  bool read_only_ = false;
  bool text_ = false;
  bool deferred_open_ = false;
  uint32_t max_bytes_ = 0;
  // Runs on when the file is reopened; only Rewind sets it back.
  uint64_t bytes_written_ = 0;
  std::string name_;  // UTF-8
};

}  // namespace

std::unique_ptr<FileWrapper> FileWrapper::Create() { return std::make_unique<FileWrapperImpl>(); }

}  // namespace OrvanRTC
