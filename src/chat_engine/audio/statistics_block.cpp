// The figures as atomics in the layout that the host reads.
#include "chat_engine/audio/statistics_block.h"

#include <atomic>
#include <cstddef>
#include <cstring>

namespace OrvanRTC {
namespace {

constexpr size_t kWords = sizeof(ChatEngineStats) / sizeof(int32_t);
static_assert(kWords == 33);
static_assert(offsetof(ChatEngineStats, render_capture_balance) == 52);
static_assert(offsetof(ChatEngineStats, playout_time_ms) == 128);

std::atomic<int32_t> words[kWords];

std::atomic<int32_t>& Word(StatisticsField field) {
  static const ChatEngineStats layout{};
  return words[&(layout.*field) - &layout.reserved[0]];
}

}  // namespace

void SetStatistic(StatisticsField field, int32_t value) {
  Word(field).store(value, std::memory_order_relaxed);
}

void AddToStatistic(StatisticsField field, int32_t value) {
  Word(field).fetch_add(value, std::memory_order_relaxed);
}

void CopyStatistics(ChatEngineStats* out) {
  int32_t copy[kWords];
  for (size_t i = 0; i < kWords; ++i) copy[i] = words[i].load(std::memory_order_relaxed);
  memcpy(out, copy, sizeof(copy));
}

}  // namespace OrvanRTC
