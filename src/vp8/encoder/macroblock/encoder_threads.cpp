/*
 * Spreads the rows of a frame over threads that live as long as the encoder's settings need them,
 * and runs the loop filter on one more. The driver starts each thread through a semaphore and
 * waits on another for its end, so the threads sleep between frames. Row threads work on copies of
 * the macroblock record, whose statistics are added up afterwards. Within a frame, rows keep their
 * distance through the counters in progress.
 */
#include "vp8/encoder/macroblock/encoder_threads.h"

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <memory>
#include <new>
#include <semaphore>
#include <system_error>
#include <thread>
#include <type_traits>
#include <vector>

#include "vp8/encoder/control/frame_driver.h"
#include "vp8/encoder/macroblock/encode_frame.h"
#include "vp8/encoder/macroblock/encode_macroblock.h"

namespace OrvanRTC {

// The driver's thread owns all of it; the others work between a semaphore that starts them and one
// that says that they are done.
struct vp8_encoder_threads {
  // Held by pointer in the list, because its thread keeps the address and a semaphore can't be
  // moved.
  struct RowThread {
    vp8_macroblock x = {};
    std::counting_semaphore<> start{0};
    std::thread thread;
  };

  std::vector<std::unique_ptr<RowThread>> row_threads;
  std::unique_ptr<std::atomic<int32_t>[]> progress;  // finished columns, by row
  std::counting_semaphore<> rows_done{0};
  std::atomic<bool> stopping{false};

  std::thread filter_thread;
  std::counting_semaphore<> start_filter{0}, level_known{0}, filter_done{0};
  // What the driver has not yet waited for.
  bool awaits_level = false, awaits_filter = false;
};

namespace {

// Deals out rows in turn. With two row threads the step is 3: the caller codes rows 0, 3, 6, the
// first thread 1, 4, 7 and the second 2, 5, 8.
void CodeRows(vp8_comp* cpi, vp8_macroblock* x, int first) {
  const int step = static_cast<int>(cpi->threads->row_threads.size()) + 1;
  for (int row = first; row < cpi->common.mb_rows; row += step) vp8_encode_mb_row(cpi, x, row);
}

void RunRowThread(vp8_comp* cpi, vp8_encoder_threads* threads, vp8_encoder_threads::RowThread* own,
                  int first_row) {
  for (;;) {
    own->start.acquire();
    // Shutting down uses the same semaphore as a new frame, so the flag is looked at after every
    // wake-up.
    if (threads->stopping) return;
    CodeRows(cpi, &own->x, first_row);
    threads->rows_done.release();
  }
}

void RunFilterThread(vp8_comp* cpi, vp8_encoder_threads* threads) {
  for (;;) {
    threads->start_filter.acquire();
    if (threads->stopping) return;
    vp8_loopfilter_frame(cpi);
    threads->filter_done.release();
  }
}

// Adds arrays of any depth element by element, calling itself for each inner array.
template <size_t count, typename T>
void Add(T (&to)[count], const T (&from)[count]) {
  for (size_t i = 0; i < count; ++i) {
    if constexpr (std::is_array_v<T>) {
      Add(to[i], from[i]);
    } else {
      to[i] += from[i];
    }
  }
}

void Merge(const vp8_macroblock& from, vp8_macroblock* to) {
  const vp8_frame_statistics& f = from.statistics;
  vp8_frame_statistics& t = to->statistics;
  Add(t.token, f.token);
  Add(t.luma_mode, f.luma_mode);
  Add(t.chroma_mode, f.chroma_mode);
  Add(t.mv, f.mv);
  Add(t.reference, f.reference);
  Add(t.segment, f.segment);
  t.skip_true += f.skip_true;
  t.total_rate += f.total_rate;
  Add(to->error_bins, from.error_bins);
}

// Threads besides the caller's. With 4 threads set, 8 cores, 40 columns and a sync range of 4 it
// is min(3, 9) = 3; with 8 columns it is 8 / 4 - 1 = 1, as a narrow frame gives rows little room
// to overlap.
int RowThreadCount(const vp8_comp* cpi) {
  const int cores = cpi->common.processor_core_count;
  const int threads = std::min(cpi->config.threads, cores) - 1;
  return std::max(std::min(threads, cpi->common.mb_cols / cpi->sync_range - 1), 0);
}

// A thread that can't be had costs speed, nothing else.
template <typename Body>
bool Start(std::thread* thread, const Body& body) {
  try {
    *thread = std::thread(body);
    return true;
  } catch (const std::system_error&) {
    return false;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// Null without memory: one thread does it all, too.
std::unique_ptr<vp8_encoder_threads> MakeThreads(int row_threads, int rows) {
  try {
    auto threads = std::make_unique<vp8_encoder_threads>();
    threads->progress = std::make_unique<std::atomic<int32_t>[]>(static_cast<size_t>(rows));
    for (int i = 0; i < row_threads; ++i) {
      threads->row_threads.push_back(std::make_unique<vp8_encoder_threads::RowThread>());
    }
    return threads;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace

void vp8_create_encoder_threads(vp8_comp* cpi) {
  const int count = RowThreadCount(cpi);
  // Without row threads there is no filter thread either.
  if (count == 0) return;
  std::unique_ptr<vp8_encoder_threads> threads = MakeThreads(count, cpi->common.mb_rows);
  if (!threads) return;
  vp8_encoder_threads* const shared = threads.get();
  int started = 0;
  for (const auto& row_thread : threads->row_threads) {
    vp8_encoder_threads::RowThread* const own = row_thread.get();
    // Row 0 belongs to the caller, so the threads begin at 1.
    const int first_row = started + 1;
    if (!Start(&own->thread, [=] { RunRowThread(cpi, shared, own, first_row); })) break;
    ++started;
  }
  // Drops the records whose threads didn't start. CodeRows takes its step from this size, so it
  // must be final before the first frame, or rows would be left out.
  threads->row_threads.resize(static_cast<size_t>(started));
  // May fail: filter_thread is then not joinable, and vp8_start_loop_filter answers false.
  Start(&threads->filter_thread, [cpi, shared] { RunFilterThread(cpi, shared); });
  cpi->threads = threads.release();
}

void vp8_remove_encoder_threads(vp8_comp* cpi) {
  if (!cpi->threads) return;
  // The filter must be idle first, since it works on cpi. The flag is then set before any
  // semaphore is released, so that a woken thread finds it and returns.
  vp8_wait_for_loop_filter(cpi);
  const std::unique_ptr<vp8_encoder_threads> threads(cpi->threads);
  threads->stopping = true;
  for (const auto& row_thread : threads->row_threads) {
    row_thread->start.release();
    row_thread->thread.join();
  }
  if (threads->filter_thread.joinable()) {
    threads->start_filter.release();
    threads->filter_thread.join();
  }
  cpi->threads = nullptr;
}

void vp8_encode_rows_in_threads(vp8_comp* cpi) {
  vp8_encoder_threads& threads = *cpi->threads;
  // Must be back at zero before any thread starts, or a row would take the last frame's progress
  // for this one's.
  for (int row = 0; row < cpi->common.mb_rows; ++row) threads.progress[row] = 0;
  for (const auto& row_thread : threads.row_threads) {
    row_thread->x = cpi->mb;
    // The copied block pointers still lead into cpi->mb, so they are set again for the copy.
    vp8_setup_block_ptrs(&row_thread->x);
    row_thread->start.release();
  }
  CodeRows(cpi, &cpi->mb, 0);
  // Takes one release per thread, in whatever order they finish; the records can be read after
  // that.
  for (size_t i = 0; i < threads.row_threads.size(); ++i) threads.rows_done.acquire();
  for (const auto& row_thread : threads.row_threads) Merge(row_thread->x, &cpi->mb);
}

void vp8_wait_for_row_above(const vp8_comp* cpi, int mb_row, int mb_col) {
  if (!cpi->threads || mb_row == 0) return;
  const std::atomic<int32_t>& above = cpi->threads->progress[mb_row - 1];
  // Up to the macroblock above-right of the last one before the next look.
  const int needed = std::min(mb_col + cpi->sync_range + 1, cpi->common.mb_cols + 1);
  while (above.load(std::memory_order_acquire) < needed) std::this_thread::yield();
}

void vp8_report_progress(const vp8_comp* cpi, int mb_row, int finished_columns) {
  if (!cpi->threads) return;
  // Pairs with the acquiring load in vp8_wait_for_row_above: whoever sees the count also sees the
  // samples and modes written before it.
  cpi->threads->progress[mb_row].store(finished_columns, std::memory_order_release);
}

bool vp8_start_loop_filter(vp8_comp* cpi) {
  if (!cpi->threads || !cpi->threads->filter_thread.joinable()) return false;
  cpi->threads->awaits_level = cpi->threads->awaits_filter = true;
  cpi->threads->start_filter.release();
  return true;
}

void vp8_release_filter_level(vp8_comp* cpi) {
  if (cpi->threads && cpi->threads->filter_thread.joinable()) cpi->threads->level_known.release();
}

void vp8_wait_for_filter_level(vp8_comp* cpi) {
  if (!cpi->threads || !cpi->threads->awaits_level) return;
  cpi->threads->level_known.acquire();
  // Clearing the flag lets a second call return at once instead of waiting for a release that
  // won't come.
  cpi->threads->awaits_level = false;
}

void vp8_wait_for_loop_filter(vp8_comp* cpi) {
  // Takes the level's release first, so that none is left over to end the wait of a later frame
  // too early.
  vp8_wait_for_filter_level(cpi);
  if (!cpi->threads || !cpi->threads->awaits_filter) return;
  cpi->threads->filter_done.acquire();
  cpi->threads->awaits_filter = false;
}

}  // namespace OrvanRTC
