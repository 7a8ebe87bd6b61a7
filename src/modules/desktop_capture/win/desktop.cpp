#include "modules/desktop_capture/win/desktop.h"

#include <utility>

#include "system_wrappers/log_message.h"

namespace OrvanRTC {

std::unique_ptr<Desktop> Desktop::GetInputDesktop() {
  const HDESK handle = OpenInputDesktop(0, 0, GENERIC_READ | GENERIC_WRITE | GENERIC_EXECUTE);
  return std::unique_ptr<Desktop>(handle ? new Desktop(handle, true) : nullptr);
}

std::unique_ptr<Desktop> Desktop::GetThreadDesktop() {
  const HDESK handle = OrvanRTC::GetThreadDesktop(GetCurrentThreadId());
  if (!handle) {
    ENGINE_LOG(kLogError)
        << "Failed to retrieve the handle of the desktop assigned to the current thread: "
        << GetLastError();
  }
  return std::unique_ptr<Desktop>(handle ? new Desktop(handle, false) : nullptr);
}

Desktop::~Desktop() {
  if (owned_ && !CloseDesktop(handle_)) {
    ENGINE_LOG(kLogError) << "Failed to close the owned desktop handle: " << GetLastError();
  }
}

std::optional<std::u16string> Desktop::GetName() const {
  DWORD size = 0;
  if (GetUserObjectInformationW(handle_, UOI_NAME, nullptr, 0, &size) ||
      GetLastError() != ERROR_INSUFFICIENT_BUFFER) {
    return std::nullopt;
  }
  std::u16string name(size / sizeof(WCHAR), 0);
  if (!GetUserObjectInformationW(handle_, UOI_NAME, name.data(), size, &size)) {
    ENGINE_LOG(kLogError) << "Failed to query the desktop name: " << GetLastError();
    return std::nullopt;
  }
  return name;
}

bool Desktop::IsSame(const Desktop& other) const {
  const auto name = GetName();
  return name && name == other.GetName();
}

bool Desktop::SetThreadDesktop() const {
  if (OrvanRTC::SetThreadDesktop(handle_)) return true;
  ENGINE_LOG(kLogError) << "Failed to assign the desktop to the current thread: " << GetLastError();
  return false;
}

bool ScopedThreadDesktop::IsSame(const Desktop& desktop) const {
  const Desktop* const current = assigned_ ? assigned_.get() : initial_.get();
  return current && current->IsSame(desktop);
}

bool ScopedThreadDesktop::SetThreadDesktop(std::unique_ptr<Desktop> desktop) {
  Revert();
  if (initial_ && initial_->IsSame(*desktop)) return true;
  if (!desktop->SetThreadDesktop()) return false;
  assigned_ = std::move(desktop);
  return true;
}

void ScopedThreadDesktop::Revert() {
  if (!assigned_) return;
  if (initial_) initial_->SetThreadDesktop();
  assigned_.reset();
}

}  // namespace OrvanRTC
