// A file that threads share: buffered, opened by a UTF-8 name for reading or for appending.
#ifndef SYSTEM_WRAPPERS_FILE_WRAPPER_H_
#define SYSTEM_WRAPPERS_FILE_WRAPPER_H_

#include <cstdint>
#include <memory>

namespace OrvanRTC {

class FileWrapper {
 public:
  static constexpr int kMaxNameLength = 1023;  // bytes, without the terminating zero

  static std::unique_ptr<FileWrapper> Create();

  // Bytes read, or -1. A short read closes a file that is not looping.
  virtual int Read(void* buffer, int length) = 0;
  // Back to the start, for reading; a file opened for writing still grows at its end. 0 or -1.
  virtual int Rewind() = 0;
  // Closes the file.
  virtual ~FileWrapper() = default;
  // Whether a file is open; with deferred opening, whether one is named.
  virtual bool Open() const = 0;
  // Opens the last name again. 0 or -1.
  virtual int Reopen() = 0;
  // A file that exists is continued, never truncated. 0 or -1.
  virtual int OpenFile(const char* name_utf8, bool read_only, bool looping = false,
                       bool text = false) = 0;
  virtual int CloseFile() = 0;
  // Limits what Write adds; 0: no limit. Rewind begins to count anew.
  virtual int SetMaxFileSize(uint32_t bytes) = 0;
  virtual int Flush() = 0;
  // Cut to size - 1 bytes; -1 without a name.
  virtual int FileName(char* name_utf8, uint32_t size) const = 0;
  // Characters written, or -1. Does not count towards the limit.
  virtual int WriteText(const char* format, ...) __attribute__((format(printf, 2, 3))) = 0;
  // Bytes from the start; the length of a file opened for writing.
  virtual int64_t Position() = 0;
  // From now on a file that was closed by a failure is opened again by the next write.
  virtual void SetDeferredOpen() = 0;

  // True when all of it was written. False at the limit: the file stays open.
  virtual bool Write(const void* buffer, int length) = 0;
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_FILE_WRAPPER_H_
