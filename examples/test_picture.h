// Drawn pictures that tell their number, so that a received one finds the one it came from.
#ifndef EXAMPLES_TEST_PICTURE_H_
#define EXAMPLES_TEST_PICTURE_H_

#include <chat_engine/video_engine.h>

#include <cstdint>
#include <vector>

// Y, and U and V of half the size, rows without gaps.
struct Picture {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> y, u, v;
};

// In 16 black and white blocks at the top.
void DrawPictureNumber(int number, Picture* picture);
// A gradient in the user's colour, a square that moves, and the number in 16 black and white
// blocks.
void DrawTestPicture(int width, int height, int number, uint32_t user, Picture* picture);
// The form in which a host pushes pictures: Y, then V and U in turn.
std::vector<uint8_t> ToNv21(const Picture& picture);
void CopyPicture(const OrvanRTC::VideoFrameInfo& frame, Picture* picture);
int ReadPictureNumber(const Picture& picture);  // 0 to 65535
int ReadPictureNumber(const uint8_t* row, int width);
int PictureNumberRow(int height);  // in which it is read
// Mean squared difference of the Y planes; 0 for equal ones, 65025 for pictures of two sizes.
double LumaDifference(const Picture& a, const Picture& b);
double Psnr(double difference);  // dB

#endif  // EXAMPLES_TEST_PICTURE_H_
