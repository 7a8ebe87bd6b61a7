#include "modules/desktop_capture/win/gdi_objects.h"

#include "platform/desktop.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {

std::unique_ptr<DesktopFrameWin> DesktopFrameWin::Create(DesktopSize size, HDC context) {
  BITMAPINFO info = {};
  info.bmiHeader.biSize = sizeof(info.bmiHeader);
  info.bmiHeader.biWidth = size.width;
  info.bmiHeader.biHeight = -size.height;
  info.bmiHeader.biPlanes = 1;
  info.bmiHeader.biBitCount = 32;
  info.bmiHeader.biSizeImage = static_cast<DWORD>(int64_t{size.width} * 4 * size.height);
  void* data = nullptr;
  GdiObjectPointer bitmap(CreateDIBSection(context, &info, DIB_RGB_COLORS, &data, nullptr, 0));
  if (!bitmap) {
    ENGINE_LOG(kLogWarning) << "Failed to allocate new window frame " << GetLastError();
    return nullptr;
  }
  return std::unique_ptr<DesktopFrameWin>(
      new DesktopFrameWin(size, static_cast<uint8_t*>(data), std::move(bitmap)));
}

}  // namespace OrvanRTC
