// A lock for one writer or many readers. Not re-entrant; a waiting writer holds new readers back.
#ifndef SYSTEM_WRAPPERS_RW_LOCK_WRAPPER_H_
#define SYSTEM_WRAPPERS_RW_LOCK_WRAPPER_H_

#include <memory>
#include <mutex>         // std::lock_guard, for the callers
#include <shared_mutex>  // std::shared_lock

namespace OrvanRTC {

class RWLockWrapper {
 public:
  static std::unique_ptr<RWLockWrapper> Create();

  virtual ~RWLockWrapper() = default;
  virtual void AcquireExclusive() = 0;
  virtual void ReleaseExclusive() = 0;
  virtual void AcquireShared() = 0;
  virtual void ReleaseShared() = 0;

  // For scoped use: std::lock_guard writes, std::shared_lock reads.
  void lock() { AcquireExclusive(); }
  void unlock() { ReleaseExclusive(); }
  void lock_shared() { AcquireShared(); }
  void unlock_shared() { ReleaseShared(); }
};

}  // namespace OrvanRTC

#endif  // SYSTEM_WRAPPERS_RW_LOCK_WRAPPER_H_
