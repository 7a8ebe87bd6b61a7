// The inside of the simulated desktop: the screen, the windows on it and the thread that delivers
// their messages.
#ifndef PLATFORM_DESKTOP_DESKTOP_MACHINE_H_
#define PLATFORM_DESKTOP_DESKTOP_MACHINE_H_

#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/call_faults.h"
#include "platform/desktop.h"
#include "platform/gdi.h"

namespace OrvanRTC {

// Blue in the lowest byte, rows from the top.
struct Pixels {
  Pixels() = default;
  Pixels(int w, int h, uint32_t colour);

  uint32_t* Row(int y) { return data.data() + static_cast<size_t>(y) * width; }
  const uint32_t* Row(int y) const { return data.data() + static_cast<size_t>(y) * width; }
  // Keeps what fits; new parts get the colour.
  void Resize(int w, int h, uint32_t colour);

  int width = 0;
  int height = 0;
  std::vector<uint32_t> data;
};

// A part of the picture that somebody else holds.
struct PixelView {
  uint32_t* pixels;  // of the top row
  ptrdiff_t stride;  // in pixels; negative when the rows run from the bottom
  int width;
  int height;

  uint32_t* Row(int y) const { return pixels + y * stride; }
};

struct Window {
  HWND Handle() const { return reinterpret_cast<HWND>(static_cast<intptr_t>(number)); }
  bool Covers() const;  // a part of the screen

  int number;
  std::u16string title;
  std::u16string class_name = u"SimWindow";
  int owner = 0;
  bool app_window = false;
  int left = 0;
  int top = 0;
  int state;
  Pixels picture;
  bool blank = false;  // black until somebody paints, draws or prints it
  int drawings = 0;    // pictures drawn into it through its contexts
  WNDPROC procedure;
  std::map<std::u16string, void*> properties;
};

struct SimulatedDesktop {
  std::u16string name;
  bool opened;  // by a call, which has to close it
};

struct CursorShape {
  int hot_x = 0;
  int hot_y = 0;
  Pixels mask;
  Pixels colour;  // empty: the mask has twice the height
};

// Everything is guarded by the lock, unless said.
class DesktopMachine {
 public:
  // Lives as long as the process.
  static DesktopMachine& Get();

  Window* Find(HWND window);
  Window* Find(int number) { return Find(reinterpret_cast<HWND>(static_cast<intptr_t>(number))); }
  void Reset();
  void SetScreen(int left, int top, int width, int height);
  Pixels& PaintedWallpaper();
  // What the screen shows from (x, y) on; outside of it nothing is written.
  void CopyScreen(int x, int y, const PixelView& to) const;
  SimulatedDesktop* DesktopNamed(const std::u16string& name);  // one for each name

  // Without the lock: sends a message and waits for the answer.
  LRESULT Send(HWND window, UINT message, WPARAM word, LPARAM data);
  // Without the lock: tells the windows that registered for them about USB devices.
  void AnnounceDevice(WPARAM event);

  std::mutex lock;
  std::condition_variable drawn;  // a picture into a window
  CallFaults faults;              // needs no lock

  int left = 0;
  int top = 0;
  int dpi = 96;
  Pixels wallpaper;                              // of the screen's size; no data: never painted
  std::vector<std::unique_ptr<Window>> windows;  // from back to front
  int last_number = 0;
  CursorShape cursor;
  SimulatedDesktop* input = nullptr;
  int composition = 1;  // as in sim_desktop.h
  std::vector<DeviceNotification*> notifications;

 private:
  struct Message {
    HWND window;
    UINT message;
    WPARAM word;
    LPARAM data;
    LRESULT* answer;  // null: nobody waits
    bool* done;
  };

  DesktopMachine();
  void DeliverMessages();
  WNDPROC ProcedureOf(HWND window);

  std::map<std::u16string, std::unique_ptr<SimulatedDesktop>> desktops_;
  std::deque<Message> messages_;
  std::condition_variable message_came_;
  std::condition_variable message_done_;
  std::thread::id message_thread_;
};

// Copies the part that both have, or makes it black.
void CopyPixels(const Pixels& from, int x, int y, const PixelView& to, bool black = false);

// Opens every Windows-named call; false when it was made to fail.
class DesktopCall {
 public:
  explicit DesktopCall(const char* name);
  explicit operator bool() const { return !fails_; }
  DesktopMachine* operator->() const { return &machine_; }

  // Sets the thread's last error; answers 0 for the call to return.
  int Fail(DWORD error);

 private:
  DesktopMachine& machine_;
  std::unique_lock<std::mutex> lock_;
  bool fails_;
};

SimulatedDesktop* ThreadDesktop();  // needs the lock

}  // namespace OrvanRTC

#endif  // PLATFORM_DESKTOP_DESKTOP_MACHINE_H_
