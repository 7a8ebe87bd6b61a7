// Streams that need no encoder: frames made by hand, and noise, which is a valid partition whatever
// its bytes are and so meets every rule of the format.
#ifndef TESTS_VP8_VP8_STREAMS_H_
#define TESTS_VP8_VP8_STREAMS_H_

#include <cstdint>
#include <string_view>
#include <vector>

#include "vp8/common/vid_codec.h"
#include "vp8/decoder/vp8_decoder.h"
#include "vp8/decoder/vp8_dx.h"

namespace OrvanRTC {

using Vp8Frame = std::vector<uint8_t>;

// Takes two digits a byte, the high one first: "b0" gives 11 << 4 | 0 = 0xb0. Letters must be
// lower case, and an odd digit at the end is dropped.
inline Vp8Frame FromHex(std::string_view hex) {
  const auto digit = [](char c) { return c <= '9' ? c - '0' : c - 'a' + 10; };
  Vp8Frame bytes;
  for (size_t i = 0; i + 1 < hex.size(); i += 2) {
    bytes.push_back(static_cast<uint8_t>(digit(hex[i]) << 4 | digit(hex[i + 1])));
  }
  return bytes;
}

struct NoiseFormat {
  int version;
  int width, height;
  int partitions;  // the first partition's noise must say the same
  int partition_size;
  // Must fit into the 19 bits of the frame tag, so at most 524287.
  int first_partition_size = 400;
};

// The same format, kind and seed give the same bytes each time, which the stored digests rely on.
// Changing the generator or the order in which its bytes are used makes them all wrong.
inline Vp8Frame NoiseFrame(const NoiseFormat& format, bool key_frame, uint32_t seed) {
  const auto noise = [&seed] {
    // Wraps at 32 bits. The top byte is used because the low bits of such a generator repeat after
    // short periods.
    seed = seed * 1664525 + 1013904223;
    return static_cast<uint8_t>(seed >> 24);
  };
  Vp8Frame frame;
  // Low byte first, as the format wants it: 0x2a019d becomes 9d 01 2a, the start code.
  const auto write = [&frame](uint32_t value, int bytes) {
    for (; bytes > 0; --bytes, value >>= 8) frame.push_back(static_cast<uint8_t>(value));
  };
  // Bit 0 is clear for a key frame, bits 1 to 3 hold the version, bit 4 says that the frame is
  // shown, and the size of the first partition starts at bit 5. A key frame of version 0 with 400
  // bytes gives 16 + 12800 = 0x3210, written as 10 32 00.
  write((key_frame ? 0 : 1) | format.version << 1 | 1 << 4 | format.first_partition_size << 5, 3);
  if (key_frame) {
    write(0x2a019d, 3);
    write(format.width, 2);
    write(format.height, 2);
  }
  for (int i = 0; i < format.first_partition_size; ++i) frame.push_back(noise());
  // The last partition has no size of its own, as it reaches to the end of the frame: 4 partitions
  // have 3 sizes.
  for (int i = 1; i < format.partitions; ++i) write(format.partition_size, 3);
  for (int i = 0; i < format.partitions * format.partition_size; ++i) frame.push_back(noise());
  return frame;
}

struct NoiseStream {
  NoiseFormat format;
  struct Frame {
    uint32_t seed;
    uint32_t digest;  // of the decoded picture, in the size rounded up to 16
    // Needed for key frames later in a stream; Bytes makes the first frame one in any case.
    bool key_frame = false;
  };
  std::vector<Frame> frames;  // the first is a key frame
  uint32_t output_digest;     // of the last picture that is handed out

  std::vector<Vp8Frame> Bytes() const {
    std::vector<Vp8Frame> all;
    for (const Frame& frame : frames) {
      all.push_back(NoiseFrame(format, all.empty() || frame.key_frame, frame.seed));
    }
    return all;
  }
};

inline const std::vector<NoiseStream>& NoiseStreams() {
  // Built on the first call and kept to the end of the program, so references to a stream stay
  // valid. The four streams cover versions 0 to 3 and 1, 2, 4 and 8 partitions; 75x50 and 45x35
  // also have edges that are no multiple of 16.
  static const std::vector<NoiseStream> streams = {
      {{0, 75, 50, 1, 4000},
       {{6324, 2256288514},
        {3097, 1442045077},
        {1002, 3795674941},
        {3841, 3879382880},
        {3476, 3611061378},
        {203, 2430567113},
        {2871, 738497208},
        {50, 124837352}},
       3338524464},
      {{1, 64, 48, 4, 1000},
       {{2517, 4008296532}, {918, 2709701486}, {1274, 2354700004}},
       2597721616},
      {{2, 64, 48, 8, 1000},
       {{1255, 1160972102}, {1326, 2366386541}, {1190, 2563013043}},
       3739403155},
      {{3, 45, 35, 2, 3000},
       {{82287, 3792974111},
        {63725, 1016481573},
        {71712, 2048707296},
        {32079, 2535854000},
        {74592, 2108873271, true},
        {26940, 1243262001},
        {48600, 2709144967},
        {34938, 4083051296}},
       4124822385},
  };
  return streams;
}

struct HandMadeFrame {
  const char* hex;
  vid_codec_err_t result;
  // What the decoder must report after this frame, even when the frame is refused.
  int frame_id, last_ref_frame_id;
  int y, u, v;       // the whole picture; -1 when there is none
  int right_y = -1;  // of its right half, when that differs
};

// One picture of 32x16 for the standard mode.
constexpr const char* kStandardFrame = "5001009d012a200010000000fe00002447ae0000cd0000";

// Each has one colour. They follow each other in the frame-id mode.
inline const std::vector<HandMadeFrame>& HandMadeFrames() {
  // Tests pick frames by their index, and each frame relies on the state left by those before it,
  // so new ones belong at the end. Frame 1004 names 1002, which is never sent, and is lost; 1005
  // goes around it by building on 1003.
  static const std::vector<HandMadeFrame> frames = {
      {"b001009d012a1000100000000fa0000fe00002446d0000cd0000", VID_CODEC_OK, 1000, 0, 133, 128,
       128},
      {"11030000003e90000001080428510642083f8100048980164000009ac3c80000", VID_CODEC_OK, 1001, 1000,
       133, 145, 128},
      {"31020000003eb02020003f810004898042800000000000", VID_CODEC_OK, 1003, 1000, 133, 128, 128},
      {"31020000003ec01030003f810004898042800000000000", VID_CODEC_LOST_REFERENCE, 1004, 1002, -1,
       -1, -1},
      {"ffff", VID_CODEC_CORRUPT_FRAME, 1004, 1002, -1, -1, -1},
      {"31020000003ed01040003f81000489801640000093d2cc0000", VID_CODEC_OK, 1005, 1003, 133, 128,
       112},
      {"3102009d012a2000100000003ee00050003f810004898016b80000fb400000", VID_CODEC_OK, 1006, 1005,
       10, 0, 0, 0},
      {"31020000003ef00060003f810004898042a80000fb400000", VID_CODEC_OK, 1007, 1006, 10, 0, 0},
  };
  return frames;
}

class DigestOfSamples {
 public:
  void Add(const uint8_t* plane, int stride, int width, int height) {
    for (int row = 0; row < height; ++row) {
      // Depends on the order of the samples: 1, 2 gives 33 and 2, 1 gives 63. It wraps at 32 bits,
      // and padding between rows does not enter.
      for (int x = 0; x < width; ++x) value_ = value_ * 31 + plane[row * stride + x];
    }
  }
  uint32_t Value() const { return value_; }

 private:
  uint32_t value_ = 0;
};

inline uint32_t DigestOf(const yv12_buffer_config& frame) {
  DigestOfSamples digest;
  digest.Add(frame.y_buffer, frame.y_stride, frame.y_width, frame.y_height);
  digest.Add(frame.u_buffer, frame.uv_stride, frame.uv_width, frame.uv_height);
  digest.Add(frame.v_buffer, frame.uv_stride, frame.uv_width, frame.uv_height);
  return digest.Value();
}

// Of the visible part.
inline uint32_t DigestOf(const vid_image_t& image) {
  DigestOfSamples digest;
  const int width = static_cast<int>(image.d_w), height = static_cast<int>(image.d_h);
  digest.Add(image.planes[0], image.stride[0], width, height);
  // Chroma sizes are rounded up, so 75x50 has 38x25 samples.
  digest.Add(image.planes[1], image.stride[1], (width + 1) / 2, (height + 1) / 2);
  digest.Add(image.planes[2], image.stride[2], (width + 1) / 2, (height + 1) / 2);
  return digest.Value();
}

class TestDecoder {
 public:
  explicit TestDecoder(uint32_t flags = VID_CODEC_STANDARD_MODE, uint32_t threads = 1) {
    const vid_codec_dec_cfg_t config = {threads, 0, 0};
    vid_codec_dec_init(&context, vid_codec_vp8_dx(), &config, flags);
  }
  ~TestDecoder() { vid_codec_destroy(&context); }

  vid_codec_err_t Decode(const Vp8Frame& frame) {
    return vid_codec_decode(&context, frame.data(), frame.size(), nullptr, 0);
  }
  // Starts a new iterator each time, but a picture is handed out once a frame, so a second call
  // after the same Decode returns null.
  const vid_image_t* Output() {
    vid_codec_iter_t iterator = nullptr;
    return vid_codec_get_frame(&context, &iterator);
  }
  vp8_common& Common() { return vp8_decoder_of(&context)->common; }
  // The decoder's own buffer, in whole macroblocks. It can be read repeatedly, unlike Output, but
  // belongs to the decoder and may change with the next frame.
  const yv12_buffer_config* Shown() { return Common().frame_to_show; }

  vid_codec_ctx_t context;
};

}  // namespace OrvanRTC

#endif  // TESTS_VP8_VP8_STREAMS_H_
