#include "platform/sim_desktop.h"

#include <algorithm>

#include "platform/com.h"
#include "platform/desktop/desktop_machine.h"

using OrvanRTC::DesktopMachine;
using OrvanRTC::Pixels;
using OrvanRTC::Utf8ToWide;
using OrvanRTC::Window;

namespace {

constexpr uint32_t kWindowColour = 0xF0F0F0;
constexpr int kGreatestSide = 16384;
constexpr int kFarthest = 1 << 20;

bool IsPlace(int left, int top, int width, int height) {
  return left >= -kFarthest && left <= kFarthest && top >= -kFarthest && top <= kFarthest &&
         width >= 1 && width <= kGreatestSide && height >= 1 && height <= kGreatestSide;
}

bool Holds(const Pixels& pixels, int x, int y, int width, int height) {
  return x >= 0 && y >= 0 && width >= 1 && height >= 1 && width <= pixels.width - x &&
         height <= pixels.height - y;
}

// Runs an action on a window; -1 when there is none.
template <typename Action>
int WithWindow(int number, Action action) {
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  Window* const window = machine.Find(number);
  return window ? action(machine, *window) : -1;
}

OrvanRTC::LRESULT DefaultProcedure(OrvanRTC::HWND, uint32_t, uintptr_t, intptr_t) { return 1; }

}  // namespace

int SimScreen_Set(int left, int top, int width, int height, int dpi) {
  if (!IsPlace(left, top, width, height) || dpi < 1) return -1;
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  machine.SetScreen(left, top, width, height);
  machine.dpi = dpi;
  return 0;
}

int SimScreen_Read(int left, int top, int width, int height, uint32_t* pixels) {
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  if (!pixels || !IsPlace(left, top, width, height) ||
      !Holds(machine.wallpaper, left - machine.left, top - machine.top, width, height)) {
    return -1;
  }
  machine.CopyScreen(left, top, {pixels, width, width, height});
  return 0;
}

int SimWindow_Open(const char* title, int left, int top, int width, int height) {
  if (!IsPlace(left, top, width, height)) return -1;
  auto window = std::make_unique<Window>();
  window->title = Utf8ToWide(title ? title : "");
  window->left = left;
  window->top = top;
  window->state = SIM_SHOWN;
  window->picture = Pixels(width, height, kWindowColour);
  window->procedure = DefaultProcedure;
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  window->number = ++machine.last_number;
  return machine.windows.emplace_back(std::move(window))->number;
}

int SimWindow_Close(int window) {
  return WithWindow(window, [](DesktopMachine& machine, Window& closing) {
    std::erase_if(machine.windows, [&](const auto& w) { return w.get() == &closing; });
    return 0;
  });
}

int SimWindow_Place(int window, int left, int top, int width, int height) {
  if (!IsPlace(left, top, width, height)) return -1;
  return WithWindow(window, [&](DesktopMachine& machine, Window& placed) {
    placed.left = left;
    placed.top = top;
    if (width != placed.picture.width || height != placed.picture.height) {
      placed.picture.Resize(width, height, kWindowColour);
      placed.blank = true;
    }
    const auto place = std::find_if(machine.windows.begin(), machine.windows.end(),
                                    [&](const auto& w) { return w.get() == &placed; });
    std::rotate(place, place + 1, machine.windows.end());
    return 0;
  });
}

int SimWindow_Show(int window, int state) {
  if (state < SIM_HIDDEN || state > SIM_MINIMISED) return -1;
  return WithWindow(window, [state](DesktopMachine&, Window& shown) {
    shown.state = state;
    return 0;
  });
}

int SimWindow_Dress(int window, const char* class_name, int owner, int app_window) {
  return WithWindow(window, [&](DesktopMachine& machine, Window& dressed) {
    if (!class_name || (owner != 0 && !machine.Find(owner))) return -1;
    dressed.class_name = Utf8ToWide(class_name);
    dressed.owner = owner;
    dressed.app_window = app_window != 0;
    return 0;
  });
}

int SimWindow_Paint(int window, int x, int y, int width, int height, const uint32_t* pixels) {
  const auto paint = [&](Pixels& picture) {
    if (!pixels || !Holds(picture, x, y, width, height)) return -1;
    for (int row = 0; row < height; ++row) {
      std::copy_n(pixels + static_cast<size_t>(row) * width, width, picture.Row(y + row) + x);
    }
    return 0;
  };
  if (window == 0) {
    DesktopMachine& machine = DesktopMachine::Get();
    std::lock_guard guard(machine.lock);
    return paint(machine.PaintedWallpaper());
  }
  return WithWindow(window, [&](DesktopMachine&, Window& painted) {
    if (paint(painted.picture) != 0) return -1;
    painted.blank = false;
    return 0;
  });
}

int SimWindow_Read(int window, int x, int y, int width, int height, uint32_t* pixels) {
  return WithWindow(window, [&](DesktopMachine&, Window& read) {
    if (!pixels || !Holds(read.picture, x, y, width, height)) return -1;
    OrvanRTC::CopyPixels(read.picture, x, y, {pixels, width, width, height}, read.blank);
    return 0;
  });
}

intptr_t SimWindow_Send(int window, uint32_t message, uintptr_t word, void* data) {
  return DesktopMachine::Get().Send(reinterpret_cast<OrvanRTC::HWND>(static_cast<intptr_t>(window)),
                                    message, word, reinterpret_cast<intptr_t>(data));
}

int SimCursor_Set(int width, int height, int hot_x, int hot_y, const uint32_t* mask,
                  const uint32_t* colour) {
  constexpr int kGreatestCursor = 512;
  if (width < 1 || height < 1 || width > kGreatestCursor || height > kGreatestCursor || hot_x < 0 ||
      hot_x >= width || hot_y < 0 || hot_y >= height || !mask) {
    return -1;
  }
  const size_t size = static_cast<size_t>(width) * height;
  OrvanRTC::CursorShape shape = {hot_x, hot_y, Pixels(width, colour ? height : 2 * height, 0), {}};
  std::copy_n(mask, shape.mask.data.size(), shape.mask.data.begin());
  if (colour) {
    shape.colour = Pixels(width, height, 0);
    std::copy_n(colour, size, shape.colour.data.begin());
  }
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  machine.cursor = std::move(shape);
  return 0;
}

int SimDesktop_SetInput(const char* name) {
  if (!name || !*name) return -1;
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  machine.input = machine.DesktopNamed(Utf8ToWide(name));
  return 0;
}

int SimDesktop_SetComposition(int state) {
  if (state < -1 || state > 1) return -1;
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  machine.composition = state;
  return 0;
}

int SimDesktop_Composition(void) {
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  return machine.composition;
}

int SimDesktop_Fail(const char* call, int times) {
  return DesktopMachine::Get().faults.Set(call, times);
}

int SimDesktop_Reset(void) {
  DesktopMachine& machine = DesktopMachine::Get();
  std::lock_guard guard(machine.lock);
  machine.Reset();
  return 0;
}
