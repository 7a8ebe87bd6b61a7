// Whole streams through the decoder.
#include "vp8/decoder/vp8_decoder.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "tests/vp8/vp8_streams.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// Kernels of some feature word for the life of the object.
class WithCaps {
 public:
  // The choice of kernels is not kept in this object, as vp8_rtcd_setup is given nothing but the
  // word, so it also reaches decoders made elsewhere while the object lives. The call with caps
  // comes last so that its choice is the one that stands.
  explicit WithCaps(uint32_t caps) {
    vp8_rtcd();
    vp8_rtcd_setup(caps);
  }
  // Goes back to what the processor offers, so that the tests that follow do not run on with a
  // reduced set.
  ~WithCaps() { vp8_rtcd_setup(vp8_detect_simd_caps()); }
};

// Decodes a stream in order with one decoder and compares each picture with its stored digest. A
// wrong picture ends the function, because later frames build on it and would differ too; the
// caller then goes on with its next stream.
void ExpectStream(const NoiseStream& stream, uint32_t threads = 1) {
  SCOPED_TRACE("version " + std::to_string(stream.format.version));
  TestDecoder decoder(VID_CODEC_STANDARD_MODE, threads);
  const std::vector<Vp8Frame> frames = stream.Bytes();
  // Overwritten by each frame, so the comparison after the loop is about the last picture. It
  // covers the visible size, while the digests in the loop cover whole macroblocks.
  uint32_t output_digest = 0;
  for (size_t i = 0; i < frames.size(); ++i) {
    ASSERT_EQ(VID_CODEC_OK, decoder.Decode(frames[i])) << "frame " << i;
    ASSERT_EQ(stream.frames[i].digest, DigestOf(*decoder.Shown())) << "frame " << i;
    const vid_image_t* const output = decoder.Output();
    ASSERT_NE(nullptr, output);
    output_digest = DigestOf(*output);
  }
  EXPECT_EQ(stream.output_digest, output_digest);
}

TEST(Vp8DecoderTest, NoiseIsTheSamePictureOnEveryProcessor) {
  for (const uint32_t caps : {0x0u, 0x1u, 0x04u, 0x14u, 0x3cu, vp8_detect_simd_caps()}) {
    SCOPED_TRACE("features " + std::to_string(caps));
    // Masking with the detected features keeps kernels out that the processor cannot run. Where
    // 0x0c is detected, for example, 0x3c becomes 0x0c and 0x14 becomes 0x04, so some rounds may
    // repeat the same kernels.
    const WithCaps kernels(caps & vp8_detect_simd_caps());
    for (const NoiseStream& stream : NoiseStreams()) ExpectStream(stream);
  }
}

TEST(Vp8DecoderTest, RowThreadsMakeTheSamePicture) {
  for (int round = 0; round < 20; ++round) {
    // Rounds alternate between 3 and 4 threads. The digests are those of the single thread, and
    // the repetition gives different timings between rows a chance to show.
    for (const NoiseStream& stream : NoiseStreams()) ExpectStream(stream, 3 + round % 2);
  }
}

// Steps by stride but compares width samples a row, so padding may hold anything. The comparison
// is between ints: a value of -1 matches no sample, and an area without rows counts as flat.
bool IsFlat(const uint8_t* plane, int stride, int width, int height, int value) {
  for (int row = 0; row < height; ++row) {
    if (std::any_of(plane + row * stride, plane + row * stride + width,
                    [value](uint8_t sample) { return sample != value; })) {
      return false;
    }
  }
  return true;
}

TEST(Vp8DecoderTest, FramesNameWhatTheyBuildOn) {
  TestDecoder standard;
  ASSERT_EQ(VID_CODEC_OK, standard.Decode(FromHex(kStandardFrame)));
  ASSERT_EQ(32, standard.Shown()->y_width);
  EXPECT_TRUE(IsFlat(standard.Shown()->y_buffer, standard.Shown()->y_stride, 32, 16, 133));

  TestDecoder decoder(VID_CODEC_FRAME_ID_MODE);
  // An inter frame before any key frame has nothing to build on. The refusal must leave the
  // decoder fit to start with the key frame that comes next.
  EXPECT_EQ(VID_CODEC_NO_INSTANCE, decoder.Decode(FromHex(HandMadeFrames()[1].hex)));
  for (const HandMadeFrame& frame : HandMadeFrames()) {
    SCOPED_TRACE(frame.hex);
    ASSERT_EQ(frame.result, decoder.Decode(FromHex(frame.hex)));
    // Both ids are compared after refused frames as well: the two bytes ffff carry no ids, so
    // those of the frame before, 1004 and 1002, must still stand.
    EXPECT_EQ(frame.frame_id, decoder.context.extra.frame_id);
    EXPECT_EQ(frame.last_ref_frame_id, decoder.Common().last_ref_frame_id);
    // A refused frame must hand out nothing, not even the picture before it again.
    ASSERT_EQ(frame.y >= 0, decoder.Output() != nullptr);
    if (frame.y < 0) continue;
    const yv12_buffer_config& shown = *decoder.Shown();
    // Half the luma width is also the whole chroma width, so the same number serves for the two
    // halves of Y and for full rows of U and V. With 32 samples it is 16, with 16 it is 8.
    const int half = shown.y_width / 2;
    EXPECT_TRUE(IsFlat(shown.y_buffer, shown.y_stride, half, 16, frame.y));
    EXPECT_TRUE(IsFlat(shown.y_buffer + half, shown.y_stride, half, 16,
                       frame.right_y >= 0 ? frame.right_y : frame.y));
    EXPECT_TRUE(IsFlat(shown.u_buffer, shown.uv_stride, half, 8, frame.u));
    EXPECT_TRUE(IsFlat(shown.v_buffer, shown.uv_stride, half, 8, frame.v));
  }
}

TEST(Vp8DecoderTest, TheInterfaceChecksWhatItIsGiven) {
  const vid_codec_iface_t* const vp8 = vid_codec_vp8_dx();
  vid_codec_ctx_t context;
  int answer = 0;
  // The last argument is the interface version the caller was built for. The other calls leave it
  // to its default, and 6 must be refused before anything is set up.
  EXPECT_EQ(VID_CODEC_ABI_MISMATCH, vid_codec_dec_init(&context, vp8, nullptr, 0, 6));
  EXPECT_EQ(VID_CODEC_ABI_MISMATCH, context.err);
  EXPECT_EQ(VID_CODEC_INVALID_PARAM, vid_codec_dec_init(&context, nullptr, nullptr, 0));
  EXPECT_EQ(VID_CODEC_INCAPABLE,
            vid_codec_dec_init(&context, vp8, nullptr, VID_CODEC_USE_ERROR_CONCEALMENT));
  // After a failed init the context has no decoder behind it, and both calls must answer with an
  // error.
  EXPECT_EQ(VID_CODEC_ERROR, vid_codec_decode(&context, nullptr, 0, nullptr, 0));
  EXPECT_EQ(VID_CODEC_ERROR, vid_codec_destroy(&context));

  ASSERT_EQ(VID_CODEC_OK, vid_codec_dec_init(&context, vp8, nullptr, VID_CODEC_STANDARD_MODE));
  // No data and no size together are a valid call, which ends the input. A pointer with size 0, as
  // in the next call, is a mistake of the caller.
  EXPECT_EQ(VID_CODEC_OK, vid_codec_decode(&context, nullptr, 0, nullptr, 0));
  EXPECT_EQ(VID_CODEC_INVALID_PARAM,
            vid_codec_decode(&context, reinterpret_cast<const uint8_t*>(""), 0, nullptr, 0));
  EXPECT_EQ(VID_CODEC_INCAPABLE, vid_codec_encode(&context, nullptr, 0, 1, 0, 1));
  EXPECT_EQ(VID_CODEC_INCAPABLE, vid_codec_control(&context, 5, 1));
  EXPECT_EQ(VID_CODEC_ERROR, vid_codec_control(&context, 99, 1));
  // There is no decoded frame yet to report on. The same control succeeds below, after the key
  // frame.
  EXPECT_EQ(VID_CODEC_INVALID_PARAM,
            vid_codec_control(&context, VP8D_GET_LAST_REF_UPDATES, &answer));
  // The second frame of the stream is an inter frame, which the standard mode answers differently
  // from the frame-id mode when no key frame came before.
  const Vp8Frame inter = NoiseStreams()[0].Bytes()[1];
  EXPECT_EQ(VID_CODEC_UNSUP_BITSTREAM,
            vid_codec_decode(&context, inter.data(), inter.size(), nullptr, 0));
  const Vp8Frame key = FromHex(kStandardFrame);
  // The address of answer serves as the caller's private pointer, which has to come back unchanged
  // with the picture.
  ASSERT_EQ(VID_CODEC_OK, vid_codec_decode(&context, key.data(), key.size(), &answer, 0));
  EXPECT_EQ(VID_CODEC_OK, vid_codec_control(&context, VP8D_GET_LAST_REF_UPDATES, &answer));
  // One bit for each reference, 1 | 2 | 4: a key frame replaces all three.
  EXPECT_EQ(7, answer);
  EXPECT_EQ(VID_CODEC_OK, vid_codec_control(&context, VP8D_GET_FRAME_CORRUPTED, &answer));
  EXPECT_EQ(0, answer);
  vid_codec_iter_t iterator = nullptr;
  const vid_image_t* const image = vid_codec_get_frame(&context, &iterator);
  ASSERT_NE(nullptr, image);
  EXPECT_EQ(&answer, image->user_priv);
  // The iterator has moved past the single picture of this frame.
  EXPECT_EQ(nullptr, vid_codec_get_frame(&context, &iterator));
  iterator = nullptr;
  EXPECT_EQ(nullptr, vid_codec_get_frame(&context, &iterator));  // once a frame
  EXPECT_EQ(VID_CODEC_OK, vid_codec_destroy(&context));
}

// A refused frame, fifty times, leaves the stream as it was.
TEST(Vp8DecoderTest, BadFramesChangeNothing) {
  const NoiseStream& stream = NoiseStreams()[0];
  const std::vector<Vp8Frame> frames = stream.Bytes();
  // Overwrites bytes in a copy of the key frame. Its header has 3 bytes of frame tag, the start
  // code at 3, the width at 6 and the height at 8, both with the low byte first, so a0 0f is
  // 0x0fa0 = 4000. The position and the bytes must lie within the frame.
  const auto with = [&](size_t position, std::initializer_list<uint8_t> bytes) {
    Vp8Frame frame = frames[0];
    std::copy(bytes.begin(), bytes.end(), frame.begin() + position);
    return frame;
  };
  // With enough bytes for all modes.
  NoiseFormat largest = stream.format;
  largest.width = largest.height = 6400;
  // The size field of the tag has 19 bits, up to 524287, so 400000 still fits. The picture has 400
  // x 400 = 160000 macroblocks.
  largest.first_partition_size = 400000;
  const struct {
    const char* name;
    Vp8Frame frame;
    vid_codec_err_t result;
    // Null where the message is not compared.
    const char* text;
  } cases[] = {
      {"start code", with(3, {0x9d, 0x01, 0x2b, 64}), VID_CODEC_UNSUP_BITSTREAM, nullptr},
      {"no width", with(6, {0, 0}), VID_CODEC_CORRUPT_FRAME, "Invalid frame width"},
      {"no height", with(8, {0, 0}), VID_CODEC_CORRUPT_FRAME, "Invalid frame height"},
      {"600 MB", NoiseFrame(largest, true, 1), VID_CODEC_MEM_ERROR,
       "Failed to allocate frame buffers"},
      {"a few bytes for 4000x4000", with(6, {0xa0, 0x0f, 0xa0, 0x0f}), VID_CODEC_CORRUPT_FRAME,
       "Truncated packet"},
  };
  TestDecoder decoder;
  for (const auto& c : cases) {  // also before there is a stream
    EXPECT_NE(VID_CODEC_OK, decoder.Decode(c.frame)) << c.name;
  }
  // Refusals come between the good frames, so a reference or probability they changed would show
  // in the digest of a later frame. Eight frames, five cases and fifty tries make 2000 refusals.
  for (size_t i = 0; i < frames.size(); ++i) {
    ASSERT_EQ(VID_CODEC_OK, decoder.Decode(frames[i]));
    ASSERT_EQ(stream.frames[i].digest, DigestOf(*decoder.Shown()));
    for (const auto& c : cases) {
      SCOPED_TRACE(c.name);
      for (int n = 0; n < 50; ++n) ASSERT_EQ(c.result, decoder.Decode(c.frame));
      if (c.text) {
        EXPECT_STREQ(c.text, decoder.context.priv->err_detail);
      }
    }
    vid_codec_stream_info_t info;
    ASSERT_EQ(VID_CODEC_OK, vid_codec_vp8_dx()->dec.get_si(decoder.context.priv, &info));
    // The stream keeps its own size although refused frames named 4000 and 6400. It is the visible
    // size, not the one rounded up to 16.
    EXPECT_EQ(75u, info.w);
    EXPECT_EQ(50u, info.h);
  }
}

TEST(Vp8DecoderTest, TruncatedFramesAreNotReadBeyondTheirEnd) {
  const Vp8Frame key = FromHex(HandMadeFrames()[0].hex);
  const Vp8Frame resized = FromHex(HandMadeFrames()[6].hex);
  TestDecoder decoder(VID_CODEC_FRAME_ID_MODE);
  // Starts the stream, without which an inter frame is refused for another reason than its length.
  ASSERT_EQ(VID_CODEC_OK, decoder.Decode(key));
  for (const Vp8Frame* whole : {&key, &resized}) {
    // A header with a size takes 10 bytes, 3 + 3 + 2 + 2, so each length from 1 to 9 cuts it
    // short.
    for (size_t size = 1; size < 10; ++size) {
      if (whole == &resized && size > 2 && size < 6) continue;  // an inter frame without a size
      // A block of its own shows the address sanitizer every byte behind it.
      EXPECT_EQ(VID_CODEC_CORRUPT_FRAME,
                decoder.Decode(Vp8Frame(whole->data(), whole->data() + size)))
          << size;
      EXPECT_STREQ("Truncated packet", decoder.context.priv->err_detail);
    }
  }
}

// Without memory every frame is answered so, and the stream goes on when there is some again.
TEST(Vp8DecoderTest, MemoryMayBeShortForAWhile) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers need all address space";
#endif
  const NoiseStream& stream = NoiseStreams()[0];
  const std::vector<Vp8Frame> frames = stream.Bytes();
  NoiseFormat large = stream.format;
  large.width = large.height = 4000;
  large.first_partition_size = 24000;
  TestDecoder decoder;
  ASSERT_EQ(VID_CODEC_OK, decoder.Decode(frames[0]));

  rlimit usual;
  getrlimit(RLIMIT_AS, &usual);
  // 300 << 20 is 300 MiB. The hard limit stays as it was, which allows the soft one to be raised
  // again below.
  const rlimit tight = {300 << 20, usual.rlim_max};  // the large pool takes 420 MB
  setrlimit(RLIMIT_AS, &tight);
  // Results are kept and compared after the limit is lifted, because it holds for the whole
  // process and a failing expectation needs memory for its report.
  const vid_codec_err_t refused = decoder.Decode(NoiseFrame(large, true, stream.frames[0].seed));
  const vid_codec_err_t next = decoder.Decode(frames[1]);
  setrlimit(RLIMIT_AS, &usual);
  EXPECT_EQ(VID_CODEC_MEM_ERROR, refused);
  EXPECT_EQ(VID_CODEC_MEM_ERROR, next);
  EXPECT_EQ(nullptr, decoder.Output());
  // Starts at -1 so that the 0 below is known to come from the control.
  int answer = -1;
  EXPECT_EQ(VID_CODEC_OK, vid_codec_control(&decoder.context, VP8D_GET_LAST_REF_USED, &answer));
  EXPECT_EQ(0, answer);

  EXPECT_EQ(VID_CODEC_ERROR, decoder.Decode(frames[1]));  // what it builds on is lost
  // A key frame needs no reference, so the stream can start anew from it.
  ASSERT_EQ(VID_CODEC_OK, decoder.Decode(frames[0]));
  EXPECT_EQ(stream.frames[0].digest, DigestOf(*decoder.Shown()));
}

TEST(Vp8DecoderTest, EncryptedFramesAreReadThroughTheirCallback) {
  const NoiseStream& stream = NoiseStreams()[2];
  // The key byte is the same at every position, so the callback can be given any stretch of the
  // frame and still return plain bytes. Having no capture, the lambda converts to a function
  // pointer, and the key reaches it through the state pointer.
  vp8_decrypt_init decryptor = {[](void* key, const uint8_t* source, uint8_t* dst, int count) {
                                  for (int i = 0; i < count; ++i) {
                                    dst[i] = source[i] ^ *static_cast<uint8_t*>(key);
                                  }
                                },
                                nullptr};
  // Declared before the decoder and so destroyed after it, as the callback reads the key through a
  // pointer.
  uint8_t key = 0x5a;
  decryptor.decrypt_state = &key;
  TestDecoder decoder;
  // Set before the first frame, whose header is encrypted too.
  ASSERT_EQ(VID_CODEC_OK, vid_codec_control(&decoder.context, VP8D_SET_DECRYPTOR, &decryptor));
  const std::vector<Vp8Frame> frames = stream.Bytes();
  for (size_t i = 0; i < frames.size(); ++i) {
    Vp8Frame encrypted = frames[i];
    // XOR undoes itself: 0x10 becomes 0x4a with this key, and 0x4a becomes 0x10 again in the
    // callback.
    for (uint8_t& byte : encrypted) byte ^= key;
    ASSERT_EQ(VID_CODEC_OK, decoder.Decode(encrypted));
    ASSERT_EQ(stream.frames[i].digest, DigestOf(*decoder.Shown()));
  }
}

// A second decoder goes on where the first one is.
TEST(Vp8DecoderTest, ReferencesPassFromDecoderToDecoder) {
  const std::vector<HandMadeFrame>& frames = HandMadeFrames();
  TestDecoder from(VID_CODEC_FRAME_ID_MODE), to(VID_CODEC_FRAME_ID_MODE);
  vid_ref_frame_t reference = {1, {}};
  EXPECT_EQ(VID_CODEC_INVALID_PARAM,
            vid_codec_control(&from.context, VP8_COPY_REFERENCE, &reference));
  // These are frames 1000, 1001 and 1003, so the last reference of this decoder is 1003.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(VID_CODEC_OK, from.Decode(FromHex(frames[i].hex)));
  ASSERT_EQ(VID_CODEC_OK, to.Decode(FromHex(frames[0].hex)));
  const Vp8Frame next = FromHex(frames[5].hex);
  // Frame 1005 builds on 1003, but this decoder has seen nothing after 1000.
  EXPECT_EQ(VID_CODEC_LOST_REFERENCE, to.Decode(next));

  // Rows longer than the picture, and no border around it.
  std::vector<uint8_t> samples(64 * 16 * 3 / 2);
  ASSERT_NE(nullptr, vid_img_wrap(&reference.img, VID_IMG_FMT_I420, 16, 16, 64, samples.data()));
  ASSERT_EQ(VID_CODEC_OK, vid_codec_control(&from.context, VP8_COPY_REFERENCE, &reference));
  EXPECT_EQ(133, samples[15]);
  // The first sample past the picture's 16 is still 0, so the copy wrote neither border nor
  // padding into the caller's rows.
  EXPECT_EQ(0, samples[16]);
  ASSERT_EQ(VID_CODEC_OK, vid_codec_control(&to.context, VP8_SET_REFERENCE, &reference));
  // The frame refused above is accepted now, so the decoder knows the reference as 1003 and not
  // just by its samples.
  ASSERT_EQ(VID_CODEC_OK, to.Decode(next));
  EXPECT_EQ(frames[5].v, to.Shown()->v_buffer[0]);

  reference.frame_type = 3;
  EXPECT_EQ(VID_CODEC_ERROR, vid_codec_control(&to.context, VP8_SET_REFERENCE, &reference));
  reference.frame_type = 1;
  // 14 samples of width no longer match the decoder's 16, and a copy needs equal sizes.
  vid_img_set_rect(&reference.img, 0, 0, 14, 16);
  EXPECT_EQ(VID_CODEC_ERROR, vid_codec_control(&to.context, VP8_COPY_REFERENCE, &reference));
}

// A frame may come in pieces, also with a partition in each.
TEST(Vp8DecoderTest, FragmentsMakeAFrame) {
  const NoiseStream& stream = NoiseStreams()[1];
  const Vp8Frame frame = stream.Bytes()[0];
  // The header takes 10 bytes, the first partition 400, and the sizes of all but the last of the 4
  // partitions 3 each, which makes 419.
  const size_t first_partition_end = 10 + 400 + 3 * 3;
  for (const size_t step : {frame.size(), size_t{1000}, size_t{2000}}) {
    TestDecoder decoder(VID_CODEC_STANDARD_MODE | VID_CODEC_USE_INPUT_FRAGMENTS);
    // The first piece ends at byte 419 and each later one is a step long. With 2000 the pieces are
    // 0 to 419, 419 to 2419 and 2419 to 4419, two partitions in each of the last two; with 1000
    // each partition comes alone.
    for (size_t at = 0, end = first_partition_end; at < frame.size(); at = end, end += step) {
      // The whole frame as a step would reach past the end, so the last piece is cut to what is
      // left.
      end = std::min(end, frame.size());
      ASSERT_EQ(VID_CODEC_OK,
                vid_codec_decode(&decoder.context, frame.data() + at, end - at, nullptr, 0));
    }
    // The empty call says that the frame is complete; until then the pieces stay in place in
    // frame.
    ASSERT_EQ(VID_CODEC_OK, vid_codec_decode(&decoder.context, nullptr, 0, nullptr, 0));
    EXPECT_EQ(stream.frames[0].digest, DigestOf(*decoder.Shown()));
  }
}

}  // namespace
}  // namespace OrvanRTC
