#include "system_wrappers/check.h"

#include <cstdio>
#include <cstdlib>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {

void FatalErrorMessage(const char* file, int line, const char* condition) {
  Tracer(kModulePlatform)
      .Error("# Fatal error in %s, line %d, Check failed: %s", file, line, condition);
  std::fflush(stdout);
  std::fflush(stderr);
  std::fprintf(stderr, "\n\n#\n# Fatal error in %s, line %d\n# Check failed: %s\n# \n#\n", file,
               line, condition);
  std::fflush(stderr);
  Trace::Flush();  // the trace file would end before the lines that led here
  std::abort();
}

}  // namespace OrvanRTC
