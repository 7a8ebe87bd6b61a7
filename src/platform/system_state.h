// What the system tells about itself: version, processor, keys and counter; and the service that
// gives sound threads their time.
#ifndef PLATFORM_SYSTEM_STATE_H_
#define PLATFORM_SYSTEM_STATE_H_

#include "platform/win_types.h"

namespace OrvanRTC {

constexpr DWORD VER_PLATFORM_WIN32_NT = 2;
constexpr BYTE VER_NT_WORKSTATION = 1;
constexpr WORD VER_SUITE_ENTERPRISE = 0x0002;
constexpr WORD VER_SUITE_DATACENTER = 0x0080;
constexpr WORD VER_SUITE_PERSONAL = 0x0200;

struct OSVERSIONINFOEXW {
  DWORD dwOSVersionInfoSize;  // set by the caller
  DWORD dwMajorVersion;
  DWORD dwMinorVersion;
  DWORD dwBuildNumber;
  DWORD dwPlatformId;
  WCHAR szCSDVersion[128];  // "Service Pack 1", or empty
  WORD wServicePackMajor;
  WORD wServicePackMinor;
  WORD wSuiteMask;
  BYTE wProductType;
  BYTE wReserved;
};
PLATFORM_API BOOL GetVersionExW(OSVERSIONINFOEXW* version);

constexpr WORD PROCESSOR_ARCHITECTURE_INTEL = 0;
constexpr WORD PROCESSOR_ARCHITECTURE_IA64 = 6;
constexpr WORD PROCESSOR_ARCHITECTURE_AMD64 = 9;

struct SYSTEM_INFO {
  WORD wProcessorArchitecture;
};
PLATFORM_API void GetNativeSystemInfo(SYSTEM_INFO* info);

// Lowest bit: the key was pressed since the last call for it.
PLATFORM_API SHORT GetAsyncKeyState(int virtual_key);

// The monotonic clock in 100 ns; sound packets are stamped with it.
PLATFORM_API BOOL QueryPerformanceCounter(int64_t* counter);
PLATFORM_API BOOL QueryPerformanceFrequency(int64_t* per_second);

// Names the calling thread and asks for more or less processor time for it than others have.
constexpr int THREAD_PRIORITY_HIGHEST = 2;
PLATFORM_API void SetThreadNameAndPriority(const char* name, int priority);

// Asks for a real-time policy for the calling thread. A thread that may not have one gets a handle
// all the same and runs on as it is.
struct AvTask;
constexpr int AVRT_PRIORITY_CRITICAL = 2;
PLATFORM_API AvTask* AvSetMmThreadCharacteristicsA(const char* task, DWORD* task_index);
PLATFORM_API BOOL AvSetMmThreadPriority(AvTask* task, int priority);
PLATFORM_API BOOL AvRevertMmThreadCharacteristics(AvTask* task);

}  // namespace OrvanRTC

#endif  // PLATFORM_SYSTEM_STATE_H_
