#include <unistd.h>

#include <algorithm>
#include <utility>

#include "platform/desktop/desktop_machine.h"
#include "platform/sim_desktop.h"

namespace OrvanRTC {

struct SimulatedCursor {};

struct DeviceNotification {
  HWND window;
};

namespace {

int CopyText(const std::u16string& from, WCHAR* text, int size) {
  if (size < 1) return 0;
  const size_t length = std::min(from.size(), static_cast<size_t>(size) - 1);
  from.copy(text, length);
  text[length] = 0;
  return static_cast<int>(length);
}

BOOL ReadRect(const char* name, HWND window, bool from_corner, RECT* rect) {
  DesktopCall call(name);
  if (!call) return 0;
  const Window* const found = call->Find(window);
  if (!found) return call.Fail(ERROR_INVALID_HANDLE);
  const bool minimised = found->state == SIM_MINIMISED;
  const int x = from_corner ? 0 : found->left;
  const int y = from_corner ? 0 : found->top;
  *rect = {x, y, x + (minimised ? 0 : found->picture.width),
           y + (minimised ? 0 : found->picture.height)};
  return 1;
}

}  // namespace

DWORD GetCurrentThreadId() { return static_cast<DWORD>(gettid()); }

BOOL IsWindow(HWND window) {
  DesktopCall call("IsWindow");
  return call->Find(window) ? 1 : call.Fail(ERROR_INVALID_HANDLE);
}

BOOL IsIconic(HWND window) {
  DesktopCall call("IsIconic");
  const Window* const found = call->Find(window);
  return found && found->state == SIM_MINIMISED;
}

BOOL IsWindowVisible(HWND window) {
  DesktopCall call("IsWindowVisible");
  const Window* const found = call->Find(window);
  return found && found->state != SIM_HIDDEN;
}

BOOL GetWindowRect(HWND window, RECT* rect) {
  return ReadRect("GetWindowRect", window, false, rect);
}
BOOL GetClientRect(HWND window, RECT* rect) {
  return ReadRect("GetClientRect", window, true, rect);
}

BOOL EnumWindows(WNDENUMPROC function, LPARAM parameter) {
  std::vector<HWND> windows;
  {
    DesktopCall call("EnumWindows");
    if (!call) return 0;
    for (const auto& window : call->windows) windows.push_back(window->Handle());
  }
  return std::all_of(windows.rbegin(), windows.rend(),
                     [&](HWND window) { return function(window, parameter) != 0; });
}

HWND GetWindow(HWND window, UINT relation) {
  DesktopCall call("GetWindow");
  const Window* const found = call->Find(window);
  if (!found || relation != GW_OWNER) return nullptr;
  const Window* const owner = call->Find(found->owner);
  return owner ? owner->Handle() : nullptr;
}

LONG GetWindowLongW(HWND window, int index) {
  DesktopCall call("GetWindowLongW");
  const Window* const found = call->Find(window);
  if (!found || index != GWL_EXSTYLE) return call.Fail(ERROR_INVALID_PARAMETER);
  return found->app_window ? WS_EX_APPWINDOW : 0;
}

int GetWindowTextLengthW(HWND window) {
  DesktopCall call("GetWindowTextLengthW");
  if (!call) return 0;
  const Window* const found = call->Find(window);
  return found ? static_cast<int>(found->title.size()) : call.Fail(ERROR_INVALID_HANDLE);
}

int GetWindowTextW(HWND window, WCHAR* text, int size) {
  DesktopCall call("GetWindowTextW");
  if (!call) return 0;
  const Window* const found = call->Find(window);
  return found ? CopyText(found->title, text, size) : call.Fail(ERROR_INVALID_HANDLE);
}

int GetClassNameW(HWND window, WCHAR* name, int size) {
  DesktopCall call("GetClassNameW");
  if (!call) return 0;
  const Window* const found = call->Find(window);
  return found ? CopyText(found->class_name, name, size) : call.Fail(ERROR_INVALID_HANDLE);
}

// Messages.

intptr_t SetWindowLongPtrW(HWND window, int index, intptr_t value) {
  DesktopCall call("SetWindowLongPtrW");
  Window* const found = call->Find(window);
  if (!found || index != GWL_WNDPROC || value == 0) return call.Fail(ERROR_INVALID_PARAMETER);
  return reinterpret_cast<intptr_t>(
      std::exchange(found->procedure, reinterpret_cast<WNDPROC>(value)));
}

LRESULT CallWindowProcW(WNDPROC procedure, HWND window, UINT message, WPARAM word, LPARAM data) {
  return procedure(window, message, word, data);
}

BOOL SetPropW(HWND window, const WCHAR* name, void* value) {
  DesktopCall call("SetPropW");
  Window* const found = call->Find(window);
  if (!found) return call.Fail(ERROR_INVALID_HANDLE);
  found->properties[name] = value;
  return 1;
}

void* GetPropW(HWND window, const WCHAR* name) {
  DesktopCall call("GetPropW");
  const Window* const found = call->Find(window);
  if (!found) return nullptr;
  const auto property = found->properties.find(name);
  return property == found->properties.end() ? nullptr : property->second;
}

void* RemovePropW(HWND window, const WCHAR* name) {
  DesktopCall call("RemovePropW");
  Window* const found = call->Find(window);
  if (!found) return nullptr;
  const auto property = found->properties.extract(name);
  return property ? property.mapped() : nullptr;
}

HDEVNOTIFY RegisterDeviceNotificationW(HWND window, const void* filter, DWORD) {
  DesktopCall call("RegisterDeviceNotificationW");
  if (!call) return nullptr;
  const auto* const device = static_cast<const DEV_BROADCAST_DEVICEINTERFACE_W*>(filter);
  if (!call->Find(window) || device->dbcc_size < sizeof(*device) ||
      device->dbcc_devicetype != DBT_DEVTYP_DEVICEINTERFACE ||
      device->dbcc_classguid != GUID_DEVINTERFACE_USB_DEVICE) {
    call.Fail(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  return call->notifications.emplace_back(new DeviceNotification{window});
}

BOOL UnregisterDeviceNotification(HDEVNOTIFY notification) {
  DesktopCall call("UnregisterDeviceNotification");
  if (std::erase(call->notifications, notification) == 0) return call.Fail(ERROR_INVALID_HANDLE);
  delete notification;
  return 1;
}

void DesktopMachine::AnnounceDevice(WPARAM event) {
  std::lock_guard guard(lock);
  for (const DeviceNotification* notification : notifications) {
    messages_.push_back({notification->window, WM_DEVICECHANGE, event, 0, nullptr, nullptr});
  }
  message_came_.notify_one();
}

// Measures and the cursor.

int GetSystemMetrics(int index) {
  DesktopCall call("GetSystemMetrics");
  switch (index) {
    case SM_CXSCREEN:
      return std::max(0, call->left + call->wallpaper.width);
    case SM_CYSCREEN:
      return std::max(0, call->top + call->wallpaper.height);
    case SM_XVIRTUALSCREEN:
      return call->left;
    case SM_YVIRTUALSCREEN:
      return call->top;
    case SM_CXVIRTUALSCREEN:
      return call->wallpaper.width;
    case SM_CYVIRTUALSCREEN:
      return call->wallpaper.height;
    default:
      return 0;
  }
}

DWORD SetThreadExecutionState(DWORD) {
  constexpr DWORD kNothingAsked = 0x80000000;
  DesktopCall call("SetThreadExecutionState");
  return call ? kNothingAsked : 0;
}

BOOL GetCursorInfo(CURSORINFO* info) {
  static SimulatedCursor cursor;
  DesktopCall call("GetCursorInfo");
  if (!call) return 0;
  if (!info || info->cbSize != sizeof(CURSORINFO)) return call.Fail(ERROR_INVALID_PARAMETER);
  constexpr DWORD kShowing = 1;
  *info = {sizeof(CURSORINFO), kShowing, &cursor, 0, 0};
  return 1;
}

}  // namespace OrvanRTC
