// What calls do around the video codecs, at 1280 x 720, and users whose video is decoded side by
// side.
//
// Counters: core_percent at 30 pictures a second, allocations a picture; times_one_user: how much
// longer a picture takes when eight users are decoded at once.
#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>
#include <vector>

#include "allocations.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/avcodec/decoder/av_decoder.h"
#include "modules/video_coding/codecs/copy_picture.h"
#include "modules/video_coding/codecs/vp8/vp8_encoder_impl.h"
#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/codecs/receivers.h"
#include "tests/modules/video_coding/codecs/vp8/scripted_vp8_encoder.h"
#include "tools/cpu_time.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// Measures the code around the video codecs, then whole decoders running in parallel.
// SendingBothStreams drives the VP8 wrapper with a scripted encoder and a clock of its own, and
// ReceivingAroundTheDecoder parses coded units and copies a ready picture; both go through
// Measure, which keeps the preparation of a picture out of the totals. EightUsersAtOnce has
// threads decode the same film, each with its own decoder. That film is coded once, on first use,
// and is only read afterwards.
constexpr int kWidth = 1280, kHeight = 720;
// A double, so that 1000 / kPicturesPerSecond is not cut to an integer before it is used.
constexpr double kPicturesPerSecond = 30;
constexpr int kWarmUpPictures = 30;
constexpr int kUsers = 8;

// Runs one picture after another, of which the first second does not count, nor does what happens
// between them.
template <typename Picture, typename Between>
void Measure(benchmark::State& state, Picture picture, Between between) {
  double microseconds = 0;
  int64_t allocated = 0;
  const auto run = [&] {
    // Runs before the clock and the allocation count are read, so its cost shows in neither
    // counter.
    between();
    const double start = CpuMicroseconds();
    const int64_t allocated_before = allocations;
    picture();
    microseconds += CpuMicroseconds() - start;
    allocated += allocations - allocated_before;
  };
  for (int i = 0; i < kWarmUpPictures; ++i) run();
  // The warm-up goes through the same code as the measured rounds; clearing the totals here is all
  // that leaves it out.
  microseconds = 0;
  allocated = 0;
  // The library's own time for this loop includes what happens between pictures, so the counters
  // below are the figures to compare.
  for (auto _ : state) run();
  const double pictures = static_cast<double>(state.iterations());
  // 1000 microseconds a picture, times 30, are 30000 a second, or 3 percent of a core.
  state.counters["core_percent"] = microseconds / pictures * kPicturesPerSecond / 1e4;
  state.counters["allocations"] = static_cast<double>(allocated) / pictures;
}

// Serves as the far end of both directions: on the sending side it remembers the number that the
// receiver confirms next, on the receiving side it counts pictures that came out.
class Sink : public EncodedImageCallback, public DecodeCompleteCallback {
 public:
  int32_t Encoded(const EncodedImage&, const CodecSpecificInfo*, const FragmentationHeader*,
                  int32_t frame_number, int32_t) override {
    last_number = static_cast<uint32_t>(frame_number);
    ++frames;
    return 0;
  }
  int32_t Decoded(int32_t, I420VideoFrame&) override {
    ++pictures;
    return 0;
  }
  int32_t OnReferenceFrameDecoded(uint64_t) override { return 0; }
  int32_t OnFrameDecoded(uint64_t) override { return 0; }

  uint32_t last_number = 0;
  int frames = 0;    // of both streams
  int pictures = 0;  // shown
};

// Both streams, with a receiver who confirms every picture; the encoder takes no time.
void SendingBothStreams(benchmark::State& state) {
  // Static, because the lambda given to SetSource captures nothing and could not read an ordinary
  // local variable.
  static int64_t now_ms;
  // Set here and not where it is declared, as the library may call this function several times
  // while it looks for the number of rounds.
  now_ms = 100000;
  TickTime::SetSource([] { return now_ms; });
  // This flag, the stream mode and the tick source outlive the function, so all three are put back
  // at its end for the benchmarks that follow.
  CustomCodecModeFlag = true;
  BcManager::SetDualStreamMode(true);
  vp8.note_calls = false;
  vp8.coding = [](vid_codec_extra_t& record) {
    record.frame_rate = kPicturesPerSecond;
    return VID_CODEC_OK;
  };
  VideoCodec codec;
  codec.width = kWidth;
  codec.height = kHeight;
  codec.start_bitrate = 900;
  codec.max_frame_rate = static_cast<uint8_t>(kPicturesPerSecond);
  codec.max_quantiser = 63;
  VP8EncoderImpl encoder(ScriptedVP8Encoder());
  encoder.InitEncode(&codec, 1, 1200);
  Sink sink;
  encoder.RegisterEncodeCompleteCallback(&sink);
  const Receiver receiver;
  encoder.AddStream(1, receiver.manager);
  I420VideoFrame picture;
  // One grey buffer serves all three planes: luma reads all 921600 bytes, each chroma plane only
  // the first 230400.
  const std::vector<uint8_t> samples(kWidth * kHeight, 100);
  constexpr int kChromaSize = kWidth * kHeight / 4;
  picture.AssignPlanes(kWidth * kHeight, samples.data(), kChromaSize, samples.data(), kChromaSize,
                       samples.data(), kWidth, kHeight, kWidth, kWidth / 2, kWidth / 2);
  const std::vector<VideoFrameType> types(1, kDeltaFrame);
  Measure(
      state, [&] { encoder.Encode(picture, nullptr, types); },
      [&] {
        // The clock moves by 33 whole milliseconds a picture, however fast the loop really runs.
        now_ms += static_cast<int64_t>(1000 / kPicturesPerSecond);
        // Confirms the number noted by the sink before the next picture is encoded, so the
        // receiver is never more than one picture behind.
        receiver.Report(sink.last_number, "1");
      });
  // The sink also counts the warm-up and both streams, so this catches only a run in which a large
  // part of the frames did not come out.
  if (sink.frames < state.iterations()) state.SkipWithError("frames were withheld");
  BcManager::SetDualStreamMode(false);
  CustomCodecModeFlag = false;
  TickTime::SetSource(nullptr);
}
BENCHMARK(SendingBothStreams);

std::vector<std::vector<uint8_t>> CodedFilm() {
  std::vector<std::vector<uint8_t>> units;
  H264Trial trial;
  trial.width = kWidth;
  trial.height = kHeight;
  trial.bitrate = 900;
  trial.pictures = 60;
  trial.usage = kH264UsageBroadcast;
  trial.decode = false;
  trial.on_picture = [&units](const h264enc_t&, std::span<const uint8_t> unit) {
    // Copied, because a span does not own the bytes it shows.
    units.emplace_back(unit.begin(), unit.end());
  };
  Judge(trial);
  TickTime::SetSource(nullptr);
  return units;
}
// The static is initialised once even if several threads arrive together. Coding the film takes
// long, so its first use must stay out of the totals: in ReceivingAroundTheDecoder it falls into
// the warm-up, in EightUsersAtOnce into the passes that are not added up.
const std::vector<std::vector<uint8_t>>& Film() {
  static const std::vector<std::vector<uint8_t>> film = CodedFilm();
  return film;
}

// All but FFmpeg itself: the parser and one copy of the picture.
void ReceivingAroundTheDecoder(benchmark::State& state) {
  // Kept for all rounds, so the parser can carry over what it learned from earlier units.
  Parser264Context parser;
  const std::vector<uint8_t> decoded(kWidth * kHeight, 100);
  const uint8_t* const planes[] = {decoded.data(), decoded.data(), decoded.data()};
  const int32_t strides[] = {kWidth, kWidth / 2, kWidth / 2};
  I420VideoFrame picture;
  size_t next = 0;
  Measure(
      state,
      [&] {
        // The counter only grows; the remainder starts the film again when its units run out.
        const std::vector<uint8_t>& unit = Film()[next % Film().size()];
        benchmark::DoNotOptimize(parser264_parse_access_unit(&parser, unit, 0));
        CopyPicture(planes, strides, kWidth, kHeight, &picture);
      },
      [&] { ++next; });
}
BENCHMARK(ReceivingAroundTheDecoder);

class User {
 public:
  User() {
    const VideoCodec settings;
    decoder_.InitDecode(&settings, 1);
    // The decoder keeps the address of a member, so a User must not be moved or copied. The
    // vectors below are made at full size and never grow.
    decoder_.RegisterDecodeCompleteCallback(&sink_);
  }
  // Decodes the whole film on the calling thread. What Decode returns is not looked at; pictures()
  // tells later whether anything came out.
  void WatchFilm() {
    EncodedImage image;
    image.complete_frame = true;
    for (const std::vector<uint8_t>& unit : Film()) {
      image.data = unit;
      decoder_.Decode(image, false, nullptr, nullptr, 0);
    }
  }
  int pictures() const { return sink_.pictures; }

 private:
  AVDecoder decoder_;
  Sink sink_;
};

// Processor time, as other programs may be running.
double FilmMicroseconds(std::vector<User>* users) {
  // Every thread adds its own sum, hence the atomic; it is read only after all have been joined.
  std::atomic<double> total = 0;
  std::vector<std::thread> threads;
  for (User& user : *users) {
    threads.emplace_back([&] {
      const double start = CpuMicroseconds();
      user.WatchFilm();
      total += CpuMicroseconds() - start;
    });
  }
  for (std::thread& thread : threads) thread.join();
  // The mean for one user, so that the results for one and for eight can be compared directly. A
  // single user also gets a thread of its own, which keeps the conditions alike.
  return total / static_cast<double>(users->size());
}

void EightUsersAtOnce(benchmark::State& state) {
  std::vector<User> one(1), all(kUsers);
  // These two passes are not counted; they bring all nine decoders past their start.
  FilmMicroseconds(&one);
  FilmMicroseconds(&all);
  double alone = 0, together = 0;
  for (auto _ : state) {
    // Both cases take turns within a round, so a slow spell of the machine is likely to touch
    // both.
    alone += FilmMicroseconds(&one);
    together += FilmMicroseconds(&all);
  }
  const double pictures =
      static_cast<double>(state.iterations()) * static_cast<double>(Film().size());
  state.counters["core_percent"] = alone / pictures * kPicturesPerSecond / 1e4;
  // 1 means that neighbours cost nothing: with 100 ms alone and 130 ms for each of eight it is
  // 1.3.
  state.counters["times_one_user"] = together / alone;
  if (one[0].pictures() == 0) state.SkipWithError("no picture came out");
}
BENCHMARK(EightUsersAtOnce)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace OrvanRTC

BENCHMARK_MAIN();
