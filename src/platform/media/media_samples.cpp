// Media types, buffers and samples: records that reader and writer exchange with their caller.
#include <vector>

#include "platform/com_object.h"
#include "platform/media/ffmpeg_handles.h"
#include "platform/media/media_foundation.h"

namespace OrvanRTC {
namespace {

// Adds a reference for the caller, who has to release it.
template <typename Object, typename Interface>
HRESULT HandOut(Object* object, Interface** out) {
  object->AddRef();
  *out = object;
  return S_OK;
}

class MediaType final : public ComObject<IMFMediaType> {
 public:
  HRESULT SetFormat(const MediaFormat& format) override {
    format_ = format;
    return S_OK;
  }
  HRESULT GetFormat(MediaFormat* format) override {
    *format = format_;
    return S_OK;
  }

 private:
  MediaFormat format_;
};

// The memory gets its full size at once and isn't resized, so a pointer from Lock stays valid as
// long as the buffer lives.
class MemoryBuffer final : public ComObject<IMFMediaBuffer> {
 public:
  explicit MemoryBuffer(DWORD max_length) : data_(max_length) {}
  HRESULT Lock(BYTE** data, DWORD* max_length, DWORD* length) override {
    *data = data_.data();
    if (max_length) *max_length = static_cast<DWORD>(data_.size());
    // Stays 0 until SetCurrentLength is called: whoever fills the memory has to set the length, or
    // a reader of the buffer finds it empty.
    if (length) *length = length_;
    return S_OK;
  }
  HRESULT Unlock() override { return S_OK; }
  HRESULT SetCurrentLength(DWORD length) override {
    // The old length stays in force when the new one goes beyond the memory.
    if (length > data_.size()) return E_INVALIDARG;
    length_ = length;
    return S_OK;
  }

 private:
  std::vector<BYTE> data_;
  DWORD length_ = 0;
};

class MediaSample final : public ComObject<IMFSample> {
 public:
  HRESULT AddBuffer(IMFMediaBuffer* buffer) override {
    if (buffer_) return E_NOTIMPL;  // one buffer is all that the engine needs
    // The sample holds a reference of its own, so the caller can let go of the buffer afterwards.
    buffer_ = ComPointer<IMFMediaBuffer>(buffer);
    return S_OK;
  }
  HRESULT ConvertToContiguousBuffer(IMFMediaBuffer** buffer) override {
    // Hands out the stored buffer itself, not a copy: changes to it show in the sample. A sample
    // without a buffer fails.
    return buffer_ ? HandOut(buffer_.get(), buffer) : E_UNEXPECTED;
  }
  // The writer counts samples itself.
  HRESULT SetSampleTime(int64_t) override { return S_OK; }
  HRESULT SetSampleDuration(int64_t) override { return S_OK; }

 private:
  ComPointer<IMFMediaBuffer> buffer_;
};

}  // namespace

HRESULT MFStartup(ULONG version, DWORD) {
  // This setting holds for the whole process, and is made even when the version is refused.
  av_log_set_level(AV_LOG_QUIET);  // the host's error output is not ours
  return version == MF_VERSION ? S_OK : E_INVALIDARG;
}
HRESULT MFShutdown() { return S_OK; }
HRESULT MFCreateMediaType(IMFMediaType** type) { return HandOut(new MediaType, type); }
HRESULT MFCreateSample(IMFSample** sample) { return HandOut(new MediaSample, sample); }
HRESULT MFCreateMemoryBuffer(DWORD max_length, IMFMediaBuffer** buffer) {
  return HandOut(new MemoryBuffer(max_length), buffer);
}

}  // namespace OrvanRTC
