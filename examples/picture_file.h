// Pictures and clips as files that any viewer opens.
#ifndef EXAMPLES_PICTURE_FILE_H_
#define EXAMPLES_PICTURE_FILE_H_

#include <cstdint>
#include <fstream>
#include <string>
#include <vector>

#include "test_picture.h"

// Blue in the lowest byte, then green and red; rows from the top.
std::vector<uint32_t> ToPixels(const Picture& picture);
// Its brightness changes where a screen has no such colour.
Picture AsOnScreen(Picture picture);
bool WritePng(const std::string& path, int width, int height, const std::vector<uint32_t>& pixels);
bool WritePng(const std::string& path, const Picture& picture);
// YUV4MPEG2, written picture by picture; those of another size than the first are left out.
class ClipFile {
 public:
  ClipFile(const std::string& path, int frame_rate) : file_(path), frame_rate_(frame_rate) {}
  void Add(const Picture& picture);
  int pictures() const { return pictures_; }
  bool Close();  // false when something could not be written

 private:
  std::ofstream file_;
  const int frame_rate_;
  int width_ = 0, height_ = 0, pictures_ = 0;
};

#endif  // EXAMPLES_PICTURE_FILE_H_
