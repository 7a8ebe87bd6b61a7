// Kernels are functions in tables that an Init function fills by processor features. Here they are
// listed once, for the test that compares all their forms and the program that times them.
//
// To add a subject, write tests/kernels/sad.h, and name it and its library in the CMakeLists.txt:
//
//   #include "tests/kernels/kernel_subject.h"
//   #include "vp8/kernels/sad.h"  // struct SadTable, void InitSad(SadTable*, CpuFeatures)
//
//   namespace OrvanRTC {
//   namespace {
//
//   void ListKernels(KernelSubject& subject) {
//     subject.Add("sad16x16", InitSad, &SadTable::sad16x16, kCpuSse2 | kCpuAvx2,
//                 [](auto sad, KernelRun& run) {
//                   const int stride = run.Number(16, 80);
//                   const auto* source = run.Random<uint8_t>(16 * stride);
//                   const auto* reference = run.Random<uint8_t>(16 * stride);
//                   run.Call(sad, source, stride, reference, stride);
//                 });
//   }
//
//   }  // namespace
//   }  // namespace OrvanRTC
//
// The feature sets are those that bring a better form; a kernel that has only the plain one says
// kCpuPlain. In place of a member, a function may take the kernel out of the table, which serves
// arrays: [size](const SadTable& table) { return table.sad[size]; }.
//
// The last function makes one call. It runs once for each form, with the same numbers, and after it
// everything must be equal, bit for bit: what the kernel returned and all memory that it could
// reach. So gaps between rows, several results and work in place need no words.
#ifndef TESTS_KERNELS_KERNEL_SUBJECT_H_
#define TESTS_KERNELS_KERNEL_SUBJECT_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <limits>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "system_wrappers/cpu_info.h"
#include "tools/cpu_time.h"

namespace OrvanRTC {

// The arguments of one call, and what came of it.
class KernelRun {
 public:
  // The same number gives the same arguments. Over 64 numbers in a row each block of memory stands
  // at every address modulo 64 that its type or `alignment` allows.
  explicit KernelRun(int number) : number_(number), state_(static_cast<uint64_t>(number)) {}

  // For the timing: the largest numbers, aligned memory, and calls that repeat on the same memory,
  // so that a kernel that works in place meets its own results.
  static KernelRun Timed() {
    KernelRun run(0);
    run.timed_ = true;
    return run;
  }

  // Sizes, strides and parameters; each end comes up more often.
  int Number(int low, int high);

  // Memory with numbers from low to high: random, extreme, or close to each other. Floating-point
  // numbers lie between -1 and 1 when nothing is said.
  template <typename T>
  T* Random(size_t count, T low = kLowest<T>, T high = kHighest<T>, size_t alignment = alignof(T)) {
    static_assert(sizeof(T) <= 4 || std::is_floating_point_v<T>);
    T* const block = Room<T>(count, alignment);
    const Style style = NextStyle();
    for (size_t i = 0; i < count; ++i) {
      const uint64_t share = NextShare(style);
      if constexpr (std::is_floating_point_v<T>) {
        block[i] = static_cast<T>(low + (high - low) * (static_cast<double>(share) / UINT32_MAX));
      } else {
        const uint64_t values = static_cast<uint64_t>(static_cast<int64_t>(high) - low) + 1;
        block[i] = static_cast<T>(low + static_cast<int64_t>((share * values) >> 32));
      }
    }
    return block;
  }

  // Memory for results or for records that the caller fills.
  template <typename T>
  T* Room(size_t count, size_t alignment = alignof(T)) {
    static_assert(std::is_trivially_copyable_v<T>);
    return reinterpret_cast<T*>(NextBlock(count * sizeof(T), alignment));
  }

  template <typename Function, typename... Arguments>
  void Call(Function function, Arguments... arguments) {
    if (timed_) {
      nanoseconds_ += Time([&] { function(arguments...); });
    } else if constexpr (std::is_void_v<std::invoke_result_t<Function, Arguments...>>) {
      function(arguments...);
    } else {
      const auto result = function(arguments...);
      std::memcpy(Room<std::remove_const_t<decltype(result)>>(1), &result, sizeof(result));
    }
  }

  // Where the two differ, in words; empty when they are equal.
  static std::string Difference(const KernelRun& expected, const KernelRun& actual);
  // That a kernel wrote beside its memory; empty when it did not.
  std::string Damage() const;
  double Nanoseconds() const { return nanoseconds_; }

 private:
  template <typename T>
  static constexpr T kLowest = std::is_floating_point_v<T> ? T(-1) : std::numeric_limits<T>::min();
  template <typename T>
  static constexpr T kHighest = std::is_floating_point_v<T> ? T(1) : std::numeric_limits<T>::max();

  enum class Style { kRandom, kLow, kHigh, kLowOrHigh, kClose };
  struct Block {
    std::vector<uint8_t> storage;
    size_t begin;  // in the storage
    size_t size;
  };

  uint64_t NextRandom();
  Style NextStyle();
  uint32_t NextShare(Style style);  // of the way from low to high
  uint8_t* NextBlock(size_t size, size_t alignment);

  // Nanoseconds a call, in the best of some attempts. Reading the clock costs more than a small
  // kernel, so as many calls run between two readings as fill half a millisecond.
  template <typename Work>
  static double Time(const Work& call) {
    double best = 1e9;
    int calls = 1;
    for (int attempt = 0; attempt < 5;) {
      const double start = CpuMicroseconds();
      for (int i = 0; i < calls; ++i) call();
      const double used = CpuMicroseconds() - start;
      if (used < 500) {
        calls *= 2;
        continue;
      }
      best = std::min(best, 1000 * used / calls);
      ++attempt;
    }
    return best;
  }

  int number_;
  uint64_t state_;
  uint32_t centre_ = 0;  // of close numbers
  bool timed_ = false;
  double nanoseconds_ = 0;
  std::vector<Block> blocks_;
};

struct Kernel {
  using AnyFunction = void (*)();

  std::string name;
  CpuFeatures better_forms;  // the features that bring one
  std::function<AnyFunction(CpuFeatures)> find;
  std::function<void(CpuFeatures, KernelRun&)> run;
};

class KernelSubject {
 public:
  KernelSubject(const char* name, void (*list_kernels)(KernelSubject& subject)) : name_(name) {
    list_kernels(*this);
    All().push_back(this);
  }

  template <typename Table, typename Member, typename Run>
  void Add(const std::string& name, void (*init)(Table* table, CpuFeatures features), Member member,
           CpuFeatures better_forms, Run run) {
    const auto find = [init, member](CpuFeatures features) {
      Table table = {};
      init(&table, features);
      return std::invoke(member, std::as_const(table));
    };
    kernels_.push_back(
        {name, better_forms,
         [find](CpuFeatures features) {
           return reinterpret_cast<Kernel::AnyFunction>(find(features));
         },
         [find, run](CpuFeatures features, KernelRun& r) { run(find(features), r); }});
  }

  const std::string& Name() const { return name_; }
  const std::vector<Kernel>& Kernels() const { return kernels_; }

  static std::vector<const KernelSubject*>& All();

 private:
  std::string name_;
  std::vector<Kernel> kernels_;
};

struct FeatureSet {
  const char* name;
  CpuFeatures added;  // to the sets before it
  CpuFeatures features;
};

// From the plain one upwards; only those that this processor has.
std::vector<FeatureSet> FeatureSets();

}  // namespace OrvanRTC

#endif  // TESTS_KERNELS_KERNEL_SUBJECT_H_
