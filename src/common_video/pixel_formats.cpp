/*
 * Converts pictures between pixel layouts through libyuv and does the size arithmetic and checks
 * around it. Two tables, indexed by enum values, give a layout its four-character code and the
 * rule for its byte count. ConvertToI420Frame checks the source before the library sees it; a JPEG
 * that is cropped or upside down takes a detour through ConvertPartOfJpeg, which calls
 * ConvertToI420Frame twice more. ExtractI420Buffer and WriteI420FrameToFile share one walk over
 * the visible rows, so a buffer and a file get the same layout.
 */
#include "common_video/pixel_formats.h"

#include <libyuv.h>

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <vector>

#include "common_video/failed_assertion.h"
#include "common_video/i420_video_frame.h"

namespace OrvanRTC {
namespace {

// How a type's buffer size follows from the picture's.
enum SizeRule : int { kNoSize = 0, kPacked16 = 2, kPacked24 = 3, kPacked32 = 4, kPlanar420 = 12 };

struct VideoFormat {
  uint32_t fourcc;
  SizeRule size;
};

constexpr uint32_t kAnyFourcc = 0xFFFFFFFF;

// The first character lands in the lowest byte: "I420" becomes 0x30323449. The array length of 5
// counts the closing zero.
constexpr uint32_t Fourcc(const char (&code)[5]) {
  return static_cast<uint32_t>(code[0]) | static_cast<uint32_t>(code[1]) << 8 |
         static_cast<uint32_t>(code[2]) << 16 | static_cast<uint32_t>(code[3]) << 24;
}

// By VideoType.
constexpr VideoFormat kFormats[] = {
    {kAnyFourcc, kNoSize},       {Fourcc("I420"), kPlanar420}, {Fourcc("YV12"), kPlanar420},
    {Fourcc("24BG"), kPacked24}, {Fourcc("ABGR"), kNoSize},    {Fourcc("ARGB"), kPacked32},
    {Fourcc("R444"), kPacked16}, {Fourcc("RGBP"), kPacked16},  {Fourcc("RGBO"), kPacked16},
    {Fourcc("YUY2"), kPacked16}, {Fourcc("YV12"), kPlanar420}, {Fourcc("UYVY"), kPacked16},
    {Fourcc("MJPG"), kNoSize},   {Fourcc("NV21"), kPlanar420}, {Fourcc("NV12"), kPlanar420},
    {Fourcc("BGRA"), kPacked32}, {Fourcc("RGBA"), kNoSize},
};

// By RawVideoType.
constexpr VideoType kFromRaw[] = {
    kVideoI420,   kVideoYV12,     kVideoYUY2,     kVideoUYVY,  kVideoIYUV, kVideoARGB, kVideoRGB24,
    kVideoRGB565, kVideoARGB4444, kVideoARGB1555, kVideoMJPEG, kVideoNV12, kVideoNV21, kVideoBGRA};

const VideoFormat* FormatOf(VideoType type) {
  return type >= 0 && type < std::ssize(kFormats) ? &kFormats[type] : nullptr;
}

int64_t PictureBytes(SizeRule rule, int64_t width, int64_t height) {
  // Chroma rounds up: 5x3 takes 15 + 2 * 3 * 2 = 27 bytes.
  if (rule == kPlanar420) return width * height + 2 * ((width + 1) / 2) * ((height + 1) / 2);
  return int64_t{rule} * width * height;
}

// Two neighbours share their colour and cannot be taken apart.
bool ComesInPairs(VideoType type) { return type == kVideoYUY2 || type == kVideoUYVY; }

// What the library reads of a source picture; 0 for a type that carries its own length.
int64_t SourceBytes(VideoType type, int64_t width, int64_t height) {
  switch (type) {
    case kVideoMJPEG:
      return 0;
    case kVideoABGR:
    case kVideoRGBA:
      // These two have no size in kFormats, so their 4 bytes per pixel are counted here.
      return 4 * width * height;
    default:
      // An odd row still ends with a whole pair: YUY2 at 5x2 is read as 6x2, 24 bytes.
      if (ComesInPairs(type)) width += width % 2;
      // The table is read without a bounds check; the caller must have tested the type with
      // FormatOf.
      return PictureBytes(kFormats[type].size, width, height);
  }
}

bool SameSize(const I420VideoFrame& a, const I420VideoFrame& b) {
  return a.Width() == b.Width() && a.Height() == b.Height();
}

// Hands every visible row to take, the planes in the order Y, U, V; stops when it returns false.
template <typename Take>
bool ForEachVisibleRow(const I420VideoFrame& frame, Take take) {
  for (PlaneType type : {kYPlane, kUPlane, kVPlane}) {
    const bool luma = type == kYPlane;
    const int width = luma ? frame.Width() : (frame.Width() + 1) / 2;
    const int height = luma ? frame.Height() : (frame.Height() + 1) / 2;
    const uint8_t* row = frame.Buffer(type);
    // Stepping by the stride but passing on only the width leaves the padding out. A 5x3 frame
    // gives 3 rows of 5 and twice 2 rows of 3, 27 bytes in all.
    for (int y = 0; y < height; ++y, row += frame.Stride(type)) {
      if (!take(row, static_cast<size_t>(width))) return false;
    }
  }
  return true;
}

// The library decodes JPEG safely only as a whole and upright: otherwise it ignores the crop's
// place and may write past the planes. So the picture is decoded first and cropped and turned over
// then.
int ConvertPartOfJpeg(const uint8_t* source, int crop_x, int crop_y, int source_width,
                      int source_height, int sample_size, int rotation,
                      I420VideoFrame* destination) {
  // The height may be negative here. The caller has limited width times rows to 31 bits, so taking
  // the absolute value cannot overflow.
  const int rows = std::abs(source_height);
  const int size = VideoFrameBufferSize(kVideoI420, source_width, rows);
  const int chroma_stride = (source_width + 1) / 2;
  I420VideoFrame whole;
  if (size < 0 ||
      whole.AllocateEmpty(source_width, rows, source_width, chroma_stride, chroma_stride) != 0) {
    return -1;
  }
  // A whole, upright picture does not meet the condition for this detour, so the call goes
  // straight to the library and does not come back here.
  const int result =
      ConvertToI420Frame(kVideoMJPEG, source, 0, 0, source_width, rows, sample_size, 0, &whole);
  if (result != 0) return result;
  std::vector<uint8_t> planes(static_cast<size_t>(size));
  // The library takes an I420 source as one block without gaps, so the planes are packed first.
  // The second pass then gets the signed height and does the turning over.
  ExtractI420Buffer(whole, size, planes.data());
  return ConvertToI420Frame(kVideoI420, planes.data(), crop_x, crop_y, source_width, source_height,
                            size, rotation, destination);
}

}  // namespace

int VideoFrameBufferSize(VideoType type, int width, int height) {
  const VideoFormat* format = FormatOf(type);
  if (format == nullptr || format->size == kNoSize) {
    ReportFailedAssertion("VideoFrameBufferSize", "false");
    return -1;
  }
  const int64_t size = PictureBytes(format->size, width, height);
  return size < 0 || size > INT32_MAX ? -1 : static_cast<int>(size);
}

uint32_t VideoTypeToFourcc(VideoType type) {
  const VideoFormat* format = FormatOf(type);
  if (format != nullptr) return format->fourcc;
  ReportFailedAssertion("VideoTypeToFourcc", "false");
  return kAnyFourcc;
}

VideoType RawVideoTypeToVideoType(RawVideoType type) {
  if (type >= 0 && type < std::ssize(kFromRaw)) return kFromRaw[type];
  ReportFailedAssertion("RawVideoTypeToVideoType", "false");
  return kVideoUnknown;
}

int ConvertToI420Frame(VideoType source_type, const uint8_t* source, int crop_x, int crop_y,
                       int source_width, int source_height, int sample_size, int rotation,
                       I420VideoFrame* destination) {
  // An unsupported angle is reported and then handled as 0. The cast to RotationMode below relies
  // on one of these four values.
  if (rotation != 0 && rotation != 90 && rotation != 180 && rotation != 270) {
    ReportFailedAssertion("ConvertToI420Frame", "false");
    rotation = 0;
  }
  // The library wants the crop's size before rotation. A 480x640 destination turned by 90 degrees
  // therefore takes 640x480 from the source.
  const bool sideways = rotation == 90 || rotation == 270;
  const int width = sideways ? destination->Height() : destination->Width();
  const int height = sideways ? destination->Width() : destination->Height();

  const int64_t rows = std::abs(int64_t{source_height});
  // The order counts: the type is checked before SourceBytes uses it as an index. kVideoUnknown
  // has a table entry, so it needs its own test. For JPEG the required length is 0, which leaves
  // the real length to the decoder.
  if (FormatOf(source_type) == nullptr || source_type == kVideoUnknown || source_width < 1 ||
      source_width * rows > INT32_MAX ||
      sample_size < SourceBytes(source_type, source_width, rows)) {
    return -1;
  }
  if (crop_x < 0 || crop_y < 0 || int64_t{crop_x} + width > source_width ||
      int64_t{crop_y} + height > rows) {
    return -1;
  }
  if (source_type == kVideoMJPEG &&
      (source_height < 0 || width != source_width || height != source_height)) {
    return ConvertPartOfJpeg(source, crop_x, crop_y, source_width, source_height, sample_size,
                             rotation, destination);
  }
  // Starting inside a pair would mix up its bytes, so an odd crop moves one pixel left, for
  // example from 5 to 4.
  if (ComesInPairs(source_type)) crop_x -= crop_x % 2;
  return libyuv::ConvertToI420(
      source, static_cast<size_t>(sample_size), destination->Buffer(kYPlane),
      destination->Stride(kYPlane), destination->Buffer(kUPlane), destination->Stride(kUPlane),
      destination->Buffer(kVPlane), destination->Stride(kVPlane), crop_x, crop_y, source_width,
      source_height, width, height, static_cast<libyuv::RotationMode>(rotation),
      VideoTypeToFourcc(source_type));
}

int ConvertFromI420Frame(const I420VideoFrame& source, VideoType destination_type,
                         int destination_stride, uint8_t* destination) {
  const auto convert = [&](uint8_t* to, int stride) {
    return libyuv::ConvertFromI420(
        source.Buffer(kYPlane), source.Stride(kYPlane), source.Buffer(kUPlane),
        source.Stride(kUPlane), source.Buffer(kVPlane), source.Stride(kVPlane), to, stride,
        source.Width(), source.Height(), VideoTypeToFourcc(destination_type));
  };
  if (!ComesInPairs(destination_type) || source.Width() % 2 == 0) {
    return convert(destination, destination_stride);
  }

  // The library writes whole pairs: with an odd width, one pixel past the end of the last row.
  if (destination == nullptr || source.IsZeroSize()) return -1;
  // With a width of 5 a row has 10 bytes, and a scratch row has 12, room for three whole pairs.
  const size_t row_bytes = 2 * static_cast<size_t>(source.Width());
  const size_t stride =
      destination_stride == 0 ? row_bytes : static_cast<size_t>(destination_stride);
  const size_t rows = static_cast<size_t>(source.Height());
  std::vector<uint8_t> pairs((row_bytes + 2) * rows);
  const int result = convert(pairs.data(), static_cast<int>(row_bytes + 2));
  if (result != 0) return result;
  for (size_t y = 0; y < rows; ++y) {
    std::memcpy(destination + y * stride, &pairs[y * (row_bytes + 2)], row_bytes);
  }
  return 0;
}

int ConvertRgb24ToArgb(const uint8_t* source, uint8_t* destination, int width, int height,
                       int destination_stride) {
  // Four bytes per pixel in the destination; source rows are taken as packed, so a width of 5
  // means 15 bytes in and 20 out.
  if (destination_stride == 0) destination_stride = 4 * width;
  return libyuv::RGB24ToARGB(source, 3 * width, destination, destination_stride, width, height);
}

int MirrorI420Horizontally(const I420VideoFrame& source, I420VideoFrame* destination) {
  // The library is given one size for both frames, so a smaller destination would be written past
  // its planes. The strides may differ.
  if (!SameSize(source, *destination)) return -1;
  return libyuv::I420Mirror(source.Buffer(kYPlane), source.Stride(kYPlane), source.Buffer(kUPlane),
                            source.Stride(kUPlane), source.Buffer(kVPlane), source.Stride(kVPlane),
                            destination->Buffer(kYPlane), destination->Stride(kYPlane),
                            destination->Buffer(kUPlane), destination->Stride(kUPlane),
                            destination->Buffer(kVPlane), destination->Stride(kVPlane),
                            source.Width(), source.Height());
}

int FlipI420Vertically(const I420VideoFrame& source, I420VideoFrame* destination) {
  if (!SameSize(source, *destination)) return -1;
  // A negative height makes libyuv read the source from its last row upwards, which turns the copy
  // over.
  return libyuv::I420Copy(source.Buffer(kYPlane), source.Stride(kYPlane), source.Buffer(kUPlane),
                          source.Stride(kUPlane), source.Buffer(kVPlane), source.Stride(kVPlane),
                          destination->Buffer(kYPlane), destination->Stride(kYPlane),
                          destination->Buffer(kUPlane), destination->Stride(kUPlane),
                          destination->Buffer(kVPlane), destination->Stride(kVPlane),
                          source.Width(), -source.Height());
}

int ExtractI420Buffer(const I420VideoFrame& frame, int size, uint8_t* buffer) {
  if (buffer == nullptr) {
    ReportFailedAssertion("ExtractI420Buffer", "buffer");
    return -1;
  }
  if (frame.IsZeroSize()) return -1;
  const int length = VideoFrameBufferSize(kVideoI420, frame.Width(), frame.Height());
  if (length < 0 || size < length) return -1;
  // The pointer is captured by reference, so it moves on from row to row and across the planes;
  // the length check above makes sure that they fit.
  ForEachVisibleRow(frame, [&buffer](const uint8_t* row, size_t width) {
    std::memcpy(buffer, row, width);
    buffer += width;
    return true;
  });
  return length;
}

int WriteI420FrameToFile(const I420VideoFrame& frame, FILE* file) {
  if (file == nullptr || frame.IsZeroSize()) return -1;
  // The walk stops at the first short write; rows written before it are not taken back.
  const bool written = ForEachVisibleRow(frame, [file](const uint8_t* row, size_t width) {
    return std::fwrite(row, 1, width, file) == width;
  });
  return written ? 0 : -1;
}

}  // namespace OrvanRTC
