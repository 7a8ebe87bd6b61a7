// Drawing on the simulated desktop: device contexts, bitmaps and pens.
#ifndef PLATFORM_GDI_H_
#define PLATFORM_GDI_H_

#include "platform/win_types.h"

namespace OrvanRTC {

struct SimulatedWindow;
using HWND = SimulatedWindow*;  // its number in sim_desktop.h as a pointer

// Plain heap pointers: one that nobody gives back shows as a leak.
struct DeviceContext;
struct GdiObject;
using HDC = DeviceContext*;
using HGDIOBJ = GdiObject*;
using HBITMAP = GdiObject*;
using HPEN = GdiObject*;
using COLORREF = uint32_t;  // red in the lowest byte

struct RECT {
  LONG left;
  LONG top;
  LONG right;
  LONG bottom;
};

constexpr DWORD BI_RGB = 0;
constexpr UINT DIB_RGB_COLORS = 0;

struct BITMAPINFOHEADER {
  DWORD biSize;
  LONG biWidth;
  LONG biHeight;  // negative: the top row comes first
  WORD biPlanes;
  WORD biBitCount;
  DWORD biCompression;
  DWORD biSizeImage;
  LONG biXPelsPerMeter;
  LONG biYPelsPerMeter;
  DWORD biClrUsed;
  DWORD biClrImportant;
};
static_assert(sizeof(BITMAPINFOHEADER) == 40);

constexpr DWORD LCS_WINDOWS_COLOR_SPACE = 0x57696E20;  // 'Win '

struct BITMAPV5HEADER {
  DWORD bV5Size;
  LONG bV5Width;
  LONG bV5Height;
  WORD bV5Planes;
  WORD bV5BitCount;
  DWORD bV5Compression;
  DWORD bV5SizeImage;
  LONG bV5XPelsPerMeter;
  LONG bV5YPelsPerMeter;
  DWORD bV5ClrUsed;
  DWORD bV5ClrImportant;
  DWORD bV5RedMask;
  DWORD bV5GreenMask;
  DWORD bV5BlueMask;
  DWORD bV5AlphaMask;
  DWORD bV5CSType;
  LONG bV5Endpoints[9];
  DWORD bV5GammaRed;
  DWORD bV5GammaGreen;
  DWORD bV5GammaBlue;
  DWORD bV5Intent;
  DWORD bV5ProfileData;
  DWORD bV5ProfileSize;
  DWORD bV5Reserved;
};
static_assert(sizeof(BITMAPV5HEADER) == 124);

struct BITMAPINFO {
  BITMAPINFOHEADER bmiHeader;  // or a longer one, by its size
};

struct BITMAP {
  LONG bmType;
  LONG bmWidth;
  LONG bmHeight;
  LONG bmWidthBytes;
  WORD bmPlanes;
  WORD bmBitsPixel;
  void* bmBits;
};

// Contexts of a window; no window: the whole screen, as the thread's desktop shows it.
PLATFORM_API HDC GetDC(HWND window);
PLATFORM_API HDC GetWindowDC(HWND window);
PLATFORM_API HDC GetDCEx(HWND window, HGDIOBJ clip_region, DWORD flags);
PLATFORM_API int ReleaseDC(HWND window, HDC context);

// Contexts in memory, which draw into the bitmap that is selected.
PLATFORM_API HDC CreateCompatibleDC(HDC context);
PLATFORM_API BOOL DeleteDC(HDC context);

constexpr int HORZRES = 8;
constexpr int VERTRES = 10;
constexpr int LOGPIXELSX = 88;
constexpr int LOGPIXELSY = 90;
PLATFORM_API int GetDeviceCaps(HDC context, int index);

// Bitmaps of 32 bits a pixel. *bits belongs to the bitmap. There are no sections to share.
PLATFORM_API HBITMAP CreateDIBSection(HDC context, const BITMAPINFO* info, UINT usage, void** bits,
                                      HANDLE section, DWORD offset);
PLATFORM_API int GetObjectW(HGDIOBJ object, int size, void* record);
// Copies rows with 24 or 32 bits a pixel; answers how many.
PLATFORM_API int GetDIBits(HDC context, HBITMAP bitmap, UINT first, UINT count, void* bits,
                           BITMAPINFO* info, UINT usage);

constexpr int PS_SOLID = 0;
constexpr int NULL_BRUSH = 5;
PLATFORM_API HPEN CreatePen(int style, int width, COLORREF colour);
PLATFORM_API HGDIOBJ GetStockObject(int index);

// Answers the object of the same kind that was selected before. A selected one can't be deleted.
PLATFORM_API HGDIOBJ SelectObject(HDC context, HGDIOBJ object);
PLATFORM_API BOOL DeleteObject(HGDIOBJ object);

constexpr DWORD SRCCOPY = 0x00CC0020;
constexpr DWORD CAPTUREBLT = 0x40000000;
PLATFORM_API BOOL BitBlt(HDC to, int x, int y, int width, int height, HDC from, int from_x,
                         int from_y, DWORD operation);
// Only whole pictures of 32 bits a pixel with the top row first. Answers the number of rows.
PLATFORM_API int SetDIBitsToDevice(HDC to, int x, int y, DWORD width, DWORD height, int from_x,
                                   int from_y, UINT first, UINT count, const void* bits,
                                   const BITMAPINFO* info, UINT usage);
// Draws the outline with the selected pen.
PLATFORM_API BOOL Rectangle(HDC context, int left, int top, int right, int bottom);

}  // namespace OrvanRTC

#endif  // PLATFORM_GDI_H_
