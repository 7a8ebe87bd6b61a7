// Reads the text files that a parameter record may name.
#ifndef H264_ENCODER_COMMON_TEXT_FILE_H_
#define H264_ENCODER_COMMON_TEXT_FILE_H_

#include <optional>
#include <string>

namespace OrvanRTC {

// All of it, with a line feed at its end. Nothing for what is empty, no file, or can't be read.
std::optional<std::string> h264_slurp_file(const char* path);

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_TEXT_FILE_H_
