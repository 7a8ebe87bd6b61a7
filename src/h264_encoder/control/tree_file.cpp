/*
 * Packs the QP offsets of a picture's macroblocks into bytes, and reads such records back from a
 * file, resampled to the present size. Open works out both scales and where the record of each
 * referenced picture lies, and has to succeed before Read. Read unpacks one record and filters it
 * across, then down.
 */
#include "h264_encoder/control/tree_file.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

namespace OrvanRTC {

std::vector<uint8_t> h264_tree_record(const h264_t* h) {
  std::vector<uint8_t> record = {static_cast<uint8_t>(h->sh.i_type)};
  record.reserve(1 + 2 * size_t{1} * h->mb.i_mb_count);
  for (int mb = 0; mb < h->mb.i_mb_count; ++mb) {
    // An offset of -1.5 becomes -384, stored as the bytes FE 80. Without the clamp, a value beyond
    // 16 bits would make the conversion undefined.
    const float offset = std::clamp(h->fenc->f_qp_offset[mb] * 256, -32768.0f, 32767.0f);
    const auto bits = static_cast<uint16_t>(static_cast<int16_t>(offset));
    record.push_back(static_cast<uint8_t>(bits >> 8));
    record.push_back(static_cast<uint8_t>(bits));
  }
  return record;
}

TreeFile::~TreeFile() {
  if (file_) std::fclose(file_);
}

bool TreeFile::Open(const std::string& path, const h264_statistics_t& statistics, int width,
                    int height) {
  x_ = MakeScale(statistics.i_width, width);
  y_ = MakeScale(statistics.i_height, height);
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) return false;
  file_ = std::fopen(path.c_str(), "rb");
  if (!file_) return false;

  const std::vector<ratecontrol_entry_t>& entries = statistics.entries;
  std::vector<int> coded(entries.size());  // input pictures in the order of coding
  // Turns places in the coding order into input numbers; this needs each place taken exactly once.
  for (size_t i = 0; i < entries.size(); ++i) coded[entries[i].i_coded] = static_cast<int>(i);
  // At 640x360 that is 1 + 2 * 920 = 1841 bytes.
  const int64_t record = 1 + int64_t{2} * x_.source * y_.source;
  place_.assign(entries.size(), -1);
  int64_t place = 0;
  for (const int i : coded) {
    // Pictures nothing refers to have no record and take no room in the file.
    if (!entries[i].IsReference()) continue;
    if (fseeko(file_, place, SEEK_SET) != 0 || std::fgetc(file_) != entries[i].SliceType())
      return false;
    // Points past the type byte, straight at the offsets.
    place_[i] = place + 1;
    place += record;
  }
  // The size must match exactly, so a file cut short or with more behind it is refused.
  return static_cast<int64_t>(std::filesystem::file_size(path, error)) == place && !error;
}

TreeFile::Scale TreeFile::MakeScale(int source_samples, int target_samples) {
  Scale scale = {(source_samples + 15) / 16, (target_samples + 15) / 16, 1, {}, {}};
  if (scale.source == scale.target) return scale;
  const double step = static_cast<double>(source_samples) / target_samples;
  const double sharpness = std::min(1 / step, 1.0);
  // Shrinking widens the filter so that each source macroblock counts. From 1280 to 640 samples,
  // 80 macroblocks become 40 with 1 + 199 / 40 = 5 taps.
  scale.taps = step > 1 ? 1 + (2 * scale.source + scale.target - 1) / scale.target : 3;
  for (int i = 0; i < scale.target; ++i) {
    // The middle of the target macroblock, in source macroblocks. In that example the first lies
    // at 0.5, and its taps from -1 on weigh 0.125, 0.375, 0.375, 0.125 and 0.
    const double centre = 0.5 * step - 0.5 + i * step;
    const int first = static_cast<int>(centre - (scale.taps - 2) * 0.5);
    std::vector<double> weights(scale.taps);
    double sum = 0;
    for (int k = 0; k < scale.taps; ++k)
      sum += weights[k] = std::max(1 - std::abs(first + k - centre) * sharpness, 0.0);
    scale.first.push_back(first);
    // Weights that add up to 1 keep an even field of offsets as it is.
    for (const double weight : weights) scale.weights.push_back(static_cast<float>(weight / sum));
  }
  return scale;
}

float TreeFile::Tap(const Scale& scale, int at, const float* samples, int stride) {
  if (scale.source == scale.target) return samples[at * stride];
  float sum = 0;
  for (int k = 0; k < scale.taps; ++k) {
    // Taps beyond the edge repeat the outermost macroblock.
    const int from = std::clamp(scale.first[at] + k, 0, scale.source - 1);
    sum += scale.weights[at * scale.taps + k] * samples[from * stride];
  }
  return sum;
}

// The array must hold one float for each macroblock of the present size. A picture without a
// record has place -1, where seeking fails.
bool TreeFile::Read(int i, float* offsets) {
  std::vector<uint8_t> bytes(size_t{2} * x_.source * y_.source);
  if (fseeko(file_, place_[i], SEEK_SET) != 0 ||
      std::fread(bytes.data(), 1, bytes.size(), file_) != bytes.size()) {
    return false;
  }
  std::vector<float> source(bytes.size() / 2);
  for (size_t mb = 0; mb < source.size(); ++mb) {
    const auto value = static_cast<int16_t>(bytes[2 * mb] << 8 | bytes[2 * mb + 1]);
    source[mb] = static_cast<float>(value) / 256;
  }
  // Already of the new width, but still of the old height.
  std::vector<float> rows(size_t{1} * x_.target * y_.source);
  for (int y = 0; y < y_.source; ++y) {
    for (int x = 0; x < x_.target; ++x)
      rows[y * x_.target + x] = Tap(x_, x, &source[y * x_.source], 1);
  }
  for (int y = 0; y < y_.target; ++y) {
    for (int x = 0; x < x_.target; ++x)
      offsets[y * x_.target + x] = Tap(y_, y, &rows[x], x_.target);
  }
  return true;
}

}  // namespace OrvanRTC
