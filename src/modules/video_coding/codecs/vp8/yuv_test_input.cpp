/*
 * Serves raw I420 pictures from a file, cropped to the size the caller asks for. Start takes the
 * picture size from the file's name; Read then copies one picture per call and goes back to the
 * beginning when the file runs out. A non-null file_ marks the input as on, and the public methods
 * share it, the size and the row buffer under one lock.
 */
#include "modules/video_coding/codecs/vp8/yuv_test_input.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace{kModuleVideoCoding};
constexpr int kLargestSide = 16383;

// The number at the end of `text`, which is cut off there; 0 for none or a huge one.
int TakeNumber(std::string_view* text) {
  // With digits only, find_last_not_of gives npos, and adding 1 wraps it to 0: the whole text is
  // the number.
  const size_t start = text->find_last_not_of("0123456789") + 1;
  int number = 0;
  std::from_chars(text->data() + start, text->data() + text->size(), number);
  *text = text->substr(0, start);
  return number;
}

// False when the file's name tells no size.
bool ReadSize(std::string_view path, int* width, int* height) {
  const std::string_view name = path.substr(path.rfind('/') + 1);
  const size_t dot = name.find('.');
  if (dot == std::string_view::npos) return false;
  std::string_view sizes = name.substr(0, dot);
  *height = TakeNumber(&sizes);
  if (sizes.empty()) return false;
  // Drops the one character between the numbers, whatever it is: clip_640x becomes clip_640, which
  // gives the width.
  sizes.remove_suffix(1);
  *width = TakeNumber(&sizes);
  return std::clamp(*width, 1, kLargestSide) == *width &&
         std::clamp(*height, 1, kLargestSide) == *height;
}

}  // namespace

void YuvTestInput::Start(const char* path) {
  std::lock_guard guard(lock_);
  if (file_ || !path) return;
  file_ = FileWrapper::Create();
  if (!ReadSize(path, &width_, &height_) || file_->OpenFile(path, true, true) != 0) {
    kTrace.Error("no video in file %s, or no size in its name", path);
    file_.reset();
    return;
  }
  kTrace.Info("Start reading video from file %s, width = %d, height = %d\n", path, width_, height_);
}

void YuvTestInput::Stop() {
  std::lock_guard guard(lock_);
  StopLocked();
}

// The caller holds lock_. It is not recursive, so Read has to end the input through here and not
// through Stop.
void YuvTestInput::StopLocked() {
  if (!file_) return;
  kTrace.Info("Stop reading video from file\n");
  file_.reset();
}

YuvTestInput::Result YuvTestInput::Read(int width, int height, I420VideoFrame* picture) {
  std::lock_guard guard(lock_);
  if (!file_) return Result::kOff;
  if (width > width_ || height > height_) {
    kTrace.Error("The input video file's resolution is not legal\n");
    StopLocked();
    return Result::kTooLarge;
  }
  const int chroma_width = (width + 1) / 2;
  if (picture->AllocateEmpty(width, height, width, chroma_width, chroma_width) != 0) {
    return Result::kOff;
  }
  if (ReadPicture(picture)) return Result::kRead;
  // A picture cut short by the file's end is given up, and reading resumes with the first one.
  if (file_->Rewind() == 0 && ReadPicture(picture)) return Result::kBegunAnew;
  StopLocked();  // not one whole picture in it
  return Result::kOff;
}

bool YuvTestInput::ReadPicture(I420VideoFrame* picture) {
  const auto plane = [picture](PlaneType type, int width, int height) {
    return std::span(picture->Buffer(type), static_cast<size_t>(width) * height);
  };
  const int width = picture->Width(), height = picture->Height();
  const int chroma_width = (width + 1) / 2, chroma_height = (height + 1) / 2;
  const int file_chroma_width = (width_ + 1) / 2, file_chroma_height = (height_ + 1) / 2;
  return ReadPlane(width_, height_, width, height, plane(kYPlane, width, height)) &&
         ReadPlane(file_chroma_width, file_chroma_height, chroma_width, chroma_height,
                   plane(kUPlane, chroma_width, chroma_height)) &&
         ReadPlane(file_chroma_width, file_chroma_height, chroma_width, chroma_height,
                   plane(kVPlane, chroma_width, chroma_height));
}

// The upper rows, and of each its middle.
bool YuvTestInput::ReadPlane(int file_width, int file_height, int width, int height,
                             std::span<uint8_t> plane) {
  row_.resize(static_cast<size_t>(file_width));
  for (int y = 0; y < file_height; ++y) {
    if (file_->Read(row_.data(), file_width) != file_width) return false;
    // Rows below the cut are still read, or the next plane would begin at the wrong place in the
    // file.
    if (y >= height) continue;
    // A row of 640 cut to 320 is copied from byte 160 on; its chroma rows, 320 cut to 160, from
    // byte 80.
    std::copy_n(row_.begin() + (file_width - width) / 2, width,
                plane.begin() + static_cast<ptrdiff_t>(y) * width);
  }
  return true;
}

}  // namespace OrvanRTC
