/*
 * Lists the kernel that tells whether two blocks of a captured image differ, with images that are
 * equal or one bit apart.
 */
#include "modules/desktop_capture/differ.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

void ListKernels(KernelSubject& subject) {
  subject.Add("block_difference", InitDiffer, &DifferTable::block_difference, kCpuSse2,
              [](auto block_difference, KernelRun& run) {
                const int stride = 128 + 4 * run.Number(0, 20);
                const auto* image = run.Random<uint8_t>(32 * stride);
                auto* other = run.Room<uint8_t>(32 * stride);
                std::copy_n(image, 32 * stride, other);
                // A change past the first 128 bytes of a row is outside the block, so it must not
                // count as a difference.
                other[run.Number(0, 32 * stride - 1)] ^= run.Number(0, 1);  // maybe between rows
                run.Call(block_difference, image, other, ptrdiff_t{stride});
              });
}

}  // namespace
}  // namespace OrvanRTC
