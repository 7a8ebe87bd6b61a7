#include "modules/audio_device/os_description.h"

#include "platform/com.h"
#include "platform/system_state.h"

namespace OrvanRTC {
namespace {

const char* Product(const OSVERSIONINFOEXW& version) {
  const bool workstation = version.wProductType == VER_NT_WORKSTATION;
  const auto has = [&version](WORD suite) { return (version.wSuiteMask & suite) != 0; };
  switch (version.dwMajorVersion * 10 + version.dwMinorVersion) {
    case 61:
      return workstation ? "Windows 7 " : "Windows Server 2008 R2 ";
    case 60:
      return workstation ? "Windows Vista " : "Windows Server 2008 ";
    case 52:
      return "Windows Server 2003";
    case 51:
      return has(VER_SUITE_PERSONAL) ? "Windows XP Home Edition" : "Windows XP Professional";
    case 50:
      if (workstation) return "Windows 2000 Professional";
      if (has(VER_SUITE_DATACENTER)) return "Windows 2000 Datacenter Server";
      if (has(VER_SUITE_ENTERPRISE)) return "Windows 2000 Advanced Server";
      return "Windows 2000 Server";
    default:
      return "";
  }
}

const char* ProcessorWidth() {
  SYSTEM_INFO info = {};
  GetNativeSystemInfo(&info);
  switch (info.wProcessorArchitecture) {
    case PROCESSOR_ARCHITECTURE_INTEL:
      return ", 32-bit";
    case PROCESSOR_ARCHITECTURE_AMD64:
    case PROCESSOR_ARCHITECTURE_IA64:
      return ", 64-bit";
    default:
      return "";
  }
}

}  // namespace

std::string OsDescription() {
  OSVERSIONINFOEXW version = {};
  version.dwOSVersionInfoSize = sizeof(version);
  if (!GetVersionExW(&version) || version.dwPlatformId != VER_PLATFORM_WIN32_NT ||
      version.dwMajorVersion < 5) {
    return "";
  }
  std::string text = std::string("Microsoft ") + Product(version);
  char service_pack[3 * std::size(version.szCSDVersion)];
  if (WideToUtf8(version.szCSDVersion, service_pack, sizeof(service_pack)) > 0) {
    text += std::string(" ") + service_pack;
  }
  text += " (build " + std::to_string(version.dwBuildNumber) + ")";
  if (version.dwMajorVersion > 5) text += ProcessorWidth();
  return text;
}

}  // namespace OrvanRTC
