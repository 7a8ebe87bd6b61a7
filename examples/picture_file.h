// Pictures and clips as files that any viewer opens.
#ifndef EXAMPLES_PICTURE_FILE_H_
#define EXAMPLES_PICTURE_FILE_H_

#include <cstdint>
#include <string>
#include <vector>

#include "test_picture.h"

// Blue in the lowest byte, then green and red; rows from the top.
std::vector<uint32_t> ToPixels(const Picture& picture);
// Its brightness changes where a screen has no such colour.
Picture AsOnScreen(Picture picture);
bool WritePng(const std::string& path, int width, int height, const std::vector<uint32_t>& pixels);
bool WritePng(const std::string& path, const Picture& picture);
// YUV4MPEG2; pictures of another size than the first are left out.
bool WriteClip(const std::string& path, const std::vector<Picture>& pictures, int frame_rate);

#endif  // EXAMPLES_PICTURE_FILE_H_
