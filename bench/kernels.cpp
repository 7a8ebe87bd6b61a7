// Which form of each kernel this processor gets, and how much faster than the plain one it is. An
// argument picks the subjects whose names contain it.
#include <cstdio>
#include <string>

#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

double Nanoseconds(const Kernel& kernel, CpuFeatures features) {
  KernelRun run = KernelRun::Timed();
  kernel.run(features, run);
  return run.Nanoseconds();
}

void Print(const std::string& subject, const Kernel& kernel) {
  const FeatureSet best = FeatureSets().back();
  FeatureSet smallest = best;  // of those that give the same form
  for (const FeatureSet& set : FeatureSets()) {
    if (kernel.find(set.features) != kernel.find(best.features)) continue;
    smallest = set;
    break;
  }
  const double plain_ns = Nanoseconds(kernel, kCpuPlain);
  const double best_ns =
      smallest.features == kCpuPlain ? plain_ns : Nanoseconds(kernel, best.features);
  std::printf("%-20s %-32s %-7s %5.1f %9.1f\n", subject.c_str(), kernel.name.c_str(), smallest.name,
              plain_ns / best_ns, best_ns);
}

}  // namespace
}  // namespace OrvanRTC

int main(int argc, char** argv) {
  std::printf("%-20s %-32s %-7s %5s %9s\n", "subject", "slot", "variant", "gain", "ns");
  for (const OrvanRTC::KernelSubject* subject : OrvanRTC::KernelSubject::All()) {
    if (argc > 1 && subject->Name().find(argv[1]) == std::string::npos) continue;
    for (const OrvanRTC::Kernel& kernel : subject->Kernels())
      OrvanRTC::Print(subject->Name(), kernel);
  }
}
