/*
 * Checks I420 frames, the scaler and the pixel format conversions on small pictures with computed
 * values, so that a misplaced pixel or a stray padding byte shows in a comparison. Fill gives a
 * frame values that depend on plane, column and row, Extract packs the planes without their
 * padding, and Expected builds the same packed bytes from a formula, which lets a test state a
 * transformation as a change of coordinates. Calls that have to fail are tested for their return
 * code and often for what they leave untouched. The tests share no mutable state, so their order
 * doesn't matter.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include <jpeglib.h>  // needs cstdio before it

#include "common_video/i420_video_frame.h"
#include "common_video/pixel_formats.h"
#include "common_video/scaler.h"
#include "common_video/texture_video_frame.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// Pixel and the fill values further down use these enumerators as numbers, so they have to be 0, 1
// and 2 to agree with the plane index in Expected.
constexpr PlaneType kPlanes[] = {kYPlane, kUPlane, kVPlane};

// The value of a pixel tells its plane and place; what lies behind a row is 255.
uint8_t Pixel(int plane, int x, int y) { return static_cast<uint8_t>(70 * plane + 10 * y + x); }

void Fill(I420VideoFrame* frame) {
  for (PlaneType plane : kPlanes) {
    // Chroma sizes round up: 5 x 3 pixels have 3 x 2 chroma samples, and plain halving would lose
    // the last column and row.
    const int width = plane == kYPlane ? frame->Width() : (frame->Width() + 1) / 2;
    const int height = plane == kYPlane ? frame->Height() : (frame->Height() + 1) / 2;
    uint8_t* row = frame->Buffer(plane);
    for (int y = 0; y < height; ++y, row += frame->Stride(plane)) {
      // The whole stride gets 255 before the pixels overwrite its start. In a 5 x 3 picture the
      // largest pixel is 140 + 10 + 2 = 152, so a 255 in a result can only be padding.
      std::fill_n(row, frame->Stride(plane), 255);
      for (int x = 0; x < width; ++x) row[x] = Pixel(plane, x, y);
    }
  }
}

// 5 x 3 pixels in rows that are wider than the picture.
constexpr int kOddWidth = 5, kOddHeight = 3, kOddBytes = 15 + 2 * 3 * 2;
void MakeOdd(I420VideoFrame* frame) {
  // The strides 9, 7 and 4 differ from the widths 5, 3 and 3 and from each other, so code that
  // confuses width with stride, or U with V, reads wrong values.
  ASSERT_EQ(0, frame->AllocateEmpty(kOddWidth, kOddHeight, 9, 7, 4));
  Fill(frame);
}

Bytes Extract(const I420VideoFrame& frame) {
  Bytes bytes(VideoFrameBufferSize(kVideoI420, frame.Width(), frame.Height()));
  // The size that was computed and the number of bytes written have to agree. EXPECT is used
  // because ASSERT can't stand in a function that returns a value.
  EXPECT_EQ(static_cast<int>(bytes.size()),
            ExtractI420Buffer(frame, static_cast<int>(bytes.size()), bytes.data()));
  return bytes;
}

// The picture that MakeOdd makes, after its places were changed.
template <typename Place>
Bytes Expected(Place place) {
  // Planes follow each other as Y, U, V, row by row without gaps. The callback also gets the size
  // of the plane at hand, so w - 1 - x mirrors column 0 to 4 in luma and to 2 in chroma.
  Bytes bytes;
  for (int plane = 0; plane < 3; ++plane) {
    const int width = plane == 0 ? kOddWidth : 3, height = plane == 0 ? kOddHeight : 2;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) bytes.push_back(place(plane, x, y, width, height));
    }
  }
  return bytes;
}

TEST(Pictures, OddSizesKeepTheirLastRowAndColumn) {
  I420VideoFrame frame, other;
  MakeOdd(&frame);
  const Bytes plain = Expected([](int p, int x, int y, int, int) { return Pixel(p, x, y); });
  EXPECT_EQ(plain, Extract(frame));

  // One byte too few must be refused before the first write, so the buffer still holds nothing but
  // ones.
  Bytes small(kOddBytes - 1, 1);
  EXPECT_EQ(-1, ExtractI420Buffer(frame, kOddBytes - 1, small.data()));
  EXPECT_EQ(Bytes(kOddBytes - 1, 1), small);

  // The target has tight rows while the source has padded ones, so both strides have to be
  // honoured separately.
  ASSERT_EQ(0, other.AllocateEmpty(kOddWidth, kOddHeight, 5, 3, 3));
  ASSERT_EQ(0, MirrorI420Horizontally(frame, &other));
  EXPECT_EQ(Expected([](int p, int x, int y, int w, int) { return Pixel(p, w - 1 - x, y); }),
            Extract(other));
  // The mirrored picture is still in the target, and the flip has to overwrite all of it.
  ASSERT_EQ(0, FlipI420Vertically(frame, &other));
  EXPECT_EQ(Expected([](int p, int x, int y, int, int h) { return Pixel(p, x, h - 1 - y); }),
            Extract(other));

  FILE* file = std::tmpfile();
  ASSERT_EQ(0, WriteI420FrameToFile(frame, file));
  std::rewind(file);
  // Room for one byte more than the picture: a file that is too long makes fread return 28 instead
  // of 27. The spare byte goes before the comparison.
  Bytes read(kOddBytes + 1);
  EXPECT_EQ(size_t{kOddBytes}, std::fread(read.data(), 1, read.size(), file));
  read.pop_back();
  EXPECT_EQ(plain, read);
  std::fclose(file);

  // Four times as large without a filter: every pixel becomes a block of 4 x 4.
  Scaler scaler;
  // The target is still 5 x 3 here, so Scale has to give it the new size itself.
  ASSERT_EQ(0, scaler.Set(5, 3, 20, 12, kVideoI420, kVideoI420, kScaleNone));
  ASSERT_EQ(0, scaler.Scale(frame, &other));
  for (int y = 0; y < 12; ++y) {
    for (int x = 0; x < 20; ++x) {
      // Only luma is compared, and the index counts on a target stride of 20. At x = 7, y = 5 the
      // source pixel is (1, 1) with the value 11.
      ASSERT_EQ(Pixel(0, x / 4, y / 4), other.Buffer(kYPlane)[y * 20 + x]) << x << " " << y;
    }
  }
}

TEST(Pictures, SizesAndPlanes) {
  I420VideoFrame frame;
  EXPECT_TRUE(frame.IsZeroSize());
  EXPECT_EQ(nullptr, frame.Buffer(kYPlane));
  EXPECT_EQ(nullptr, frame.NativeHandle());
  ASSERT_EQ(0, frame.AllocateEmpty(64, 48, 64, 32, 32));
  frame.SetTimestamp(7);

  // What fails leaves the frame as it was.
  EXPECT_EQ(-1, frame.AllocateEmpty(5, 3, 4, 3, 3));
  EXPECT_EQ(-1, frame.AllocateEmpty(5, 0, 5, 3, 3));
  // 65536 * 65536 is 2^32, which a 32 bit product would turn into 0.
  EXPECT_EQ(-1, frame.AllocateEmpty(65536, 65536, 65536, 32768, 32768));
  // One luma row of this width still fits an int, but the rounding width + 1 for chroma doesn't.
  // The V stride of 1 is too small as well.
  EXPECT_EQ(-1, frame.AllocateEmpty(INT32_MAX, 1, INT32_MAX, INT32_MAX, 1));
  EXPECT_EQ(64, frame.Width());
  EXPECT_EQ(7u, frame.Timestamp());

  // A smaller picture keeps the larger buffers.
  ASSERT_EQ(0, frame.AllocateEmpty(5, 3, 5, 3, 3));
  // 15 bytes would do for the luma now, yet the 3072 of the first allocation remain.
  EXPECT_EQ(64 * 48, frame.AllocatedSize(kYPlane));
  // A successful allocation clears the timestamp, whereas the failed ones above kept the 7.
  EXPECT_EQ(0u, frame.Timestamp());
  EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(frame.Buffer(kVPlane)) % 64);

  // The luma stride is 5, so a sixth column would reach into the next row. Shrinking, as below, is
  // allowed.
  EXPECT_EQ(-1, frame.SetWidth(6));
  EXPECT_EQ(-1, frame.SetHeight(4));  // the planes have no fourth row
  EXPECT_EQ(0, frame.SetHeight(2));
  EXPECT_EQ(0, frame.SetWidth(4));

  // Only the size goes; the buffers stay for the next allocation.
  frame.ResetSize();
  EXPECT_TRUE(frame.IsZeroSize());
  EXPECT_EQ(64 * 48, frame.AllocatedSize(kYPlane));
  EXPECT_EQ(nullptr, frame.Buffer(static_cast<PlaneType>(3)));
  EXPECT_EQ(-1, frame.Stride(static_cast<PlaneType>(3)));
  EXPECT_EQ(-1, frame.AddRef());
}

TEST(Pictures, AssigningChecksThatThePlanesHoldThePicture) {
  // Just enough for 5 x 3 pixels: 15 bytes of luma and 3 x 2 for each chroma plane.
  const Bytes y(15, 1), u(6, 2), v(6, 3);
  const struct {
    const char* what;
    // The sizes of Y and U and the stride of V vary, while the V plane keeps its 6 bytes. A V
    // stride of 4 needs at least 4 + 3 = 7 bytes for two rows, so it is refused.
    int size_y, size_u, stride_v, result;
  } cases[] = {
      {"whole planes", 15, 6, 3, 0},      {"no chroma", 15, 0, 3, -1},
      {"a row is missing", 10, 6, 3, -1}, {"a pixel is missing", 14, 6, 3, -1},
      {"half the chroma", 15, 3, 3, -1},  {"a wide stride", 15, 6, 4, -1},
  };
  for (const auto& c : cases) {
    I420VideoFrame frame;
    EXPECT_EQ(c.result, frame.AssignPlanes(c.size_y, y.data(), c.size_u, u.data(), 6, v.data(), 5,
                                           3, 5, 3, c.stride_v))
        << c.what;
    // A refused call leaves the frame without a picture.
    EXPECT_EQ(c.result != 0, frame.IsZeroSize()) << c.what;
  }
}

TEST(Pictures, CopiesAndSwaps) {
  I420VideoFrame frame, copy, empty;
  MakeOdd(&frame);
  frame.SetTimestamp(1);
  frame.SetRenderTimeMs(2);
  frame.SetRenderQueueTimeMs(3);
  frame.SetFrameKind(1);
  ASSERT_EQ(0, copy.CopyFrom(frame));
  // Copying from an empty frame fails and must leave the earlier copy alone, which the loop below
  // confirms.
  EXPECT_EQ(-1, copy.CopyFrom(empty));
  // From here on the variable called empty holds the picture and frame holds nothing.
  empty.Swap(&frame);
  EXPECT_TRUE(frame.IsZeroSize());
  for (const I420VideoFrame* other : {&copy, &empty}) {
    EXPECT_EQ(Expected([](int p, int x, int y, int, int) { return Pixel(p, x, y); }),
              Extract(*other));
    EXPECT_EQ(1u, other->Timestamp());
    EXPECT_EQ(2, other->RenderTimeMs());
    EXPECT_EQ(3, other->RenderQueueTimeMs());
    EXPECT_EQ(1, other->FrameKind());
  }
}

// Counts references but doesn't delete itself at zero, so it can live on the stack and be read
// after the frame that used it is gone.
class CountedHandle : public NativeHandle {
 public:
  int32_t AddRef() override { return ++references; }
  int32_t Release() override { return --references; }
  int references = 0;
};

TEST(Pictures, TextureFrameHasNoPixels) {
  CountedHandle handle;
  {
    // The frame takes a reference when it is built and gives it back when the inner block ends;
    // the count is therefore read once more behind that block.
    TextureVideoFrame texture(&handle, 640, 480, 5, 6);
    EXPECT_EQ(1, handle.references);
    EXPECT_EQ(&handle, texture.NativeHandle());
    EXPECT_EQ(640, texture.Width());
    EXPECT_EQ(480, texture.Height());
    EXPECT_EQ(5u, texture.Timestamp());
    EXPECT_EQ(0, texture.SetWidth(0));
    EXPECT_TRUE(texture.IsZeroSize());
    EXPECT_EQ(-1, texture.AllocateEmpty(2, 2, 2, 1, 1));

    I420VideoFrame frame;
    MakeOdd(&frame);
    // The refused copy must not touch the target, which keeps its width of 5.
    EXPECT_EQ(-1, frame.CopyFrom(texture));
    EXPECT_EQ(kOddWidth, frame.Width());
    Scaler scaler;
    ASSERT_EQ(0, scaler.Set(2, 2, 4, 4, kVideoI420, kVideoI420, kScaleBox));
    EXPECT_EQ(-1, scaler.Scale(texture, &frame));
  }
  EXPECT_EQ(0, handle.references);
}

TEST(Pictures, ScalerErrors) {
  Scaler scaler;
  I420VideoFrame source, destination;
  // An empty source is reported as -1 even though the scaler isn't set up yet. Once the source has
  // a picture, the missing setup shows as -2.
  EXPECT_EQ(-1, scaler.Scale(source, &destination));
  MakeOdd(&source);
  EXPECT_EQ(-2, scaler.Scale(source, &destination));
  EXPECT_EQ(-1, scaler.Set(5, 3, 5, 3, kVideoI420, kVideoIYUV, kScaleBox));
  EXPECT_EQ(-1, scaler.Set(5, 3, 5, 3, kVideoRGB24, kVideoRGB24, kScaleBox));
  EXPECT_EQ(-1, scaler.Set(5, 3, 0, 3, kVideoI420, kVideoI420, kScaleBox));
  // None of the refused calls to Set may leave the scaler half configured, so the answer is still
  // -2.
  EXPECT_EQ(-2, scaler.Scale(source, &destination));
  // Equal formats are accepted here, but the configured width of 6 exceeds the 5 columns of the
  // source.
  ASSERT_EQ(0, scaler.Set(6, 3, 4, 4, kVideoYV12, kVideoYV12, kScaleBox));
  EXPECT_EQ(-1, scaler.Scale(source, &destination));  // smaller than configured
  EXPECT_EQ(-1, scaler.Scale(source, nullptr));
}

TEST(PixelFormats, Sizes) {
  // I420 and NV12 take 15 + 2 * 6 = 27 bytes, RGB24 takes 3 and ARGB 4 bytes a pixel. YUY2 counts
  // 2 bytes a pixel without rounding the odd width up.
  const struct {
    VideoType type;
    int size;  // of 5 x 3 pixels
  } cases[] = {{kVideoUnknown, -1}, {kVideoI420, 27},
               {kVideoRGB24, 45},   {kVideoABGR, -1},
               {kVideoARGB, 60},    {kVideoYUY2, 30},
               {kVideoMJPEG, -1},   {kVideoNV12, 27},
               {kVideoRGBA, -1},    {static_cast<VideoType>(17), -1}};
  for (const auto& c : cases) EXPECT_EQ(c.size, VideoFrameBufferSize(c.type, 5, 3)) << c.type;
  EXPECT_EQ(-1, VideoFrameBufferSize(kVideoARGB, 65536, 65536));
  // The characters I, 4, 2 and 0 with the first in the lowest byte: 0x49, 0x34, 0x32, 0x30.
  EXPECT_EQ(0x30323449u, VideoTypeToFourcc(kVideoI420));
  EXPECT_EQ(0xFFFFFFFFu, VideoTypeToFourcc(static_cast<VideoType>(17)));
  EXPECT_EQ(kVideoNV21, RawVideoTypeToVideoType(kRawNV21));
  EXPECT_EQ(kVideoUnknown, RawVideoTypeToVideoType(static_cast<RawVideoType>(14)));
}

TEST(PixelFormats, CropsRotatesAndTurnsOver) {
  // 4 x 4 pixels, the value tells the place.
  Bytes source(24, 128);
  for (int i = 0; i < 16; ++i) source[i] = static_cast<uint8_t>(i);
  // The size of the target decides how much is taken. A crop at (2, 2) starts with 2 * 4 + 2 = 10.
  // A quarter turn into 2 x 4 reads the upper 4 x 2 pixels, and their lower left pixel 4 comes
  // first. A negative height means that the rows are stored from the bottom up.
  const struct {
    const char* what;
    int crop_x, crop_y, height, rotation;
    int out_width, out_height;
    Bytes luma;
  } cases[] = {
      {"crop", 2, 2, 4, 0, 2, 2, {10, 11, 14, 15}},
      {"from the bottom",
       0,
       0,
       -4,
       0,
       4,
       4,
       {12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3}},
      {"to the right", 0, 0, 4, 90, 2, 4, {4, 0, 5, 1, 6, 2, 7, 3}},
      {"a half turn", 0, 0, 4, 180, 4, 2, {7, 6, 5, 4, 3, 2, 1, 0}},
  };
  for (const auto& c : cases) {
    I420VideoFrame frame;
    ASSERT_EQ(0, frame.AllocateEmpty(c.out_width, c.out_height, c.out_width, c.out_width / 2,
                                     c.out_width / 2));
    EXPECT_EQ(0, ConvertToI420Frame(kVideoI420, source.data(), c.crop_x, c.crop_y, 4, c.height, 24,
                                    c.rotation, &frame))
        << c.what;
    const uint8_t* luma = frame.Buffer(kYPlane);
    // The luma can be read in one piece because the stride was allocated equal to the width.
    EXPECT_EQ(c.luma, Bytes(luma, luma + c.luma.size())) << c.what;
  }
}

TEST(PixelFormats, RefusesPicturesThatEndTooEarly) {
  const struct {
    VideoType type;
    // A packed row holds whole pairs of pixels, so YUY2 with 5 columns needs 6 * 2 * 3 = 36 bytes
    // here, more than the 30 that VideoFrameBufferSize gives.
    int width, height, crop, bytes;  // bytes that suffice
  } cases[] = {{kVideoI420, 5, 3, 0, 27}, {kVideoNV21, 5, -3, 0, 27}, {kVideoARGB, 5, 3, 0, 60},
               {kVideoRGBA, 5, 3, 0, 60}, {kVideoYUY2, 5, 3, 0, 36},  {kVideoUYVY, 6, 3, 1, 36}};
  for (const auto& c : cases) {
    I420VideoFrame frame;
    ASSERT_EQ(0, frame.AllocateEmpty(5, 3, 5, 3, 3));
    const Bytes source(c.bytes, 100);
    const auto convert = [&](int crop_y, int bytes) {
      return ConvertToI420Frame(c.type, source.data(), c.crop, crop_y, c.width, c.height, bytes, 0,
                                &frame);
    };
    EXPECT_EQ(0, convert(0, c.bytes)) << c.type;
    EXPECT_EQ(-1, convert(0, c.bytes - 1)) << c.type;
    // Three rows from row 1 on would need a fourth one.
    EXPECT_EQ(-1, convert(1, c.bytes)) << c.type << ": crop leaves the picture";
  }
  I420VideoFrame frame;
  ASSERT_EQ(0, frame.AllocateEmpty(4, 4, 4, 2, 2));
  const Bytes junk(100, 0xFF);
  EXPECT_NE(0, ConvertToI420Frame(kVideoMJPEG, junk.data(), 0, 0, 4, 4, 100, 0, &frame));
  // INT32_MIN has no positive counterpart in an int, so the height can't simply be negated.
  EXPECT_EQ(
      -1, ConvertToI420Frame(kVideoARGB, junk.data(), 0, 0, INT32_MAX, INT32_MIN, 100, 0, &frame));
}

// 32 x 32 pixels in four quarters: 40 and 90 above, 140 and 190 below.
Bytes MakeJpeg() {
  jpeg_compress_struct jpeg = {};
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  // With a null pointer and size 0, jpeg_mem_dest allocates the buffer itself and the caller has
  // to free it. jpeg_destroy_compress doesn't.
  unsigned char* memory = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&jpeg, &memory, &size);
  jpeg.image_width = jpeg.image_height = 32;
  jpeg.input_components = 3;
  jpeg.in_color_space = JCS_RGB;
  // Has to follow the choice of in_color_space, on which the defaults depend.
  jpeg_set_defaults(&jpeg);
  jpeg_start_compress(&jpeg, TRUE);
  for (int y = 0; y < 32; ++y) {
    Bytes row(3 * 32, y < 16 ? 40 : 140);
    // The right half is 50 brighter. The edges at 16 fall on the borders of the 8 x 8 blocks, so
    // each block is flat and compression hardly changes it.
    for (int i = 3 * 16; i < 3 * 32; ++i) row[i] += 50;
    JSAMPROW rows[] = {row.data()};
    jpeg_write_scanlines(&jpeg, rows, 1);
  }
  // Writes out what is still buffered and sets the final pointer and size, so the bytes may only
  // be copied afterwards.
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  const Bytes bytes(memory, memory + size);
  std::free(memory);
  return bytes;
}

TEST(PixelFormats, CropsAndTurnsOverJpeg) {
  const Bytes jpeg = MakeJpeg();
  const struct {
    const char* what;
    // The first and last values are the upper left and lower right corners of the result. A turn
    // to the right brings the lower left 140 to the front and the upper right 90 to the end. The
    // crop counts in the stored picture: taken after turning over, it would yield 90 instead of
    // 190.
    int crop, height, rotation, size, first, last;
  } cases[] = {{"whole", 0, 32, 0, 32, 40, 190},
               {"to the right", 0, 32, 90, 32, 140, 90},
               {"from the bottom", 0, -32, 0, 32, 140, 90},
               {"last quarter", 16, 32, 0, 16, 190, 190},
               {"last quarter, turned over", 16, -32, 0, 16, 190, 190}};
  for (const auto& c : cases) {
    I420VideoFrame frame;
    ASSERT_EQ(0, frame.AllocateEmpty(c.size, c.size, c.size, c.size / 2, c.size / 2));
    EXPECT_EQ(0, ConvertToI420Frame(kVideoMJPEG, jpeg.data(), c.crop, c.crop, 32, c.height,
                                    static_cast<int>(jpeg.size()), c.rotation, &frame))
        << c.what;
    EXPECT_NEAR(c.first, frame.Buffer(kYPlane)[0], 2) << c.what;
    EXPECT_NEAR(c.last, frame.Buffer(kYPlane)[c.size * c.size - 1], 2) << c.what;
  }
}

TEST(PixelFormats, GoesToArgbAndBack) {
  I420VideoFrame frame, back;
  ASSERT_EQ(0, frame.AllocateEmpty(6, 4, 8, 4, 4));
  for (PlaneType plane : kPlanes) {
    std::fill_n(frame.Buffer(plane), frame.AllocatedSize(plane), 90 + 30 * plane);
  }
  Bytes argb(6 * 4 * 4);
  ASSERT_EQ(0, ConvertFromI420Frame(frame, kVideoARGB, 0, argb.data()));
  ASSERT_EQ(0, back.AllocateEmpty(6, 4, 6, 3, 3));
  ASSERT_EQ(0, ConvertToI420Frame(kVideoARGB, argb.data(), 0, 0, 6, 4, 96, 0, &back));
  // Extract drops the different paddings, so the two frames can be compared byte by byte. The
  // tolerance of 2 covers the rounding both ways.
  const Bytes before = Extract(frame), after = Extract(back);
  for (size_t i = 0; i < before.size(); ++i) ASSERT_NEAR(before[i], after[i], 2) << i;

  // Packed pairs of an odd width end with half a pair.
  I420VideoFrame odd;
  ASSERT_EQ(0, odd.AllocateEmpty(3, 2, 3, 2, 2));
  for (PlaneType plane : kPlanes) std::fill_n(odd.Buffer(plane), odd.AllocatedSize(plane), plane);
  // Two extra bytes of 9 stand guard behind the picture. Each row of three pixels ends after Y and
  // U of its second pair, which makes 6 bytes and not 8.
  Bytes packed(VideoFrameBufferSize(kVideoYUY2, 3, 2) + 2, 9);
  ASSERT_EQ(0, ConvertFromI420Frame(odd, kVideoYUY2, 0, packed.data()));
  EXPECT_EQ((Bytes{0, 1, 0, 2, 0, 1, 0, 1, 0, 2, 0, 1, 9, 9}), packed);

  const Bytes rgb = {1, 2, 3, 4, 5, 6};
  Bytes wide(8);
  ASSERT_EQ(0, ConvertRgb24ToArgb(rgb.data(), wide.data(), 2, 1, 0));
  EXPECT_EQ((Bytes{1, 2, 3, 255, 4, 5, 6, 255}), wide);
}

}  // namespace
}  // namespace OrvanRTC
