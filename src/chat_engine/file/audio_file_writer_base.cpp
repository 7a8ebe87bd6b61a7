#include "chat_engine/file/audio_file_writer_base.h"

#include <cstdio>
#include <filesystem>

namespace OrvanRTC {

// A full disk still makes empty files.
bool AudioFileWriterBase::HasRoom(const char* path) {
  constexpr char kPage[4096] = {};
  std::error_code error;
  if (!path) return false;
  const bool existed = std::filesystem::exists(path, error);
  const uintmax_t size = existed ? std::filesystem::file_size(path, error) : 0;
  FILE* file = fopen(path, "ab");
  if (!file) return false;
  const bool written = fwrite(kPage, sizeof(kPage), 1, file) == 1;
  const bool has_room = fclose(file) == 0 && written;
  if (existed) {
    std::filesystem::resize_file(path, size, error);
  } else {
    std::filesystem::remove(path, error);
  }
  return has_room;
}

}  // namespace OrvanRTC
