// The component object model, as far as the media interfaces need it: reference-counted interfaces,
// apartments, objects created by class, property values, and the texts that travel through them.
#ifndef PLATFORM_COM_H_
#define PLATFORM_COM_H_

#include <cstddef>
#include <string>

#include "platform/win_types.h"

namespace OrvanRTC {

// Interface ids are own constants, one in each interface as kId.
constexpr GUID InterfaceId(uint32_t number) { return {number, 0x4F52, 0x5643, {'i', 'd'}}; }
constexpr GUID ClassId(uint32_t number) { return {number, 0x4F52, 0x5643, {'c', 'l'}}; }

class IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0);

  virtual HRESULT QueryInterface(const GUID& interface_id, void** object) = 0;
  virtual ULONG AddRef() = 0;
  virtual ULONG Release() = 0;

 protected:
  ~IUnknown() = default;  // objects end by their last Release
};

constexpr DWORD COINIT_MULTITHREADED = 0;
constexpr DWORD COINIT_APARTMENTTHREADED = 2;
constexpr HRESULT RPC_E_CHANGED_MODE = ResultCode(0x80010106);
constexpr HRESULT REGDB_E_CLASSNOTREG = ResultCode(0x80040154);

// A thread joins one kind of apartment at a time: S_OK, S_FALSE when it had joined that kind
// already, RPC_E_CHANGED_MODE for the other kind. Each success needs its CoUninitialize.
PLATFORM_API HRESULT CoInitializeEx(void* reserved, DWORD kind);
PLATFORM_API void CoUninitialize();

constexpr DWORD CLSCTX_INPROC_SERVER = 1;
constexpr DWORD CLSCTX_ALL = 23;

PLATFORM_API HRESULT CoCreateInstance(const GUID& class_id, IUnknown* outer, DWORD context,
                                      const GUID& interface_id, void** object);

// Each simulated facility enters its classes here, by a static object next to their code.
using CreateFunction = HRESULT (*)(const GUID& interface_id, void** object);
class ClassEntry {
 public:
  ClassEntry(const GUID& class_id, CreateFunction create);
};

PLATFORM_API void* CoTaskMemAlloc(size_t size);
PLATFORM_API void CoTaskMemFree(void* memory);

enum : uint16_t { VT_EMPTY = 0, VT_I4 = 3, VT_BOOL = 11, VT_LPWSTR = 31 };

struct PROPVARIANT {
  uint16_t vt = VT_EMPTY;
  union {
    LONG lVal = 0;
    VARIANT_BOOL boolVal;
    WCHAR* pwszVal;  // from CoTaskMemAlloc
  };
};
PLATFORM_API HRESULT PropVariantClear(PROPVARIANT* value);

struct PROPERTYKEY {
  GUID fmtid;
  DWORD pid;

  constexpr bool operator==(const PROPERTYKEY&) const = default;
};

class IPropertyStore : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(1);

  virtual HRESULT GetValue(const PROPERTYKEY& key, PROPVARIANT* value) = 0;
  virtual HRESULT SetValue(const PROPERTYKEY& key, const PROPVARIANT& value) = 0;
};

// What a stream of sound or pictures consists of.
struct AM_MEDIA_TYPE {
  GUID majortype;
  GUID subtype;
  BOOL bFixedSizeSamples;
  BOOL bTemporalCompression;
  ULONG lSampleSize;
  GUID formattype;  // of the format block
  IUnknown* pUnk;
  ULONG cbFormat;
  BYTE* pbFormat;  // from CoTaskMemAlloc
};

// Text conversions. Invalid parts become U+FFFD. The first one writes at most size bytes with the
// terminating zero, cuts at a character boundary and answers the length of what it wrote.
PLATFORM_API size_t WideToUtf8(const WCHAR* text, char* utf8, size_t size);
PLATFORM_API std::u16string Utf8ToWide(const char* utf8);

// The system's text for a result.
PLATFORM_API const char* ResultText(HRESULT result);

}  // namespace OrvanRTC

#endif  // PLATFORM_COM_H_
