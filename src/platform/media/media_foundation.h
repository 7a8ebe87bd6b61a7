// The system's functions for media files, as far as the engine calls them: a reader that decodes
// what the file holds, and a writer that encodes AAC. FFmpeg does the work. File names are UTF-8.
#ifndef PLATFORM_MEDIA_MEDIA_FOUNDATION_H_
#define PLATFORM_MEDIA_MEDIA_FOUNDATION_H_

#include "platform/com.h"
#include "platform/com_pointer.h"

namespace OrvanRTC {

constexpr ULONG MF_VERSION = 0x20070;
HRESULT MFStartup(ULONG version, DWORD flags);
HRESULT MFShutdown();

// What a media type says of sound.
struct MediaFormat {
  enum Subtype { kPcm, kAac };
  Subtype subtype = kPcm;
  UINT32 bits_per_sample = 16;
  UINT32 samples_per_second = 0;  // 0: as the file has it
  UINT32 channels = 0;
  UINT32 average_bytes_per_second = 0;
};

class IMFMediaType : public IUnknown {
 public:
  static constexpr GUID kId{0x44ae0fa8, 0xea31, 0x4109, {0x8d, 0x2e, 0x4c, 0xae, 0x49, 0x97, 0, 1}};
  virtual HRESULT SetFormat(const MediaFormat& format) = 0;
  virtual HRESULT GetFormat(MediaFormat* format) = 0;
};
HRESULT MFCreateMediaType(IMFMediaType** type);

class IMFMediaBuffer : public IUnknown {
 public:
  static constexpr GUID kId{0x045fa593, 0x8799, 0x42b8, {0xbc, 0x8d, 0x89, 0x68, 0xc6, 0x45, 0, 2}};
  virtual HRESULT Lock(BYTE** data, DWORD* max_length, DWORD* length) = 0;
  virtual HRESULT Unlock() = 0;
  virtual HRESULT SetCurrentLength(DWORD length) = 0;
};
HRESULT MFCreateMemoryBuffer(DWORD max_length, IMFMediaBuffer** buffer);

class IMFSample : public IUnknown {
 public:
  static constexpr GUID kId{0xc40a00f2, 0xb93a, 0x4d80, {0xae, 0x8c, 0x5a, 0x1c, 0x63, 0x4f, 0, 3}};
  virtual HRESULT AddBuffer(IMFMediaBuffer* buffer) = 0;
  virtual HRESULT ConvertToContiguousBuffer(IMFMediaBuffer** buffer) = 0;
  virtual HRESULT SetSampleTime(int64_t time) = 0;  // 100 ns, like the duration
  virtual HRESULT SetSampleDuration(int64_t duration) = 0;
};
HRESULT MFCreateSample(IMFSample** sample);

constexpr DWORD MF_SOURCE_READER_ALL_STREAMS = 0xFFFFFFFE;
constexpr DWORD MF_SOURCE_READER_FIRST_AUDIO_STREAM = 0xFFFFFFFD;
constexpr DWORD MF_SOURCE_READERF_ERROR = 1;
constexpr DWORD MF_SOURCE_READERF_ENDOFSTREAM = 2;

class IMFSourceReader : public IUnknown {
 public:
  static constexpr GUID kId{0x70ae66f2, 0xc809, 0x4e4f, {0x89, 0x15, 0xbd, 0xcb, 0x40, 0x6b, 0, 4}};
  virtual HRESULT SetStreamSelection(DWORD stream, BOOL selected) = 0;
  virtual HRESULT SetCurrentMediaType(DWORD stream, IMFMediaType* type) = 0;  // PCM only
  virtual HRESULT GetCurrentMediaType(DWORD stream, IMFMediaType** type) = 0;
  // No sample and the flag for the end of the stream when the file is over.
  virtual HRESULT ReadSample(DWORD stream, DWORD* flags, IMFSample** sample) = 0;
  virtual HRESULT SetCurrentPosition(int64_t position) = 0;  // 100 ns; only the beginning
  virtual HRESULT GetDuration(int64_t* duration) = 0;        // 100 ns
};
HRESULT MFCreateSourceReaderFromURL(const char* path, IMFSourceReader** reader);

class IMFSinkWriter : public IUnknown {
 public:
  static constexpr GUID kId{0x3137f1cd, 0xfe5e, 0x4805, {0xa5, 0xd8, 0xfb, 0x47, 0x74, 0x48, 0, 5}};
  virtual HRESULT AddStream(IMFMediaType* type, DWORD* stream) = 0;
  virtual HRESULT SetInputMediaType(DWORD stream, IMFMediaType* type) = 0;
  virtual HRESULT BeginWriting() = 0;
  virtual HRESULT WriteSample(DWORD stream, IMFSample* sample) = 0;
  virtual HRESULT Finalize() = 0;
};
// The container follows the name: raw AAC for .aac, else MP4.
HRESULT MFCreateSinkWriterFromURL(const char* path, IMFSinkWriter** writer);

}  // namespace OrvanRTC

#endif  // PLATFORM_MEDIA_MEDIA_FOUNDATION_H_
