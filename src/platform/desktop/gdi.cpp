/*
 * Carries out the drawing calls on pixels in memory. Handles are plain pointers to GdiObject and
 * DeviceContext, so a deleted one must not be used again. A memory context finds its pixels
 * through the bitmap selected into it, a window context by looking its window up during the call.
 * Drawing calls hold the machine's lock through DesktopCall, check their handles, clip to what
 * exists and then write row by row. BitBlt and SetDIBitsToDevice also count what they draw into a
 * window and wake whoever waits for it.
 */
#include "platform/gdi.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "platform/desktop/desktop_machine.h"

namespace OrvanRTC {

enum class ObjectKind { kBitmap, kPen, kBrush, kCount };

struct GdiObject {
  // Gives the rows from the top in either layout. A bottom-up bitmap 4 wide and 3 high starts at
  // bits + 8 with stride -4, so Row(2) is bits + 0, the first row in memory.
  PixelView View() {
    const auto stride = static_cast<ptrdiff_t>(width);
    return top_down ? PixelView{bits.get(), stride, width, height}
                    : PixelView{bits.get() + (height - 1) * stride, -stride, width, height};
  }

  ObjectKind kind;
  bool stock = false;
  int selected = 0;  // contexts that use it

  // Bitmaps.
  int width = 0;  // of pens, too
  int height = 0;
  bool top_down = true;
  std::unique_ptr<uint32_t[], decltype(&std::free)> bits{nullptr, std::free};

  COLORREF colour = 0;  // of pens
};

namespace {

enum class ContextKind { kScreen, kWindow, kMemory };

// The objects that a new context has.
GdiObject* StockObject(ObjectKind kind) {
  // Shared by the contexts and kept for good, in the order of ObjectKind. The bitmap has no size
  // and no pixels, so drawing into a memory context does nothing until a bitmap is selected.
  static GdiObject* const objects[] = {new GdiObject{ObjectKind::kBitmap, true},
                                       new GdiObject{ObjectKind::kPen, true},
                                       new GdiObject{ObjectKind::kBrush, true}};
  return objects[static_cast<int>(kind)];
}

// All zero; null when memory is short.
GdiObject* NewBitmap(int width, int height, bool top_down) {
  auto bitmap = std::make_unique<GdiObject>();
  bitmap->kind = ObjectKind::kBitmap;
  bitmap->width = width;
  bitmap->height = height;
  bitmap->top_down = top_down;
  bitmap->bits.reset(static_cast<uint32_t*>(std::calloc(static_cast<size_t>(width) * height, 4)));
  return bitmap->bits ? bitmap.release() : nullptr;
}

constexpr int kGreatestSide = 32768;

}  // namespace

struct DeviceContext {
  GdiObject*& Selected(ObjectKind object_kind) { return objects[static_cast<int>(object_kind)]; }

  ContextKind kind;
  HWND window = nullptr;
  SimulatedDesktop* desktop = nullptr;  // of a screen context
  GdiObject* objects[static_cast<int>(ObjectKind::kCount)] = {StockObject(ObjectKind::kBitmap),
                                                              StockObject(ObjectKind::kPen),
                                                              StockObject(ObjectKind::kBrush)};
};

namespace {

HDC NewWindowContext(const char* name, HWND window) {
  DesktopCall call(name);
  if (!call) return nullptr;
  // The context keeps the desktop that the thread works on now. BitBlt reads the screen through it
  // only while that desktop has the input.
  if (!window) return new DeviceContext{ContextKind::kScreen, nullptr, ThreadDesktop()};
  if (!call->Find(window)) {
    call.Fail(ERROR_INVALID_HANDLE);
    return nullptr;
  }
  return new DeviceContext{ContextKind::kWindow, window};
}

void DeleteContext(HDC context) {
  // Lets DeleteObject accept what was still selected. Counts of stock objects can fall below zero,
  // since a new context doesn't raise them; DeleteObject tests for stock before it looks at the
  // count.
  for (GdiObject* object : context->objects) --object->selected;
  delete context;
}

// Where a context draws to; empty when it can't.
PixelView Target(DesktopMachine& machine, DeviceContext& context) {
  if (context.kind == ContextKind::kMemory) {
    return context.Selected(ObjectKind::kBitmap)->View();
  }
  Window* const window = machine.Find(context.window);
  // Drawing into a window that isn't shown succeeds without effect, as the empty view clips
  // everything away.
  if (!window || !window->Covers()) return {};
  Pixels& picture = window->picture;
  return {picture.data.data(), picture.width, picture.width, picture.height};
}

// Cuts a range so that it lies within [0, size) on one side, and moves the other side along.
void Clip(int& position, int& other, int& length, int size) {
  // With position -5, other 0, length 20 and size 10, other becomes 5, length 15 and position 0;
  // then length is cut to 10. It can end at zero or below, which the callers test.
  if (position < 0) {
    other -= position;
    length += position;
    position = 0;
  }
  length = std::min(length, size - position);
}

void CountDrawing(DesktopMachine& machine, const DeviceContext& to) {
  if (to.kind != ContextKind::kWindow) return;
  // Not null here: Target found the window under the same lock, and the callers return earlier
  // when nothing is left to draw.
  Window* const window = machine.Find(to.window);
  window->blank = false;
  ++window->drawings;
  machine.drawn.notify_all();
}

void ReadWindow(DesktopMachine& machine, const Window& window, int x, int y, const PixelView& to) {
  // Without composition the read takes what the screen shows at the window's place, windows in
  // front of it included. With composition it takes the window's own picture, even when that is
  // covered or not shown.
  if (machine.composition != 1) {
    machine.CopyScreen(window.left + x, window.top + y, to);
  } else {
    CopyPixels(window.picture, x, y, to, window.blank);
  }
}

}  // namespace

HDC GetDC(HWND window) { return NewWindowContext("GetDC", window); }
HDC GetWindowDC(HWND window) { return NewWindowContext("GetWindowDC", window); }
HDC GetDCEx(HWND window, HGDIOBJ, DWORD) { return NewWindowContext("GetDCEx", window); }

int ReleaseDC(HWND, HDC context) {
  DesktopCall call("ReleaseDC");
  // Memory contexts go to DeleteDC and the others come here; each of the two calls refuses the
  // other's kind.
  if (!context || context->kind == ContextKind::kMemory) return call.Fail(ERROR_INVALID_HANDLE);
  DeleteContext(context);
  return 1;
}

HDC CreateCompatibleDC(HDC) {
  DesktopCall call("CreateCompatibleDC");
  return call ? new DeviceContext{ContextKind::kMemory} : nullptr;
}

BOOL DeleteDC(HDC context) {
  DesktopCall call("DeleteDC");
  if (!context || context->kind != ContextKind::kMemory) return call.Fail(ERROR_INVALID_HANDLE);
  DeleteContext(context);
  return 1;
}

int GetDeviceCaps(HDC context, int index) {
  DesktopCall call("GetDeviceCaps");
  if (!context) return call.Fail(ERROR_INVALID_HANDLE);
  switch (index) {
    case HORZRES:
      // The first monitor begins at 0: a screen with left -1280 and width 3200 has 1920 pixels
      // there.
      return std::max(0, call->left + call->wallpaper.width);
    case VERTRES:
      return std::max(0, call->top + call->wallpaper.height);
    case LOGPIXELSX:
    case LOGPIXELSY:
      return call->dpi;
    default:
      return 0;
  }
}

HBITMAP CreateDIBSection(HDC, const BITMAPINFO* info, UINT, void** bits, HANDLE, DWORD) {
  DesktopCall call("CreateDIBSection");
  if (!call) return nullptr;
  const BITMAPINFOHEADER& header = info->bmiHeader;
  // Widened first, since the absolute value of the lowest 32-bit number doesn't fit in 32 bits.
  // The sign gives the layout: below zero the first row in memory is the top one.
  const int64_t height = std::abs(int64_t{header.biHeight});
  if (header.biWidth < 1 || header.biWidth > kGreatestSide || height < 1 ||
      height > kGreatestSide || header.biBitCount != 32 || header.biCompression != BI_RGB) {
    call.Fail(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  const HBITMAP bitmap = NewBitmap(header.biWidth, static_cast<int>(height), header.biHeight < 0);
  // The caller may draw straight into this memory, which stays the bitmap's and goes with it in
  // DeleteObject.
  if (bitmap && bits) *bits = bitmap->bits.get();
  return bitmap;
}

int GetObjectW(HGDIOBJ object, int size, void* record) {
  DesktopCall call("GetObjectW");
  if (!call) return 0;
  if (!object || object->kind != ObjectKind::kBitmap || size < int{sizeof(BITMAP)}) {
    return call.Fail(ERROR_INVALID_PARAMETER);
  }
  *static_cast<BITMAP*>(record) = {0,  object->width,     object->height, object->width * 4, 1,
                                   32, object->bits.get()};
  return sizeof(BITMAP);
}

int GetDIBits(HDC context, HBITMAP bitmap, UINT first, UINT count, void* bits, BITMAPINFO* info,
              UINT) {
  DesktopCall call("GetDIBits");
  if (!call) return 0;
  const BITMAPINFOHEADER& header = info->bmiHeader;
  const int bytes = header.biBitCount / 8;
  if (!context || !bitmap || bitmap->kind != ObjectKind::kBitmap || !bits ||
      header.biWidth != bitmap->width ||
      std::abs(int64_t{header.biHeight}) != int64_t{bitmap->height} || (bytes != 3 && bytes != 4)) {
    return call.Fail(ERROR_INVALID_PARAMETER);
  }
  const PixelView view = bitmap->View();
  const auto height = static_cast<UINT>(bitmap->height);
  if (first >= height) return call.Fail(ERROR_INVALID_PARAMETER);
  // Rows past the end are dropped: first 8 of 10 rows with count 5 leaves 2, which is also the
  // answer.
  count = std::min(count, height - first);
  // Rows are padded to 4 bytes: 6 pixels of 3 bytes are 18, so the stride is 20.
  const size_t stride = (static_cast<size_t>(header.biWidth) * bytes + 3) / 4 * 4;
  for (UINT i = 0; i < count; ++i) {
    // first counts in the caller's order. Of 10 rows with first 2, copying begins at row 2 from
    // the top for a negative height, else at 10 - 1 - 2 = 7.
    const auto row = static_cast<int>(header.biHeight < 0 ? first + i : height - 1 - first - i);
    const uint32_t* const from = view.Row(row);
    auto* to = static_cast<uint8_t*>(bits) + i * stride;
    for (int x = 0; x < header.biWidth; ++x, to += bytes) {
      // Blue lies in the lowest byte, so on a little-endian machine three bytes are blue, green
      // and red, without the top byte.
      std::memcpy(to, &from[x], static_cast<size_t>(bytes));
    }
  }
  return static_cast<int>(count);
}

HPEN CreatePen(int, int width, COLORREF colour) {
  DesktopCall call("CreatePen");
  if (!call) return nullptr;
  auto* const pen = new GdiObject;
  pen->kind = ObjectKind::kPen;
  pen->width = std::max(width, 1);
  pen->colour = colour;
  return pen;
}

// Only the brush that fills nothing.
HGDIOBJ GetStockObject(int index) {
  return index == NULL_BRUSH ? StockObject(ObjectKind::kBrush) : nullptr;
}

HGDIOBJ SelectObject(HDC context, HGDIOBJ object) {
  DesktopCall call("SelectObject");
  if (!call) return nullptr;
  if (!context || !object ||
      (object->kind == ObjectKind::kBitmap && context->kind != ContextKind::kMemory)) {
    call.Fail(ERROR_INVALID_HANDLE);
    return nullptr;
  }
  // The count moves from the old object to the new one. The old one isn't deleted but handed back,
  // and selecting the same object again leaves its count unchanged.
  ++object->selected;
  GdiObject* const previous = std::exchange(context->Selected(object->kind), object);
  --previous->selected;
  return previous;
}

BOOL DeleteObject(HGDIOBJ object) {
  DesktopCall call("DeleteObject");
  if (!object) return call.Fail(ERROR_INVALID_HANDLE);
  if (object->stock) return 1;
  // Otherwise a context would be left with a pointer to freed memory.
  if (object->selected > 0) return call.Fail(ERROR_ACCESS_DENIED);
  delete object;
  return 1;
}

BOOL BitBlt(HDC to, int x, int y, int width, int height, HDC from, int from_x, int from_y,
            DWORD operation) {
  DesktopCall call("BitBlt");
  if (!call) return 0;
  if (!to || !from || (operation & ~CAPTUREBLT) != SRCCOPY) {
    return call.Fail(ERROR_INVALID_PARAMETER);
  }
  DesktopMachine& machine = DesktopMachine::Get();
  Window* const source = from->kind == ContextKind::kWindow ? machine.Find(from->window) : nullptr;
  if (from->kind == ContextKind::kWindow && !source) return call.Fail(ERROR_INVALID_HANDLE);
  if (from->kind == ContextKind::kScreen && from->desktop != machine.input) {
    return call.Fail(ERROR_ACCESS_DENIED);
  }
  if (to->kind == ContextKind::kScreen) return call.Fail(ERROR_ACCESS_DENIED);

  const PixelView target = Target(machine, *to);
  // The target is clipped first. Clipping the source can then move x and y further in, but
  // shortens the lengths by as much, so the part stays inside the target: from_x -10, x 0 and
  // width 100 become 0, 10 and 90. A screen source is left to CopyScreen, which does its own
  // clipping.
  Clip(x, from_x, width, target.width);
  Clip(y, from_y, height, target.height);
  if (from->kind == ContextKind::kMemory) {
    const GdiObject* const bitmap = from->Selected(ObjectKind::kBitmap);
    Clip(from_x, x, width, bitmap->width);
    Clip(from_y, y, height, bitmap->height);
  } else if (source) {
    Clip(from_x, x, width, source->picture.width);
    Clip(from_y, y, height, source->picture.height);
  }
  if (width <= 0 || height <= 0) return 1;

  const PixelView part = {target.Row(y) + x, target.stride, width, height};
  if (from->kind == ContextKind::kScreen) {
    machine.CopyScreen(from_x, from_y, part);
  } else if (source) {
    ReadWindow(machine, *source, from_x, from_y, part);
  } else {
    const PixelView bitmap = from->Selected(ObjectKind::kBitmap)->View();
    for (int row = 0; row < height; ++row) {
      // Both contexts can hold the same bitmap, so the two ranges of a row may overlap.
      std::memmove(part.Row(row), bitmap.Row(from_y + row) + from_x,
                   static_cast<size_t>(width) * 4);
    }
  }
  CountDrawing(machine, *to);
  return 1;
}

int SetDIBitsToDevice(HDC to, int x, int y, DWORD width, DWORD height, int from_x, int from_y,
                      UINT first, UINT count, const void* bits, const BITMAPINFO* info, UINT) {
  DesktopCall call("SetDIBitsToDevice");
  if (!call) return 0;
  const BITMAPINFOHEADER& header = info->bmiHeader;
  // Takes only a whole top-down picture of 32 bits, with count equal to its height. The drawn part
  // may be smaller than the picture but not larger, so no row is read past its end.
  if (!to || to->kind == ContextKind::kScreen || !bits || header.biBitCount != 32 ||
      header.biHeight >= 0 || from_x != 0 || from_y != 0 || first != 0 ||
      int64_t{count} != -int64_t{header.biHeight} || int64_t{width} > header.biWidth ||
      height > count) {
    return call.Fail(ERROR_INVALID_PARAMETER);
  }
  DesktopMachine& machine = DesktopMachine::Get();
  const PixelView target = Target(machine, *to);
  auto columns = static_cast<int>(width);
  auto rows = static_cast<int>(height);
  // from_x starts at 0 and becomes what is cut off at the left: x = -3 gives from_x 3.
  Clip(x, from_x, columns, target.width);
  Clip(y, from_y, rows, target.height);
  if (columns <= 0 || rows <= 0) return static_cast<int>(count);
  for (int row = 0; row < rows; ++row) {
    std::memcpy(
        target.Row(y + row) + x,
        static_cast<const uint32_t*>(bits) + ptrdiff_t{from_y + row} * header.biWidth + from_x,
        static_cast<size_t>(columns) * 4);
  }
  CountDrawing(machine, *to);
  return static_cast<int>(count);
}

BOOL Rectangle(HDC context, int left, int top, int right, int bottom) {
  DesktopCall call("Rectangle");
  if (!call) return 0;
  if (!context || context->kind == ContextKind::kScreen) return call.Fail(ERROR_INVALID_HANDLE);
  const PixelView target = Target(DesktopMachine::Get(), *context);
  const GdiObject& pen = *context->Selected(ObjectKind::kPen);
  // A COLORREF has red in the lowest byte where pixels have blue, so 0x112233 becomes 0x332211.
  const uint32_t colour =
      (pen.colour & 0xFF) << 16 | (pen.colour & 0xFF00) | (pen.colour >> 16 & 0xFF);
  // The pen is centred on the outermost pixels of the rectangle.
  const int before = pen.width / 2;
  // Bars run from before the edge pixel up to, but not including, after: width 3 gives 1 and 2, so
  // the edge pixel and one on each side are drawn.
  const int after = pen.width - before;
  const auto fill = [&](int x, int y, int end_x, int end_y) {
    x = std::max(x, 0);
    end_x = std::min(end_x, target.width);
    for (int row = std::max(y, 0); row < std::min(end_y, target.height) && x < end_x; ++row) {
      std::fill(target.Row(row) + x, target.Row(row) + end_x, colour);
    }
  };
  const int last_x = right - 1;
  const int last_y = bottom - 1;
  // The top, bottom, left and right bars overlap in the corners. The inside keeps its pixels, as
  // with the stock brush that fills nothing.
  fill(left - before, top - before, last_x + after, top + after);
  fill(left - before, last_y - before, last_x + after, last_y + after);
  fill(left - before, top - before, left + after, last_y + after);
  fill(last_x - before, top - before, last_x + after, last_y + after);
  return 1;
}

BOOL PrintWindow(HWND window, HDC context, UINT) {
  DesktopCall call("PrintWindow");
  if (!call) return 0;
  Window* const source = call->Find(window);
  if (!source || !context || context->kind != ContextKind::kMemory) {
    return call.Fail(ERROR_INVALID_HANDLE);
  }
  // Cleared before the copy; later reads of the window get its picture, too, instead of black. A
  // window that is covered or not shown can be printed as well, since Covers isn't asked.
  source->blank = false;
  CopyPixels(source->picture, 0, 0, context->Selected(ObjectKind::kBitmap)->View());
  return 1;
}

// The cursor's bitmaps are copies for the caller.

namespace {

HBITMAP CopyBitmap(const Pixels& pixels) {
  const HBITMAP bitmap = NewBitmap(pixels.width, pixels.height, true);
  if (bitmap) CopyPixels(pixels, 0, 0, bitmap->View());
  return bitmap;
}

}  // namespace

BOOL GetIconInfo(HCURSOR cursor, ICONINFO* info) {
  DesktopCall call("GetIconInfo");
  if (!call) return 0;
  if (!cursor || !info) return call.Fail(ERROR_INVALID_HANDLE);
  // The handle is only tested for null; the shape is the machine's present one. Without a colour
  // picture hbmColor is null and the mask holds both parts.
  const CursorShape& shape = call->cursor;
  *info = {0, static_cast<DWORD>(shape.hot_x), static_cast<DWORD>(shape.hot_y),
           CopyBitmap(shape.mask), shape.colour.width > 0 ? CopyBitmap(shape.colour) : nullptr};
  return 1;
}

}  // namespace OrvanRTC
