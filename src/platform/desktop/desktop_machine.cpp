/*
 * Keeps the one simulated desktop of the process and delivers its messages. Windows-named calls
 * open a DesktopCall, which locks the machine for the length of the call and asks whether the call
 * was made to fail. Send queues a message and sleeps until the message thread has run the window's
 * procedure, with the lock released, and written the answer. The screen's picture isn't stored:
 * CopyScreen puts it together from the wallpaper and the shown windows. The last error and the
 * current desktop belong to each thread.
 */
#include "platform/desktop/desktop_machine.h"

#include <pthread.h>

#include <algorithm>

#include "platform/sim_desktop.h"

namespace OrvanRTC {

namespace {

constexpr uint32_t kWallpaperColour = 0x3A6EA5;
constexpr int kCursorSize = 32;

// Rows get one pixel wider down to row 13, whose right edge is column min(13, 13) = 13, then
// shrink to column 7 in row 19. The mask stays set outside the arrow, which keeps the screen
// there, and is cleared inside, where the opaque colour replaces it.
CursorShape Arrow() {
  CursorShape arrow;
  arrow.mask = Pixels(kCursorSize, kCursorSize, 0xFFFFFF);
  arrow.colour = Pixels(kCursorSize, kCursorSize, 0);
  for (int y = 0; y < 20; ++y) {
    const int right = std::min(y, 20 - y + 6);
    for (int x = 0; x <= right; ++x) {
      const bool edge = x == 0 || x == right || y == 19;
      arrow.colour.Row(y)[x] = edge ? 0xFF000000 : 0xFFFFFFFF;
      arrow.mask.Row(y)[x] = 0;
    }
  }
  return arrow;
}

}  // namespace

Pixels::Pixels(int w, int h, uint32_t colour)
    : width(w), height(h), data(static_cast<size_t>(w) * h, colour) {}

void Pixels::Resize(int w, int h, uint32_t colour) {
  Pixels resized(w, h, colour);
  CopyPixels(*this, 0, 0, {resized.data.data(), w, w, h});
  *this = std::move(resized);
}

// (x, y) is the point of the source that lands on the target's top left. With x = -3, a source 10
// wide and a target 8 wide, first is 3 and count is min(8, 13) - 3 = 5: target columns 3 to 7 get
// source columns 0 to 4. The rest of the target keeps what it had.
void CopyPixels(const Pixels& from, int x, int y, const PixelView& to, bool black) {
  const int first = std::max(0, -x);
  const int count = std::min(to.width, from.width - x) - first;
  if (count <= 0) return;
  const int end = std::min(to.height, from.height - y);
  for (int row = std::max(0, -y); row < end; ++row) {
    if (black) {
      std::fill_n(to.Row(row) + first, count, 0);
    } else {
      std::copy_n(from.Row(y + row) + x + first, count, to.Row(row) + first);
    }
  }
}

bool Window::Covers() const { return state == SIM_SHOWN; }

DesktopMachine& DesktopMachine::Get() {
  // Not deleted at exit, because the detached message thread still uses it.
  static DesktopMachine* const machine = new DesktopMachine;
  return *machine;
}

DesktopMachine::DesktopMachine()
    : faults({"GetWindowRect",
              "PrintWindow",
              "EnumWindows",
              "GetWindowTextLengthW",
              "GetWindowTextW",
              "GetClassNameW",
              "RegisterDeviceNotificationW",
              "SetThreadExecutionState",
              "GetCursorInfo",
              "GetIconInfo",
              "OpenInputDesktop",
              "CloseDesktop",
              "GetThreadDesktop",
              "SetThreadDesktop",
              "GetUserObjectInformationW",
              "DwmIsCompositionEnabled",
              "DwmEnableComposition",
              "GetClientRect",
              "GetDC",
              "GetWindowDC",
              "GetDCEx",
              "CreateCompatibleDC",
              "CreateDIBSection",
              "GetObjectW",
              "GetDIBits",
              "CreatePen",
              "SelectObject",
              "BitBlt",
              "SetDIBitsToDevice",
              "Rectangle"}) {
  Reset();
  std::thread thread(&DesktopMachine::DeliverMessages, this);
  message_thread_ = thread.get_id();  // the thread reads it no earlier than the first message
  thread.detach();
}

// Needs the lock once the message thread runs. Desktops stay in their map, since threads hold
// pointers to them. A message still queued for a removed window is answered with -1.
void DesktopMachine::Reset() {
  windows.clear();
  dpi = 96;
  wallpaper = {};
  SetScreen(0, 0, 1280, 720);
  cursor = Arrow();
  input = DesktopNamed(u"Default");
  composition = 1;
  faults.Clear();
}

void DesktopMachine::SetScreen(int new_left, int new_top, int width, int height) {
  left = new_left;
  top = new_top;
  // An unpainted wallpaper only records its size, without allocating pixels.
  if (!wallpaper.data.empty()) wallpaper.Resize(width, height, kWallpaperColour);
  wallpaper.width = width;
  wallpaper.height = height;
}

Pixels& DesktopMachine::PaintedWallpaper() {
  if (wallpaper.data.empty()) {
    wallpaper = Pixels(wallpaper.width, wallpaper.height, kWallpaperColour);
  }
  return wallpaper;
}

Window* DesktopMachine::Find(HWND window) {
  const auto found = std::find_if(windows.begin(), windows.end(),
                                  [window](const auto& w) { return w->Handle() == window; });
  return found == windows.end() ? nullptr : found->get();
}

SimulatedDesktop* DesktopMachine::DesktopNamed(const std::u16string& name) {
  auto& desktop = desktops_[name];
  // BitBlt tells desktops apart by pointer, so one name has to give one object. It isn't marked as
  // opened, so CloseDesktop refuses it.
  if (!desktop) desktop.reset(new SimulatedDesktop{name, false});
  return desktop.get();
}

void DesktopMachine::CopyScreen(int x, int y, const PixelView& to) const {
  // Cuts the view to the screen. For x = -10 and a view 100 wide on a screen from 0 to 1280,
  // first_x is 10, the visible width is 90 and x moves to 0.
  const int first_x = std::max(0, left - x);
  const int first_y = std::max(0, top - y);
  const PixelView visible = {to.pixels + first_y * to.stride + first_x, to.stride,
                             std::min(to.width, left + wallpaper.width - x) - first_x,
                             std::min(to.height, top + wallpaper.height - y) - first_y};
  if (visible.width <= 0 || visible.height <= 0) return;
  x += first_x;
  y += first_y;
  // Other desktops have neither wallpaper nor windows and show black.
  if (input->name != u"Default") {
    for (int row = 0; row < visible.height; ++row) std::fill_n(visible.Row(row), visible.width, 0);
    return;
  }
  if (wallpaper.data.empty()) {
    for (int row = 0; row < visible.height; ++row) {
      std::fill_n(visible.Row(row), visible.width, kWallpaperColour);
    }
  } else {
    CopyPixels(wallpaper, x - left, y - top, visible);
  }
  // Later windows lie in front, so they overwrite earlier ones.
  for (const auto& window : windows) {
    if (!window->Covers()) continue;
    CopyPixels(window->picture, x - window->left, y - window->top, visible, window->blank);
  }
}

WNDPROC DesktopMachine::ProcedureOf(HWND window) {
  // The mutex isn't recursive, so the caller must not hold it.
  std::lock_guard guard(lock);
  const Window* const found = Find(window);
  return found ? found->procedure : nullptr;
}

LRESULT DesktopMachine::Send(HWND window, UINT message, WPARAM word, LPARAM data) {
  std::unique_lock guard(lock);
  // A procedure that sends a message runs on the delivering thread. Waiting there would block for
  // good, so the next procedure is called directly.
  if (std::this_thread::get_id() == message_thread_) {
    guard.unlock();
    const WNDPROC procedure = ProcedureOf(window);
    return procedure ? procedure(window, message, word, data) : -1;
  }
  LRESULT answer = -1;
  bool done = false;
  // The pointers lead into this stack frame, which stays until the answer is written.
  messages_.push_back({window, message, word, data, &answer, &done});
  message_came_.notify_one();
  message_done_.wait(guard, [&done] { return done; });
  return answer;
}

void DesktopMachine::DeliverMessages() {
  pthread_setname_np(pthread_self(), "sim_messages");
  std::unique_lock guard(lock);
  for (;;) {
    message_came_.wait(guard, [this] { return !messages_.empty(); });
    const Message message = messages_.front();
    messages_.pop_front();
    // Looked up at delivery, so a procedure set after the sending counts, and a window that has
    // gone yields -1.
    const Window* const window = Find(message.window);
    const WNDPROC procedure = window ? window->procedure : nullptr;
    guard.unlock();
    // Messages that nobody waits for carry this record instead of their own data. It lasts only
    // while the procedure runs.
    DEV_BROADCAST_DEVICEINTERFACE_W device = {sizeof(device), DBT_DEVTYP_DEVICEINTERFACE, 0,
                                              GUID_DEVINTERFACE_USB_DEVICE, u""};
    const LPARAM data = message.answer ? message.data : reinterpret_cast<LPARAM>(&device);
    const LRESULT answer =
        procedure ? procedure(message.window, message.message, message.word, data) : -1;
    guard.lock();
    if (!message.answer) continue;
    *message.answer = answer;
    *message.done = true;
    // Several senders may wait on this condition; each looks at its own flag.
    message_done_.notify_all();
  }
}

namespace {

thread_local DWORD last_error = 0;
thread_local SimulatedDesktop* thread_desktop = nullptr;  // null: the first one

}  // namespace

SimulatedDesktop* ThreadDesktop() {
  if (!thread_desktop) thread_desktop = DesktopMachine::Get().DesktopNamed(u"Default");
  return thread_desktop;
}

// The lock is held until the object goes. In that time the thread must not open a second
// DesktopCall or call Send, or it would wait for itself.
DesktopCall::DesktopCall(const char* name)
    : machine_(DesktopMachine::Get()), lock_(machine_.lock), fails_(machine_.faults.Fails(name)) {
  if (fails_) last_error = ERROR_ACCESS_DENIED;
}

int DesktopCall::Fail(DWORD error) {
  last_error = error;
  return 0;
}

DWORD GetLastError() { return last_error; }

// Desktops that take turns.

HDESK OpenInputDesktop(DWORD, BOOL, DWORD) {
  DesktopCall call("OpenInputDesktop");
  return call ? new SimulatedDesktop{call->input->name, true} : nullptr;
}

BOOL CloseDesktop(HDESK desktop) {
  DesktopCall call("CloseDesktop");
  if (!call) return 0;
  if (!desktop || !desktop->opened) return call.Fail(ERROR_INVALID_HANDLE);
  delete desktop;
  return 1;
}

HDESK GetThreadDesktop(DWORD) {
  DesktopCall call("GetThreadDesktop");
  return call ? ThreadDesktop() : nullptr;
}

BOOL SetThreadDesktop(HDESK desktop) {
  DesktopCall call("SetThreadDesktop");
  if (!call) return 0;
  if (!desktop) return call.Fail(ERROR_INVALID_HANDLE);
  // Keeps the machine's own desktop of that name, not the given object, so the caller may close
  // its handle afterwards.
  thread_desktop = call->DesktopNamed(desktop->name);
  return 1;
}

BOOL GetUserObjectInformationW(HDESK desktop, int index, void* information, DWORD size,
                               DWORD* needed) {
  DesktopCall call("GetUserObjectInformationW");
  if (!call) return 0;
  if (!desktop || index != UOI_NAME) return call.Fail(ERROR_INVALID_PARAMETER);
  // In bytes with the terminator: "Default" takes (7 + 1) * 2 = 16. The caller gets it even when
  // the buffer is missing or too small, so it can ask for the size first.
  const auto length = static_cast<DWORD>((desktop->name.size() + 1) * sizeof(WCHAR));
  if (needed) *needed = length;
  if (!information || size < length) return call.Fail(ERROR_INSUFFICIENT_BUFFER);
  std::copy_n(desktop->name.c_str(), desktop->name.size() + 1, static_cast<WCHAR*>(information));
  return 1;
}

// Composition.

HRESULT DwmIsCompositionEnabled(BOOL* enabled) {
  DesktopCall call("DwmIsCompositionEnabled");
  if (!call) return E_FAIL;
  if (call->composition < 0) return E_NOTIMPL;
  *enabled = call->composition;
  return S_OK;
}

HRESULT DwmEnableComposition(UINT action) {
  DesktopCall call("DwmEnableComposition");
  if (!call) return E_FAIL;
  if (call->composition < 0) return E_NOTIMPL;
  // Becomes 1 or 0; an action other than enabling turns composition off.
  call->composition = action == DWM_EC_ENABLECOMPOSITION;
  return S_OK;
}

}  // namespace OrvanRTC
