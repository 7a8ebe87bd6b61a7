#include "platform/com.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "platform/core_audio.h"
#include "platform/voice_capture_dsp.h"

namespace OrvanRTC {

namespace {

// How often this thread has joined: above 0 the multithreaded apartment, below 0 one of its own.
thread_local int apartment = 0;

struct SimulatedClass {
  GUID id;
  CreateFunction create;
};

// Filled while the library loads, only read afterwards; never destroyed, as threads may still call
// while the process ends.
std::vector<SimulatedClass>& Classes() {
  static auto* const classes = new std::vector<SimulatedClass>;
  return *classes;
}

constexpr char32_t kReplacement = 0xFFFD;

char32_t NextWide(const WCHAR*& text) {
  const char32_t first = *text++;
  if (first < 0xD800 || first > 0xDFFF) return first;
  if (first > 0xDBFF || *text < 0xDC00 || *text > 0xDFFF) return kReplacement;
  return 0x10000 + ((first - 0xD800) << 10) + (*text++ - 0xDC00);
}

char32_t NextUtf8(const unsigned char*& text) {
  const unsigned char first = *text++;
  if (first < 0x80) return first;
  const int more = first >= 0xF0 && first < 0xF5   ? 3
                   : first >= 0xE0 && first < 0xF0 ? 2
                   : first >= 0xC2 && first < 0xE0 ? 1
                                                   : 0;
  if (more == 0) return kReplacement;
  char32_t character = first & (0x3F >> more);
  for (int i = 0; i < more; ++i) {
    if ((*text & 0xC0) != 0x80) return kReplacement;
    character = (character << 6) | (*text++ & 0x3F);
  }
  constexpr char32_t kLeast[] = {0, 0x80, 0x800, 0x10000};
  const bool surrogate = character >= 0xD800 && character <= 0xDFFF;
  return character < kLeast[more] || character > 0x10FFFF || surrogate ? kReplacement : character;
}

size_t EncodeUtf8(char32_t character, char* bytes) {
  if (character < 0x80) {
    bytes[0] = static_cast<char>(character);
    return 1;
  }
  const size_t length = character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
  constexpr unsigned char kMarks[] = {0, 0, 0xC0, 0xE0, 0xF0};
  for (size_t i = length - 1; i > 0; --i, character >>= 6) {
    bytes[i] = static_cast<char>(0x80 | (character & 0x3F));
  }
  bytes[0] = static_cast<char>(kMarks[length] | character);
  return length;
}

}  // namespace

HRESULT CoInitializeEx(void*, DWORD kind) {
  const int step = kind & COINIT_APARTMENTTHREADED ? -1 : 1;
  if (apartment * step < 0) return RPC_E_CHANGED_MODE;
  const bool joined = apartment != 0;
  apartment += step;
  return joined ? S_FALSE : S_OK;
}

void CoUninitialize() {
  if (apartment != 0) apartment += apartment > 0 ? -1 : 1;
}

ClassEntry::ClassEntry(const GUID& class_id, CreateFunction create) {
  Classes().push_back({class_id, create});
}

HRESULT CoCreateInstance(const GUID& class_id, IUnknown*, DWORD, const GUID& interface_id,
                         void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  for (const SimulatedClass& entry : Classes()) {
    if (entry.id == class_id) return entry.create(interface_id, object);
  }
  return REGDB_E_CLASSNOTREG;
}

void* CoTaskMemAlloc(size_t size) { return std::malloc(size); }
void CoTaskMemFree(void* memory) { std::free(memory); }

HRESULT PropVariantClear(PROPVARIANT* value) {
  if (value->vt == VT_LPWSTR) CoTaskMemFree(value->pwszVal);
  *value = PROPVARIANT();
  return S_OK;
}

size_t WideToUtf8(const WCHAR* text, char* utf8, size_t size) {
  if (size == 0) return 0;
  size_t length = 0;
  while (*text) {
    char bytes[4];
    const size_t more = EncodeUtf8(NextWide(text), bytes);
    if (length + more >= size) break;
    std::copy_n(bytes, more, utf8 + length);
    length += more;
  }
  utf8[length] = 0;
  return length;
}

std::u16string Utf8ToWide(const char* utf8) {
  std::u16string wide;
  const auto* text = reinterpret_cast<const unsigned char*>(utf8);
  while (*text) {
    const char32_t character = NextUtf8(text);
    if (character < 0x10000) {
      wide += static_cast<char16_t>(character);
    } else {
      wide += static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10));
      wide += static_cast<char16_t>(0xDC00 + ((character - 0x10000) & 0x3FF));
    }
  }
  return wide;
}

const char* ResultText(HRESULT result) {
  static constexpr struct {
    HRESULT result;
    const char* text;
  } kTexts[] = {
      {S_OK, "The operation completed successfully."},
      {E_NOTIMPL, "Not implemented"},
      {E_NOINTERFACE, "No such interface supported"},
      {E_POINTER, "Invalid pointer"},
      {E_FAIL, "Unspecified error"},
      {E_UNEXPECTED, "Catastrophic failure"},
      {E_OUTOFMEMORY, "Not enough memory resources are available to complete this operation."},
      {E_INVALIDARG, "The parameter is incorrect."},
      {E_NOTFOUND, "Element not found."},
      {RPC_E_CHANGED_MODE, "Cannot change thread mode after it is set."},
      {REGDB_E_CLASSNOTREG, "Class not registered"},
      {AUDCLNT_E_NOT_INITIALIZED, "The audio stream has not been initialized."},
      {AUDCLNT_E_ALREADY_INITIALIZED, "The audio stream is already initialized."},
      {AUDCLNT_E_WRONG_ENDPOINT_TYPE, "The endpoint is of the other direction."},
      {AUDCLNT_E_DEVICE_INVALIDATED, "The audio endpoint device has been unplugged or disabled."},
      {AUDCLNT_E_NOT_STOPPED, "The audio stream was not stopped."},
      {AUDCLNT_E_BUFFER_TOO_LARGE, "More frames were asked for than the buffer has room for."},
      {AUDCLNT_E_OUT_OF_ORDER, "A buffer call came out of order."},
      {AUDCLNT_E_UNSUPPORTED_FORMAT, "The stream format is not supported."},
      {AUDCLNT_E_INVALID_SIZE, "The frame count does not fit the buffer taken before."},
      {AUDCLNT_E_EVENTHANDLE_NOT_EXPECTED, "The audio stream does not use an event."},
      {AUDCLNT_E_EVENTHANDLE_NOT_SET, "The audio stream has no event handle."},
      {AUDCLNT_E_BUFFER_ERROR, "The audio buffer could not be read."},
      {DMO_E_INVALIDSTREAMINDEX, "The stream index is invalid."},
      {DMO_E_TYPE_NOT_SET, "A media type has not been set."},
      {DMO_E_TYPE_NOT_ACCEPTED, "The media type was not accepted."},
  };
  for (const auto& entry : kTexts) {
    if (entry.result == result) return entry.text;
  }
  return "Unknown error";
}

}  // namespace OrvanRTC
