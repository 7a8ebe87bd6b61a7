// Several tables in one block of memory.
#ifndef H264_ENCODER_COMMON_TABLE_LAYOUT_H_
#define H264_ENCODER_COMMON_TABLE_LAYOUT_H_

#include <cstddef>
#include <cstdint>

namespace OrvanRTC {

// Lays tables one after another, each at a multiple of 64 bytes. Run once without a block to
// measure, then again with one.
class TableLayout {
 public:
  explicit TableLayout(uint8_t* block) : block_(block) {}

  template <typename Entry>
  void Take(Entry** table, size_t count) {
    *table = block_ ? reinterpret_cast<Entry*>(block_ + used_) : nullptr;
    used_ += (count * sizeof(Entry) + kAlignment - 1) / kAlignment * kAlignment;
  }

  // Kernels read and write a little around what they are asked for.
  size_t Size() const { return used_ + kAlignment; }

 private:
  static constexpr size_t kAlignment = 64;

  uint8_t* const block_;
  size_t used_ = kAlignment;
};

}  // namespace OrvanRTC

#endif  // H264_ENCODER_COMMON_TABLE_LAYOUT_H_
