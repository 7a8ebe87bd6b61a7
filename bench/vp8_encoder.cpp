// Codes a drawn clip or a film with the VP8 encoder and says how fast, how small and how well.
//
//   vp8_encoder [NAME=VALUE ...]
//     film=FILE.mp4  pictures=300  size=1280x720,...  speed=6,...  rate=KBIT  threads=1  noise=0
//     q=40,...  (a quantiser index of 10..127, held; each frame builds on the one before)
// Lists are tried one after another. Without arguments: a camera that sweeps over changing scenes,
// at three sizes, with plain kernels and with the best ones.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "tools/h264_judge/decoder.h"
#include "tools/vp8_judge/session.h"
#include "vp8/encoder/search/encoder_kernels.h"
#include "vp8/kernels/vp8_kernels.h"

namespace OrvanRTC {
namespace {

// The time budget of one picture at 30 a second, against which all percentages of real time are
// taken.
constexpr double kMsPerPicture = 1000.0 / 30;

using Options = std::map<std::string, std::string>;

// "6,8" gives {6, 8}. An item that is no number becomes 0, and an empty text gives an empty list,
// so callers that take element 0 need a text with something in it.
std::vector<int> Numbers(const std::string& text) {
  std::vector<int> numbers;
  std::stringstream stream(text);
  for (std::string item; std::getline(stream, item, ',');)
    numbers.push_back(std::atoi(item.c_str()));
  return numbers;
}

// What a camera adds.
void AddGrain(int index, DrawnPicture* picture) {
  // Seeded by the picture's index alone, so every trial sees the same grain and results can be
  // compared.
  uint32_t state = static_cast<uint32_t>(index) * 2654435761u + 1;
  for (uint8_t& sample : picture->plane[0]) {
    state = state * 1664525 + 1013904223;
    // The difference of two 2-bit numbers, so -3 to 3 with small values more frequent. The top
    // bits are used because the low bits of such a generator repeat quickly.
    const int grain = static_cast<int>(state >> 30) - static_cast<int>((state >> 28) & 3);
    sample = static_cast<uint8_t>(std::clamp(sample + grain, 0, 255));
  }
}

// Switches the tables of the whole process, so it is called between trials, when no session
// exists.
void UseKernels(uint32_t caps) {
  vp8_rtcd_setup(caps);
  vp8_init_encoder_kernels(&vp8_kernels, vp8_cpu_features(caps));
}

// One combination of settings. RunAll reuses a single object and changes only what differs between
// runs.
struct Trial {
  int width, height;
  int pictures;
  int speed;
  int rate;
  int threads;
  int noise;
  int q = 0;  // 0: the rate decides
};

// Tallies how the macroblocks of the counted frames were predicted.
class Modes {
 public:
  void Count(const vp8_common& cm) {
    for (int row = 0; row < cm.mb_rows; ++row) {
      for (int column = 0; column < cm.mb_cols; ++column) {
        // Rows are mode_info_stride entries apart, not mb_cols, so the index has to use the
        // stride.
        ++counts_[cm.mode_info[row * cm.mode_info_stride + column].mode];
        ++total_;
      }
    }
  }
  void Print() const {
    // Indexed by the mode's number, so the order has to follow the codec's own list of modes.
    static constexpr const char* kNames[] = {"DC",      "V",    "H",    "TM",  "B",
                                             "NEAREST", "NEAR", "ZERO", "NEW", "SPLIT"};
    std::printf("modes:");
    for (int i = 0; i < VP8_MODES; ++i) {
      // The 1 avoids a division by zero when only key frames were coded.
      std::printf(" %s %.1f%%", kNames[i], 100.0 * counts_[i] / std::max(total_, 1));
    }
    std::printf("\n");
  }

 private:
  int counts_[VP8_MODES] = {};
  int total_ = 0;
};

// Codes all pictures of one trial in a session of its own and prints the sums. draw(i) returns
// picture i by value.
template <typename Draw>
void Run(const Trial& trial, const Draw& draw) {
  Vp8Settings settings(trial.width, trial.height);
  settings.flags = VID_CODEC_FRAME_ID_MODE;
  settings.cpu_used = -trial.speed;
  settings.noise_sensitivity = trial.noise;
  settings.config.rc_target_kbps = static_cast<uint32_t>(trial.rate);
  settings.config.g_threads = static_cast<uint32_t>(trial.threads);
  Vp8Session session(settings);

  std::vector<double> times;
  Modes modes;
  int64_t bytes = 0, updates = 0, saved_bits = 0;
  double psnr = 0, decoding = 0;
  int different = 0;
  for (int i = 0; i < trial.pictures; ++i) {
    const DrawnPicture original = draw(i);
    // Code gets its own copy, so the PSNR below is measured against the picture as drawn.
    DrawnPicture picture = original;
    vid_codec_extra_t& extra = session.Extra();
    extra.frame_rate = 30;
    if (trial.q) {
      // The encoder codes ten steps coarser than its caller says.
      extra.ids_supplied = 1;
      extra.frame_id = i;
      extra.last_ref_frame_id = i - 1;
      // The second reference trails by 200 pictures: picture 250 names 50, and the first 200 name
      // picture 0.
      extra.ref2_frame_id = std::max(i - 200, 0);
      // A q of 40 is passed as 30, and the smallest allowed, 10, as 0.
      extra.frame_quantiser = trial.q - 10;
      extra.target_bitrate = 1000000;
    } else if (i > 0) {
      // At this point frame_id is still that of the picture before, which is thereby acknowledged.
      // The first picture has none.
      session.Acknowledge(extra.frame_id);
    }
    const Vp8Outcome outcome = session.Code(picture);
    times.push_back(outcome.encode_ms);
    decoding += outcome.decode_ms;
    different += !outcome.equal && !outcome.taken_back;
    // Read after Code, when these counters belong to the picture just coded.
    const vp8_comp& compressor = session.Compressor();
    bytes += static_cast<int64_t>(outcome.bytes.size());
    updates += compressor.probability_updates;
    saved_bits += compressor.probability_update_bits;
    psnr += LumaPsnr(original, session.Reconstruction());
    // Key frames can only use the intra modes and would distort the shares.
    if (!outcome.key_frame) modes.Count(compressor.common);
  }

  double sum = 0;
  for (const double time : times) sum += time;
  std::sort(times.begin(), times.end());
  std::printf("size: %dx%d\nspeed: %d\n", trial.width, trial.height, trial.speed);
  if (trial.q) std::printf("quantiser: %d\n", trial.q);
  // A mean of 10 ms is 30 percent of the 33.3 ms. The slowest is the 99th percentile: of 300
  // sorted times, index 297, so the two longest are left out.
  std::printf("mean_percent_of_real_time: %.1f\nslowest_percent_of_real_time: %.1f\n",
              100 * sum / trial.pictures / kMsPerPicture,
              100 * times[trial.pictures * 99 / 100] / kMsPerPicture);
  std::printf("decoding_percent_of_real_time: %.1f\ndifferent: %d\n",
              100 * decoding / trial.pictures / kMsPerPicture, different);
  // 1,875,000 bytes in 300 pictures are 15,000,000 bits in 10 seconds, or 1500 kbit/s. The PSNR is
  // the mean of the pictures' values.
  std::printf("kbit_per_second: %.1f\npsnr: %.2f\n",
              static_cast<double>(bytes) * 8 * 30 / 1000 / trial.pictures, psnr / trial.pictures);
  std::printf("probability_updates: %lld\nbits_saved_by_them: %lld\n",
              static_cast<long long>(updates), static_cast<long long>(saved_bits));
  modes.Print();
  // Long runs show each result at once, even when written to a file or pipe.
  std::fflush(stdout);
}

void RunAll(const Options& options) {
  const auto option = [&options](const char* name, const char* otherwise) {
    const auto found = options.find(name);
    return found == options.end() ? std::string(otherwise) : found->second;
  };
  // The first codec of a process fills the table; that must not happen after UseKernels.
  vp8_rtcd();
  vp8_encoder_rtcd();
  Trial trial = {};
  trial.pictures = Numbers(option("pictures", "300"))[0];
  trial.threads = Numbers(option("threads", "1"))[0];
  trial.noise = Numbers(option("noise", "0"))[0];
  // The default 0 leaves the quantiser to the rate control.
  const std::vector<int> quantisers = Numbers(option("q", "0"));
  const std::vector<int> speeds = Numbers(option("speed", "6"));

  if (options.contains("film")) {
    const std::vector<DrawnPicture> film = ReadFilm(options.at("film"), trial.pictures);
    // A film sets the size itself, and its real length replaces the wanted number of pictures, so
    // that the averages divide by what was coded.
    trial.width = film[0].width;
    trial.height = film[0].height;
    trial.pictures = static_cast<int>(film.size());
    trial.rate = Numbers(option("rate", "600"))[0];
    for (const int speed : speeds) {
      for (const int q : quantisers) {
        trial.speed = speed;
        trial.q = q;
        Run(trial, [&film](int i) { return film[i]; });
      }
    }
    return;
  }

  std::stringstream sizes(option("size", "320x240,640x360,1280x720"));
  for (std::string size; std::getline(sizes, size, ',');) {
    trial.width = std::atoi(size.c_str());
    // Starts reading behind the x: in "640x360" it is at 3, so the height begins at 4.
    trial.height = std::atoi(size.c_str() + size.find('x') + 1);
    // The default rate grows with the width: 375 kbit/s at 320, 750 at 640 and 1500 at 1280.
    const int share = 1500 * trial.width / 1280;
    trial.rate = options.contains("rate") ? Numbers(options.at("rate"))[0] : share;
    const DrawnClip clip("cut", trial.width, trial.height);
    // The plain kernels run first, then the best, over the same pictures and settings.
    for (const uint32_t caps : {0u, vp8_detect_simd_caps()}) {
      UseKernels(caps);
      std::printf("kernels: %s\n", caps ? "best" : "plain");
      for (const int speed : speeds) {
        for (const int q : quantisers) {
          trial.speed = speed;
          trial.q = q;
          Run(trial, [&clip](int i) {
            DrawnPicture picture = clip.Draw(i);
            AddGrain(i, &picture);
            return picture;
          });
        }
      }
    }
  }
}

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) {
  OrvanRTC::Options options;
  for (int i = 1; i < argc; ++i) {
    const std::string argument = argv[i];
    const size_t equals = argument.find('=');
    if (equals == std::string::npos) {
      std::fprintf(stderr, "Not NAME=VALUE: %s\n", argv[i]);
      return 1;
    }
    // Splits at the first equals sign, so a value may contain more of them. A name given twice
    // keeps the last value.
    options[argument.substr(0, equals)] = argument.substr(equals + 1);
  }
  OrvanRTC::RunAll(options);
  return 0;
}
