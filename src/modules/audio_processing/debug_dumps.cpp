#include "modules/audio_processing/debug_dumps.h"

#include <cstdio>
#include <memory>
#include <mutex>

namespace OrvanRTC {
namespace {

struct CloseFile {
  void operator()(std::FILE* file) const { std::fclose(file); }
};

constexpr const char* kNames[] = {"far_in.pcm", "near_in.pcm", "near_out.pcm", "para_part0.bin"};

std::mutex lock;  // guards files
std::unique_ptr<std::FILE, CloseFile> files[std::size(kNames)];

}  // namespace

bool OpenDebugDump(DebugDump dump) {
  const int index = static_cast<int>(dump);
  std::lock_guard guard(lock);
  files[index].reset();
  files[index].reset(std::fopen(kNames[index], "wb"));
  return files[index] != nullptr;
}

bool CloseDebugDump(DebugDump dump) {
  std::lock_guard guard(lock);
  std::FILE* const file = files[static_cast<int>(dump)].release();
  if (file == nullptr) return true;
  const bool all_written = std::ferror(file) == 0;
  return std::fclose(file) == 0 && all_written;
}

void WriteDebugDump(DebugDump dump, const int16_t* values, size_t count) {
  std::lock_guard guard(lock);
  std::FILE* file = files[static_cast<int>(dump)].get();
  if (file != nullptr) std::fwrite(values, sizeof(int16_t), count, file);
}

}  // namespace OrvanRTC
