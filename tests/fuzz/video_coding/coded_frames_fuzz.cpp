// Damaged and invented frames for the video decoders. The stream that goes on behind them has to
// show its pictures again.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "common/byte_order.h"
#include "modules/vbfec/encoder/fec_rtp_encoder.h"
#include "modules/video_coding/codecs/avcodec/decoder/av_decoder.h"
#include "tests/chat_engine/video/video_loop.h"
#include "tests/fuzz/fuzz_setting.h"
#include "tests/modules/video_coding/codecs/avcodec/handmade_units.h"
#include "tests/modules/video_coding/codecs/viewer.h"
#include "tools/h264_judge/trial.h"
#include "vp8/encoder/vp8_cx.h"

namespace OrvanRTC {
namespace {

using Bytes = std::vector<uint8_t>;

// ru_maxrss is a high-water mark that never falls, in kilobytes on Linux. Memory used by tests
// that ran earlier in the same process therefore counts against this limit of about 2.4 GiB too.
constexpr int64_t kMostMemoryKb = 2500000;

int64_t UsedMemoryKb() {
  rusage usage = {};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

// Takes its own copy, so the caller's good frame stays as it is. The bytes must not be empty,
// because their size is the divisor of every random position. Cutting short, overwriting the tail
// and rotating get one call in eight each; the other five in eight flip bits.
Bytes Damaged(Bytes bytes, std::mt19937& random) {
  const auto any_byte = [&] { return static_cast<uint8_t>(random()); };
  switch (random() % 8) {
    case 0:  // cut short
      // The remainder can be 0, so the result may be empty.
      bytes.resize(random() % bytes.size());
      break;
    case 1:  // a good start
      for (size_t i = random() % bytes.size(); i < bytes.size(); ++i) bytes[i] = any_byte();
      break;
    case 2:  // a piece moved to another place
      std::rotate(bytes.begin(), bytes.begin() + random() % bytes.size(), bytes.end());
      break;
    default:  // mostly in the headers
      for (uint32_t n = 1 + random() % 4; n > 0; --n) {
        // Two flips in three fall within the first 60 bytes, the rest anywhere in the frame. Two
        // flips may hit the same bit and undo each other.
        const size_t range = random() % 3 ? std::min<size_t>(bytes.size(), 60) : bytes.size();
        bytes[random() % range] ^= static_cast<uint8_t>(1 << random() % 8);
      }
  }
  return bytes;
}

// The encoder's own units come first, from two usages of 40 pictures each. One decoder then gets
// them in random order, a quarter of them unharmed, so that damaged units also meet state that
// good ones have built up.
TEST(CodedFramesFuzz, H264DecoderSurvivesDamagedUnits) {
  std::vector<Bytes> units;
  H264Trial trial;
  trial.width = 176;
  trial.height = 96;
  trial.pictures = 40;
  trial.decode = false;
  trial.on_picture = [&units](const h264enc_t&, std::span<const uint8_t> unit) {
    units.emplace_back(unit.begin(), unit.end());
  };
  for (const int usage : {kH264UsageCall, kH264UsageBroadcast}) {
    trial.usage = usage;
    Judge(trial);
  }
  TickTime::SetSource(nullptr);
  // The two trials ask for 80 pictures together. The check keeps the test from running on a nearly
  // empty list, and the modulo below needs at least one unit.
  ASSERT_GT(units.size(), 60u);

  Viewer viewer(std::make_unique<AVDecoder>(), VideoCodec());
  std::mt19937 random(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
  const auto decode = [&](const Bytes& unit) {
    const Bytes exact(unit);  // memory of its own size, so that sanitizers see every overrun
    EncodedImage image;
    image.data = exact;
    image.complete_frame = true;
    CodecSpecificInfo info;
    // The number is drawn apart from the unit, so repeated, missing and backward frame numbers
    // turn up even with undamaged units.
    info.h264.frameNumber = random() % 8;
    return viewer.Decode(image, &info);
  };
  for (uint64_t round = FuzzSetting("FUZZ_PAYLOADS", 20000); round > 0; --round) {
    const Bytes& unit = units[random() % units.size()];
    decode(random() % 4 == 0 ? unit : Damaged(unit, random));
  }
  // After the reset nothing from earlier rounds may be needed. units[0] is the first unit of the
  // first trial, so it has to decode without any picture before it.
  viewer.decoder->Reset();
  EXPECT_EQ(decode(units[0]), kVcmOk);
  EXPECT_LT(UsedMemoryKb(), kMostMemoryKb);
}

struct HandmadeFrames {
  const char* name;
  std::vector<Bytes> frames;  // one after another
};

// The frames of one entry build on each other. In "slices without a picture", for example, only
// the first frame brings parameter sets, and the two after it have to be judged by those.
std::vector<HandmadeFrames> H264Frames() {
  using namespace handmade;
  const Unit sets = Sps() + Pps(), key_slice = Slice({'D', 0});
  const auto groups = Bits().Code(1).Code(3).Fixed(0, 1).Code(0xFFFFFFFF);
  // Seven bytes of the slice are left. They go out once behind the parameter sets and once with
  // nothing in front.
  const Unit cut_slice(key_slice.begin(), key_slice.begin() + 7);
  return {
      {"message cut off behind its type", {{0, 0, 1, 6, 99}}},
      {"frame numbers of 40 bits", {Sps({.log2_max_frame_num = 40}) + Pps() + key_slice}},
      {"17 reference frames", {Sps({.reference_frames = 17}) + Pps() + key_slice}},
      {"the fastest change of slice groups", {Sps() + Pps(groups) + key_slice}},
      {"65,536 macroblocks wide", {Sps({.width_in_macroblocks = 65536}) + Pps() + key_slice}},
      {"slices without a picture", {sets + key_slice, key_slice, Slice({'P', 1})}},
      {"slice that breaks off", {sets + cut_slice, cut_slice}},
      {"parameter sets alone", {sets, sets}},
  };
}

// Inter frames with numbers of the test's choice, all predicted from the key frame before them.
std::vector<Bytes> VP8FramesOfOneReference(int count, int distance) {
  constexpr uint32_t kWidth = 640, kHeight = 360;
  vid_codec_ctx_t encoder;
  vid_codec_enc_cfg_t config;
  vid_codec_enc_config_default(vid_codec_vp8_cx(), &config, 0);
  config.g_w = kWidth;
  config.g_h = kHeight;
  vid_codec_enc_init(&encoder, vid_codec_vp8_cx(), &config, VID_CODEC_FRAME_ID_MODE);
  vid_image_t image;
  vid_img_alloc(&image, VID_IMG_FMT_I420, kWidth, kHeight, 16);
  // One value for all three planes: 640 * 360 luma samples and half as many for chroma make
  // 345,600 bytes. A flat picture keeps the coded frames small.
  std::fill_n(image.img_data, kWidth * kHeight * 3 / 2, uint8_t{90});
  std::vector<Bytes> frames;
  encoder.extra.target_bitrate = 300;
  encoder.extra.frame_rate = 15;
  encoder.extra.ids_supplied = 1;
  // Runs count + 1 times, since picture 0 is the key frame and count inter frames follow. With a
  // count of 20 and a distance of 64 the numbers are 0, 64, 128 and so on up to 1280.
  for (int i = 0; i <= count; ++i) {
    encoder.extra.frame_id = i * distance;
    vid_codec_encode(&encoder, &image, i, 1, uint32_t{i == 0}, 1);
    Bytes& frame = frames.emplace_back();
    vid_codec_iter_t iterator = nullptr;
    // The encoder may hand out a picture in several pieces; they are joined so that each element
    // of frames is one whole picture.
    while (const auto* const packet = vid_codec_get_cx_data(&encoder, &iterator)) {
      const auto* const bytes = static_cast<const uint8_t*>(packet->frame.buf);
      frame.insert(frame.end(), bytes, bytes + packet->frame.sz);
    }
  }
  vid_img_free(&image);
  vid_codec_destroy(&encoder);
  return frames;
}

std::vector<HandmadeFrames> VP8Frames() {
  // Six fixed bytes are followed by width and height, each as two bytes with the low one first:
  // 640 becomes 0x80, 0x02. That makes ten bytes. A smaller size cuts into them, a larger one is
  // filled up with zeros.
  const auto key_frame = [](int width, int height, size_t size) {
    Bytes frame = {0x10, 2, 0, 0x9D, 1, 0x2A};
    for (const int side : {width, height}) {
      frame.push_back(static_cast<uint8_t>(side));
      frame.push_back(static_cast<uint8_t>(side >> 8));
    }
    frame.resize(size);
    return frame;
  };
  std::vector<Bytes> cut_off;
  // Sizes 3 to 9 all end before the tenth byte, so the height is never complete.
  for (size_t size = 3; size < 10; ++size) cut_off.push_back(key_frame(640, 360, size));
  return {{"no width, twice", {key_frame(0, 360, 40), key_frame(0, 360, 40)}},
          {"no height, twice", {key_frame(640, 0, 40), key_frame(640, 0, 40)}},
          {"the largest size in ten bytes", {key_frame(16383, 16383, 10)}},
          {"cut off in the header", cut_off},
          {"numbers that are kept for long", VP8FramesOfOneReference(20, 64)}};
}

// Puts a frame in the place of one of the engine's own.
class Replacer {
 public:
  bool operator()(LoopedPacket& packet) { return packet.is_message || Pass(&packet); }

  // The frame waits here until the first packet of one of the engine's frames passes by. A second
  // call before that would overwrite it, so callers wait for Done() in between. Empty bytes mean
  // that nothing waits, and Done() is true at once.
  void Replace(const Bytes& bytes) {
    std::lock_guard guard(lock_);
    next_ = bytes;
  }
  // True as soon as the frame has been put into a packet, which is before anything is known about
  // its decoding.
  bool Done() {
    std::lock_guard guard(lock_);
    return next_.empty();
  }

 private:
  bool Pass(LoopedPacket* packet) {
    std::lock_guard guard(lock_);
    // The remaining packets of a replaced frame hold data of the picture that was taken out, so
    // they must not mix with the new one.
    if (packet->info.frame_number == replaced_) return false;
    // A swap starts only at packet 0. Later in a frame, some of its original packets would already
    // have gone through.
    if (next_.empty() || packet->info.packet_index != 0) return true;
    replaced_ = packet->info.frame_number;
    // The RTP timestamp stands behind the first four bytes. The invented frame takes it over
    // together with the frame number, and so fits the engine's running stream.
    BigEndianReader reader(packet->data);
    reader.Skip(4);
    packet->info.packet_count = static_cast<uint8_t>(
        encoder_.Encode(std::exchange(next_, {}), reader.Read32(), replaced_, 0));
    // The buffer has to have full size before GetPacket writes into it, and is then cut to the
    // length that was written. Resizing can move the memory, so info.data is set only afterwards.
    packet->data.resize(kMaxFecPacketSize);
    packet->data.resize(encoder_.GetPacket(packet->data, 0));
    packet->info.data = packet->data.data();
    packet->info.length = static_cast<uint16_t>(packet->data.size());
    return true;
  }

  std::mutex lock_;
  FecRtpEncoder encoder_;
  Bytes next_;
  // A start value of 0 would make Pass() reject the packets of a frame numbered 0 before anything
  // was replaced.
  uint32_t replaced_ = UINT32_MAX;
};

// A second or two on a machine with nothing else to do.
constexpr int kRecoversWithinMs = 15000;

// Pushes flat pictures at up to about 15 a second until one within 2 of the wanted brightness is
// seen, as coding may shift it slightly. The deadline is checked between rounds, so the call can
// last a little longer than within_ms.
bool ShowsPictures(VideoLoop* loop, uint8_t luma, int within_ms) {
  const int64_t end_ms = TickTime::NowMs() + within_ms;
  while (TickTime::NowMs() < end_ms) {
    loop->Push(640, 360, luma);  // the codec's size
    if (loop->WaitFor([&](const SeenPictures& seen) { return std::abs(seen.luma - luma) <= 2; },
                      66))
      return true;
  }
  return false;
}

// One engine takes all the attacks in turn, so each has to be survived with whatever state the
// earlier ones left. Pictures must come through once before the first attack, or a later failure
// would say nothing.
void ExpectRecovery(int codec, const std::vector<HandmadeFrames>& attacks) {
  Replacer replacer;
  VideoLoop loop(R"("standardVP8": false, "videoCodecIndex": )" + std::to_string(codec),
                 {std::ref(replacer)});
  ASSERT_EQ(loop.engine->init(), 0);
  loop.Begin();
  uint8_t luma = 40;
  ASSERT_TRUE(ShowsPictures(&loop, luma, 5000));
  for (const HandmadeFrames& attack : attacks) {
    // Black pictures are pushed while a frame waits, because the replacer acts only when the
    // engine sends packets. Whether they are shown does not matter here.
    for (const Bytes& frame : attack.frames) {
      replacer.Replace(frame);
      while (!replacer.Done()) ShowsPictures(&loop, 0, 66);
    }
    // Each attack gets a new brightness, 46 after the first and 52 after the second. Steps of 6
    // exceed the tolerance of 2, so a picture left from before cannot pass for a recovery.
    EXPECT_TRUE(ShowsPictures(&loop, luma += 6, kRecoversWithinMs)) << attack.name;
  }
  EXPECT_LT(UsedMemoryKb(), kMostMemoryKb);
}

TEST(CodedFramesFuzz, PicturesComeBackAfterVP8FramesMadeByHand) { ExpectRecovery(0, VP8Frames()); }

TEST(CodedFramesFuzz, PicturesComeBackAfterH264FramesMadeByHand) {
  ExpectRecovery(1, H264Frames());
}

// Every frame of a whole engine is damaged for some time, a second by default; FUZZ_FRAMES says how
// many.
TEST(CodedFramesFuzz, PicturesComeBackAfterDamagedFrames) {
  std::vector<Bytes> h264_frames;
  H264Trial trial;
  trial.clip = "black";  // each frame is one packet
  trial.pictures = 20;
  trial.decode = false;
  trial.on_picture = [&](const h264enc_t&, std::span<const uint8_t> unit) {
    h264_frames.emplace_back(unit.begin(), unit.end());
  };
  Judge(trial);
  TickTime::SetSource(nullptr);
  // Indexed by the codec number of the loop below: 0 for VP8, 1 for H264.
  const std::vector<Bytes> frames_of[] = {VP8FramesOfOneReference(20, 1), h264_frames};

  std::mt19937 random(static_cast<uint32_t>(FuzzSetting("FUZZ_SEED", 1)));
  for (const int codec : {0, 1}) {
    Replacer replacer;
    VideoLoop loop(R"("standardVP8": false, "videoCodecIndex": )" + std::to_string(codec),
                   {std::ref(replacer)});
    ASSERT_EQ(loop.engine->init(), 0);
    loop.Begin();
    ASSERT_TRUE(ShowsPictures(&loop, 40, 5000));
    const std::vector<Bytes>& frames = frames_of[codec];
    for (uint64_t left = FuzzSetting("FUZZ_FRAMES", 30); left > 0; --left) {
      replacer.Replace(Damaged(frames[random() % frames.size()], random));
      while (!replacer.Done()) ShowsPictures(&loop, 0, 33);
    }
    // 200 is far from the 40 and the 0 pushed before, so only a new picture can match.
    EXPECT_TRUE(ShowsPictures(&loop, 200, kRecoversWithinMs)) << codec;
  }
  EXPECT_LT(UsedMemoryKb(), kMostMemoryKb);
}

}  // namespace
}  // namespace OrvanRTC
