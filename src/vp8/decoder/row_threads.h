// Decodes the macroblock rows of a frame on several threads: each takes every n-th row and follows
// the row above at a short distance.
#ifndef VP8_DECODER_ROW_THREADS_H_
#define VP8_DECODER_ROW_THREADS_H_

#include <atomic>
#include <memory>
#include <semaphore>
#include <thread>
#include <vector>

#include "vp8/decoder/vp8_decoder.h"

namespace OrvanRTC {

class Vp8RowThreads {
 public:
  // Null when one thread is all there is, or can be had.
  static Vp8RowThreads* Create(vp8d_comp* pbi, uint32_t threads);
  ~Vp8RowThreads();

  Vp8RowThreads(const Vp8RowThreads&) = delete;
  Vp8RowThreads& operator=(const Vp8RowThreads&) = delete;

  // All rows of the decoder's frame, borders included. The calling thread takes its share, and
  // returns when all others are done. True when something was damaged.
  bool DecodeRows();

 private:
  struct Worker {
    vp8_macroblockd mb;
    std::binary_semaphore start{0};
    std::thread thread;
  };
  // How many macroblocks of a row are done, from the left.
  struct Progress {
    std::atomic<int> decoded;
    std::atomic<int> filtered;
  };

  explicit Vp8RowThreads(vp8d_comp* pbi) : pbi_(*pbi) {}

  bool PrepareProgress();
  void Run(Worker* worker, int first_row);
  void DecodeEveryNthRow(int first, vp8_macroblockd* xd);
  void DecodeRow(int row, vp8_macroblockd* xd);
  void FilterRow(int row);

  vp8d_comp& pbi_;
  std::vector<std::unique_ptr<Worker>> workers_;
  std::counting_semaphore<> done_{0};
  std::atomic<bool> ending_ = false;

  // Of the present frame; set before the workers start on it.
  int used_workers_ = 0;  // only ever lowered, to one below the number of token partitions
  int sync_range_ = 1;    // macroblocks between two looks at the row above
  int rows_ = 0;
  std::unique_ptr<Progress[]> progress_;
};

}  // namespace OrvanRTC

#endif  // VP8_DECODER_ROW_THREADS_H_
