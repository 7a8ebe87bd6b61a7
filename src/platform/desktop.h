// The simulated desktop: its windows and their messages, the screen's measures, the mouse cursor,
// the desktops that take turns on the screen, and the composition of windows.
#ifndef PLATFORM_DESKTOP_H_
#define PLATFORM_DESKTOP_H_

#include "platform/gdi.h"
#include "platform/win_types.h"

namespace OrvanRTC {

using WPARAM = uintptr_t;
using LPARAM = intptr_t;
using LRESULT = intptr_t;

constexpr DWORD ERROR_ACCESS_DENIED = 5;
constexpr DWORD ERROR_INVALID_HANDLE = 6;
constexpr DWORD ERROR_INVALID_PARAMETER = 87;
constexpr DWORD ERROR_INSUFFICIENT_BUFFER = 122;
// Of the calling thread's last failed call to the desktop.
PLATFORM_API DWORD GetLastError();
PLATFORM_API DWORD GetCurrentThreadId();

// Windows.
PLATFORM_API BOOL IsWindow(HWND window);
PLATFORM_API BOOL IsIconic(HWND window);
PLATFORM_API BOOL IsWindowVisible(HWND window);
PLATFORM_API BOOL GetWindowRect(HWND window, RECT* rect);
PLATFORM_API BOOL GetClientRect(HWND window, RECT* rect);  // from (0, 0)
// Gives the window's own picture, whatever covers it.
PLATFORM_API BOOL PrintWindow(HWND window, HDC context, UINT flags);

constexpr UINT SWP_FRAMECHANGED = 0x20;
constexpr HWND HWND_NOTOPMOST = nullptr;  // windows have no levels here
PLATFORM_API BOOL SetWindowPos(HWND window, HWND after, int x, int y, int width, int height,
                               UINT flags);
constexpr UINT RDW_INVALIDATE = 0x1;
constexpr UINT RDW_ERASE = 0x4;
constexpr UINT RDW_ALLCHILDREN = 0x80;
PLATFORM_API BOOL RedrawWindow(HWND window, const RECT* part, HGDIOBJ region, UINT flags);

using WNDENUMPROC = BOOL (*)(HWND window, LPARAM parameter);
// From front to back, until the function answers 0.
PLATFORM_API BOOL EnumWindows(WNDENUMPROC function, LPARAM parameter);

constexpr UINT GW_OWNER = 4;
constexpr int GWL_EXSTYLE = -20;
constexpr LONG WS_EX_APPWINDOW = 0x40000;
PLATFORM_API HWND GetWindow(HWND window, UINT relation);
PLATFORM_API LONG GetWindowLongW(HWND window, int index);
// These answer the length of the text, which is cut to what the size holds with its terminator.
PLATFORM_API int GetWindowTextLengthW(HWND window);
PLATFORM_API int GetWindowTextW(HWND window, WCHAR* text, int size);
PLATFORM_API int GetClassNameW(HWND window, WCHAR* name, int size);

// Messages. One thread of the desktop delivers them all.
using WNDPROC = LRESULT (*)(HWND window, UINT message, WPARAM word, LPARAM data);
constexpr int GWL_WNDPROC = -4;
PLATFORM_API intptr_t SetWindowLongPtrW(HWND window, int index, intptr_t value);  // the old value
PLATFORM_API LRESULT CallWindowProcW(WNDPROC procedure, HWND window, UINT message, WPARAM word,
                                     LPARAM data);
PLATFORM_API BOOL SetPropW(HWND window, const WCHAR* name, void* value);
PLATFORM_API void* GetPropW(HWND window, const WCHAR* name);
PLATFORM_API void* RemovePropW(HWND window, const WCHAR* name);

constexpr UINT WM_DEVICECHANGE = 0x219;
constexpr WPARAM DBT_DEVICEARRIVAL = 0x8000;
constexpr WPARAM DBT_DEVICEREMOVECOMPLETE = 0x8004;
constexpr DWORD DBT_DEVTYP_DEVICEINTERFACE = 5;
constexpr DWORD DEVICE_NOTIFY_WINDOW_HANDLE = 0;
constexpr GUID GUID_DEVINTERFACE_USB_DEVICE = {
    0xA5DCBF10, 0x6530, 0x11D2, {0x90, 0x1F, 0x00, 0xC0, 0x4F, 0xB9, 0x51, 0xED}};

struct DEV_BROADCAST_HDR {
  DWORD dbch_size;
  DWORD dbch_devicetype;
  DWORD dbch_reserved;
};

struct DEV_BROADCAST_DEVICEINTERFACE_W {
  DWORD dbcc_size;
  DWORD dbcc_devicetype;
  DWORD dbcc_reserved;
  GUID dbcc_classguid;
  WCHAR dbcc_name[1];
};
static_assert(sizeof(DEV_BROADCAST_DEVICEINTERFACE_W) == 32);

struct DeviceNotification;
using HDEVNOTIFY = DeviceNotification*;
PLATFORM_API HDEVNOTIFY RegisterDeviceNotificationW(HWND window, const void* filter, DWORD flags);
PLATFORM_API BOOL UnregisterDeviceNotification(HDEVNOTIFY notification);

// Measures. The first monitor is what lies right of and below (0, 0).
constexpr int SM_CXSCREEN = 0;
constexpr int SM_CYSCREEN = 1;
constexpr int SM_XVIRTUALSCREEN = 76;
constexpr int SM_YVIRTUALSCREEN = 77;
constexpr int SM_CXVIRTUALSCREEN = 78;
constexpr int SM_CYVIRTUALSCREEN = 79;
PLATFORM_API int GetSystemMetrics(int index);

constexpr DWORD ENUM_CURRENT_SETTINGS = 0xFFFFFFFF;
struct DEVMODEW {
  DWORD dmDisplayFrequency;  // Hz
};
PLATFORM_API BOOL EnumDisplaySettingsW(const WCHAR* device, DWORD number, DEVMODEW* mode);

constexpr DWORD ES_SYSTEM_REQUIRED = 1;
constexpr DWORD ES_DISPLAY_REQUIRED = 2;
PLATFORM_API DWORD SetThreadExecutionState(DWORD state);  // 0 on failure

// The mouse cursor.
struct SimulatedCursor;
using HCURSOR = SimulatedCursor*;

struct CURSORINFO {
  DWORD cbSize;  // set by the caller
  DWORD flags;
  HCURSOR hCursor;
  LONG x;
  LONG y;
};
static_assert(sizeof(CURSORINFO) == 24);

struct ICONINFO {
  BOOL fIcon;
  DWORD xHotspot;
  DWORD yHotspot;
  HBITMAP hbmMask;   // both belong to the caller
  HBITMAP hbmColor;  // null: the mask has the AND part above the XOR part
};
PLATFORM_API BOOL GetCursorInfo(CURSORINFO* info);
PLATFORM_API BOOL GetIconInfo(HCURSOR cursor, ICONINFO* info);

// Desktops. One has the input and the screen; each thread works on one.
struct SimulatedDesktop;
using HDESK = SimulatedDesktop*;
constexpr DWORD GENERIC_READ = 0x80000000;
constexpr DWORD GENERIC_WRITE = 0x40000000;
constexpr DWORD GENERIC_EXECUTE = 0x20000000;
constexpr int UOI_NAME = 2;
PLATFORM_API HDESK OpenInputDesktop(DWORD flags, BOOL inherit, DWORD access);
PLATFORM_API BOOL CloseDesktop(HDESK desktop);
PLATFORM_API HDESK GetThreadDesktop(DWORD thread_id);  // of the calling thread; not to be closed
PLATFORM_API BOOL SetThreadDesktop(HDESK desktop);
PLATFORM_API BOOL GetUserObjectInformationW(HDESK desktop, int index, void* information, DWORD size,
                                            DWORD* needed);  // sizes in bytes

// Composition: windows are drawn apart from each other and put together afterwards.
constexpr UINT DWM_EC_DISABLECOMPOSITION = 0;
constexpr UINT DWM_EC_ENABLECOMPOSITION = 1;
PLATFORM_API HRESULT DwmIsCompositionEnabled(BOOL* enabled);
PLATFORM_API HRESULT DwmEnableComposition(UINT action);

}  // namespace OrvanRTC

#endif  // PLATFORM_DESKTOP_H_
