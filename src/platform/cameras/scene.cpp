#include "platform/cameras/scene.h"

#include <cstdio>
// After cstdio, which it needs.
#include <jpeglib.h>
#include <libyuv.h>

#include <algorithm>
#include <cstdlib>

#include "platform/direct_show.h"

namespace OrvanRTC {

namespace {

constexpr int kSquare = 32;
constexpr int kStep = 8;
constexpr int kJpegQuality = 90;
constexpr int kJpegBlockRows = 16;  // luma rows that are compressed at once

// The planes go in as they are, so that the colours are those of the uncompressed formats.
void CompressJpeg(const I420Picture& picture, std::vector<uint8_t>* bytes) {
  jpeg_compress_struct jpeg = {};
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  unsigned char* output = nullptr;
  unsigned long size = 0;  // the library's type
  jpeg_mem_dest(&jpeg, &output, &size);
  jpeg.image_width = static_cast<JDIMENSION>(picture.width);
  jpeg.image_height = static_cast<JDIMENSION>(picture.height);
  jpeg.input_components = 3;
  jpeg.in_color_space = JCS_YCbCr;
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, kJpegQuality, TRUE);
  jpeg.raw_data_in = TRUE;  // the defaults halve the chroma both ways, as I420 does
  jpeg_start_compress(&jpeg, TRUE);

  // Rows are read in whole blocks: those at the edges are repeated.
  const int padded = (picture.width + kJpegBlockRows - 1) / kJpegBlockRows * kJpegBlockRows;
  std::vector<uint8_t> copies(static_cast<size_t>(padded) * kJpegBlockRows * 2);
  const auto fill = [&](const uint8_t* plane, int width, int height, int first, int rows,
                        int row_size, uint8_t* to, JSAMPROW* pointers) {
    for (int i = 0; i < rows; ++i, to += row_size) {
      const uint8_t* const from =
          plane + static_cast<size_t>(std::min(first + i, height - 1)) * static_cast<size_t>(width);
      std::copy_n(from, width, to);
      std::fill(to + width, to + row_size, from[width - 1]);
      pointers[i] = to;
    }
    return to;
  };
  while (jpeg.next_scanline < jpeg.image_height) {
    const int row = static_cast<int>(jpeg.next_scanline);
    JSAMPROW y[kJpegBlockRows];
    JSAMPROW u[kJpegBlockRows / 2];
    JSAMPROW v[kJpegBlockRows / 2];
    uint8_t* to = fill(picture.Y(), picture.width, picture.height, row, kJpegBlockRows, padded,
                       copies.data(), y);
    to = fill(picture.U(), picture.HalfWidth(), picture.HalfHeight(), row / 2, kJpegBlockRows / 2,
              padded / 2, to, u);
    fill(picture.V(), picture.HalfWidth(), picture.HalfHeight(), row / 2, kJpegBlockRows / 2,
         padded / 2, to, v);
    JSAMPARRAY planes[] = {y, u, v};
    jpeg_write_raw_data(&jpeg, planes, kJpegBlockRows);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  bytes->assign(output, output + size);
  std::free(output);
}

}  // namespace

I420Picture::I420Picture(int w, int h)
    : width(w),
      height(h),
      data(static_cast<size_t>(w) * h + 2 * static_cast<size_t>(HalfWidth()) * HalfHeight()) {}

I420Picture ScalePicture(const I420Picture& picture, int width, int height) {
  I420Picture scaled(width, height);
  libyuv::I420Scale(picture.Y(), picture.width, picture.U(), picture.HalfWidth(), picture.V(),
                    picture.HalfWidth(), picture.width, picture.height, scaled.Y(), width,
                    scaled.U(), scaled.HalfWidth(), scaled.V(), scaled.HalfWidth(), width, height,
                    libyuv::kFilterBox);
  return scaled;
}

I420Picture ColourBars(int width, int height) {
  // White, yellow, cyan, green, magenta, red, blue and black, at three quarters.
  constexpr uint8_t kBars[8][3] = {{180, 128, 128}, {162, 44, 142}, {131, 156, 44}, {112, 72, 58},
                                   {84, 184, 198},  {65, 100, 212}, {35, 212, 114}, {16, 128, 128}};
  I420Picture picture(width, height);
  const auto draw = [&](uint8_t* plane, int plane_width, int plane_height, int component) {
    for (int y = 0; y < plane_height; ++y) {
      for (int x = 0; x < plane_width; ++x) *plane++ = kBars[x * 8 / plane_width][component];
    }
  };
  draw(picture.Y(), width, height, 0);
  draw(picture.U(), picture.HalfWidth(), picture.HalfHeight(), 1);
  draw(picture.V(), picture.HalfWidth(), picture.HalfHeight(), 2);
  return picture;
}

void DrawSquare(I420Picture* picture, int64_t sample) {
  const int places = std::max(1, (picture->width - kSquare) / kStep + 1);
  const int left = static_cast<int>(sample % places) * kStep;
  const int top = std::max(0, (picture->height - kSquare) / 2 / 2 * 2);
  const auto fill = [](uint8_t* plane, int width, int height, int x, int y, int size,
                       uint8_t value) {
    const int end = std::min(x + size, width);
    for (int row = y; row < std::min(y + size, height); ++row) {
      std::fill(plane + static_cast<size_t>(row) * width + x,
                plane + static_cast<size_t>(row) * width + end, value);
    }
  };
  fill(picture->Y(), picture->width, picture->height, left, top, kSquare, 235);
  for (uint8_t* const plane : {picture->U(), picture->V()}) {
    fill(plane, picture->HalfWidth(), picture->HalfHeight(), left / 2, top / 2, kSquare / 2, 128);
  }
}

void EncodeSample(const I420Picture& picture, const GUID& subtype, std::vector<uint8_t>* bytes) {
  const int width = picture.width;
  const int height = picture.height;
  const int half = picture.HalfWidth();
  const auto convert = [&](auto function, int stride, int rows) {
    bytes->resize(static_cast<size_t>(stride) * height);
    function(picture.Y(), width, picture.U(), half, picture.V(), half, bytes->data(), stride, width,
             rows);
  };
  const int packed = 4 * half;  // two pixels in four bytes
  if (subtype == MEDIASUBTYPE_MJPG) {
    CompressJpeg(picture, bytes);
  } else if (subtype == MEDIASUBTYPE_YUY2) {
    convert(libyuv::I420ToYUY2, packed, height);
  } else if (subtype == MEDIASUBTYPE_UYVY || subtype == MEDIASUBTYPE_HDYC) {
    convert(libyuv::I420ToUYVY, packed, height);
  } else if (subtype == MEDIASUBTYPE_RGB24) {
    convert(libyuv::I420ToRGB24, 3 * width, -height);  // rows from the bottom
  } else if (subtype == MEDIASUBTYPE_RGB565) {
    convert(libyuv::I420ToRGB565, 2 * width, -height);
  } else {
    *bytes = picture.data;
  }
}

}  // namespace OrvanRTC
