/*
 * Spreads the macroblock rows of a frame over the calling thread and a set of workers that sleep
 * on a semaphore between frames. DecodeRows gives each worker in use a copy of the macroblock
 * state, wakes it, decodes its own share and then waits for one done signal per worker. Meanwhile
 * per-row progress counters keep each row behind the one above, in decoding and in filtering.
 * Borders are extended once all have finished.
 */
#include "vp8/decoder/row_threads.h"

#include <algorithm>
#include <new>
#include <system_error>
#include <utility>

namespace OrvanRTC {
namespace {

constexpr uint32_t kMostThreads = 8;

// The acquire load pairs with the release stores in DecodeRow and FilterRow, so samples written
// before a count was raised are visible here.
void WaitFor(const std::atomic<int>& progress, int wanted) {
  while (progress.load(std::memory_order_acquire) < wanted) std::this_thread::yield();
}

int SyncRange(int width) { return width < 640 ? 1 : width <= 1280 ? 8 : width <= 2560 ? 16 : 32; }

}  // namespace

Vp8RowThreads* Vp8RowThreads::Create(vp8d_comp* pbi, uint32_t threads) {
  threads =
      std::min({threads, static_cast<uint32_t>(pbi->common.processor_core_count), kMostThreads});
  if (threads < 2) return nullptr;
  std::unique_ptr<Vp8RowThreads> group(new (std::nothrow) Vp8RowThreads(pbi));
  if (!group) return nullptr;
  // Without memory or threads for more, those that there are go on.
  try {
    // Reserved first, so that push_back cannot throw and destroy a worker whose thread is already
    // running.
    group->workers_.reserve(threads);
    for (uint32_t i = 1; i < threads; ++i) {
      auto worker = std::make_unique<Worker>();
      worker->thread = std::thread(
          [owner = group.get(), own = worker.get(), i] { owner->Run(own, static_cast<int>(i)); });
      group->workers_.push_back(std::move(worker));
    }
  } catch (const std::system_error&) {
  } catch (const std::bad_alloc&) {
  }
  group->used_workers_ = static_cast<int>(group->workers_.size());
  return group->workers_.empty() ? nullptr : group.release();
}

Vp8RowThreads::~Vp8RowThreads() {
  // Set before the wake-up, so that a woken worker leaves instead of decoding.
  ending_ = true;
  for (const auto& worker : workers_) worker->start.release();
  for (const auto& worker : workers_) worker->thread.join();
}

void Vp8RowThreads::Run(Worker* worker, int first_row) {
  for (;;) {
    worker->start.acquire();
    if (ending_) return;
    DecodeEveryNthRow(first_row, &worker->mb);
    done_.release();
  }
}

bool Vp8RowThreads::PrepareProgress() {
  const int rows = pbi_.common.mb_rows;
  if (rows_ < rows) {
    progress_.reset(new (std::nothrow) Progress[rows]);
    rows_ = progress_ ? rows : 0;
  }
  for (int row = 0; row < std::min(rows, rows_); ++row) {
    progress_[row].decoded = 0;
    progress_[row].filtered = 0;
  }
  return rows_ >= rows;
}

bool Vp8RowThreads::DecodeRows() {
  // Rows of one partition must follow one another, so 4 partitions keep at most 4 threads busy,
  // the caller and 3 workers.
  used_workers_ = std::min(used_workers_, (1 << pbi_.common.log2_token_partitions) - 1);
  if (!PrepareProgress()) return vp8_decode_mb_rows(&pbi_);
  sync_range_ = SyncRange(16 * pbi_.common.mb_cols);

  for (int i = 0; i < used_workers_; ++i) {
    workers_[i]->mb = pbi_.mb;
    // The copied block pointers still lead into pbi_.mb and must be turned to the worker's own
    // buffers.
    vp8_setup_block_dptrs(&workers_[i]->mb);
    workers_[i]->start.release();
  }
  DecodeEveryNthRow(0, &pbi_.mb);
  for (int i = 0; i < used_workers_; ++i) done_.acquire();

  bool damaged = pbi_.mb.corrupted;
  for (int i = 0; i < used_workers_; ++i) damaged |= workers_[i]->mb.corrupted;
  // Not earlier: rows still being decoded read the samples placed left of the picture.
  vp8_yv12_extend_frame_borders(pbi_.frames[0]);
  return damaged;
}

void Vp8RowThreads::DecodeEveryNthRow(int first, vp8_macroblockd* xd) {
  const int rows = pbi_.common.mb_rows;
  for (int row = first; row < rows; row += used_workers_ + 1) {
    DecodeRow(row, xd);
    // The row above has served this one's intra prediction and may change now.
    if (pbi_.common.filter_level == 0) continue;
    if (row > 0) FilterRow(row - 1);
    if (row == rows - 1) FilterRow(row);
  }
}

void Vp8RowThreads::DecodeRow(int row, vp8_macroblockd* xd) {
  const int columns = pbi_.common.mb_cols;
  const int partitions = 1 << pbi_.common.log2_token_partitions;
  // The row before in the same partition may be another thread's.
  if (row >= partitions) WaitFor(progress_[row - partitions].decoded, columns);

  vp8_entropy_context left_context;
  vp8_start_row(&pbi_, xd, row, &left_context);
  for (int column = 0; column < columns; ++column) {
    if (row > 0 && column % sync_range_ == 0) {  // above-right included
      // With a range of 8, column 16 waits for 25 macroblocks, enough for columns 16 to 23 and the
      // one above-right of the last.
      WaitFor(progress_[row - 1].decoded, std::min(column + sync_range_ + 1, columns));
    }
    vp8_decode_macroblock(&pbi_, xd, row, column, &pbi_.token_bool_decoders[row % partitions]);
    progress_[row].decoded.store(column + 1, std::memory_order_release);
  }
}

void Vp8RowThreads::FilterRow(int row) {
  const int columns = pbi_.common.mb_cols;
  for (int column = 0; column < columns; ++column) {
    // The top edge changes samples of the row above, which its own filter must have left.
    if (row > 0) WaitFor(progress_[row - 1].filtered, std::min(column + 2, columns));
    vp8_filter_macroblock(&pbi_, row, column);
    progress_[row].filtered.store(column + 1, std::memory_order_release);
  }
}

}  // namespace OrvanRTC
