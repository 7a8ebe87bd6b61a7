// Pixel layouts and the conversions between them and I420 frames. Functions return 0 or a negative
// result, unless stated.
#ifndef COMMON_VIDEO_PIXEL_FORMATS_H_
#define COMMON_VIDEO_PIXEL_FORMATS_H_

#include <cstdint>
#include <cstdio>

namespace OrvanRTC {

class I420VideoFrame;

enum VideoType : int32_t {
  kVideoUnknown = 0,
  kVideoI420 = 1,
  kVideoIYUV = 2,  // handled as YV12
  kVideoRGB24 = 3,
  kVideoABGR = 4,
  kVideoARGB = 5,
  kVideoARGB4444 = 6,
  kVideoRGB565 = 7,
  kVideoARGB1555 = 8,
  kVideoYUY2 = 9,
  kVideoYV12 = 10,
  kVideoUYVY = 11,
  kVideoMJPEG = 12,
  kVideoNV21 = 13,
  kVideoNV12 = 14,
  kVideoBGRA = 15,
  kVideoRGBA = 16,
};

// The layouts in which a capture device delivers frames.
enum RawVideoType : int32_t {
  kRawI420 = 0,
  kRawYV12 = 1,
  kRawYUY2 = 2,
  kRawUYVY = 3,
  kRawIYUV = 4,
  kRawARGB = 5,
  kRawRGB24 = 6,
  kRawRGB565 = 7,
  kRawARGB4444 = 8,
  kRawARGB1555 = 9,
  kRawMJPEG = 10,
  kRawNV12 = 11,
  kRawNV21 = 12,
  kRawBGRA = 13,
};

// Bytes of a picture; -1 for a type without a fixed size and for sizes beyond 31 bits.
int VideoFrameBufferSize(VideoType type, int width, int height);

// Four-character code in little-endian order; 0xFFFFFFFF for none.
uint32_t VideoTypeToFourcc(VideoType type);

VideoType RawVideoTypeToVideoType(RawVideoType type);

// Crops from (crop_x, crop_y), rotates by 0, 90, 180 or 270 degrees and converts into a frame that
// was sized beforehand. A negative source height means rows from bottom to top. sample_size is the
// length of source in bytes.
int ConvertToI420Frame(VideoType source_type, const uint8_t* source, int crop_x, int crop_y,
                       int source_width, int source_height, int sample_size, int rotation,
                       I420VideoFrame* destination);

// A destination_stride of 0 stands for packed rows.
int ConvertFromI420Frame(const I420VideoFrame& source, VideoType destination_type,
                         int destination_stride, uint8_t* destination);
int ConvertRgb24ToArgb(const uint8_t* source, uint8_t* destination, int width, int height,
                       int destination_stride);

// Into an allocated frame of the same size.
int MirrorI420Horizontally(const I420VideoFrame& source, I420VideoFrame* destination);
int FlipI420Vertically(const I420VideoFrame& source, I420VideoFrame* destination);

// Copies the visible picture without gaps. Returns its length in bytes, or -1 when size is too
// small.
int ExtractI420Buffer(const I420VideoFrame& frame, int size, uint8_t* buffer);

int WriteI420FrameToFile(const I420VideoFrame& frame, FILE* file);

}  // namespace OrvanRTC

#endif  // COMMON_VIDEO_PIXEL_FORMATS_H_
