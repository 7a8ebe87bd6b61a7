/*
 * Lists the kernel that multiplies bytes by a factor in a Galois field and adds them to a sum.
 */
#include "modules/vbfec/encoder/multiply_add.h"
#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

void ListKernels(KernelSubject& subject) {
  subject.Add("multiply_add", InitMultiplyAdd, &MultiplyAddTable::multiply_add,
              kCpuSsse3 | kCpuAvx2, [](auto multiply_add, KernelRun& run) {
                // Whole blocks only, and sometimes none at all.
                const size_t length = kGaloisBlock * run.Number(0, 43);
                // Input and output in one, so it starts with random bytes.
                auto* const sum = run.Random<uint8_t>(length);
                const auto* const source = run.Random<uint8_t>(length);
                const auto factor = static_cast<uint8_t>(run.Number(0, 255));
                run.Call(multiply_add, sum, source, length, &GaloisProductsOf(factor));
              });
}

}  // namespace
}  // namespace OrvanRTC
