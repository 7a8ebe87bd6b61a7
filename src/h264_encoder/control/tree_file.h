// Offsets by macroblock of all pictures that others refer to, kept from a first pass: for each, in
// the order of coding, a byte with its slice type and 16 bits a macroblock (big-endian, 1/256 QP).
#ifndef H264_ENCODER_CONTROL_TREE_FILE_H_
#define H264_ENCODER_CONTROL_TREE_FILE_H_

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "h264_encoder/control/statistics.h"

namespace OrvanRTC {

std::vector<uint8_t> h264_tree_record(const h264_t* h);

class TreeFile {
 public:
  TreeFile() = default;
  ~TreeFile();
  TreeFile(const TreeFile&) = delete;
  TreeFile& operator=(const TreeFile&) = delete;

  // False unless it has a record of the right type for each picture. The present size is in
  // samples, as that of the first pass.
  bool Open(const std::string& path, const h264_statistics_t& statistics, int width, int height);

  // For input picture i; false when it can't be read.
  bool Read(int i, float* offsets);

 private:
  // How one dimension of the first pass becomes one of the second.
  struct Scale {
    int source, target;  // macroblocks
    int taps;
    std::vector<float> weights;  // `taps` for each macroblock
    std::vector<int> first;      // macroblock of the first pass
  };
  static Scale MakeScale(int source, int target);
  static float Tap(const Scale& scale, int at, const float* samples, int stride);

  std::FILE* file_ = nullptr;
  std::vector<int64_t> place_;  // of each input picture's record, -1 for none
  Scale x_ = {};
  Scale y_ = {};
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_CONTROL_TREE_FILE_H_
