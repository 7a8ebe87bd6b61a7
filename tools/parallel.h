// Work on all cores with the same result every time: the pieces never depend on the cores.
#ifndef TOOLS_PARALLEL_H_
#define TOOLS_PARALLEL_H_

#include <algorithm>
#include <atomic>
#include <functional>
#include <thread>
#include <utility>
#include <vector>

namespace OrvanRTC {

// Calls job(0) ... job(count - 1), each once, in any order.
inline void RunJobs(int count, const std::function<void(int)>& job) {
  std::atomic<int> next{0};
  const auto work = [&] {
    for (int i = next++; i < count; i = next++) job(i);
  };
  const int cores = std::max(static_cast<int>(std::thread::hardware_concurrency()), 1);
  std::vector<std::thread> threads;
  for (int i = 1; i < std::min(cores, count); ++i) threads.emplace_back(work);
  work();
  for (std::thread& thread : threads) thread.join();
}

// Sums add(&sum, item) over all items. Sum starts value-initialised and has operator+=.
template <typename Sum, typename Item, typename Add>
Sum SumOver(std::vector<Item>& items, const Add& add) {
  constexpr int kPieces = 64;
  std::vector<Sum> sums(kPieces);
  RunJobs(kPieces, [&](int piece) {
    const size_t begin = items.size() * piece / kPieces;
    const size_t end = items.size() * (piece + 1) / kPieces;
    for (size_t i = begin; i < end; ++i) add(&sums[piece], items[i]);
  });
  for (int piece = 1; piece < kPieces; ++piece) sums[0] += sums[piece];
  return std::move(sums[0]);
}

}  // namespace OrvanRTC

#endif  // TOOLS_PARALLEL_H_
