/*
 * Draws pictures that carry their own number, reads it back and measures how far two pictures
 * differ. The number is written as 16 blocks into the top rows of Y, and the readers sample one
 * row through the middle of them. Both sides rely on the same bit count and block height, so these
 * must change together. Other functions convert between Picture and the layouts that the engine
 * takes and gives.
 */
#include "test_picture.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kNumberBits = 16;
constexpr uint8_t kBlack = 16, kWhite = 235;

struct Colour {
  uint8_t u, v;
};
constexpr Colour kColours[] = {{84, 200},  {200, 100}, {70, 70},   {60, 150},
                               {180, 180}, {170, 60},  {100, 190}, {215, 130}};

int BlockHeight(int height) { return std::max(1, height / 12); }

// Leaves out what a stride wider than the picture adds to each row.
void CopyPlane(const uint8_t* from, int stride, int width, int height, std::vector<uint8_t>* to) {
  to->clear();
  to->reserve(static_cast<size_t>(width) * static_cast<size_t>(height));
  for (int row = 0; row < height; ++row) {
    const uint8_t* begin = from + static_cast<ptrdiff_t>(row) * stride;
    to->insert(to->end(), begin, begin + width);
  }
}

}  // namespace

void DrawPictureNumber(int number, Picture* picture) {
  uint8_t* const first = picture->y.data();
  for (int x = 0; x < picture->width; ++x) {
    // The highest bit is at the left: at width 640, x = 0 to 39 show bit 15 and x = 600 to 639 bit
    // 0.
    const int bit = kNumberBits - 1 - x * kNumberBits / picture->width;
    first[x] = number >> bit & 1 ? kWhite : kBlack;
  }
  for (int y = 1; y < BlockHeight(picture->height); ++y) {
    std::copy_n(first, picture->width, first + static_cast<ptrdiff_t>(y) * picture->width);
  }
}

void DrawTestPicture(int width, int height, int number, uint32_t user, Picture* picture) {
  const auto columns = static_cast<size_t>(width), rows = static_cast<size_t>(height);
  const size_t half = (columns + 1) / 2 * ((rows + 1) / 2);
  const Colour colour = kColours[user % std::size(kColours)];
  picture->width = width;
  picture->height = height;
  picture->y.resize(columns * rows);
  picture->u.assign(half, colour.u);
  picture->v.assign(half, colour.v);
  const int side = std::max(1, height / 6);
  // Moves 4 samples a picture and starts over: at 640 x 480 the side is 80, so picture 140 is back
  // at 0. The max avoids a remainder by 0 in narrow pictures.
  const int left = number * 4 % std::max(1, width - side);
  // The height tells users apart by brightness alone.
  const int top = (height - side) / 2 + (static_cast<int>(user % 8) - 4) * height / 24;
  std::vector<uint8_t> slope(columns);
  for (int x = 0; x < width; ++x)
    slope[static_cast<size_t>(x)] = static_cast<uint8_t>(60 * x / width);
  for (int y = 0; y < height; ++y) {
    uint8_t* row = &picture->y[static_cast<size_t>(y) * columns];
    // Reaches at most 109, and the slope adds at most 59, so the sum fits a byte and stays darker
    // than the white square.
    const int brightness = 60 + 50 * y / height;
    for (size_t x = 0; x < columns; ++x) row[x] = static_cast<uint8_t>(brightness + slope[x]);
    if (y >= top && y < top + side) std::fill_n(row + left, std::min(side, width), kWhite);
  }
  // Comes last, as the gradient covers the top rows too.
  DrawPictureNumber(number, picture);
}

std::vector<uint8_t> ToNv21(const Picture& picture) {
  std::vector<uint8_t> bytes = picture.y;
  bytes.reserve(bytes.size() + 2 * picture.u.size());
  for (size_t i = 0; i < picture.u.size(); ++i) {
    bytes.push_back(picture.v[i]);
    bytes.push_back(picture.u[i]);
  }
  return bytes;
}

void CopyPicture(const OrvanRTC::VideoFrameInfo& frame, Picture* picture) {
  picture->width = frame.width;
  picture->height = frame.height;
  const int half_width = (frame.width + 1) / 2, half_height = (frame.height + 1) / 2;
  CopyPlane(frame.y, frame.y_stride, frame.width, frame.height, &picture->y);
  CopyPlane(frame.u, frame.u_stride, half_width, half_height, &picture->u);
  CopyPlane(frame.v, frame.v_stride, half_width, half_height, &picture->v);
}

// The middle of the blocks, farthest from the edges that scaling and coding blur: row 20 of 480.
int PictureNumberRow(int height) { return BlockHeight(height) / 2; }

int ReadPictureNumber(const uint8_t* row, int width) {
  int number = 0;
  for (int bit = 0; bit < kNumberBits; ++bit) {
    // Samples the centre of each block, at width 640 columns 20, 60, 100 and so on. The threshold
    // 125 lies midway between black 16 and white 235.
    number = number << 1 | (row[(2 * bit + 1) * width / (2 * kNumberBits)] > 125);
  }
  return number;
}

int ReadPictureNumber(const Picture& picture) {
  return ReadPictureNumber(
      &picture.y[static_cast<size_t>(PictureNumberRow(picture.height) * picture.width)],
      picture.width);
}

double LumaDifference(const Picture& a, const Picture& b) {
  if (a.y.size() != b.y.size() || a.y.empty()) return 255.0 * 255.0;
  int64_t sum = 0;
  for (size_t i = 0; i < a.y.size(); ++i) {
    const int difference = a.y[i] - b.y[i];
    sum += difference * difference;
  }
  return static_cast<double>(sum) / static_cast<double>(a.y.size());
}

// Equal pictures have difference 0 and give infinity; 650.25 gives 20 dB and the greatest
// difference, 65025, gives 0.
double Psnr(double difference) { return 10 * std::log10(255.0 * 255.0 / difference); }
