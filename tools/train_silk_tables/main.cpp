// Trains the codebooks and probabilities of the SILK bitstream.
//
// train_silk_tables FILE                trains on recorded speech, prints how the tables do on a
//                                       voice they never met, and writes them if they are good
// train_silk_tables --judge it          judges them on another voice instead, and writes nothing
// train_silk_tables --start-set FILE    writes the tables that training starts from
//
// The speech: Allison Smith (en), Carlo Flora (it), Maxim Topal (ru) and June Wallack (fr, judge),
// published under Creative Commons licences (BY-SA 3.0; it and ru: BY 3.0) in Debian's packages
// asterisk-core-sounds-*-g722. The Spanish recordings are the English voice again.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <memory>

#include "tools/parallel.h"
#include "tools/train_silk_tables/judge.h"
#include "tools/train_silk_tables/ltp_training.h"
#include "tools/train_silk_tables/nlsf_training.h"
#include "tools/train_silk_tables/probability_training.h"
#include "tools/train_silk_tables/start_set.h"
#include "tools/train_silk_tables/table_building.h"

namespace OrvanRTC {
namespace {

constexpr int kRounds = 3;
constexpr size_t kMostNlsfFrames = 60000;  // of a codebook
constexpr float kSomeSpeech = 0.1f;

// One rate for all minutes would make others cost up to 15 % more.
struct RateSet {
  int fs_kHz;
  int bit_rates[5];
};
constexpr RateSet kRateSets[] = {{8, {6000, 8000, 12000, 16000, 24000}},
                                 {12, {10000, 12000, 16000, 20000, 30000}},
                                 {16, {12000, 16000, 20000, 28000, 40000}}};

// What the quantisers were given, in the frames that hold speech.
class ParameterCollector : public SilkTrainingListener {
 public:
  void OnNlsf(const SilkNlsfReport& report) override {
    nlsf_ = {};
    std::copy_n(report.nlsf, report.order, nlsf_.nlsf);
    std::copy_n(report.weights, report.order, nlsf_.weights);
    nlsf_.mu = report.mu;
    signal_type_ = report.signal_type;
  }
  void OnLtp(const SilkLtpReport& report) override {
    std::memcpy(ltp_.taps, report.taps, sizeof(ltp_.taps));
    std::memcpy(ltp_.weights, report.weights, sizeof(ltp_.weights));
    ltp_.mu = report.mu;
  }
  void OnQuantizedLtp(const float (*)[5]) override {}
  void OnPulses(const SilkPulseReport&) override {}
  void OnSymbol(const uint16_t*, int) override {}

  void EndFrame(const SilkEncoderState& state) {
    if (state.speech_activity <= kSomeSpeech) return;
    nlsf[signal_type_].push_back(nlsf_);
    if (signal_type_ == kSilkVoiced) ltp.push_back(ltp_);
  }

  std::vector<NlsfFrame> nlsf[2];  // by signal type
  std::vector<LtpFrame> ltp;

 private:
  NlsfFrame nlsf_;
  LtpFrame ltp_;
  int signal_type_ = 0;
};

template <typename Item>
void Append(std::vector<Item>* to, const std::vector<Item>& from, size_t step = 1) {
  for (size_t i = 0; i < from.size(); i += step) to->push_back(from[i]);
}

// Evenly spread.
template <typename Item>
std::vector<Item> AtMost(const std::vector<Item>& items, size_t most) {
  if (items.size() <= most) return items;
  std::vector<Item> some;
  for (size_t i = 0; i < most; ++i) some.push_back(items[i * items.size() / most]);
  return some;
}

void TrainCodebooks(SilkTables* tables, const std::vector<Speech>& minutes) {
  std::vector<NlsfFrame> nlsf10[2], nlsf16[2];
  std::vector<LtpFrame> ltp;
  for (const RunSettings settings : {RunSettings{16, 16000}, {12, 12000}, {8, 8000}}) {
    std::vector<ParameterCollector> collectors(minutes.size());
    RunJobs(static_cast<int>(minutes.size()), [&](int i) {
      EncodeMinute(*tables, minutes[i], settings, &collectors[i],
                   [&](const SilkEncoderState& state, int) { collectors[i].EndFrame(state); });
    });
    for (const ParameterCollector& collector : collectors) {
      for (int type : {kSilkVoiced, kSilkUnvoiced}) {
        Append(settings.fs_kHz == 8 ? &nlsf10[type] : &nlsf16[type], collector.nlsf[type],
               settings.fs_kHz == 12 ? 3 : 1);
      }
      Append(&ltp, collector.ltp);
    }
  }
  for (int type : {kSilkVoiced, kSilkUnvoiced}) {
    TrainNlsfCodebook(tables, 10, type, AtMost(nlsf10[type], kMostNlsfFrames));
    TrainNlsfCodebook(tables, 16, type, AtMost(nlsf16[type], kMostNlsfFrames));
  }
  TrainLtpCodebooks(tables, ltp);
  SetCosts(tables);
}

void TrainRound(SilkTables* tables, const std::vector<Speech>& minutes) {
  const int count = static_cast<int>(minutes.size());
  std::vector<SymbolCounter> counters(3 * minutes.size(), SymbolCounter(tables));
  RunJobs(3 * count, [&](int job) {
    const RateSet& rates = kRateSets[job / count];
    const int minute = job % count;
    EncodeMinute(*tables, minutes[minute], {rates.fs_kHz, rates.bit_rates[minute % 5]},
                 &counters[job], [](const SilkEncoderState&, int) {});
  });
  for (size_t i = 1; i < counters.size(); ++i) counters[0] += counters[i];
  TrainProbabilities(tables, &counters[0]);
}

bool JudgeAndReport(const SilkTables& tables, const std::string& language) {
  const std::vector<Speech> minutes = LoadMinutes({language});
  const bool wideband_good = Report("16 kHz, 16000 bit/s, voice " + language,
                                    Judge(tables, minutes, {16, 16000}), {33, 41, 15.5});
  const bool narrowband_good = Report("8 kHz, 8000 bit/s, voice " + language,
                                      Judge(tables, minutes, {8, 8000}), {17, 21, 12.5});
  return wideband_good && narrowband_good;
}

bool Write(const SilkTables& tables, const std::string& path, const std::string& origin) {
  std::ofstream file(path);
  file << SilkTablesSource(tables, origin);
  return static_cast<bool>(file.flush());
}

int Run(const std::vector<std::string>& arguments) {
  const auto tables = std::make_unique<SilkTables>();
  MakeSilkStartSet(tables.get());
  if (arguments.size() == 2 && arguments[0] == "--start-set") {
    return Write(*tables, arguments[1], "Codebooks and probabilities made by rule, without speech.")
               ? 0
               : 1;
  }
  const bool other_voice = arguments.size() == 2 && arguments[0] == "--judge";
  if (arguments.size() != 1 && !other_voice) {
    std::fprintf(stderr, "usage: train_silk_tables [--start-set] FILE | --judge LANGUAGE\n");
    return 2;
  }

  const std::string judged = other_voice ? arguments[1] : "fr";
  std::vector<std::string> languages;
  for (const char* language : {"en", "it", "ru"}) {
    if (language != judged) languages.push_back(language);
  }
  const std::vector<Speech> minutes = LoadMinutes(languages);
  std::printf("training on %zu minutes\n", minutes.size());
  TrainCodebooks(tables.get(), minutes);
  for (int round = 0; round < kRounds; ++round) TrainRound(tables.get(), minutes);

  const bool good = JudgeAndReport(*tables, judged);
  if (other_voice) return 0;
  if (!good) {
    std::fprintf(stderr, "a figure lies outside its limits: no tables were written\n");
    return 1;
  }
  return Write(*tables, arguments[0], "Codebooks and probabilities learnt from recorded speech.")
             ? 0
             : 1;
}

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) { return OrvanRTC::Run({argv + 1, argv + argc}); }
