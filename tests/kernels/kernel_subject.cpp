/*
 * Makes the inputs for a run of a kernel and judges the memory it leaves behind. Numbers, styles
 * and shares all advance one random state, so runs that start alike must ask in the same order to
 * get equal inputs. NextBlock puts each block between guard bytes; after the kernel, Damage checks
 * these and Difference compares the contents of two runs. FeatureSets lists the processor levels
 * to run with.
 */
#include "tests/kernels/kernel_subject.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>

namespace OrvanRTC {
namespace {

constexpr size_t kEveryAddress = 64;
constexpr size_t kMargin = 128;  // on both sides of a block
constexpr uint8_t kUnwritten = 0xA5;

}  // namespace

uint64_t KernelRun::NextRandom() {
  uint64_t value = state_ += 0x9E3779B97F4A7C15;
  value = (value ^ (value >> 30)) * 0xBF58476D1CE4E5B9;
  value = (value ^ (value >> 27)) * 0x94D049BB133111EB;
  return value ^ (value >> 31);
}

// Both ends are included and each is forced an eighth of the time. The rest uses bits above the
// lowest eight, which are independent of that choice.
int KernelRun::Number(int low, int high) {
  if (timed_) return high;
  const uint64_t random = NextRandom();
  if (random % 8 == 0) return low;
  if (random % 8 == 1) return high;
  return low + static_cast<int>((random >> 8) % (static_cast<uint64_t>(high - low) + 1));
}

KernelRun::Style KernelRun::NextStyle() {
  if (timed_) return Style::kRandom;
  const uint64_t random = NextRandom();
  centre_ = static_cast<uint32_t>(random >> 32);
  constexpr Style kStyles[8] = {Style::kLow,   Style::kHigh,   Style::kLowOrHigh, Style::kClose,
                                Style::kClose, Style::kRandom, Style::kRandom,    Style::kRandom};
  return kStyles[random % 8];
}

// Shares span the full 32 bits. Capping the centre for kClose keeps the sum from overflowing,
// since random / 16 is at most kSpread.
uint32_t KernelRun::NextShare(Style style) {
  if (style == Style::kLow) return 0;
  if (style == Style::kHigh) return UINT32_MAX;
  const auto random = static_cast<uint32_t>(NextRandom() >> 32);
  if (style == Style::kLowOrHigh) return random % 2 == 0 ? 0 : UINT32_MAX;
  if (style == Style::kRandom) return random;
  constexpr uint32_t kSpread = UINT32_MAX / 16;
  return std::min(centre_, UINT32_MAX - kSpread) + random / 16;
}

uint8_t* KernelRun::NextBlock(size_t size, size_t alignment) {
  // Odd factors lead each block through all offsets, and the blocks through different ones.
  const size_t step = 2 * blocks_.size() + 1;
  // In run 3 the second block has step 3 and offset 9; alignment 16 rounds that down to 0.
  const size_t offset = timed_ ? 0 : static_cast<size_t>(number_) * step % kEveryAddress;
  // Rounding up and the offset move the block by at most 63 bytes each, so a full margin remains
  // behind it.
  Block block{std::vector<uint8_t>(size + 2 * (kMargin + kEveryAddress), kUnwritten), 0, size};
  const auto start = reinterpret_cast<uintptr_t>(block.storage.data()) + kMargin;
  const uintptr_t address =
      (start + kEveryAddress - 1) / kEveryAddress * kEveryAddress + offset / alignment * alignment;
  block.begin = address - reinterpret_cast<uintptr_t>(block.storage.data());
  // In a sanitized build, reading behind the end shows as well.
  ASAN_POISON_MEMORY_REGION(block.storage.data() + block.begin + size, kMargin);
  // Moving a vector keeps its bytes in place, so pointers handed out earlier stay valid.
  blocks_.push_back(std::move(block));
  return blocks_.back().storage.data() + blocks_.back().begin;
}

std::string KernelRun::Damage() const {
  for (size_t i = 0; i < blocks_.size(); ++i) {
    const Block& block = blocks_[i];
    // The margin was poisoned, and the check itself has to read it.
    ASAN_UNPOISON_MEMORY_REGION(block.storage.data(), block.storage.size());
    for (size_t at = 0; at < block.storage.size(); ++at) {
      // Jumps over the contents. Positions count from the start of the block, so a negative one
      // lies before it.
      if (at == block.begin) at += block.size;
      if (block.storage[at] != kUnwritten) {
        return "wrote to byte " +
               std::to_string(static_cast<int64_t>(at) - static_cast<int64_t>(block.begin)) +
               " of block " + std::to_string(i) + ", which has " + std::to_string(block.size);
      }
    }
  }
  return {};
}

std::string KernelRun::Difference(const KernelRun& expected, const KernelRun& actual) {
  if (expected.blocks_.size() != actual.blocks_.size()) return "another number of blocks";
  for (size_t i = 0; i < expected.blocks_.size(); ++i) {
    const Block& a = expected.blocks_[i];
    const Block& b = actual.blocks_[i];
    if (a.size != b.size) return "another size of block " + std::to_string(i);
    const uint8_t* const first = a.storage.data() + a.begin;
    const uint8_t* const place =
        std::mismatch(first, first + a.size, b.storage.data() + b.begin).first;
    if (place != first + a.size) {
      return "byte " + std::to_string(place - first) + " of block " + std::to_string(i) +
             " differs";
    }
  }
  return {};
}

std::vector<const KernelSubject*>& KernelSubject::All() {
  // Created on first use, so it also works during static initialization.
  static std::vector<const KernelSubject*> all;
  return all;
}

std::vector<FeatureSet> FeatureSets() {
  std::vector<FeatureSet> sets = {{"plain", kCpuPlain, kCpuPlain}};
  const FeatureSet better[] = {{"SSE2", kCpuSse2, 0},
                               {"SSSE3", kCpuSsse3, 0},
                               {"SSE4.1", kCpuSse41, 0},
                               {"AVX2", kCpuAvx2, 0}};
  for (const FeatureSet& set : better) {
    // Levels are cumulative, so the first one the processor lacks ends the list: without SSSE3,
    // AVX2 isn't tried either.
    if ((CpuInfo::Features() & set.added) == 0) break;
    sets.push_back({set.name, set.added, sets.back().features | set.added});
  }
  return sets;
}

}  // namespace OrvanRTC
