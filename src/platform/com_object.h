// The reference counting of a COM object with one or more interfaces. The count starts at 0:
// whoever makes the object holds it in a ComPointer or hands it out through QueryInterface.
#ifndef PLATFORM_COM_OBJECT_H_
#define PLATFORM_COM_OBJECT_H_

#include <atomic>

#include "platform/com.h"

namespace OrvanRTC {

template <typename First, typename... More>
class ComObject : public First, public More... {
 public:
  ComObject() = default;
  ComObject(const ComObject&) = delete;
  ComObject& operator=(const ComObject&) = delete;

  HRESULT QueryInterface(const GUID& interface_id, void** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (interface_id == IUnknown::kId || interface_id == First::kId) {
      *object = static_cast<First*>(this);
    }
    ((interface_id == More::kId ? void(*object = static_cast<More*>(this)) : void()), ...);
    if (!*object) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }

  ULONG AddRef() override { return ++references_; }

  ULONG Release() override {
    const ULONG left = --references_;
    if (left == 0) delete this;
    return left;
  }

 protected:
  virtual ~ComObject() = default;

 private:
  std::atomic<ULONG> references_{0};
};

}  // namespace OrvanRTC

#endif  // PLATFORM_COM_OBJECT_H_
