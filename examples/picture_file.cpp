// PNG without compression needs no library: its data lie in stored blocks.
#include "picture_file.h"

#include <algorithm>
#include <cstdio>

namespace {

using Bytes = std::vector<uint8_t>;

// Highest byte first, as PNG wants its numbers: 0x01020304 becomes 01 02 03 04.
void Append32(Bytes* bytes, uint32_t value) {
  for (int shift = 24; shift >= 0; shift -= 8)
    bytes->push_back(static_cast<uint8_t>(value >> shift));
}

// The CRC-32 of PNG, bit by bit with the lowest bit first, hence the mirrored polynomial.
uint32_t Crc(const uint8_t* begin, const uint8_t* end) {
  uint32_t crc = ~0u;
  for (; begin != end; ++begin) {
    crc ^= *begin;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320u : 0);
  }
  return ~crc;
}

void AppendChunk(Bytes* file, const char* type, const Bytes& data) {
  Append32(file, static_cast<uint32_t>(data.size()));
  // An offset and not a pointer, since the inserts may move the bytes. The checksum covers type
  // and data, but not the length before them.
  const size_t begin = file->size();
  file->insert(file->end(), type, type + 4);
  file->insert(file->end(), data.begin(), data.end());
  Append32(file, Crc(file->data() + begin, file->data() + file->size()));
}

// Wraps the data as a zlib stream. 70000 bytes become a block of 65535 with flag 0 and a last one
// of 4465 with flag 1.
Bytes Stored(const Bytes& data) {
  constexpr size_t kMostInBlock = 65535;
  Bytes stream = {0x78, 0x01};
  for (size_t i = 0; i < data.size(); i += kMostInBlock) {
    const size_t length = std::min(kMostInBlock, data.size() - i);
    stream.push_back(i + length == data.size());
    // The length and its complement, 16 bits each and lowest byte first: 4465 gives 71 11 8E EE.
    for (const size_t value : {length, ~length}) {
      stream.push_back(static_cast<uint8_t>(value));
      stream.push_back(static_cast<uint8_t>(value >> 8));
    }
    stream.insert(stream.end(), data.begin() + static_cast<ptrdiff_t>(i),
                  data.begin() + static_cast<ptrdiff_t>(i + length));
  }
  // Adler-32 of the data without the block headers. Unlike the lengths, it is stored highest byte
  // first.
  uint32_t a = 1, b = 0;
  for (const uint8_t byte : data) {
    a = (a + byte) % 65521;
    b = (b + a) % 65521;
  }
  Append32(&stream, b << 16 | a);
  return stream;
}

// Rounds and clamps: 99.6 gives 100, 300 gives 255, -3 gives 0. Without the clamp a colour would
// spill into its neighbours' bits in ToPixels.
uint32_t Limit(double value) { return static_cast<uint32_t>(std::clamp(value + 0.5, 0.0, 255.0)); }

// Red, green and blue, each row behind a zero that says "not filtered".
Bytes Rows(size_t width, const std::vector<uint32_t>& pixels) {
  Bytes rows;
  for (size_t i = 0; i < pixels.size(); ++i) {
    if (i % width == 0) rows.push_back(0);
    for (int shift = 16; shift >= 0; shift -= 8) {
      rows.push_back(static_cast<uint8_t>(pixels[i] >> shift));
    }
  }
  return rows;
}

bool WriteFile(const std::string& path, const Bytes& bytes) {
  FILE* file = fopen(path.c_str(), "wb");
  if (!file) return false;
  const bool written = fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size();
  // fclose comes first in the condition, so the file is closed even after a failed write; it can
  // also fail itself when the last buffered bytes don't fit on the disk.
  return fclose(file) == 0 && written;
}

}  // namespace

std::vector<uint32_t> ToPixels(const Picture& picture) {
  std::vector<uint32_t> pixels;
  pixels.reserve(picture.y.size());
  // Rounded up, so an odd last column has its own colour value: a width of 5 gives 3.
  const int half_width = (picture.width + 1) / 2;
  for (int row = 0; row < picture.height; ++row) {
    for (int column = 0; column < picture.width; ++column) {
      const auto half = static_cast<size_t>(row / 2 * half_width + column / 2);
      // Stretches 16 to 235 into 0 to 255. Each u and v serves a square of two by two pixels.
      const double y = 1.164 * (picture.y[static_cast<size_t>(row * picture.width + column)] - 16);
      const double u = picture.u[half] - 128, v = picture.v[half] - 128;
      pixels.push_back(Limit(y + 1.596 * v) << 16 | Limit(y - 0.392 * u - 0.813 * v) << 8 |
                       Limit(y + 2.017 * u));
    }
  }
  return pixels;
}

Picture AsOnScreen(Picture picture) {
  const std::vector<uint32_t> pixels = ToPixels(picture);
  for (size_t i = 0; i < pixels.size(); ++i) {
    const uint32_t red = pixels[i] >> 16, green = pixels[i] >> 8 & 0xFF, blue = pixels[i] & 0xFF;
    // Only the brightness makes the trip to red, green and blue and back, where Limit cuts off
    // what a screen can't show: a grey of 10 comes back as 16. The 16.5 is the offset of 16 and a
    // half for rounding.
    picture.y[i] = static_cast<uint8_t>(16.5 + 0.257 * red + 0.504 * green + 0.098 * blue);
  }
  return picture;
}

bool WritePng(const std::string& path, const Picture& picture) {
  return WritePng(path, picture.width, picture.height, ToPixels(picture));
}

bool WritePng(const std::string& path, int width, int height, const std::vector<uint32_t>& pixels) {
  Bytes file = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
  Bytes header;
  Append32(&header, static_cast<uint32_t>(width));
  Append32(&header, static_cast<uint32_t>(height));
  header.insert(header.end(), {8, 2, 0, 0, 0});  // 8 bits each of red, green and blue
  AppendChunk(&file, "IHDR", header);
  // Expects width * height pixels, row after row, as 0xRRGGBB.
  AppendChunk(&file, "IDAT", Stored(Rows(static_cast<size_t>(width), pixels)));
  AppendChunk(&file, "IEND", {});
  return WriteFile(path, file);
}

void ClipFile::Add(const Picture& picture) {
  // The header waits for the first picture, because only that tells the size.
  if (pictures_ == 0) {
    width_ = picture.width;
    height_ = picture.height;
    file_ << "YUV4MPEG2 W" << width_ << " H" << height_ << " F" << frame_rate_
          << ":1 Ip A1:1 C420jpeg\n";
  }
  // The format has one size for the whole clip, so pictures of another size are left out and not
  // counted.
  if (picture.width != width_ || picture.height != height_) return;
  ++pictures_;
  file_ << "FRAME\n";
  for (const Bytes* plane : {&picture.y, &picture.u, &picture.v}) {
    file_.write(reinterpret_cast<const char*>(plane->data()), std::ssize(*plane));
  }
}

bool ClipFile::Close() {
  file_.close();
  // A stream keeps its failure, so this one check also covers earlier writes.
  return !file_.fail();
}
