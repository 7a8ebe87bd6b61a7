/*
 * Loads a regular file whole, measuring it first, and answers failure with an empty optional.
 */
#include "h264_encoder/common/text_file.h"

#include <filesystem>
#include <fstream>

namespace OrvanRTC {

std::optional<std::string> h264_slurp_file(const char* path) {
  std::error_code error;
  if (!path || !std::filesystem::is_regular_file(path, error)) return std::nullopt;
  const uintmax_t size = std::filesystem::file_size(path, error);
  if (error || size == 0) return std::nullopt;
  std::string text(size, '\0');
  std::ifstream file(path, std::ios::binary);
  // A file that has shrunk since it was measured ends too early and counts as unreadable.
  if (!file.read(text.data(), static_cast<std::streamsize>(size))) return std::nullopt;
  if (text.back() != '\n') text += '\n';
  return text;
}

}  // namespace OrvanRTC
