// The engine's re-entrant lock.
#ifndef SYSTEM_WRAPPERS_CRITICAL_SECTION_WRAPPER_H_
#define SYSTEM_WRAPPERS_CRITICAL_SECTION_WRAPPER_H_

#include <memory>
#include <mutex>  // std::lock_guard and std::unique_lock, for the callers

namespace OrvanRTC {

class CriticalSectionWrapper {
 public:
  static std::unique_ptr<CriticalSectionWrapper> Create();

  virtual ~CriticalSectionWrapper() = default;
  // The owning thread may enter again; each Enter needs its Leave.
  virtual void Enter() = 0;
  virtual bool TryEnter() = 0;  // false: another thread owns it
  virtual void Leave() = 0;

  // For scoped use: std::lock_guard guard(*lock_);
  void lock() { Enter(); }
  bool try_lock() { return TryEnter(); }
  void unlock() { Leave(); }
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_CRITICAL_SECTION_WRAPPER_H_
