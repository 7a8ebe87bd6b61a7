// Holds one reference to a COM object.
#ifndef PLATFORM_COM_POINTER_H_
#define PLATFORM_COM_POINTER_H_

#include <utility>

#include "platform/com.h"

namespace OrvanRTC {

template <typename Interface>
class ComPointer {
 public:
  ComPointer() = default;
  // Takes a reference of its own.
  explicit ComPointer(Interface* object) : object_(object) {
    // Null is allowed here and simply makes an empty pointer.
    if (object_) object_->AddRef();
  }
  ComPointer(const ComPointer& other) : ComPointer(other.object_) {}
  ComPointer(ComPointer&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~ComPointer() { Release(); }

  // The argument is copied or moved in before the swap, so the old reference is released when
  // other dies, and assigning a pointer to itself is harmless.
  ComPointer& operator=(ComPointer other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  void Release() {
    // The field is emptied before the call, so a destructor that reaches back here finds null, and
    // a second Release does nothing.
    if (Interface* object = std::exchange(object_, nullptr)) object->Release();
  }

  // For calls that hand out a reference.
  Interface** Receive() {
    // The callee overwrites the field without looking at it, so a reference still held would be
    // lost.
    Release();
    return &object_;
  }
  void** ReceiveVoid() { return reinterpret_cast<void**>(Receive()); }

  Interface* get() const { return object_; }
  Interface* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const ComPointer& other) const { return object_ == other.object_; }

 private:
  Interface* object_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // PLATFORM_COM_POINTER_H_
