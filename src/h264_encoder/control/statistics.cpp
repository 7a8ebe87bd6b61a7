/*
 * Turns what a first pass learned about each picture into a line of text, and such text back into
 * entries. h264_statistics_record formats the picture just coded, and h264_statistics_parse takes
 * the whole text apart with Fields, one record up to each semicolon, and files it under its input
 * number. Records may therefore stand in any order, but the numbers must have no gaps or repeats.
 * Writer and parser share the names, order and bounds of the fields, so a change to one needs the
 * same change in the other.
 */
#include "h264_encoder/control/statistics.h"

#include <algorithm>
#include <charconv>
#include <iomanip>
#include <locale>
#include <sstream>

namespace OrvanRTC {
namespace {

// At this size a picture has 1024 x 1024 macroblocks, so the counts of 8x8 blocks, up to four
// times that, fit an int.
constexpr int kMaxSize = 16384;
constexpr std::string_view kHead = "#options:";
// A letter's place here is its index into the tables of SliceType and FrameType, so the three must
// keep the same order.
constexpr std::string_view kTypes = "IiPBb";

// Takes fields apart, each once and in its place. The first that doesn't fit spoils the rest.
class Fields {
 public:
  explicit Fields(std::string_view text) : text_(text) {}

  bool Failed() const { return failed_; }
  // Blanks don't count.
  bool AtEnd() {
    while (!text_.empty() && std::isspace(static_cast<unsigned char>(text_.front())))
      text_.remove_prefix(1);
    return text_.empty();
  }
  // Leading blanks are skipped even if the word isn't there. A missing word is no failure, which
  // makes this the test for optional parts.
  bool Accept(std::string_view word) {
    if (failed_ || AtEnd() || !text_.starts_with(word)) return false;
    text_.remove_prefix(word.size());
    return true;
  }
  // For words that must be there; once failed, it stays failed.
  void Expect(std::string_view word) { failed_ |= !Accept(word); }

  template <typename Number>
  Number Take(Number lowest, Number highest) {
    Number number{};
    // Takes no account of the locale and doesn't skip blanks, so a blank before a number must be
    // passed by AtEnd first. A number too large for its type is an error.
    const auto [end, error] = std::from_chars(text_.data(), text_.data() + text_.size(), number);
    // Comparisons with what is no number are false.
    if (error != std::errc() || !(number >= lowest && number <= highest)) failed_ = true;
    // The lowest value stands in after a failure, so callers can read on and check once at the
    // end.
    if (failed_) return lowest;
    text_.remove_prefix(end - text_.data());
    return number;
  }
  template <typename Number>
  Number Take(std::string_view name, Number lowest, Number highest) {
    Expect(name);
    return Take(lowest, highest);
  }
  char OneOf(std::string_view name, std::string_view letters) {
    Expect(name);
    if (failed_ || text_.empty() || letters.find(text_.front()) == letters.npos) {
      failed_ = true;
      return letters.front();
    }
    const char letter = text_.front();
    text_.remove_prefix(1);
    return letter;
  }
  // A sign doesn't count as the start of a number here.
  bool AtNumber() {
    return !AtEnd() && (std::isdigit(static_cast<unsigned char>(text_.front())) != 0);
  }

 private:
  std::string_view text_;
  bool failed_ = false;
};

// "5,30,-2" gives luma a denominator of 5, a scale of 30 and an offset of -2. Chroma is there as a
// whole or not at all, with one denominator for U and V.
void TakeWeights(Fields* fields, ratecontrol_entry_t* entry) {
  const auto weight = [fields](int32_t(&values)[2]) {
    for (int32_t& value : values) value = fields->Take(",", -128, 127);
  };
  entry->i_weight_denom[0] = fields->Take(0, 7);
  weight(entry->weight[0]);
  if (!fields->Accept(",")) return;
  entry->i_weight_denom[1] = fields->Take(0, 7);
  weight(entry->weight[1]);
  weight(entry->weight[2]);
}

// One record, of a picture with so many macroblocks; its number goes to `input`.
std::optional<ratecontrol_entry_t> ParseRecord(std::string_view text, int count, int mbs,
                                               int* input) {
  Fields fields(text);
  ratecontrol_entry_t entry = {};
  *input = fields.Take("in:", 0, count - 1);
  entry.i_coded = fields.Take("out:", 0, count - 1);
  entry.type = fields.OneOf("type:", kTypes);
  entry.i_duration = fields.Take<int64_t>("dur:", 1, INT32_MAX);
  entry.i_cpb_duration = fields.Take<int64_t>("cpbdur:", 1, INT32_MAX);
  entry.qp = fields.Take<double>("q:", 0, QP_MAX);
  entry.qp_aq = fields.Take<double>("aq:", 0, QP_MAX);
  entry.tex_bits = fields.Take("tex:", 0, INT32_MAX);
  entry.mv_bits = fields.Take("mv:", 0, INT32_MAX);
  entry.misc_bits = fields.Take("misc:", 0, INT32_MAX);
  entry.i_count = fields.Take("imb:", 0, mbs);
  entry.p_count = fields.Take("pmb:", 0, mbs);
  entry.s_count = fields.Take("smb:", 0, mbs);
  entry.direct_mode = fields.OneOf("d:", "-st");
  fields.Expect("ref:");
  // Four 8x8 blocks a macroblock bound each count. AtNumber also skips the blank in front. Numbers
  // beyond H264_REF_MAX are left in the text and make the check for its end fail.
  while (!fields.Failed() && fields.AtNumber() && entry.refcount.size() < H264_REF_MAX)
    entry.refcount.push_back(fields.Take(0, 4 * mbs));
  // Set before the optional weights, so what the record lacks stays at -1.
  entry.i_weight_denom[0] = entry.i_weight_denom[1] = -1;
  if (fields.Accept("w:")) TakeWeights(&fields, &entry);
  // Text left over spoils the record, as does having more macroblocks of the three kinds than the
  // picture holds.
  if (fields.Failed() || !fields.AtEnd() || entry.i_count + entry.p_count + entry.s_count > mbs)
    return std::nullopt;
  return entry;
}

// There are as many entries as possible places, and ParseRecord keeps i_coded in range, so no
// repeat also means no gap. TreeFile::Open builds its order of coding on that.
bool EachOnce(const std::vector<ratecontrol_entry_t>& entries) {
  std::vector<bool> seen(entries.size());
  for (const ratecontrol_entry_t& entry : entries) {
    if (seen[entry.i_coded]) return false;
    seen[entry.i_coded] = true;
  }
  return true;
}

}  // namespace

// The type must be one of kTypes, which ParseRecord makes sure of; another letter would index past
// the table.
int ratecontrol_entry_t::SliceType() const {
  constexpr int kSliceTypes[] = {SLICE_TYPE_I, SLICE_TYPE_I, SLICE_TYPE_P, SLICE_TYPE_B,
                                 SLICE_TYPE_B};
  return kSliceTypes[kTypes.find(type)];
}

int ratecontrol_entry_t::FrameType() const {
  constexpr int kFrameTypes[] = {H264_TYPE_IDR, H264_TYPE_I, H264_TYPE_P, H264_TYPE_BREF,
                                 H264_TYPE_B};
  return kFrameTypes[kTypes.find(type)];
}

std::optional<h264_statistics_t> h264_statistics_parse(std::string_view text) {
  h264_statistics_t statistics = {};
  const size_t line = text.find('\n');
  if (line == text.npos) return std::nullopt;
  Fields head(text.substr(0, line));
  head.Expect(kHead);
  // Passes the blank before the width, which Take would not.
  head.AtEnd();
  statistics.i_width = head.Take(1, kMaxSize);
  statistics.i_height = head.Take("x", 1, kMaxSize);
  if (head.Failed()) return std::nullopt;
  // The line is kept whole, with its head and size; h264_statistics_option looks for the blank
  // before a name.
  statistics.options = text.substr(0, line);
  text.remove_prefix(line + 1);

  // Counted first because the number of records bounds the input and coding numbers in each.
  const auto count = static_cast<size_t>(std::count(text.begin(), text.end(), ';'));
  // Each takes a hundred bytes, so a number fits.
  if (count == 0 || count > INT32_MAX) return std::nullopt;
  // Partly covered macroblocks count: 640x360 gives 40 x 23 = 920.
  const int mbs = (statistics.i_width + 15) / 16 * ((statistics.i_height + 15) / 16);
  statistics.entries.resize(count);
  std::vector<bool> seen(count);
  for (size_t i = 0; i < count; ++i) {
    const size_t end = text.find(';');
    int input;
    std::optional<ratecontrol_entry_t> entry =
        ParseRecord(text.substr(0, end), static_cast<int>(count), mbs, &input);
    // ParseRecord sets the input number within range even when it fails. A repeat would overwrite
    // an earlier record.
    if (!entry || seen[input]) return std::nullopt;
    seen[input] = true;
    statistics.entries[input] = std::move(*entry);
    text.remove_prefix(end + 1);
  }
  // After the last semicolon only blanks may follow.
  if (!Fields(text).AtEnd() || !EachOnce(statistics.entries)) return std::nullopt;
  return statistics;
}

std::optional<std::string> h264_statistics_option(const h264_statistics_t& statistics,
                                                  std::string_view name) {
  // The blank and the equals sign keep a name from matching inside a longer one. Looking up "fps"
  // in " fps=25/1 timebase=1/25" gives "25/1".
  const std::string key = " " + std::string(name) + "=";
  const size_t at = statistics.options.find(key);
  if (at == std::string::npos) return std::nullopt;
  const size_t start = at + key.size();
  // For the last option no blank is found, and the huge length is cut at the end of the line.
  return statistics.options.substr(start, statistics.options.find(' ', start) - start);
}

std::string h264_statistics_record(const h264_t* h, const ratecontrol_entry_t* earlier) {
  const h264_frame_t& fenc = *h->fenc;
  const h264_frame_t& fdec = *h->fdec;
  const h264_frame_stat_t& stat = h->stat.frame;
  const int* const mbs = stat.i_mb_count;
  const int skipped = mbs[P_SKIP] + mbs[B_SKIP];
  const int intra = mbs[I_4x4] + mbs[I_8x8] + mbs[I_16x16] + mbs[I_PCM];
  char type = fdec.i_poc == 0 ? 'I' : 'i';
  if (h->sh.i_type == SLICE_TYPE_P) type = 'P';
  if (h->sh.i_type == SLICE_TYPE_B) type = fenc.b_kept_as_ref ? 'B' : 'b';
  const int32_t(&direct)[2] = stat.i_direct_score;
  char choice = '-';
  // Notes of an earlier pass are handed on unchanged. Otherwise only a B slice in auto mode with
  // unequal scores has a choice to note: scores of 120 and 300 give 's'.
  if (earlier) {
    choice = earlier->direct_mode;
  } else if (h->mb.b_direct_auto && h->sh.i_type == SLICE_TYPE_B && direct[0] != direct[1]) {
    choice = direct[1] > direct[0] ? 's' : 't';
  }

  std::ostringstream line;
  line.exceptions(std::ios::badbit);  // without memory, rather than end early
  // Another locale might write decimal commas or group digits, which the parser would refuse.
  line.imbue(std::locale::classic());
  // Inter macroblocks are what remains after intra and skipped ones, so the three add up to the
  // picture. Negative misc bits are raised to 0, the parser's lower bound.
  line << std::fixed << std::setprecision(2) << "in:" << fenc.i_frame << " out:" << h->i_frame
       << " type:" << type << " dur:" << fenc.i_duration << " cpbdur:" << fenc.i_cpb_duration
       << " q:" << fdec.f_qp_avg_rc << " aq:" << fdec.f_qp_avg_aq << " tex:" << stat.i_tex_bits
       << " mv:" << stat.i_mv_bits << " misc:" << std::max(stat.i_misc_bits, 0) << " imb:" << intra
       << " pmb:" << h->mb.i_mb_count - intra - skipped << " smb:" << skipped << " d:" << choice
       << " ref:";
  // With a single reference the counts of this pass are used even if there are earlier ones.
  if (earlier && h->i_ref[0] > 1) {
    for (const int32_t count : earlier->refcount) line << count << ' ';
  } else {
    for (int i = 0; i < h->i_ref[0]; ++i) line << stat.i_mb_count_ref[0][i] << ' ';
  }
  const h264_weight_t(&weight)[3] = h->sh.weight[0];
  if (h->sh.i_type == SLICE_TYPE_P && weight[0].weight_fn) {
    line << "w:" << weight[0].denominator << ',' << weight[0].scale << ',' << weight[0].offset;
    // U's denominator is written for both planes, and h264_weighted_pred_init has filled in the
    // plane without a weight.
    if (weight[1].weight_fn || weight[2].weight_fn) {
      line << ',' << weight[1].denominator;
      for (const int plane : {1, 2})
        line << ',' << weight[plane].scale << ',' << weight[plane].offset;
    }
  }
  line << ";\n";
  return line.str();
}

}  // namespace OrvanRTC
