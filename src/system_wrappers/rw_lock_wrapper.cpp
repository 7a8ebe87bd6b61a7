/*
 * Implements the shared lock on a pthread read-write lock that prefers writers. A thread holding
 * it shared must not ask for it again: if a writer has queued up meanwhile, each would wait for
 * the other.
 */
#include "system_wrappers/rw_lock_wrapper.h"

#include <pthread.h>

namespace OrvanRTC {
namespace {

class RWLockPosix final : public RWLockWrapper {
 public:
  RWLockPosix() {
    pthread_rwlockattr_t attributes;
    pthread_rwlockattr_init(&attributes);
    // The default lets a stream of readers starve a writer.
    pthread_rwlockattr_setkind_np(&attributes, PTHREAD_RWLOCK_PREFER_WRITER_NONRECURSIVE_NP);
    pthread_rwlock_init(&lock_, &attributes);
    pthread_rwlockattr_destroy(&attributes);
  }
  ~RWLockPosix() override { pthread_rwlock_destroy(&lock_); }

  void AcquireExclusive() override { pthread_rwlock_wrlock(&lock_); }
  // pthreads has a single unlock call for both ways of holding the lock.
  void ReleaseExclusive() override { pthread_rwlock_unlock(&lock_); }
  void AcquireShared() override { pthread_rwlock_rdlock(&lock_); }
  void ReleaseShared() override { pthread_rwlock_unlock(&lock_); }

 private:
  pthread_rwlock_t lock_;
};

}  // namespace

std::unique_ptr<RWLockWrapper> RWLockWrapper::Create() { return std::make_unique<RWLockPosix>(); }

}  // namespace OrvanRTC
