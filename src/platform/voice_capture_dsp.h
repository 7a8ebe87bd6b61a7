// The system's voice-capture processor: a media object that hands out the microphone without the
// echo of the speakers.
#ifndef PLATFORM_VOICE_CAPTURE_DSP_H_
#define PLATFORM_VOICE_CAPTURE_DSP_H_

#include "platform/com.h"

namespace OrvanRTC {

constexpr GUID CLSID_CWMAudioAEC = ClassId(2);

constexpr GUID MEDIATYPE_Audio = ClassId(101);
constexpr GUID MEDIASUBTYPE_PCM = ClassId(102);
constexpr GUID FORMAT_WaveFormatEx = ClassId(103);

// The keys below share this GUID and are told apart by their number alone, so the numbers must
// stay distinct.
constexpr GUID kVoiceCaptureProperties = ClassId(104);
constexpr PROPERTYKEY MFPKEY_WMAAECMA_SYSTEM_MODE = {kVoiceCaptureProperties, 2};
constexpr PROPERTYKEY MFPKEY_WMAAECMA_DMO_SOURCE_MODE = {kVoiceCaptureProperties, 3};
// A VT_I4 with the speaker's index in the high 16 bits and the microphone's in the low 16.
constexpr PROPERTYKEY MFPKEY_WMAAECMA_DEVICE_INDEXES = {kVoiceCaptureProperties, 4};
constexpr PROPERTYKEY MFPKEY_WMAAECMA_FEATURE_MODE = {kVoiceCaptureProperties, 5};
constexpr PROPERTYKEY MFPKEY_WMAAECMA_FEATR_NS = {kVoiceCaptureProperties, 8};
constexpr PROPERTYKEY MFPKEY_WMAAECMA_MIC_GAIN_BOUNDER = {kVoiceCaptureProperties, 21};

constexpr HRESULT DMO_E_INVALIDSTREAMINDEX = ResultCode(0x80040201);
// ProcessOutput also answers this while no streaming resources are allocated, even if the type is
// set.
constexpr HRESULT DMO_E_TYPE_NOT_SET = ResultCode(0x80040203);
constexpr HRESULT DMO_E_TYPE_NOT_ACCEPTED = ResultCode(0x80040205);

using DMO_MEDIA_TYPE = AM_MEDIA_TYPE;

// Clears the type and allocates its format block.
PLATFORM_API HRESULT MoInitMediaType(DMO_MEDIA_TYPE* type, DWORD format_size);
PLATFORM_API HRESULT MoFreeMediaType(DMO_MEDIA_TYPE* type);

// The caller's buffer, with lengths in bytes. ProcessOutput asks for the room, writes from the
// start of the buffer and reports with SetLength what it wrote, so earlier contents are replaced.
class IMediaBuffer : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(30);

  virtual HRESULT SetLength(DWORD length) = 0;
  virtual HRESULT GetMaxLength(DWORD* max_length) = 0;
  virtual HRESULT GetBufferAndLength(BYTE** buffer, DWORD* length) = 0;
};

constexpr DWORD DMO_OUTPUT_DATA_BUFFERF_INCOMPLETE = 0x01000000;  // more waits to be taken

struct DMO_OUTPUT_DATA_BUFFER {
  IMediaBuffer* pBuffer;
  DWORD dwStatus;
  REFERENCE_TIME rtTimestamp;
  REFERENCE_TIME rtTimelength;
};

// The output type and the device indexes must be set before AllocateStreamingResources, and that
// must succeed before ProcessOutput gives sound.
class IMediaObject : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(31);

  virtual HRESULT SetOutputType(DWORD stream, const DMO_MEDIA_TYPE* type, DWORD flags) = 0;
  virtual HRESULT AllocateStreamingResources() = 0;
  virtual HRESULT FreeStreamingResources() = 0;
  // Takes exactly one buffer in a call. S_FALSE is no error: the caller tries again later.
  virtual HRESULT ProcessOutput(DWORD flags, DWORD buffer_count, DMO_OUTPUT_DATA_BUFFER* buffers,
                                DWORD* status) = 0;
};

}  // namespace OrvanRTC

#endif  // PLATFORM_VOICE_CAPTURE_DSP_H_
