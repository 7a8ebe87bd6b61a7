#include "modules/desktop_capture/win/cursor.h"

#include <algorithm>
#include <vector>

#include "modules/desktop_capture/win/gdi_objects.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kAlphaMask = 0xFF000000;
constexpr uint32_t kWhiteMask = 0x00FFFFFF;
constexpr uint32_t kOpaqueBlack = 0xFF000000;
constexpr uint32_t kOpaqueWhite = 0xFFFFFFFF;

bool ReadBits(HDC context, HBITMAP bitmap, int width, int height, uint32_t* pixels) {
  BITMAPV5HEADER header = {};
  header.bV5Size = sizeof(header);
  header.bV5Width = width;
  header.bV5Height = -height;
  header.bV5Planes = 1;
  header.bV5BitCount = 32;
  header.bV5AlphaMask = kAlphaMask;
  header.bV5CSType = LCS_WINDOWS_COLOR_SPACE;
  header.bV5Intent = 1;
  if (GetDIBits(context, bitmap, 0, static_cast<UINT>(height), pixels,
                reinterpret_cast<BITMAPINFO*>(&header), DIB_RGB_COLORS)) {
    return true;
  }
  ENGINE_LOG(kLogError) << "Unable to get bitmap bits. Error = " << GetLastError();
  return false;
}

// Gives the transparent neighbours of black pixels a white one, so that they are seen on black.
void AddOutline(int width, int height, uint32_t* pixels) {
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x, ++pixels) {
      if (*pixels != 0) continue;
      if ((y > 0 && pixels[-width] == kOpaqueBlack) ||
          (y < height - 1 && pixels[width] == kOpaqueBlack) ||
          (x > 0 && pixels[-1] == kOpaqueBlack) || (x < width - 1 && pixels[1] == kOpaqueBlack)) {
        *pixels = kOpaqueWhite;
      }
    }
  }
}

// The mask is white where the screen shines through. Colours there turn the screen's over, which a
// picture can't: they become black.
void ApplyMask(const uint32_t* mask, int width, int height, uint32_t* pixels) {
  bool inverts = false;
  for (int i = 0; i < width * height; ++i) {
    if ((mask[i] & kWhiteMask) != kWhiteMask) {
      pixels[i] ^= kAlphaMask;
    } else if (pixels[i] != 0) {
      pixels[i] = kOpaqueBlack;
      inverts = true;
    }
  }
  if (inverts) AddOutline(width, height, pixels);
}

uint32_t MultiplyByAlpha(uint32_t pixel) {
  const uint32_t alpha = pixel >> 24;
  uint32_t result = pixel & kAlphaMask;
  for (int shift = 0; shift < 24; shift += 8) {
    result |= (pixel >> shift & 0xFF) * alpha / 255 << shift;
  }
  return result;
}

}  // namespace

std::optional<MouseCursor> CreateMouseCursorFromHCursor(HDC context, HCURSOR cursor) {
  ICONINFO icon = {};
  if (!GetIconInfo(cursor, &icon)) {
    ENGINE_LOG(kLogError) << "Unable to get cursor icon info. Error = " << GetLastError();
    return std::nullopt;
  }
  const GdiObjectPointer mask_bitmap(icon.hbmMask);
  const GdiObjectPointer colour_bitmap(icon.hbmColor);
  BITMAP info;
  if (!GetObjectW(mask_bitmap.get(), sizeof(info), &info)) {
    ENGINE_LOG(kLogError) << "Unable to get bitmap info. Error = " << GetLastError();
    return std::nullopt;
  }
  const int width = info.bmWidth;
  // Without colours the mask has the part that inverts below the one that hides.
  const int height = colour_bitmap ? info.bmHeight : info.bmHeight / 2;
  if (width < 1 || height < 1) return std::nullopt;
  std::vector<uint32_t> mask(static_cast<size_t>(width) * static_cast<size_t>(info.bmHeight));
  if (!ReadBits(context, mask_bitmap.get(), width, info.bmHeight, mask.data())) return std::nullopt;

  const size_t count = static_cast<size_t>(width) * static_cast<size_t>(height);
  auto image = std::make_unique<BasicDesktopFrame>(DesktopSize{width, height});
  auto* const pixels = reinterpret_cast<uint32_t*>(image->data());
  bool has_alpha = false;
  if (colour_bitmap) {
    if (!ReadBits(context, colour_bitmap.get(), width, height, pixels)) return std::nullopt;
    has_alpha = std::any_of(pixels, pixels + count,
                            [](uint32_t pixel) { return (pixel & kAlphaMask) != 0; });
  } else {
    std::copy_n(mask.data() + count, count, pixels);
  }
  if (!has_alpha) ApplyMask(mask.data(), width, height, pixels);
  std::transform(pixels, pixels + count, pixels, MultiplyByAlpha);
  return MouseCursor{std::move(image),
                     {std::min(static_cast<int32_t>(icon.xHotspot), width),
                      std::min(static_cast<int32_t>(icon.yHotspot), height)}};
}

}  // namespace OrvanRTC
