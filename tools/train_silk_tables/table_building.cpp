/*
 * Builds the integer tables and prints them. MakeCdf turns shares into interval bounds, and
 * SymbolBits reads prices back from those bounds. The prices are stored beside the cdfs, so
 * SetCosts has to run after every change of widths, PinFirstLtpRows included. SilkTablesSource
 * passes each field through a SourceWriter, which takes care of braces, commas and line lengths.
 */
#include "tools/train_silk_tables/table_building.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace OrvanRTC {
namespace {

template <int kOrder, int kStages, int kVectors>
void SetNlsfRates(SilkNlsfTables<kOrder, kStages, kVectors>* tables, const int* sizes) {
  int first = 0;
  for (int s = 0; s < kStages; ++s) {
    // Vectors and rates are counted by first alone, but each earlier cdf has one more entry. After
    // a first stage of 16 vectors, the second has its rates from 16 and its cdf from 17.
    const uint16_t* cdf = tables->cdfs + first + s;
    for (int v = 0; v < sizes[s]; ++v) tables->rates_Q5[first + v] = SymbolBits(cdf, v, 5);
    first += sizes[s];
  }
}

template <int kVectors>
void SetLtpBits(SilkLtpTables<kVectors>* tables) {
  for (int v = 0; v < kVectors; ++v) tables->bits_Q6[v] = SymbolBits(tables->cdf, v, 6);
}

// Appends to a text it doesn't own. column_ is the length of the current line and decides where
// lines break, so while values are being written nothing else may append to the text.
class SourceWriter {
 public:
  explicit SourceWriter(std::string* text) : text_(text) {}

  // Arrays of arrays call this again for each row until single integers reach the overload below.
  template <typename Integer, size_t kSize>
  void Value(const Integer (&values)[kSize]) {
    Open();
    for (const Integer& value : values) Value(value);
    Close();
  }
  template <typename Integer>
  void Value(const Integer& value) {
    Put(std::to_string(value) + ",");
  }
  void Open() { Put("{"); }
  void Close() {
    // Every value and every closing brace brings a comma, and the last one inside the braces is
    // taken back: {{1,2},{3,4}}, is what two rows become.
    if (text_->back() == ',') text_->pop_back();
    Put("},");
  }
  void Name(const char* name) {
    EndLine();
    *text_ += "    // ";
    *text_ += name;
    *text_ += '\n';
    column_ = 0;
  }
  void EndLine() {
    if (column_ > 0) *text_ += '\n';
    column_ = 0;
  }

 private:
  // Tokens are never split: one that would pass column 98 starts a new line, indented by 4.
  void Put(const std::string& token) {
    if (column_ + token.size() > 98) EndLine();
    if (column_ == 0) {
      *text_ += "    ";
      column_ = 4;
    }
    *text_ += token;
    column_ += token.size();
  }

  std::string* text_;
  size_t column_ = 0;
};

// Braces carry no field names, so the order here must be that of the struct's members. The same
// holds for the overload below.
template <int kOrder, int kStages, int kVectors>
void Write(SourceWriter* writer, const SilkNlsfTables<kOrder, kStages, kVectors>& tables) {
  writer->Open();
  writer->Value(tables.vectors_Q15);
  writer->Value(tables.rates_Q5);
  writer->Value(tables.cdfs);
  writer->Value(tables.min_spacing_Q15);
  writer->Close();
}

template <int kVectors>
void Write(SourceWriter* writer, const SilkLtpTables<kVectors>& tables) {
  writer->Open();
  writer->Value(tables.taps_Q14);
  writer->Value(tables.bits_Q6);
  writer->Value(tables.cdf);
  writer->Close();
}

}  // namespace

// Scales, rounds, lifts to the minimum and then corrects the sum to exactly 65535. shares may not
// be empty, and all minimum widths together must fit into 65535.
void MakeCdf(uint16_t* cdf, const std::vector<double>& shares, int min_width) {
  const double total = std::accumulate(shares.begin(), shares.end(), 0.0);
  std::vector<int> widths;
  for (const double share : shares) {
    // Shares that are all 0 give equal widths.
    const double width = total > 0 ? share / total * 65535 : 65535.0 / shares.size();
    widths.push_back(std::max(static_cast<int>(std::lround(width)), min_width));
  }
  // Lifting narrow symbols makes it positive, rounding can make it either. Shares of 1 and 0 with
  // minimum 16 become 65535 and 16, a surplus of 16, and end as 65519 and 16.
  int surplus = std::accumulate(widths.begin(), widths.end(), 0) - 65535;
  while (surplus != 0) {
    int& widest = *std::max_element(widths.begin(), widths.end());
    // In small steps, so that the widest stay in proportion.
    const int step = surplus > 0 ? std::min(surplus, std::max(widest / 64, 1)) : surplus;
    widest -= step;
    surplus -= step;
  }
  cdf[0] = 0;
  for (size_t s = 0; s < widths.size(); ++s) cdf[s + 1] = static_cast<uint16_t>(cdf[s] + widths[s]);
}

// A width of 32768 is half of 65536 and costs 1 bit, which is 64 with q = 6. A width of 16 costs
// 12 bits, or 768. The width may not be 0, as its logarithm would be infinite.
int16_t SymbolBits(const uint16_t* cdf, int symbol, int q) {
  const double share = (cdf[symbol + 1] - cdf[symbol]) / 65536.0;
  return static_cast<int16_t>(std::lround(-std::log2(share) * (1 << q)));
}

void PinFirstLtpRows(SilkTables* tables) {
  static constexpr int16_t kFirstTaps[5] = {594, 984, 2840, 1021, 669};
  static constexpr int kFirstWidths[3] = {49452, 5087, 2026};
  SilkLtpTables<10>& weak = tables->ltp_weak;
  std::copy_n(kFirstTaps, 5, weak.taps_Q14[0]);

  // The other seven share what is left in their old proportions.
  const double old_rest = 65535.0 - weak.cdf[3];
  // This leaves 8970, of which seven minimum widths take 448. The other 8522 are shared, so a row
  // that had a seventh gets 64 + 1217 = 1281.
  const int rest = 65535 - kFirstWidths[0] - kFirstWidths[1] - kFirstWidths[2];
  int widths[10];
  std::copy_n(kFirstWidths, 3, widths);
  int left = rest - 7 * kMinRowWidth;
  for (int v = 3; v < 10; ++v) {
    const double share = (weak.cdf[v + 1] - weak.cdf[v]) / old_rest;
    // The last row takes what truncation left over, so the cdf still ends at 65535.
    const int extra = v == 9 ? left : static_cast<int>(share * (rest - 7 * kMinRowWidth));
    widths[v] = kMinRowWidth + extra;
    left -= extra;
  }
  for (int v = 0; v < 10; ++v) weak.cdf[v + 1] = static_cast<uint16_t>(weak.cdf[v] + widths[v]);
}

void SetCosts(SilkTables* tables) {
  SetNlsfRates(&tables->nlsf10_voiced, kSilkNlsfStageSizes[0][kSilkVoiced]);
  SetNlsfRates(&tables->nlsf10_unvoiced, kSilkNlsfStageSizes[0][kSilkUnvoiced]);
  SetNlsfRates(&tables->nlsf16_voiced, kSilkNlsfStageSizes[1][kSilkVoiced]);
  SetNlsfRates(&tables->nlsf16_unvoiced, kSilkNlsfStageSizes[1][kSilkUnvoiced]);
  SetLtpBits(&tables->ltp_weak);
  SetLtpBits(&tables->ltp_middle);
  SetLtpBits(&tables->ltp_strong);
  // Row 9 has no price: what follows an escape costs the same at every level.
  for (int level = 0; level < 9; ++level) {
    for (int count = 0; count < 20; ++count) {
      tables->pulse_count_bits_Q6[level][count] =
          SymbolBits(tables->pulse_count_cdf[level], count, 6);
    }
  }
}

std::string SilkTablesSource(const SilkTables& tables, const std::string& origin) {
  // origin becomes one comment line, so it may not contain a line break.
  std::string text = "// " + origin +
                     "\n// Written by tools/train_silk_tables; not edited by hand.\n"
                     "// clang-format off\n"
                     "#include \"modules/audio_coding/codecs/silk/tables.h\"\n\n"
                     "namespace OrvanRTC {\n\nconst SilkTables kSilkTables = {\n";
  SourceWriter writer(&text);
  // Plain arrays can go straight to Value. Records need Write, which knows the order of their
  // fields.
  const auto array = [&](const char* name, const auto& values) {
    writer.Name(name);
    writer.Value(values);
  };
  const auto record = [&](const char* name, const auto& values) {
    writer.Name(name);
    Write(&writer, values);
  };
  // The fields follow in the order of the struct, since the initialiser has no names except in
  // comments.
  array("gain_cdf", tables.gain_cdf);
  array("delta_gain_cdf", tables.delta_gain_cdf);
  record("nlsf10_voiced", tables.nlsf10_voiced);
  record("nlsf10_unvoiced", tables.nlsf10_unvoiced);
  record("nlsf16_voiced", tables.nlsf16_voiced);
  record("nlsf16_unvoiced", tables.nlsf16_unvoiced);
  array("lag_cdf_8kHz", tables.lag_cdf_8kHz);
  array("lag_cdf_12kHz", tables.lag_cdf_12kHz);
  array("lag_cdf_16kHz", tables.lag_cdf_16kHz);
  array("lag_cdf_24kHz", tables.lag_cdf_24kHz);
  array("contour_cdf_8kHz", tables.contour_cdf_8kHz);
  array("contour_cdf", tables.contour_cdf);
  record("ltp_weak", tables.ltp_weak);
  record("ltp_middle", tables.ltp_middle);
  record("ltp_strong", tables.ltp_strong);
  array("pulse_count_cdf", tables.pulse_count_cdf);
  array("pulse_count_bits_Q6", tables.pulse_count_bits_Q6);
  array("split_cdf", tables.split_cdf);
  array("sign_cdf", tables.sign_cdf);
  // Puts the closing brace on a line of its own. The comma after the last field is allowed in an
  // initialiser.
  writer.EndLine();
  text += "};\n\n}  // namespace OrvanRTC\n";
  return text;
}

}  // namespace OrvanRTC
