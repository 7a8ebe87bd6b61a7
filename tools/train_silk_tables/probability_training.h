// Learns how often each symbol is sent.
#ifndef TOOLS_TRAIN_SILK_TABLES_PROBABILITY_TRAINING_H_
#define TOOLS_TRAIN_SILK_TABLES_PROBABILITY_TRAINING_H_

#include <cstdint>
#include <vector>

#include "modules/audio_coding/codecs/silk/constant_tables.h"
#include "modules/audio_coding/codecs/silk/training_report.h"
#include "tools/train_silk_tables/speech_run.h"

namespace OrvanRTC {

// The pulse counts of one frame.
struct PulseFrame {
  static constexpr int kMaxBlocks = 20;
  uint8_t signal_type, offset_type, level;
  uint8_t blocks;
  uint8_t totals[kMaxBlocks];
  uint8_t shifts[kMaxBlocks];
  uint16_t negative, positive;
};

// Counts the symbols of one piece of speech.
class SymbolCounter : public SilkTrainingListener {
 public:
  explicit SymbolCounter(const SilkTables* tables);

  void OnNlsf(const SilkNlsfReport&) override {}
  void OnLtp(const SilkLtpReport&) override {}
  void OnQuantizedLtp(const float (*)[5]) override {}
  void OnPulses(const SilkPulseReport& report) override;
  void OnSymbol(const uint16_t* cdf, int symbol) override;

  SymbolCounter& operator+=(const SymbolCounter& other);

  // By the place of a symbol's interval in the tables, taken as one array of 16-bit words.
  const std::vector<int64_t>& counts() const { return counts_; }
  std::vector<PulseFrame>& frames() { return frames_; }

 private:
  const uint16_t* begin_;
  std::vector<int64_t> counts_;
  std::vector<PulseFrame> frames_;
};

// Replaces every probability table by what was counted with the same tables.
void TrainProbabilities(SilkTables* tables, SymbolCounter* counter);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_SILK_TABLES_PROBABILITY_TRAINING_H_
