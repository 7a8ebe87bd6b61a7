// The fixed-width names and results that the system's media interfaces are declared with.
#ifndef PLATFORM_WIN_TYPES_H_
#define PLATFORM_WIN_TYPES_H_

#include <cstdint>

// What the simulated machine offers to the engine and to host programs.
#define PLATFORM_API __attribute__((visibility("default")))

namespace OrvanRTC {

class EventWrapper;

using BYTE = uint8_t;
using WORD = uint16_t;
using SHORT = int16_t;
using DWORD = uint32_t;
using UINT = uint32_t;
using UINT32 = uint32_t;
using ULONG = uint32_t;
using LONG = int32_t;
using BOOL = int32_t;
using UINT64 = uint64_t;
using DWORD_PTR = uintptr_t;
using WCHAR = char16_t;
using VARIANT_BOOL = int16_t;
using REFERENCE_TIME = int64_t;  // 100 ns
using HANDLE = EventWrapper*;    // events are the only objects that the system signals

constexpr VARIANT_BOOL VARIANT_TRUE = -1;
constexpr VARIANT_BOOL VARIANT_FALSE = 0;

// Results of COM calls: negative means failure, so the type must have exactly 32 bits.
using HRESULT = int32_t;
constexpr HRESULT ResultCode(uint32_t code) { return static_cast<HRESULT>(code); }
constexpr bool SUCCEEDED(HRESULT result) { return result >= 0; }
constexpr bool FAILED(HRESULT result) { return result < 0; }

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT E_NOTIMPL = ResultCode(0x80004001);
constexpr HRESULT E_NOINTERFACE = ResultCode(0x80004002);
constexpr HRESULT E_POINTER = ResultCode(0x80004003);
constexpr HRESULT E_FAIL = ResultCode(0x80004005);
constexpr HRESULT E_UNEXPECTED = ResultCode(0x8000FFFF);
constexpr HRESULT E_OUTOFMEMORY = ResultCode(0x8007000E);
constexpr HRESULT E_INVALIDARG = ResultCode(0x80070057);
constexpr HRESULT E_NOTFOUND = ResultCode(0x80070490);

// Names an interface, a class, a property set or a media type.
struct GUID {
  uint32_t Data1 = 0;
  uint16_t Data2 = 0;
  uint16_t Data3 = 0;
  uint8_t Data4[8] = {};

  constexpr bool operator==(const GUID&) const = default;
};
static_assert(sizeof(GUID) == 16);

constexpr WORD WAVE_FORMAT_PCM = 1;

struct WAVEFORMATEX {
  WORD wFormatTag;
  WORD nChannels;
  DWORD nSamplesPerSec;
  DWORD nAvgBytesPerSec;
  WORD nBlockAlign;
  WORD wBitsPerSample;
  WORD cbSize;

  constexpr bool operator==(const WAVEFORMATEX&) const = default;
};

constexpr WAVEFORMATEX Pcm16Format(int rate, int channels) {
  return {WAVE_FORMAT_PCM,
          static_cast<WORD>(channels),
          static_cast<DWORD>(rate),
          static_cast<DWORD>(rate * channels * 2),
          static_cast<WORD>(channels * 2),
          16,
          0};
}

}  // namespace OrvanRTC

#endif  // PLATFORM_WIN_TYPES_H_
