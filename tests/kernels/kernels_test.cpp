// Every form of every kernel against the plain one.
#include <gtest/gtest.h>

#include <string>

#include "tests/kernels/kernel_subject.h"

namespace OrvanRTC {
namespace {

// Eight rounds of 64, because a block of memory takes each address that it may have modulo 64 only
// over 64 numbers in a row.
constexpr int kRuns = 8 * 64;

// Goes through the sets that this processor has, so a feature it lacks drops out of the expected
// and the found names alike, and a subject that tells of AVX2 can pass without it.
std::string Names(CpuFeatures features) {
  std::string names;
  for (const FeatureSet& set : FeatureSets()) {
    if ((features & set.added) != 0) names += std::string(set.name) + " ";
  }
  return names.empty() ? "none" : names;
}

// A kernel that is always the plain one would pass every comparison, so the features that change it
// must be those that the subject tells.
void CheckForms(const Kernel& kernel) {
  CpuFeatures changing = kCpuPlain;
  Kernel::AnyFunction previous = nullptr;
  for (const FeatureSet& set : FeatureSets()) {
    const Kernel::AnyFunction function = kernel.find(set.features);
    ASSERT_NE(nullptr, function) << set.name;
    // Compared with the set just before, not with the plain one, so that a change counts for the
    // features that this set adds. The first set has nothing before it.
    if (previous != nullptr && function != previous) changing |= set.added;
    previous = function;
  }
  EXPECT_EQ(Names(kernel.better_forms), Names(changing));
}

void CompareForms(const Kernel& kernel) {
  for (int number = 0; number < kRuns; ++number) {
    KernelRun plain(number);
    kernel.run(kCpuPlain, plain);
    ASSERT_EQ("", plain.Damage()) << "plain, run " << number;
    Kernel::AnyFunction previous = kernel.find(kCpuPlain);
    for (const FeatureSet& set : FeatureSets()) {
      const Kernel::AnyFunction function = kernel.find(set.features);
      // A set that brings no new form would only repeat the last comparison.
      if (function == previous) continue;
      previous = function;
      KernelRun run(number);
      kernel.run(set.features, run);
      ASSERT_EQ("", run.Damage()) << set.name << ", run " << number;
      ASSERT_EQ("", KernelRun::Difference(plain, run)) << set.name << ", run " << number;
    }
  }
}

class KernelTest : public testing::TestWithParam<const KernelSubject*> {};

TEST_P(KernelTest, AllFormsGiveTheSameBits) {
  for (const Kernel& kernel : GetParam()->Kernels()) {
    SCOPED_TRACE(kernel.name);
    CheckForms(kernel);
    CompareForms(kernel);
  }
}

// GoogleTest evaluates the list when it is initialised, so subjects constructed as static objects
// are already in All(), in whatever order they came.
INSTANTIATE_TEST_SUITE_P(Kernels, KernelTest, testing::ValuesIn(KernelSubject::All()),
                         [](const auto& subject) { return subject.param->Name(); });

}  // namespace
}  // namespace OrvanRTC
