// A file of raw pictures that takes the place of the camera.
#ifndef MODULES_VIDEO_CODING_CODECS_VP8_YUV_TEST_INPUT_H_
#define MODULES_VIDEO_CODING_CODECS_VP8_YUV_TEST_INPUT_H_

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "system_wrappers/file_wrapper.h"

namespace OrvanRTC {

// May be started and stopped while pictures are read.
class YuvTestInput {
 public:
  ~YuvTestInput() { Stop(); }

  // I420 pictures one after another; the name ends like clip_640x360.yuv. Without such a size, or
  // when the file cannot be opened, the test input stays off.
  void Start(const char* path);
  void Stop();

  enum class Result { kOff, kRead, kBegunAnew, kTooLarge };
  // The next picture, cut out of the file's. kTooLarge: for the file, which is closed.
  Result Read(int width, int height, I420VideoFrame* picture);

 private:
  void StopLocked();
  bool ReadPicture(I420VideoFrame* picture);
  bool ReadPlane(int file_width, int file_height, int width, int height, std::span<uint8_t> plane);

  std::mutex lock_;
  std::unique_ptr<FileWrapper> file_;  // null: off
  int width_ = 0;                      // of the file's pictures
  int height_ = 0;
  std::vector<uint8_t> row_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_CODECS_VP8_YUV_TEST_INPUT_H_
