// Codes drawn clips or a film with the H.264 encoder and says how fast, how small and how well.
//
//   h264_encoder [NAME=VALUE ...]
//     clip=pan,noise,...  or film=FILE.mp4    pictures=100  size=1280x720  fps=30
//     usage=257  level=0,..,5,any  rate=KBIT  qp=0  loss=PERCENT  cpu=FLAGS  decode=1
//     out=FILE.264  recon=FILE.yuv
//     all=1 (every combination that has to decode exactly)  records=1 (the same for parameter
//     records: every option with both coders and transforms, three quantisers and chroma formats)
// Lists are tried one after another. Without arguments: every clip, at levels 1 and 3.
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/records.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

using Options = std::map<std::string, std::string>;

// Runs the H.264 encoder over clips and settings from the command line and prints what Judge
// finds. Run lays the arguments over a table of defaults and then takes one of three ways: RunAll
// and RunRecords sweep fixed sets of combinations, print only those that fail and return 1 if
// there were any; otherwise every listed clip, level and quantiser goes through RunOne, which
// prints a full report. List cuts such a value at its commas, and an empty text gives no items,
// hence no trials.
std::vector<std::string> List(const std::string& text) {
  std::vector<std::string> items;
  std::stringstream stream(text);
  for (std::string item; std::getline(stream, item, ',');) items.push_back(item);
  return items;
}

// A name that is not in the table throws. Base 0 also accepts hexadecimal, and a leading zero
// means octal; text that is no number becomes 0.
int Number(const Options& options, const std::string& name) {
  return static_cast<int>(std::strtol(options.at(name).c_str(), nullptr, 0));
}

void PrintModes(const h264_stat_t& stat) {
  // Indexed by the macroblock type, so the order has to follow the encoder's values from 0 to
  // P_SKIP.
  static const char* const kTypes[] = {"I_4x4", "I_8x8", "I_16x16", "I_PCM",
                                       "P_L0",  "P_8x8", "P_SKIP"};
  for (int slice : {SLICE_TYPE_I, SLICE_TYPE_P}) {
    double all = 0;
    for (int type = 0; type <= P_SKIP; ++type) {
      all += static_cast<double>(stat.i_mb_count[slice][type]);
    }
    // Without macroblocks in this kind of slice there is nothing to divide by, so its line is left
    // out.
    if (all == 0) continue;
    std::printf("modes_%c:", slice == SLICE_TYPE_I ? 'I' : 'P');
    for (int type = 0; type <= P_SKIP; ++type) {
      std::printf(" %s %.1f%%", kTypes[type],
                  100 * static_cast<double>(stat.i_mb_count[slice][type]) / all);
    }
    std::printf(" 8x8dct %.1f%%", 100 * static_cast<double>(stat.i_mb_count_8x8dct[slice]) / all);
    // Partitions are counted in quarters of a macroblock, hence 25 and not 100: ten macroblocks
    // coded as 16x16 count 40, and 25 * 40 / 10 is 100 percent.
    for (const int partition : {D_16x16, D_16x8, D_8x16, D_L0_8x8}) {
      std::printf(" partition_%d %.1f%%", partition,
                  25 * static_cast<double>(stat.i_mb_partition[slice][partition]) / all);
    }
    std::printf("\n");
  }
}

void Print(const H264Verdict& verdict) {
  std::printf("pictures_per_second: %.1f\nkbit_per_second: %.1f\npsnr: %.2f\n",
              verdict.pictures_per_second, verdict.kbps, verdict.psnr);
  std::printf("coded: %d\nleft_out: %d\nundecoded: %d\ndifferent: %d\nrows_again: %d\n",
              verdict.coded, verdict.left_out, verdict.undecoded, verdict.different,
              verdict.rows_again);
  std::printf("slowest_percent: %.2f\n", verdict.slowest_percent);
  PrintModes(verdict.stat);
  // Shows each result at once, also when the output goes to a file or a pipe.
  std::fflush(stdout);
}

// Writes the bare planes one after another, without any header, so a reader has to know size and
// format.
void WritePicture(const DrawnPicture& picture, std::ofstream* file) {
  for (const auto& plane : picture.plane) {
    file->write(reinterpret_cast<const char*>(plane.data()),
                static_cast<std::streamsize>(plane.size()));
  }
}

// The trial is a copy, because the callback set here refers to the files and options of this call
// and must not outlast it.
void RunOne(H264Trial trial, const Options& options) {
  std::ofstream out;
  std::ofstream recon;
  // Opening empties the file. When lists lead to several trials, it holds the last one in the end.
  if (options.contains("out")) out.open(options.at("out"), std::ios::binary);
  if (options.contains("recon")) recon.open(options.at("recon"), std::ios::binary);
  trial.on_picture = [&](const h264enc_t& enc, std::span<const uint8_t> unit) {
    if (out.is_open()) {
      out.write(reinterpret_cast<const char*>(unit.data()),
                static_cast<std::streamsize>(unit.size()));
    }
    // The reconstruction is fetched only if somebody wants it, so that it does not slow down other
    // trials.
    if (recon.is_open()) WritePicture(Reconstruction(enc), &recon);
  };
  std::printf("\nclip: %s\nsize: %dx%d\nusage: %d\nlevel: %d\nqp: %d\n",
              trial.film.empty() ? trial.clip.c_str() : "film", trial.width, trial.height,
              trial.usage, trial.speed_level, trial.qp);
  Print(Judge(trial));
}

// Every level, usage, size, clip and quantiser.
int RunAll() {
  int failed = 0;
  int done = 0;
  H264Trial trial;
  for (const auto& [width, height] :
       std::vector<std::pair<int, int>>{{16, 16}, {48, 64}, {84, 48}, {640, 360}, {1280, 720}}) {
    trial.width = width;
    trial.height = height;
    // Grows with the area, in integers: 16x16 gets 20, 1280x720 gets 20 + 2304 = 2324.
    trial.bitrate = 20 + width * height / 400;
    for (const std::string& clip : kDrawnClips) {
      const DrawnClip drawn(clip, width, height);
      trial.film.clear();
      // Drawn once for each clip and size and then used for all 72 combinations of usage, level
      // and quantiser.
      for (int i = 0; i < trial.pictures; ++i) trial.film.push_back(drawn.Draw(i));
      for (const int usage : {kH264UsageCall, kH264UsageExtraStream, kH264UsageBroadcast}) {
        trial.usage = usage;
        for (const int level : {0, 1, 2, 3, 4, 5}) {
          trial.speed_level = level;
          for (const int qp : {0, 10, 26, 40}) {
            trial.qp = qp;
            const H264Verdict verdict = Judge(trial);
            ++done;
            // A combination passes when every picture could be decoded and none differed.
            if (verdict.different == 0 && verdict.undecoded == 0) continue;
            ++failed;
            std::printf("wrong: %s %dx%d usage %d level %d qp %d: %d different, %d undecoded\n",
                        clip.c_str(), width, height, usage, level, qp, verdict.different,
                        verdict.undecoded);
          }
        }
      }
    }
    // Running totals after each size, not the figures of that size alone.
    std::printf("combinations: %d\nfailed: %d\n", done, failed);
    std::fflush(stdout);
  }
  return failed != 0;
}

// Holds the quantiser under each kind of rate control. The two constants serve the modes that take
// one; average bitrate would choose its own, so there the lowest and highest are set to the same
// value.
void HoldQuantiser(h264_param_t* param, int qp) {
  param->rc.i_qp_constant = qp;
  param->rc.f_rf_constant = static_cast<float>(qp);
  if (param->rc.i_rc_method == H264_RC_ABR) param->rc.i_qp_min = param->rc.i_qp_max = qp;
}

int RunRecords(int pictures) {
  // Neither side is a multiple of 16, so the last column and row of macroblocks lie partly outside
  // the picture.
  constexpr int kWidth = 100;
  constexpr int kHeight = 52;
  int done = 0;
  int failed = 0;
  for (const std::string& clip_name : kDrawnClips) {
    for (const int csp : {H264_CSP_I420, H264_CSP_I422, H264_CSP_I444}) {
      const DrawnColourClip clip(clip_name, kWidth, kHeight, csp);
      std::vector<DrawnPicture> film;
      for (int i = 0; i < pictures; ++i) film.push_back(clip.Draw(i));
      for (const bool two_lists : {false, true}) {
        for (const H264Record& record : two_lists ? H264RecordsOfB() : H264Records()) {
          // Two coders, two transforms and three quantisers make twelve. Variant 7, for example,
          // is 7 % 2 = 1, 7 / 2 % 2 = 1 and 7 / 4 = 1: arithmetic coding, 8x8 transform, quantiser
          // 26.
          for (int variant = 0; variant < 12; ++variant) {
            constexpr int kQuantisers[3] = {10, 26, 40};
            H264RecordTrial trial = {
                .param = two_lists ? PlainRecordOfB(kWidth, kHeight) : PlainRecord(kWidth, kHeight),
                .film = [&film](int i) { return film[i]; },
                .pictures = pictures};
            trial.param.i_csp = csp;
            // Applied before the three settings below, which then hold whatever the record chose.
            // HoldQuantiser in particular must see the final kind of rate control.
            record.change(&trial.param);
            trial.param.b_cabac = variant % 2;
            trial.param.analyse.b_transform_8x8 = variant / 2 % 2;
            HoldQuantiser(&trial.param, kQuantisers[variant / 4]);
            const std::string faults = JudgeRecord(trial).Faults(pictures);
            ++done;
            // An empty text means that no fault was found.
            if (faults.empty()) continue;
            ++failed;
            std::printf("wrong: %s, %s, colour space %d, arithmetic coding %d, 8x8 %d, qp %d: %s\n",
                        record.name.c_str(), clip_name.c_str(), csp, variant % 2, variant / 2 % 2,
                        kQuantisers[variant / 4], faults.c_str());
          }
        }
      }
      std::printf("combinations: %d\nfailed: %d\n", done, failed);
      std::fflush(stdout);
    }
  }
  return failed != 0;
}

int Run(int argc, char** argv) {
  Options options = {{"clip", "pan,fade,cut,noise,still,black"},
                     {"pictures", "100"},
                     {"size", "1280x720"},
                     {"fps", "30"},
                     {"usage", "257"},
                     {"level", "1,3"},
                     {"rate", "1500"},
                     {"qp", "0"},
                     {"loss", "0"},
                     {"cpu", "0xffffffff"},
                     {"decode", "1"}};
  for (int i = 1; i < argc; ++i) {
    const std::string argument = argv[i];
    const size_t equals = argument.find('=');
    if (equals == std::string::npos) {
      std::fprintf(stderr, "%s is no NAME=VALUE\n", argv[i]);
      return 1;
    }
    // Everything after the first equals sign is the value. A name given twice keeps the last one,
    // and an unknown name is stored without effect.
    options[argument.substr(0, equals)] = argument.substr(equals + 1);
  }
  // Only the presence of the name counts here, not its value.
  if (options.contains("all")) return RunAll();
  if (options.contains("records")) return RunRecords(Number(options, "pictures"));

  H264Trial trial;
  trial.pictures = Number(options, "pictures");
  // Text in another form leaves the trial's own size for what could not be read.
  std::sscanf(options["size"].c_str(), "%dx%d", &trial.width, &trial.height);
  trial.fps = Number(options, "fps");
  trial.usage = Number(options, "usage");
  trial.bitrate = Number(options, "rate");
  trial.loss = Number(options, "loss");
  // Read as unsigned, since the default 0xffffffff does not fit a signed 32-bit number.
  trial.cpu = static_cast<uint32_t>(std::strtoul(options["cpu"].c_str(), nullptr, 0));
  trial.decode = Number(options, "decode") != 0;
  if (options.contains("film")) {
    trial.film = ReadFilm(options["film"], trial.pictures);
    // The film decides the size, whatever the size option says. An empty film throws here.
    trial.width = trial.film.at(0).width;
    trial.height = trial.film.at(0).height;
    // One name instead of the list, or the same film would be coded once for each of the six
    // default clips.
    options["clip"] = "pan";
  }
  for (const std::string& clip : List(options["clip"])) {
    for (const std::string& level : List(options["level"])) {
      for (const std::string& qp : List(options["qp"])) {
        trial.clip = clip;
        trial.any_speed = level == "any";  // another one every second
        // The word any becomes 0 here, next to the flag set above.
        trial.speed_level = std::atoi(level.c_str());
        trial.qp = std::atoi(qp.c_str());
        RunOne(trial, options);
      }
    }
  }
  // Reports are for reading: unlike the two sweeps, this way ends with 0 whatever the verdicts
  // say.
  return 0;
}

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) { return OrvanRTC::Run(argc, argv); }
